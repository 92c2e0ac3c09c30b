/*
 * Checks accounts on a simulated phone with simulated services, where run lets simulated time pass
 * and a relaunch or kill shows what really reached the disk. The first group covers the account
 * itself: its saved fields, damaged or unreadable files, names, the assistant and location. The
 * second covers the current account: switching, prompting, refused tokens, decisions that outlast
 * a user, and upgrades. Many tests put a fault into the disk or a service, act, take the fault
 * away and look again after a relaunch. Tests that read the neighbours' or events' record first
 * empty it with take, so that what follows comes from the step under test.
 */
#include <gmock/gmock.h>

#include <cerrno>
#include <filesystem>

#include "accounts/testing/recorded_neighbours.h"
#include "analytics/gateway/testing/recorded_events.h"
#include "foundation/config/preference_keys.h"
#include "platform/storage/keychain.h"
#include "platform/storage/property_list.h"
#include "platform/text/region.h"
#include "simulator/services/people_service.h"
#include "sso/keychain.h"

namespace dulm {
namespace {

using services::sampleUser;
using services::secondUser;
using services::User;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

struct Accounts : testing::Test, WorldWithNeighbours {
    void relaunchWithFile(const Data& data) {
        // Replaces the accounts file while the application runs; the relaunch then makes it read
        // the new content.
        ASSERT_TRUE(NSFileManager::defaultManager().write(data, controller().storagePath()));
        relaunch();
    }
    void send() {
        // Needs somebody signed in, since the authoriser is the current account's. The two minutes
        // leave time for the answer and for what the application does about it.
        askWhoAmI(JEUAccount::currentAccount()->authorization());
        run(2min);
    }
};

// The account

TEST_F(Accounts, RememberEverySavedField) {
    Dictionary before;
    {
        const auto ada = signIn();
        // Begins after the sign-in, so the changes made by that aren't counted.
        Posted changes(kJEUCurrentAccountPreferenceDidChange);
        ada->setLegacyUsername("old");
        ada->setSignedInPreSSO(true);
        ada->setOptedInToVey(true);
        ada->veySessionRefreshedIfNecessary();
        ada->addRecentPlaceSuggestion(Data("place"));
        ada->setLocationReportingEnabled(true);
        ada->willBeTold(JEUDecision::LocationReporting);
        ada->setSearchHistoryPaused(true);
        ada->setHasSeenVeyConsentScreen(true);
        ada->setHasAnsweredWorldCupIcebreaker(true);
        ada->setUnsavedVeySettings(Data("settings"));
        ada->setUnsavedVeyPlaces({Data("home")});
        // There is no public setter for this address; the account takes it from the notification,
        // and does so because it is the current one.
        const auto check = make<JEUSearchDomainCheckResponse>(NSURL::fromString("https://s.test/"), std::vector{sampleUser().id});
        NSNotificationCenter::defaultCenter().post(kSearchDomainCheckResponseNotification, nullptr,
                                                   {{kSearchDomainCheckResponseUserInfoKey, check}});
        // Setting a value to what it already was would not count, so each step above has to bring
        // a real change.
        EXPECT_EQ(changes.count(), 14u);
        before = ada->dictionaryRepresentation();
    }
    // The table has 19 rows, and the two former switches stay null and are left out, which makes
    // 17. The refusal was never set above but is there, because a plain switch is saved as false.
    EXPECT_EQ(before.size(), JEUAccount::persistentKeyPaths().size() - 2) << "all but those of older versions";
    EXPECT_EQ(before.at("kAccountLastKnownProfileNameGiven"), "Ada");
    // Killed without an orderly end, so the comparison below proves that everything was on disk
    // before.
    phone->kill();
    launchAgain();
    EXPECT_EQ(JEUAccount::currentAccount()->dictionaryRepresentation(), before);
}

TEST_F(Accounts, TakeFromTheFileOnlyWhatHasTheRightType) {
    // The ID belongs to no identity in the sign-in library. The refusal is what lets such an
    // account be remembered at all.
    const Dictionary wrong{
        {"kAccountSSOIdentityUserID", "7"},
        {"kAccountRefused", true},
        {"kAccountUsername", 5},
        {"kAccountLastKnownProfilePictureUrl", "no address"},
        {"kAccountQuembaVeySession", Array{}},
        {"kAccountOptedInToVey", "YES"},
        {"kAccountRecentPlaceSuggestionsData", Array{1, Data("place"), Data()}},
    };
    // The first entry isn't a dictionary. It must cost one line in the log and not the account
    // after it.
    relaunchWithFile(*propertyListFromValue(Array{"text", wrong}));
    EXPECT_THAT(log->lines(), ElementsAre("E Account is not a dictionary."));
    ASSERT_EQ(controller().count(), 1u);
    const auto account = controller().accountForIdentityID("7");
    // The text "YES" is read as a yes. The number, the text that isn't an address and the empty
    // array count as absent.
    EXPECT_TRUE(account->isOptedInToVey() && account->legacyUsername().empty() && !account->profilePictureUrl() &&
                !account->lastUsedVeySession());
    // Of the three elements the number is dropped at loading, and the empty data doesn't parse,
    // which leaves the place.
    EXPECT_EQ(account->recentPlaceSuggestions().size(), 1u);
}

TEST_F(Accounts, ADamagedFileIsSetAsideAndItsUserCanSignInAgain) {
    // The first content is no property list at all; the second is a sound one with a dictionary
    // where the array should be.
    const std::pair<Data, const char*> cases[] = {
        {Data("bplist00 cut"), "Unable to read accounts"},
        {*propertyListFromValue(Dictionary()), "Accounts is not an array."},
    };
    signIn();
    expectComplaint("Accounts.plist.damaged");
    for (auto& [bytes, line] : cases) {
        relaunchWithFile(bytes);
        EXPECT_THAT(log->lines(), Contains(HasSubstr(line)));
        // The file has left its path, and nothing has been written there in its stead yet.
        EXPECT_FALSE(NSFileManager::defaultManager().exists(controller().storagePath()));
        EXPECT_TRUE(signIn());
    }
}

TEST_F(Accounts, AreSavedOnceTheDiskHasRoomAgain) {
    signIn();
    expectComplaint("isn't saved yet");
    // Every write fails from here on, so the change below exists in memory alone.
    NSFileManager::defaultManager().setWriteFault([](auto&) { return ENOSPC; });
    JEUAccount::currentAccount()->setSearchHistoryPaused(true);
    NSFileManager::defaultManager().setWriteFault(nullptr);
    // Nothing else is changed after the disk has room, so the save must be tried again by itself
    // within these two minutes.
    run(2min);
    phone->kill();
    launchAgain();
    EXPECT_TRUE(JEUAccount::currentAccount()->isSearchHistoryPaused());
}

TEST_F(Accounts, AFileThatCannotBeReadNowIsNotWrittenOverAndIsReadLater) {
    signIn()->setSearchHistoryPaused(true);
    JEUAccount::currentAccount()->setOptedInToVey(true);
    const std::string path = controller().storagePath();
    std::filesystem::rename(path, path + ".away");
    // A missing file would mean a fresh start. A directory at the same path exists but fails to
    // read, which is the case that must not be taken for an empty list.
    std::filesystem::create_directory(path);  // is there, and can't be read
    expectComplaint("can't be read now");
    relaunch();
    // Added while the file is unreadable, to see that the late reading joins both and loses
    // neither.
    controller().addAccount(make<JEUAccount>("7"));
    std::filesystem::remove(path);
    std::filesystem::rename(path + ".away", path);

    Posted changes(kJEUCurrentAccountDidChange);
    neighbours->take();
    run(2min);
    ASSERT_TRUE(JEUAccount::isSignedIn());
    EXPECT_TRUE(JEUAccount::currentAccount()->isSearchHistoryPaused());
    // The saved opt-in takes effect with the late reading, as it would have at the launch.
    EXPECT_THAT(neighbours->take(), ElementsAre("fetch settings", "refresh reminders"));
    EXPECT_EQ(changes.count(), 1u);
    // A new controller reads the disk again, so this counts what was saved: the account from the
    // file and the one added meanwhile.
    EXPECT_EQ(make<JEUAccountsController>()->count(), 2u);
}

TEST_F(Accounts, StaySignedInWhileTheKeychainCannotBeRead) {
    signIn();
    expectComplaint("keychain");
    const std::string path = Keychain::keychain().folder + "/items";
    std::filesystem::rename(path, path + ".away");
    // The same trick as with the accounts file: the items exist but can't be read.
    std::filesystem::create_directory(path);
    relaunch();
    UIApplication::sharedApplication().enterBackground();
    UIApplication::sharedApplication().enterForeground();
    run();
    // No identity can be found at this point, yet that must not be taken for a removed one, or the
    // account would be signed out.
    EXPECT_FALSE(identityOf(sampleUser()));
    std::filesystem::remove(path);
    std::filesystem::rename(path + ".away", path);

    UIApplication::sharedApplication().enterBackground();
    UIApplication::sharedApplication().enterForeground();
    run();
    ASSERT_TRUE(JEUAccount::isSignedIn());
    EXPECT_TRUE(JEUAccount::currentAccount()->identity());
}

TEST_F(Accounts, AProfileThatCouldNotBeFetchedAtTheSignInIsTakenWhenItComes) {
    // Enough failures to outlast whatever attempts are made in the two minutes below.
    services.get<services::PeopleService>()->misbehave({.times = 99});
    const auto ada = signIn();
    run(2min);
    EXPECT_EQ(ada->profileName(), "");
    services.get<services::PeopleService>()->behave();
    // Nobody asks the account for a fetch here; the return to the foreground has to bring the
    // profile.
    UIApplication::sharedApplication().enterBackground();
    UIApplication::sharedApplication().enterForeground();
    run();
    EXPECT_EQ(ada->profileName(), "Ada Sample");
    EXPECT_TRUE(ada->profilePictureUrl());
}

TEST_F(Accounts, NamesakesAreShownByTheirAddresses) {
    // Ben's identity stays in the library after Ada signs in, and it is the identities that her
    // name is compared with.
    const auto ben = signIn(secondUser());
    const auto ada = signIn();
    EXPECT_EQ(ada->displayName(), "Ada Sample");
    Posted changes(kJEUAccountDisplayNameChanged);
    // Her shown name goes from "Ada Sample" to her address, which is announced. Emptying the name
    // then leaves the address on show, so the count stays at 1.
    ada->setProfileName("Ben Second");
    EXPECT_EQ(ada->displayName(), sampleUser().email);
    ada->setProfileName("");
    EXPECT_EQ(changes.count(), 1u);
    EXPECT_EQ(JEUAccount::domainName("a@b@c"), "c");
    EXPECT_FALSE(JEUAccount::domainName("a@") || JEUAccount::domainName("a"));
}

TEST_F(Accounts, OptingInAndOutStartsAndStopsTheAssistant) {
    const auto ada = signIn();
    neighbours->take();
    EXPECT_FALSE(ada->veyPreferences() || ada->notificationManager() || ada->veySessionRefreshedIfNecessary());
    ada->setOptedInToVey(true);
    // Simulated time stands still between the opt-in and this line, so the saved date can be
    // compared for equality below.
    const Date first = Date::now();
    EXPECT_THAT(neighbours->take(), ElementsAre("fetch settings", "refresh reminders"));
    const std::string session = ada->veySessionRefreshedIfNecessary()->sessionId;
    // After 4 days the session is still the same; after 6 more, 10 in all, it has been replaced.
    run(4 * 24h);
    EXPECT_EQ(ada->veySessionRefreshedIfNecessary()->sessionId, session);
    run(6 * 24h);
    EXPECT_NE(ada->veySessionRefreshedIfNecessary()->sessionId, session);

    const Date today = Date::now();
    ada->setLastUsedVeySession(std::nullopt);
    // The session below is made with the clock 400 days ahead. Once the clock is right again its
    // start lies in the future, and it must be replaced at once and not kept until that day.
    engine.setWallClock(today + 400 * 86400);
    const std::string ofAWrongClock = ada->veySessionRefreshedIfNecessary()->sessionId;
    engine.setWallClock(today);
    EXPECT_NE(ada->veySessionRefreshedIfNecessary()->sessionId, ofAWrongClock);

    ada->setOptedInToVey(false);
    // The settings are fetched on the opt-out too, and before the reminders go, since that is how
    // the assistant hears of it.
    EXPECT_THAT(neighbours->take(), ElementsAre("fetch settings", "reminders off"));
    ada->setOptedInToVey(true);
    // The second opt-in leaves the date of the first.
    EXPECT_EQ(NSUserDefaults::standardUserDefaults().dateForKey(kJEUPrefQuembaVeyOptInDate), first);
    EXPECT_TRUE(ada->notificationManager());
    // Signing in somebody else signs Ada out, which switches off her reminders and clears her
    // session.
    signIn(secondUser());
    EXPECT_THAT(neighbours->take(), Contains("reminders off"));
    EXPECT_FALSE(ada->notificationManager() || ada->geofenceManager() || ada->actionsManager() || ada->lastUsedVeySession());
}

TEST_F(Accounts, KeepFivePlacesAndFollowTheCountrysLaw) {
    const auto ada = signIn();
    // After the sixth place the list is 6 5 4 3 2. The second "4" moves to the front and pushes
    // nothing out.
    for (auto* place : {"1", "2", "3", "4", "5", "6", "4"}) ada->addRecentPlaceSuggestion(Data(place));
    EXPECT_THAT(ada->recentPlaceSuggestionsData(), ElementsAre(Data("4"), Data("6"), Data("5"), Data("3"), Data("2")));

    ada->setLocationReportingEnabled(true);
    EXPECT_TRUE(ada->isLocationReportingEnabled());
    Posted changes(kJEUCurrentAccountPreferenceDidChange);
    // Ada's own yes stays as it was. The new locale alone turns reporting off, and that counts as
    // one change.
    currentRegion() = Region{.locale = "ko_KR"};
    EXPECT_FALSE(ada->isLocationReportingEnabled());
    EXPECT_EQ(changes.count(), 1u);
}

// The current one

TEST_F(Accounts, ASwitchIsAnnouncedAtOnce) {
    RecordedEvents events;
    // Ada signs in first so that switching back to her later is a switch to an existing account.
    const auto ada = signIn();
    signIn(secondUser());
    neighbours->take();
    Posted changes(kJEUCurrentAccountDidChange);
    int completions = 0;
    // Ben is already the current one, so there is nothing to switch and the completion is called
    // before the function returns.
    manager().updateCurrentAccountWithIdentity(identityOf(secondUser()), JEUAccountSource::Settings, [&] { ++completions; });
    EXPECT_EQ(completions, 1);

    const auto ben = JEUAccount::currentAccount();
    manager().updateCurrentAccountWithIdentity(ada->identity(), JEUAccountSource::Settings, [&] { ++completions; });
    EXPECT_EQ(JEUAccount::currentAccount(), ada);
    // The account has changed at once, but the notification waits for the queue, which run(0s)
    // lets go on.
    EXPECT_EQ(changes.count(), 0u);
    run(0s);
    ASSERT_EQ(changes.count(), 1u);
    // The sender is the account that was left, not the new one.
    EXPECT_EQ(changes.all[0].object, ben);
    EXPECT_EQ(completions, 2);
    EXPECT_THAT(neighbours->take(), ElementsAre("delete local storage", "web sign-in"));
    EXPECT_THAT(events.take(), Contains("User Sign-In | Switched to Existing Account | Settings"));
}

TEST_F(Accounts, OnlyAGuestWhoDidNotChooseToBeOneIsPrompted) {
    // Without any identity on the phone there is nobody to choose, hence no prompt.
    EXPECT_FALSE(manager().shouldPromptForCurrentAccount());
    // Signs in at the library alone, which gives an identity that no account uses yet.
    PhoneWithServices::signIn(*authService().ssoService, secondUser());
    EXPECT_TRUE(manager().shouldPromptForCurrentAccount());
    controller().removeDataForAccount(signIn(), JEUAccountSource::Settings);
    // Ben's identity is still there to be chosen, but the user has just left by choice and isn't
    // asked.
    EXPECT_FALSE(JEUAccount::isSignedIn() || manager().shouldPromptForCurrentAccount());
    EXPECT_TRUE(manager().didSignOutFromAnAccount());
    EXPECT_THAT(controller().accounts(), IsEmpty());

    // The identity disappears without the user having signed out here, so after the relaunch the
    // guest is prompted.
    ASSERT_TRUE(SSOKeychain::removeIdentity(*signIn()->identity()));  // by another application
    relaunch();
    EXPECT_FALSE(JEUAccount::isSignedIn());
    EXPECT_TRUE(manager().shouldPromptForCurrentAccount());
}

TEST_F(Accounts, ARefusedRefreshTokenSignsOut) {
    RecordedEvents events;
    signIn();
    events.take();
    accountsService()->revokeEverythingOf(sampleUser());
    send();
    EXPECT_FALSE(JEUAccount::isSignedIn());
    // The refusal must lead to one sign-out event, however many parts of the application notice
    // it.
    EXPECT_THAT(events.take(), Contains("User Sign-In | Switched to Guest Account | Identity Removed from SSO").Times(1));
    EXPECT_TRUE(manager().shouldPromptPreference());
}

TEST_F(Accounts, WhoAwaitsANewPasswordIsRememberedUntilThePhoneIsSomebodyElses) {
    // In the first round the same user comes back, in the second somebody else signs in.
    for (const User* next : {&sampleUser(), &secondUser()}) {
        signIn()->addRecentPlaceSuggestion(Data("a café"));
        // Ends with a no. As no service hears of these cards, it is no reason to keep the account
        // in the second round.
        for (const bool yes : {true, false}) JEUAccount::currentAccount()->decide(JEUDecision::MailCards, yes);  // no service hears of them
        accountsService()->revokeEverythingOf(sampleUser());
        send();
        relaunch();
        ASSERT_FALSE(JEUAccount::isSignedIn());
        signIn(*next);
        const auto ada = controller().accountForIdentityID(sampleUser().id);
        // Whoever comes back finds the account with its place; once the phone is somebody else's,
        // the account is gone entirely.
        EXPECT_EQ(ada != nullptr, next == &sampleUser());
        if (ada) { EXPECT_EQ(ada->recentPlaceSuggestionsData().size(), 1U); }
    }
}

TEST_F(Accounts, WhoAwaitsANewPasswordIsForgottenWhenTheNextUserLeavesByChoice) {
    signIn(secondUser());
    const auto ada = signIn();
    accountsService()->revokeEverythingOf(secondUser());
    // Ben isn't the current one, so his request takes its authorisation from the library and not
    // from an account.
    askWhoAmI(authService().ssoService->authorizationForIdentity(identityOf(secondUser()), {"s"}));
    run(1min);
    // Ben has lost his identity but is still remembered beside Ada.
    EXPECT_EQ(controller().count(), 2U);
    manager().removeCurrentAccountFromSource(JEUAccountSource::Settings);
    EXPECT_THAT(controller().accounts(), ElementsAre(ada));
}

TEST_F(Accounts, ANoThatTheServiceHasNotHeardOutlastsWhoHadThePhoneMeanwhile) {
    constexpr auto history = JEUDecision::LocationHistory, cards = JEUDecision::VeyCards;
    const auto ada = signIn();
    ada->setProfileName("Ada");
    for (const auto decision : {history, cards}) {
        // Both yeses are heard by the service, so that of all the decisions the later no is the
        // one left untold.
        ada->decide(decision, true);
        ada->wasTold(decision, true);
    }
    ada->decide(history, false);
    accountsService()->revokeEverythingOf(sampleUser());
    send();
    // Two turns, because the remaining no has to survive being saved and read again, and not
    // merely the first departure.
    for (int turn = 0; turn < 2; ++turn) {
        signIn(secondUser());
        manager().removeCurrentAccountFromSource(JEUAccountSource::Settings);
        relaunch();
    }
    const auto again = signIn();
    // An unheard word outranks what the service says, so this yes must change nothing.
    again->wasDecidedElsewhere(history, true);  // the service still has the old yes
    EXPECT_FALSE(again->hasAgreedTo(history));
    EXPECT_TRUE(again->isUntold(history));
    EXPECT_FALSE(again->isUntold(cards)) << "nobody has said no to them";
}

TEST_F(Accounts, ANoHoldsAlsoWhereItReplacesAYesThatCannotBeReadYet) {
    signIn()->decide(JEUDecision::LocationHistory, true);
    // After the relaunch the yes has to come from the disk again, which the fault below prevents.
    relaunch();
    expectComplaint("can't be read now");
    // Fails for this one decision's file; the others can still be read.
    NSFileManager::defaultManager().setReadFault([](auto& path) { return path.ends_with(".LocationHistory.plist") ? EIO : 0; });
    JEUAccount::currentAccount()->decide(JEUDecision::LocationHistory, false);
    NSFileManager::defaultManager().setReadFault(nullptr);
    // Now the old yes could be read again, and the no said meanwhile must prevail.
    relaunch();
    EXPECT_FALSE(JEUAccount::currentAccount()->hasAgreedTo(JEUDecision::LocationHistory));
}

TEST_F(Accounts, ADamagedKeychainIsKeptForWhoeverMayMendIt) {
    const auto ben = signIn(secondUser());
    signIn();
    ben->setRefused(true);
    const std::string key = Keychain::keychain().folder + "/key";
    phone->end();
    // The items stay on the disk, but the key beside them is gone.
    ASSERT_TRUE(NSFileManager::defaultManager().remove(key));
    expectComplaint("is damaged");
    launchAgain();
    run(1min);
    EXPECT_FALSE(JEUAccount::isSignedIn());
    // The items are moved aside and not deleted.
    EXPECT_TRUE(NSFileManager::defaultManager().exists(Keychain::keychain().folder + "/items.damaged-1"));
}

TEST_F(Accounts, ARefusedRefreshTokenSignsNobodyElseOut) {
    signIn(secondUser());
    signIn();
    accountsService()->revokeEverythingOf(sampleUser());
    // Holds back the revocation's answer for 50 seconds. Ben signs in after 20, so the end of
    // Ada's sign-out falls into his time.
    accountsService()->misbehave({.kind = services::Fault::Delay, .times = 99, .delay = 50s, .path = "/o/oauth2/revoke"});
    askWhoAmI(JEUAccount::currentAccount()->authorization());
    run(20s);
    const auto ben = signIn(secondUser());
    run(5min);
    EXPECT_FALSE(identityOf(sampleUser()));
    EXPECT_EQ(JEUAccount::currentAccount(), ben);
}

TEST_F(Accounts, TheLateRefusalOfAnOldRefreshTokenLeavesTheNewSignInAlone) {
    const auto ada = signIn();
    run(2h);
    accountsService()->revokeEverythingOf(sampleUser());
    // The refusal of the old token arrives 30 seconds after the request. The new sign-in happens
    // after one second, so the late answer speaks of a token that has been replaced.
    accountsService()->misbehave({.kind = services::Fault::Delay, .delay = 30s, .path = "/o/oauth2/token"});
    const auto outcome = askWhoAmI(ada->authorization());
    run(1s);
    ASSERT_TRUE(PhoneWithServices::signIn(*authService().ssoService, sampleUser()));
    ASSERT_EQ(outcome->calls, 0);
    run(5min);
    EXPECT_EQ(JEUAccount::currentAccount(), ada);
    EXPECT_EQ(count("revocations"), 0);
    // The waiting request succeeds in the end with the new sign-in, and nobody has to repeat it.
    EXPECT_THAT(outcome->text(), HasSubstr(sampleUser().email));
    authService().forgetIdentity(ada->identity(), {});
    EXPECT_THAT(controller().accounts(), IsEmpty()) << "she has left by choice";
}

TEST(AccountSwitch, CutOffAtAnyWriteLeavesOneOfTheTwoSignedIn) {
    bool wasCutOff = true;
    // Each round lets one more write succeed before the phone is killed. The loop ends with the
    // first round that the switch gets through undisturbed, so every write it makes has been the
    // one cut off.
    for (int writesThatWork = 0; wasCutOff; ++writesThatWork) {
        AccountsWorld world;
        world.signIn();
        world.PhoneWithServices::signIn(*world.authService().ssoService, secondUser());
        world.run();
        std::atomic<int> writes = 0;
        NSFileManager::defaultManager().setWriteFault([&](auto&) {
            // With writesThatWork at 1 the first write passes; the second finds the old count
            // equal to 1, kills the phone and fails, as do all after it.
            if (writes++ == writesThatWork) world.phone->kill();
            return writes > writesThatWork ? EIO : 0;
        });
        world.manager().updateCurrentAccountWithIdentity(world.identityOf(secondUser()), JEUAccountSource::Tests);
        // Read before the relaunch, whose own writes don't belong to the switch.
        wasCutOff = writes > writesThatWork;
        NSFileManager::defaultManager().setWriteFault(nullptr);
        world.launchAgain();
        EXPECT_TRUE(JEUAccount::isSignedIn()) << "after " << writesThatWork << " writes";
    }
}

TEST_F(Accounts, NoFormerUserAndNoFormerYesComeBackWhileTheDiskIsFull) {
    // One round switches to Ben and one to the guest. The cast gives both elements the same type,
    // without which the list's type can't be deduced.
    for (const User* next : {&secondUser(), static_cast<const User*>(nullptr)}) {
        const auto ben = signIn(secondUser());
        const auto ada = signIn();
        for (const auto& account : {ada, ben})
            for (const auto decision : {JEUDecision::LocationReporting, JEUDecision::LocationHistory}) {
                account->decide(decision, true);
                account->wasTold(decision, true);
            }
        allowComplaint("isn't saved yet");
        NSFileManager::defaultManager().setWriteFault([](auto&) { return ENOSPC; });
        // The disk takes neither this no nor the switch below, and yet both have to hold after the
        // kill.
        ada->decide(JEUDecision::LocationHistory, false);
        manager().updateCurrentAccountWithIdentity(next ? identityOf(*next) : nullptr, JEUAccountSource::Tests);
        phone->kill();
        launchAgain();
        // Ada must not come back as the current one, and the switch to Ben couldn't be saved, so
        // nobody is signed in in either round.
        EXPECT_FALSE(JEUAccount::isSignedIn());
        const auto former = controller().accountForIdentityID(sampleUser().id);
        EXPECT_FALSE(former->hasAgreedTo(JEUDecision::LocationHistory));
        EXPECT_TRUE(former->isUntold(JEUDecision::LocationHistory)) << "the service still thinks that it may";
        EXPECT_TRUE(former->hasAgreedTo(JEUDecision::LocationReporting));
        // Ben said nothing new, so his yes is untouched.
        EXPECT_TRUE(controller().accountForIdentityID(secondUser().id)->hasAgreedTo(JEUDecision::LocationHistory));
    }
}

TEST_F(Accounts, WhatOlderVersionsKeptOfDecisionsIsTakenOverOnce) {
    signIn();
    NSUserDefaults::standardUserDefaults().setObject(sampleUser().id, "kJEUCurrentAccountIdentityID");
    // Cleared so that the launch has to find the current account by the ID in the user defaults.
    manager().setCurrentAccountID("");
    relaunchWithFile(*propertyListFromValue(Array{
        Dictionary{{"kAccountSSOIdentityUserID", sampleUser().id}, {"kAccountOptedInToVey", true}, {"kAccountLocationReporting", true}}}));
    // In the first round the yes comes from the old file. It is then replaced by a no, and the
    // second round shows that the old yes isn't taken over again.
    for (const bool stays : {true, false}) {
        const auto ada = JEUAccount::currentAccount();
        ASSERT_TRUE(ada);
        EXPECT_EQ(ada->isOptedInToVey(), stays);
        EXPECT_TRUE(ada->isLocationReportingEnabled());
        ada->setOptedInToVey(false);
        relaunch();
    }
    manager().removeCurrentAccountFromSource(JEUAccountSource::Tests);
    relaunch();
    EXPECT_FALSE(JEUAccount::isSignedIn());
    controller().removeAccount(controller().accounts().front());
    // Removing the account also removes the files of its decisions.
    EXPECT_TRUE(std::filesystem::is_empty(NSFileManager::defaultManager().libraryFolder() + "/Decisions"));
}

TEST_F(Accounts, AnUpgradeFromBeforeIdentitiesLinksTheAccountThatWasSignedIn) {
    PhoneWithServices::signIn(*authService().ssoService, secondUser());
    // The name differs from the identity's address in case, and must match it all the same.
    relaunchWithFile(*propertyListFromValue(Array{Dictionary{{"kAccountUsername", "BEN@example.test"}, {"kAccountSignedIn", true}}}));
    // None of these versions may start the linking. "10.0" is there because it would come before
    // "3.1.1" if versions were compared as text.
    for (auto* version : {"3.1.1", "3.2", "10.0"}) manager().performUpgradeTasksFromVersion(version);
    EXPECT_FALSE(JEUAccount::isSignedIn());
    manager().performUpgradeTasksFromVersion("3.1.0");
    EXPECT_EQ(JEUAccount::currentAccount()->username(), secondUser().email);
    // The old account was linked to the identity; no second one was made.
    EXPECT_EQ(controller().count(), 1u);
}

}  // namespace
}  // namespace dulm
