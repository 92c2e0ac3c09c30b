// Of an account that its user removes from the phone, nothing stays there.

#include <gtest/gtest.h>

#include <cerrno>
#include <filesystem>

#include "accounts/web/private_data_manager.h"
#include "app/feedback_synchronizer.h"
#include "app/testing/application_world.h"
#include "assistant/client/account_preferences.h"
#include "assistant/location/location_manager.h"
#include "fetcher/session/session_fetcher_log.h"
#include "foundation/config/preference_keys.h"
#include "foundation/config/user_preferences.h"
#include "foundation/logging/log.h"
#include "phone_sources/calendar_controller.h"
#include "platform/location/location_service.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/network.h"
#include "platform_utils/cache/persistent_cache.h"
#include "sign_in_approval/prompts/prompt_store.h"
#include "simulator/services/assistant_service.h"
#include "simulator/services/feedback_service.h"
#include "simulator/services/location_service.h"
#include "watch_link/testing/refusing_disk.h"

namespace dulm {
namespace {

// Leaves traces of one user in as many places as the tests care about, and collects in marks the
// texts to search for. The constructor ends by finding each mark in some file, as a search that
// comes up empty after the removal would otherwise prove nothing.
struct AbandonedPhone : ApplicationWorld {
    AbandonedPhone() {
        EXPECT_TRUE(launchAndPair());
        BXRUserPreferences::defaultUserPreferences().setValue(int(CalendarChoice::Account), kJEUPrefTessalineCalendarNotifications);
        // Logging of fetches is on only while the traces are made, so that her requests leave
        // their marks in that log, too.
        shared<BVKSessionFetcherLog>().setLoggingEnabled(true);
        const auto account = signIn(ada);
        account->setOptedInToVey(true);
        run(1min);
        const Value agenda = onWatch("organiser")["events"];
        // Her events become marks as well, read from what the watch shows rather than from a fixed
        // list.
        for (const Value& event : *agenda.getIf<Array>()) marks.push_back(event.string());
        EXPECT_GT(marks.size(), 5U) << "she has no events";

        // From here on, requests to these addresses fail and the assistant service ignores what it
        // gets, so that the reminder and the feedback can't simply be delivered and have to wait
        // on the phone.
        network->failOn("https://www.", NSURLErrorNotConnectedToInternet);
        services.get<services::AssistantService>()->misbehave({.kind = services::Fault::Ignore, .times = 1000});
        wearerDoes("voice", "type", Dictionary{{"text", "remind me to row"}});
        account->addRecentPlaceSuggestion(Data("the Engine Café"));
        BXEFeedbackSynchronizer::sharedInstance().sendAutomatedFeedbackReport();
        const auto question = make<VOBPrompt>();
        question->userID = ada.id;
        // 100000 seconds are almost 28 hours, far longer than the tests with this phone run. The
        // prompt can't disappear just by expiring.
        question->expiryDate = Date::now() + 100000;
        VOBPromptStore::promptStore().addPrompts({question}, true);
        logError("%@ was here", ada.id);
        wearerDoes("bugreport", "send");
        run(1min);
        shared<BVKSessionFetcherLog>().setLoggingEnabled(false);
        VRNPersistentCache::sharedCacheWithName(JEUPrivateDataManager::cacheOfFaces)
            ->storeCachedData(Data("her face"), "https://faces/hers");
        run(20s);
        JEUVeyAccountPreferences::ofAccount(account)->setObject("7 Lovelace Lane", kJEUPrefQuembaVeyTrafficLocationsHome);
        // Writes the preferences out now; the search below sees files, not what is still in
        // memory.
        NSUserDefaults::standardUserDefaults().synchronize();
        auto& files = NSFileManager::defaultManager();
        // A damaged file that was put aside belongs to the traces, too: removing the account has
        // to take it along.
        EXPECT_TRUE(files.write(Data("half of her mail"), files.libraryFolder() + "/Mail.damaged-1"));
        for (const std::string& mark : marks) EXPECT_NE(filesWith(mark), "") << mark << " was never there";
    }
    // Gives the paths below the home folder that hold the mark in their content or their name, or
    // an empty text if there are none. Being a text, a failed comparison shows at once which files
    // are left. Folders count with empty content, so one that is named after her is found as well.
    std::string filesWith(const std::string& mark) {
        std::string found;
        for (const auto& entry : std::filesystem::recursive_directory_iterator(home.path)) {
            const auto content = entry.is_regular_file() ? NSFileManager::defaultManager().read(entry.path().string()) : Data();
            if (content && (content->view().find(mark) != std::string::npos || entry.path().string().find(mark) != std::string::npos))
                found += entry.path().string().substr(home.path.size()) + " ";
        }
        return found;
    }
    void removeAccount() {
        const auto& service = serviceInstance<JEUAuthService>()->ssoService;
        // Goes through the sign-in service, not the application's own accounts, so the application
        // has to notice the removal and clean up by itself.
        service->forgetIdentity(service->identityForUserID(ada.id));
    }

    // Must stay above marks: members are initialized in the order of their declaration, and marks
    // reads from it. Both are ready before the constructor's body adds the events.
    const services::User& ada = services::sampleUser();
    std::vector<std::string> marks{ada.id,     ada.email,    ada.fullName(),    "7 Lovelace Lane", "the Engine Café",
                                   "her face", "faces/hers", "half of her mail"};
};

TEST(RemovedAccount, LeavesNothing) {
    enum Trouble { None, Kill, FullDisk };
    for (const Trouble trouble : {None, Kill, FullDisk}) {
        SCOPED_TRACE(trouble);
        std::atomic<bool> isFull = false;
        // Asks isFull anew at each write, so the test can fill and empty the disk while the
        // program runs. It is declared before the world and therefore outlives it.
        RefusingDisk disk([&](auto&) { return isFull ? ENOSPC : 0; });
        AbandonedPhone world;
        world.allowComplaint("isn't saved yet");
        disk.joinProcess();
        application().enterBackground();  // the phone writes down what was on the screen
        // The disk fills up only after all traces are written, and right before the removal, whose
        // own writes then fail.
        isFull = trouble == FullDisk;
        world.removeAccount();
        // No time passes between the removal and the kill, so whatever is left to do has to be
        // found and finished by the next launch.
        if (trouble == Kill) {
            world.phone->kill();
            world.restartPhone();
            world.launch();
        }
        // A full disk lasts two minutes; the cleaning must then succeed within three more without
        // anybody asking for it again.
        world.run(2min);
        isFull = false;
        world.run(3min);
        for (const std::string& mark : world.marks) EXPECT_EQ(world.filesWith(mark), "") << mark;
        // The feedback that was waiting has to be deleted, not sent off at the last moment.
        EXPECT_TRUE(world.services.get<services::FeedbackService>()->reports.empty());
    }
}

/// She has agreed to everything.
struct AgreedPhone : ApplicationWorld {
    AgreedPhone() {
        LocationService::current().setAuthorization(kCLAuthorizationStatusAuthorizedAlways);
        EXPECT_TRUE(launchAndPair());
        const auto account = signIn(ada);
        account->setOptedInToVey(true);
        JEULocationManager::sharedLocationManager().optUserIn();
        run(1min);
        // All three must be yes at first, or the later no would prove nothing.
        EXPECT_EQ(known(), (std::vector{true, true, true}));
        // Tests compare with this count, so revocations from the setup don't matter.
        revokedBefore = revoked();
    }
    // In this order: has a location history, reports locations, has opted in at the assistant
    // service.
    std::vector<bool> known() {
        const auto locations = services.get<services::LocationService>();
        return {locations->hasHistory(ada), locations->isReporting(ada), services.get<services::AssistantService>()->isOptedIn(ada)};
    }
    int64_t revoked() { return accountsService()->report()["revocations"].int64(); }
    // Old faults are cleared first, so the number is the new total and doesn't add to what was
    // left. refuse(3) spoils three requests at each of the two services, and refuse(0) lets both
    // work again.
    void refuse(int times) {
        const auto tell = [times](auto service) {
            service->behave();
            if (times > 0) service->misbehave({.times = times});
        };
        tell(services.get<services::LocationService>());
        tell(services.get<services::AssistantService>());
    }
    void sayNoAndLeave() {
        const auto account = JEUAccount::currentAccount();
        // The decisions come before the account goes, as they need an account to be made on.
        for (const JEUDecision decision : allDecisions) account->decide(decision, false);
        const auto& service = serviceInstance<JEUAuthService>()->ssoService;
        service->forgetIdentity(account->identity());
        // On the phone the account is gone at once, even though the services may not have heard of
        // the refusals yet.
        EXPECT_EQ(serviceInstance<JEUAccountsController>()->count(), 0U);
        EXPECT_TRUE(service->identities().empty());
    }

    const services::User& ada = services::sampleUser();
    int64_t revokedBefore = 0;
};

TEST(RemovedAccount, StillTellsWhatItsUserSaidLast) {
    enum Trouble { BusyServices, NoNetwork, Kill };
    for (const Trouble trouble : {BusyServices, NoNetwork, Kill}) {
        SCOPED_TRACE(trouble);
        AgreedPhone world;
        // Busy services fail three times each and then recover by themselves. In the other two
        // cases nothing gets through, as "http" is also the beginning of every https address.
        if (trouble == BusyServices)
            world.refuse(3);
        else
            world.network->failOn("http", NSURLErrorNotConnectedToInternet);
        world.sayNoAndLeave();
        // Three days without a network must not make the phone give up. The other cases get ten
        // seconds, too short for all to be settled.
        world.run(trouble == NoNetwork ? Duration(72h) : 10s);
        // The sign-in must not be revoked while the services still have to be told; further down
        // it has to be revoked exactly once.
        EXPECT_EQ(world.revoked(), world.revokedBefore);
        if (trouble == Kill) {
            world.phone->kill();
            world.restartPhone();
            world.launch();
        }
        // Lets the simulated services answer again, and the changed reachability flags tell the
        // phone that there is a network.
        world.network->on("http", [&](const ServerRequest& request) { return world.services.answer(request); });
        PhoneNetwork::current().setFlags(kSCNetworkReachabilityFlagsReachable);
        world.run(1h);
        EXPECT_EQ(world.known(), (std::vector{false, false, false}));
        EXPECT_EQ(world.revoked(), world.revokedBefore + 1);
    }
}

// A decision that can't be read is not a no. Were it taken for one, a passing read error would
// withdraw what the user had agreed to, whether she stays or leaves.
TEST(RemovedAccount, TakesNoYesBackThatCouldNotBeReadYet) {
    for (const bool leaves : {false, true}) {
        SCOPED_TRACE(leaves);
        AgreedPhone world;
        world.phone->kill();
        world.restartPhone();
        world.expectComplaint("can't be read now");
        // Only her stored decisions fail to be read. The fault is set between the restart and the
        // launch, so the new program meets it from its very first read.
        NSFileManager::defaultManager().setReadFault(
            [&](const std::string& path) { return path.find("/Decisions/" + world.ada.id) == path.npos ? 0 : EIO; });
        world.launch();
        world.run(5s);
        const auto& service = serviceInstance<JEUAuthService>()->ssoService;
        if (leaves) service->forgetIdentity(service->identityForUserID(world.ada.id));
        // The first round checks with the fault still in place and then lifts it; the second gives
        // the phone an hour with a readable file. The answer has to be the same in both.
        for (const Duration later : {Duration(5s), Duration(1h)}) {
            world.run(later);
            EXPECT_EQ(world.known(), (std::vector{true, true, true}));
            NSFileManager::defaultManager().setReadFault(nullptr);
        }
    }
}

TEST(RemovedAccount, WhoComesBackFindsTheirLastWordsHeeded) {
    for (const bool changesMind : {false, true}) {
        SCOPED_TRACE(changesMind);
        AgreedPhone world;
        // Enough failures that the refusals are still undelivered when she signs in again ten
        // minutes later.
        world.refuse(1000);
        world.sayNoAndLeave();
        world.run(10min);
        const auto account = world.signIn(world.ada);
        // She takes back just one of her refusals. The other two still have to reach the location
        // service, so the result is false, false, true.
        if (changesMind) account->setOptedInToVey(true);
        world.refuse(0);
        world.run(2h);
        EXPECT_EQ(world.known(), (std::vector{false, false, changesMind}));
        EXPECT_EQ(account->isOptedInToVey(), changesMind);
        EXPECT_FALSE(account->hasAgreedTo(JEUDecision::LocationHistory) || account->hasAgreedTo(JEUDecision::LocationReporting));
        // Coming back neither cancels the revocation that was due nor causes a second one.
        EXPECT_EQ(world.revoked(), world.revokedBefore + 1);
    }
}

TEST(RemovedAccount, WhoComesBackIsHeededAlsoWhenTheProgramIsKilledMeanwhile) {
    constexpr int ofTheFirstNo = 2;  // after the account itself
    std::atomic<int> saves = 0;
    std::atomic<AgreedPhone*> dying = nullptr;
    // The disk exists before the world does, so it reaches the world through a pointer. While that
    // is null, saves aren't counted, which keeps those of the setup out.
    RefusingDisk disk([&](const std::string& path) {
        if (AgreedPhone* world = dying; world && path.ends_with("Accounts.plist") && ++saves == ofTheFirstNo) world->phone->kill();
        return 0;
    });
    AgreedPhone world;
    disk.joinProcess();
    world.refuse(1000);
    world.sayNoAndLeave();
    world.run(10s);
    // Counting starts right before the second sign-in, so the second save of Accounts.plist from
    // here is the one that kills the program.
    dying = &world;
    world.signIn(world.ada);
    // Cleared before the restart, or the saves of the new program would go on being counted
    // against a world that has already died once.
    dying = nullptr;
    // Makes sure that the kill has really happened. If signing in came to need fewer saves, the
    // rest would pass without testing anything.
    ASSERT_TRUE(Process::currentIsKilled());
    world.restartPhone();
    world.launch();
    world.refuse(0);
    world.run(1h);
    // She didn't opt in again after coming back, so all her refusals stand, even though the
    // program died while taking them over.
    EXPECT_EQ(world.known(), (std::vector{false, false, false}));
}

TEST(RemovedAccount, LeavesNothingAtWhateverWriteTheProgramIsKilled) {
    constexpr int firstThatKnowsOfIt = 6, step = 9;  // each would take minutes
    bool wasKilled = true;
    // Each round builds a new phone and kills it at a later write: the 6th, the 15th, the 24th and
    // so on. The loop ends with the first round whose removal gets by with fewer writes than that.
    for (int lastWrite = firstThatKnowsOfIt; wasKilled; lastWrite += step) {
        SCOPED_TRACE(lastWrite);
        std::atomic<int> writes = 0;
        std::atomic<AbandonedPhone*> dying = nullptr;
        RefusingDisk disk([&](auto&) {
            // Writes count only while dying is set, so those of the setup and of the restarted
            // program are left out. The comparison is for equality, so one round kills once.
            if (AbandonedPhone* world = dying; world && ++writes == lastWrite) world->phone->kill();
            return 0;
        });
        AbandonedPhone world;
        disk.joinProcess();
        dying = &world;
        world.removeAccount();
        // The kill may come within removeAccount() itself. If it doesn't, the work that goes on
        // afterwards gets a minute to reach the chosen write.
        if (!Process::currentIsKilled()) world.run(1min);
        dying = nullptr;
        // If the removal takes 20 writes, the rounds for 6 and 15 are killed, and the one for 24
        // isn't and ends the test. A round without a kill has nothing to recover from.
        wasKilled = writes >= lastWrite;
        if (!wasKilled) break;
        world.restartPhone();
        world.launch();
        world.run(5min);
        for (const std::string& mark : world.marks) EXPECT_EQ(world.filesWith(mark), "") << mark;
    }
}

TEST(RemovedAccount, TakesItsEventsAlongAlsoWhereItsPasswordWasChangedElsewhere) {
    ApplicationWorld world;
    ASSERT_TRUE(world.launchAndPair());
    BXRUserPreferences::defaultUserPreferences().setValue(int(CalendarChoice::Account), kJEUPrefTessalineCalendarNotifications);
    world.signIn()->addRecentPlaceSuggestion(Data("the Engine Café"));
    application().enterBackground();
    world.run(5min);
    // The events must be on the watch before the sign-in is revoked, or finding none there later
    // would mean nothing.
    EXPECT_NE(world.onWatch("organiser")["events"], Value(Array()));
    auto& files = NSFileManager::defaultManager();
    const std::string damaged = files.libraryFolder() + "/Watch.damaged-1";
    EXPECT_TRUE(files.write(Data("somebody may mend it"), damaged));
    // The phone isn't told. It has to find out by itself, in the background, within the 40 minutes
    // that follow.
    world.accountsService()->revokeEverythingOf(services::sampleUser());
    world.run(40min);
    EXPECT_EQ(world.onWatch("organiser")["events"], Value(Array()));
    application().enterForeground();
    ASSERT_TRUE(world.tap("Settings"));
    EXPECT_TRUE(world.sees("You were signed out. Sign in again."));
    // The same user signs in again and finds the place from before: losing the sign-in takes the
    // events off the watch but doesn't count as removing the account.
    EXPECT_EQ(world.signIn()->recentPlaceSuggestionsData().size(), 1U) << "all else waits for the new password";
    // Unlike a removal, which deletes such files, this leaves the damaged one where it is.
    EXPECT_TRUE(files.exists(damaged));
}

}  // namespace
}  // namespace dulm
