#pragma once
#include "net/runtime/metrics/histogram_site.h"

namespace net {

/// The shape in which the resolver records how long anything took.
inline HistogramSite LookupTimes(const char* name) {
    return HistogramSite::Times(name, std::chrono::milliseconds(1), std::chrono::hours(1), 100);
}

}  // namespace net
