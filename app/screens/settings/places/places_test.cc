/*
 * Drives the search for home and work as a user would, by typing, tapping and dragging, then
 * checks what is on screen, what the preference holds and what the server was told. Each test has
 * a world of its own and goes through searchForHome, which leaves the suggestions for "clock"
 * open.
 */
#include <gtest/gtest.h>

#include "app/screens/settings/testing/settings_world.h"

namespace dulm {
namespace {

struct PlacesWorld : SettingsWorld {
    bool searchForHome() {
        showAll();
        if (!tap("Vey cards, On") || !tap("Home") || !user.type("clock")) return false;
        run(5s);
        return user.find("8 Clockmaker Lane") != nullptr;
    }
};

TEST(HomeAndWork, AreSearchedLookedUpAndStored) {
    PlacesWorld world;
    ASSERT_TRUE(world.searchForHome());
    // The first choice is to fail: its row must stay and nothing may be stored. The fault isn't
    // lifted before the second tap, so the test counts on it being spent by then.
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
    ASSERT_TRUE(world.user.type("mill"));
    world.user.drag({1, 300}, {50, 300}, 1s, 300ms);  // back, and then not
    world.run(2s);
    EXPECT_TRUE(world.user.type("x"));
    // The drag given up halfway must leave both the text and the keyboard's focus, so "x" lands
    // after "mill".
    EXPECT_EQ(std::dynamic_pointer_cast<UITextField>(UIResponder::firstResponder())->text(), "millx");
    world.user.tap("Back");
    while (UITouchScreen::current().ignoresNewTouches()) world.run(20ms);
    ASSERT_TRUE(world.tap("Temperature"));
    EXPECT_TRUE(world.user.find("Celsius")) << "the keyboard has gone with the search";
}

TEST(HomeAndWork, NoAnswerStandsUnderAnotherTextAndTheRightOneComesWithTheConnection) {
    PlacesWorld world;
    ASSERT_TRUE(world.searchForHome());
    world.network->failOn("https://", NSURLErrorNotConnectedToInternet);
    // The text is now "clockm", so the answer to "clock" must go even though the place would still
    // match.
    ASSERT_TRUE(world.user.type("m"));
    world.run(1s);
    EXPECT_FALSE(world.user.find("8 Clockmaker Lane"));
    EXPECT_TRUE(world.user.find("Can't reach Quemba"));
    world.run(1min);
    EXPECT_TRUE(world.user.find("Can't reach Quemba"));
    world.network->on("https://", [&](const ServerRequest& request) { return world.services.answer(request); });
    // Nothing is typed after the connection returns; the search has to ask again by itself within
    // this time.
    world.run(25s);
    EXPECT_TRUE(world.user.find("8 Clockmaker Lane"));
}

TEST(HomeAndWork, AreSearchedForOnePerson) {
    PlacesWorld world;
    const auto become = [&](const services::User& user) {
        world.signIn(user)->setOptedInToVey(true);
        world.run();
    };
    become(services::secondUser());
    become(services::sampleUser());
    ASSERT_TRUE(world.searchForHome());
    // Holds the answer back until the account has changed. Coming late, it must not become the
    // second person's home.
    world.assistantService()->misbehave({.kind = services::Fault::Delay});
    ASSERT_TRUE(world.tap("8 Clockmaker Lane"));
    become(services::secondUser());
    EXPECT_FALSE(world.user.find("8 Clockmaker Lane"));
    world.run(10s);
    EXPECT_TRUE(SettingsWorld::preferences().valueForKey(kJEUPrefQuembaVeyTrafficLocationsHome).isNull());
    ASSERT_TRUE(world.tap("Home"));
    EXPECT_TRUE(world.user.type("clock"));
}

}  // namespace
}  // namespace dulm
