/*
 * Tests the location helpers on fixes made by hand: the header text, the comparisons, the geofence
 * names and the authorization request on an old system. The comparison tests use fixAt, which
 * places fixes along one meridian, so that distance, accuracy and time can each be varied alone.
 * The tests for geofence names and the old system set up a SimulatedWorld first.
 */
#include "assistant/location/location_categories.h"

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"
#include "platform/location/location_service.h"
#include "platform/system/device.h"

namespace dulm {
namespace {

std::shared_ptr<CLLocation> fixAt(double metersNorth, double accuracy, double seconds) {
    return make<CLLocation>(coordinateFrom({47, 8}, metersNorth), 0, accuracy, -1, Date(seconds));
}

TEST(LocationCategories, TheHeaderRoundsDownAndKeepsItsPadding) {
    const CLLocation fix({-33.86785019, 151.20732017}, 0, 10.5, -1, Date());
    EXPECT_EQ(
        brimtaString(fix),
        "a cm9sZTogQ1VSUkVOVF9MT0NBVElPTgpwcm9kdWNlcjogREVWSUNFX0xPQ0FUSU9OCnJhZGl1czogMTA1MDAKbGF0bG5nIDwKICBsYXRpdHVkZV9lNzogLTMzODY3"
        "ODUwMgogIGxvbmdpdHVkZV9lNzogMTUxMjA3MzIwMQo-");
    // Standard Base64 of these bytes is YWI+Pw==, so the result shows both the minus in place of
    // the plus and the padding that stays.
    EXPECT_EQ(serializeStringToWebSafeBase64String("ab>?"), "YWI-Pw==");
    EXPECT_EQ(accuracyInMillimeters(*fixAt(0, 0, 0)), -1);
}

TEST(LocationCategories, WhenThePhoneHasStayedPut) {
    // The cases sit on both sides of the limits: accuracy at 50 and 200 m, time at 3600 and 3600.5
    // seconds, speed at 46 and 44 seconds for 100 m.
    const struct {
        double meters, accuracy, seconds;
        bool stayed;
    } cases[] = {
        {100, 50, 1200, true}, {100, 200, 1200, false}, {0, 50, 3600, true},  {0, 50, 3600.5, false},
        {40, 50, 1, true},     {100, 50, 46, true},     {100, 50, 44, false}, {5000, 50, 0, true},
    };
    for (const auto& one : cases) {
        const auto first = fixAt(0, 50, 0);
        const auto second = fixAt(one.meters, one.accuracy, one.seconds);
        EXPECT_EQ(isApproximatelyEqualToLocation(*first, *second), one.stayed) << one.meters << " m, " << one.seconds << " s";
        // The answer must not depend on which fix comes first.
        EXPECT_EQ(isApproximatelyEqualToLocation(*second, *first), one.stayed) << one.meters << " m, " << one.seconds << " s";
    }
}

TEST(LocationCategories, OnlyThePlaceHasATolerance) {
    EXPECT_TRUE(isEqualToLocation(*fixAt(0, 50, 0), *fixAt(0.9, 50, 0), 1));
    EXPECT_FALSE(isEqualToLocation(*fixAt(0, 50, 0), *fixAt(1.1, 50, 0), 1));
    EXPECT_FALSE(isEqualToLocation(*fixAt(0, 50, 0), *fixAt(0, 50.1, 0), 1));
    EXPECT_FALSE(isEqualToLocation(*fixAt(0, 50, 0), *fixAt(0, 50, 0.1), 1));
}

TEST(LocationCategories, GeofencesAreKnownByTheirNames) {
    SimulatedWorld world;
    const auto isOurs = [](const std::string& name) { return jeu_isTLMRegion(*make<CLCircularRegion>(CLLocationCoordinate2D(), 1, name)); };
    EXPECT_TRUE(isOurs(jeu_generateTLMRegionIdentifier()));
    EXPECT_TRUE(isOurs("12345678-ABCD-ef01-2345-6789abcdef01"));
    // Nine characters stand before the first dash, where the anchored pattern wants exactly eight.
    EXPECT_FALSE(isOurs("x12345678-ABCD-ef01-2345-6789abcdef01"));
    EXPECT_FALSE(isOurs("home"));
}

TEST(LocationCategories, AnOldSystemIsNotAskedForAlways) {
    SimulatedWorld world;
    // Set before the request, which compares the version with 8.0 and must then do nothing.
    UIDevice::current().systemVersion = "7.1";
    jeu_requestAlwaysAuthorization(*make<CLLocationManager>());
    EXPECT_EQ(LocationService::current().prompts(), 0);
}

}  // namespace
}  // namespace dulm
