/*
 * Turns the battery state of the device into a reading for a location. powerReading() asks a
 * reader for a dictionary and hands it to powerReadingFromDictionary(), which checks the entries
 * and builds the record. An unknown battery state and a dictionary with a gap both end as null.
 */
#include "location_reporting/gates/power_observer.h"

#include "location_reporting/runtime/logger.h"
#include "platform/system/device.h"

namespace dulm {

std::optional<Dictionary> ULRBasicPowerReader::powerReadingDictionary() {
    auto& device = UIDevice::current();
    device.batteryMonitoringEnabled = true;  // every time: the host application may have switched it off
    const UIDeviceBatteryState state = device.batteryState();
    if (state == UIDeviceBatteryStateUnknown) return std::nullopt;
    return Dictionary{{"level", device.batteryLevel()}, {"charging", state == UIDeviceBatteryStateCharging}, {"timestamp", Date::now()}};
}

std::shared_ptr<ULRPowerReading> ULRPowerObserver::powerReading() {
    std::lock_guard guard(lock_);
    // The factory may give null. The basic reader then takes the place for good, so the factory
    // isn't asked again. The lock also covers the measuring below.
    if (!powerReader_ && rawReader_) powerReader_ = rawReader_();
    if (!powerReader_) powerReader_ = std::make_unique<ULRBasicPowerReader>();
    const auto measured = powerReader_->powerReadingDictionary();
    return measured ? powerReadingFromDictionary(*measured) : nullptr;
}

std::shared_ptr<ULRPowerReading> ULRPowerObserver::powerReadingFromDictionary(const Dictionary& dictionary) {
    const Value measured(dictionary);
    auto* timestamp = measured["timestamp"].getIf<Date>();
    if (measured["level"].isNull() || measured["charging"].isNull() || !timestamp) {
        ULRLog(ULRLogLevel::Misuse, "%@ requires a valid power reading dictionary.", "ULRPowerObserver");
        return nullptr;
    }
    // The dictionary holds just a yes or no, so a yes becomes UnknownCharging.
    const auto charging = measured["charging"].boolean() ? ULRCharging::UnknownCharging : ULRCharging::NotCharging;
    return ULRPowerReading::create(float(measured["level"].real()), charging, *timestamp);
}

}  // namespace dulm
