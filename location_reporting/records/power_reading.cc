/*
 * Checks, archives and compares battery readings. decode only gathers the fields and leaves the
 * judgement to create, so both ways in have the same limits. A reading that passes is constant,
 * and its charging kind has a text in the table below.
 */
#include "location_reporting/records/power_reading.h"

#include "location_reporting/runtime/logger.h"

namespace dulm {

// create refuses a charging value that has no row here.
constexpr std::pair<ULRCharging, const char*> chargingTexts[] = {
    {ULRCharging::NotCharging, "notCharging"},
    {ULRCharging::USB, "usb"},
    {ULRCharging::Wireless, "wireless"},
    {ULRCharging::AC, "ac"},
    {ULRCharging::UnknownCharging, "unknownCharging"},
};

std::optional<std::string> ULRPowerReading::tolmesEnumStringForCharging(ULRCharging charging) {
    return ULRTextFor(chargingTexts, charging);
}

std::shared_ptr<ULRPowerReading> ULRPowerReading::create(float level, ULRCharging charging, std::optional<Date> timestamp) {
    ULRRequirements require(typeid(ULRPowerReading));
    // Both ends are allowed. NaN fails both comparisons and is refused.
    require(level >= 0 && level <= 1, "%@ requires a level from %f to %f.", 0.0, 1.0);
    require(tolmesEnumStringForCharging(charging), "%@ requires a valid charging type.");
    // No default is filled in: a reading without a time is refused.
    require(timestamp, "%@ requires a valid timestamp.");
    return require.met() ? make<ULRPowerReading>(level, charging, *timestamp) : nullptr;
}

std::shared_ptr<ULRPowerReading> ULRPowerReading::decode(NSKeyedUnarchiver& coder) {
    // Narrowed to float before the check, so 1.00000001 becomes 1 and passes, while 1.0001 stays
    // too large.
    return create(float(coder.decodeObject("level").real()), ULRCharging(coder.decodeObject("charging").int64()),
                  ULRDecodeOptional<Date>(coder, "timestamp"));
}

void ULRPowerReading::encodeWithCoder(NSKeyedArchiver& coder) const {
    coder.encodeObject(level, "level");
    coder.encodeObject(int64_t(charging), "charging");
    coder.encodeObject(timestamp, "timestamp");
}

bool ULRPowerReading::isEqual(const NSObject& other) const {
    auto* that = dynamic_cast<const ULRPowerReading*>(&other);
    return that && level == that->level && charging == that->charging && timestamp == that->timestamp;
}

// Levels count in whole hundredths: 0.5 and 0.505 both add 50, and isEqual separates them.
size_t ULRPowerReading::hash() const { return size_t(charging) + ULRWholePart(level * 100) + ULRHashOf(timestamp); }

std::string ULRPowerReading::description() const {
    return format("<%@:%p\n\tlevel=%f\n\tcharging=%ld (%@)\n\ttimestamp=%@\n>", isa(), this, level, charging, tolmesChargingEnum(),
                  ulrDescription(timestamp));
}

}  // namespace dulm
