/*
 * Drives the settings screens on a simulated phone and checks both what the user then reads there
 * and what is stored. A test builds a world, opens the list or a few entries of its own, and acts
 * either as the user, by tapping texts, or from outside, through preferences, accounts, the server
 * or the watch. The world's `tap` and `flip` let a second pass by themselves; after a change from
 * outside it is usually the test that runs the time. Where the disk fills up, its flag and the
 * RefusingDisk are made before the world and so outlive it.
 */
#include <gmock/gmock.h>

#include "analytics/gateway/testing/recorded_events.h"
#include "app/screens/settings/entry.h"
#include "app/screens/settings/muted_apps.h"
#include "app/screens/settings/testing/settings_world.h"
#include "assistant/client/configuration_changes.h"
#include "phone_sources/app_preferences.h"
#include "platform/location/location_service.h"
#include "platform/system/permissions.h"
#include "platform/text/region.h"
#include "watch_link/testing/refusing_disk.h"

namespace dulm {
namespace {

using testing::ElementsAre;

// `more` is a copy of the caller's keys, into which the name and the type are written; a "Name" or
// "Type" already in it is overwritten.
Value entry(const char* name, const char* type, Dictionary more = {}) {
    more["Name"] = name;
    more["Type"] = type;
    return more;
}

// Found on the screen by its exact words. The switch that blocks other mail apps gives a different
// promise on a full disk, so its test spells out that sentence itself.
constexpr const char* refusal = "There is no room on the phone. This is lost if it can't be saved before the app ends.";

// An app for which no preference is stored counts as not muted, so false doesn't tell whether the
// phone knows the app.
bool isMuted(const char* app) {
    const auto found = BXRAppPreferencesUtil::appPreferenceByBundleId(app);
    return found && found->isMuted();
}

// Several conditions in a list must hold together. With Yes set and No unset, {Yes, No} fails
// ShowOnlyIf because of No, and {No, Yes} fails ShowOnlyIfNot because of Yes. A setting nobody has
// set counts as off, and an unknown predicate or dynamic name hides the entry.
TEST(SettingsEntries, ShowWhenAllTheirConditionsHold) {
    SimulatedWorld world;
    // The string "YES", not a boolean: the conditions have to take it for true as well.
    BXRUserPreferences::defaultUserPreferences().setValue("YES", "kJEUPrefYes");
    const struct {
        Dictionary conditions;
        bool shows;
    } cases[] = {
        {{}, true},
        {{{"ShowOnlyIf", "kJEUPrefYes"}}, true},
        {{{"ShowOnlyIf", Array{"kJEUPrefYes", "kJEUPrefNo"}}}, false},
        {{{"ShowOnlyIf", "nobody's"}}, false},
        {{{"ShowOnlyIfNot", "kJEUPrefNo"}}, true},
        {{{"ShowOnlyIfNot", Array{"kJEUPrefNo", "kJEUPrefYes"}}}, false},
        {{{"ShowOnlyIfPredicate", "JEUPreferencesPredicateNetLogSupported"}}, false},
        {{{"ShowOnlyIfPredicate", "NobodysPredicate"}}, false},
        {{{"DynamicName", "NobodysName"}}, false},
    };
    // A hidden entry yields no string at all, so whether there is a value is what gets compared.
    for (const auto& one : cases) {
        Dictionary entry = one.conditions;
        entry["Name"] = "Row";
        EXPECT_EQ(localizedInfoString(entry).has_value(), one.shows) << Value(entry).description();
    }
}

// Of five entries two have rows at first: Hidden waits for kJEUPrefFirst, Nowhere names an unknown
// screen and Nothing has no choices to offer. When Hidden appears, Third moves from row 1 to row 2
// while its text field is in use. Because hidden entries take tags too, the field's tag still
// leads to kJEUPrefThird and the words don't end up in another setting.
TEST(Settings, HiddenEntriesTakeTagsButNoRows) {
    SettingsWorld world;
    const auto settings = world.showEntries({entry("First", "Boolean", {{"Id", "kJEUPrefFirst"}}),
                                             entry("Hidden", "Boolean", {{"Id", "kJEUPrefHidden"}, {"ShowOnlyIf", "kJEUPrefFirst"}}),
                                             entry("Nowhere", "DrillDown", {{"ViewController", "NobodysScreen"}}),
                                             entry("Nothing", "DrillDown", {{"ViewController", "JEUSettingsMultistringViewController"}}),
                                             entry("Third", "String", {{"Id", "kJEUPrefThird"}})});
    EXPECT_EQ(settings->tableView()->numberOfRowsInSection(0), 2);
    ASSERT_TRUE(world.tap("Third"));
    ASSERT_TRUE(world.user.type("words"));
    SettingsWorld::preferences().setValue(true, "kJEUPrefFirst");  // the list changes under the user's hands
    world.run(1s);
    EXPECT_EQ(settings->tableView()->numberOfRowsInSection(0), 3);
    EXPECT_EQ(SettingsWorld::preferences().valueForKey("kJEUPrefThird").string(), "words");
    EXPECT_EQ((*settings->preferenceForPath(NSIndexPath::forRow(2, 0))).at("Name").string(), "Third");
}

// Flip and Told share one Id, so flipping the first must change the words of the second at once.
// Wakes has a setting of its own but is enabled by Flip's.
TEST(Settings, ASwitchChangesItsSettingAndTheRowsThatTellOfIt) {
    SettingsWorld world;
    world.showEntries({entry("Flip", "Boolean", {{"Id", "kJEUPrefFlip"}}),
                       entry("Wakes", "Boolean", {{"Id", "kJEUPrefWakes"}, {"EnabledOnlyIf", "kJEUPrefFlip"}}),
                       entry("Told", "DrillDownBoolean", {{"Id", "kJEUPrefFlip"}, {"Children", Array{Dictionary()}}}),
                       entry("Pick", "DrillDown", {{"Id", "kJEUPrefPick"}, {"Choices", Array{"One", "Two"}}})});
    EXPECT_TRUE(world.user.find("Told, Off"));
    EXPECT_TRUE(switchOf("Wakes")->accessibilityTraits() & UIAccessibilityTraitNotEnabled);
    ASSERT_TRUE(world.flip("Flip"));
    EXPECT_TRUE(SettingsWorld::preferences().valueForKey("kJEUPrefFlip").boolean());
    EXPECT_TRUE(world.user.find("Told, On"));
    EXPECT_FALSE(switchOf("Wakes")->accessibilityTraits() & UIAccessibilityTraitNotEnabled);

    ASSERT_TRUE(world.tap("Pick"));
    ASSERT_TRUE(world.tap("Two"));
    ASSERT_TRUE(world.tap("Back"));
    ASSERT_TRUE(world.tap("Pick, Two"));
    // The setting holds the position of the choice: 0 is One. The open list of choices has to move
    // its mark there from Two without being opened again.
    SettingsWorld::preferences().setValue(0, "kJEUPrefPick");
    world.run(1s);
    EXPECT_TRUE(world.isChecked("One")) << "chosen elsewhere";
}

// Asking a second time while the settings show must leave the displayed list in place and only log
// an error.
TEST(Settings, AreShownOnceAndSavedWhenTheyClose) {
    SettingsWorld world;
    world.showAll();
    const auto shown = JEUAbstractSettingsViewController::displayedRootController();
    world.showAll();
    EXPECT_EQ(JEUAbstractSettingsViewController::displayedRootController(), shown);
    EXPECT_THAT(world.log->lines(), testing::Contains("E Attempting to show multiple settings controllers!"));

    SettingsWorld::preferences().setValue(false, kJEUPrefQuembaVeyWeather);
    ASSERT_TRUE(world.tap("Done"));
    EXPECT_EQ(JEUAbstractSettingsViewController::displayedRootController(), nullptr);
    EXPECT_EQ(world.home->presentedViewController(), nullptr);
    // The weather setting belongs to the assistant, whose changes may wait before they are sent.
    // Within twenty seconds of closing none may be left waiting.
    world.run(20s);
    EXPECT_FALSE(AssistantWorld::preferences()->hasPendingChanges());
}

TEST(Settings, TheirPagesCountAsBrowsed) {
    SettingsWorld world;
    RecordedEvents events;
    world.showAll();
    // Back is part of the check, since the next title is found on the list. ElementsAre compares
    // the whole record in order, so a page counted twice would fail too.
    for (const char* page : {"Help", "Terms of service", "Privacy", "Open source licenses"})
        EXPECT_TRUE(world.tap(page) && world.tap("Back")) << page;
    EXPECT_THAT(events.take(), ElementsAre("Links | Browsed Help Discussion", "Links | Browsed EULA", "Links | Browsed Privacy Policy",
                                           "Links | Browsed Legal Notices"));
}

// Nothing is shown beforehand: the one call opens the root list over the home screen, goes through
// the entry with the first id and stops at the second, which lies behind it.
TEST(Settings, OpenAtAnEntry) {
    SettingsWorld world;
    JEUSettingsViewController::rootInstance()->showSettingsWithDrillDownPath({kJEUPrefQuembaVeyEnabled, kJEUPrefQuembaVeyNewAlbums},
                                                                             world.home);
    world.run(1s);
    EXPECT_TRUE(world.user.find("Albums"));
}

// Choices on the page for adding apps are collected and take effect with Done, whereas Unblock
// works row by row on the page before it. News is blocked by the watch from the start, Chat by the
// user.
TEST(MutedApps, AreBlockedTogetherAndUnblockedOneByOne) {
    SettingsWorld world;
    for (const char* app : {"Chat", "Game", "News"})
        SettingsWorld::watchWrites(format("friendlyappnames/test.%@", app), Data(std::string(app)));
    SettingsWorld::watchWrites("mutedapps/test.News");
    world.showAll();
    ASSERT_TRUE(world.tap("Blocked app notifications, 1 app blocked"));
    EXPECT_TRUE(world.user.find("News"));
    ASSERT_TRUE(world.tap("Add apps to block list"));
    ASSERT_TRUE(world.tap("Chat"));
    SettingsWorld::watchWrites("friendlyappnames/test.Late", Data("Late"));  // all rows are made anew
    world.run(1s);
    // The choice of Chat was made before the rows were made anew and must survive that. Late is
    // tapped twice, chosen and then dropped, so Done must block Chat alone.
    ASSERT_TRUE(world.tap("Late"));
    ASSERT_TRUE(world.tap("Late"));
    ASSERT_TRUE(world.tap("Done"));
    EXPECT_TRUE(isMuted("test.Chat"));
    EXPECT_FALSE(isMuted("test.Late") || isMuted("test.Game"));

    ASSERT_TRUE(world.tap("Edit"));
    // The point is measured once, so the second tap lands where the next row may just be arriving.
    // It must not count: of News and Chat exactly one is still muted afterwards, whichever row
    // stood first.
    const CGPoint first = User::middleOf(*world.user.find("Unblock"));
    for (int tap = 0; tap < 2; ++tap) world.user.tap(first);  // while the next row moves under the finger
    EXPECT_NE(isMuted("test.News"), isMuted("test.Chat"));
    world.run(1s);
    ASSERT_TRUE(world.tap("Unblock"));
    EXPECT_FALSE(isMuted("test.News")) << "the watch had blocked it";
    SettingsWorld::watchWrites("mutedapps/test.Game");
    world.run(1s);
    EXPECT_TRUE(world.user.find("Game"));
    ASSERT_TRUE(world.tap("Back"));
    // Chat and News are free again by now and the watch has blocked Game, which makes one. News,
    // blocked once more while the list shows, makes it two.
    EXPECT_TRUE(world.user.find("Blocked app notifications, 1 app blocked"));
    SettingsWorld::watchWrites("mutedapps/test.News");
    world.run(1s);
    EXPECT_TRUE(world.user.find("Blocked app notifications, 2 apps blocked"));
}

TEST(MutedApps, AreEditedOnlyWhileThereAreAnyAndTheirPageShows) {
    SettingsWorld world;
    world.showAll();
    ASSERT_TRUE(world.tap("Blocked app notifications, No apps blocked"));
    EXPECT_FALSE(world.user.find("Edit"));
    SettingsWorld::watchWrites("mutedapps/test.News");
    world.run(1s);
    // The new name arrives 50 ms into a press of 100 ms, so the page changes between touch and
    // release. The press must still reach Edit.
    mainQueue()->after(50ms, [] { SettingsWorld::watchWrites("friendlyappnames/test.Chess", Data("Chess")); });
    world.user.press(User::middleOf(*world.user.find("Edit")), 100ms);
    world.run(1s);
    EXPECT_TRUE(world.user.find("Unblock")) << "whatever comes from the watch meanwhile";
    // Leaves the page while it is being edited. Opened again, it must start without the Unblock
    // buttons.
    ASSERT_TRUE(UIScreenReader::current().performEscape());
    world.run(1s);
    ASSERT_TRUE(world.tap("Blocked app notifications, 1 app blocked"));
    EXPECT_FALSE(world.user.find("Unblock"));
    // This frees the last app, so there is nothing left to edit; the page must still offer to add
    // apps and let the user go back.
    ASSERT_TRUE(world.tap("Edit") && world.tap("Unblock"));
    EXPECT_TRUE(world.user.find("Add apps to block list"));
    EXPECT_TRUE(world.tap("Back"));
}

// News is blocked twice over, by the phone with a reason of its own and by the watch's item.
// Deleting the item lifts just the watch's part and must leave the reason as it was; the user's
// Unblock ends both.
TEST(MutedApps, StayBlockedUntilTheLastWatchHasLetThemGo) {
    SettingsWorld world;
    ASSERT_TRUE(BXRAppPreferencesUtil::setMuted(true, "test.News", BXRAppPreferences::BecauseOfRichMailCards));
    SettingsWorld::watchWrites("mutedapps/test.News");
    const auto blocked = make<BXEMutedAppsSettingsViewController>(Dictionary());
    world.show(blocked);
    SettingsWorld::watchWrites("mutedapps/test.News", {}, true);
    world.run(1s);
    // No friendly name was written for this app, so its row is found by the bundle id.
    EXPECT_TRUE(world.user.find("test.News")) << "the phone still blocks it";
    EXPECT_EQ(BXRAppPreferencesUtil::appPreferenceByBundleId("test.News")->muteReason(), BXRAppPreferences::BecauseOfRichMailCards);
    ASSERT_TRUE(world.tap("Edit"));
    ASSERT_TRUE(world.tap("Unblock"));
    EXPECT_FALSE(isMuted("test.News"));
    EXPECT_FALSE(world.user.find("test.News"));
}

TEST(MutedApps, FollowOnceTheDiskHasRoom) {
    std::atomic<bool> isFull = false;
    RefusingDisk disk([&](auto&) { return isFull ? ENOSPC : 0; });
    SettingsWorld world;
    SettingsWorld::watchWrites("friendlyappnames/test.Chat", Data("Chat"));
    SettingsWorld::watchWrites("mutedapps/test.News");
    world.showAll();
    ASSERT_TRUE(world.tap("Blocked app notifications, 1 app blocked") && world.tap("Edit"));
    // The disk is full just for the tap and the second after it, in which the notice must show.
    // Room has to come back before the minute runs, as that is when the refused write can succeed;
    // the checks after each call look at the result.
    const auto isRefused = [&](const char* choice) {
        isFull = true;
        const bool isTold = world.tap(choice) && world.user.find(refusal);
        isFull = false;
        world.run(1min);
        return isTold;
    };
    EXPECT_TRUE(isRefused("Unblock"));
    EXPECT_FALSE(isMuted("test.News") || world.user.find("Unblock"));
    ASSERT_TRUE(world.tap("Add apps to block list") && world.tap("Chat"));
    EXPECT_TRUE(isRefused("Done"));
    EXPECT_TRUE(isMuted("test.Chat") && world.user.find("Chat"));
}

TEST(CalendarCards, OnlyTheChoicesChoose) {
    SettingsWorld world;
    const auto chosen = [] { return SettingsWorld::preferences().valueForKey(kJEUPrefTessalineCalendarNotifications).int64(); };
    // 7 matches none of the choices. Once the page is open the setting must read 0, while the two
    // choices tapped below store 2 and 1.
    SettingsWorld::preferences().setValue(7, kJEUPrefTessalineCalendarNotifications);
    world.showAll();
    ASSERT_TRUE(world.tap("Calendar cards"));
    EXPECT_EQ(chosen(), 0);
    ASSERT_TRUE(world.tap("No calendar event cards"));
    EXPECT_EQ(chosen(), 2);
    world.user.tap(CGPoint{180, 330});  // the explanation
    world.run(1s);
    EXPECT_EQ(chosen(), 2);
    ASSERT_TRUE(world.tap("Back"));
    EXPECT_TRUE(world.user.find("Calendar cards, No calendar event cards"));

    // Signed out, the page explains itself and a tap must leave the 2 alone, which is why the
    // result of that tap is ignored. After the sign-in the same page takes the same tap and stores
    // 1, without being opened again.
    SettingsWorld::manager().removeCurrentAccountFromSource(JEUAccountSource::Tests);
    ASSERT_TRUE(world.tap("Calendar cards"));
    EXPECT_TRUE(world.user.find("Sign in to use this."));
    world.tap("Quemba calendar event cards");
    EXPECT_EQ(chosen(), 2);
    world.signIn();
    ASSERT_TRUE(world.tap("Quemba calendar event cards"));
    EXPECT_EQ(chosen(), 1);

    Permissions::current().setStatus(Permissions::Calendar, Permissions::Denied);
    ASSERT_TRUE(world.tap("Back") && world.tap("Calendar cards"));
    EXPECT_TRUE(world.user.find("Allow this in the phone's settings."));
}

TEST(SettingsList, WhoHasLeftByChoiceWasNotSignedOut) {
    SettingsWorld world;
    world.showAll();
    // The account is refused in both rounds and just the source of the removal differs, so the
    // source alone decides whether the user is told.
    for (const auto source : {JEUAccountSource::IdentityRemoved, JEUAccountSource::Settings}) {
        world.signIn()->setRefused(true);
        SettingsWorld::manager().removeCurrentAccountFromSource(source);
        world.run(1s);
        EXPECT_EQ(world.user.find("You were signed out. Sign in again.") != nullptr, source == JEUAccountSource::IdentityRemoved);
    }
    // Ada is refused before her identity goes, the second user is not. The notice has to go by
    // whoever was there last, not by Ada's refusal.
    const auto ada = world.signIn();
    for (const bool yes : {true, false}) ada->decide(JEUDecision::LocationHistory, yes);  // which its service never hears
    ada->setRefused(true);
    world.authService().forgetIdentity(ada->identity(), {});
    world.authService().forgetIdentity(world.signIn(services::secondUser())->identity(), {});
    world.run(1s);
    EXPECT_FALSE(world.user.find("You were signed out. Sign in again.")) << "the last user has removed the account";
}

TEST(SettingsList, SaysOnceThatTheDiskIsFull) {
    std::atomic<bool> isFull = false;
    RefusingDisk disk([&](auto&) { return isFull ? ENOSPC : 0; });
    SettingsWorld world;
    disk.joinProcess();
    world.expectComplaint("isn't saved yet");
    world.showEntries({Dictionary{{"Name", "Flip"}, {"Type", "Boolean"}, {"Id", kJEUPrefTessalineTiltToWake}}});
    // The notice is looked for after the flip's own second. Ten more seconds let it disappear, so
    // the next call can't mistake it for a new one.
    const auto isTold = [&] {
        EXPECT_TRUE(world.flip("Flip"));
        const bool is = world.user.find(refusal) != nullptr;
        world.run(10s);
        return is;
    };
    EXPECT_FALSE(isTold());
    // In each round the first refused flip is told, the second is not, and one that is saved makes
    // the next refusal worth telling again. The second round proves that last step.
    for (int round = 0; round < 2; ++round) {
        isFull = true;
        EXPECT_TRUE(isTold());
        EXPECT_FALSE(isTold());
        isFull = false;
        EXPECT_FALSE(isTold());
    }
}

TEST(RichMailCards, BlockTheOtherMailApplications) {
    std::atomic<bool> isFull = false;
    RefusingDisk disk([&](auto&) { return isFull ? ENOSPC : 0; });
    SettingsWorld world;
    world.showAll();
    ASSERT_TRUE(world.tap("Email cards"));
    EXPECT_FALSE(world.user.find("Block other email app cards"));
    ASSERT_TRUE(world.flip("Rich Zirpo cards"));
    ASSERT_TRUE(world.flip("Block other email app cards"));
    for (const char* app : {"com.apple.mobilemail", "com.quemba.Zirpo", "com.quemba.tovrina"}) EXPECT_TRUE(isMuted(app));
    // Unblocking is what gets refused here. The message differs from `refusal` because the work
    // itself is put off until it can be saved.
    isFull = true;
    ASSERT_TRUE(world.flip("Block other email app cards"));
    EXPECT_TRUE(world.user.find("There is no room on the phone. This will be done once it can be saved."));
    isFull = false;
    SettingsWorld::manager().removeCurrentAccountFromSource(JEUAccountSource::Tests);
    world.run();
    EXPECT_FALSE(SettingsWorld::preferences().valueForKey(kJEUPrefTessalineZirpoNotifications).boolean());
    EXPECT_FALSE(world.user.find("Block other email app cards"));
    // `flip` succeeds because the switch is there to be tapped; the setting behind it must stay
    // false without an account.
    ASSERT_TRUE(world.flip("Rich Zirpo cards"));
    EXPECT_FALSE(SettingsWorld::preferences().valueForKey(kJEUPrefTessalineZirpoNotifications).boolean()) << "nobody is signed in";
}

TEST(RichMailCards, SigningInForThemAsksForNothingElse) {
    SettingsWorld world;
    // An account that had agreed to Vey would have nothing to be asked, and the test would prove
    // nothing. So Ada opts out before she is signed out, and the sign-in must lead straight back
    // to the email cards.
    JEUAccount::currentAccount()->setOptedInToVey(false);
    SettingsWorld::manager().removeCurrentAccountFromSource(JEUAccountSource::Tests);
    world.run();
    world.showAll();
    ASSERT_TRUE(world.tap("Email cards"));
    ASSERT_TRUE(world.tap("Rich Zirpo cards"));
    ASSERT_TRUE(world.tap("Ada Sample, ada.sample@zirpo.test"));
    EXPECT_TRUE(world.user.find("Block other email app cards"));
}

// The setting is kept per account, in both directions: Ada's On doesn't pass to the second user
// and is there again when she returns, and so is her Off.
TEST(RichMailCards, AreOnOnlyForWhoHasSwitchedThemOn) {
    SettingsWorld world;
    world.showAll();
    ASSERT_TRUE(world.tap("Email cards"));
    ASSERT_TRUE(world.flip("Rich Zirpo cards"));
    world.signIn(services::secondUser());
    EXPECT_FALSE(world.user.find("Block other email app cards"));
    world.signIn();
    EXPECT_TRUE(world.user.find("Block other email app cards"));
    ASSERT_TRUE(world.flip("Rich Zirpo cards"));
    world.signIn(services::secondUser());
    world.signIn();
    EXPECT_FALSE(world.user.find("Block other email app cards"));
}

TEST(AssistantSettings, BelongToTheAccount) {
    SettingsWorld world;
    auto& preferences = SettingsWorld::preferences();
    EXPECT_TRUE(preferences.valueForKey(kJEUPrefQuembaVeyEnabled).boolean());
    preferences.setValue(true, kJEUPrefQuembaVeySports);
    EXPECT_TRUE(preferences.valueForKey(kJEUPrefQuembaVeySports).boolean());
    preferences.setValue(false, kJEUPrefQuembaVeyEnabled);
    EXPECT_FALSE(JEUAccount::currentAccount()->isOptedInToVey());
    SettingsWorld::manager().removeCurrentAccountFromSource(JEUAccountSource::Tests);
    world.run();
    // Without an account the main switch still answers with a plain false, while a setting below
    // it has no value at all.
    EXPECT_EQ(preferences.valueForKey(kJEUPrefQuembaVeyEnabled), Value(false));
    EXPECT_TRUE(preferences.valueForKey(kJEUPrefQuembaVeySports).isNull());
}

// In the first round the settings arrive soon after the launch, so the page has 400 ms to show
// them. In the second the server fails for two hours, and they must come within 5 s of opening the
// page.
TEST(AssistantSettings, HaveComeWhenTheyAreOpenedOrComeThen) {
    for (const bool serverWasAway : {false, true}) {
        SettingsWorld world;
        if (serverWasAway) world.assistantService()->misbehave({.times = 1000});
        world.relaunch();
        world.run(serverWasAway ? 2h : 1s);
        world.assistantService()->behave();
        world.showAll();
        // The user's own `tap`, since the world's would add a second and hide how long the page
        // takes.
        ASSERT_TRUE(world.user.tap("Vey cards, On"));
        world.run(serverWasAway ? 5s : 400ms);
        EXPECT_TRUE(world.user.find("Weather")) << serverWasAway;
    }
}

TEST(AssistantSettings, ShowWhatWasChangedOnAnotherDevice) {
    SettingsWorld world;
    world.showAll();
    world.assistantService()->change(services::sampleUser(), *configurationChangeForKey(kJEUPrefQuembaVeyWeather, false));
    ASSERT_TRUE(world.tap("Vey cards, On"));
    world.run(1s);
    EXPECT_FALSE(switchOf("Weather")->isOn());
    ASSERT_TRUE(world.tap("Back"));
    // The phone hasn't heard of this yet, so the row tapped next still says On. Opening the page
    // is what brings the news.
    world.assistantService()->optIn(services::sampleUser(), false);
    ASSERT_TRUE(world.tap("Vey cards, On"));
    world.run(1s);
    EXPECT_FALSE(switchOf("Vey cards")->isOn());
}

TEST(AssistantSettings, CanBeAgreedToAndTakenBackWithoutAConnection) {
    SettingsWorld world;
    JEUAccount::currentAccount()->setOptedInToVey(false);
    // Time for the opt-out to go through while the service still answers; from the next line on
    // its requests fail.
    world.run(5s);
    world.assistantService()->misbehave({.times = 1000});
    world.relaunch();
    world.showAll();
    ASSERT_TRUE(world.tap("Vey cards, Off") && world.tap("YES I’M IN"));
    EXPECT_TRUE(world.user.find("Location, On"));
    currentRegion() = Region{.locale = "en_KP"};  // a country without the assistant
    ASSERT_TRUE(world.tap("Vey cards, On"));
    EXPECT_FALSE(world.user.find("Weather") || world.user.find("Every day")) << "only the server knows";
    EXPECT_TRUE(world.user.find("Quemba Vey requires an active internet connection"));
    ASSERT_TRUE(world.flip("Vey cards"));
    EXPECT_FALSE(JEUAccount::currentAccount()->isOptedInToVey());
    ASSERT_TRUE(world.tap("Back"));
    EXPECT_TRUE(world.user.find("Vey cards, Off") && world.user.find("Location, Off"));
}

TEST(AssistantSettings, SayThatTheyLoadUntilThatHasFailed) {
    SettingsWorld world;
    // Requests go unanswered instead of failing, so the page stays at Loading until the phone
    // gives up, which must happen within five minutes.
    world.assistantService()->misbehave({.kind = services::Fault::Ignore, .times = 1000});
    world.relaunch();
    world.showAll();
    ASSERT_TRUE(world.tap("Vey cards, On"));
    EXPECT_TRUE(world.user.find("Loading…"));
    world.run(5min);
    EXPECT_TRUE(world.user.find("Quemba Vey requires an active internet connection"));
}

TEST(AssistantSettings, AskThePhonesNextUserToo) {
    SettingsWorld world;
    world.showAll();
    ASSERT_TRUE(world.tap("Vey cards, On"));
    // The page stays open while the account changes under it. The second user hasn't agreed, so
    // flipping the switch may only ask; the opt-in comes with the answer.
    const auto next = world.signIn(services::secondUser());
    ASSERT_TRUE(world.flip("Vey cards"));
    EXPECT_FALSE(next->isOptedInToVey());
    ASSERT_TRUE(world.tap("YES I’M IN"));
    EXPECT_TRUE(next->isOptedInToVey());
    SettingsWorld::manager().removeCurrentAccountFromSource(JEUAccountSource::Tests);
    world.run(1s);
    EXPECT_TRUE(world.user.find("Sign in to use this.")) << "its switch is pale";
}

TEST(AssistantSettings, LeavingTheMakersMapsIsAskedFirst) {
    SettingsWorld world;
    auto& preferences = SettingsWorld::preferences();
    // Keeping comes first because it leaves the setting on, which the second round needs in order
    // to ask again.
    for (const bool leaves : {false, true}) {
        preferences.setValue(false, kJEUPrefQuembaMapsEnabled);
        world.run(1s);
        EXPECT_TRUE(preferences.valueForKey(kJEUPrefQuembaMapsEnabled).boolean()) << "until the user has answered";
        ASSERT_TRUE(world.tap(leaves ? "Use other maps" : "Keep Quemba Maps"));
        EXPECT_EQ(preferences.valueForKey(kJEUPrefQuembaMapsEnabled).boolean(), !leaves);
    }
}

TEST(AssistantSettings, SayWhatThePhoneForbidsOnlyWhileItDoes) {
    SettingsWorld world;
    LocationService::current().setAuthorization(kCLAuthorizationStatusDenied);
    world.run(1s);
    world.showAll();
    ASSERT_TRUE(world.tap("Vey cards, On"));
    EXPECT_TRUE(world.user.find("To use Vey, you need to turn on Location Services…"));
    // Permission is given while the app is in the background, as happens in the phone's own
    // settings. The open page must drop its hint on return.
    UIApplication::sharedApplication().enterBackground();
    LocationService::current().setAuthorization(kCLAuthorizationStatusAuthorizedAlways);
    UIApplication::sharedApplication().enterForeground();
    world.run(1s);
    EXPECT_FALSE(world.user.find("To use Vey, you need to turn on Location Services…"));
}

}  // namespace
}  // namespace dulm
