// Pairing and the home screen, and what a paired watch gets, as their user meets them.

#include <gmock/gmock.h>

#include "analytics/gateway/testing/recorded_events.h"
#include "app/screens/home_page.h"
#include "app/screens/settings/settings_screen.h"
#include "app/testing/application_world.h"
#include "foundation/categories/defaults.h"
#include "foundation/config/hosts.h"
#include "foundation/config/user_preferences.h"
#include "phone_sources/notifications_controller.h"
#include "platform/system/address_book.h"
#include "platform/system/user_notifications.h"
#include "platform/ui/accessibility.h"
#include "platform/ui/navigation/navigation_controller.h"
#include "ui/framework/base/window.h"
#include "ui/kit/web/web_view_controller.h"
#include "watch_faces/model/installed_watch_faces.h"
#include "watch_link/bluetooth/pairing_manager.h"
#include "watch_link/data/mirrored_items.h"
#include "watch_link/messages/data_bundle.h"
#include "watch_link/settings/ble_regression.h"
#include "watch_link/settings/oem_customizations.h"
#include "watch_link/settings/settings_manager.h"

namespace dulm {
namespace {

TEST(PairingFlow, LeadsHomeAndIsNeverSeenAgainWhateverTheOrderOfEvents) {
    // Each seed makes a world of its own; adding 1 keeps zero from being used. A failure can be
    // run again with its seed.
    for (int seed = 0; seed < seeds(20); ++seed) {
        ApplicationWorld world(uint64_t(seed) + 1);
        // The card has to be in place before the launch. Its name, Mira, is what the watch's
        // organiser must show in the end.
        ASSERT_TRUE(NSFileManager::defaultManager().makeFolder(ABAddressBook::folder()));
        ASSERT_TRUE(
            NSFileManager::defaultManager().write(Data("BEGIN:VCARD\nFN:Mira\nTEL:1\nEND:VCARD"), ABAddressBook::folder() + "/a.vcf"));
        world.addWatch();
        world.launch();
        world.run(15s);  // the launch's own attempts have found no watch
        ASSERT_TRUE(world.tap("watch 3141"));
        ASSERT_TRUE(world.sees("Connected"));
        EXPECT_EQ(BXRSettingsManager::sharedInstance().pairedDeviceID(), "3141");
        EXPECT_TRUE(world.eventually([&] { return world.onWatch("organiser")["people"] == Array{"Mira"}; }));

        world.phone->kill();
        world.restartPhone();
        world.launch();
        // The pairing has outlived the restart: the phone goes home and connects without anybody
        // choosing a watch.
        EXPECT_FALSE(world.user.find("Choose your watch"));
        EXPECT_TRUE(world.sees("Connected"));
    }
}

/// The consent to the assistant lies over the page that has signed the user in.
TEST(SigningIn, SaysWhoseThePageIsAndLeavesItInPeaceAfterwards) {
    ApplicationWorld world;
    ASSERT_TRUE(world.launchAndPair());
    ASSERT_TRUE(world.tap("Settings"));
    ASSERT_TRUE(world.tap("Sign in"));
    EXPECT_TRUE(world.sees(hosts::accounts));
    // A step is a tap and, for some, a text. The text is tried repeatedly, because its field may
    // appear some time after the tap.
    for (const SignInStep& step : signInSteps(services::sampleUser().email)) {
        ASSERT_TRUE(world.tap(step.tap)) << step.tap;
        ASSERT_TRUE(step.type.empty() || world.eventually([&] { return world.user.type(step.type); })) << step.tap;
    }
    ASSERT_TRUE(world.sees("kJEUAutomationVeyOptInYesImInButton"));
    const size_t asked = world.requestsFor("/programmatic_auth").size();
    // Without this, the comparison below would also hold if nothing had ever been requested.
    EXPECT_GT(asked, 0U);
    world.run(10s);
    // Ten seconds with the consent open bring no further request, so the page beneath isn't loaded
    // again and again.
    EXPECT_EQ(world.requestsFor("/programmatic_auth").size(), asked);
}

TEST(PairingFlow, AWatchThatDoesNotAnswerCanBeTriedAgain) {
    ApplicationWorld world;
    world.addWatch();
    world.launch();
    RecordedEvents events;
    ASSERT_TRUE(world.sees("watch 3141"));
    // Switched off just after it was listed, so that it can still be tapped but won't answer.
    world.air->setReachable("watch", false);
    ASSERT_TRUE(world.tap("watch 3141"));
    EXPECT_TRUE(world.sees("watch 3141 doesn't answer. Is it switched on, and near?"));
    // The hint comes first and the pairing goes on; giving up takes longer, hence the 100 seconds.
    ASSERT_TRUE(world.sees("Couldn't pair", 100s));
    EXPECT_THAT(events.take(), testing::Contains("Pairing | Pairing flow completed | Pairing failed"));
    world.air->setReachable("watch", true);
    ASSERT_TRUE(world.tap("Try again"));
    EXPECT_TRUE(world.sees("Connected"));
    // The second try ends the flow again, this time with the watch's name where the failure stood.
    EXPECT_THAT(events.take(), testing::Contains("Pairing | Pairing flow completed | watch"));
}

TEST(PairingFlow, AnImpatientTapOnAWatchGivesNothingUp) {
    ApplicationWorld world;
    world.addWatch();
    world.launch();
    // The second tap falls on what the first has brought up, and must not call the pairing off.
    ASSERT_TRUE(world.tapTwice("watch 3141"));
    EXPECT_TRUE(world.sees("Connected"));
}

/// Who does so wants none of those that come up there.
TEST(PairingFlow, AnImpatientTapOnAnotherWatchChoosesNone) {
    ApplicationWorld world;
    world.addWatch();
    // The id "22" shows as 3232, the hexadecimal codes of its two characters, since "2" is 32.
    world.addWatch("other", "22");
    world.launch();
    ASSERT_TRUE(world.sees("watch 3141") && world.sees("other 3232"));
    // Keeps the pairing from succeeding, so that its page stays long enough for the button to be
    // tapped twice.
    world.air->setReachable("watch", false);
    ASSERT_TRUE(world.tap("watch 3141") && world.tapTwice("Choose another watch"));
    // The second tap lands where the list has just come up. It must not pick the watch that
    // happens to be there.
    EXPECT_TRUE(world.user.find("Choose your watch"));
}

TEST(PairingFlow, TakesTheSameTapAgainWhileMoreWatchesAreFound) {
    ApplicationWorld world;
    world.addWatch();
    world.launch();
    ASSERT_TRUE(world.sees("watch 3141"));
    // A point rather than the row itself: the later taps go to the same place even if the list has
    // been laid out anew.
    const CGPoint place = User::middleOf(*world.user.find("watch 3141"));
    world.air->setReachable("watch", false);
    world.user.tap(place);
    ASSERT_TRUE(world.sees("Choose another watch"));
    world.air->setReachable("watch", true);
    // Leads back to the list, and has to report that something took the gesture.
    ASSERT_TRUE(UIScreenReader::current().performEscape());
    ASSERT_TRUE(world.sees("watch 3141"));
    // After this second a tap on the list is meant, unlike the impatient one in the test before.
    world.run(1s);
    world.addWatch("other", "22");
    ASSERT_TRUE(world.sees("other 3232"));
    // The other watch has only just been added to the list. That must neither move the first one
    // away from this place nor make the tap go unheeded.
    world.user.tap(place);
    EXPECT_TRUE(world.sees("Pairing…", 1s));
}

// Having a watch already must not keep the pairing page waiting for ever for the new one.
TEST(PairingFlow, AlsoAPhoneThatHasAWatchGivesUpOnOneThatDoesNotAnswer) {
    ApplicationWorld world;
    ASSERT_TRUE(world.launchAndPair());
    world.addWatch("other", "22");
    ASSERT_TRUE(world.tap("More"));
    ASSERT_TRUE(world.tap("Pair a watch again"));
    ASSERT_TRUE(world.sees("other 3232"));
    world.air->setReachable("other", false);
    ASSERT_TRUE(world.tap("other 3232"));
    EXPECT_TRUE(world.sees("Couldn't pair", 100s));
}

TEST(PairingFlow, SaysWhenBluetoothIsOffAndBeginsAnewWhenItIsOn) {
    ApplicationWorld world;
    // The cast isn't checked, so the current radio has to be a MemoryRadio.
    const auto radio = std::static_pointer_cast<MemoryRadio>(BluetoothRadio::current());
    radio->setPoweredOn(false);
    world.addWatch();
    world.launch();
    ASSERT_TRUE(world.sees("Bluetooth is off"));
    radio->setPoweredOn(true);
    ASSERT_TRUE(world.sees("watch 3141"));
    world.air->setReachable("watch", false);
    ASSERT_TRUE(world.tap("watch 3141"));
    // This time Bluetooth goes off in the middle of a pairing. Once it is on, that pairing isn't
    // taken up again: the watch has to be chosen anew.
    radio->setPoweredOn(false);
    ASSERT_TRUE(world.sees("Bluetooth is off"));
    world.air->setReachable("watch", true);
    radio->setPoweredOn(true);
    ASSERT_TRUE(world.tap("watch 3141"));
    EXPECT_TRUE(world.sees("Connected"));
}

// False as long as the phone has no such item, so it can be polled. The stored flag says that
// sharing is off, hence the negation. Once the item is there it must hold a bundle with this
// field, as neither is checked.
bool watchMayShareFitness() {
    const auto items = BXRWearableService::sharedInstance().dataService();
    const auto setting = items->dataItemWithAppKey(*appKeyProtoForHomeApp(), addressOfPhonesItem("/fitness/settings"), false);
    return setting && !valueInBundle(*setting->dataBundle(), "fitness_disabled_during_setup")->valueBoolean();
}

TEST(PairingFlow, APhoneThatHasForgottenItsWatchGetsHomeWhicheverFindsTheOther) {
    for (int seed = 0; seed < seeds(10); ++seed) {
        ApplicationWorld world(uint64_t(seed) + 1);
        ASSERT_TRUE(world.launchAndPair());
        // With the watch out of reach as well, the relaunched phone can't simply reconnect before
        // the user has answered the question about steps and pulse.
        BXRSettingsManager::sharedInstance().setConnectedDeviceUUID(std::nullopt);
        world.air->setReachable("watch", false);
        world.relaunch();
        ASSERT_TRUE(world.tap("Share steps and pulse with Quemba Fit"));
        world.air->setReachable("watch", true);
        world.run(10s);
        // Which side finds the other first depends on the seed. If the phone is paired already
        // there is no list to tap; otherwise the user picks the watch.
        if (!BXRPairingManager::isPairedToTessalineDevice()) { ASSERT_TRUE(world.tap("watch 3141")); }
        EXPECT_TRUE(world.sees("Connected"));
        // The consent was given before there was a watch to tell, and has to reach it afterwards.
        EXPECT_TRUE(world.eventually(watchMayShareFitness));
    }
}

TEST(PairingFlow, LeftWithoutANewWatchTheOldOneComesBack) {
    ApplicationWorld world;
    ASSERT_TRUE(world.launchAndPair());
    // The button and the escape gesture must do the same. Both rounds use one world, so leaving
    // has to work repeatedly.
    for (const bool byEscape : {false, true}) {
        // Out of reach, the home screen offers to pair again by itself, without the way through
        // More.
        world.air->setReachable("watch", false);
        ASSERT_TRUE(world.sees("Not connected"));
        ASSERT_TRUE(world.tap("Pair a watch again"));
        ASSERT_TRUE(byEscape ? UIScreenReader::current().performEscape() : world.tap("Keep my watch"));
        world.air->setReachable("watch", true);
        EXPECT_TRUE(world.sees("Connected"));
    }
}

TEST(HomePage, SaysThatBluetoothIsOff) {
    ApplicationWorld world;
    ASSERT_TRUE(world.launchAndPair());
    world.air->radio("phone")->setPoweredOn(false);
    EXPECT_TRUE(world.sees("Bluetooth is off"));
    // Pairing again wouldn't help while the radio is off, so it isn't offered.
    EXPECT_FALSE(world.user.find("Pair a watch again"));
    world.air->radio("phone")->setPoweredOn(true);
    EXPECT_TRUE(world.sees("Connected"));
}

TEST(PairingFlow, AnotherWatchTakesTheOldOnesPlace) {
    ApplicationWorld world;
    ASSERT_TRUE(world.launchAndPair());
    auto& other = world.addWatch("other", "22");
    ASSERT_TRUE(world.tap("More"));
    ASSERT_TRUE(world.tap("Pair a watch again"));
    ASSERT_TRUE(world.sees("other 3232"));
    // On its side the screen is low, and the way back has to stay within reach.
    world.user.rotate(UIInterfaceOrientationLandscapeLeft);
    EXPECT_TRUE(world.user.canReach("Keep my watch"));
    ASSERT_TRUE(world.tap("other 3232"));
    // Asks the new watch itself, since "Connected" alone could still be about the old one.
    EXPECT_TRUE(world.eventually([&] { return other.watch->isIntroduced(); }));
    EXPECT_TRUE(world.sees("Connected"));
    EXPECT_TRUE(world.user.find("other 3232")) << "by which its user knows it";
    EXPECT_EQ(BXRSettingsManager::sharedInstance().pairedDeviceID(), "3232");
}

/// It knows nothing any more, and counts its changes from the beginning.
TEST(PairingFlow, AWatchThatWasResetAgreesWithThePhoneOncePairedAgain) {
    ApplicationWorld world;
    ASSERT_TRUE(world.launchAndPair());
    world.run(10s);
    // Flips the switches away from their first values. Otherwise a watch fresh from its reset
    // might agree with the phone by chance, without having been told anything.
    for (const auto& one : BXRSettingsManager::sharedSwitches()) world.wearerDoes("settings", "flip", Dictionary{{"name", one.field}});
    // The store is written on the watch's own queue, and sync waits until that is done. Blocking
    // this app on the watch is what makes "Chatter" appear in the list below.
    world.wrist().watch->queue->sync([&] { world.wrist().store->write("mutedapps/test.chat", {}); });
    world.run(10s);
    world.resetWatch();
    ASSERT_TRUE(world.tap("Pair a watch again"));
    ASSERT_TRUE(world.tap("watch 3141"));
    EXPECT_TRUE(world.sees("Connected"));
    // Compares what the watch shows with the phone's preference for each shared switch. Both sides
    // are read on each call, so the same check serves after the second flipping too.
    const auto agree = [&] {
        const Value onWatch = world.onWatch("settings");
        return std::ranges::all_of(BXRSettingsManager::sharedSwitches(), [&](const auto& one) {
            return onWatch[one.field] == BXRUserPreferences::defaultUserPreferences().valueForKey(one.preference).boolean();
        });
    };
    world.run(30s);
    EXPECT_TRUE(agree());
    EXPECT_EQ(world.onWatch("phonesapps")["blocked"], Value(Array{"Chatter"}));
    EXPECT_EQ(BXRInstalledWatchFaces::sharedInstance().allInstalledWatchFaces().size(), 3U);
    // These changes carry low counts, as the watch has begun anew. The phone must take them all
    // the same, and not hold them for older than those from before the reset.
    for (const auto& one : BXRSettingsManager::sharedSwitches()) world.wearerDoes("settings", "flip", Dictionary{{"name", one.field}});
    world.run(10s);
    EXPECT_TRUE(agree());
}

TEST(PairingFlow, TheWatchThatIsConnectedCanBePairedAgain) {
    ApplicationWorld world;
    ASSERT_TRUE(world.launchAndPair());
    // The ASSERTs in here leave just the lambda, so the test goes on after a failure and the
    // checks below may fail too.
    const auto pairAgain = [&](const char* choice) {
        ASSERT_TRUE(world.tap("More"));
        ASSERT_TRUE(world.tap("Pair a watch again"));
        ASSERT_TRUE(world.sees("watch 3141"));
        world.run(5s);
        // Opening the list must not cut the link to the current watch, even after five seconds.
        ASSERT_TRUE(world.wrist().watch->isIntroduced());
        ASSERT_TRUE(world.tap(choice));
    };
    int paired = 0;
    // Set after the first pairing, so the count starts at zero with the list still to be opened.
    world.wrist().pairing->onPaired = [&] { ++paired; };
    pairAgain("Keep my watch");
    EXPECT_TRUE(world.sees("Connected"));
    // Keeping the watch reconnects without a new pairing; choosing the same one, further down,
    // makes exactly one.
    EXPECT_EQ(paired, 0);
    pairAgain("watch 3141");
    EXPECT_TRUE(world.sees("Connected"));
    EXPECT_EQ(paired, 1);
}

TEST(HomePage, OpensTheSettingsWhichReachTheWatch) {
    ApplicationWorld world;
    ASSERT_TRUE(world.launchAndPair());
    EXPECT_EQ(UIScreen::mainScreen().statusBarStyle(), UIStatusBarStyleLightContent);
    ASSERT_TRUE(world.tap("Settings"));
    EXPECT_EQ(UIScreen::mainScreen().statusBarStyle(), UIStatusBarStyleDefault);  // their header is light
    // Tapped one after the other, each on the page that the one before has opened. The first label
    // also checks that nothing is blocked at the start.
    for (const char* name : {"Blocked app notifications, No apps blocked", "Add apps to block list", "Chatter", "Done"})
        ASSERT_TRUE(world.tap(name)) << name;
    EXPECT_TRUE(world.eventually([&] { return world.onWatch("phonesapps")["blocked"] == Array{"Chatter"}; }));
}

TEST(HomePage, LeadsToTheLicencesOfWatchAndPhone) {
    ApplicationWorld world;
    ASSERT_TRUE(world.launchAndPair());
    ASSERT_TRUE(world.tap("Settings"));
    ASSERT_TRUE(world.tap("Open source licenses"));
    // Gives an empty text as long as the top page isn't a web view or has no content yet, so it
    // can be polled while the page loads.
    const auto page = [] {
        const auto settings = JEUAbstractSettingsViewController::displayedRootController()->navigationController();
        const auto screen = std::dynamic_pointer_cast<FUEWebViewController>(settings->topViewController());
        return screen ? screen->webView()->stringByEvaluatingJavaScriptFromString("document.body.textContent").value_or("") : "";
    };
    ASSERT_TRUE(world.eventually([&] { return page().find("This watch is simulated") != std::string::npos; })) << page().substr(0, 200);
    // The watch's licences come first, the phone's after them.
    EXPECT_GT(page().find("libsqlite3"), page().find("This watch is simulated"));
    // Needed besides the comparison: npos is the largest value there is, so a missing "libsqlite3"
    // would pass as coming later.
    EXPECT_NE(page().find("libsqlite3"), std::string::npos);
}

TEST(HomePage, LetsTheWatchFacesSlideInAndOutAgain) {
    ApplicationWorld world;
    ASSERT_TRUE(world.launchAndPair());
    // The second round shows that the page can be opened again after it has gone.
    for (const char* face : {"Digits", "Plain"}) {
        ASSERT_TRUE(world.tap("Watch faces"));
        ASSERT_TRUE(world.tap(face));
        EXPECT_TRUE(world.eventually([&] { return world.onWatch("faces")["active"] == face; }));
        // The home screen is covered, so its button must not take a tap.
        EXPECT_FALSE(world.user.tap("More"));
        // Held weakly, so as not to keep the button alive: it expires when the page has really
        // been let go, not merely moved out of sight.
        const std::weak_ptr button = world.user.find("Get more watch faces");
        ASSERT_FALSE(button.expired());
        ASSERT_TRUE(world.tap("Back"));
        EXPECT_TRUE(world.eventually([&] { return button.expired(); }));
    }
}

TEST(HomePage, ImportsTheColorsThatTheWatchBrings) {
    ApplicationWorld world;
    ASSERT_TRUE(world.launchAndPair());
    // Nothing is tapped here; the colors have to arrive from the watch and be stored by
    // themselves.
    EXPECT_TRUE(world.eventually([] { return bxr_headerBackgroundColor(NSUserDefaults::standardUserDefaults()).has_value(); }));
}

TEST(HomePage, OnASystemThatBreaksTheLinkOffersHelpAndTellsTheWatch) {
    ApplicationWorld world;
    // Set before the launch, so that the phone meets this version from its very start.
    UIDevice::current().systemVersion = "10.0.1";
    ASSERT_TRUE(world.launchAndPair());
    ASSERT_TRUE(world.tap("Upgrade iOS to use Brisken Dulm"));
    EXPECT_TRUE(world.eventually([&] { return world.user.find("Reconnect your watch") != nullptr; }));
    EXPECT_TRUE(world.tap("Done"));
    world.relaunch();
    // Still one item after the relaunch: the watch is told again without a second item piling up.
    EXPECT_EQ(BXRWearableService::sharedInstance().dataService()->itemsOf({"/bridger/"}).size(), 1U);
}

TEST(Notifications, ALinkFromTheWatchIsOpenedOnceHoweverTheUserComesToIt) {
    // The name goes into the trace of a failure, the function takes the user back to the phone.
    const std::pair<const char*, std::function<void(ApplicationWorld&)>> ways[] = {
        {"by the banner", [](auto& world) { EXPECT_TRUE(world.tap("banner")); }},
        {"by the application", [](auto& world) { EXPECT_TRUE(world.tap("cover")); }},
    };
    for (const auto& [name, come] : ways) {
        SCOPED_TRACE(name);
        ApplicationWorld world;
        ASSERT_TRUE(world.launchAndPair());
        // In the background the link can't be opened at once, so it has to wait behind a banner.
        application().enterBackground();
        world.wearerDoes("organiser", "open");
        ASSERT_TRUE(world.sees("banner"));
        EXPECT_TRUE(application().openedURLs.empty());
        come(world);
        world.run(1s);
        EXPECT_FALSE(world.user.find("banner"));
        // Another trip to the background and back must not open the link a second time.
        application().enterBackground();
        application().enterForeground();
        EXPECT_EQ(application().openedURLs.size(), 1U);
    }
}

/// Whose phone it is next has their own watch, and decides what that shares.
TEST(Notifications, WhatAWatchNeededGoesWithItsUserAndWithTheWatch) {
    // The two rounds part in what has to go. A new user loses both notifications and the
    // permission; a new watch for the same user takes one notification away and leaves the
    // permission.
    for (const bool isAnotherUser : {true, false}) {
        ApplicationWorld world;
        ASSERT_TRUE(world.launchAndPair());
        world.signIn();
        setBxr_hasQuembaFitPermission(NSUserDefaults::standardUserDefaults(), true);
        auto& notifications = BXEQuembaNotificationsController::sharedController();
        notifications.presentWifiManualEntry("Lovelace Lane", 2);
        notifications.presentText("Hello");
        // Makes sure that both are really there, so the counts below tell of what was removed.
        ASSERT_EQ(UserNotifications::current().presented.get().size(), 2U);
        if (isAnotherUser) {
            world.signIn(services::secondUser());
        } else {
            world.addWatch("other", "22");
            ASSERT_TRUE(world.tap("More") && world.tap("Pair a watch again") && world.tap("other 3232") && world.sees("Connected"));
        }
        EXPECT_EQ(UserNotifications::current().presented.get().size(), isAnotherUser ? 0U : 1U);
        EXPECT_EQ(bxr_hasQuembaFitPermission(NSUserDefaults::standardUserDefaults()), !isAnotherUser);
    }
}

}  // namespace
}  // namespace dulm
