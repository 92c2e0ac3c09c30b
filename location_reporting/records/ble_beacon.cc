#include "location_reporting/records/ble_beacon.h"

#include "location_reporting/records/geography.h"
#include "location_reporting/runtime/logger.h"
#include "platform/base/encoding.h"
#include "platform/base/text.h"

namespace dulm {

constexpr double secondsABeaconIsRelevant = 60;

constexpr std::pair<ULRBLEBeaconType, const char*> beaconTypeTexts[] = {
    {ULRBLEBeaconType::Unknown, "unknown"},
    {ULRBLEBeaconType::IBeacon, "type1"},
    {ULRBLEBeaconType::VelBeaconV1, "type2"},
    {ULRBLEBeaconType::VelBeaconV3, "type3"},
};

std::optional<std::string> ULRBytesOfUUID(const std::string& uuid) {
    const auto bytes = bytesFromHex(replaceAll(uuid, "-", ""));
    return bytes && bytes->size() == 16 ? bytes : std::nullopt;
}

std::optional<std::string> ULRCheckedProximityUUID(Class logger, const std::string& uuid, std::optional<uint16_t> major,
                                                   std::optional<uint16_t> minor) {
    const auto bytes = ULRBytesOfUUID(uuid);
    ULRRequirements expect(logger);
    expect(bytes, "%@ requires a valid UUID.");
    expect(major || !minor, "%@ requires a valid major value if a minor value is provided.");
    return bytes ? std::optional(uuidFromBytes(*bytes)) : std::nullopt;
}

// Our own beacons

void ULRBLEVelBeaconUUID::didMake() {
    if (uuid_.size() != usualSize_) ULRLog(ULRLogLevel::Misuse, "%@ requires a valid UUID.", isa());
}

void ULRBLEVelBeaconUUID::encodeWithCoder(NSKeyedArchiver& coder) const { coder.encodeObject(uuid_, "uuid"); }

bool ULRBLEVelBeaconUUID::isEqual(const NSObject& other) const {
    auto* that = dynamic_cast<const ULRBLEVelBeaconUUID*>(&other);
    return that && type() == that->type() && uuid_ == that->uuid_;
}

size_t ULRBLEVelBeaconUUID::hash() const { return ULRHashOf(uuid_); }

std::string ULRBLEVelBeaconUUID::description() const { return format("<%@:%p uuid=%@>", isa(), this, uuid_); }

// Ranged beacons

std::shared_ptr<ULRBLEIBeaconUUID> ULRBLEIBeaconUUID::create(const std::string& uuid, std::optional<uint16_t> major,
                                                             std::optional<uint16_t> minor) {
    const auto checked = ULRCheckedProximityUUID(typeid(ULRBLEIBeaconUUID), uuid, major, minor);
    return checked ? make<ULRBLEIBeaconUUID>(*checked, major, minor) : nullptr;
}

std::shared_ptr<ULRBLEIBeaconUUID> ULRBLEIBeaconUUID::velBeaconStandardIBeaconUUID() {
    return create("00000000-0001-4000-8550-1DBACE314159");
}

std::shared_ptr<ULRBLEIBeaconUUID> ULRBLEIBeaconUUID::decode(NSKeyedUnarchiver& coder) {
    return create(coder.decodeObject("uuid").string(), ULRDecodeOptional<uint16_t>(coder, "major"),
                  ULRDecodeOptional<uint16_t>(coder, "minor"));
}

void ULRBLEIBeaconUUID::encodeWithCoder(NSKeyedArchiver& coder) const {
    coder.encodeObject(uuid, "uuid");
    coder.encodeObject(major, "major");
    coder.encodeObject(minor, "minor");
}

Data ULRBLEIBeaconUUID::bytes() const {
    std::string all = *ULRBytesOfUUID(uuid);
    for (const uint16_t number : {major.value_or(0), minor.value_or(0)}) all += {char(number >> 8), char(number)};
    return Data(std::move(all));
}

bool ULRBLEIBeaconUUID::isEqual(const NSObject& other) const {
    auto* that = dynamic_cast<const ULRBLEIBeaconUUID*>(&other);
    return that && uuid == that->uuid && major == that->major && minor == that->minor;
}

size_t ULRBLEIBeaconUUID::hash() const { return ULRHashOf(uuid, major, minor); }

std::string ULRBLEIBeaconUUID::description() const {
    return format("<%@:%p uuid=%@ major=%ld minor=%ld>", isa(), this, uuid, major.value_or(0), minor.value_or(0));
}

// Sightings

std::optional<std::string> ULRBLEBeacon::tolmesEnumStringForBeaconType(ULRBLEBeaconType type) { return ULRTextFor(beaconTypeTexts, type); }

std::shared_ptr<ULRBLEBeacon> ULRBLEBeacon::create(std::shared_ptr<ULRBLEBeaconUUID> uuid, int64_t rssi, int64_t transmissionPower,
                                                   Date timestamp) {
    const auto isPower = [](int64_t dBm) { return dBm >= -127 && dBm <= 127; };
    ULRRequirements require(typeid(ULRBLEBeacon));
    require(uuid, "%@ requires a valid beacon UUID.");
    require(isPower(rssi), "%@ requires a valid RSSI value.");
    require(isPower(transmissionPower) || transmissionPower == unknownTransmissionPower, "%@ requires a valid transmission power value.");
    return require.met() ? make<ULRBLEBeacon>(std::move(uuid), rssi, transmissionPower, timestamp) : nullptr;
}

std::shared_ptr<ULRBLEBeacon> ULRBLEBeacon::decode(NSKeyedUnarchiver& coder) {
    return create(coder.decodeObject<ULRBLEBeaconUUID>("uuid"), coder.decodeObject("rssi").int64(),
                  coder.decodeObject("transmissionPower").int64(), ULRDecodeOptional<Date>(coder, "timestamp").value_or(Date::now()));
}

void ULRBLEBeacon::encodeWithCoder(NSKeyedArchiver& coder) const {
    coder.encodeObject(uuid, "uuid");
    coder.encodeObject(rssi, "rssi");
    coder.encodeObject(transmissionPower, "transmissionPower");
    coder.encodeObject(timestamp, "timestamp");
}

bool ULRBLEBeacon::isStale() const { return timestamp.sinceNow() < -ULRStaleAfterSeconds; }

bool ULRBLEBeacon::isRelevantForLocation(Date timeOfFix) const { return std::abs(timestamp - timeOfFix) < secondsABeaconIsRelevant; }

bool ULRBLEBeacon::isEqual(const NSObject& other) const {
    auto* that = dynamic_cast<const ULRBLEBeacon*>(&other);
    return that && equal(uuid, that->uuid) && rssi == that->rssi && transmissionPower == that->transmissionPower &&
           timestamp == that->timestamp;
}

size_t ULRBLEBeacon::hash() const { return size_t(type()) + size_t(rssi) + size_t(transmissionPower) + ULRHashOf(uuid, timestamp); }

std::string ULRBLEBeacon::description() const {
    const std::string power = transmissionPower == unknownTransmissionPower ? "unknown" : std::to_string(transmissionPower);
    return format("<%@:%p\n\tbeaconType=%ld (%@)\n\tuuid=%@\n\trssi=%ld\n\ttransmissionPower=%@\n\ttimestamp=%@\n>", isa(), this, type(),
                  tolmesBeaconTypeEnum(), uuid, rssi, power, ulrDescription(timestamp));
}

}  // namespace dulm
