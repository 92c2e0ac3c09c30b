#pragma once
#include "location_reporting/records/record.h"

namespace dulm {

enum class ULRBLEBeaconType : int64_t { Unknown = 0, IBeacon = 1, VelBeaconV1 = 2, VelBeaconV3 = 3 };

/// The UUID in its usual spelling; none when the text is no UUID. Logs that, and a minor value that comes without a major one.
std::optional<std::string> ULRCheckedProximityUUID(Class logger, const std::string& uuid, std::optional<uint16_t> major,
                                                   std::optional<uint16_t> minor);
std::optional<std::string> ULRBytesOfUUID(const std::string& uuid);  // sixteen

/// Which beacon it is.
class ULRBLEBeaconUUID : public ULRRecord {
public:
    virtual Data bytes() const = 0;  // as they are uploaded
    virtual ULRBLEBeaconType type() const { return ULRBLEBeaconType::Unknown; }
};

/// A beacon of our own format, by the bytes that it broadcasts. Too many or too few are logged, and kept.
class ULRBLEVelBeaconUUID : public ULRBLEBeaconUUID {
public:
    template <class Version>
    static std::shared_ptr<Version> decode(NSKeyedUnarchiver& coder) {
        const auto uuid = ULRDecodeOptional<Data>(coder, "uuid");
        return uuid ? make<Version>(*uuid) : nullptr;
    }

    Data bytes() const override { return uuid_; }

    bool isEqual(const NSObject& other) const override;
    size_t hash() const override;
    std::string description() const override;
    void encodeWithCoder(NSKeyedArchiver& coder) const override;

protected:
    ULRBLEVelBeaconUUID(Data uuid, size_t usualSize) : uuid_(std::move(uuid)), usualSize_(usualSize) {}
    void didMake() override;

private:
    const Data uuid_;
    const size_t usualSize_;
};

class ULRBLEVelBeaconV1UUID : public ULRBLEVelBeaconUUID {
public:
    explicit ULRBLEVelBeaconV1UUID(Data uuid) : ULRBLEVelBeaconUUID(std::move(uuid), 5) {}
    ULRBLEBeaconType type() const override { return ULRBLEBeaconType::VelBeaconV1; }
};

class ULRBLEVelBeaconV3UUID : public ULRBLEVelBeaconUUID {
public:
    explicit ULRBLEVelBeaconV3UUID(Data uuid) : ULRBLEVelBeaconUUID(std::move(uuid), 16) {}
    ULRBLEBeaconType type() const override { return ULRBLEBeaconType::VelBeaconV3; }
};

/// A beacon that the location service ranges.
class ULRBLEIBeaconUUID : public ULRBLEBeaconUUID {
public:
    static std::shared_ptr<ULRBLEIBeaconUUID> create(const std::string& uuid, std::optional<uint16_t> major = {},
                                                     std::optional<uint16_t> minor = {});
    static std::shared_ptr<ULRBLEIBeaconUUID> decode(NSKeyedUnarchiver& coder);
    static std::shared_ptr<ULRBLEIBeaconUUID> velBeaconStandardIBeaconUUID();  // under which our own beacons are ranged, too

    Data bytes() const override;  // the UUID, then major and minor, each with its high byte first; 0 for one that is absent
    ULRBLEBeaconType type() const override { return ULRBLEBeaconType::IBeacon; }

    bool isEqual(const NSObject& other) const override;
    size_t hash() const override;
    std::string description() const override;
    void encodeWithCoder(NSKeyedArchiver& coder) const override;

    const std::string uuid;
    const std::optional<uint16_t> major, minor;

private:
    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);
    ULRBLEIBeaconUUID(std::string uuid, std::optional<uint16_t> major, std::optional<uint16_t> minor)
        : uuid(std::move(uuid)), major(major), minor(minor) {}
};

/// One sighting of a beacon.
class ULRBLEBeacon : public ULRRecord {
public:
    static constexpr int64_t unknownTransmissionPower = 256;
    static std::optional<std::string> tolmesEnumStringForBeaconType(ULRBLEBeaconType type);
    static std::shared_ptr<ULRBLEBeacon> create(std::shared_ptr<ULRBLEBeaconUUID> uuid, int64_t rssi, int64_t transmissionPower,
                                                Date timestamp = Date::now());
    static std::shared_ptr<ULRBLEBeacon> decode(NSKeyedUnarchiver& coder);

    ULRBLEBeaconType type() const { return uuid->type(); }
    std::string tolmesBeaconTypeEnum() const { return *tolmesEnumStringForBeaconType(type()); }
    bool isStale() const;
    bool isRelevantForLocation(Date timeOfFix) const;

    bool isEqual(const NSObject& other) const override;
    size_t hash() const override;
    std::string description() const override;
    void encodeWithCoder(NSKeyedArchiver& coder) const override;

    const std::shared_ptr<ULRBLEBeaconUUID> uuid;
    const int64_t rssi, transmissionPower;  // dBm, from -127 to 127; the second as the beacon announced it, if it did
    const Date timestamp;

private:
    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);
    ULRBLEBeacon(std::shared_ptr<ULRBLEBeaconUUID> uuid, int64_t rssi, int64_t transmissionPower, Date timestamp)
        : uuid(std::move(uuid)), rssi(rssi), transmissionPower(transmissionPower), timestamp(timestamp) {}
};

}  // namespace dulm
