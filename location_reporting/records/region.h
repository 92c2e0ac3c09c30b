#pragma once
#include "location_reporting/records/record.h"
#include "platform/location/region.h"

namespace dulm {

/// An area that the location library watches, around the system's region that a location manager monitors. Only an empty identifier is
/// refused; other odd values are logged and left to the system.
class ULRRegion : public ULRRecord {
public:
    static std::shared_ptr<ULRRegion> regionWithCLRegion(const CLRegion& region);  // null for an unknown kind

    const std::shared_ptr<CLRegion>& region() const { return region_; }
    const std::string& identifier() const { return region_->identifier; }

protected:
    explicit ULRRegion(std::shared_ptr<CLRegion> region) : region_(std::move(region)) {}

private:
    const std::shared_ptr<CLRegion> region_;
};

class ULRCircularRegion : public ULRRegion {
public:
    static bool circularRegionsSupported();
    static std::shared_ptr<ULRCircularRegion> create(CLLocationCoordinate2D center, double radius, std::string identifier);
    static std::shared_ptr<ULRCircularRegion> decode(NSKeyedUnarchiver& coder);

    CLLocationCoordinate2D center() const { return circle().center; }
    double radius() const { return circle().radius; }  // metres
    bool containsCoordinate(CLLocationCoordinate2D coordinate) const { return circle().containsCoordinate(coordinate); }

    bool isEqual(const NSObject& other) const override;
    size_t hash() const override;
    std::string description() const override;
    void encodeWithCoder(NSKeyedArchiver& coder) const override;

private:
    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);
    explicit ULRCircularRegion(std::shared_ptr<CLCircularRegion> circle) : ULRRegion(std::move(circle)) {}
    const CLCircularRegion& circle() const { return static_cast<CLCircularRegion&>(*region()); }
};

class ULRBeaconRegion : public ULRRegion {
public:
    static bool beaconRegionsSupported();
    static std::shared_ptr<ULRBeaconRegion> create(const std::string& proximityUUID, std::optional<uint16_t> major,
                                                   std::optional<uint16_t> minor, std::string identifier);
    static std::shared_ptr<ULRBeaconRegion> create(const std::string& proximityUUID, std::string identifier) {
        return create(proximityUUID, std::nullopt, std::nullopt, std::move(identifier));
    }
    static std::shared_ptr<ULRBeaconRegion> decode(NSKeyedUnarchiver& coder);

    std::shared_ptr<CLBeaconRegion> beaconRegion() const { return std::static_pointer_cast<CLBeaconRegion>(region()); }
    const std::string& proximityUUID() const { return beaconRegion()->proximityUUID; }
    std::optional<uint16_t> major() const { return beaconRegion()->major; }
    std::optional<uint16_t> minor() const { return beaconRegion()->minor; }
    /// The one thing of a record that can change: set it before the region is shared. It counts for equality, but is neither hashed nor
    /// archived.
    bool notifyEntryStateOnDisplay() const { return beaconRegion()->notifyEntryStateOnDisplay; }
    void setNotifyEntryStateOnDisplay(bool notifies) { beaconRegion()->notifyEntryStateOnDisplay = notifies; }

    bool isEqual(const NSObject& other) const override;
    size_t hash() const override;
    std::string description() const override;
    void encodeWithCoder(NSKeyedArchiver& coder) const override;

private:
    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);
    explicit ULRBeaconRegion(std::shared_ptr<CLBeaconRegion> beacons) : ULRRegion(std::move(beacons)) {}
};

}  // namespace dulm
