/*
 * Runs the whole application against a simulated watch, servers and disk, and checks what a launch
 * makes of what it finds, and what survives a kill, a full disk, a change of account or a reset. A
 * test first stores what the launch is to read, then launches, lets simulated time pass, and
 * compares what the user sees with what the settings hold and the watch reports. Where the phone
 * is stopped with kill or end, restartPhone must come before the next launch. Loops build a new
 * world where a case must not inherit the state of the last.
 */
#include <gmock/gmock.h>

#include <filesystem>

#include "analytics/gateway/testing/recorded_events.h"
#include "app/application_delegate.h"
#include "app/screens/home_page.h"
#include "app/screens/settings/rich_email_cards.h"
#include "app/static_host.h"
#include "app/testing/application_world.h"
#include "foundation/config/file_paths.h"
#include "foundation/config/hosts.h"
#include "foundation/config/preference_keys.h"
#include "foundation/config/user_preferences.h"
#include "location_reporting/rules/host_requirements.h"
#include "phone_sources/app_preferences.h"
#include "phone_sources/calendar_controller.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/address_book.h"
#include "platform/system/bundle.h"
#include "platform/system/process_info.h"
#include "platform/url/connection.h"
#include "simulator/services/static_files.h"
#include "ui/kit/dialogs/alert_view.h"
#include "ui/kit/dialogs/messages/hud_manager.h"
#include "watch_faces/model/installed_watch_faces.h"
#include "watch_link/settings/settings_manager.h"
#include "watch_link/testing/refusing_disk.h"
#include "watch_link/transport/util.h"

namespace dulm {
namespace {

using testing::Contains;
using testing::HasSubstr;

NSUserDefaults& defaults() { return NSUserDefaults::standardUserDefaults(); }
// A launch makes a new delegate, so this looks it up on each call; a reference kept over a restart
// would mean the old one.
BXEApplicationDelegate& delegate() { return *BXEApplicationDelegate::applicationDelegate(); }

TEST(Launch, RefusesDataItemsOfAnOldSchema) {
    // The rule is not just "below 3": 0 passes as 3 does, while 2, 1 and -1 are refused. The
    // number is stored before the launch, as that is when it is looked at.
    for (const auto& [schema, isRefused] : {std::pair(0, false), {3, false}, {2, true}, {1, true}, {-1, true}}) {
        SCOPED_TRACE(schema);
        ApplicationWorld world;
        defaults().setObject(schema, "TessalineDataItemsSchemaVersion");
        world.launch();
        EXPECT_TRUE(world.sees(isRefused ? "Fatal Error" : "Choose your watch"));
        EXPECT_EQ(BXRWearableService::sharedInstance().initialized(), !isRefused);
        if (!isRefused) continue;
        application().enterBackground();  // which closes all dialogs
        world.run(1s);
        application().enterForeground();
        // The dialog must be back when the user returns, so that leaving is no way around it.
        EXPECT_TRUE(world.tap("Quit"));
        world.run();
        EXPECT_TRUE(Process::currentIsKilled());
    }
}

/// A file that is there and can't be read.
struct Unreadable {
    // A folder takes the file's place, so the path exists but can't be read as a file. The
    // parameter hides the member and has been moved from, hence this->path.
    explicit Unreadable(std::string path) : path(std::move(path)) {
        std::filesystem::rename(this->path, away());
        std::filesystem::create_directory(this->path);
    }
    // Called by hand and not from a destructor, since a test copies the object into a lambda, and
    // the end of one copy would bring the file back too early. The folder has to go first, as a
    // file can't be renamed over it.
    void end() const {
        std::filesystem::remove(path);
        std::filesystem::rename(away(), path);
    }
    std::string away() const { return path + ".away"; }
    const std::string path;
};

TEST(Launch, WaitsForSettingsThatCannotBeReadYet) {
    ApplicationWorld world;
    ASSERT_TRUE(world.launchAndPair());
    world.signIn();
    world.phone->end();
    const Unreadable settings(world.home.path + "/Library/Preferences/Standard.plist");
    // The launch waits in waitForSettings while the file is away, so the test can't bring it back
    // after that call. The watch's queue does it, 30 seconds from now.
    world.wrist().watch->queue->after(30s, [settings] { settings.end(); });
    world.expectComplaint("can't be read now");
    world.restartPhone();
    world.launch();
    EXPECT_TRUE(world.sees("Connected"));
    EXPECT_TRUE(JEUAccount::isSignedIn());
    EXPECT_FALSE(BXRUserPreferences::defaultUserPreferences().isFirstLaunch());
}

TEST(Launch, HasNoLinkUntilItKnowsWhichPhoneItIs) {
    ApplicationWorld world;
    ASSERT_TRUE(world.launchAndPair());
    world.signIn();
    world.phone->end();
    const Unreadable id(world.home.path + "/Library/QuembaMobile/Tessaline/nodeid");
    world.restartPhone();
    world.launch();
    world.run(10min);
    EXPECT_FALSE(world.sees("Connected", 1s));
    EXPECT_TRUE(world.tap("Settings"));
    // Changed while there is no link, so it has to reach the watch after the file is back, as the
    // events at the end show.
    BXRUserPreferences::defaultUserPreferences().setValue(int(CalendarChoice::Account), kJEUPrefTessalineCalendarNotifications);
    world.run(1min);
    id.end();
    world.run(2min);
    EXPECT_EQ(BXRWearableService::sharedInstance().connectionState(), BXRConnectionStateConnected);
    EXPECT_NE(world.onWatch("organiser")["events"], Value(Array()));
}

TEST(Launch, HasDeclaredWhatTheLocationLibraryWants) {
    ApplicationWorld world;
    world.launch();
    // Depends on what declareProgram states at launch: the schemes, the applications that may be
    // asked for, the text on location and the background modes.
    auto& requirements = ULRHostRequirements::requirements();
    EXPECT_TRUE(requirements.identifyingURLSchemeMeetsRequirements("dulmappulr"));
    EXPECT_TRUE(requirements.appCanQueryRequiredURLSchemes());
    EXPECT_TRUE(requirements.appMeetsLocalizedResourceRequirements());
    EXPECT_TRUE(requirements.appMeetsBackgroundLocationRequirements());
}

TEST(Launch, InTheBackgroundServesTheWatchAndShowsNothingUntilTheUserComes) {
    ApplicationWorld world;
    ASSERT_TRUE(world.launchAndPair());
    world.phone->kill();
    world.restartPhone();
    world.launch(true);
    EXPECT_TRUE(world.eventually([] { return BXRWearableService::sharedInstance().connectionState() == BXRConnectionStateConnected; }));
    // The watch is linked, but there is no page to tap. The tap on the cover stands for the user's
    // coming, and then the pages are there.
    EXPECT_FALSE(world.user.tap("More"));
    ASSERT_TRUE(world.tap("cover"));
    EXPECT_TRUE(world.tap("More"));
}

TEST(Launch, AsksForAnUpdateOnlyWhenTheHostPlainlySaysSo) {
    const auto entry = [](const std::string& fields) { return "{\"com.quemba.dulm\": {" + fields + "}}"; };
    // The running version is 1.6.10, which is itself still good enough. Versions are compared
    // number by number: 1.10 is newer since 10 exceeds 6, though as text it would sort first. A
    // version that isn't text, a missing address, or a file that isn't such an object asks for
    // nothing.
    const std::pair<std::string, bool> cases[] = {
        {entry(R"("version": "1.10", "url": "https://apps.test/dulm")"), true},
        {entry(R"("version": "1.6.10", "url": "https://apps.test/dulm")"), false},
        {entry(R"("version": "1.6.9", "url": "https://apps.test/dulm")"), false},
        {entry(R"("version": 9, "url": "https://apps.test/dulm")"), false},
        {entry(R"("version": "9")"), false},
        {"[1]", false},
        {"<html>", false},
    };
    for (const auto& [file, isRequired] : cases) {
        SCOPED_TRACE(file);
        ApplicationWorld world;
        world.services.get<services::StaticFiles>()->put("/dulm_ios/oldest_supported_version.json", file);
        world.launch();
        ASSERT_EQ(world.sees("Attention", 2s), isRequired);
        if (!isRequired) continue;
        EXPECT_TRUE(world.tap("OK"));
        world.run(1s);
        EXPECT_THAT(application().openedURLs, testing::ElementsAre("https://apps.test/dulm"));
    }
}

TEST(Launch, AsksForAnUpdateAlsoWhenItWasOfflineAndEachDayThatItRuns) {
    ApplicationWorld world;
    const std::string url = hosts::https(hosts::staticFiles, "/dulm_ios/oldest_supported_version.json");
    // Offline at the launch and for two hours more, so the requests counted later are ones that
    // the application makes unasked.
    world.network->failOn(url, NSURLErrorNotConnectedToInternet);
    world.launch();
    world.run(2h);
    const std::string file = R"({"com.quemba.dulm": {"version": "9", "url": "https://apps.test/dulm"}})";
    world.network->on(url, always({.body = file}));
    world.network->forget();
    world.run(31min);
    world.run(72h);
    // One request comes within the 31 minutes, and three more at 24, 48 and 72 hours after it,
    // which makes 4.
    EXPECT_THAT(world.requestsFor(url), testing::SizeIs(4));
    EXPECT_TRUE(world.tap("OK"));
    // The last request was at most 31 minutes before this point, so the next is due between 23.5
    // and 24 hours from now: not within 23, but within 25.
    world.run(23h);
    EXPECT_FALSE(world.user.find("Attention")) << "one dialog for all those days";
    world.run(2h);
    EXPECT_TRUE(world.user.find("Attention"));
}

TEST(Launch, CarriesSettingsOverFromOlderVersions) {
    // What changes hangs on the version seen last. From 3.0.0, 3.5, 4.0.0 and 4.0.9 the filter
    // goes down by one, from 4.10 it stays; the hiding is lifted for 3.5 and 4.0.0. The launches
    // start again at 1, except where the version seen last is the running one: there 7 becomes 8.
    const struct {
        const char* previous;
        int filterBefore, filterAfter;
        bool hidesToutAfter;
        int launches;
    } cases[] = {{"3.0.0", 2, 1, true, 1}, {"3.5", 1, 0, false, 1}, {"4.0.0", 2, 1, false, 1},
                 {"4.0.9", 2, 1, true, 1}, {"4.10", 2, 2, true, 1}, {"1.6.10", 2, 2, true, 8}};
    for (const auto& one : cases) {
        SCOPED_TRACE(one.previous);
        ApplicationWorld world;
        defaults().setObject(one.previous, kJEUPrefLastSeenVersion);
        defaults().setObject(one.filterBefore, kJEUPrefResultFilter);
        defaults().setObject(true, kJEUPrefVeyShouldHideOptInToutKey);
        defaults().setObject(7, "kJEUNumberOfLaunchesOfCurrentVersion");
        world.launch();
        EXPECT_EQ(defaults().integerForKey(kJEUPrefResultFilter), one.filterAfter);
        EXPECT_EQ(defaults().boolForKey(kJEUPrefVeyShouldHideOptInToutKey), one.hidesToutAfter);
        EXPECT_EQ(defaults().integerForKey("kJEUNumberOfLaunchesOfCurrentVersion"), one.launches);
        EXPECT_FALSE(defaults().boolForKey("kJEUNeedToReportAppInstallByPing"));
    }
}

TEST(Launch, TakesOnlyAssetsThatAreWhatTheirNameSays) {
    ApplicationWorld world;
    // An asset's name is the digest of its bytes. Both names serve "sound", so the second, made
    // from "other", doesn't fit what comes, and the bytes must be turned down.
    const std::string sound = BXRUtil::computeDigest(Data("sound")), forged = BXRUtil::computeDigest(Data("other"));
    for (const std::string& name : {sound, forged}) world.services.get<services::StaticFiles>()->put("/dulm_ios/assets/" + name, "sound");
    for (const auto& [digest, expected] : {std::pair(sound, "sound"), {forged, "none"}, {"missing", "none"}, {"../../secret", "none"}}) {
        std::string got;
        downloadAsset(digest).onSuccess([&](const std::optional<Data>& bytes) { got = bytes ? bytes->string() : "none"; });
        world.run();
        EXPECT_EQ(got, expected) << digest;
    }
    // A name that would climb out of the folder is refused before a request is made.
    EXPECT_TRUE(world.requestsFor("secret").empty());
}

TEST(Lifecycle, AnUrgentMemoryWarningSurvivesTheKillThatFollowsAndIsToldOnce) {
    // Two warnings within about 6 seconds count as urgent: 5.9 do, 6.1 don't.
    for (const auto& [apart, isUrgent] : {std::pair(5900ms, true), {6100ms, false}}) {
        ApplicationWorld world;
        world.launch();
        application().receiveMemoryWarning();
        world.run(apart);
        application().receiveMemoryWarning();
        // No time passes between the second warning and the kill, so the mark has to be stored
        // while the warning is handled. The next launch reports it, and the one after that no
        // longer does.
        world.phone->kill();
        world.restartPhone();
        world.launch();
        EXPECT_EQ(delegate().lastExitHadUrgentMemoryWarning(), isUrgent);
        world.relaunch();
        EXPECT_FALSE(delegate().lastExitHadUrgentMemoryWarning());
    }
}

TEST(Lifecycle, EndsInOrderThoughItsDiskWasFullFromTheBeginning) {
    ApplicationWorld world;
    world.expectComplaint("isn't saved yet");
    NSFileManager::defaultManager().setWriteFault([](const std::string&) { return ENOSPC; });
    world.launch();
    world.run(20s);
    // There is nothing to compare: the test passes if the orderly end neither hangs nor crashes
    // with its files still unsaved. The phone is destroyed here, before the rest of the world, so
    // its destructors are tried as well.
    world.phone->end();
    world.phone.reset();
}

TEST(Lifecycle, AContactCanBeTakenOffTheWatchAlsoAfterItsItemsWereDamaged) {
    ApplicationWorld world;
    auto& files = NSFileManager::defaultManager();
    const std::string folder = ABAddressBook::folder(), card = pathAppending(folder, "a.vcf");
    ASSERT_TRUE(files.makeFolder(folder) && files.write(Data("BEGIN:VCARD\nFN:Mira\nTEL:1\nEND:VCARD\n"), card));
    ASSERT_TRUE(world.launchAndPair());
    const auto hasPeople = [&](bool some) {
        return world.eventually([&] { return (world.onWatch("organiser")["people"] != Value(Array())) == some; });
    };
    ASSERT_TRUE(hasPeople(true));
    world.run(1min);
    // The damage strikes when the contact is already on the watch, so the phone can't rely on its
    // stored items to know what it has sent. The card's removal must reach the watch all the same.
    damageDataItems();
    world.expectComplaint("tessalinedataitems.db” is damaged");
    BXRUserPreferences::defaultUserPreferences().setValue(false, kJEUPrefTessalineTiltToWake);  // which shows it
    world.run(1min);
    ASSERT_TRUE(files.remove(card));
    EXPECT_TRUE(hasPeople(false));
}

TEST(Lifecycle, LeavingClosesDialogsAndComingBackTellsHowLongItWas) {
    ApplicationWorld world;
    ASSERT_TRUE(world.launchAndPair());
    RecordedEvents events;
    FUEAlertView::infoDialog()->show();
    application().enterBackground();
    FUEHUDManager::showMessage(FUEHUDMessage::messageWithText("It went wrong."));
    world.run(10s);
    std::optional<UIBackgroundFetchResult> fetched;
    // Ten seconds in the background before the fetch and five after it give the 15000 and 5000
    // milliseconds looked for below; the second after the return is in neither.
    delegate().applicationPerformFetchWithCompletionHandler(application(), [&](auto result) { fetched = result; });
    EXPECT_EQ(fetched, UIBackgroundFetchResultNewData);
    world.run(5s);
    application().enterForeground();
    world.run(1s);

    EXPECT_FALSE(world.user.find("OK"));
    EXPECT_TRUE(world.user.find("It went wrong.")) << "nobody was there to read it";
    EXPECT_TRUE(delegate().window()->isKeyWindow());
    const auto logged = events.take();
    EXPECT_THAT(logged, Contains(HasSubstr("App Returned to Foreground | Backgrounded after Foreground = 15000")));
    EXPECT_THAT(logged, Contains(testing::ContainsRegex("Entered Foreground After Background Fetch Delegate.*= 5000")));
}

TEST(Lifecycle, ScreensOfAnotherAccountAreNotRestored) {
    ApplicationWorld world;
    world.launch();
    const auto saved = [] {
        NSKeyedArchiver archiver;
        delegate().applicationShouldSaveApplicationState(archiver);
        return *archiver.finishEncoding();
    };
    const auto restores = [](const Data& state) {
        NSKeyedUnarchiver unarchiver(state);
        return delegate().applicationShouldRestoreApplicationState(unarchiver);
    };
    const Data ofGuest = saved();
    world.signIn();
    const Data ofUser = saved();
    // A guest's pages may come back for a user, but a user's must not come back once the account
    // is gone.
    EXPECT_TRUE(restores(ofGuest));
    EXPECT_TRUE(restores(ofUser));
    serviceInstance<JEUCurrentAccountManager>()->removeCurrentAccountFromSource(JEUAccountSource::Tests);
    EXPECT_FALSE(restores(ofUser));
}

TEST(Lifecycle, AnAccountTakesItsPagesAlongAlsoWhenTheProgramDiesOverIt) {
    for (const bool dies : {false, true}) {
        ApplicationWorld world;
        // Counts what reaches the server, also over a restart. The answers may be kept for 100000
        // seconds, so a second load doesn't raise the count unless the stored page is gone.
        int asked = 0;
        const std::string url = "https://pages.test/";
        const auto launch = [&] {
            world.launch();
            world.network->on(url, [&](auto&) {
                return ServerAnswer{.fields = {{"Cache-Control", "max-age=100000"}}, .body = std::to_string(++asked)};
            });
        };
        const auto timesAskedAfterLoading = [&] {
            NSURLConnection::sendAsynchronousRequest(make<NSMutableURLRequest>(NSURL::fromString(url)), mainQueue(),
                                                     [](auto&, auto&, auto&) {});
            world.run();
            return asked;
        };
        launch();
        const auto ada = world.signIn();
        EXPECT_EQ(timesAskedAfterLoading(), 1);
        EXPECT_EQ(timesAskedAfterLoading(), 1) << "it is kept";
        serviceInstance<JEUAccountsController>()->removeDataForAccount(ada, JEUAccountSource::Settings);
        // Killed right after the removal was asked for, so whatever it hadn't done yet is left to
        // the next launch. Either way the page must be fetched anew, which makes 2.
        if (dies) {
            world.phone->kill();
            world.restartPhone();
            launch();
        }
        world.run();
        EXPECT_EQ(timesAskedAfterLoading(), 2) << dies;
    }
}

/// Whatever was written when it died, the watch blocks the phone's mail applications just when the switch says so.
TEST(Lifecycle, TheSwitchForOtherMailTellsTheTruthAlsoWhenTheProgramDiesOverIt) {
    const char* const mailApps[] = {"com.apple.mobilemail", "com.quemba.Zirpo", "com.quemba.tovrina"};
    std::atomic<int> writesToLive = INT_MAX;
    // Lets that many writes through and refuses the rest. INT_MAX stands for a disk with room.
    RefusingDisk disk([&](auto&) { return --writesToLive < 0 ? ENOSPC : 0; });
    ApplicationWorld world;
    world.expectComplaint("isn't saved yet");
    disk.joinProcess();
    ASSERT_TRUE(world.launchAndPair());
    world.signIn(services::sampleUser())->decide(JEUDecision::MailCards, true);
    ASSERT_TRUE(BXRAppPreferencesUtil::setMuted(true, "test.chat", BXRAppPreferences::NoReason));
    const auto flip = [](bool on) { make<BXERichEmailCardsViewController>()->setBlockOtherEmailCardsEnabled(on); };
    for (const bool on : {true, false}) {
        int writes = 0;
        bool died = false;
        // Tries a death after 0 writes, then 1, 2 and so on. If a flip takes 3 writes, the rounds
        // with 0, 1 and 2 end below zero; with 3 the count ends at 0, nothing was refused, and the
        // loop stops.
        do {
            SCOPED_TRACE(format("%@ after %d writes", on ? "on" : "off", writes));
            flip(!on);
            writesToLive = writes++;
            flip(on);
            world.phone->kill();
            // Looked at after the kill, when the flip can write no more, and set back so that the
            // next launch has room.
            died = writesToLive.exchange(INT_MAX) < 0;
            world.restartPhone();
            disk.joinProcess();
            world.launch();
            const bool isOn = make<BXERichEmailCardsViewController>()->blockOtherEmailCardsEnabled();
            for (const char* id : mailApps) {
                const auto app = BXRAppPreferencesUtil::appPreferenceByBundleId(id);
                EXPECT_EQ(app && app->isMuted(), isOn) << id;
                EXPECT_EQ(make<BXRAppPreferences>(id)->muteReason(),
                          isOn ? BXRAppPreferences::BecauseOfRichMailCards : BXRAppPreferences::NoReason)
                    << id;
            }
            EXPECT_TRUE(BXRAppPreferencesUtil::appPreferenceByBundleId("test.chat")->isMuted()) << "by hand";
        } while (died);
    }
}

/// Others would get no mail at all.
TEST(Lifecycle, OtherMailIsBlockedForWhoHasRichCardsInstead) {
    ApplicationWorld world;
    ASSERT_TRUE(world.launchAndPair());
    // Lists the blocked applications in one text: "! " marks those blocked with a reason, a plain
    // space those blocked by hand. The expected order is that of bytes, so the capital Z comes
    // before the small t.
    const auto blocked = [&] {
        world.run(1s);
        std::string ids;
        for (const auto& [id, app] : BXRAppPreferencesUtil::appRecordsByBundleId())
            if (app->isMuted()) ids += id + (app->muteReason() ? "! " : " ");
        return ids;
    };
    const std::string byHand = "com.quemba.Zirpo ", forCards = "com.apple.mobilemail! com.quemba.Zirpo com.quemba.tovrina! ";
    ASSERT_TRUE(BXRAppPreferencesUtil::setMuted(true, "com.quemba.Zirpo", BXRAppPreferences::NoReason));
    ASSERT_TRUE(BXRAppPreferencesUtil::setMuted(true, "com.apple.mobilemail", BXRAppPreferences::BecauseOfRichMailCards));
    // The switch is on, but this user hasn't decided for the cards. So after signing in the marked
    // block is gone, and the one made by hand stays.
    NSUserDefaults::standardUserDefaults().setObject(true, kJEUPrefTessalineBlockOtherEmailCards);  // by an earlier version
    world.signIn(services::sampleUser());
    EXPECT_EQ(blocked(), byHand);
    for (const JEUDecision decision : {JEUDecision::MailCards, JEUDecision::OtherMailBlocked})
        JEUAccount::currentAccount()->decide(decision, true);
    EXPECT_EQ(blocked(), forCards);
    // Unblocked by hand, they stay so over a relaunch. Turning the decision off and on again is a
    // new word from the user and blocks them once more.
    for (const char* id : {"com.apple.mobilemail", "com.quemba.tovrina"})
        ASSERT_TRUE(BXRAppPreferencesUtil::setMutedForAppBundleId(id, false));
    world.relaunch();
    EXPECT_EQ(blocked(), byHand) << "the user's last word";
    for (const bool on : {false, true}) JEUAccount::currentAccount()->decide(JEUDecision::OtherMailBlocked, on);
    EXPECT_EQ(blocked(), forCards);
    // The decisions belong to the account: they don't hold for the second user and are back with
    // the first. Without the cards the other decision has no effect.
    world.signIn(services::secondUser());
    EXPECT_EQ(blocked(), byHand);
    world.signIn(services::sampleUser());
    EXPECT_EQ(blocked(), forCards);
    JEUAccount::currentAccount()->decide(JEUDecision::MailCards, false);
    EXPECT_EQ(blocked(), byHand);
}

TEST(Lifecycle, StartedOnAFullDiskItKnowsTheWatchAndLeavesItsSwitchesAlone) {
    enum Room { HasRoom, TakesItemsOnly, IsFull };
    std::atomic<Room> state = HasRoom;
    // HasRoom must stay the first in the enumeration, as its 0 makes the second test false and so
    // refuses nothing. TakesItemsOnly refuses whatever isn't "data items".
    RefusingDisk disk([&](const std::string& file) { return state == IsFull || (state && file != "data items") ? ENOSPC : 0; });
    ApplicationWorld world;
    world.expectComplaint("isn't saved yet");
    disk.joinProcess();
    ASSERT_TRUE(world.launchAndPair());
    ASSERT_TRUE(BXRAppPreferencesUtil::setMuted(true, "test.chat", BXRAppPreferences::NoReason));
    world.run(1min);
    const size_t faces = BXRInstalledWatchFaces::sharedInstance().allInstalledWatchFaces().size();
    Value switches = world.onWatch("settings");
    ASSERT_GT(faces, 0U);

    // The wearer's flips can be saved as data items, but not in the settings, so after the kill
    // the two may disagree. The phone must not send its outdated settings to the watch.
    state = TakesItemsOnly;
    for (const auto& one : BXRSettingsManager::sharedSwitches()) world.wearerDoes("settings", "flip", Dictionary{{"name", one.field}});
    world.run(2s);
    EXPECT_NE(world.onWatch("settings"), switches);
    switches = world.onWatch("settings");
    world.phone->kill();
    world.restartPhone();
    disk.joinProcess();
    world.launch();
    // First without room, when nothing may get lost, then with room, when the settings have to
    // catch up with the watch, as the last loop checks.
    for (const auto now : {IsFull, HasRoom}) {
        state = now;
        world.run(5min);
        EXPECT_EQ(BXRInstalledWatchFaces::sharedInstance().allInstalledWatchFaces().size(), faces) << now;
        EXPECT_TRUE(BXRAppPreferencesUtil::appPreferenceByBundleId("test.chat")->isMuted()) << now;
        EXPECT_EQ(world.onWatch("settings"), switches) << now;
    }
    for (const auto& one : BXRSettingsManager::sharedSwitches())
        EXPECT_EQ(BXRUserPreferences::defaultUserPreferences().valueForKey(one.preference), switches[one.field]) << one.preference;
}

TEST(Lifecycle, AWatchThatWasSwitchedOffIsAsItsWearerLeftIt) {
    for (const bool inOrder : {true, false}) {
        SCOPED_TRACE(inOrder);
        ApplicationWorld world;
        ASSERT_TRUE(world.launchAndPair() && world.tap("Watch faces") && world.tap("Digits"));
        world.run(10s);
        auto& preferences = BXRUserPreferences::defaultUserPreferences();
        std::map<std::string, bool> chosen;
        // Reverses a switch on the phone and remembers the choice, to which both phone and watch
        // are held later.
        const auto turn = [&](const BXRSharedSwitch& one) {
            chosen[one.field] = !preferences.valueForKey(one.preference).boolean();
            preferences.setValue(chosen[one.field], one.preference);
        };
        for (const auto& one : BXRSettingsManager::sharedSwitches()) turn(one);
        // In the first round the watch just goes off and on; in the second the switches are
        // reversed on the phone while it is off, and that later choice must win.
        for (const bool whileItIsOff : {false, true}) {
            world.run(10s);
            world.switchWatchOff(inOrder);
            if (whileItIsOff)
                for (const auto& one : BXRSettingsManager::sharedSwitches()) turn(one);
            world.run(10min);
            world.switchWatchOn();
            world.run(1min);
            EXPECT_EQ(world.onWatch("faces")["active"], "Digits");
            for (const auto& one : BXRSettingsManager::sharedSwitches()) {
                EXPECT_EQ(world.onWatch("settings")[one.field], Value(chosen[one.field])) << one.field;
                EXPECT_EQ(preferences.valueForKey(one.preference), Value(chosen[one.field])) << one.field;
            }
        }
    }
}

/// Else it would say that it was reset, and its factory setting would count.
TEST(Lifecycle, AWatchThatStopsBeforeItHasChangedAnythingIsNotReset) {
    ApplicationWorld world;
    ASSERT_TRUE(world.launchAndPair());
    auto& preferences = BXRUserPreferences::defaultUserPreferences();
    for (const auto& one : BXRSettingsManager::sharedSwitches()) {
        world.run(10s);
        const bool chosen = !preferences.valueForKey(one.preference).boolean();
        preferences.setValue(chosen, one.preference);
        world.run(10s);
        // The ten seconds before let the choice reach the watch, which is then stopped out of
        // order, once for each switch.
        world.switchWatchOff(false);
        world.switchWatchOn();
        world.run(1min);
        EXPECT_EQ(preferences.valueForKey(one.preference), Value(chosen)) << one.field;
        EXPECT_EQ(world.onWatch("settings")[one.field], Value(chosen)) << one.field;
    }
}

TEST(Lifecycle, AWatchThatGetsAnotherPhoneHasItsSwitches) {
    ApplicationWorld world;
    ASSERT_TRUE(world.launchAndPair());
    world.run(1min);
    // Empties what the phone keeps for the link, so that after the relaunch the watch meets it as
    // another phone. Choices made on this one must reach the watch none the less.
    BXRWearableService::sharedInstance().clearStorage();
    world.relaunch();
    world.run(1min);
    for (const auto& one : BXRSettingsManager::sharedSwitches()) {
        const bool chosen = !BXRUserPreferences::defaultUserPreferences().valueForKey(one.preference).boolean();
        BXRUserPreferences::defaultUserPreferences().setValue(chosen, one.preference);
        world.run(10s);
        EXPECT_EQ(world.onWatch("settings")[one.field], Value(chosen)) << one.field;
    }
}

/// Fails when a row is missing in the table of phone or watch or in "Preferences.plist", or says the reverse there.
TEST(Lifecycle, PhoneAndWatchAgreeAboutEachSwitchThatTheyShare) {
    ApplicationWorld world;
    ASSERT_TRUE(world.launchAndPair());
    for (const auto& one : BXRSettingsManager::sharedSwitches()) {
        auto& preferences = BXRUserPreferences::defaultUserPreferences();
        EXPECT_TRUE(preferences.applicationDefaults().contains(one.preference)) << "the settings lack " << one.preference;
        const bool before = preferences.valueForKey(one.preference).boolean();
        EXPECT_EQ(world.onWatch("settings")[one.field], Value(before)) << one.preference;
        preferences.setValue(!before, one.preference);
        world.run(1s);
        EXPECT_EQ(world.onWatch("settings")[one.field], Value(!before)) << one.preference;
        // The flip brings the switch back to where it began, so the way from watch to phone is
        // tried too.
        world.wearerDoes("settings", "flip", Dictionary{{"name", one.field}});
        world.run(1s);
        EXPECT_EQ(preferences.valueForKey(one.preference), Value(before)) << one.preference;
    }
}

TEST(Lifecycle, OpensEveryAddressButItsOwn) {
    ApplicationWorld world;
    world.launch();
    // This is a scheme that declareProgram claims for the application. Neither it nor an empty
    // address is handed on, as the single opened address shows.
    EXPECT_EQ(delegate().openURL(NSURL::fromString("dulmapp://settings")), false);
    EXPECT_EQ(delegate().openURL(NSURL()), false);
    EXPECT_EQ(delegate().openURL(NSURL::fromString("https://a.test/")), true);
    EXPECT_THAT(application().openedURLs, testing::ElementsAre("https://a.test/"));
}

TEST(FactoryReset, LeavesNoAccountNoSettingAndNoDialog) {
    ApplicationWorld world;
    ASSERT_TRUE(world.launchAndPair());
    world.signIn();
    // An arbitrary key, which shows that the reset wipes more than a list of known settings.
    defaults().setObject(1, "anything");
    FUEAlertView::infoDialog()->show();
    std::string order;
    delegate().resetToFactoryDefaults([&] { order += "reset "; }, [&] { order += "done"; });
    world.run(10s);

    EXPECT_EQ(order, "reset done");
    EXPECT_FALSE(JEUAccount::isSignedIn());
    EXPECT_TRUE(serviceInstance<JEUAuthService>()->identities().empty());
    EXPECT_TRUE(defaults().objectForKey("anything").isNull());
    // True in spite of the wipe, so the reset must leave this one set when it is through.
    EXPECT_TRUE(defaults().boolForKey("kJEUDidShowPirnadeSpeakerTipKey"));
    EXPECT_TRUE(std::dynamic_pointer_cast<BXEHomePageController>(delegate().window()->rootViewController()));
    EXPECT_FALSE(world.user.find("OK"));
    EXPECT_TRUE(world.sees("Choose your watch"));
}

}  // namespace
}  // namespace dulm
