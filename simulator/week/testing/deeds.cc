/*
 * Acts out what people do with the phone, the watch and the services, and notes what must come of
 * it. A deed first takes back the earlier promises it is about to overturn, then acts by taps, by
 * orders to the watch or directly at a service, and at last promises the outcome, which is checked
 * again much later. Promises are found by their text, so deeds on the same matter must use the
 * same words. A deed returns false when it could not be carried out, and true also when there was
 * nothing for it to do. The table at the end gathers them all.
 */
#include "assistant/client/account_preferences.h"
#include "foundation/config/preference_keys.h"
#include "foundation/config/user_preferences.h"
#include "messages/feedback/common.proto.h"
#include "phone_sources/app_preferences.h"
#include "phone_sources/calendar_controller.h"
#include "platform/calendar/event_store.h"
#include "platform/location/location_service.h"
#include "platform/system/address_book.h"
#include "platform/system/bundle.h"
#include "platform/text/calendar.h"
#include "platform/text/date_formatter.h"
#include "platform/ui/accessibility.h"
#include "simulator/services/assistant_service.h"
#include "simulator/services/feedback_service.h"
#include "simulator/services/location_service.h"
#include "simulator/services/mail_service.h"
#include "simulator/services/search_service.h"
#include "simulator/services/speech_service.h"
#include "simulator/services/testing/other_device.h"
#include "simulator/week/testing/life.h"
#include "sso/resources.h"
#include "ui/kit/controls/testing/switches.h"
#include "watch_faces/transfer/installation_transfer.h"
#include "watch_link/settings/settings_manager.h"

namespace dulm {

// Null for an empty array or for what is no array, so callers needn't check first.
static Value oneOfThem(const Value& array) {
    const auto* all = array.getIf<Array>();
    return all && !all->empty() ? (*all)[randomBelow(uint32_t(all->size()))] : Value();
}

static bool contains(const Value& array, const Value& one) {
    const auto* all = array.getIf<Array>();
    return all && std::ranges::find(*all, one) != all->end();
}

// The watch

static bool showsAnotherFace(Life& life) {
    // The face may be the one that is shown already; then the last condition holds from the start.
    const std::string title = oneOfThem(life.onWatch("faces")["faces"]).string();
    return life.tap("Watch faces") && life.tap(title) && life.eventually([&] { return life.onWatch("faces")["active"] == title; });
}

static bool opensFaceOfStore(Life& life, const char* title) {
    // The page is ready when it has one of the two buttons, and which one tells the caller whether
    // the face is installed.
    return life.does({"Watch faces", "Get more watch faces", title}) &&
           life.eventually([&] { return life.user.find("INSTALL") || life.user.find("UNINSTALL"); });
}

static bool changesFacesOfStore(Life& life) {
    if (!opensFaceOfStore(life, "Dusk")) return false;
    // Taken back only once the page is open: a deed that fails before that has changed nothing,
    // and the old promises still hold.
    life.takeBack("the face Dusk");
    life.takeBack("an installation of Dusk");
    constexpr const char* package = "test.quemba.faces.dusk";
    const bool installs = life.user.find("INSTALL") != nullptr;
    const auto times = [&life](const char* what) { return life.onWatch("faces")[what][package].int64(); };
    // The watch counts over its whole life, so the promises below compare with these numbers.
    const int64_t installed = times("installations"), refused = times("refusals");  // of bytes that came damaged
    // Neither of the two excluded states is enough for a promise: while the package is still being
    // downloaded, the watch need not come to hear of it.
    const auto isOnItsWay = [] {
        const auto status = BXRPkgInstallationTransfer::transferOfPackage(package)->status();
        return status != BXRWatchFaceInstallationStatusNotInstalled && status != BXRWatchFaceInstallationStatusDownloading;
    };
    const bool isPromised =
        installs ? life.tap("INSTALL") && life.eventually(isOnItsWay) : life.does({"UNINSTALL", "OK"}) && life.sees("INSTALL");
    if (isPromised)
        life.promise("the face Dusk",
                     [=, &life] { return contains(life.onWatch("faces")["faces"], "Dusk") == installs || times("refusals") > refused; });
    if (isPromised && installs)
        life.promiseOnce("an installation of Dusk", [=] { return times("installations") + times("refusals") - installed - refused; });
    return isPromised && (!installs || life.sees("UNINSTALL", 2min));
}

/// Whatever comes of it, phone and watch agree in the end.
static bool leavesInstallationHalfDone(Life& life) {
    if (!opensFaceOfStore(life, "Rings")) return false;
    if (life.user.find("INSTALL") ? !life.tap("INSTALL") : !life.does({"UNINSTALL", "OK"})) return false;
    // Somewhere within five seconds, so that the deeds that follow interrupt the transfer at a
    // different stage each time.
    life.run(1ms * life.oneOf(5000));
    // Nothing is taken back for this one: it asks only that the phone's status fits what the watch
    // has, whichever way that went, so later deeds with the same face don't overturn it.
    life.promise("what has begun with the face Rings ends", [&life] {
        const auto status = BXRPkgInstallationTransfer::transferOfPackage("test.quemba.faces.rings")->status();
        const bool isOnWatch = contains(life.onWatch("faces")["faces"], "Rings");
        return status == (isOnWatch ? BXRWatchFaceInstallationStatusInstalled : BXRWatchFaceInstallationStatusNotInstalled);
    });
    return true;
}

/// Whether the watch comes to that state, and not to another.
static bool voiceGets(Life& life, const char* state, const char* deed, const Value& details = {}) {
    life.wearerDoes("voice", deed, details);
    // Without this the watch might still be in the state of the query before, and an old
    // "answered" would pass for the new one.
    life.run(10ms);
    // The result is not looked at: whether the time ran out or the state is a different one, the
    // comparison below tells.
    life.eventually([&] { return life.onWatch("voice")["state"] != "asking" && life.onWatch("voice")["state"] != "confirming"; }, 1min);
    return life.onWatch("voice")["state"] == state;
}

/// Once more when it fails: the first time may only have shown that the service has taken the phone's token back.
static bool asksAloud(Life& life) {
    if (voiceGets(life, "answered", "speak")) return true;
    life.run(5s);
    return voiceGets(life, "answered", "speak");
}

static bool asksInWriting(Life& life) { return voiceGets(life, "answered", "type", Dictionary{{"text", life.newOwnWords("tides")}}); }

/// The second query puts an end to the first, whose answer may come all the same.
static bool asksTwiceAtOnce(Life& life) {
    life.wearerDoes("voice", "speak");
    // Up to three seconds, so that the second query meets the first while it is being spoken, sent
    // or answered.
    life.run(1ms * life.oneOf(3000));
    return asksInWriting(life) && asksAloud(life);
}

static bool dictates(Life& life) {
    return voiceGets(life, "answered", "dictate") && life.onWatch("voice")["words"] == life.services.get<services::SpeechService>()->words;
}

// Null for a guest. Deeds compare these pointers, so each user must be one and the same object
// wherever it is looked up.
static const services::User* currentUser() {
    const auto account = JEUAccount::currentAccount();
    return account ? services::findUser(account->identityUserID()) : nullptr;
}

static bool asksForReminder(Life& life) {
    // The words are new each time, so that the count below can find no reminder but this one.
    const std::string label = life.newOwnWords("water plant");
    if (!voiceGets(life, "answered", "type", Dictionary{{"text", "remind me to " + label}})) return false;
    if (!voiceGets(life, "done", "confirm")) return !currentUser();  // a guest has no reminders
    life.promiseOnce("the reminder to " + label, [&life, label] {
        const Value reminders = life.services.get<services::SearchService>()->report()["reminders"];
        return std::ranges::count(*reminders.getIf<Array>(), Value(label));
    });
    return true;
}

static bool dictatesMail(Life& life) {
    const std::string subject = life.newOwnWords("I am late");
    if (!voiceGets(life, "answered", "type", Dictionary{{"text", "tell Ben " + subject}})) return false;
    if (!voiceGets(life, "done", "confirm")) return !currentUser();  // a guest has no mail
    life.promise("the mail: " + subject, [&life, subject] { return life.services.get<services::MailService>()->timesSent(subject) == 1; });
    return true;
}

static bool fetchesPageOnWatch(Life& life) {
    life.wearerDoes("browser", "fetch");
    return life.eventually([&] { return life.onWatch("browser")["page"] == "Hello, watch!"; });
}

/// The phone takes the report off the watch, and opens the form.
static bool reportsBugOnWatch(Life& life) {
    // Taken before the order, as the counts have to show whether an earlier report was still
    // waiting.
    const Value before = life.onWatch("bugreport");
    const std::string name = replaceAll(life.newWords("bugreport"), " ", "-"), file = name + ".zip";
    life.wearerDoes("bugreport", "send", Dictionary{{"name", name}});
    if (!life.tap("Send")) return false;
    const bool isFirst = before["taken"] == before["written"];  // else this was the form of one that has waited on the watch
    // With 3 written and 2 taken before, the form that opened belongs to the third report, and
    // nothing can be promised about the fourth. That one more is taken holds in either case.
    if (isFirst)
        life.promiseOnce("the watch's " + file, [&life, file] {
            const Value reports = life.services.get<services::FeedbackService>()->report()["reports"];
            return std::ranges::count_if(*reports.getIf<Array>(), [&](const Value& report) { return !report["files"][file].isNull(); });
        });
    return life.eventually([&] { return life.onWatch("bugreport")["taken"].int64() > before["taken"].int64(); });
}

static bool opensLinkFromWatch(Life& life) {
    UIApplication& application = UIApplication::sharedApplication();
    const size_t before = application.openedURLs.size();
    // In the background the application can't open the link at once and has to show a banner; the
    // tap on it must open exactly one address.
    application.enterBackground();
    life.wearerDoes("organiser", "open");
    return life.sees("banner") && life.tap("banner") && life.eventually([&] { return application.openedURLs.size() == before + 1; });
}

// Accounts

constexpr const char *aWord = "the word of ", *aHome = "the home of ";

/// Behind whatever name the phone has been told for that address, if any.
static bool tapsRowOf(Life& life, const services::User& user) {
    return life.eventually([&] {
        for (const auto& element : UIScreenReader::current().elements())
            if (const auto label = element->accessibilityLabel(); label && label->ends_with(user.email)) return life.user.tap(*label);
        return false;
    });
}

static bool signsInOnPages(Life& life, const services::User& user) {
    for (const SignInStep& step : signInSteps(user.email)) {
        // Each step waits for its own element, since the pages load one after the other.
        if (!life.sees(step.tap) || !life.tap(step.tap)) return false;
        if (!step.type.empty() && !life.write(step.type)) return false;
    }
    return true;
}

/// Opens the selector, or for a guest of a phone without accounts the sign-in.
static bool opensAccounts(Life& life) {
    if (!life.tap("Settings")) return false;
    const services::User* const user = currentUser();
    // A user's own row leads to the selector. Without a user there is no such row, and the button
    // to sign in stands in its place.
    return user ? tapsRowOf(life, *user) : life.tap("Sign in");
}

// The removal promises this and a later sign-in takes it back, so both need the same words.
static std::string absenceOf(const std::string& userID) { return "no account of " + userID; }

constexpr const char* whoIsSignedIn = "who is signed in";
static void promiseCurrentUser(Life& life) {
    // The user in the capture is the one of this moment, while the call in the body asks anew at
    // each check. Call it only once the change is through.
    life.promise(whoIsSignedIn, [user = currentUser()] { return currentUser() == user; });
}

std::string Life::newOwnWords(const std::string& about) {
    const std::string words = newWords(about) + " today";  // base64 may tell of the last letter only a part
    // The words are marked as the current user's, so ask for them while the one who is to say them
    // has the phone.
    eyes.marks.add(Eyes::nameOf(currentUser()), "words about " + about, words);
    return words;
}

/// Which is no secret of either.
void Life::goWhereTheyMeet() {
    if (Process::currentIsKilled()) return;
    // Before the phone changes hands both are at the same spot, so that the last place of one
    // can't be taken for a place of the other.
    LocationService::current().replay({{{0, 0}}});
    ApplicationWorld::run(1s);
}

void Life::passPhoneOn() {
    goWhereTheyMeet();
    // Asked again, because the phone may have died during the second that has just passed.
    if (Process::currentIsKilled()) return;
    std::vector<SSOIdentity::Ref> others;
    for (const auto& [id, identity] : serviceInstance<JEUAuthService>()->identities())
        if (services::findUser(id) != currentUser()) others.push_back(identity);
    // A null identity stands for the guest. With Ann signed in and Ben known the choice is between
    // Ben and the guest; a guest on a phone that knows nobody has no choice, and nothing happens.
    if (currentUser()) others.push_back(nullptr);
    if (others.empty()) return;
    const auto next = others[randomBelow(uint32_t(others.size()))];
    serviceInstance<JEUCurrentAccountManager>()->updateCurrentAccountWithIdentity(next, JEUAccountSource::Tests);
    promiseCurrentUser(*this);
}

static bool changesAccount(Life& life) {
    const services::User& after = services::allUsers()[randomBelow(2)];
    if (currentUser() == &after) return true;
    life.takeBack(absenceOf(after.id));
    // Taken back before the first tap, since from then on either user may be the current one, even
    // if the deed breaks off.
    life.takeBack(whoIsSignedIn);
    life.goWhereTheyMeet();
    if (!opensAccounts(life)) return false;
    life.run(1s);
    // Three ways lead on: a known account has a row to tap, an unknown one is added from the list,
    // and when the list is empty the sign-in pages are open already.
    const bool isKnown = JEUAuthService::identityWithID(after.id) != nullptr;
    if (isKnown && !tapsRowOf(life, after)) return false;
    const bool choosesFromList = !serviceInstance<JEUAuthService>()->identities().empty();  // a sign-in may have broken off half way
    if (!isKnown && choosesFromList && !life.tap("Add another account")) return false;
    if (!isKnown && !signsInOnPages(life, after)) return false;
    if (!life.eventually([&] { return currentUser() == &after; })) return false;
    promiseCurrentUser(life);
    return true;
}

static bool handsPhoneOn(Life& life) {
    life.passPhoneOn();
    return true;
}

/// The last one in the list, whoever that is.
static bool removesAccount(Life& life) {
    const auto identities = [] { return serviceInstance<JEUAuthService>()->identities(); };
    const auto before = identities();
    if (before.empty()) return true;
    life.goWhereTheyMeet();
    life.takeBack(whoIsSignedIn);
    // These beginnings name no account, so the promises about those who stay are taken back as
    // well.
    for (const char* about : {"feedback: ", "the watch's bugreport", aWord, aHome})
        life.takeBackAllThatBegin(about);  // what waits goes with the account
    if (!opensAccounts(life) || !life.does({"Manage", "Remove"})) return false;
    if (!life.sees(kSSOAccessibilityIdentifierRemoveAccountConfirmationAlert) || !life.tap("Remove")) return false;
    // On a full disk it comes later, as the phone says, and takes along what is said until then.
    if (!life.eventually([&] { return identities().size() < before.size(); }, 45min)) return false;
    // Who has gone is found by comparison, as the deed didn't choose. The promise needs a copy of
    // the ID, because the map goes with this function.
    for (const auto& [id, identity] : before)
        if (!identities().contains(id))
            life.promise(absenceOf(id),
                         [id = id] { return !JEUAuthService::identityWithID(id) && currentUser() != services::findUser(id); });
    // Somebody else or nobody takes the place of the one removed, and that has to be settled
    // before it is promised.
    life.run(1s);
    promiseCurrentUser(life);
    return true;
}

// What each of them decides

using enum JEUDecision;

// The phone's view, and false for an account it doesn't know; serviceThinks gives the other
// side's.
static bool hasAgreed(const services::User& user, JEUDecision decision) {
    const auto account = serviceInstance<JEUAccountsController>()->accountForIdentityID(user.id);
    return account && account->hasAgreedTo(decision);
}

// Not to be asked about MailCards, which would fall through to the answer about the assistant. The
// callers leave that decision out.
static bool serviceThinks(Life& life, const services::User& user, JEUDecision decision) {
    if (decision == LocationReporting) return services::OtherDevice(life.services, user).doOthersReport();
    if (decision == LocationHistory) return life.services.get<services::LocationService>()->hasHistory(user);
    return life.services.get<services::AssistantService>()->isOptedIn(user);
}

std::string Life::whoThinksWhat() {
    std::string all;
    for (const services::User& user : services::allUsers())
        for (const JEUDecision decision : {LocationReporting, LocationHistory, VeyCards})
            all += format("%@ on %d: phone %@, service %@; ", user.givenName, int(decision), hasAgreed(user, decision) ? "yes" : "no",
                          serviceThinks(*this, user, decision) ? "yes" : "no");
    return all;
}

/// Who has left the assistant gives the phone nothing to do with the service of locations.
static bool isInTouch(const services::User& user, JEUDecision decision) {
    // Only for such a user can the service be expected to share the phone's view; all others are
    // judged by the phone alone.
    return currentUser() == &user && (decision == VeyCards || hasAgreed(user, VeyCards));
}

static std::string wordOn(const services::User& user, JEUDecision decision) {
    // It starts with aWord, by which removesAccount finds these promises.
    return format("%@%@ on question %d", aWord, user.givenName, int(decision));
}

/// A yes may be lost with a phone that dies, or to a service that denies it; a no may not, and after one the service hears of no place.
static void promiseWord(Life& life, const services::User& user, JEUDecision decision, bool yes) {
    const auto placesOf = [&life, &user] { return life.services.get<services::LocationService>()->locationsOf(user).size(); };
    // The number of places and the time are those of the promise. If the service had 7 places when
    // the no was said, it must still have 7 at each later check. The user is held by reference and
    // has to outlive the promise.
    const auto isKept = [&life, &user, decision, yes, placesOf, before = placesOf(), since = life.engine.now()] {
        // A service that talked nonsense after the promise may have denied the yes, so nothing is
        // asked of it any more.
        if (yes && life.lastNonsense >= since) return true;
        const bool isHeard = decision != MailCards && isInTouch(user, decision);
        return hasAgreed(user, decision) == yes && (!isHeard || serviceThinks(life, user, decision) == yes) &&
               (yes || decision == MailCards || placesOf() == before);
    };
    life.promise(wordOn(user, decision), isKept, yes ? Life::WhenWritten : Life::AtOnce);
}

/// Who sees it that way already, for it was just said elsewhere, taps nothing.
static bool turns(Life& life, const char* title, bool on) {
    if (!life.sees(title)) return false;
    // The switch is looked up only after its title is on the screen, and tapped only when it
    // stands the other way, since a tap always reverses it.
    const auto shown = switchOf(title);
    if (shown->isOn() != on) life.user.tap(*shown);
    return true;
}

static bool says(Life& life, JEUDecision decision, bool yes) {
    if (!life.tap("Settings")) return false;
    if (decision == MailCards) return life.tap("Email cards…") && turns(life, "Rich Zirpo cards", yes);
    // A yes to the cards goes through the page that invites to them, while a no is said with the
    // switch behind the same row.
    if (decision == VeyCards && yes) return life.does({"Vey cards, Off", "kJEUAutomationVeyOptInYesImInButton"});
    if (decision == VeyCards) return life.tap("Vey cards, On") && turns(life, "Vey cards", false);
    const bool isAskedAgain = decision == LocationHistory && !yes;
    return life.does({"Location, O…", decision == LocationHistory ? "Location History" : "Location Reporting", yes ? "On" : "Off"}) &&
           (!isAskedAgain || life.tap("Turn off"));
}

/// Who wants no assistant isn't asked about locations; who does has agreed to those, too.
static bool changesItsMind(Life& life) {
    const services::User* const user = currentUser();
    if (!user) return true;
    const JEUDecision decision =
        std::array{VeyCards, MailCards, LocationReporting, LocationHistory}[life.oneOf(hasAgreed(*user, VeyCards) ? 4 : 2)];
    const bool yes = !hasAgreed(*user, decision);
    std::vector decided{decision};
    // The two questions of location hang on this one, so their promises have to go along with it.
    if (decision == VeyCards) decided.insert(decided.end(), {LocationReporting, LocationHistory});
    for (const JEUDecision one : decided) life.takeBack(wordOn(*user, one));
    life.note(format("  %@ says %@ to question %d", user->givenName, yes ? "yes" : "no", int(decision)));
    (void)says(life, decision, yes);  // the phone may hear on the way that the same was just said elsewhere, and ask no more
    // This is the real test of the deed, not whether all the taps succeeded.
    if (!life.eventually([&] { return hasAgreed(*user, decision) == yes; }, 2s)) return false;
    life.run(1s);  // for what is on its way
    for (const JEUDecision one : decided)
        if (yes || one == decision) promiseWord(life, *user, one, yes);
    return true;
}

/// Who has left the assistant elsewhere.
bool Life::hasHeardOfOptOut() {
    const services::User* const user = currentUser();
    // True as well when there is nothing to hear: for a guest, for who has left on the phone
    // already, and while the service still counts the user in.
    return !user || !hasAgreed(*user, VeyCards) || serviceThinks(*this, *user, VeyCards);
}

/// Whom the service of locations tells of a no with each place that comes.
static bool sendsPlaces(const services::User& user) {
    // All three are needed. If one is missing, or somebody else has the phone, no place goes out
    // from which the phone could learn of the no.
    const auto agrees = [&](JEUDecision decision) { return hasAgreed(user, decision); };
    return currentUser() == &user && std::ranges::all_of(std::array{VeyCards, LocationReporting, LocationHistory}, agrees);
}

/// On another device of theirs or a web page, whoever has the phone meanwhile. A no counts there as if it had been said on the phone.
static bool changesAccountElsewhere(Life& life) {
    using services::OtherDevice;
    // Where there is no decision, the phone keeps no answer of its own that could be checked, and
    // the deed ends without a promise.
    constexpr struct {
        const char* what;
        std::optional<JEUDecision> decision;
        void (OtherDevice::*turn)(bool on);
    } changes[] = {
        {"where the others have been", LocationReporting, &OtherDevice::setReportingOfOthers},
        {"where that device has been", {}, &OtherDevice::setReporting},
        {"the location history", LocationHistory, &OtherDevice::setHistory},
        {"the Vey cards", VeyCards, &OtherDevice::setOptedIn},
        {"the weather card", {}, &OtherDevice::setWeatherCard},
        {"everybody's pictures", {}, &OtherDevice::setPictures},
        {"all plans", {}, &OtherDevice::setPlans},
    };
    const services::User& user = services::allUsers()[life.oneOf(2)];
    const auto& [what, decision, turn] = changes[life.oneOf(std::size(changes))];
    const bool on = randomBelow(2);
    OtherDevice device(life.services, user);
    (device.*turn)(on);
    life.note(format("  %@ turns %@ %@", user.givenName, what, on ? "on" : "off"));
    life.hearsLater();
    if (!decision) return true;
    // Whatever was promised about this question on the phone may be overturned by what was said
    // elsewhere, by a yes no less than by a no.
    life.takeBack(wordOn(user, *decision));
    if (on) return true;  // which the phone may take for its own
    const auto isKept = [&life, &user, decision = *decision] {
        // The service must not be talked back into a yes. For the locations the phone must also
        // have stopped sending places; for the cards hasHeardOfOptOut looks at the phone's side.
        return !serviceThinks(life, user, decision) && (decision == VeyCards || !sendsPlaces(user));
    };
    life.promise(wordOn(user, *decision), isKept, Life::AtOnce);
    return true;
}

/// Perhaps on another device, of which the phone hears when it asks for the settings.
static bool hasLeftAssistant(Life& life, const services::User& user) {
    return !life.services.get<services::AssistantService>()->isOptedIn(user);
}

/// As the account has them now, whoever has changed them.
static bool looksAtCards(Life& life) {
    const services::User* const user = currentUser();
    if (!user || !hasAgreed(*user, VeyCards)) return true;
    const auto isUpToDate = [&] {
        const Value settings = life.services.get<services::AssistantService>()->report()[user->id]["settings"];
        // Looked up anew at each try, because the switch may not be there yet, or may be replaced
        // when the settings arrive.
        const auto shown = switchOf("Weather");
        return shown && shown->isOn() == settings[kJEUPrefQuembaVeyWeather].boolean();
    };
    // The way to the switch may be gone because the user has left the assistant elsewhere. That
    // excuses the failure, and nothing else does.
    return (life.does({"Settings", "Vey cards, On", "Weather"}) && life.eventually(isUpToDate)) || hasLeftAssistant(life, *user);
}

/// The settings are the account's, and the assistant's service keeps them.
static bool movesHouse(Life& life) {
    const services::User* const user = currentUser();
    const auto settings = JEUVeyAccountPreferences::ofAccount(JEUAccount::currentAccount());
    // Until the settings have come from the service there is no home to change.
    if (!settings || !settings->hasServerConfiguration()) return true;
    const std::string address = life.newOwnWords("Harbour Road"), about = aHome + user->givenName;
    life.takeBack(about);
    constexpr const char* home = kJEUPrefQuembaVeyTrafficLocationsHome;
    // Set directly and not typed; the page is then opened to see that it shows the new address.
    BXRUserPreferences::defaultUserPreferences().setValue(address, home);
    if (!life.does({"Settings", "Vey cards, On", ("Home, " + address).c_str()})) return hasLeftAssistant(life, *user);
    const auto isAtService = [&life, user, address] {
        return life.services.get<services::AssistantService>()->report()[user->id]["home"] == Value(address);
    };
    // It binds only while the same user has the phone and the assistant; otherwise nobody is there
    // to carry the address over.
    life.promise(about, [=] { return currentUser() != user || !hasAgreed(*user, VeyCards) || isAtService(); });
    // When that fails the phone says so, and shows the old home again.
    const auto isTakenBack = [&] { return currentUser() == user && settings->objectForKeyedSubscript(home) != Value(address); };
    // Three ends are possible. At the service the deed is done; after ten minutes with neither
    // sign it also returns true, and the promise stays to be checked later; only an address that
    // was taken back ends the promise and the deed.
    if (!life.eventually([&] { return isTakenBack() || isAtService(); }, 10min) || isAtService()) return true;
    life.takeBack(about);
    return false;
}

// Settings that phone and watch share

static bool isOn(const BXRSharedSwitch& one) { return BXRUserPreferences::defaultUserPreferences().valueForKey(one.preference).boolean(); }

static bool isOnOnWatch(Life& life, const BXRSharedSwitch& one) { return life.onWatch("settings")[one.field].boolean(); }

static std::string titleOf(const BXRSharedSwitch& one) {
    for (const Value& group : BXRUserPreferences::defaultUserPreferences().preferencesConfig())
        if (const auto* rows = group["Children"].getIf<Array>())
            for (const Value& row : *rows)
                if (row["Id"] == one.preference) return row["Name"].string();
    // No row bears such a title, so the tap will fail, and this text says why.
    return format("%@, which isn't among the first settings", one.preference);
}

/// When both have changed it while they were apart, the watch's version holds.
static void promiseSwitch(Life& life, const BXRSharedSwitch& one, bool isContested) {
    // A switch that was on at the watch and off at the phone is contested: either value may win,
    // as long as both sides end with the same. Otherwise it must also be the one that holds now.
    life.promise(one.preference, [&life, &one, isContested, promised = isOn(one)] {
        return isOn(one) == isOnOnWatch(life, one) && (isContested || isOn(one) == promised);
    });
}

static const BXRSharedSwitch& anySwitch() {
    const auto all = BXRSettingsManager::sharedSwitches();
    return all[Life::oneOf(all.size())];
}

static bool flipsSwitch(Life& life) {
    const auto& one = anySwitch();
    const std::string title = titleOf(one);
    // Compared before the flip, since afterwards the two differ in any case until the change has
    // travelled.
    const bool before = isOn(one), isContested = before != isOnOnWatch(life, one);
    life.takeBack(one.preference);
    if (!life.does({"Settings", title.c_str()})) return false;  // which only scrolls there
    life.user.tap(*switchOf(title));
    if (!life.eventually([&] { return isOn(one) != before; }, 2s)) return false;
    promiseSwitch(life, one, isContested);
    return true;
}

static bool flipsSwitchOnWatch(Life& life) {
    const auto& one = anySwitch();
    // Without a link the order might lead to nothing that the phone could show in time, so the
    // deed counts as done.
    if (!life.wrist().watch->isIntroduced()) return true;
    const bool before = isOnOnWatch(life, one), isContested = before != isOn(one);
    life.takeBack(one.preference);
    life.wearerDoes("settings", "flip", Dictionary{{"name", one.field}});
    // Both sides have to show the change before anything is promised, as the promise takes its
    // value from the phone.
    if (!life.eventually([&] { return isOn(one) != before && isOnOnWatch(life, one) != before; })) return false;
    promiseSwitch(life, one, isContested);
    return true;
}

/// A new watch brings its own faces, and its word holds where the two differ.
static bool pairsNewWatch(Life& life, const std::string& name) {
    // The new watch's faces and switches may differ from all that was promised with the old one.
    // The promise about Rings can stay, for it only compares the two sides.
    for (const char* about : {"the face Dusk", "an installation of Dusk"}) life.takeBack(about);
    for (const auto& one : BXRSettingsManager::sharedSwitches()) life.takeBack(one.preference);
    return life.pairs(name);
}

static bool wearsOtherWatch(Life& life) { return pairsNewWatch(life, life.wrist().watch->name == "watch" ? "other" : "watch"); }

static bool resetsWatch(Life& life) {
    life.listenTo(life.resetWatch());
    // The name stays the same, but an emptied watch is paired like a new one.
    return pairsNewWatch(life, life.wrist().watch->name);
}

// Settings of the phone

static bool sendsFeedback(Life& life) {
    const std::string words = life.newOwnWords("My watch is late, by");
    if (!life.does({"Settings", "Send feedback", "Write your feedback"}) || !life.write(words) || !life.does({"Preview", "Send"}))
        return false;
    life.promiseOnce("feedback: " + words, [&life, words] {
        // The words are new each time, so a report that was sent again after a failure would be
        // counted twice here.
        const auto reports = life.services.get<services::FeedbackService>()->reports;
        return std::ranges::count_if(reports, [&](const auto& report) { return report->commonData()->description_p() == words; });
    });
    return true;
}

static int64_t chosenCalendar() {
    return BXRUserPreferences::defaultUserPreferences().valueForKey(kJEUPrefTessalineCalendarNotifications).int64();
}

static bool choosesCalendar(Life& life) {
    // The index is also the value of CalendarChoice and of the stored preference, so the titles
    // have to keep that order.
    constexpr const char* choices[] = {"Apple calendar event cards", "Quemba calendar event cards", "No calendar event cards"};
    // The six numbers 0 to 5 become 0, 1, 2, 0, 1, 0: the first calendar three times in six, the
    // second twice, none at all once.
    const int choice = int(randomBelow(6) % 5 % 3);                                        // mostly one that has events
    if (CalendarChoice(choice) == CalendarChoice::Account && !currentUser()) return true;  // a guest has none
    life.takeBack("the chosen calendar");
    if (!life.does({"Settings", "Calendar cards…", choices[choice]})) return false;
    life.promise("the chosen calendar", [choice] { return chosenCalendar() == choice; });
    return true;
}

static Array blockedApps() {
    Array names;
    for (const auto& [id, app] : BXRAppPreferencesUtil::appRecordsByBundleId())
        if (app->isMuted()) names.push_back(app->displayName());
    return names;
}

static bool blocksOrUnblocksApp(Life& life) {
    const Array before = blockedApps();
    life.takeBack("the blocked applications");
    if (!life.does({"Settings", "Blocked app notifications…"})) return false;
    // With an empty list one application is added, otherwise one is let go, so the deed always
    // changes something and the comparison below can see it.
    if (before.empty() ? !life.does({"Add apps to block list", "Chatter", "Done"}) : !life.does({"Edit", "Unblock"})) return false;
    if (!life.eventually([&] { return blockedApps() != before; }, 2s)) return false;
    // The list is the one of this moment, and the watch must name the same applications in the
    // same order.
    life.promise("the blocked applications",
                 [&life, now = blockedApps()] { return blockedApps() == now && life.onWatch("phonesapps")["blocked"] == Value(now); });
    return true;
}

// What the phone's other applications write, and this one reads

static bool isWritten(const std::string& text, const std::string& folder, const char* name) {
    return bool(NSFileManager::defaultManager().write(Data(text), pathAppending(folder, name)));
}

/// In place of the appointment before.
static bool makesAppointment(Life& life) {
    const std::string title = life.newWords("Dentist");
    // It starts within the next two hours, at most 119 minutes from now, and lasts from 30 to 329
    // minutes, so it may well begin or end after midnight.
    const Date start = Date::now() + 60 * double(randomBelow(120)), end = start + 60 * double(30 + randomBelow(300));
    NSDateFormatter moment;
    moment.setDateFormat("yyyyMMdd'T'HHmmss'Z'");
    // The Z in the pattern is only a letter; it is true because the formatter works in UTC.
    moment.setTimeZone(NSTimeZone::utc());
    const std::string event = format("BEGIN:VEVENT\nUID:dentist@example.test\nSUMMARY:%@\nDTSTART:%@\nDTEND:%@\nEND:VEVENT\n", title,
                                     moment.stringFromDate(start), moment.stringFromDate(end));
    life.takeBack("the appointment");
    if (!isWritten("BEGIN:VCALENDAR\n" + event + "END:VCALENDAR\n", EKEventStore::folder(), "Dentist.ics")) return false;
    const auto isShownInTime = [&life, title, start, end] {
        const Date now = Date::now();
        const auto today = NSCalendar::currentCalendar().rangeOfUnit(NSCalendarUnitDay, now);
        // Outside these bounds the promise asks nothing. Made at 23:00 for 00:30, the appointment
        // isn't due until midnight, must be shown from then on, and is free again once it is over.
        const bool isDue = chosenCalendar() == int(CalendarChoice::Phone) && now < end && start < today.start + today.length;
        return !isDue || contains(life.onWatch("organiser")["events"], title);
    };
    life.promise("the appointment", isShownInTime);
    return life.eventually(isShownInTime);
}

/// Who takes the place of the one before.
static bool meetsSomebody(Life& life) {
    const std::string name = life.newWords("Kim");
    life.takeBack("the new contact");
    // The UID changes with the name but the file does not, so writing it is what removes the
    // contact before.
    if (!isWritten(format("BEGIN:VCARD\nVERSION:3.0\nUID:%@\nFN:%@\nN:;%@;;;\nTEL:+1 202 555 0199\nEND:VCARD\n", name, name, name),
                   ABAddressBook::folder(), "Met.vcf"))
        return false;
    const auto isAlone = [&life, name] {
        const Value people = life.onWatch("organiser")["people"];
        // Exactly one Kim, and the right one: a count of two means that the watch has kept the one
        // before.
        return std::ranges::count_if(*people.getIf<Array>(), [](const Value& one) { return one.string().starts_with("Kim"); }) == 1 &&
               contains(people, name);
    };
    life.promise("the new contact", isAlone);
    return life.eventually(isAlone);
}

// Out and about

static bool goesForAWalk(Life&) {
    Track track;
    // Four places, 900 seconds apart, at 0, 900, 1800 and 2700 seconds: the walk goes on for 45
    // minutes while other deeds follow. The places are those of whoever has the phone now.
    for (int number = 0; number < 4; ++number) track.push_back({Eyes::placeOf(currentUser(), number), number * 900.0});
    LocationService::current().replay(track);
    return true;
}

static bool readsAboutLocation(Life& life) { return life.does({"More", "About location"}) && life.sees("Who sees it?"); }

static bool turnsPhone(Life& life) {
    life.user.rotate(UIInterfaceOrientation(1 + randomBelow(4)));  // not every way is up for the application
    return true;
}

const std::vector<Life::Deed>& Life::deeds() {
    // The functions above are local to this file, so a new deed can be reached from outside only
    // through a row here.
    static const std::vector<Deed> table{
        // clang-format off
        {"lets the watch show another face", 3, showsAnotherFace},
        {"installs or removes a face", 2, changesFacesOfStore},
        {"leaves an installation half done", 2, leavesInstallationHalfDone},
        {"asks the watch aloud", 3, asksAloud},
        {"types a query on the watch", 2, asksInWriting},
        {"asks twice at once", 2, asksTwiceAtOnce},
        {"dictates to the watch", 1, dictates},
        {"asks for a reminder", 2, asksForReminder},
        {"dictates a mail", 2, dictatesMail},
        {"fetches a page on the watch", 1, fetchesPageOnWatch},
        {"reports a bug of the watch", 1, reportsBugOnWatch},
        {"opens a link that comes from the watch", 1, opensLinkFromWatch},
        {"changes the account", 2, changesAccount},
        {"hands the phone on", 4, handsPhoneOn},
        {"removes an account", 1, removesAccount},
        {"changes its mind", 4, changesItsMind},
        {"changes the account elsewhere", 5, changesAccountElsewhere},
        {"looks at the assistant's cards", 1, looksAtCards},
        {"moves house", 2, movesHouse},
        {"flips a switch", 3, flipsSwitch},
        {"flips a switch on the watch", 2, flipsSwitchOnWatch},
        {"wears the other watch", 1, wearsOtherWatch},
        {"resets the watch", 1, resetsWatch},
        {"chooses a calendar", 1, choosesCalendar},
        {"blocks or unblocks an application", 2, blocksOrUnblocksApp},
        {"sends feedback", 2, sendsFeedback},
        {"makes an appointment", 2, makesAppointment},
        {"meets somebody", 1, meetsSomebody},
        {"goes for a walk", 2, goesForAWalk},
        {"reads about location", 1, readsAboutLocation},
        {"turns the phone", 1, turnsPhone},
        // clang-format on
    };
    return table;
}

}  // namespace dulm
