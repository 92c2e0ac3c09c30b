#pragma once
#include "platform/location/location.h"

namespace dulm {

enum CLProximity { CLProximityUnknown = 0, CLProximityImmediate = 1, CLProximityNear = 2, CLProximityFar = 3 };

/// A beacon, as the phone hears it.
struct CLBeacon {
    std::string proximityUUID;
    uint16_t major = 0, minor = 0;
    int rssi = -60;  // dBm
    CLProximity proximity = CLProximityNear;
};

/// Somewhere that the phone can enter and leave. The service tells regions apart by their identifiers alone, and keeps a copy of what it
/// is given: later changes don't reach it.
class CLRegion : public NSObject {
public:
    static std::shared_ptr<CLRegion> regionFromDictionary(const Value& dictionary);  // null for what describes none
    virtual Dictionary dictionary() const;

    bool isEqual(const NSObject& other) const override;  // of the same kind and identifier
    size_t hash() const override { return std::hash<std::string>()(identifier); }
    std::string description() const override;

    const std::string identifier;
    bool notifyOnEntry = true, notifyOnExit = true;

protected:
    explicit CLRegion(std::string identifier) : identifier(std::move(identifier)) {}
};

class CLCircularRegion : public CLRegion {
public:
    CLCircularRegion(CLLocationCoordinate2D center, double radius, std::string identifier)
        : CLRegion(std::move(identifier)), center(center), radius(radius) {}
    Dictionary dictionary() const override;
    bool containsCoordinate(CLLocationCoordinate2D coordinate) const { return metersBetween(center, coordinate) <= radius; }

    const CLLocationCoordinate2D center;
    const double radius;  // metres
};

/// Wherever a beacon with that UUID, and with those numbers as far as they are given, can be heard.
class CLBeaconRegion : public CLRegion {
public:
    CLBeaconRegion(std::string proximityUUID, std::optional<uint16_t> major, std::optional<uint16_t> minor, std::string identifier)
        : CLRegion(std::move(identifier)), proximityUUID(std::move(proximityUUID)), major(major), minor(minor) {}
    CLBeaconRegion(std::string proximityUUID, std::string identifier)
        : CLBeaconRegion(std::move(proximityUUID), std::nullopt, std::nullopt, std::move(identifier)) {}
    Dictionary dictionary() const override;
    bool containsBeacon(const CLBeacon& beacon) const;

    const std::string proximityUUID;
    const std::optional<uint16_t> major, minor;
    bool notifyEntryStateOnDisplay = false;
};

}  // namespace dulm
