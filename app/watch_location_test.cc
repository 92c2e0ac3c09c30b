// The whole way from the phone's location service to the watch.

#include <gtest/gtest.h>

#include "app/testing/application_world.h"
#include "platform/location/location_service.h"

namespace dulm {
namespace {

constexpr CLLocationCoordinate2D somewhere{47, 8};

size_t fixesOnWatch(ApplicationWorld& world) { return world.onWatch("location")["fixes"].getIf<Array>()->size(); }

/// The phone looks at least once in that time.
bool watchHearsWhereThePhoneIs(ApplicationWorld& world) {
    const size_t before = fixesOnWatch(world);
    world.run(130s);
    return fixesOnWatch(world) > before;
}

TEST(ApplicationLocation, TheWatchHearsOfItWhileTheUserAgreesAlsoAfterAKill) {
    ApplicationWorld world;
    LocationService::current().moveTo(somewhere);
    ASSERT_TRUE(world.launchAndPair());
    world.signIn()->setLocationReportingEnabled(true);
    world.wearerDoes("location", "ask");
    // The wearer has asked, but the account hasn't opted in yet, so no fix may arrive.
    EXPECT_FALSE(watchHearsWhereThePhoneIs(world));
    JEUAccount::currentAccount()->setOptedInToVey(true);
    world.run(5s);
    // The question from before still stands: opting in is enough to bring the first fix.
    EXPECT_EQ(fixesOnWatch(world), 1U) << "has asked long ago";
    EXPECT_TRUE(watchHearsWhereThePhoneIs(world));

    application().enterBackground();
    // In the background the regular fixes stop, while a question from the wrist is still answered.
    EXPECT_FALSE(watchHearsWhereThePhoneIs(world));
    const size_t before = fixesOnWatch(world);
    world.wearerDoes("location", "ask");
    world.run(5s);
    EXPECT_EQ(fixesOnWatch(world), before + 2) << "the last one that is known, and a new one";

    world.phone->kill();
    world.restartPhone();
    // The place is given again after the restart but the opt-in isn't, so that has to outlast the
    // kill.
    LocationService::current().moveTo(somewhere);
    world.launch();
    EXPECT_TRUE(watchHearsWhereThePhoneIs(world));

    world.signIn(services::secondUser());
    // Opt-in and reporting were set for the first user only, so the watch must hear nothing more.
    EXPECT_FALSE(watchHearsWhereThePhoneIs(world));
}

}  // namespace
}  // namespace dulm
