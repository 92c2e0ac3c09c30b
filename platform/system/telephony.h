#pragma once
#include <optional>
#include <string>

#include "platform/base/property.h"
#include "platform/dispatch/process.h"

namespace dulm {

/// Whose card is in the phone. The codes 001 and 01 are those reserved for test networks.
struct CTCarrier {
    std::string carrierName = "Test Network";
    std::string isoCountryCode = "us";
    std::string mobileCountryCode = "001";
    std::string mobileNetworkCode = "01";
    friend bool operator==(const CTCarrier&, const CTCarrier&) = default;
};

/// The card of the running process's phone: `currentCarrier() = std::nullopt` takes it out.
Property<std::optional<CTCarrier>>& currentCarrier();

/// Tells of the phone's carrier. May be used on any thread.
class CTTelephonyNetworkInfo : public NSObject {
public:
    using Notifier = std::function<void(const std::optional<CTCarrier>&)>;

    std::optional<CTCarrier> subscriberCellularProvider() const { return currentCarrier(); }  // none: no card
    /// Called on the global queue after each change, as long as this object lives.
    void setSubscriberCellularProviderDidUpdateNotifier(Notifier notifier);
};

}  // namespace dulm
