/*
 * Turns collected locations into the objects that the server's API takes. The batch builder walks
 * the locations in order and asks the other functions for a position reading, for place report and
 * beacon metadata, and for a motion reading. A function that has nothing to tell answers null, and
 * the batch drops it, so one location may add to some lists and not to others. Nothing is kept
 * between calls.
 */
#include "location_reporting/server/readings.h"

#include <cmath>

#include "api_client/common/json_values.h"
#include "location_reporting/runtime/logger.h"

namespace dulm {

// Cuts off the fraction and holds the result within 32 bits, although the type is wider: an
// accuracy of 1e12 metres goes out as 2147483647.
static int64_t wholeNumber(double measure) { return std::clamp<int64_t>(Number(measure).int64(), INT32_MIN, INT32_MAX); }

// Multiplies before the conversion, or the fraction of the second would be lost: 1.5 seconds
// become 1500.
int64_t millisecondsSince1970(Date date) { return Number(date.since1970() * 1000).int64(); }

std::shared_ptr<PWXUserlocationApiLocationReading> locationReadingFromLocation(const ULRLocation& location) {
    // Costs the location only its position. The batch still takes its place reports, beacons and
    // motion, as those are asked for separately.
    if (!location.validHorizontalAccuracy() || !location.validCoordinate()) {
        ULRLog(ULRLogLevel::Misuse, "%@ requires a valid location.", "ULRConnection");
        return nullptr;
    }
    const auto fix = make<PWXUserlocationApiLocation>();
    fix->setLatitudeE7(ULRLatitudeE7FromCoordinate(location.coordinate()));
    fix->setLongitudeE7(ULRLongitudeE7FromCoordinate(location.coordinate()));
    fix->setHorizontalAccuracyMeters(wholeNumber(location.horizontalAccuracy()));
    if (location.validSpeed()) fix->setSpeedMetersPerSecond(wholeNumber(location.speed()));
    if (location.validCourse()) fix->setHeadingDegreesEastOfTrueNorth(wholeNumber(location.course()));
    // Altitude and its accuracy go together or not at all, so the server never gets a height
    // without knowing how far to believe it.
    if (location.validVerticalAccuracy() && location.validAltitude()) {
        fix->setVerticalAccuracyMeters(wholeNumber(location.verticalAccuracy()));
        fix->setAltitudeMetersAboveSeaLevel(wholeNumber(location.altitude()));
    }
    // Set on the reading even when it stays empty; a source is named only for the arrival at a
    // visit and the departure from it.
    const auto info = make<PWXUserlocationApiReadingInfo>();
    if (location.source == ULRLocationSourceVisitArrival) info->setSource("visitArrival");
    if (location.source == ULRLocationSourceVisitDeparture) info->setSource("visitDeparture");
    if (location.powerReading) info->setBatteryCondition(batteryConditionFromPowerReading(*location.powerReading));

    const auto reading = make<PWXUserlocationApiLocationReading>();
    reading->setTimestampMs(millisecondsSince1970(location.timestamp()));
    reading->setLocation(fix);
    reading->setReadingInfo(info);
    return reading;
}

std::shared_ptr<PWXUserlocationApiBatteryCondition> batteryConditionFromPowerReading(const ULRPowerReading& reading) {
    const auto condition = make<PWXUserlocationApiBatteryCondition>();
    condition->setScale(100);
    // The level is a fraction of one and is cut, not rounded: 0.999 gives 99, so 100 is sent only
    // for a full battery.
    condition->setLevel(wholeNumber(reading.level * 100));
    condition->setCharging(reading.tolmesChargingEnum());
    return condition;
}

std::shared_ptr<PWXUserlocationApiMetadata> placeReportMetadataFromPlaceReport(const ULRPlaceReport& report) {
    const auto place = make<PWXUserlocationApiPlaceReport>();
    place->setCallingAppPackageName(ULRPlaceReport::callingAppBundleID());
    place->setPlaceId(report.placeID);
    place->setAppSpecificTag(report.appSpecificTag);
    place->setSource(report.tolmesReportSourceEnum());
    place->setType(report.tolmesReportTypeEnum());
    const auto metadata = make<PWXUserlocationApiMetadata>();
    metadata->setPlaceReport(place);
    // The report's own time, not that of the location that carries it.
    metadata->setTimestampMs(millisecondsSince1970(report.timestamp));
    return metadata;
}

std::shared_ptr<PWXUserlocationApiMetadata> BLEScanMetadataFromLocation(const ULRLocation& location) {
    // Null rather than an empty scan, so that the batch gets no entry for a location without
    // beacons.
    if (location.beacons.empty()) return nullptr;
    std::vector<std::shared_ptr<PWXUserlocationBleStrengthProto>> scans;
    for (auto& beacon : location.beacons) {
        const auto scan = make<PWXUserlocationBleStrengthProto>();
        scan->setType(beacon->tolmesBeaconTypeEnum());
        scan->setIdentifier(WebSafeBase64StringFromData(beacon->uuid->bytes()));
        scan->setRssiDbm(beacon->rssi);
        // An unknown power is left out instead of being sent as a number. Zero is a real
        // measurement and does go out.
        if (beacon->transmissionPower != ULRBLEBeacon::unknownTransmissionPower) scan->setTxPowerDbm(beacon->transmissionPower);
        scans.push_back(scan);
    }
    const auto report = make<PWXUserlocationApiBleScanReport>();
    report->setBleScans(scans);
    const auto metadata = make<PWXUserlocationApiMetadata>();
    metadata->setBleScanReport(report);
    metadata->setTimestampMs(millisecondsSince1970(location.timestamp()));
    return metadata;
}

// Motion

static unsigned weightOfConfidence(CMMotionActivityConfidence confidence) {
    // Low, medium and high count 0, 1 and 2; one is added so that a low confidence still has
    // weight. A value outside that range weighs nothing.
    const auto level = int64_t(confidence);
    return level >= 0 && level <= 2 ? unsigned(level) + 1 : 0;
}

// Each flag that is set votes for its type with the weight of its sample's confidence, and each
// type gets its percentage of all votes. Still with high confidence and walking with low weigh 3
// and 1, so the factor is 25 and the shares are 75 and 25.
std::shared_ptr<PWXUserlocationApiActivityReading> motionActivityReadingFromLocation(const ULRLocation& location) {
    if (location.motionActivities.empty()) return nullptr;
    std::map<ULRActivityType, unsigned> tally;
    unsigned sum = 0;
    for (auto& one : location.motionActivities) {
        // The flags don't exclude each other. A sample with two of them set votes with its full
        // weight for both, and both votes enter the sum.
        const std::pair<bool, ULRActivityType> flags[] = {
            {one->stationary, ULRActivityType::Still},  {one->walking, ULRActivityType::Walking},
            {one->running, ULRActivityType::Running},   {one->automotive, ULRActivityType::InVehicle},
            {one->cycling, ULRActivityType::OnBicycle}, {one->unknown, ULRActivityType::Unknown},
        };
        for (auto& [isSet, type] : flags) {
            if (!isSet) continue;
            tally[type] += weightOfConfidence(one->confidence);
            sum += weightOfConfidence(one->confidence);
        }
    }

    // The sum is zero when no flag is set or no confidence is known; the shares are then 0 instead
    // of the result of a division by zero.
    const float factor = sum > 0 ? 100.0F / float(sum) : 0;
    std::vector<std::shared_ptr<PWXUserlocationApiActivity>> activities;
    const auto add = [&](ULRActivityType type, int64_t share) {
        activities.push_back(make<PWXUserlocationApiActivity>());
        activities.back()->setType(ULRMotionActivity::tolmesEnumStringForActivityType(type));
        activities.back()->setConfidence(share);
    };
    int64_t onFoot = 0;
    for (auto& [type, weight] : tally) {
        // Rounded one by one, so the shares needn't add up to 100: three equal weights give 33
        // each.
        const int64_t share = std::lround(factor * float(weight));
        if (type == ULRActivityType::Walking || type == ULRActivityType::Running) onFoot += share;
        add(type, share);
    }
    // Comes on top of walking and running, which keep their own entries, so the list may total
    // more than 100. It depends on the types being present, not on their share: walking without
    // weight still brings an entry of 0.
    if (tally.contains(ULRActivityType::Walking) || tally.contains(ULRActivityType::Running)) add(ULRActivityType::OnFoot, onFoot);

    const auto reading = make<PWXUserlocationApiActivityReading>();
    reading->setActivities(activities);
    reading->setReadingInfo(make<PWXUserlocationApiReadingInfo>());
    reading->setTimestampMs(millisecondsSince1970(location.timestamp()));
    return reading;
}

// The batch

template <class T>
static void appendUnlessNull(std::vector<std::shared_ptr<T>>& list, std::shared_ptr<T> one) {
    // Takes the pointer by value so that it can be moved into the list.
    if (one) list.push_back(std::move(one));
}

std::shared_ptr<PWXUserlocationApiBatch> batchFromLocations(const ULRLocations& locations) {
    std::vector<std::shared_ptr<PWXUserlocationApiLocationReading>> readings;
    std::vector<std::shared_ptr<PWXUserlocationApiMetadata>> metadatas;
    std::vector<std::shared_ptr<PWXUserlocationApiActivityReading>> activities;
    for (auto& location : locations) {
        // No pointer in the list may be null, since each is dereferenced here. For one location
        // the place reports come before the beacon scan.
        appendUnlessNull(readings, locationReadingFromLocation(*location));
        for (auto& report : location->placeReports) metadatas.push_back(placeReportMetadataFromPlaceReport(*report));
        appendUnlessNull(metadatas, BLEScanMetadataFromLocation(*location));
        appendUnlessNull(activities, motionActivityReadingFromLocation(*location));
    }
    const auto batch = make<PWXUserlocationApiBatch>();
    if (!readings.empty()) batch->setLocationReadings(readings);
    if (!metadatas.empty()) batch->setApiMetadatas(metadatas);
    if (!activities.empty()) batch->setActivityReadings(activities);
    return batch;
}

}  // namespace dulm
