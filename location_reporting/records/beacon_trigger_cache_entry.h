#pragma once
#include "location_reporting/records/region.h"

namespace dulm {

/// That the phone crossed the edge of a beacon region, and when.
class ULRBeaconTriggerCacheEntry : public ULRRecord {
public:
    static std::shared_ptr<ULRBeaconTriggerCacheEntry> create(const std::shared_ptr<ULRRegion>& beaconRegion,
                                                              std::optional<Date> triggerTimestamp);
    static std::shared_ptr<ULRBeaconTriggerCacheEntry> decode(NSKeyedUnarchiver& coder);

    bool isEqual(const NSObject& other) const override;
    size_t hash() const override { return ULRHashOf(beaconRegion, triggerTimestamp); }
    std::string description() const override;
    void encodeWithCoder(NSKeyedArchiver& coder) const override;

    const std::shared_ptr<ULRBeaconRegion> beaconRegion;
    const Date triggerTimestamp;

private:
    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);
    ULRBeaconTriggerCacheEntry(std::shared_ptr<ULRBeaconRegion> region, Date timestamp)
        : beaconRegion(std::move(region)), triggerTimestamp(timestamp) {}
};

}  // namespace dulm
