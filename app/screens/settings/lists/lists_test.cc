/*
 * Drives the pages of followed teams, stocks and television through the simulated user, and checks
 * both what shows and what the simulated server has stored. Each test makes its own ListWorld,
 * which opens the settings at the cards page. Time is simulated and moves with run, so the waits
 * decide which answers have arrived by the time of a check.
 */
#include <gmock/gmock.h>

#include "app/screens/settings/testing/settings_world.h"
#include "simulator/services/stock_service.h"

namespace dulm {
namespace {

using testing::Contains;

struct ListWorld : SettingsWorld {
    ListWorld() {
        preferences().setValue(true, kJEUPrefQuembaVeySports);
        showAll();
        EXPECT_TRUE(tap("Vey cards, On"));
    }
    // Takes two taps: the row's own button, then the one that confirms.
    bool remove(const std::string& value) { return tap("Delete " + value) && tap("Delete"); }
    // Tells whether the text could be typed, not whether anything was found. The five seconds
    // afterwards leave time for an answer.
    bool search(const std::string& text) {
        user.find("Search");
        run(1s);
        const bool typed = user.type(text);
        run(5s);
        return typed;
    }
    // Changes reach the server with this call, so it has to come before a look at atServer.
    void save() {
        AssistantWorld::preferences()->saveAccountConfigurationIfNeeded();
        run(5s);
    }
};

TEST(FollowedLists, TeamsAreFoundFollowedOnceAndLetGo) {
    ListWorld world;
    ASSERT_TRUE(world.tap("Teams"));
    EXPECT_TRUE(world.user.find("No teams yet"));
    ASSERT_TRUE(world.tap("Add a team"));
    ASSERT_TRUE(world.search("oakh"));
    EXPECT_TRUE(world.user.find("Oakhollow Giants"));
    ASSERT_TRUE(world.tap("Oakhollow Owls"));
    EXPECT_TRUE(world.user.find("Add a team"));
    EXPECT_FALSE(world.user.find("No teams yet"));

    ASSERT_TRUE(world.tap("Add a team"));
    ASSERT_TRUE(world.search("oakh"));
    EXPECT_FALSE(world.user.find("Oakhollow Owls")) << "is followed already";
    ASSERT_TRUE(world.tap("Oakhollow Giants"));
    world.save();
    // The Giants were picked last and stand first, as picks are inserted at the front.
    EXPECT_EQ(world.atServer("teams"), (Array{"Oakhollow Giants", "Oakhollow Owls"}));
    // Leaves the page while the confirmation is open; coming back must not bring it along.
    ASSERT_TRUE(world.tap("Delete Oakhollow Giants") && world.tap("Back") && world.tap("Teams"));
    EXPECT_FALSE(world.user.find("Delete")) << "is offered only while the page shows";
    ASSERT_TRUE(world.remove("Oakhollow Giants"));
    world.save();
    EXPECT_EQ(world.atServer("teams"), Array{"Oakhollow Owls"});
    SettingsWorld::manager().removeCurrentAccountFromSource(JEUAccountSource::Tests);
    world.run(2s);
    EXPECT_FALSE(world.user.find("Oakhollow Owls")) << "nobody's any more";
}

TEST(FollowedLists, StocksAreSearchedByWhateverIsTyped) {
    ListWorld world;
    ASSERT_TRUE(world.tap("Symbols"));
    ASSERT_TRUE(world.tap("Add a stock"));
    ASSERT_TRUE(world.search("k & s"));
    // The service must get the text whole, which shows that the "&" was escaped on its way.
    EXPECT_THAT(*world.services.get<services::StockService>()->report()["searches"].getIf<Array>(), Contains(Value("k & s")));
    world.services.get<services::StockService>()->misbehave({.kind = services::Fault::Garble});
    ASSERT_TRUE(world.search("o"));
    // Together with the wait in search this makes ten seconds, enough for the garbled answer and
    // another try.
    world.run(5s);
    ASSERT_TRUE(world.tap("OAK+ — Oak & Sons")) << "it is asked again after a failure";
    world.save();
    EXPECT_EQ(world.atServer("stocks"), Array{"OAK+"});
    ASSERT_TRUE(world.remove("OAK+ — Oak & Sons"));
    world.save();
    EXPECT_EQ(world.atServer("stocks"), Array());
}

TEST(FollowedLists, ThereIsOneTelevisionProvider) {
    ListWorld world;
    ASSERT_TRUE(world.tap("Television provider"));
    // The second pick has to replace the first, so a single provider is left to remove.
    for (const char* provider : {"Cable (8001)", "Satellite (8001)"}) {
        ASSERT_TRUE(world.tap("Choose a provider"));
        ASSERT_TRUE(world.search("8001"));
        ASSERT_TRUE(world.tap(provider));
    }
    EXPECT_TRUE(world.user.find("Satellite (8001)"));
    EXPECT_FALSE(world.user.find("Cable (8001)"));
    ASSERT_TRUE(world.remove("Satellite (8001)"));
    world.save();
    EXPECT_TRUE(world.tap("Back") && world.tap("Television provider"));
    EXPECT_FALSE(world.user.find("Satellite (8001)"));
}

TEST(FollowedLists, TheAnswerForAShorterTextDoesNotTakeThePlaceOfTheRightOne) {
    ListWorld world;
    ASSERT_TRUE(world.tap("Symbols") && world.tap("Add a stock"));
    world.network->on("https://", [&](const ServerRequest& request) {
        ServerAnswer answer = world.services.answer(request);
        // Matches the request for "a" but not the one for "a!", which is therefore answered first.
        if (request.target.ends_with("q=a")) answer.delay = 10s;
        return answer;
    });
    ASSERT_TRUE(world.user.type("a") && world.search("!"));
    EXPECT_TRUE(world.user.find("No results found"));
    // The first look comes about six seconds after "a" was typed, before its answer; this wait
    // goes past the ten seconds, so the late answer has arrived by the second look.
    world.run(10s);
    EXPECT_TRUE(world.user.find("No results found"));
}

TEST(FollowedLists, OnlyWhoHasTypedIsToldThatTheServerIsSlow) {
    ListWorld world;
    ASSERT_TRUE(world.tap("Symbols") && world.tap("Add a stock"));
    world.network->on("https://", always({.status = 503, .delay = 15s}));
    ASSERT_TRUE(world.search("o"));
    const auto isTold = [&] { return world.user.find("Still waiting for the server.") != nullptr; };
    // About twelve seconds after typing, with the answer due after fifteen, the request is still
    // open.
    world.run(7s);
    EXPECT_TRUE(isTold());
    // By now the 503 has come. The notice must stay away through the minute of looks that follows,
    // one every two seconds.
    world.run(10s);
    for (int look = 0; look < 30; ++look, world.run(2s)) ASSERT_FALSE(isTold()) << look;
    EXPECT_TRUE(world.user.find("Can't reach Quemba"));
}

}  // namespace
}  // namespace dulm
