#pragma once
#include "platform/system/advertising.h"

namespace dulm::TAGAdIdAccess {

// What containers may learn of the advertising identifier. For any thread.

inline std::string retrieveId() { return ASIdentifierManager::sharedManager().advertisingIdentifier; }  // empty when there is none
inline bool retrieveTrackingFlag() { return ASIdentifierManager::sharedManager().advertisingTrackingEnabled; }

}  // namespace dulm::TAGAdIdAccess
