/*
 * Describes one battery reading as a constant record of level, charging kind and time. Callers go
 * through create or decode, which may give null; the constructor is private and checks nothing.
 */
#pragma once
#include "location_reporting/records/record.h"

namespace dulm {

enum class ULRCharging : int64_t { NotCharging = 0, USB = 1, Wireless = 2, AC = 3, UnknownCharging = 4 };

/// The phone's battery at about the time of a fix.
class ULRPowerReading : public ULRRecord {
public:
    static std::optional<std::string> tolmesEnumStringForCharging(ULRCharging charging);
    static std::shared_ptr<ULRPowerReading> create(float level, ULRCharging charging, std::optional<Date> timestamp);
    static std::shared_ptr<ULRPowerReading> decode(NSKeyedUnarchiver& coder);

    // Dereferences without a test, which relies on create having refused values without a text.
    std::string tolmesChargingEnum() const { return *tolmesEnumStringForCharging(charging); }

    bool isEqual(const NSObject& other) const override;
    size_t hash() const override;
    std::string description() const override;
    void encodeWithCoder(NSKeyedArchiver& coder) const override;

    const float level;  // 0 to 1
    const ULRCharging charging;
    const Date timestamp;

private:
    // Lets make reach the private constructor for create.
    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);
    ULRPowerReading(float level, ULRCharging charging, Date timestamp) : level(level), charging(charging), timestamp(timestamp) {}
};

}  // namespace dulm
