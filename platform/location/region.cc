#include "platform/location/region.h"

#include "platform/base/format.h"
#include "platform/base/text.h"

namespace dulm {

static std::shared_ptr<CLRegion> beaconRegionFrom(const Value& fields) {
    const auto number = [&](const char* key) { return fields[key].isNull() ? std::nullopt : std::optional(uint16_t(fields[key].int64())); };
    auto region = make<CLBeaconRegion>(fields["proximityUUID"].string(), number("major"), number("minor"), fields["identifier"].string());
    region->notifyEntryStateOnDisplay = fields["notifyEntryStateOnDisplay"].boolean();
    return region;
}

static std::shared_ptr<CLRegion> circularRegionFrom(const Value& fields) {
    const CLLocationCoordinate2D center{fields["latitude"].real(), fields["longitude"].real()};
    return make<CLCircularRegion>(center, fields["radius"].real(), fields["identifier"].string());
}

std::shared_ptr<CLRegion> CLRegion::regionFromDictionary(const Value& fields) {
    if (fields["identifier"].isNull()) return nullptr;
    auto region = fields["proximityUUID"].isNull() ? circularRegionFrom(fields) : beaconRegionFrom(fields);
    region->notifyOnEntry = fields["notifyOnEntry"].boolean();
    region->notifyOnExit = fields["notifyOnExit"].boolean();
    return region;
}

Dictionary CLRegion::dictionary() const {
    return {{"identifier", identifier}, {"notifyOnEntry", notifyOnEntry}, {"notifyOnExit", notifyOnExit}};
}

bool CLRegion::isEqual(const NSObject& other) const {
    return isa() == other.isa() && identifier == static_cast<const CLRegion&>(other).identifier;
}

std::string CLRegion::description() const { return format("%@ (identifier:'%@')", isa(), identifier); }

Dictionary CLCircularRegion::dictionary() const {
    Dictionary fields = CLRegion::dictionary();
    fields.insert({{"latitude", center.latitude}, {"longitude", center.longitude}, {"radius", radius}});
    return fields;
}

Dictionary CLBeaconRegion::dictionary() const {
    Dictionary fields = CLRegion::dictionary();
    fields.insert({{"proximityUUID", proximityUUID}, {"notifyEntryStateOnDisplay", notifyEntryStateOnDisplay}});
    if (major) fields["major"] = *major;
    if (minor) fields["minor"] = *minor;
    return fields;
}

bool CLBeaconRegion::containsBeacon(const CLBeacon& beacon) const {
    return equalIgnoringAsciiCase(proximityUUID, beacon.proximityUUID) && (!major || major == beacon.major) &&
           (!minor || minor == beacon.minor);
}

}  // namespace dulm
