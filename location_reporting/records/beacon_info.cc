#include "location_reporting/records/beacon_info.h"

#include "location_reporting/records/ble_beacon.h"

namespace dulm {

// A VBv2 frame:                    its kind, the transmit power, 16 bytes of identifier
// A frame of version 3:            flags, an unused byte, the reference power, 16 bytes of identifier
// The manufacturer data beside it: the company, with its low byte first, and 23 bytes of telemetry
constexpr size_t vbv2FrameSize = 18, v3FrameSize = 19, v3ManufacturerDataSize = 25;
constexpr uint8_t vbv2IdentifierFrame = 0x00, vbv2TelemetryFrame = 0x20;
constexpr uint8_t v3EphemeralFlag = 0x40, v3MobileFlag = 0x80;

// The identifier

std::optional<ULRPEBeaconID> ULRPEBeaconID::beaconIDForIBeacon(const CLBeacon& beacon) {
    auto bytes = ULRBytesOfUUID(beacon.proximityUUID);
    if (!bytes) return std::nullopt;
    for (const uint16_t number : {beacon.major, beacon.minor}) *bytes += {char(number), char(number >> 8)};
    return ULRPEBeaconID{ULRPEBeaconTypeIBeacon, Data(*bytes)};
}

std::string ULRPEBeaconID::sourceFrameBeaconTypeString() const {
    constexpr std::pair<uint64_t, const char*> names[] = {{ULRPEBeaconTypeVelBeaconV3Stable, "velbeaconv3stable"},
                                                          {ULRPEBeaconTypeVelBeaconV3Ephemeral, "velbeaconv3ephemeral"},
                                                          {ULRPESourceFrameTypeVBv2, "vbv2"}};
    return ULRTextFor(names, sourceFrameType).value_or("unknown source frame beacon type");
}

std::string ULRPEBeaconID::description() const {
    switch (beaconType) {
        case ULRPEBeaconTypeIBeacon:
            return format("PEBeaconID: type=IBEACON id=%@", beaconID);
        case ULRPEBeaconTypeVelBeacon:
            return format("PEBeaconID: type=VELBEACON id=%@", beaconID);
        case ULRPEBeaconTypeVelBeaconV3Stable:
            return format("PEBeaconID: type=VELBEACONV3_STABLE source=%@ id=%@", sourceFrameBeaconTypeString(), beaconID);
        case ULRPEBeaconTypeVelBeaconV3Ephemeral:
            return format("PEBeaconID: type=VELBEACONV3_EPHEMERAL id=%@", beaconID);
    }
    return format("PEBeacon with invalid type %lu", beaconType);
}

// Reading advertisements

static Data frameOfService(const ULRPEBeaconInfo::ServiceData& services, const char* service) {
    const auto found = services.find(service);
    return found == services.end() ? Data() : found->second;
}

static std::optional<int64_t> signalAgainst(int RSSI, int8_t announced) {
    return RSSI == ULRPEBeaconInfo::noSignalReading ? std::nullopt : std::optional(int64_t(RSSI) - announced);
}

std::optional<ULRPEBeaconInfo> ULRPEBeaconInfo::parseVelBeaconManufacturerData(const Data& manufacturerData, int RSSI,
                                                                               const ServiceData& services) {
    if (services.contains(velBeaconVBv2ServiceID))
        return parseVelBeaconVBv2UUIDData(frameOfService(services, velBeaconVBv2ServiceID), RSSI);
    return parseVelBeaconV3ManufacturerData(manufacturerData, RSSI, services);
}

std::optional<ULRPEBeaconInfo> ULRPEBeaconInfo::parseVelBeaconVBv2UUIDData(const Data& frame, int RSSI) {
    if (frame.size() != vbv2FrameSize || frame[0] != vbv2IdentifierFrame) return std::nullopt;
    const auto power = int8_t(frame[1]);
    return ULRPEBeaconInfo{.beaconID = {ULRPEBeaconTypeVelBeaconV3Stable, frame.subdata(2), ULRPESourceFrameTypeVBv2},
                           .signalStrength = signalAgainst(RSSI, power),
                           .txPower = power};
}

std::optional<ULRPEBeaconInfo> ULRPEBeaconInfo::parseVelBeaconV3ManufacturerData(const Data& extra, int RSSI, const ServiceData& services) {
    const Data frame = frameOfService(services, velBeaconV3ServiceID);
    if (frame.size() != v3FrameSize) return std::nullopt;
    const auto type = frame[0] & v3EphemeralFlag ? ULRPEBeaconTypeVelBeaconV3Ephemeral : ULRPEBeaconTypeVelBeaconV3Stable;
    ULRPEBeaconInfo info{.beaconID = {type, frame.subdata(3)},
                         .signalStrength = signalAgainst(RSSI, int8_t(frame[2])),
                         .mobile = (frame[0] & v3MobileFlag) != 0};
    if (extra.size() != v3ManufacturerDataSize || (extra[0] | extra[1] << 8) != ULRPEVelBeaconCompanyID) return info;

    info.telemetry = extra.subdata(2);
    const int64_t beaconsOwnMeasure = 20 - extra[4] % 85;
    info.signalStrength = info.signalStrength ? (*info.signalStrength + beaconsOwnMeasure) / 2 : beaconsOwnMeasure;
    return info;
}

bool ULRPEBeaconInfo::isTelemetryFrame(const ServiceData& services) {
    const Data frame = frameOfService(services, velBeaconVBv2ServiceID);
    return frame.size() >= 2 && frame[0] == vbv2TelemetryFrame;
}

std::optional<ULRPEBeaconInfo> ULRPEBeaconInfo::beaconInfoForIBeacon(const CLBeacon& beacon) {
    const auto identifier = ULRPEBeaconID::beaconIDForIBeacon(beacon);
    if (!identifier) return std::nullopt;
    return ULRPEBeaconInfo{.beaconID = *identifier, .proximity = beacon.proximity};
}

// The value

ULRPEBeaconInfo ULRPEBeaconInfo::withTelemetry(std::optional<Data> other) const {
    ULRPEBeaconInfo info = *this;
    info.telemetry = std::move(other);
    return info;
}

size_t ULRPEBeaconInfo::hash() const {
    return ((beaconID.hash() * 31 + ULRHashOf(signalStrength)) * 31 + proximity) * 31 + ULRHashOf(telemetry);
}

std::string ULRPEBeaconInfo::description() const {
    switch (beaconID.beaconType) {
        case ULRPEBeaconTypeIBeacon:
            return format("PEBeaconInfo: %@ proximity=%ld", beaconID.description(), proximity);
        case ULRPEBeaconTypeVelBeacon:
            return format("PEBeaconInfo: %@ signalStrength=%@ telemetry=%@", beaconID.description(), signalStrength, telemetry);
        case ULRPEBeaconTypeVelBeaconV3Stable:
        case ULRPEBeaconTypeVelBeaconV3Ephemeral:
            return format("PEBeaconInfo: %@ signalStrength=%@ telemetry=%@ mobile=%d", beaconID.description(), signalStrength, telemetry,
                          mobile);
    }
    return format("PEBeaconInfo with invalid type %lu", beaconID.beaconType);
}

}  // namespace dulm
