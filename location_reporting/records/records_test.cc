/*
 * Pins down the limits, archiving, equality, thinning and parsing of the location library's
 * records. Most tests walk a table of inputs and expected results, many of them right at a limit.
 * throughArchive sends a value through a real archive and back, and Forged puts fields into one
 * that no proper record would write. Tests that depend on time or on the log set up a
 * ReportingWorld first.
 */
#include <gmock/gmock.h>

#include "location_reporting/records/beacon_info.h"
#include "location_reporting/testing/reporting_world.h"
#include "platform/base/encoding.h"

namespace dulm {
using namespace testing;

namespace {

constexpr const char* someUUID = "68753A44-4D6F-1226-9C60-0050E4C00067";
const std::string sixteenBytes = "000102030405060708090a0b0c0d0e0f";

// Dereferences the parsed bytes, so the digits must be valid hex.
Data hex(const std::string& digits) { return Data(*bytesFromHex(digits)); }

// Gives back the result unopened, so that a test can also expect a refusal.
Result<Value> throughArchive(const Value& value) {
    ULRRegisterArchivedRecords();
    return NSKeyedUnarchiver::unarchivedObject(*NSKeyedArchiver::archivedData(value));
}

/// Goes into an archive as whatever it is told.
struct Forged : NSObject, NSCoding {
    Forged(std::string name, Dictionary fields) : name(std::move(name)), fields(std::move(fields)) {}
    // The archive stores this name, so on the way back the factory of the real class gets the
    // forged fields.
    std::string classNameForCoder() const override { return name; }
    void encodeWithCoder(NSKeyedArchiver& coder) const override {
        for (auto& [key, value] : fields) coder.encodeObject(value, key);
    }
    std::string name;
    Dictionary fields;
};

Value forged(std::string name, Dictionary fields) { return make<Forged>(std::move(name), std::move(fields)); }

}  // namespace

TEST(Geography, JudgesFixesWithTheLimitsIncluded) {
    ReportingWorld world;
    // The accuracy is the horizontal one; the vertical accuracy is -1, which Core Location takes
    // as invalid. A larger age puts the timestamp further back.
    const auto fix = [](double accuracy, double age = 0, double latitude = 1) {
        return make<CLLocation>(CLLocationCoordinate2D{latitude, 2}, 0, accuracy, -1, Date::now() - age);
    };
    EXPECT_TRUE(ULRCLLocationGPSAccurate(fix(20)) && !ULRCLLocationGPSAccurate(fix(20.0001)));
    EXPECT_TRUE(ULRCLLocationWifiAccurate(fix(80)) && !ULRCLLocationWifiAccurate(fix(80.0001)));
    // An age of exactly 60 must still be fresh, which needs a clock that doesn't move between
    // making the fix and judging it. A missing fix is stale.
    EXPECT_TRUE(!ULRCLLocationStale(fix(5, 60)) && ULRCLLocationStale(fix(5, 60.001)) && ULRCLLocationStale(nullptr));
    // A negative accuracy passes the GPS limit, being below 20, yet the loop below shows that it
    // isn't reportable. Zero is.
    EXPECT_TRUE(ULRCLLocationGPSAccurate(fix(-1)) && ULRCLLocationReportable(fix(0)));
    // A NaN age gives a NaN timestamp, so this covers a bad time as well as bad accuracies and
    // latitudes.
    for (auto& bad : {fix(-1), fix(NAN), fix(5, NAN), fix(5, 0, 91), fix(5, 0, NAN), fix(5, 0, INFINITY)})
        EXPECT_FALSE(ULRCLLocationReportable(bad));
}

TEST(Geography, ConvertsDegrees) {
    // 190 - 360 gives -170. Both 180 and -180 stay as they are, and 540 and -540 keep their sign
    // on the way to them.
    const std::pair<double, double> longitudes[] = {{190, -170}, {-190, 170}, {540, 180}, {-540, -180}, {180, 180}, {-180, -180}, {720, 0}};
    for (auto& [given, normal] : longitudes) EXPECT_EQ(ULRNormalizedLongitude(given), normal);
    // At this size a double can't resolve single degrees, so only the range is checked.
    EXPECT_LE(std::abs(ULRNormalizedLongitude(1e300)), 180);
    EXPECT_TRUE(std::isnan(ULRNormalizedLongitude(INFINITY)));
    // 1000 metres span 0.009 degrees at the equator. The cosine of 60 degrees is 0.5, which
    // doubles that to 0.018; the sign of the latitude doesn't matter.
    EXPECT_NEAR(ULRLongitudeDegreesFromMeters(1000, -60), 0.018, 1e-12);

    // The values match adding a half and cutting the fraction: 12345678.9 becomes 12345679, and
    // -100000000 + 0.5 becomes -99999999. Rounding to the nearest would fail on -10. NaN gives 0,
    // and a number that is too large stops at the maximum.
    const std::pair<double, int32_t> e7[] = {{37.4219999, 374219999}, {1.23456789, 12345679}, {-10, -99999999}, {-0.00000004, 0}, {NAN, 0},
                                             {1e300, INT32_MAX}};
    for (auto& [degrees, units] : e7) EXPECT_EQ(ULRLatitudeE7FromCoordinate({degrees, 0}), units);
}

TEST(Records, ComeBackFromAnArchiveEqual) {
    ReportingWorld world;
    auto oddSource = sampleLocation()->fields();
    // The source has to survive the archive as this very number.
    oddSource.source = ULRLocationSource(7);
    // The last region has 0 and 65535, the two ends of 16 bits, so 0 must not come back as absent.
    for (const Value& record : Array{richLocation(), ULRLocation::create(oddSource), ULRBeaconRegion::create(someUUID, "door"),
                                     ULRBeaconRegion::create(someUUID, 0, 65535, "door")}) {
        const Value back = *throughArchive(record);
        EXPECT_EQ(back, record) << back.description();
        // Equal records must hash alike, or hashed lookups would miss a record that was read back.
        EXPECT_EQ(back.hash(), record.hash());
    }
    // Nests one forged record in another: the beacon holds a UUID under its older class name,
    // which must still decode to the V3 class.
    const Value old = forged("ULRBLEQBeaconV3UUID", {{"uuid", hex(sixteenBytes)}});
    EXPECT_EQ(throughArchive(forged("ULRBLEBeacon", {{"uuid", old}}))->object<ULRBLEBeacon>()->tolmesBeaconTypeEnum(), "type3");
}

TEST(Records, AnArchiveBringsNoneThatCouldNotBeMade) {
    ReportingWorld world;
    // Valid in itself, so the beacon rows below are refused for their signal or power value.
    const Value uuid = ULRBLEIBeaconUUID::velBeaconStandardIBeaconUUID();
    // Several rows sit just past a limit: a level of 1.0001, a charging value of 5 where 4 is the
    // last, a report type of 6 after 5. Report source 3 lies in the gap between 2 and 33. The
    // beacon region is sound but of the wrong kind, and the last row puts reports from one
    // location onto another at 0, 0.
    const std::pair<Value, const char*> cases[] = {
        {forged("ULRPowerReading", {{"level", 1.0001}, {"timestamp", Date()}}), "requires a level from 0.000000 to 1.000000."},
        {forged("ULRPowerReading", {{"charging", 5}, {"timestamp", Date()}}), "requires a valid charging type."},
        {forged("ULRPowerReading", {}), "requires a valid timestamp."},
        {forged("ULRBLEBeacon", {{"uuid", uuid}, {"rssi", -128}}), "requires a valid RSSI value."},
        {forged("ULRBLEBeacon", {{"uuid", uuid}, {"transmissionPower", 255}}), "requires a valid transmission power value."},
        {forged("ULRBLEIBeaconUUID", {{"uuid", "00"}}), "requires a valid UUID."},
        {forged("ULRPlaceReport", {{"placeID", "a"}, {"reportSource", 3}}), "requires a valid place report source."},
        {forged("ULRPlaceReport", {{"placeID", "a"}, {"reportType", 6}}), "requires a valid place report type."},
        {forged("ULRPlaceReport", {{"placeID", "a"}, {"region", ULRBeaconRegion::create(someUUID, "b")}}), "requires a circular region."},
        {forged("ULRCircularRegion", {{"centerLatitude", 1}, {"centerLongitude", 1}, {"radius", 1}}), "requires an identifier."},
        {forged("ULRMotionActivity", {}), "requires a valid start date."},
        {forged("ULRLocation", {}), "requires a location."},
        {forged("ULRLocation", {{"location", sampleLocation(0, {0, 0})->location}, {"placeReports", richLocation()->placeReports.array()}}),
         "whose regions include the location."},
    };
    for (auto& [record, reason] : cases) {
        EXPECT_FALSE(throughArchive(record)) << reason;
        // The refusal must also be logged, and just once.
        EXPECT_EQ(world.logged(reason), 1u) << reason;
    }
}

TEST(Records, CompareByValue) {
    ReportingWorld world;
    const auto rich = richLocation();
    using Change = std::function<void(ULRLocation::Fields&)>;
    // Each entry alters one field, so a field that isEqual forgot would show up here. The added
    // beacon must be valid and new, since a set ignores null and duplicates.
    const Change changes[] = {
        [](auto& fields) { fields.location = sampleLocation(1)->location; },
        [](auto& fields) { fields.placeReports = {}; },
        [](auto& fields) { fields.beacons.insert(ULRBLEBeacon::create((*fields.beacons.begin())->uuid, -70, 256, Date())); },
        [](auto& fields) { fields.motionActivities = {make<ULRMotionActivity>(CMMotionActivity{Date::now()})}; },
        [](auto& fields) { fields.powerReading = nullptr; },
        [](auto& fields) { fields.source = ULRLocationSourceVisitDeparture; },
        [](auto& fields) { fields.sourceTimestamp.reset(); },
    };
    for (auto& change : changes) {
        // A fresh copy each time, so that changes don't pile up.
        auto fields = rich->fields();
        change(fields);
        EXPECT_FALSE(equal(ULRLocation::create(fields), rich));
    }

    auto reordered = rich->fields();
    // Starts with the third beacon, so the sample needs at least three. The loop then adds all of
    // the twin's, and the set drops the one it already has by value. The same members end up in
    // another order.
    reordered.beacons = {rich->beacons.begin()[2]};
    const auto twin = richLocation();
    for (auto& beacon : twin->beacons) reordered.beacons.insert(beacon);
    EXPECT_TRUE(equal(ULRLocation::create(reordered), rich));

    // NaN isn't equal to itself, so a second record from the same fields differs, while a record
    // must still equal itself.
    const auto lost = sampleLocation(0, {NAN, 0});
    EXPECT_TRUE(lost->isEqual(*lost) && !lost->isEqual(*ULRLocation::create(lost->fields())));

    // The same UUID in capitals and in small letters makes equal regions.
    const auto quiet = ULRBeaconRegion::create(someUUID, "door"), loud = ULRBeaconRegion::create(lowercaseAscii(someUUID), "door");
    EXPECT_TRUE(equal(quiet, loud));
    loud->setNotifyEntryStateOnDisplay(true);
    EXPECT_FALSE(equal(quiet, loud));
    // The display flag counts for equality but not for the hash, which is allowed: unequal objects
    // may share one.
    EXPECT_EQ(quiet->hash(), loud->hash());
    // The flag doesn't survive the way through a CLRegion and back, so the result equals the quiet
    // region again.
    EXPECT_TRUE(equal(ULRRegion::regionWithCLRegion(*loud->region()), quiet));
}

TEST(Locations, AreThinnedInRunsThatAreMeasuredFromTheNewest) {
    ReportingWorld world;
    using Times = std::vector<double>;
    // In the second row the newest is 60; 59 and 30 are less than 60 away and join its run, but 0
    // is exactly 60 away and starts another. The oldest of each run stays: 0 and 30. Measured from
    // the oldest, 0 and 60 would be left. A negative interval works by its size, and with 0 even
    // equal times all stay.
    const std::tuple<Times, double, Times> cases[] = {{{125, 0, 70, 10, 100}, 60, {0, 70}},
                                                      {{0, 30, 59, 60}, -60, {0, 30}},
                                                      {{0, 0, 1}, 0, {0, 0, 1}},
                                                      {{5}, 60, {5}},
                                                      {Times(), 60, Times()}};
    for (auto& [given, interval, expected] : cases) {
        ULRLocations locations;
        // The helper takes an age, so the sign is turned to place the location at the given time
        // from now.
        for (const double time : given) locations.push_back(sampleLocation(-time));
        // The first row comes out of order and relies on this sort. It also makes front() the
        // oldest of a run.
        ulrSortByLocationTimestamp(locations);
        ulrSpaceLocationsAtMinimumTimeInterval(locations, interval, [](auto& candidates) { return candidates.front(); });
        Times left;
        for (auto& location : locations) left.push_back(location->timestamp().sinceNow());
        EXPECT_EQ(left, expected);
    }
}

TEST(Beacons, HaveTheirNumbersInTheOrderOfEachFormat) {
    const std::string uuid = "68753a444d6f12269c600050e4c00067";
    // An iBeacon UUID writes its two numbers with the high byte first, 0x1234 as 12 34, and absent
    // numbers as zeros. The beacon info below writes the low byte first, 34 12.
    EXPECT_EQ(ULRBLEIBeaconUUID::create(someUUID, 0x1234, 2)->bytes(), hex(uuid + "12340002"));
    EXPECT_EQ(ULRBLEIBeaconUUID::create(someUUID)->bytes(), hex(uuid + "00000000"));
    EXPECT_EQ(ULRPEBeaconInfo::beaconInfoForIBeacon({someUUID, 0x1234, 2})->beaconID.beaconID, hex(uuid + "34120200"));
}

TEST(Beacons, AreReadFromAdvertisements) {
    // The byte ec is -20 when signed. The first format has two bytes before the identifier and the
    // other has three, so neither may pass under the other's service.
    const Data vbv2 = hex("00ec" + sixteenBytes), v3 = hex("0000ec" + sixteenBytes), roaming = hex("c000ec" + sixteenBytes);
    // 3 + 20 bytes make the 23 that the table expects.
    const std::string telemetry = "0000a9" + std::string(40, '0');
    // These differ only in their first two bytes, and telemetry is taken from the first alone.
    // Cutting ours to 24 of its 25 bytes makes it too short to count.
    const Data ours = hex("ffff" + telemetry), theirs = hex("feff" + telemetry);
    // An RSSI of -70 less -20 gives a signal of -50. With our telemetry, which alone gives -64,
    // the mean is -57; at -71 it is -57.5, cut to -57. An RSSI of 127 counts as no reading.
    // Service feaa goes before ffe4: when its data is empty the result is none, even beside a good
    // ffe4.
    const struct {
        ULRPEBeaconInfo::ServiceData services;
        Data manufacturerData;
        int RSSI;
        const char* expected;  // type, frame, signal, transmit power, bytes of telemetry, mobile
    } cases[] = {
        {{{"feaa", vbv2}, {"ffe4", v3}}, ours, -70, "3 vbv2 -50 -20 0 0"},
        {{{"FEAA", vbv2}}, {}, 127, "3 vbv2 (null) -20 0 0"},
        {{{"ffe4", v3}}, ours, -70, "3 velbeaconv3stable -57 (null) 23 0"},
        {{{"ffe4", v3}}, ours, -71, "3 velbeaconv3stable -57 (null) 23 0"},
        {{{"ffe4", v3}}, ours, 127, "3 velbeaconv3stable -64 (null) 23 0"},
        {{{"ffe4", v3}}, ours.subdata(0, 24), 127, "3 velbeaconv3stable (null) (null) 0 0"},
        {{{"ffe4", roaming}}, theirs, -70, "4 velbeaconv3ephemeral -50 (null) 0 1"},
        {{{"feaa", Data()}, {"ffe4", v3}}, {}, -70, nullptr},
        {{{"feaa", hex("20ec" + sixteenBytes)}}, {}, -70, nullptr},
        {{{"feaa", v3}}, {}, -70, nullptr},
        {{{"ffe4", vbv2}}, {}, -70, nullptr},
        {{}, ours, -70, nullptr},
    };
    for (auto& one : cases) {
        const auto info = ULRPEBeaconInfo::parseVelBeaconManufacturerData(one.manufacturerData, one.RSSI, one.services);
        // Ends the test on a mismatch, because the lines below dereference the info. The message
        // is the row's index.
        ASSERT_EQ(info.has_value(), one.expected != nullptr) << &one - cases;
        if (!info) continue;
        EXPECT_EQ(info->beaconID.beaconID, hex(sixteenBytes));
        // Missing telemetry is printed as 0 bytes, while an absent signal or power shows as
        // (null).
        EXPECT_EQ(format("%d %@ %@ %@ %d %d", info->beaconID.beaconType, info->beaconID.sourceFrameBeaconTypeString(), info->signalStrength,
                         info->txPower, info->telemetry.value_or(Data()).size(), info->mobile),
                  one.expected);
    }
}

}  // namespace dulm
