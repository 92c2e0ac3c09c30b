/*
 * Checks the conversion of locations by comparing the JSON that would be sent. One test follows a
 * location with every kind of attachment through the whole batch, one feeds in values at or past
 * the limits, and one works out how motion samples are shared out.
 */
#include "location_reporting/server/readings.h"

#include <gmock/gmock.h>

#include "location_reporting/testing/reporting_world.h"
#include "platform/storage/json.h"

namespace dulm {
using namespace testing;

namespace {

/// "still 75, walking 25, onFoot 25"
std::string motionSent(std::initializer_list<CMMotionActivity> samples) {
    auto fields = sampleLocation()->fields();
    // The order of the samples doesn't show in the result, as the shares are listed in the order
    // of the activity types.
    for (auto& sample : samples) fields.motionActivities.insert(make<ULRMotionActivity>(sample));
    std::vector<std::string> shares;
    for (auto& one : motionActivityReadingFromLocation(*ULRLocation::create(fields))->activities())
        shares.push_back(format("%@ %d", one->type(), one->confidence()));
    return join(shares, ", ");
}

}  // namespace

TEST(Readings, SendWhatIsKnownOfALocation) {
    ReportingWorld world;
    const auto location = richLocation();
    const Value batch = batchFromLocations({location})->JSON();
    const Value& reading = batch["locationReadings"].getIf<Array>()->at(0);
    EXPECT_EQ(reading["timestampMs"].int64(), int64_t(location->timestamp().since1970() * 1000));
    EXPECT_EQ(*jsonFromValue(reading["location"]),
              R"({"altitudeMetersAboveSeaLevel":400,"horizontalAccuracyMeters":10,"latitudeE7":473700000,"longitudeE7":85400000,)"
              R"("verticalAccuracyMeters":5})");
    EXPECT_EQ(*jsonFromValue(reading["readingInfo"]),
              R"({"batteryCondition":{"charging":"ac","level":30,"scale":100},"source":"visitArrival"})");
    EXPECT_EQ(batch["activityReadings"].getIf<Array>()->at(0)["readingInfo"], Value(Dictionary()));

    const Array& metadatas = *batch["apiMetadatas"].getIf<Array>();
    // Stops the test here when the count is wrong, because the lines below index both entries.
    ASSERT_EQ(metadatas.size(), 2u);
    EXPECT_EQ(
        *jsonFromValue(metadatas[0]["placeReport"]),
        R"({"appSpecificTag":"","callingAppPackageName":"com.quemba.dulm","placeId":"home","source":"inferredGeofencing","type":"atPlace"})");
    // The first beacon's power is unknown and has no field; the third one's is 0 and has.
    EXPECT_EQ(*jsonFromValue(metadatas[1]["bleScanReport"]["bleScans"]),
              R"([{"id":"aHU6RE1vEiacYABQ5MAAZwABAAI=","rssiDbm":-70,"type":"type1"},)"
              R"({"id":"MTIzNDU=","rssiDbm":-60,"txPowerDbm":-4,"type":"type2"},)"
              R"({"id":"MDEyMzQ1Njc4OWFiY2RlZg==","rssiDbm":-50,"txPowerDbm":0,"type":"type3"}])");
}

TEST(Readings, LeaveOutWhatIsNotValid) {
    ReportingWorld world;
    const auto reading = [](double latitude, double verticalAccuracy, double accuracy = 1e12) {
        const auto fix = make<CLLocation>(CLLocationCoordinate2D{latitude, 0}, 400, accuracy, verticalAccuracy, Date::now());
        return locationReadingFromLocation(*ULRLocation::create({.location = fix}));
    };
    // Shows three rules at once: the latitude times 1e7 is -100000000.6 and loses its fraction,
    // the accuracy of 1e12 stops at the largest 32-bit number, and the negative vertical accuracy
    // takes the altitude of 400 with it.
    EXPECT_EQ(*jsonFromValue(reading(-10.00000006, -1)->location()->JSON()),
              R"({"horizontalAccuracyMeters":2147483647,"latitudeE7":-100000000,"longitudeE7":0})");
    // No latitude goes beyond 90 degrees.
    EXPECT_EQ(reading(91, 1), nullptr);
    EXPECT_EQ(reading(1, 1, -1), nullptr);
    EXPECT_EQ(batteryConditionFromPowerReading(*ULRPowerReading::create(0.999F, ULRCharging::USB, Date::now()))->level(), 99);
}

TEST(Readings, ShareOutTheMotion) {
    ReportingWorld world;
    const auto high = CMMotionActivityConfidenceHigh, medium = CMMotionActivityConfidenceMedium, low = CMMotionActivityConfidenceLow;
    EXPECT_EQ(motionSent({{.confidence = high, .stationary = true}, {.confidence = low, .walking = true}}),
              "still 75, walking 25, onFoot 25");
    // Both flags of the one sample weigh 2, so each has half of 4, and the sum of both halves is
    // on foot.
    EXPECT_EQ(motionSent({{.confidence = medium, .walking = true, .running = true}}), "walking 50, running 50, onFoot 100");
    // Confidence 7 isn't in the enumeration and weighs nothing, yet the type is still listed.
    EXPECT_EQ(motionSent({{.confidence = CMMotionActivityConfidence(7), .automotive = true}}), "inVehicle 0") << "no division by nothing";
    // A sample without flags gives a reading with an empty list, not null; the helper dereferences
    // it.
    EXPECT_EQ(motionSent({{.confidence = high}}), "");
}

}  // namespace dulm
