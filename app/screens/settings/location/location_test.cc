#include <gtest/gtest.h>

#include "app/screens/settings/location/location_settings.h"
#include "app/screens/settings/location/reporting_screens.h"
#include "app/screens/settings/testing/settings_world.h"
#include "assistant/location/location_manager.h"
#include "location_reporting/testing/scripted_reporting.h"
#include "platform/ui/navigation/navigation_controller.h"

namespace dulm {
namespace {

struct LocationWorld : SettingsWorld {
    explicit LocationWorld(std::shared_ptr<ScriptedReporting> library = make<ScriptedReporting>())
        : SettingsWorld(Simulation::usualSeed, {library}), library(library) {}
    bool open(const char* setting) {
        showAll();
        return (tap("Location, Off") || tap("Location, On")) && tap(setting);
    }
    const std::shared_ptr<ScriptedReporting> library;
};

TEST(LocationReportingSettings, ShowAndTakeDecisionsWhateverTheServerSays) {
    LocationWorld world;
    ASSERT_TRUE(world.open("Location Reporting"));
    EXPECT_FALSE(world.user.find("On")) << "it hasn't answered yet";
    world.run(2s);
    EXPECT_TRUE(world.isChecked("Off"));
    ASSERT_TRUE(world.user.tap("Off"));
    world.run(5s);
    EXPECT_EQ(world.library->changes, 0);

    world.library->error = NSError("library", 1);
    for (const char* choice : {"On", "Off", "On"}) {
        ASSERT_TRUE(world.user.tap(choice));
        world.run(100ms);
        EXPECT_TRUE(world.isChecked(choice));
    }
    world.run(5s);
    ASSERT_TRUE(world.tap("Back") && world.tap("Back"));
    EXPECT_TRUE(world.user.find("Location, On"));
    world.library->error = {};
    world.run(1min);
    EXPECT_EQ(world.library->reportingState, 50);

    ASSERT_TRUE(world.open("Location Reporting"));
    ASSERT_TRUE(world.user.tap("Off")) << "a yes can be taken back before anybody answers";
    ASSERT_TRUE(world.tap("Back") && world.tap("Back"));
    EXPECT_TRUE(world.user.find("Location, Off"));
    world.run(5s);
    EXPECT_EQ(world.library->reportingState, 30);
    ASSERT_TRUE(world.open("Location Reporting"));
    world.run(3s);
    ASSERT_TRUE(world.tap("On"));
    JEUAccount::currentAccount()->setOptedInToVey(false);
    world.run(3s);
    EXPECT_TRUE(world.isChecked("Off")) << "nobody gets this phone's locations any more";
    ASSERT_TRUE(world.tap("Off"));
    EXPECT_FALSE(JEUAccount::currentAccount()->hasAgreedTo(JEUDecision::LocationReporting)) << "and they won't with the next yes to Vey";
    ASSERT_TRUE(world.tap("On"));
    EXPECT_TRUE(world.user.find("Quemba Vey is off"));
}

TEST(LocationReportingSettings, WhatWasDecidedElsewhereCountsOnceTheServerHasHeardAllFromHere) {
    LocationWorld world;
    const auto account = JEUAccount::currentAccount();
    JEULocationManager::sharedLocationManager().optUserIn();
    world.run(5s);
    EXPECT_TRUE(account->isLocationReportingEnabled() && account->hasAgreedTo(JEUDecision::LocationHistory));
    world.library->reportingState = world.library->historyState = 30;
    ASSERT_TRUE(world.open("Location Reporting"));
    world.run(3s);
    EXPECT_TRUE(world.isChecked("Off"));
    EXPECT_FALSE(account->isLocationReportingEnabled() || account->hasAgreedTo(JEUDecision::LocationHistory));
    world.library->reportingState = world.library->historyState = 50;
    world.library->requestReportingStateForSSOIdentity(account->identity(), [](auto...) {});
    world.run(3s);
    EXPECT_TRUE(account->hasAgreedTo(JEUDecision::LocationHistory)) << "it is the account's";
    EXPECT_FALSE(account->isLocationReportingEnabled()) << "this phone's";
}

TEST(LocationReportingSettings, HistoryEndsOnlyWhenTheUserConfirmsIt) {
    LocationWorld world;
    world.library->historyState = 50;
    ASSERT_TRUE(world.open("Location History"));
    world.run(3s);
    for (const char* answer : {"Cancel", "Escape", "Turn off"}) {
        ASSERT_TRUE(world.tap("Off"));
        EXPECT_EQ(world.library->changes, 0);
        ASSERT_TRUE(answer == std::string("Escape") ? UIScreenReader::current().performEscape() : world.tap(answer)) << answer;
        world.run(5s);
        EXPECT_EQ(world.isChecked("On"), answer != std::string("Turn off"));
    }
    EXPECT_EQ(world.library->changes, 1);
}

TEST(LocationReportingSettings, ShowANoThatTheAccountIsStillToHear) {
    constexpr int64_t unknown = 0, offWithoutNetwork = 20, onWithoutNetwork = 40;
    for (const int64_t state : {unknown, offWithoutNetwork, onWithoutNetwork}) {
        LocationWorld world;
        world.library->historyState = 50;
        ASSERT_TRUE(world.open("Location History"));
        world.run(3s);
        world.library->historyState = state;
        world.library->error = NSError("library", 1);
        ASSERT_TRUE(world.tap("Off") && world.tap("Turn off"));
        const auto isExplained = [&] { return world.user.find("What you choose counts on this phone at once…") != nullptr; };
        world.run(5s);
        EXPECT_TRUE(world.isChecked("Off") && isExplained()) << state;
        ASSERT_TRUE(world.tap("Back") && world.user.tap("Location History"));
        world.run(500ms);
        EXPECT_TRUE(world.isChecked("Off")) << "it needs no answer for that";
        world.library->error = {};
        world.run(2min);
        EXPECT_TRUE(world.isChecked("Off") && !isExplained()) << state;
        EXPECT_EQ(world.library->historyState, 30);
    }
}

TEST(LocationReportingSettings, TheQuestionGoesWithWhomItWasPutTo) {
    LocationWorld world;
    world.library->historyState = 50;
    ASSERT_TRUE(world.open("Location History"));
    world.run(3s);
    ASSERT_TRUE(world.tap("Off"));
    ASSERT_TRUE(world.user.find("Turn off"));
    world.signIn(services::secondUser());
    world.run(1s);
    EXPECT_FALSE(world.user.find("Turn off"));
}

TEST(LocationReportingSettings, SayWhatToChangeInTheWordsOfThatSystem) {
    for (const char* version : {"7.1", "8.0"}) {
        LocationWorld world;
        UIDevice::current().systemVersion = version;
        world.library->reportingState = 21;
        ASSERT_TRUE(world.open("Location Reporting"));
        world.run(2s);
        EXPECT_TRUE(world.user.find(ULRTexts::locationServicesUnavailableWarningTitle())) << version;
        UIApplication::sharedApplication().enterBackground();
        world.library->reportingState = 30;  // the user has changed it
        UIApplication::sharedApplication().enterForeground();
        world.run(3s);
        EXPECT_TRUE(world.isChecked("Off")) << version;
    }
}

TEST(LocationReportingSettings, AskAFailingServerLessAndLessOftenAndNotInTheBackground) {
    for (const bool isAskedTo : {true, false}) {
        LocationWorld world;
        world.library->reportingState = 0;
        world.library->error = NSError("library", 1);
        ASSERT_TRUE(world.open("Location Reporting"));
        world.run(2s);
        EXPECT_FALSE(world.user.find("On"));
        const int before = world.library->questions;
        world.run(1h);
        EXPECT_LT(world.library->questions, before + 12);
        UIApplication::sharedApplication().enterBackground();
        const int inFront = world.library->questions;
        world.run(5h);
        EXPECT_LE(world.library->questions, inFront + 1);
        UIApplication::sharedApplication().enterForeground();
        world.run(3s);
        world.library->reportingState = 30;
        world.library->error = {};
        EXPECT_TRUE(!isAskedTo || world.tap("Try again"));
        world.run(isAskedTo ? 2s : 10s);
        EXPECT_TRUE(world.isChecked("Off")) << isAskedTo;
    }
}

TEST(LocationReportingSettings, FollowTheAccountAlsoWhileTheyLoad) {
    LocationWorld world;
    world.signIn(services::secondUser());
    ASSERT_TRUE(world.open("Location Reporting"));
    world.signIn();
    EXPECT_TRUE(world.isChecked("Off"));
    SettingsWorld::manager().removeCurrentAccountFromSource(JEUAccountSource::Tests);
    world.run(2s);
    EXPECT_TRUE(world.user.find("Location, Off")) << "a guest has none";
}

TEST(LocationSettings, TheHistoryGoesWithTheAccount) {
    SettingsWorld world;
    const auto settings = make<JEULocationSettingsViewController>();
    world.show(settings);
    ASSERT_TRUE(world.tap("Location history"));
    EXPECT_NE(settings->navigationController()->topViewController(), settings);
    SettingsWorld::manager().removeCurrentAccountFromSource(JEUAccountSource::Tests);
    world.run(2s);
    EXPECT_EQ(settings->navigationController()->topViewController(), settings);
}

}  // namespace
}  // namespace dulm
