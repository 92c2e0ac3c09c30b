// Two people say yes and no to reporting their location, to its history and to the assistant, and leave the screens at once, whatever the
// services, the disk and the system do. Where they are leaves the phone only while its user agrees.

#include <gtest/gtest.h>

#include <cerrno>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <random>

#include "app/testing/application_world.h"
#include "assistant/client/account_preferences.h"
#include "location_reporting/manager/manager_protocol.h"
#include "platform/location/location_service.h"
#include "platform/storage/property_list.h"
#include "platform/storage/user_defaults.h"
#include "simulator/services/assistant_service.h"
#include "simulator/services/location_service.h"
#include "simulator/services/testing/other_device.h"
#include "ui/kit/controls/testing/switches.h"

namespace dulm {
namespace {

using services::Fault;
constexpr auto reporting = JEUDecision::LocationReporting, history = JEUDecision::LocationHistory, cards = JEUDecision::VeyCards;

// Keeps a model of what each person has answered beside the running application, and compares the
// two. choose, become and killAndStart change the model and begin a new period; checkPeriod then
// looks at what has left the phone since.
struct DecidingWorld : ApplicationWorld {
    explicit DecidingWorld(uint64_t seed) : ApplicationWorld(seed), random(seed) {
        allowComplaint("");  // of the disk, all the time
        addWatch();
        start();
        EXPECT_TRUE(tap("watch 3141") && sees("Connected"));
        wearerDoes("location", "ask");
        // The sample user comes last and so is the current one afterwards. Both start with a yes
        // to all three decisions, since the yes to the cards includes the others.
        for (const services::User* user : {&services::secondUser(), &services::sampleUser()}) {
            signIn(*user);
            become(user);
            EXPECT_TRUE(choose(cards, true));
        }
    }
    void start() {
        // Authorization and disk fault are set before the launch, so that the application meets
        // them from its first moment.
        LocationService::current().setAuthorization(kCLAuthorizationStatusAuthorizedAlways);
        fillDisk(isDiskFull);
        launch();
        run(20s);
    }
    size_t chance(size_t of) { return random() % of; }

    // What they decide

    void become(const services::User* user) {
        const auto identity = user ? JEUAuthService::identityWithID(user->id) : nullptr;
        serviceInstance<JEUCurrentAccountManager>()->updateCurrentAccountWithIdentity(identity, JEUAccountSource::Tests);
        current = user;
        beginPeriod();
    }
    /// On the screens, as far as these are willing to take it now.
    bool choose(JEUDecision decision, bool yes) {
        const bool was = said(decision);
        // Asking for the answer that already stands changes nothing and returns false, as does
        // having nobody signed in.
        if (was == yes || !current || !user.tap("Settings")) return false;
        run(1s);
        const bool isDone = decision == cards ? chooseCards(yes) : chooseLocation(decision, yes);
        if (isDone) {
            if (decision == cards && yes) word(reporting) = word(history) = true;  // says the card
            word(decision) = yes;
            beginPeriod();
        }
        // Leaves the screens however far the choice has got. Location pages lie two levels deep
        // and the cards' switch one; a button that isn't there is passed over.
        for (const char* way : {"Back", "Back", "Done"})
            if (user.tap(way)) run(600ms);
        return isDone;
    }
    bool chooseLocation(JEUDecision decision, bool yes) {
        if (!user.tap("Location, On") && !user.tap("Location, Off")) return false;
        run(1s);
        if (!user.tap(decision == reporting ? "Location Reporting" : "Location History")) return false;
        run(3s);
        // Reporting can't be switched on while the cards are off, so the attempt ends here and the
        // model keeps its no.
        if (yes && decision == reporting && !said(cards)) return false;
        if (!user.tap(yes ? "On" : "Off")) return false;
        // Turning the history off brings up a further question, which must be confirmed; the other
        // choices are done with one tap.
        if (yes || decision == reporting) return true;
        run(1s);
        return user.tap("Turn off");
    }
    bool chooseCards(bool yes) {
        if (!user.tap(yes ? "Vey cards, Off" : "Vey cards, On")) return false;
        run(2s);
        if (yes) return user.tap("kJEUAutomationVeyOptInYesImInButton");
        const auto found = switchOf("Vey cards");
        if (found) user.tap(*found);
        return found != nullptr;
    }
    // A decision that nobody has made yet is created as false and so counts as a no.
    bool& word(JEUDecision decision) { return words[{current, decision}]; }
    bool said(JEUDecision decision) { return current && word(decision); }

    // Whether a place leaves the phone

    void walk(Duration time) {
        for (; time > 0s; time -= 5min) {
            // Every stop has a latitude of its own, 47.31, then 47.32 and so on, which makes it
            // recognizable in a request. Fifteen minutes give three stops, and a time of zero
            // gives none.
            visited.push_back(47.3 + 0.01 * double(visited.size() + 1));
            LocationService::current().moveTo({visited.back(), 8.5});
            run(std::min(time, Duration(5min)));
        }
    }
    bool holdsPlace(const std::string& text) {
        // A place may travel as a field name in text, as the eight raw bytes of the double or as a
        // decimal number with six places, like 47.310000. All the stops so far are searched for,
        // so a late upload of an old one is noticed too.
        return text.find("latitudeE7") != std::string::npos || std::any_of(visited.begin(), visited.end(), [&](double latitude) {
                   char bytes[sizeof latitude];
                   std::memcpy(bytes, &latitude, sizeof latitude);
                   return text.find(std::string(bytes, sizeof bytes)) != std::string::npos ||
                          text.find(format("%0.6f", latitude)) != std::string::npos;
               });
    }
    size_t requestsWithPlace(bool ofHistory) {
        const auto all = network->heard();
        return std::count_if(all.begin(), all.end(), [&](auto& one) {
            // Requests for the history are told from the rest by "/rpc" in their address.
            return (one.url.find("/rpc") != std::string::npos) == ofHistory && holdsPlace(one.url + one.request.body);
        });
    }
    size_t placesOnWatch() { return onWatch("location")["fixes"].getIf<Array>()->size(); }
    void beginPeriod() {
        network->forget();
        run(1s);  // for what is in the air already
        placesOnWatchBefore = placesOnWatch();
    }
    // Checks only what is forbidden. Services may be failing just now, so a yes demands nothing
    // here. The history needs all three answers to be yes, other requests and the watch need cards
    // and reporting.
    void checkPeriod() {
        const bool reports = said(cards) && said(reporting);
        if (!reports) { EXPECT_EQ(placesOnWatch(), placesOnWatchBefore); }
        if (!reports) { EXPECT_EQ(requestsWithPlace(false), 0u); }
        if (!reports || !said(history)) { EXPECT_EQ(requestsWithPlace(true), 0u); }
    }
    // The counterpart to checkPeriod: after a yes, places must really reach the watch and the
    // services. Call it when these work, or the demands can't be met.
    void checkThatAYesIsOne() {
        beginPeriod();
        walk(30min);
        if (const auto settings = JEUVeyAccountPreferences::ofAccount(JEUAccount::currentAccount())) settings->fetchSettings();
        run(5s);
        checkPeriod();
        if (!said(cards) || !said(reporting)) return;
        EXPECT_GT(placesOnWatch(), placesOnWatchBefore);
        EXPECT_GT(requestsWithPlace(false), 0u);
        if (said(history)) { EXPECT_GT(requestsWithPlace(true), 0u); }
    }

    // What happens to them

    void fillDisk(bool isFull) {
        isDiskFull = isFull;
        // Stays set after the disk has room again, because an answer given while it was full may
        // turn out lost at a later restart. bringPeace clears it.
        wasDiskFull |= isFull;
        NSFileManager::defaultManager().setWriteFault([isFull](auto&) { return isFull ? ENOSPC : 0; });
    }
    // Draws a fault for each of the two services separately. The first of the four has zero times
    // and leaves the service working. Access tokens expire in any case, and up to four answers of
    // the accounts service come 20 seconds late.
    void letServicesFail() {
        const Fault faults[] = {{.times = 0},
                                {.times = 1000, .status = 503},
                                {.kind = Fault::Ignore, .times = 1000},
                                {.kind = Fault::LoseAnswer, .times = 1000}};
        services.get<services::LocationService>()->misbehave(faults[chance(4)]);
        services.get<services::AssistantService>()->misbehave(faults[chance(4)]);
        accountsService()->expireAccessTokens();
        accountsService()->misbehave({.kind = Fault::Delay, .times = int(chance(5)), .delay = 20s});
    }
    /// A yes may be lost with the disk, a no and whose turn it was may not.
    void killAndStart() {
        phone->kill();
        restartPhone();
        start();
        const auto account = JEUAccount::currentAccount();
        const services::User* now = account ? services::findUser(account->identityUserID()) : nullptr;
        // After a full disk the application may have forgotten who was current, but it may not
        // take somebody else for that person.
        EXPECT_TRUE(now == current || (!now && wasDiskFull));
        current = now;
        for (auto& [whose, yes] : words) {
            if (!whose.first) continue;
            const auto his = serviceInstance<JEUAccountsController>()->accountForIdentityID(whose.first->id);
            const bool isYes = his && his->hasAgreedTo(whose.second);
            // A no must come back as a no whatever the disk did. A yes may come back as a no,
            // provided that the disk was full at some time since the last peace.
            EXPECT_TRUE(isYes == yes || (yes && wasDiskFull)) << whose.first->givenName << int(whose.second) << yes;
            // The model takes over what the application still knows, so a yes lost here isn't
            // demanded by later checks.
            yes = isYes;
        }
        beginPeriod();
    }
    void bringPeace() {
        fillDisk(false);
        services.get<services::LocationService>()->behave();
        services.get<services::AssistantService>()->behave();
        accountsService()->behave();
        run(31min);  // the longest pause between two tries
        // Cleared after the long run, which has given pending writes time to succeed.
        wasDiskFull = false;
    }
    void checkThatServicesHaveHeard() {
        for (const services::User* user : {&services::secondUser(), &services::sampleUser()}) {
            const auto account = serviceInstance<JEUAccountsController>()->accountForIdentityID(user->id);
            for (const JEUDecision decision : {reporting, history}) {
                // A yes of somebody who isn't current may stay untold for now, but a no must have
                // reached the service whoever is current.
                const bool isTellable = account && (user == current || !account->hasAgreedTo(decision));
                EXPECT_FALSE(isTellable && account->isUntold(decision) && account->isOptedInToVey()) << user->givenName << int(decision);
            }
        }
    }

    std::mt19937_64 random;
    const services::User* current = nullptr;
    std::map<std::pair<const services::User*, JEUDecision>, bool> words;
    std::vector<double> visited;
    size_t placesOnWatchBefore = 0;
    bool isDiskFull = false, wasDiskFull = false;
};

TEST(ApplicationDecisions, WhereThePhoneIsLeavesItOnlyWhileItsUserAgrees) {
    const services::User* const everybody[] = {&services::sampleUser(), &services::secondUser(), nullptr};
    for (int seed = 0; seed < seeds(3); ++seed) {
        SCOPED_TRACE(seed);
        // The seed decides all the random choices, so a failing run can be repeated from the
        // number in the trace.
        DecidingWorld world(uint64_t(seed) + 1);
        world.checkThatAYesIsOne();
        for (int round = 0; round < 4; ++round) {
            // Without the cards reporting can't be switched on, and the round would have little to
            // try.
            world.choose(cards, true);
            for (int deed = 0; deed < 6; ++deed) {
                SCOPED_TRACE(format("round %d, deed %d", round, deed));
                if (world.chance(3) == 0) world.letServicesFail();
                if (world.chance(4) == 0) world.fillDisk(world.chance(2));
                // Reporting and history are drawn twice as often as the cards: two in five each,
                // against one in five.
                const JEUDecision decisions[] = {reporting, reporting, history, history, cards};
                const JEUDecision decision = decisions[world.chance(5)];
                world.choose(decision, !world.said(decision));
                // Takes the choice back at once, while the first answer may still be on its way to
                // the service.
                if (world.chance(3) == 0) world.choose(decision, !world.said(decision));  // by mistake
                if (world.chance(5) == 0) world.become(everybody[world.chance(3)]);
                if (world.chance(3) == 0) world.killAndStart();
                world.walk(world.chance(2) * 15min);
                world.checkPeriod();
            }
            world.bringPeace();
            // The proof of a yes needs somebody signed in; a draw from two leaves out the null at
            // the end of the list.
            if (!world.current) world.become(everybody[world.chance(2)]);
            world.run(1min);
            world.checkThatServicesHaveHeard();
            world.checkThatAYesIsOne();
        }
    }
}

/// The disk can't keep that there was a yes, which the service may have heard.
TEST(ApplicationDecisions, ANoHoldsThoughDiskServiceAndProgramFailAtOnce) {
    DecidingWorld world(1);
    for (const JEUDecision decision : {history, reporting, cards}) EXPECT_TRUE(world.choose(decision, false));
    world.bringPeace();
    world.fillDisk(true);
    EXPECT_TRUE(world.choose(cards, true));
    // The faults begin after the yes to the cards, which the services may therefore have heard.
    // The two answers of no that follow meet services that fail and a disk that is full.
    world.services.get<services::LocationService>()->misbehave({.times = 1000});
    world.services.get<services::AssistantService>()->misbehave({.times = 1000});
    for (const JEUDecision decision : {history, cards}) EXPECT_TRUE(world.choose(decision, false));
    // The restart itself checks that both answers of no are still known; after the peace the
    // services must have learned of them as well.
    world.killAndStart();
    world.bringPeace();
    EXPECT_FALSE(world.services.get<services::LocationService>()->hasHistory(*world.current));
    EXPECT_FALSE(world.services.get<services::AssistantService>()->isOptedIn(*world.current));
    // Visiting the page gives the phone an occasion to take over the service's state, which must
    // not bring the yes back.
    if (world.user.tap("Settings")) world.chooseLocation(history, false);  // opens the page
    EXPECT_FALSE(JEUAccount::currentAccount()->hasAgreedTo(history));
}

/// The phone still takes the history for agreed to, and was about to hear that it isn't.
TEST(ApplicationDecisions, AYesToTheCardsReplacesANoFromElsewhereThatThePhoneHasMissed) {
    DecidingWorld world(1);
    world.bringPeace();
    EXPECT_TRUE(world.choose(cards, false));
    // The history is switched off behind the phone's back, so phone and service disagree when the
    // cards are agreed to again.
    services::OtherDevice(world.services, *world.current).setHistory(false);
    EXPECT_TRUE(world.choose(cards, true));
    // An hour leaves time for a late answer from the service, which must not undo the newer yes.
    world.run(1h);
    EXPECT_TRUE(JEUAccount::currentAccount()->hasAgreedTo(history));
    EXPECT_TRUE(world.services.get<services::LocationService>()->hasHistory(*world.current));
}

TEST(ApplicationDecisions, ASecondTapOnTheWayToAQuestionIsNoYes) {
    ApplicationWorld world;
    ASSERT_TRUE(world.launchAndPair());
    const auto account = world.signIn();
    account->setOptedInToVey(true);
    // The second tap falls on whatever the first has opened at that place, and must not be taken
    // as an answer there.
    ASSERT_TRUE(world.tap("Settings") && world.tap("Location, O…") && world.tapTwice("Location History"));
    EXPECT_FALSE(account->hasAgreedTo(JEUDecision::LocationHistory));
}

TEST(ApplicationDecisions, ATapOnTheSpinnerBeforeAQuestionIsNoYes) {
    ApplicationWorld world;
    ASSERT_TRUE(world.launchAndPair());
    // Slow answers keep the spinner up for three seconds, long enough to tap on it.
    world.services.get<services::LocationService>()->misbehave({.kind = Fault::Delay, .times = 1000, .delay = 3s});
    const auto account = world.signIn();
    account->setOptedInToVey(true);
    ASSERT_TRUE(world.tap("Settings") && world.tap("Location, O…") && world.sees("Location History"));
    // The position is remembered because the row itself is gone once its page has opened.
    const CGPoint place = User::middleOf(*world.user.find("Location History"));
    world.user.tap(place);
    // Makes sure that the question isn't there yet, or the tap above would not have met the
    // spinner.
    ASSERT_FALSE(world.sees("On", 1s));
    ASSERT_TRUE(world.eventually([&] { return world.user.find("On") != nullptr; }));
    // Taps the same spot as soon as the question has appeared, before a person could have read it.
    world.user.tap(place);
    world.run(2s);
    EXPECT_FALSE(account->hasAgreedTo(history));
    // A deliberate tap a little later must still count, so the protection may not last.
    EXPECT_TRUE(world.tap("On") && account->hasAgreedTo(history));
}

TEST(ApplicationDecisions, ASecondTapOnTheWayToTheAccountsChoosesNoOther) {
    ApplicationWorld world;
    ASSERT_TRUE(world.launchAndPair());
    const auto ben = world.signIn(services::secondUser());
    world.signIn();
    // Ben signed in first and the sample user after him, so he has to be made current again. A
    // second tap that chose the other account would then show.
    serviceInstance<JEUCurrentAccountManager>()->updateCurrentAccountWithIdentity(ben->identity(), JEUAccountSource::Tests);
    ASSERT_TRUE(world.tap("Settings") && world.tapTwice(ben->username()));
    EXPECT_EQ(JEUAccount::currentAccount(), ben);
}

TEST(ApplicationDecisions, ASecondTapOnMoreLooksForNoNewWatch) {
    ApplicationWorld world;
    ASSERT_TRUE(world.launchAndPair() && world.tapTwice("More"));
    EXPECT_TRUE(world.user.find("Pair a watch again"));
}

/// Those versions never told the service of the yes on the assistant's card, and left the history to the service alone.
TEST(ApplicationDecisions, WhatWasSaidToAnOlderVersionHolds) {
    for (const bool yes : {true, false}) {
        SCOPED_TRACE(yes);
        DecidingWorld world(1);
        // The service is set to the opposite of the yes case, so the last expectation shows that
        // the phone has told it the older answer.
        world.services.get<services::LocationService>()->switchReporting(*world.current, false);
        world.walk(30min);  // the phone hears of it
        world.phone->kill();
        world.restartPhone();
        // Rebuilds the files as the older version left them: no folder of decisions, and an
        // account list with entries for the cards and reporting but none for the history.
        const Array accounts{Dictionary{
            {"kAccountSSOIdentityUserID", world.current->id}, {"kAccountOptedInToVey", true}, {"kAccountLocationReporting", yes}}};
        const std::string folder = NSFileManager::defaultManager().libraryFolder();
        std::filesystem::remove_all(folder + "/Decisions/");
        std::ofstream(folder + "/QuembaMobile/Accounts.plist") << propertyListFromValue(accounts)->view();
        NSUserDefaults::standardUserDefaults().setObject(world.current->id, "kJEUCurrentAccountIdentityID");
        world.start();
        // Cards and history keep the yes from the constructor in the model. With a yes to
        // reporting, places must therefore flow to the history too; with a no, nothing may leave.
        world.word(reporting) = yes;
        world.checkThatAYesIsOne();
        EXPECT_EQ(world.services.get<services::LocationService>()->isReporting(*world.current), yes);
    }
}

}  // namespace
}  // namespace dulm
