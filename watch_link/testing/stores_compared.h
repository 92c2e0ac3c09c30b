#pragma once
#include "simulator/watch/data_store.h"
#include "watch_link/data/data_service.h"

namespace dulm {

/// What differs between the data items and assets of phone and watch, a line each; empty when they hold the same.
std::string differencesBetween(BXRDataService& phone, const watch::DataStore& watch);

}  // namespace dulm
