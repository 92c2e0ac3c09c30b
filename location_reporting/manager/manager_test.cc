/*
 * Drives the location library's manager in a simulated phone, with a server that can be told to
 * fail, delay or restrict, and checks what reaches that server and what the manager says of an
 * account. Most tests name the reportable accounts first, switch something on or off, let
 * simulated time pass with run() or walk(), and only then look at the result, because completions
 * and uploads need that time. Later tests add a second application, played by another keychain
 * object under its own URL scheme, and the last ones check the places and beacons that are
 * attached to locations.
 */
#include "location_reporting/manager/manager.h"

#include <gmock/gmock.h>

#include "location_reporting/rules/host_requirements.h"
#include "location_reporting/testing/manager_world.h"
#include "location_reporting/testing/reporting_world.h"
#include "platform/bluetooth/testing/memory_air.h"
#include "platform/storage/json.h"
#include "platform/system/network.h"
#include "platform/system/system_log.h"

namespace dulm {
using namespace testing;
using services::sampleUser;
using services::secondUser;

// Being reportable is not enough: the first three walks send nothing, because nobody has switched
// the account on yet.
TEST(LocationLibrary, ReportsWhereTheUserHasBeenUntilItIsSwitchedOff) {
    ManagerWorld world;
    ASSERT_TRUE(world.manager);
    EXPECT_TRUE(world.manager->setReportableSSOIdentities({world.first}));
    world.walk(3);
    EXPECT_EQ(world.arrived(), 0u);

    const Heard<> enabled, disabled;
    world.manager->onboardingFlowEnableHistoryAndReportingForSSOIdentity(world.first, true, enabled);
    // The completion must not be called from inside the call itself. It comes only once simulated
    // time goes on.
    EXPECT_EQ(enabled.calls(), 0);
    world.run();
    EXPECT_EQ(enabled.calls(), 1);
    EXPECT_EQ(enabled.code(), 0);
    world.walk(3);
    EXPECT_GE(world.arrived(), 3u);
    EXPECT_EQ(world.arrived(secondUser()), 0u);

    world.manager->disableLocationReportingForSSOIdentity(world.first, disabled);
    world.run();
    EXPECT_EQ(disabled.code(), 0);
    // Counted after the switch has been confirmed, so that any location sent later shows up as a
    // difference.
    const size_t before = world.arrived();
    world.walk(3);
    EXPECT_EQ(world.arrived(), before);
}

TEST(LocationLibrary, ReportsOnlyWhileThePhoneLetsIt) {
    ManagerWorld world;
    EXPECT_TRUE(world.manager->setReportableSSOIdentities({world.first}));
    world.manager->onboardingFlowEnableHistoryAndReportingForSSOIdentity(world.first, true, nullptr);
    // Going to the background and coming back gives the manager an occasion to look at the phone's
    // settings again. The minute that follows leaves it time to act on them.
    const auto isReporting = [&] {
        UIApplication::sharedApplication().enterBackground();  // to the phone's settings, and back
        UIApplication::sharedApplication().enterForeground();
        world.run(1min);
        return !world.manager->reportingSSOIdentities()->empty();
    };
    EXPECT_TRUE(isReporting());
    auto& service = LocationService::current();
    service.setEnabled(false);
    EXPECT_FALSE(isReporting());
    service.setEnabled(true);
    EXPECT_TRUE(isReporting());
    // Permission while the application is in use does not do. The account drops out of the
    // reporting ones just as it does with location services switched off.
    service.setAuthorization(kCLAuthorizationStatusAuthorizedWhenInUse);
    EXPECT_FALSE(isReporting());
}

TEST(LocationLibrary, SaysWhyItDoesNotSwitch) {
    // The three methods have the same signature, so a pointer to any of them fits the type of the
    // first, and one table can cover them all.
    const auto enable = &ULRManager::enableLocationReportingForSSOIdentity;
    const auto history = &ULRManager::enableLocationHistoryForSSOIdentity;
    const auto both = &ULRManager::onboardingFlowEnableHistoryAndReportingForSSOIdentity;
    const struct {
        const char* what;
        decltype(enable) change;
        bool consented, isFirst;  // only the first is reportable
        const char* restriction;
        // Code 1200 stands both for a user who has not consented and for reporting on an account
        // that is not reportable. History can be switched on for such an account, as it sends no
        // locations from this phone.
        int64_t code;
    } cases[] = {
        {"without consent", enable, false, true, "", 1200},   {"without consent", both, false, true, "", 1200},
        {"not reportable", enable, true, false, "", 1200},    {"history needs no report", history, true, false, "", 0},
        {"restricted", both, true, true, "ageUnder13", 1300}, {"as it should be", enable, true, true, "", 0},
    };
    for (auto& one : cases) {
        ManagerWorld world;
        EXPECT_TRUE(world.manager->setReportableSSOIdentities({world.first}));
        world.locations()->restrict(sampleUser(), one.restriction);
        const Heard<> heard;
        ((*world.manager).*one.change)(one.isFirst ? world.first : world.second, one.consented, heard);
        world.run(20s);
        EXPECT_EQ(heard.code(), one.code) << one.what;
    }
}

TEST(LocationLibrary, TellsHowAnAccountStands) {
    // The permission touches only the first number: "all on" gives 50 and 50, and without
    // permission 42 and 50; "no reports" gives 30 and 41, and without permission 21 and 41. Being
    // offline changes both, from 50 and 50 to 41 and 40.
    const struct {
        const char* what;
        bool reports, hasHistory, isOnline, mayLocate;
        int64_t reporting, history;
    } cases[] = {
        {"all on", true, true, true, true, 50, 50},
        {"no history", true, false, true, true, 44, 30},
        {"no reports", false, true, true, true, 30, 41},
        {"offline", true, true, false, true, 41, 40},
        {"offline and off", false, false, false, true, 20, 20},
        {"no location", true, true, true, false, 42, 50},
        {"off, no location", false, true, true, false, 21, 41},
    };
    for (auto& one : cases) {
        ManagerWorld world;
        EXPECT_TRUE(world.manager->setReportableSSOIdentities({world.first}));
        const Heard<> reports, history;
        if (one.hasHistory) world.manager->enableLocationHistoryForSSOIdentity(world.first, true, history);
        if (one.reports) world.manager->enableLocationReportingForSSOIdentity(world.first, true, reports);
        // The row with both switches off makes a change too, so that it also has a request
        // answered before the network goes.
        if (!one.hasHistory && !one.reports) world.manager->disableLocationHistoryForSSOIdentity(world.first, history);
        world.run(1min);
        // Network and permission are taken away only now, after the minute in which the switches
        // were set. Otherwise the setting up itself would fail in these rows.
        if (!one.isOnline) PhoneNetwork::current().setFlags(0);
        if (!one.mayLocate) LocationService::current().setAuthorization(kCLAuthorizationStatusAuthorizedWhenInUse);
        std::vector<int64_t> states;
        // The second parameter hides the Heard object of the same name, so the value stored is the
        // state that has been reported.
        world.manager->requestReportingStateForSSOIdentity(world.first, [&](int64_t reporting, int64_t history, auto&) {
            states = {reporting, history};
        });
        world.run(20s);
        EXPECT_THAT(states, ElementsAre(one.reporting, one.history)) << one.what;
    }
}

// An answer is believed for some seconds and then has to be fetched again. The second question
// comes 5 seconds after the first and still gets its answer. The third comes 20 seconds after the
// first, when the failing server is asked in vain: it ends with an error, and a history state of
// 0, which means unknown.
TEST(LocationLibrary, DoesNotGuessWhatTheServerWouldSay) {
    ManagerWorld world;
    EXPECT_TRUE(world.manager->setReportableSSOIdentities({world.first}));
    world.manager->onboardingFlowEnableHistoryAndReportingForSSOIdentity(world.first, true, nullptr);
    world.run(1min);
    int64_t code = 0;
    std::vector<int64_t> states;
    const auto ask = [&] {
        world.manager->requestReportingStateForSSOIdentity(world.first, [&](int64_t reporting, int64_t history, auto& error) {
            states = {reporting, history};
            code = error.code();
        });
        world.run(5s);
    };
    ask();
    EXPECT_THAT(states, ElementsAre(50, 50));
    world.locations()->misbehave({.times = 100, .status = 404});
    ask();
    EXPECT_EQ(code, 0) << "known from a moment ago";
    world.run(10s);
    ask();
    EXPECT_THAT(states, ElementsAre(40, 0));
    EXPECT_EQ(code, 1207);
}

// A switch-off has to hold on the phone even if the server cannot be told. The completion reports
// the failure, yet no location may follow, and the server has to learn of it once it answers
// again.
TEST(LocationLibrary, StopsAtOnceWhateverTheServerSaysAndTellsItLater) {
    ManagerWorld world;
    EXPECT_TRUE(world.manager->setReportableSSOIdentities({world.first}));
    world.manager->onboardingFlowEnableHistoryAndReportingForSSOIdentity(world.first, true, nullptr);
    world.walk(2);
    const size_t before = world.arrived();
    EXPECT_GT(before, 0u);

    world.locations()->misbehave({.times = 1000, .status = 404});
    const Heard<> off, on;
    world.manager->disableLocationReportingForSSOIdentity(world.first, off);
    world.run(5min);
    EXPECT_EQ(off.code(), 1207);
    world.walk(2);
    world.locations()->behave();
    // This walk is the telling one. While the server was failing nothing could have arrived
    // anyway, but now locations that had been collected in spite of the switch would get through.
    world.walk(2);
    // Coming to the foreground is an occasion to send the switch-off that the server has not heard
    // yet.
    UIApplication::sharedApplication().enterBackground();
    UIApplication::sharedApplication().enterForeground();
    world.run(1min);
    EXPECT_EQ(world.arrived(), before);
    EXPECT_FALSE(world.locations()->isReporting(sampleUser()));

    // Switching on again must also clear what is left of the earlier no, or the account would stay
    // silent.
    world.manager->enableLocationReportingForSSOIdentity(world.first, true, on);
    world.walk(2);
    EXPECT_EQ(on.code(), 0);
    EXPECT_GT(world.arrived(), before);
}

// Two unheard switch-offs leave two records in the shared keychain. Forgetting the first account
// must take its record away and leave that of the second, which still has to be told to the
// server.
TEST(LocationLibrary, ANoThatTheServerHasNotHeardLeavesTheSharedKeychainWithItsAccount) {
    ManagerWorld world;
    world.locations()->misbehave({.times = 1000, .status = 404});
    for (const auto& user : {world.first, world.second}) world.manager->disableLocationReportingForSSOIdentity(user, nullptr);
    world.run(5min);
    world.service->forgetIdentity(world.first);
    world.run(1min);
    const Array left = killRequestItems.all().valueOr({});
    ASSERT_EQ(left.size(), 1u);
    EXPECT_EQ(left[0][kSecAttrAccount], Value(secondUser().id));
}

TEST(LocationLibrary, StaysOnWhateverWasSwitchedOffBefore) {
    ManagerWorld world;
    // Only requests that switch reporting off fail here, and the others are answered as usual. The
    // no therefore stays untold while the later yes gets through, and a retry of the old no must
    // not undo it.
    world.network->on("https://apis.quemba.test/rpc", [&](const ServerRequest& request) {
        const bool switchesOff = request.body.find("\"reportingEnabled\":false") != std::string::npos;
        return switchesOff ? services::textAnswer(404, "") : world.services.answer(request);
    });
    EXPECT_TRUE(world.manager->setReportableSSOIdentities({world.first}));
    world.manager->onboardingFlowEnableHistoryAndReportingForSSOIdentity(world.first, true, nullptr);
    world.run(1min);
    const Heard<> off, on;
    world.manager->disableLocationReportingForSSOIdentity(world.first, off);
    world.run(1min);
    EXPECT_EQ(off.code(), 1207);
    world.manager->enableLocationReportingForSSOIdentity(world.first, true, on);
    world.walk(2);
    EXPECT_EQ(on.code(), 0);
    EXPECT_GT(world.arrived(), 0u);
}

// Two changes in quick succession must end as the last one says, even if the first is still under
// way. The switch-on that has been overtaken completes with 1213, and the switch-off with 0.
TEST(LocationLibrary, TheLastWordCountsAlsoWhenTheFirstHasToWaitForTheAccountsSettings) {
    ManagerWorld world;
    EXPECT_TRUE(world.manager->setReportableSSOIdentities({world.first}));
    const Heard<> on, off;
    world.manager->onboardingFlowEnableHistoryAndReportingForSSOIdentity(world.first, true, on);
    world.manager->disableLocationReportingForSSOIdentity(world.first, off);
    world.run(3min);
    EXPECT_EQ(on.code(), 1213);
    EXPECT_EQ(off.code(), 0);
    EXPECT_FALSE(world.locations()->isReporting(sampleUser()));

    // The delay strikes once, so it hits the switch-on that follows and not the question after it.
    // When history is switched off, about 2 of the 30 seconds have passed, and the switch-on must
    // not win by finishing later.
    world.locations()->misbehave({.kind = services::Fault::Delay, .times = 1, .delay = 30s});
    world.manager->enableLocationHistoryForSSOIdentity(world.second, true, nullptr);
    world.run(1s);
    world.manager->requestReportingStateForSSOIdentity(world.second, nullptr);  // is answered first
    world.run(1s);
    world.manager->disableLocationHistoryForSSOIdentity(world.second, nullptr);
    world.run(3min);
    EXPECT_FALSE(world.locations()->hasHistory(secondUser()));
}

// After a failure the manager holds back for a minute, however often the application comes to the
// foreground. The ten rounds take ten seconds and must not cause a single request. The minute that
// follows carries the wait past its end, and the switch-off is told.
TEST(LocationLibrary, TriesAgainAMinuteAfterAFailureIfSomebodyLooks) {
    ManagerWorld world;
    EXPECT_TRUE(world.manager->setReportableSSOIdentities({world.first}));
    world.manager->onboardingFlowEnableHistoryAndReportingForSSOIdentity(world.first, true, nullptr);
    world.run(2min);
    world.locations()->misbehave({.times = 1000, .status = 404});
    world.manager->disableLocationReportingForSSOIdentity(world.first, nullptr);
    world.run(2s);
    const size_t asked = world.requestsFor("/rpc").size();
    for (int i = 0; i < 10; ++i) {
        UIApplication::sharedApplication().enterBackground();
        UIApplication::sharedApplication().enterForeground();
        world.run(1s);
    }
    EXPECT_EQ(world.requestsFor("/rpc").size(), asked);
    world.locations()->behave();
    world.run(1min);
    EXPECT_FALSE(world.locations()->isReporting(sampleUser()));
}

TEST(LocationLibrary, SettingsThatNobodyCouldTellAreAskedForUntilTheyAreKnown) {
    // In both cases the wall clock jumps after the settings were stored: forward, so that they
    // look 15 days old, or backward, so that they seem to come from the next day. Neither age can
    // be believed, so the settings have to be fetched again.
    const std::pair<const char*, Duration> cases[] = {{"too old to be believed", 15 * 24h}, {"from tomorrow, by a wrong clock", -24h}};
    for (auto& [what, passed] : cases) {
        ManagerWorld world;
        EXPECT_TRUE(world.manager->setReportableSSOIdentities({world.first}));
        world.manager->onboardingFlowEnableHistoryAndReportingForSSOIdentity(world.first, true, nullptr);
        world.walk(1);
        const size_t before = world.arrived();
        // The failures begin before the clock is changed, so no fresh answer can slip in between
        // and hide the case that is tested.
        world.locations()->misbehave({.times = 1000, .status = 404});
        world.engine.setWallClock(Date::now() + seconds(passed));
        world.run(20min);
        world.locations()->behave();
        // Nothing happens in these thirty minutes but time passing, so the manager must ask again
        // by itself, without a walk or a change to the foreground.
        world.run(30min);
        world.walk(1);
        EXPECT_GT(world.arrived(), before) << what;
    }
}

// The restriction is written for the other applications when it is new, and not again with each
// walk that finds it unchanged. One line in the log stands for one such export.
TEST(LocationLibrary, TellsTheOtherApplicationsOnlyNewsOfTheCountry) {
    ManagerWorld world;
    EXPECT_TRUE(world.manager->setReportableSSOIdentities({world.first}));
    world.manager->onboardingFlowEnableHistoryAndReportingForSSOIdentity(world.first, true, nullptr);
    world.walk(2);
    const auto lines = SystemLog::system().lines();
    EXPECT_EQ(std::count_if(lines.begin(), lines.end(),
                            [](auto& line) { return line.message.find("exported device restrictions") != std::string::npos; }),
              1);
}

// A restriction stops only the change that would record more. Neither run names the account as
// reportable, since history does not need that.
TEST(LocationLibrary, ARestrictedAccountMaySwitchItsHistoryOffButNotOn) {
    for (const bool on : {true, false}) {
        ManagerWorld world;
        world.locations()->restrict(sampleUser(), "ageUnder13");
        const Heard<> heard;
        if (on)
            world.manager->enableLocationHistoryForSSOIdentity(world.first, true, heard);
        else
            world.manager->disableLocationHistoryForSSOIdentity(world.first, heard);
        world.run(20s);
        EXPECT_EQ(heard.code(), on ? 1300 : 0);
    }
}

// The account's record is removed while a question about it is still open. When the answer
// arrives, it must not be stored in a way that makes the record anew.
TEST(LocationLibrary, ALateAnswerBringsNoAccountBack) {
    ManagerWorld world;
    const auto& keychain = world.manager->keychain();
    world.locations()->misbehave({.kind = services::Fault::Delay});
    world.manager->requestReportingStateForSSOIdentity(world.second, nullptr);
    world.run(2s);
    EXPECT_TRUE(keychain->removeIdentity(*keychain->existingIdentityForSSOIdentity(world.second)));
    world.run(20s);
    EXPECT_FALSE(*keychain->existingIdentityForSSOIdentity(world.second));
}

TEST(LocationLibrary, AddressesOfAccountsStayOutOfTheSystemLog) {
    ManagerWorld world;
    // The account is not signed in, so the call is refused. The caller's error may name its
    // address, while the log lines must not contain one.
    const auto refused = world.manager->setReportableSSOIdentities({make<SampleSSOIdentity>("stranger")});
    EXPECT_THAT(refused.error().localizedDescription(), HasSubstr("stranger@example.com"));
    for (auto& line : SystemLog::system().lines()) EXPECT_THAT(line.message, Not(HasSubstr("@example.com")));
}

TEST(LocationLibrary, TheRingOfRegionsComesBackWhenUpdatesAreNoLongerHeldBack) {
    ManagerWorld world;
    EXPECT_TRUE(world.manager->setReportableSSOIdentities({world.first}));
    world.manager->onboardingFlowEnableHistoryAndReportingForSSOIdentity(world.first, true, nullptr);
    world.walk(1);
    // Read afresh at each call, because the set of monitored regions is taken down and built again
    // in the course of the test.
    const auto regions = [] { return LocationService::current().managers().front()->monitoredRegions().size(); };
    EXPECT_GT(regions(), 0u);
    // The test plays the collector's part and calls the delegate's methods itself. While updates
    // are deferred the regions have to go, and after the end of the deferral they must return
    // without another walk.
    ULRLocationCollectorDelegate& told = *world.manager;
    auto& collector = *world.manager->deferredLocationCollector();
    told.deferredCollectorDidRequestDeferringUpdatesUntilTraveled(collector, 1000, 600);
    world.run(5s);
    EXPECT_EQ(regions(), 0u);
    told.deferredCollectorDidFinishDeferringWithLastCollectedLocation(collector, nullptr);
    world.run(1min);
    EXPECT_GT(regions(), 0u);
}

TEST(LocationLibrary, LocationsWaitForAScanThatMayStillBringBeaconsButNotForLong) {
    // Made before the world, and so destroyed after it, which keeps the radio's surroundings alive
    // for as long as a manager may scan.
    const auto air = make<MemoryAir>();
    ManagerWorld world;
    world.manager = nullptr;
    world.run(1s);  // until its thread has ended, which reads what follows
    // The world has already made one manager. The radio and the background modes are then set
    // before the next one is made, whose thread reads them.
    ULRHostRequirements::requirements().resetFirstAppInstance();
    BluetoothRadio::setCurrent(air->radio("phone"));
    NSBundle::mainBundle().backgroundModes = {"location", "bluetooth-central"};
    world.manager = ULRManager::create("dulmappulr", world.service);
    world.manager->bleScanner()->setBLEScannerAllowed(true);
    auto& service = LocationService::current();
    service.setBeaconsNearby({{ULRBLEIBeaconUUID::velBeaconStandardIBeaconUUID()->uuid, 1, 2}});
    EXPECT_TRUE(world.manager->setReportableSSOIdentities({world.first}));
    world.manager->onboardingFlowEnableHistoryAndReportingForSSOIdentity(world.first, true, nullptr);
    world.run(1min);

    service.moveTo({47.4, 8.5});
    // The location is held back for more than 6 seconds, but no more than 9. It then leaves
    // without a scan report, since a scan that has not ended must not keep it any longer.
    world.run(6s);
    EXPECT_EQ(world.arrived(), 0u);
    world.run(3s);
    EXPECT_EQ(world.arrived(), 1u);
    EXPECT_THAT(world.requestsFor("/rpc").back().body, Not(HasSubstr("bleScanReport")));
    service.visit({.coordinate = {47.4, 8.5}, .horizontalAccuracy = 10, .arrivalDate = Date::now()});  // late enough to end the scan
    world.run(1s);
    // Now the scan has ended, so the visit need not wait and brings along the beacon that was
    // found.
    EXPECT_EQ(world.arrived(), 2u);
    EXPECT_THAT(world.requestsFor("/rpc").back().body, HasSubstr("bleScanReport"));
}

// The killed process leaves its regions with the phone. The move happens before the new manager
// exists, so the phone may report the region while the manager is still being made, and it has to
// come through that whole. Several seeds are tried, as the two can meet in a different order each
// time.
TEST(LocationLibrary, WakesUpByAnEarlierLaunchsRegionWhileItIsBeingMade) {
    for (int seed = 0; seed < seeds(5); ++seed) {
        ManagerWorld world(seed);
        EXPECT_TRUE(world.manager->setReportableSSOIdentities({world.first}));
        world.manager->onboardingFlowEnableHistoryAndReportingForSSOIdentity(world.first, true, nullptr);
        world.walk(1);
        world.phone->kill();
        world.manager = nullptr;
        world.launchAgain();
        becomeHostOfLocationLibrary("dulmappulr");
        LocationService::current().moveTo({48, 8.5});
        world.manager = ULRManager::create("dulmappulr", world.service);
        EXPECT_TRUE(world.manager);
        world.run(1s);
    }
}

TEST(LocationLibrary, AnAccountWhoseRecordsCannotBeReadForAMomentStaysAsItIs) {
    // Three kinds of records, each at a running manager and at one that has just been launched
    // again, make six worlds. In each one the record turns unreadable for some seconds, which must
    // not be taken for a record that is gone.
    for (auto* items : {&deviceItems, &killRequestItems, &responsibilityItems}) {
        for (const bool atLaunch : {false, true}) {
            const bool waits = items != &responsibilityItems;  // else its next upload would look again
            ManagerWorld world;
            EXPECT_TRUE(world.manager->setReportableSSOIdentities({world.first}));
            world.manager->onboardingFlowEnableHistoryAndReportingForSSOIdentity(world.first, true, nullptr);
            world.walk(1);
            if (waits) world.locations()->misbehave({.times = 1000, .status = 404});
            // While the server fails, these walks fill the queue with locations. They are what the
            // account would lose if an unreadable record were taken as a reason to drop it.
            world.walk(2);
            const size_t before = world.arrived();
            if (atLaunch) {
                world.phone->kill();
                world.manager = nullptr;
                world.launchAgain();
                world.launchManager();
                EXPECT_TRUE(world.manager->setReportableSSOIdentities({world.service->identityForUserID(sampleUser().id)}));
            }

            const Dictionary record = *items->query(sampleUser().id);
            // Null means that the account had no such record. The unreadable one is then removed
            // afterwards, rather than replaced by contents that were not there.
            const Value readable = *items->read(record);
            EXPECT_TRUE(items->upsert(record, Data("?")));
            UIApplication::sharedApplication().enterBackground();
            world.run(5s);
            EXPECT_TRUE(readable.isNull() ? items->remove(record) : items->upsert(record, *readable[kSecAttrGeneric].getIf<Data>()));
            world.run(10s);
            // Separates the locations collected up to here from those of the walks below. More old
            // ones than had arrived before the relaunch prove that the queue was kept, and newer
            // ones prove that reporting goes on.
            const double readAgain = Date::now().since1970() * 1000;
            world.locations()->behave();
            world.walk(2);
            const auto arrived = world.locations()->locationsOf(sampleUser());
            const size_t waited =
                std::count_if(arrived.begin(), arrived.end(), [&](auto& one) { return one["timestampMs"].real() < readAgain; });
            if (waits) { EXPECT_GT(waited, before) << items->name << atLaunch; }
            EXPECT_GT(arrived.size(), waited) << items->name << atLaunch;
        }
    }
}

// The settings are stored while the clock is a month ahead, and then the clock is put right. The
// next answer bears an earlier time than the stored one, but it must still replace it.
TEST(LocationLibrary, SettingsFromAFutureThatNeverCameGiveWayToTheNextAnswer) {
    constexpr double aMonth = 30 * 86400;
    ManagerWorld world;
    EXPECT_TRUE(world.manager->setReportableSSOIdentities({world.first}));
    world.engine.setWallClock(Date::now() + aMonth);
    world.manager->onboardingFlowEnableHistoryAndReportingForSSOIdentity(world.first, true, nullptr);
    world.run(10s);
    world.engine.setWallClock(Date::now() - aMonth);
    world.manager->disableLocationHistoryForSSOIdentity(world.first, nullptr);
    world.run(10s);
    // Read through another application's keychain object, which shows what has been stored and not
    // what the manager remembers.
    const auto account = *ULRKeychain::create("quembamapsulr")->existingIdentityForSSOIdentity(world.first);
    EXPECT_FALSE(account->serverSettings->isHistoryEnabled());
}

TEST(LocationLibrary, AnOldAnswerThatComesLateTakesNothingBackAlsoWhereThePhonesClockIsBehind) {
    // With the phone's clock 30 days behind, comparing server times with the phone's own would
    // give the wrong order, so the test runs both with and without that gap.
    for (const double behind : {0., 30 * 86400.}) {
        ManagerWorld world;
        EXPECT_TRUE(world.manager->setReportableSSOIdentities({world.first}));
        world.locations()->switchReporting(sampleUser(), false);
        world.engine.setWallClock(Date::now() - behind);
        // The question is held for 20 seconds and answers with reporting still off. The switch-on
        // is sent 2 seconds later and is done first, so the late answer must not overwrite it.
        world.locations()->misbehave({.kind = services::Fault::Delay, .delay = 20s});
        world.manager->requestReportingStateForSSOIdentity(world.first, nullptr);
        world.run(2s);
        world.manager->onboardingFlowEnableHistoryAndReportingForSSOIdentity(world.first, true, nullptr);
        world.run(1min);
        const auto account = *ULRKeychain::create("quembamapsulr")->existingIdentityForSSOIdentity(world.first);
        EXPECT_TRUE(account->serverSettings->isReportingEnabled()) << behind;
    }
}

// Several applications on one phone

TEST(LocationLibrary, LeavesAnAccountToTheApplicationThatHasItUntilThatGivesReason) {
    // The other application keeps the account while it is installed, interested and active. Level
    // 9 counts as older and 11 as newer, and a newer one keeps the account even against a burst,
    // silence and force together. At level 10 a silence of 23 hours is let pass, while one of 25
    // hours is reason to take over.
    const struct {
        const char* what;
        bool isInstalled, isInterested;
        int64_t level;
        Duration later;
        bool bursts, isForced, isTaken;
    } cases[] = {
        {"others report it", true, true, 10, 0s, false, false, false},
        {"gone", false, true, 11, 0s, false, false, true},
        {"uninterested", true, false, 11, 0s, false, false, true},
        {"older", true, true, 9, 0s, false, false, true},
        {"newer", true, true, 11, 25h, true, true, false},
        {"burst", true, true, 10, 0s, true, false, true},
        {"silent", true, true, 10, 25h, false, false, true},
        {"not silent for long", true, true, 10, 23h, false, false, false},
        {"active tomorrow, by a wrong clock", true, true, 10, -24h, false, false, true},
        {"forced", true, true, 10, 0s, false, true, true},
    };
    for (auto& one : cases) {
        ManagerWorld world;
        if (one.isInstalled) UIApplication::sharedApplication().knownSchemes.push_back("quembamapsulr");
        EXPECT_TRUE(world.manager->setReportableSSOIdentities({world.first}));
        const auto other = ULRKeychain::create("quembamapsulr", one.level);
        const auto account = *other->identityForSSOIdentity(world.first);
        EXPECT_TRUE(other->assumeResponsibilityForIdentity(account, nullptr));
        if (one.isInterested) { EXPECT_TRUE(other->registerReportingInterestForIdentities({account})); }
        // The other application's activity was noted a moment ago, so setting the clock back by a
        // day puts it into the future. Such a time counts as silence, not as recent activity.
        if (one.later < 0s) world.engine.setWallClock(Date::now() + seconds(one.later));
        world.run(std::max<Duration>(one.later, 0s));
        // A burst needs an account that is already being reported here, hence the second one. Only
        // then is the first, which the other application holds, switched on.
        if (one.bursts) {  // for an account that this application reports
            EXPECT_TRUE(world.manager->setReportableSSOIdentities({world.first, world.second}));
            world.manager->onboardingFlowEnableHistoryAndReportingForSSOIdentity(world.second, true, nullptr);
            world.run(10s);
            EXPECT_TRUE(world.manager->reportingBurstWithDuration(600, 60));
        }
        world.manager->onboardingFlowEnableHistoryAndReportingForSSOIdentity(world.first, true, nullptr);
        world.run(10s);
        if (one.isForced) { EXPECT_EQ(world.manager->takeReportingResponsibilityForSSOIdentity(world.first), one.isTaken) << one.what; }
        EXPECT_EQ(world.manager->isResponsibleForReportingSSOIdentity(world.first), one.isTaken) << one.what;
    }
}

TEST(LocationLibrary, AnAccountThatChangesHandsIsReportedByItsNewApplicationAlone) {
    ManagerWorld world;
    UIApplication::sharedApplication().knownSchemes.push_back("quembamapsulr");
    const auto other = ULRKeychain::create("quembamapsulr");
    const auto account = *other->identityForSSOIdentity(world.first);
    EXPECT_TRUE(other->registerReportingInterestForIdentities({account}));
    EXPECT_TRUE(world.manager->setReportableSSOIdentities({world.first, world.second}));
    for (auto& identity : {world.first, world.second})
        world.manager->onboardingFlowEnableHistoryAndReportingForSSOIdentity(identity, true, nullptr);
    world.walk(1);

    // From here on locations pile up on the phone. Those of the first two walks belong to this
    // application, while those from after the change of hands are the other one's to report.
    world.locations()->misbehave({.times = 1000, .status = 404});
    world.walk(2);
    const size_t before = world.arrived(), beforeOfSecond = world.arrived(secondUser());
    const double changeOfHands = Date::now().since1970() * 1000;
    // The responsibility read just now is passed along, so that the takeover builds on the present
    // holder. In the test above it is null, as nobody held the account yet.
    EXPECT_TRUE(other->assumeResponsibilityForIdentity(account, *other->currentResponsibilityForIdentity(account)));
    world.walk(1);
    world.locations()->behave();
    LocationService::current().setAuthorization(kCLAuthorizationStatusAuthorizedWhenInUse);  // which sends all that waits
    world.run(1h);
    const size_t after = world.arrived();
    EXPECT_GT(after, before) << "the new one never had these";
    // Every location that has arrived for the first account must be older than the change. The
    // locations that were waiting may still be sent, but this application must not add any from
    // afterwards.
    for (auto& one : world.locations()->locationsOf(sampleUser())) EXPECT_LT(one["timestampMs"].real(), changeOfHands);
    EXPECT_GT(world.arrived(secondUser()), beforeOfSecond);

    LocationService::current().setAuthorization(kCLAuthorizationStatusAuthorizedAlways);
    EXPECT_TRUE(world.manager->setReportableSSOIdentities({world.first}));
    world.run(1min);
    // Taking the account back by force works, as the other application is not of a newer level,
    // and reporting starts again.
    EXPECT_TRUE(world.manager->takeReportingResponsibilityForSSOIdentity(world.first));
    world.walk(2);
    EXPECT_GT(world.arrived(), after);
}

// An interest left in the keychain by an earlier launch lasts only if the host names the account
// again in time. It is still there after 9 seconds and gone after 19 if nothing was named. Naming
// the account later restores it.
TEST(LocationLibrary, GivesUpWhatItsHostNeverNamed) {
    for (const bool isNamedInTime : {true, false}) {
        ManagerWorld world;
        const auto account = *world.manager->keychain()->identityForSSOIdentity(world.first);
        EXPECT_TRUE(world.manager->keychain()->registerReportingInterestForIdentities({account}));
        const auto isInterested = [&] {
            return world.manager->keychain()->identifyingURLSchemesInterestedInReportingIdentity(account).found.contains("dulmappulr");
        };
        world.run(9s);
        EXPECT_TRUE(isInterested());
        if (isNamedInTime) { EXPECT_TRUE(world.manager->setReportableSSOIdentities({world.first})); }
        world.run(10s);
        EXPECT_EQ(isInterested(), isNamedInTime);
        EXPECT_TRUE(world.manager->setReportableSSOIdentities({world.first}));
        EXPECT_TRUE(isInterested());
    }
}

TEST(LocationLibrary, TellsTheServerWhatTheOtherApplicationsThinkOfTheCountry) {
    using Restriction = ULRLocalReportingRestriction;
    // What another application thinks of the country counts only while it is interested in the
    // account. In the last row it has the same objection as in the second, but without interest
    // the server is told of no restriction.
    const struct {
        const char* what;
        bool isInterested;
        Restriction others;
        const char* told;
    } cases[] = {{"they agree", true, Restriction::None, "noRestriction"},
                 {"they don't", true, Restriction::UnwhitelistedCountry, "unsupportedCountry"},
                 {"they don't care", false, Restriction::UnwhitelistedCountry, "noRestriction"}};
    for (auto& one : cases) {
        ManagerWorld world;
        UIApplication::sharedApplication().knownSchemes.push_back("quembamapsulr");
        EXPECT_TRUE(world.manager->setReportableSSOIdentities({world.first}));
        world.run(10s);
        const auto other = ULRKeychain::create("quembamapsulr", 9);
        const auto account = *other->identityForSSOIdentity(world.first);
        EXPECT_TRUE(other->updateDeviceRestrictionForIdentity(account, one.others));
        if (one.isInterested) { EXPECT_TRUE(other->registerReportingInterestForIdentities({account})); }
        world.manager->enableLocationHistoryForSSOIdentity(world.first, true, nullptr);
        world.run(10s);
        const auto request = valueFromJson(world.requestsFor("/rpc").back().body);
        ASSERT_TRUE(request);
        EXPECT_EQ((*request)["params"]["deviceRestriction"], Value(one.told)) << one.what;
    }
}

TEST(LocationLibrary, SwitchesTheAccountsOtherDevices) {
    ManagerWorld world;
    EXPECT_TRUE(world.manager->setReportableSSOIdentities({world.first}));
    world.locations()->addDevice(sampleUser(), 99, "Tablet");
    // The completion writes into a local variable, so run() has to deliver the answer before the
    // lambda returns it.
    const auto devices = [&] {
        ULRManager::RemoteDevices found;
        world.manager->requestRemoteDeviceInfoForSSOIdentity(world.first, [&](auto& all, auto&) { found = all; });
        world.run();
        return found;
    };
    const auto found = devices();
    ASSERT_EQ(found.size(), 1u);
    EXPECT_TRUE(found[0]->isReportingEnabled());
    const Heard<> unseen, off;
    // The two calls differ only in the fourth argument. Without it even switching another device
    // off is refused with 1200, and the tablet changes only through the second call.
    world.manager->enableLocationReporting(false, found[0], world.first, false, unseen);
    world.manager->enableLocationReporting(false, found[0], world.first, true, off);
    world.run();
    EXPECT_EQ(unseen.code(), 1200);
    EXPECT_EQ(off.code(), 0);
    EXPECT_FALSE(devices().at(0)->isReportingEnabled());
}

// Switching this phone off must leave the tablet on, although both belong to one account. The
// phone's own state and the list of the other devices are therefore asked for separately.
TEST(LocationLibrary, EachDeviceHasASwitchOfItsOwn) {
    ManagerWorld world;
    EXPECT_TRUE(world.manager->setReportableSSOIdentities({world.first}));
    world.locations()->addDevice(sampleUser(), 99, "Tablet");
    world.manager->onboardingFlowEnableHistoryAndReportingForSSOIdentity(world.first, true, nullptr);
    world.run();
    world.manager->disableLocationReportingForSSOIdentity(world.first, nullptr);
    world.run();
    bool isTabletReporting = false;
    world.manager->requestRemoteDeviceInfoForSSOIdentity(world.first,
                                                         [&](auto& all, auto&) { isTabletReporting = all.at(0)->isReportingEnabled(); });
    int64_t reporting = 0;
    world.manager->requestReportingStateForSSOIdentity(world.first, [&](int64_t state, int64_t, auto&) { reporting = state; });
    world.run();
    EXPECT_TRUE(isTabletReporting);
    EXPECT_EQ(reporting, ULRLocationReportingStateDisabled);
}

// An answer that lacks the switches says nothing about them, so it must not be announced or
// treated as if both were off.
TEST(LocationLibrary, AnAnswerWithoutTheSwitchesIsNoNo) {
    ManagerWorld world;
    EXPECT_TRUE(world.manager->setReportableSSOIdentities({world.first}));
    world.manager->onboardingFlowEnableHistoryAndReportingForSSOIdentity(world.first, true, nullptr);
    world.run();
    int nos = 0;
    NSNotificationCenter::defaultCenter().addObserver(world.manager.get(), ULRManagerServerSettingsDidChangeNotification, nullptr,
                                                      [&](const NSNotification& news) {
                                                          // Each switch announced as off adds one to the
                                                          // count, so a single notification can add two. The
                                                          // count must stay at 0.
                                                          nos += !Value(news.userInfo)[ULRManagerReportingKey].boolean();
                                                          nos += !Value(news.userInfo)[ULRManagerHistoryKey].boolean();
                                                      });
    world.locations()->answerWithSource("noData");
    // The questions are a minute apart, so that an answer from a moment ago does not stand in for
    // the server's next one.
    for (int i = 0; i < 3; ++i) {
        world.manager->requestReportingStateForSSOIdentity(world.first, nullptr);
        world.run(1min);
    }
    EXPECT_EQ(nos, 0);
    world.engine.setWallClock(Date::now() + 10 * 3600);  // by then they are to be refreshed
    UIApplication::sharedApplication().enterBackground();
    const size_t before = world.requestsFor("/rpc").size();
    world.run(1h);
    // Asking once a minute would make about 60 requests in this hour. Fewer than 20 shows that the
    // pauses grow longer when the answers bring nothing.
    EXPECT_LT(world.requestsFor("/rpc").size() - before, 20U) << "a service that has nothing to tell is asked every minute";
    world.locations()->answerWithSource("");
    world.walk();
    EXPECT_GT(world.arrived(), 0U);
}

// What travels with a location

TEST(LocationLibrary, APlaceWaitsForTheFirstLocationOfItsTime) {
    SimulatedWorld world;
    const auto report = [](const char* place, double age) {
        return ULRPlaceReport::create({.placeID = place,
                                       .reportType = ULRPlaceReportType::AtPlace,
                                       .reportSource = ULRPlaceReportSource::UserReported,
                                       .timestamp = Date::now() - age});
    };
    ULRPendingPlaceReports pending;
    // The numbers are ages in seconds, and a place fits a location within about a minute of it.
    // The location aged 100 takes those aged 159 and 41, each 59 seconds away. The one aged 39 is
    // 61 seconds from it, but 51 from the location aged 90. Those aged 301 and 171 are too far
    // from both.
    pending.add("1", {report("long ago", 301), report("left behind", 171), report("early", 159), report("late", 41), report("next", 39)});
    EXPECT_TRUE(pending.has("1"));
    EXPECT_FALSE(pending.has("2"));
    const auto located = pending.attachTo({sampleLocation(100), sampleLocation(90)}, "1");
    std::vector<std::string> places[2];
    for (size_t i : {0, 1})
        for (auto& one : located[i]->placeReports) places[i].push_back(one->placeID);
    EXPECT_THAT(places[0], ElementsAre("early", "late"));
    EXPECT_THAT(places[1], ElementsAre("next"));
    // Nothing is left waiting, not even the two places that found no location, as both are older
    // than the locations that have now passed.
    EXPECT_FALSE(pending.has("1"));
    pending.add("1", {report("another", 0)});
    // Drops the waiting places of every account that is not in the list, here those of account 1.
    pending.keepOnly({"2"});
    EXPECT_FALSE(pending.has("1"));
}

TEST(LocationLibrary, AKnownPlaceIsReportedWithItsFixOrHasTheNextOneCollected) {
    ManagerWorld world;
    EXPECT_TRUE(world.manager->setReportableSSOIdentities({world.first}));
    world.manager->onboardingFlowEnableHistoryAndReportingForSSOIdentity(world.first, true, nullptr);
    world.walk(1);
    const auto place = world.manager->placeReport(
        {.placeID = "home", .reportType = ULRPlaceReportType::AtPlace, .reportSource = ULRPlaceReportSource::UserReported});
    ASSERT_TRUE(place);
    const auto fix = [](double accuracy) { return make<CLLocation>(CLLocationCoordinate2D{47, 8}, 400, accuracy, 5, Date::now()); };
    // The first report is refused because its fix is less accurate than 20 metres. The second
    // keeps to 20, so it is refused for its account, which is not reportable.
    EXPECT_EQ(world.manager->reportPlaces({*place}, fix(21), world.first).error().code(), 5000);
    EXPECT_EQ(world.manager->reportPlaces({*place}, fix(20), world.second).error().code(), 5000);
    ULRLocationCollector::setLastCollectionStartDate(Date::now() - 121);  // or the next has to wait, and may come too late
    // Without a fix of its own the place waits, and travels with the next location that the walk
    // brings.
    EXPECT_TRUE(world.manager->reportPlaces({*place}, nullptr, world.first));
    world.walk(1);
    const auto requests = world.requestsFor("/rpc");
    EXPECT_TRUE(std::any_of(requests.begin(), requests.end(), [](auto& one) { return one.body.find("\"home\"") != std::string::npos; }));
}

TEST(LocationLibrary, ALocationCarriesOneSightingOfEachBeacon) {
    SimulatedWorld world;
    const auto sighting = [](const char* uuid, int64_t strength, double age) {
        return ULRBLEBeacon::create(make<ULRBLEVelBeaconV1UUID>(Data(uuid)), strength, 0, Date::now() - age);
    };
    const auto rich = richLocation();
    // A sighting counts for a location within a minute of it, and each beacon counts once. The
    // newest location gets "first" alone, as "other" is 119 seconds away. The one aged 59.5
    // seconds gets both, since "other" is then 59.5 seconds from it.
    const auto located = locationsAddingBeacons({sampleLocation(0), sampleLocation(59.5), rich},
                                                {sighting("first", -50, 1), sighting("first", -60, 2), sighting("other", -50, 119)});
    EXPECT_EQ(located[0]->beacons.size(), 1u);
    EXPECT_EQ(located[1]->beacons.size(), 2u);
    EXPECT_EQ(located[2]->beacons.size(), 1u) << "new ones take the place of the old";
    // A sighting 61 seconds away is too far, so the location comes back as it was, with the
    // beacons it already had.
    EXPECT_EQ(locationsAddingBeacons({rich}, {sighting("other", -50, 61)})[0], rich);
}
}  // namespace dulm
