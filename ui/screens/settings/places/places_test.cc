/*
 * Plays a user who sets a home address in the settings, and checks the screen, the stored
 * preference and the server along the way.
 */
#include <gtest/gtest.h>

#include "ui/screens/settings/testing/settings_world.h"

namespace dulm {
namespace {

TEST(HomeAndWork, AreSearchedLookedUpAndStored) {
    SettingsWorld world;
    world.showAll();
    ASSERT_TRUE(world.tap("Vey cards, On"));
    ASSERT_TRUE(world.tap("Home"));
    ASSERT_TRUE(world.user.type("clock"));
    world.run(5s);
    // Spoils the first choice of the address: nothing may be stored, and the suggestion must stay.
    // The second tap succeeds without a reset in between.
    world.assistantService()->misbehave({});
    ASSERT_TRUE(world.tap("8 Clockmaker Lane"));
    world.run(5s);
    EXPECT_TRUE(world.user.find("8 Clockmaker Lane")) << "the user can try again";
    EXPECT_TRUE(SettingsWorld::preferences().valueForKey(kJEUPrefQuembaVeyTrafficLocationsHome).isNull());

    ASSERT_TRUE(world.tap("8 Clockmaker Lane"));
    world.run(5s);
    EXPECT_TRUE(world.user.find("Home, 8 Clockmaker Lane, Oakhollow"));
    EXPECT_EQ(world.atServer("home"), Value("8 Clockmaker Lane, Oakhollow"));
    ASSERT_TRUE(world.tap("Work"));
    world.run(1s);
    EXPECT_TRUE(world.user.find("8 Clockmaker Lane")) << "among the latest places";
    // Touches are ignored for a while after going back, so time runs in steps of 20 ms until the
    // next tap can land.
    world.user.tap("Back");
    while (UITouchScreen::current().ignoresNewTouches()) world.run(20ms);
    ASSERT_TRUE(world.tap("Temperature"));
    EXPECT_TRUE(world.user.find("Celsius")) << "the keyboard has gone with the search";
}

}  // namespace
}  // namespace dulm
