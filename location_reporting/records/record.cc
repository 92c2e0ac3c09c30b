/*
 * Tells the unarchiver which factory rebuilds each archived class, looked up by the name stored in
 * the archive. This must run before records are read back.
 */
#include "location_reporting/records/record.h"

#include "location_reporting/records/beacon_trigger_cache_entry.h"
#include "location_reporting/records/burst_request.h"
#include "location_reporting/records/location.h"
#include "location_reporting/records/server_settings.h"

namespace dulm {

void ULRRegisterArchivedRecords() {
    // The strings are part of the archive format: renaming a C++ class mustn't change its string,
    // or existing archives no longer find their factory. An old name can stay as a further row
    // with the same factory. The payload has no fields to read, so its factory just makes one.
    const std::pair<const char*, NSKeyedUnarchiver::Factory> classes[] = {
        {"ULRLocation", ULRLocation::decode},
        {"ULRCircularRegion", ULRCircularRegion::decode},
        {"ULRBeaconRegion", ULRBeaconRegion::decode},
        {"ULRPlaceReport", ULRPlaceReport::decode},
        {"ULRPlaceReportPayload", [](auto&) { return make<ULRPlaceReportPayload>(); }},
        {"ULRPowerReading", ULRPowerReading::decode},
        {"ULRMotionActivity", ULRMotionActivity::decode},
        {"ULRBeaconTriggerCacheEntry", ULRBeaconTriggerCacheEntry::decode},
        {"ULRBurstRequest", ULRBurstRequest::decode},
        {"ULRWexdalSettings", ULRWexdalSettings::decode},
        {"ULRBLEBeacon", ULRBLEBeacon::decode},
        {"ULRBLEIBeaconUUID", ULRBLEIBeaconUUID::decode},
        {"ULRBLEVelBeaconV1UUID", ULRBLEVelBeaconUUID::decode<ULRBLEVelBeaconV1UUID>},
        {"ULRBLEVelBeaconV3UUID", ULRBLEVelBeaconUUID::decode<ULRBLEVelBeaconV3UUID>},
        // The names of these two in older archives.
        {"ULRBLEQBeaconV1UUID", ULRBLEVelBeaconUUID::decode<ULRBLEVelBeaconV1UUID>},
        {"ULRBLEQBeaconV3UUID", ULRBLEVelBeaconUUID::decode<ULRBLEVelBeaconV3UUID>},
    };
    for (auto& [name, factory] : classes) NSKeyedUnarchiver::setClass(name, factory);
    // CLLocation is registered by its type instead of by a factory from this table.
    NSKeyedUnarchiver::setClass<CLLocation>({"CLLocation"});
}

}  // namespace dulm
