/*
 * Wraps the system's circular and beacon regions in records that can be compared, hashed, printed
 * and archived. A region comes from a caller's values, from a CLRegion or from an archive, and all
 * three ways end in a create method, so the same checks apply to each. The wrapped CLRegion holds
 * the data, and the getters read it from there. The keys written by encodeWithCoder are the ones
 * decode reads, so the two must change together.
 */
#include "location_reporting/records/region.h"

#include "location_reporting/records/ble_beacon.h"
#include "location_reporting/runtime/logger.h"
#include "platform/location/location_manager.h"

namespace dulm {

// Shared by both create methods, which turn a false into null. The class is passed in so that the
// message can name the kind of region being made.
static bool hasRegionIdentifier(Class kind, const std::string& identifier) {
    ULRRequirements require(kind);
    require(!identifier.empty(), "%@ requires an identifier.");
    return require.met();
}

std::shared_ptr<ULRRegion> ULRRegion::regionWithCLRegion(const CLRegion& region) {
    if (auto* circle = dynamic_cast<const CLCircularRegion*>(&region))
        return ULRCircularRegion::create(circle->center, circle->radius, region.identifier);
    if (auto* beacons = dynamic_cast<const CLBeaconRegion*>(&region))
        return ULRBeaconRegion::create(beacons->proximityUUID, beacons->major, beacons->minor, region.identifier);
    // Reached by a region that is neither a circle nor a beacon region, so callers must expect
    // null here as well as from the create methods.
    ULRLog(ULRLogLevel::Misuse, "%@ can't handle %@", "ULRRegion", region.isa());
    return nullptr;
}

// Circles

bool ULRCircularRegion::circularRegionsSupported() { return CLLocationManager::isMonitoringAvailableForClass(typeid(CLCircularRegion)); }

std::shared_ptr<ULRCircularRegion> ULRCircularRegion::create(CLLocationCoordinate2D center, double radius, std::string identifier) {
    // Nobody asks expect for met(), unlike the check in hasRegionIdentifier, so a radius of 0
    // still goes on to CLCircularRegion.
    ULRRequirements expect(typeid(ULRCircularRegion));
    expect(CLLocationCoordinate2DIsValid(center), "%@ invalid center coordinate.");
    expect(radius > 0, "%@ invalid radius.");
    if (!hasRegionIdentifier(typeid(ULRCircularRegion), identifier)) return nullptr;
    return make<ULRCircularRegion>(make<CLCircularRegion>(center, radius, std::move(identifier)));
}

std::shared_ptr<ULRCircularRegion> ULRCircularRegion::decode(NSKeyedUnarchiver& coder) {
    // Both halves of the center must be in the archive before either is read. The radius and the
    // identifier are left to create.
    if (!coder.containsValue("centerLatitude") || !coder.containsValue("centerLongitude")) return nullptr;
    const CLLocationCoordinate2D center{coder.decodeObject("centerLatitude").real(), coder.decodeObject("centerLongitude").real()};
    return create(center, coder.decodeObject("radius").real(), coder.decodeObject("identifier").string());
}

void ULRCircularRegion::encodeWithCoder(NSKeyedArchiver& coder) const {
    coder.encodeObject(center().latitude, "centerLatitude");
    coder.encodeObject(center().longitude, "centerLongitude");
    coder.encodeObject(radius(), "radius");
    coder.encodeObject(identifier(), "identifier");
}

bool ULRCircularRegion::isEqual(const NSObject& other) const {
    auto* that = dynamic_cast<const ULRCircularRegion*>(&other);
    // Comparing the pointers first keeps a region equal to itself even if its radius is NaN, which
    // == would call different from itself.
    return that == this || (that && center() == that->center() && radius() == that->radius() && identifier() == that->identifier());
}

// Latitude and longitude are summed, so centers <10, 20> and <20, 10> with the same radius and
// identifier share a hash. That is allowed: isEqual tells them apart.
size_t ULRCircularRegion::hash() const { return ULRWholePart(center().latitude + center().longitude + radius()) + ULRHashOf(identifier()); }

std::string ULRCircularRegion::description() const {
    return format("<%@:%p\n\tidentifier=%@\n\tcenter=<%f, %f>\n\tradius=%0.2fm\n>", isa(), this, identifier(), center().latitude,
                  center().longitude, radius());
}

// Beacons

bool ULRBeaconRegion::beaconRegionsSupported() { return CLLocationManager::isMonitoringAvailableForClass(typeid(CLBeaconRegion)); }

std::shared_ptr<ULRBeaconRegion> ULRBeaconRegion::create(const std::string& proximityUUID, std::optional<uint16_t> major,
                                                         std::optional<uint16_t> minor, std::string identifier) {
    const auto uuid = ULRCheckedProximityUUID(typeid(ULRBeaconRegion), proximityUUID, major, minor);
    // The identifier is tested first, and the UUID was checked above, so one call looks at both
    // even when both are bad.
    if (!hasRegionIdentifier(typeid(ULRBeaconRegion), identifier) || !uuid) return nullptr;
    // A minor narrows a major and can't stand alone: minor 7 without a major becomes major 0,
    // minor 7. This comes after the UUID check, which therefore sees the values as they were
    // given.
    if (minor && !major) major = 0;
    return make<ULRBeaconRegion>(make<CLBeaconRegion>(*uuid, major, minor, std::move(identifier)));
}

std::shared_ptr<ULRBeaconRegion> ULRBeaconRegion::decode(NSKeyedUnarchiver& coder) {
    return create(coder.decodeObject("proximityUuid").string(), ULRDecodeOptional<uint16_t>(coder, "major"),
                  ULRDecodeOptional<uint16_t>(coder, "minor"), coder.decodeObject("identifier").string());
}

// A decoded region starts with the system's own notifyEntryStateOnDisplay. If it had been changed,
// it must be set again before the copy can equal the original.
void ULRBeaconRegion::encodeWithCoder(NSKeyedArchiver& coder) const {
    coder.encodeObject(proximityUUID(), "proximityUuid");
    coder.encodeObject(major(), "major");
    coder.encodeObject(minor(), "minor");
    coder.encodeObject(identifier(), "identifier");
}

bool ULRBeaconRegion::isEqual(const NSObject& other) const {
    auto* that = dynamic_cast<const ULRBeaconRegion*>(&other);
    return that && proximityUUID() == that->proximityUUID() && major() == that->major() && minor() == that->minor() &&
           identifier() == that->identifier() && notifyEntryStateOnDisplay() == that->notifyEntryStateOnDisplay();
}

// Uses a subset of what isEqual compares, so equal regions have equal hashes, and changing
// notifyEntryStateOnDisplay doesn't change the hash.
size_t ULRBeaconRegion::hash() const { return ULRHashOf(proximityUUID(), major(), minor(), identifier()); }

std::string ULRBeaconRegion::description() const {
    return format("<%@:%p\n\tidentifier=%@\n\tproximityUUID=%@\n\tmajor=%@\n\tminor=%@\n\tnotifyEntryStateOnDisplay=%@\n>", isa(), this,
                  identifier(), proximityUUID(), major(), minor(), ulrYesOrNo(notifyEntryStateOnDisplay()));
}

}  // namespace dulm
