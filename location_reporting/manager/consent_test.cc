/*
 * Follows the user's consent from the manager to what the simulated service ends up with. The
 * tests bring about failing uploads, full disks, unreadable records and new launches, let
 * simulated time pass, and then compare the requests made and the locations stored. Two demands
 * pull against each other: nothing may go out after a no, yet what was collected with consent must
 * survive until it can be sent.
 */
#include <gmock/gmock.h>

#include "location_reporting/shared_keychain/items.h"
#include "location_reporting/testing/manager_world.h"
#include "platform/storage/json.h"

namespace dulm {
using namespace testing;
using services::Fault;
using services::sampleUser;
using services::secondUser;

namespace {

/// Two accounts that both want to be reported; the host lets the first.
struct ConsentWorld : ManagerWorld {
    explicit ConsentWorld(uint64_t seed = Simulation::usualSeed) : ManagerWorld(seed) {
        // The second account comes first because setReportableSSOIdentities() replaces the earlier
        // choice. After the loop both have opted in, and the first is the one that is allowed.
        for (auto& identity : {second, first}) {
            EXPECT_TRUE(manager->setReportableSSOIdentities({identity}));
            manager->onboardingFlowEnableHistoryAndReportingForSSOIdentity(identity, true, nullptr);
            run(1min);
        }
    }
    // Counts attempts, whether or not the service accepted them. The body is searched because
    // other requests may use the same path.
    size_t uploads() {
        const auto requests = requestsFor("/rpc");
        return std::count_if(requests.begin(), requests.end(),
                             [](auto& one) { return one.body.find("reports.reportapibatch") != std::string::npos; });
    }
    /// When the user was where the service says, in seconds since 1970.
    std::vector<double> timesOf(const services::User& user) {
        std::vector<double> times;
        for (auto& one : locations()->locationsOf(user)) times.push_back(one["timestampMs"].real() / 1000);
        return times;
    }
    // The high number of times makes the fault last until behave() is called.
    void failWith(int status) { locations()->misbehave({.times = 1000, .status = status}); }
};

}  // namespace

TEST(LocationConsent, WhereOneUserWasNeverGoesIntoTheNextOnesHistory) {
    for (const int status : {503, 404}) {
        ConsentWorld world;
        world.failWith(status);
        world.walk(3);
        EXPECT_EQ(world.arrived(), 0u);
        const double change = Date::now().since1970();
        EXPECT_TRUE(world.manager->setReportableSSOIdentities({world.second}));
        // The second user's first locations also meet the failing service, so at this point both
        // users may have some waiting.
        world.walk(1);
        world.locations()->behave();
        world.walk(5);
        EXPECT_EQ(world.arrived(), 0u) << "she may no longer be reported";
        // Each() is content with an empty list, so Not(IsEmpty()) is needed to show that the
        // second user was reported at all.
        EXPECT_THAT(world.timesOf(secondUser()), AllOf(Not(IsEmpty()), Each(Ge(change))));
    }
}

TEST(LocationConsent, NothingIsSentAfterANo) {
    const std::pair<const char*, std::function<void(ConsentWorld&)>> waysToSayNo[] = {
        {"off", [](auto& world) { world.manager->disableLocationReportingForSSOIdentity(world.first, nullptr); }},
        {"off, on a full disk",
         [](auto& world) {
             // Just the keychain's folder refuses writes, so the no can't be recorded there while
             // other files can still be written.
             NSFileManager::defaultManager().setWriteFault(
                 [folder = Keychain::keychain().folder](const std::string& path) { return path.starts_with(folder) ? ENOSPC : 0; });
             world.manager->disableLocationReportingForSSOIdentity(world.first, nullptr);
         }},
        {"host", [](auto& world) { EXPECT_TRUE(world.manager->setReportableSSOIdentities({})); }},
        {"signed out", [](auto& world) { world.service->forgetIdentity(world.first, nullptr); }},
        {"another application",
         [](auto& world) {
             // The no is given through a second keychain object, and this manager isn't told of it
             // by a call.
             const auto other = ULRKeychain::create("quembamapsulr");
             EXPECT_TRUE(other->killReportingForIdentity(*other->identityForSSOIdentity(world.first)));
         }},
    };
    for (auto& [what, sayNo] : waysToSayNo) {
        for (const auto kind : {Fault::Refuse, Fault::Ignore, Fault::LoseAnswer}) {
            ConsentWorld world;
            world.locations()->misbehave({.kind = kind, .times = 1000});
            LocationService::current().moveTo({47.4, 8.5});
            world.run(1min);
            // Makes sure that uploads are under way before the no; otherwise the test would pass
            // without having tried anything.
            EXPECT_GT(world.uploads(), 0u);
            sayNo(world);
            // Taken right after the no, with no time in between, so even one more attempt fails
            // the test. Uploads were made before, so the later counts are compared with these and
            // not with zero.
            const size_t before = world.uploads(), arrivedBefore = world.arrived();
            world.run(1min);
            // Now a retry would succeed. The two hours give one that was put off the time to show
            // itself.
            world.locations()->behave();
            world.run(2h);
            EXPECT_EQ(world.uploads(), before) << what << kind;
            EXPECT_EQ(world.arrived(), arrivedBefore) << what << kind;
        }
    }
}

TEST(LocationConsent, WhatWaitsForItsUploadOutlastsADiskThatRefusesEverything) {
    const std::pair<const char*, std::function<void(ConsentWorld&)>> troubles[] = {
        {"nobody can say yet who may report", [](auto& world) { world.run(1min); }},
        {"full disk",
         [](auto& world) {
             NSFileManager::defaultManager().setWriteFault([](auto&) { return ENOSPC; });
             // Asks three times while no write succeeds. The result is ignored, as the test is
             // about the locations that wait and not about this answer.
             for (int look = 0; look < 3; ++look) {
                 (void)world.manager->setReportableSSOIdentities({world.first});
                 world.run(1min);
             }
             NSFileManager::defaultManager().setWriteFault(nullptr);
         }},
        {"a record that can't be read, while another account signs out",
         [](auto& world) {
             const Dictionary record = *deviceItems.query(sampleUser().id);
             // Keeps the good content, which is put back at the end. In between the first
             // account's record is unreadable, and the second account signs out just then.
             const Value readable = *deviceItems.read(record);
             EXPECT_TRUE(deviceItems.upsert(record, Data("?")));
             EXPECT_FALSE(world.manager->setReportableSSOIdentities({world.first}));
             world.run(1s);
             world.service->forgetIdentity(world.second, nullptr);
             world.run(10s);
             EXPECT_TRUE(deviceItems.upsert(record, *readable[kSecAttrGeneric].template getIf<Data>()));
         }},
    };
    for (auto& [what, trouble] : troubles) {
        ConsentWorld world;
        // These troubles are expected to make the library complain, so complaints with these words
        // are allowed.
        for (const char* refusal : {"can't be read now", "isn't saved yet", "keychain"}) world.allowComplaint(refusal);
        world.failWith(503);
        world.walk(3);
        world.phone->kill();
        // The process is killed and the manager dropped, so what the next launch uploads from
        // before has to come from the disk.
        world.manager = nullptr;
        world.launchAgain();
        world.launchManager();
        // The identities are asked for again, since those from the earlier launch belong to a
        // service that is gone.
        world.first = world.service->identityForUserID(sampleUser().id);
        world.second = world.service->identityForUserID(secondUser().id);
        const double launch = Date::now().since1970();
        trouble(world);
        // In the first case the answer comes after the trouble, so the manager has spent a minute
        // not knowing who may report. Comparing the pointers is enough, because what refers to the
        // very entry of the table.
        if (what == troubles[0].first) { EXPECT_TRUE(world.manager->setReportableSSOIdentities({world.first})); }
        world.run(1min);
        world.locations()->behave();
        world.walk(3);
        const auto times = world.timesOf(sampleUser());
        // At least three locations from before the launch must have arrived, and the next check
        // wants one from more than ten minutes after it, so reporting has also gone on.
        EXPECT_GE(std::count_if(times.begin(), times.end(), [&](double time) { return time < launch; }), 3) << what;
        EXPECT_GT(*std::max_element(times.begin(), times.end()), launch + 600) << what;
    }
}

TEST(LocationConsent, AVisitTellsNothingFromBeforeIt) {
    ManagerWorld world;
    EXPECT_TRUE(world.manager->setReportableSSOIdentities({world.first}));
    world.run(2h);
    world.manager->onboardingFlowEnableHistoryAndReportingForSSOIdentity(world.first, true, nullptr);
    world.run(1h);
    // Reports a visit that ended a minute ago and returns how many visit records the service has
    // by then. The count includes those of earlier calls.
    const auto leave = [&](double hoursAgo) {
        LocationService::current().visit({.coordinate = {47.4, 8.5},
                                          .horizontalAccuracy = 10,
                                          .arrivalDate = Date::now() - 3600 * hoursAgo,
                                          .departureDate = Date::now() - 60});
        world.run(1min);
        size_t visits = 0;
        for (auto& one : world.locations()->locationsOf(sampleUser())) visits += !one["readingInfo"]["source"].isNull();
        return visits;
    };
    // The user opted in an hour ago. An arrival two hours ago lies before that and must stay out;
    // the departure a minute ago counts.
    EXPECT_EQ(leave(2), 1u) << "the departure";

    world.manager = nullptr;
    world.relaunch();
    world.launchManager();
    EXPECT_TRUE(world.manager->setReportableSSOIdentities({world.service->identityForUserID(sampleUser().id)}));
    world.run(1min);
    // The arrival half an hour ago lies after the opt-in, so this visit adds two records to the
    // one already there.
    EXPECT_EQ(leave(0.5), 3u) << "also the arrival, though another launch was reporting then";
}

TEST(LocationConsent, WhatTheUserDecidesOvertakesWhatIsCollected) {
    ConsentWorld world;
    world.failWith(503);
    world.walk(2);
    // Asked while the service still fails, so a request for the state and the collected locations
    // are both outstanding when the user decides.
    world.manager->requestReportingStateForSSOIdentity(world.first, nullptr);
    world.run(30s);
    world.locations()->behave();
    const Heard<> off;
    world.manager->disableLocationReportingForSSOIdentity(world.first, off);
    // Five seconds leave no room for waiting behind retries: the answer must come once, without an
    // error, and the service must know of it.
    world.run(5s);
    EXPECT_EQ(off.calls(), 1);
    EXPECT_EQ(off.code(), 0);
    EXPECT_FALSE(world.locations()->isReporting(sampleUser()));
}

}  // namespace dulm
