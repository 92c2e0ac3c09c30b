#pragma once
#include "platform/bluetooth/attributes.h"
#include "platform/location/region.h"

namespace dulm {

// What an advertisement says of the beacon that sent it. Plain values, for any thread. Any device nearby can send anything.

enum ULRPEBeaconType : uint64_t {
    ULRPEBeaconTypeIBeacon = 1,
    ULRPEBeaconTypeVelBeacon = 2,  // no frame that is read here has it
    ULRPEBeaconTypeVelBeaconV3Stable = 3,
    ULRPEBeaconTypeVelBeaconV3Ephemeral = 4,
};
inline constexpr uint64_t ULRPESourceFrameTypeVBv2 = 100;  // every other kind of frame has its beacon type's number

/// Whose manufacturer data is read. This is the number that Bluetooth keeps for those who have none of their own.
inline constexpr uint16_t ULRPEVelBeaconCompanyID = 0xffff;

struct ULRPEBeaconID {
    /// The UUID, then major and minor, each with its low byte first: not as they travel. None for a beacon without a UUID.
    static std::optional<ULRPEBeaconID> beaconIDForIBeacon(const CLBeacon& beacon);

    ULRPEBeaconType beaconType;
    Data beaconID;
    uint64_t sourceFrameType = beaconType;  // isn't compared

    std::string sourceFrameBeaconTypeString() const;
    std::string description() const;
    size_t hash() const { return beaconType * 31 + std::hash<Data>()(beaconID); }
    friend bool operator==(const ULRPEBeaconID& a, const ULRPEBeaconID& b) {
        return a.beaconType == b.beaconType && a.beaconID == b.beaconID;
    }
};

struct ULRPEBeaconInfo {
    using ServiceData = std::map<CBUUID, Data>;
    static constexpr const char* velBeaconV3ServiceID = "FFE4";
    static constexpr const char* velBeaconVBv2ServiceID = "FEAA";
    static constexpr int noSignalReading = 127;

    /// None when the advertisement holds no frame of our beacons. One that has both services is read as VBv2 only.
    static std::optional<ULRPEBeaconInfo> parseVelBeaconManufacturerData(const Data& manufacturerData, int RSSI,
                                                                         const ServiceData& services);
    static std::optional<ULRPEBeaconInfo> parseVelBeaconV3ManufacturerData(const Data& manufacturerData, int RSSI,
                                                                           const ServiceData& services);
    static std::optional<ULRPEBeaconInfo> parseVelBeaconVBv2UUIDData(const Data& frame, int RSSI);
    static bool isTelemetryFrame(const ServiceData& services);
    static std::optional<ULRPEBeaconInfo> beaconInfoForIBeacon(const CLBeacon& beacon);

    ULRPEBeaconID beaconID;
    std::optional<int64_t> signalStrength = {};  // in dB, against the power that the beacon announces
    std::optional<int> txPower = {};             // isn't compared
    CLProximity proximity = CLProximityUnknown;
    std::optional<Data> telemetry = {};
    bool mobile = false;  // isn't compared

    ULRPEBeaconInfo withTelemetry(std::optional<Data> other) const;
    std::string description() const;
    size_t hash() const;
    friend bool operator==(const ULRPEBeaconInfo& a, const ULRPEBeaconInfo& b) {
        return a.beaconID == b.beaconID && a.signalStrength == b.signalStrength && a.proximity == b.proximity && a.telemetry == b.telemetry;
    }
};

}  // namespace dulm
