#include <gmock/gmock.h>

#include "analytics/gateway/testing/recorded_events.h"
#include "assistant/client/testing/assistant_world.h"
#include "foundation/config/preference_keys.h"
#include "foundation/config/reachability.h"
#include "foundation/logging/testing/recorded_dialog.h"
#include "message_runtime/testing/from_text.h"

namespace dulm {
namespace {

using services::Fault;
constexpr const char *weather = kJEUPrefQuembaVeyWeather, *temperature = kJEUPrefQuembaVeyWeatherTemperature;
constexpr const char *home = kJEUPrefQuembaVeyTrafficLocationsHome, *work = kJEUPrefQuembaVeyTrafficLocationsWork;
constexpr const char *stocks = kJEUPrefQuembaVeyStocksSymbols, *teams = kJEUPrefQuembaVeySportsTeams;

Value get(const char* key) { return AssistantWorld::preferences()->objectForKeyedSubscript(key); }
void set(const char* key, const Value& value) { AssistantWorld::preferences()->setObject(value, key); }
Value stock(const char* symbol, int gin) { return fromText<HXBStock>(format(R"(symbol: "%@" gin: %d)", symbol, gin)); }

TEST(VeyPreferences, EveryKindOfSettingIsSavedAfterAWhileAndComesBack) {
    AssistantWorld world;
    const auto lineup = [] { return fromText<HXBTarnwellConfiguration_TvLineup>(R"(display_string: "Cable" lineup_id: "c")"); };
    EXPECT_EQ(get(weather), Value(true));
    set(weather, false);
    set(temperature, 1);
    set(kJEUPrefQuembaVeyVODProviderSkyGo, true);
    set(kJEUPrefQuembaVeyTVLineup, lineup());
    {
        Posted pending(kJEUVeyConfigurationPendingChangesNotification);
        world.preferences()->notifyAndSave();
        EXPECT_EQ(pending.count(), 1u);
    }
    world.run(14s);
    EXPECT_EQ(world.atServer("lineup"), Value(""));
    world.run(2s);
    EXPECT_EQ(world.atServer("providers"), Value(Array{8}));

    world.relaunch();
    EXPECT_FALSE(world.preferences()->hasServerConfiguration());
    world.run();
    EXPECT_EQ(get(weather), Value(false));
    EXPECT_EQ(get(temperature).string(), "1");
    EXPECT_EQ(get(kJEUPrefQuembaVeyVODProviderSkyGo), Value(true));
    EXPECT_EQ(get(kJEUPrefQuembaVeyTVLineup), Value(lineup()));

    for (const char* key : {temperature, kJEUPrefQuembaVeyVODProviderSkyGo, kJEUPrefQuembaVeyTVLineup}) set(key, {});
    EXPECT_EQ(get(kJEUPrefQuembaVeyTVLineup), Value());
    JEUAccount::currentAccount()->setOptedInToVey(false);  // saves
    world.run();
    EXPECT_EQ(world.atServer("isOptedIn"), Value(false));
    EXPECT_EQ(world.atServer("settings")[temperature], Value());
    EXPECT_EQ(world.atServer("providers"), Value(Array()));
    EXPECT_EQ(world.atServer("lineup"), Value(""));
}

TEST(VeyPreferences, ListsHoldEachOnceAndInOrder) {
    AssistantWorld world;
    const auto preferences = world.preferences();
    Posted changes(kJEUPrefDidChangeNotification);
    preferences->insertPreference(stock("A", 1), stocks, 9);
    preferences->insertPreference(stock("B", 2), stocks, 1);
    preferences->insertPreference(stock("C", 3), stocks, 0);
    preferences->insertPreference(stock("renamed", 1), stocks, 0);
    preferences->insertPreference(stock("D", 4), teams, 0);
    preferences->removePreferenceForKey(stocks, 3);
    EXPECT_EQ(changes.count(), 3u);
    EXPECT_EQ(changes.last(kJEUPrefValue), Value(Array{stock("C", 3), stock("A", 1), stock("B", 2)}));

    preferences->insertPreference(fromText<HXBTeam>(R"(team: "Owls" knowledge_base_id: "o")"), teams, 0);
    preferences->insertPreference(fromText<HXBTeam>(R"(team: "The Owls" knowledge_base_id: "o")"), teams, 0);
    preferences->saveAccountConfigurationIfNeeded();
    world.run();
    EXPECT_EQ(world.atServer("teams"), Value(Array{"Owls"}));

    preferences->removePreferenceForKey(teams, 0);
    preferences->removePreferenceForKey(stocks, 2);
    preferences->removePreferenceForKey(stocks, 0);
    preferences->insertPreference(stock("A", 1), stocks, 0);
    preferences->saveAccountConfigurationIfNeeded();
    world.run();
    EXPECT_EQ(world.atServer("teams"), Value(Array()));
    EXPECT_EQ(world.atServer("stocks"), Value(Array{"A", "B"}));
}

TEST(VeyPreferences, WhatWasPutFirstStaysFirstWhenTheServerAnswers) {
    AssistantWorld world;
    const auto preferences = world.preferences();
    const auto withoutGin = [](const char* symbol) { return Value(fromText<HXBStock>(format(R"(symbol: "%@")", symbol))); };
    const Array picked{stock("A", 1), withoutGin("B"), withoutGin("C"), stock("D", 4)};
    for (const Value& one : picked) {
        preferences->insertPreference(one, stocks, 0);
        preferences->saveAccountConfigurationIfNeeded();  // all but the first wait for its answer
    }
    world.run();
    EXPECT_EQ(get(stocks), Value(Array(picked.rbegin(), picked.rend())));
}

TEST(VeyPreferences, ChangesAreSavedWhenTheUserLeavesTheApplication) {
    AssistantWorld world;
    set(weather, false);
    world.preferences()->notifyAndSave();
    UIApplication::sharedApplication().enterBackground();
    world.run(2s);
    world.phone->kill();
    EXPECT_EQ(world.atServer("settings")[weather], Value(false));
}

TEST(VeyPreferences, ChangesThatTheServerHasNotGotOutlastAKill) {
    AssistantWorld world;
    set(weather, false);
    world.assistantService()->misbehave({.kind = Fault::Refuse});
    world.preferences()->saveAccountConfigurationIfNeeded();
    world.run();
    world.preferences()->insertPreference(stock("A", 1), stocks, 0);
    world.phone->kill();
    world.launchAgain();
    const auto account = JEUAccount::currentAccount();
    world.run();  // though nobody asks for a setting
    EXPECT_EQ(world.atServer("settings")[weather], Value(false));
    EXPECT_EQ(world.atServer("stocks"), Value(Array{"A"}));
    EXPECT_TRUE(account->unsavedVeySettings().empty());
}

TEST(VeyPreferences, ALostRequestFromBeforeAnOptOutBringsNoOldSettingBack) {
    AssistantWorld world;
    const auto account = JEUAccount::currentAccount();
    const auto optOutAndIn = [&] {
        account->setOptedInToVey(false);
        account->setOptedInToVey(true);
    };
    world.assistantService()->misbehave({.kind = Fault::Ignore});
    set(temperature, 1);
    world.preferences()->saveAccountConfigurationIfNeeded();
    world.run();
    optOutAndIn();
    set(temperature, 2);
    world.preferences()->saveAccountConfigurationIfNeeded();
    world.run(5min);
    optOutAndIn();
    world.run();
    EXPECT_EQ(get(temperature), Value(2));
    EXPECT_EQ(world.atServer("settings")[temperature], Value(2));
}

TEST(VeyPreferences, TheServerHearsTheLastWordOnTheAssistantAndOfTheHistoryOnlyOnce) {
    const auto recordsHistory = [](AssistantWorld& world) {
        const auto requests = world.requestsFor("/tarnwell/");
        return std::count_if(requests.begin(), requests.end(), [](auto& one) {
            const auto asked = parseFromData<HXBRequestPayload>(Data(one.body));
            return asked->configurationQuery()->hemloctermConfiguration()->locationHistoryRecording();
        });
    };
    for (const bool isKilled : {false, true}) {
        AssistantWorld world;
        JEUAccount::currentAccount()->decide(JEUDecision::LocationHistory, true);
        world.assistantService()->misbehave({.kind = Fault::Ignore, .times = isKilled ? 99 : 1});
        for (const bool yes : {false, true, false}) {
            JEUAccount::currentAccount()->setOptedInToVey(yes);
            world.run(1s);
        }
        if (isKilled) {
            world.phone->kill();
            world.assistantService()->behave();
            world.launchAgain();
        }
        world.run(5min);
        EXPECT_EQ(world.atServer("isOptedIn"), Value(false));
        EXPECT_EQ(recordsHistory(world), 0);

        const size_t before = world.requestsFor("/tarnwell/").size();
        world.run(2h);
        EXPECT_EQ(world.requestsFor("/tarnwell/").size(), before);
        JEUAccount::currentAccount()->setOptedInToVey(true);
        world.run();
        for (int i = 0; i < 3; ++i) {
            world.preferences()->fetchSettings();
            world.run();
        }
        EXPECT_EQ(world.atServer("isOptedIn"), Value(true));
        EXPECT_EQ(recordsHistory(world), 1);
    }
}

TEST(VeyPreferences, AnOptOutOnAnotherDeviceHoldsHereToo) {
    enum { Nothing, ChangesASetting, EntersAnAddress, TapsTwiceWithoutNetwork, OnlyLeavesAndReturns };
    for (const int meanwhile : {Nothing, ChangesASetting, EntersAnAddress, TapsTwiceWithoutNetwork, OnlyLeavesAndReturns}) {
        SCOPED_TRACE(meanwhile);
        AssistantWorld world;
        const auto account = JEUAccount::currentAccount();
        if (meanwhile == TapsTwiceWithoutNetwork) {
            PhoneNetwork::current().setFlags(0);
            for (const bool yes : {false, true}) {
                account->setOptedInToVey(yes);
                world.run(1min);
            }
        }
        world.assistantService()->optIn(services::sampleUser(), false);
        if (meanwhile == ChangesASetting) set(weather, false);
        if (meanwhile == EntersAnAddress) set(home, "1 Road");
        PhoneNetwork::current().setFlags(kSCNetworkReachabilityFlagsReachable);
        if (meanwhile == OnlyLeavesAndReturns) {
            UIApplication::sharedApplication().enterBackground();
            UIApplication::sharedApplication().enterForeground();
        } else {
            world.relaunch();
        }
        world.run(1h);
        EXPECT_FALSE(JEUAccount::currentAccount()->isOptedInToVey());
        EXPECT_EQ(world.atServer("isOptedIn"), Value(false));

        JEUAccount::currentAccount()->setOptedInToVey(true);
        world.run();
        EXPECT_EQ(world.atServer("isOptedIn"), Value(true));
        EXPECT_EQ(get(weather), Value(meanwhile != ChangesASetting)) << "what was said before waits for another yes";
        EXPECT_EQ(get(home), meanwhile == EntersAnAddress ? Value("1 Road") : Value());
    }
}

/// Else a yes would wait for its user, and replace what they have said elsewhere since.
TEST(VeyPreferences, AnOptInOrOutIsToldWhoeverHasThePhone) {
    for (const services::User* next : {&services::secondUser(), static_cast<const services::User*>(nullptr)})
        for (const bool yes : {false, true}) {
            AssistantWorld world;
            const auto ada = JEUAccount::currentAccount();
            ada->setOptedInToVey(!yes);
            world.run(1min);
            world.assistantService()->misbehave({.kind = Fault::Refuse});
            ada->setOptedInToVey(yes);
            next ? void(world.signIn(*next)) : world.manager().removeCurrentAccountFromSource(JEUAccountSource::Tests);
            world.run(1min);
            EXPECT_EQ(world.atServer("isOptedIn"), Value(yes));
            EXPECT_FALSE(ada->isUntold(JEUDecision::VeyCards));
        }
}

TEST(VeyPreferences, AnOptOutIsToldOnceAlsoWhereItsAnswerBringsNoSettings) {
    AssistantWorld world;
    bool isHeldUp = false;  // by whoever stands between
    world.network->on(hosts::https(hosts::apis, "/tarnwell/"), [&](const ServerRequest& request) {
        if (std::exchange(isHeldUp, false)) return ServerAnswer{};
        ServerAnswer answer = world.services.answer(request);
        const auto payload = parseFromData<HXBResponsePayload>(Data(answer.body));
        if (payload->configurationResponse()->optInToTarnwell()) return answer;
        const auto saysOnlyThat = make<HXBResponsePayload>();
        saysOnlyThat->configurationResponse()->setOptInToTarnwell(false);
        answer.body = saysOnlyThat->data().string();
        return answer;
    });
    set(weather, false);
    isHeldUp = true;
    JEUAccount::currentAccount()->setOptedInToVey(false);
    world.run(1min);
    EXPECT_EQ(world.atServer("isOptedIn"), Value(false));
    const size_t before = world.requestsFor("/tarnwell/").size();
    world.run(2h);
    EXPECT_EQ(world.requestsFor("/tarnwell/").size(), before);
    JEUAccount::currentAccount()->setOptedInToVey(true);
    EXPECT_EQ(get(weather), Value(false)) << "nobody has said that it was saved";
}

TEST(VeyPreferences, ChangesWaitQuietlyWhileAnotherAccountIsCurrent) {
    AssistantWorld world;
    set(weather, false);
    world.signIn(services::secondUser());
    UIApplication::sharedApplication().enterBackground();
    UIApplication::sharedApplication().enterForeground();
    world.run();
    EXPECT_THAT(world.log->lines(), testing::Not(testing::Contains(testing::HasSubstr("neither fetched nor saved"))));
    world.signIn();
    EXPECT_EQ(world.atServer("settings")[weather], Value(false));
}

TEST(VeyPreferences, AnAddressGoesOutAtOnceAndIsTakenBackWhenThatFails) {
    AssistantWorld world;
    RecordedEvents events;
    const auto& dialogs = RecordedDialog::record();
    Posted changes(kJEUPrefDidChangeNotification);
    set(home, " 1 Road ");
    EXPECT_EQ(get(home), Value(" 1 Road "));
    world.run();
    EXPECT_EQ(changes.last(kJEUPrefValue), Value("1 Road"));  // as the server spells it

    world.assistantService()->misbehave({.kind = Fault::Refuse, .times = 2});
    set(home, "1 Road");
    set(home, "2 Road");
    set(work, "3 Lane");
    world.run();
    EXPECT_EQ(get(home), Value("1 Road"));
    EXPECT_EQ(changes.count(), 3u);
    EXPECT_EQ(changes.last(kJEUPref), Value(work));
    EXPECT_EQ(changes.last(kJEUPrefValue), Value(""));
    ASSERT_EQ(dialogs.size(), 2u);
    EXPECT_EQ(dialogs[0]->subtitle, "Try again later.");
    EXPECT_THAT(events.take(), testing::Contains("Quemba Vey Data Error | Error editing Frequent Place | Server"));
}

TEST(VeyPreferences, AnAddressOutlastsAChangeOfAccountBeforeItHasGotThrough) {
    AssistantWorld world;
    world.signIn(services::secondUser());
    world.signIn();
    const auto& dialogs = RecordedDialog::record();
    for (const bool isOnItsWay : {false, true}) {
        const std::string address = isOnItsWay ? "2 Road" : "1 Road";
        if (isOnItsWay)
            world.assistantService()->misbehave({.kind = Fault::Refuse});
        else
            world.preferences()->fetchSettings();  // for whose answer it waits
        set(home, address);
        world.signIn(services::secondUser());
        EXPECT_NE(world.atServer("home"), Value(address));
        world.signIn();
        world.run();
        EXPECT_EQ(world.atServer("home"), Value(address));
    }
    EXPECT_EQ(dialogs.size(), 0u);
}

TEST(VeyPreferences, AnAddressThatTheServerHasNotAnsweredOutlastsAKill) {
    AssistantWorld world;
    world.assistantService()->misbehave({.kind = Fault::Ignore});
    set(home, "1 Road");
    set(work, "2 Lane");
    world.run(30s);
    world.phone->kill();
    world.launchAgain();
    EXPECT_EQ(get(work), Value("2 Lane"));
    world.run();
    EXPECT_EQ(world.atServer("home"), Value("1 Road"));
    EXPECT_EQ(world.atServer("work"), Value("2 Lane"));
    EXPECT_TRUE(JEUAccount::currentAccount()->unsavedVeyPlaces().empty());
}

TEST(VeyPreferences, AFailedFirstFetchIsMadeUpForWhenTheUserOrTheNetworkReturnsOrAfterAWhile) {
    for (const std::string event : {"user", "network", "nothing"}) {
        AssistantWorld world;
        world.relaunch();
        world.assistantService()->misbehave({.kind = Fault::Garble});
        world.preferences();
        world.run();
        EXPECT_FALSE(world.preferences()->hasServerConfiguration());
        Posted fetched(JEUVeyAccountPreferencesDidChangeNotification);
        if (event == "network") NSNotificationCenter::defaultCenter().post(kVRNReachabilityChangedNotification);
        if (event == "user") {
            UIApplication::sharedApplication().enterBackground();
            UIApplication::sharedApplication().enterForeground();
        }
        world.run(event == "nothing" ? 1min : 4s);
        EXPECT_EQ(fetched.count(), 1u) << event;
    }
}

TEST(VeyPreferences, TheLastChangeWinsWhateverTheNetworkDoes) {
    for (int seed = 0; seed < seeds(20); ++seed) {
        AssistantWorld world(seed);
        const auto preferences = world.preferences();
        const auto lookUp = fromText<HXBRequestPayload>(R"(tv_lineup_query { zipcode: "8001" })");
        world.services.setFaultsInHundred(50);
        bool followed = false;
        for (int step = 1; step <= 40; ++step) {
            set(temperature, step);
            if (std::exchange(followed, randomBelow(2))) preferences->removePreferenceForKey(stocks, 0);
            if (followed) preferences->insertPreference(stock("A", 1), stocks, 0);
            if (randomBelow(2)) preferences->saveAccountConfigurationIfNeeded();
            if (randomBelow(2)) make<JEUTarnwellClient>()->sendTarnwellRequestWithPayload(*lookUp, [](auto&) {});
            world.run(1ms * randomBelow(20'000));
            ASSERT_EQ(get(temperature), Value(step));
            ASSERT_EQ(preferences->preferenceCountForKey(stocks), followed ? 1u : 0u);
        }
        world.services.setFaultsInHundred(0);
        world.run(5min);
        preferences->saveAccountConfigurationIfNeeded();
        world.run();
        EXPECT_EQ(world.atServer("settings")[temperature], Value(40));
        EXPECT_EQ(world.atServer("stocks"), Value(followed ? Array{"A"} : Array()));
    }
}

}  // namespace
}  // namespace dulm
