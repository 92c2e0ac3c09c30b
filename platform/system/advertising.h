#pragma once
#include <string>

#include "platform/base/property.h"
#include "platform/dispatch/process.h"

namespace dulm {

/// What advertisers may know the phone by, and whether its user lets them. May be read and set on any thread.
class ASIdentifierManager : public NSObject {
public:
    static ASIdentifierManager& sharedManager() { return shared<ASIdentifierManager>(); }

    std::atomic<bool> isAvailable = true;  // an old system has no such identifier
    Property<std::string> advertisingIdentifier{"AD1D7C52-0000-4000-8000-000000000001"};
    std::atomic<bool> advertisingTrackingEnabled = true;
};

}  // namespace dulm
