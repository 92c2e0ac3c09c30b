#include "location_reporting/records/beacon_trigger_cache_entry.h"

#include <cmath>

#include "location_reporting/runtime/logger.h"

namespace dulm {

std::shared_ptr<ULRBeaconTriggerCacheEntry> ULRBeaconTriggerCacheEntry::create(const std::shared_ptr<ULRRegion>& beaconRegion,
                                                                               std::optional<Date> triggerTimestamp) {
    const auto region = std::dynamic_pointer_cast<ULRBeaconRegion>(beaconRegion);
    ULRRequirements require(typeid(ULRBeaconTriggerCacheEntry));
    require(region, "%@ requires a triggered beacon region.");
    require(triggerTimestamp && std::isfinite(triggerTimestamp->sinceReferenceDate()), "%@ requires a trigger timestamp.");
    return require.met() ? make<ULRBeaconTriggerCacheEntry>(region, *triggerTimestamp) : nullptr;
}

std::shared_ptr<ULRBeaconTriggerCacheEntry> ULRBeaconTriggerCacheEntry::decode(NSKeyedUnarchiver& coder) {
    return create(coder.decodeObject("beaconRegion").object<ULRRegion>(), ULRDecodeOptional<Date>(coder, "triggerTimestamp"));
}

void ULRBeaconTriggerCacheEntry::encodeWithCoder(NSKeyedArchiver& coder) const {
    coder.encodeObject(beaconRegion, "beaconRegion");
    coder.encodeObject(triggerTimestamp, "triggerTimestamp");
}

bool ULRBeaconTriggerCacheEntry::isEqual(const NSObject& other) const {
    auto* that = dynamic_cast<const ULRBeaconTriggerCacheEntry*>(&other);
    return that && equal(beaconRegion, that->beaconRegion) && triggerTimestamp == that->triggerTimestamp;
}

std::string ULRBeaconTriggerCacheEntry::description() const {
    return format("<%@:%p\n\tbeaconRegion_=%@\n\ttriggerTimestamp=%@\n>", isa(), this, ulrEntabbedDescription(beaconRegion),
                  ulrDescription(triggerTimestamp));
}

}  // namespace dulm
