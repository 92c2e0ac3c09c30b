// Screens whose watch or services are away: nobody waits without an end and a sentence.

#include <gtest/gtest.h>

#include "app/testing/application_world.h"
#include "assistant/location/location_manager.h"
#include "platform/ui/controls/activity_indicator_view.h"
#include "platform/url/doubtful_date.h"
#include "ui/kit/core/activity_indicator.h"

namespace dulm {
namespace {

bool somethingSpins(const UIView& view) {
    if (view.isHidden() || view.alpha() == 0) return false;
    const auto* kits = dynamic_cast<const BWLActivityIndicator*>(&view);
    const auto* systems = dynamic_cast<const UIActivityIndicatorView*>(&view);
    if ((kits && kits->isAnimating()) || (systems && systems->isAnimating())) return true;
    return std::ranges::any_of(view.subviews(), [](auto& inner) { return somethingSpins(*inner); });
}

struct Visit {
    std::vector<const char*> taps;
    const char* type;  // null: nothing
    const char* sentence;
};

TEST(UnreachableServices, NoScreenWaitsForThemWithoutAnEndAndASentence) {
    const Visit visits[] = {
        {{"Watch faces", "Get more watch faces"}, nullptr, "Unable to get results. Please check your network connection."},
        {{"Settings", "Help"}, nullptr, "The webpage is not available."},
        {{"Settings", "Location", "Location Reporting"}, nullptr, "The location settings of your account can't be reached now."},
        {{"Settings", "Vey cards", "Home"}, "ab", "Can't reach Quemba"},
        {{"Settings", "Vey cards", "Teams", "Add a team"}, "ab", "Can't reach Quemba"},
        {{"Settings", "Vey cards", "Symbols", "Add a stock"}, "ab", "Can't reach Quemba"},
        {{"Settings", "Ada Sample, ada.sample@zirpo.test", "Add another account", "OK"}, nullptr, "Add another account"},
    };
    for (const bool areSilent : {false, true})
        for (const Visit& visit : visits) {
            ApplicationWorld world;
            ASSERT_TRUE(world.launchAndPair());
            world.signIn()->setOptedInToVey(true);
            world.run(1min);
            if (areSilent)
                world.network->on("http", always({.neverAnswers = true}));
            else
                world.network->failOn("http", NSURLErrorCannotConnectToHost);
            world.run(21min);  // what was fetched before is old
            for (const char* name : visit.taps)
                ASSERT_TRUE(world.eventually([&] { return world.user.tap(name); }, 5min)) << name << (areSilent ? ", silent" : "");
            ASSERT_TRUE(!visit.type || world.eventually([&] { return world.user.type(visit.type); }));
            EXPECT_TRUE(world.sees(visit.sentence, 5min)) << visit.sentence << (areSilent ? ", silent" : "");
            world.run(5s);
            for (const auto& window : UIScreen::mainScreen().windows())
                EXPECT_FALSE(somethingSpins(*window)) << visit.sentence << (areSilent ? ", silent" : "");
        }
}

TEST(UnreachableServices, AWrongDateIsNamedWhereItIsWhy) {
    const std::vector<const char*> ways[] = {{"Settings", "Sign in"},
                                             {"Settings", "Help"},
                                             {"Watch faces", "Get more watch faces"},
                                             {"Settings", "Location", "Location Reporting"}};
    for (const auto& taps : ways) {
        ApplicationWorld world;
        ASSERT_TRUE(world.launchAndPair());
        if (taps.back() != std::string("Sign in")) world.signIn();
        world.run(21min);  // what was fetched before is old
        world.network->failOn("http", NSURLErrorServerCertificateUntrusted);
        noteOutdatedCertificate(true);
        for (const char* name : taps) ASSERT_TRUE(world.tap(name)) << name;
        EXPECT_TRUE(world.sees("The phone's date seems to be wrong: June 3, 2015.", 5min)) << taps.back();
    }
}

TEST(UnreachableServices, WhoeverWaitsForThemIsToldSoAndMayLeave) {
    const std::pair<std::vector<const char*>, const char*> ways[] = {
        {{"Settings", "Sign in"}, "Done"},
        {{"Settings", "Help"}, "Back"},
        {{"Watch faces", "Get more watch faces"}, "Back"},
        {{"More", "About location"}, "Close"},
        {{"Settings", "Location", "Location Reporting"}, "Back"},
    };
    for (const auto& [taps, leave] : ways) {
        ApplicationWorld world;
        ASSERT_TRUE(world.launchAndPair());
        if (taps.back() != std::string("Sign in")) world.signIn();
        world.run(21min);  // what was fetched before is old
        world.network->on("http", always({.neverAnswers = true}));
        for (const char* name : taps) ASSERT_TRUE(world.tap(name)) << name;
        EXPECT_TRUE(world.sees("Still waiting for the server.", 12s)) << taps.back();
        ASSERT_TRUE(world.tap(leave));
        world.run(1s);
        EXPECT_FALSE(world.user.find("Still waiting for the server.")) << taps.back();
        world.run(30s);
        EXPECT_FALSE(world.user.find("Still waiting for the server.")) << taps.back();
    }
}

/// Each try wakes the radio. A new service that the phone asks now and then may add as many as it has to.
TEST(UnreachableServices, APhoneInAPocketSeldomTriesWhetherTheyAreBack) {
    ApplicationWorld world;
    ASSERT_TRUE(world.launchAndPair());
    world.signIn()->setOptedInToVey(true);
    JEULocationManager::sharedLocationManager().optUserIn();
    world.run(5min);
    application().enterBackground();
    world.run(1h);
    const size_t before = world.network->heard().size();
    world.network->failOn("http", NSURLErrorCannotConnectToHost);
    world.run(24h);
    EXPECT_LT(world.network->heard().size() - before, 220U);
}

TEST(UnreachableWatch, TheLicencesSayThatItIsAwayAndComeOnceItIsBack) {
    ApplicationWorld world;
    ASSERT_TRUE(world.launchAndPair());
    ASSERT_TRUE(world.tap("Settings"));
    world.air->setReachable("watch", false);
    world.run(2min);
    ASSERT_TRUE(world.tap("Open source licenses"));
    ASSERT_TRUE(world.sees("Unable to load open source licenses. Make sure the phone and watch are connected."));
    world.air->setReachable("watch", true);
    EXPECT_TRUE(world.sees("This watch is simulated. Its software comes with the phone's."));
}

}  // namespace
}  // namespace dulm
