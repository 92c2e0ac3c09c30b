#include "foundation/config/preference_keys.h"
#include "foundation/config/user_preferences.h"
#include "messages/feedback/common.proto.h"
#include "phone_sources/app_preferences.h"
#include "platform/location/location_service.h"
#include "platform/system/bundle.h"
#include "simulator/services/feedback_service.h"
#include "simulator/services/search_service.h"
#include "simulator/week/testing/life.h"
#include "ui/kit/controls/testing/switches.h"
#include "watch_faces/transfer/installation_transfer.h"

namespace dulm {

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
    const std::string title = oneOfThem(life.onWatch("faces")["faces"]).string();
    return life.tap("Watch faces") && life.tap(title) && life.eventually([&] { return life.onWatch("faces")["active"] == title; });
}

static bool changesFacesOfStore(Life& life) {
    if (!life.does({"Watch faces", "Get more watch faces", "Dusk"})) return false;
    if (!life.eventually([&] { return life.user.find("INSTALL") || life.user.find("UNINSTALL"); })) return false;
    life.takeBack("the face Dusk");
    const bool installs = life.user.find("INSTALL") != nullptr;
    const auto isOnItsWay = [] {
        const auto status = BXRPkgInstallationTransfer::transferOfPackage("test.quemba.faces.dusk")->status();
        return status != BXRWatchFaceInstallationStatusNotInstalled && status != BXRWatchFaceInstallationStatusDownloading;
    };
    const bool isPromised =
        installs ? life.tap("INSTALL") && life.eventually(isOnItsWay) : life.does({"UNINSTALL", "OK"}) && life.sees("INSTALL");
    if (isPromised)
        life.promise("the face Dusk", [&life, installs] { return contains(life.onWatch("faces")["faces"], "Dusk") == installs; });
    return isPromised && (!installs || life.sees("UNINSTALL", 2min));
}

/// Whether the watch comes to that state, and not to another.
static bool voiceGets(Life& life, const char* state, const char* deed, const Value& details = {}) {
    life.wearerDoes("voice", deed, details);
    life.run(10ms);
    life.eventually([&] { return life.onWatch("voice")["state"] != "asking" && life.onWatch("voice")["state"] != "confirming"; }, 1min);
    return life.onWatch("voice")["state"] == state;
}

/// Once more when it fails: the first time may only have shown that the service has taken the phone's token back.
static bool asksAloud(Life& life) {
    if (voiceGets(life, "answered", "speak")) return true;
    life.run(5s);
    return voiceGets(life, "answered", "speak");
}

static bool asksInWriting(Life& life) { return voiceGets(life, "answered", "type", Dictionary{{"text", life.newWords("tides")}}); }

static const services::User* currentUser() {
    const auto account = JEUAccount::currentAccount();
    return account ? services::findUser(account->identityUserID()) : nullptr;
}

static bool asksForReminder(Life& life) {
    const std::string label = life.newWords("water plant");
    if (!voiceGets(life, "answered", "type", Dictionary{{"text", "remind me to " + label}})) return false;
    if (!voiceGets(life, "done", "confirm")) return !currentUser();  // a guest has no reminders
    life.promise("the reminder to " + label,
                 [&life, label] { return contains(life.services.get<services::SearchService>()->report()["reminders"], label); });
    return true;
}

static bool fetchesPageOnWatch(Life& life) {
    life.wearerDoes("browser", "fetch");
    return life.eventually([&] { return life.onWatch("browser")["page"] == "Hello, watch!"; });
}

/// The phone takes the report off the watch, and opens the form.
static bool reportsBugOnWatch(Life& life) {
    const Value before = life.onWatch("bugreport");
    const std::string file = format("bugreport-%lld.zip", before["written"].int64() + 1);
    life.wearerDoes("bugreport", "send");
    if (!life.tap("Send")) return false;
    life.promise("the watch's " + file, [&life, file] {
        const Value reports = life.services.get<services::FeedbackService>()->report()["reports"];
        return std::ranges::any_of(*reports.getIf<Array>(), [&](const Value& report) { return !report["files"][file].isNull(); });
    });
    return life.eventually([&] { return life.onWatch("bugreport")["taken"].int64() > before["taken"].int64(); });
}

static bool opensLinkFromWatch(Life& life) {
    UIApplication& application = UIApplication::sharedApplication();
    const size_t before = application.openedURLs.size();
    application.enterBackground();
    life.wearerDoes("organiser", "open");
    return life.sees("banner") && life.tap("banner") && life.eventually([&] { return application.openedURLs.size() == before + 1; });
}

// Accounts

static std::string nameOfRow(const services::User& user) { return format("%@, %@", user.fullName(), user.email); }

static bool signsInOnPages(Life& life, const services::User& user) {
    for (const SignInStep& step : signInSteps(user.email)) {
        if (!life.sees(step.tap) || !life.tap(step.tap)) return false;
        if (!step.type.empty() && !life.write(step.type)) return false;
    }
    return true;
}

static bool changesAccount(Life& life) {
    const services::User* before = currentUser();
    const services::User& after = services::allUsers()[randomBelow(2)];
    if (before == &after) return true;
    if (!life.tap("Settings")) return false;
    const bool hasName = before && !JEUAccount::currentAccount()->profileName().empty();  // not before the service has told it
    if (!life.tap(hasName ? nameOfRow(*before) : before ? before->email : "Sign in")) return false;
    life.run(1s);
    const bool isKnown = JEUAuthService::identityWithID(after.id) != nullptr;
    if (isKnown && !life.tap(nameOfRow(after))) return false;
    const bool choosesFromList = !serviceInstance<JEUAuthService>()->identities().empty();  // a sign-in may have broken off half way
    if (!isKnown && choosesFromList && !life.tap("Add another account")) return false;
    if (!isKnown && !signsInOnPages(life, after)) return false;
    return life.eventually([&] { return currentUser() == &after; });
}

// Settings

static bool flipsSwitch(Life& life) {
    constexpr std::pair<const char*, const char*> switches[] = {{"Tilt to wake screen", kJEUPrefTessalineTiltToWake},
                                                                {"Always-on screen", kJEUPrefTessalineAlwaysOnScreen},
                                                                {"Card previews", kJEUPrefTessalineCardPreviews}};
    const auto& [name, key] = switches[randomBelow(3)];
    const auto isOn = [key = key] { return BXRUserPreferences::defaultUserPreferences().valueForKey(key).boolean(); };
    const bool before = isOn();
    life.takeBack(name);
    if (!life.does({"Settings", name})) return false;  // which only scrolls there
    life.user.tap(*switchOf(name));
    if (!life.eventually([&] { return isOn() != before; }, 2s)) return false;
    life.promise(name, [isOn, before] { return isOn() != before; });
    return true;
}

static bool sendsFeedback(Life& life) {
    const std::string words = life.newWords("My watch is late, by");
    if (!life.does({"Settings", "Send feedback", "Write your feedback"}) || !life.write(words) || !life.does({"Preview", "Send"}))
        return false;
    life.promise("feedback: " + words, [&life, words] {
        const auto reports = life.services.get<services::FeedbackService>()->reports;
        return std::ranges::any_of(reports, [&](const auto& report) { return report->commonData()->description_p() == words; });
    });
    return true;
}

static bool choosesCalendar(Life& life) {
    constexpr const char* choices[] = {"Apple calendar event cards", "Quemba calendar event cards", "No calendar event cards"};
    const int choice = int(randomBelow(3));
    life.takeBack("the chosen calendar");
    if (!life.does({"Settings", "Calendar cards…", choices[choice]})) return false;
    life.promise("the chosen calendar", [choice] {
        return BXRUserPreferences::defaultUserPreferences().valueForKey(kJEUPrefTessalineCalendarNotifications).int64() == choice;
    });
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
    if (before.empty() ? !life.does({"Add apps to block list", "Chatter", "Done"}) : !life.does({"Edit", "Unblock", "Done"})) return false;
    if (!life.eventually([&] { return blockedApps() != before; }, 2s)) return false;
    life.promise("the blocked applications",
                 [&life, now = blockedApps()] { return blockedApps() == now && life.onWatch("phonesapps")["blocked"] == Value(now); });
    return true;
}

// Out and about

static bool goesForAWalk(Life&) {
    const auto gpx = NSFileManager::defaultManager().read(NSBundle::mainBundle().resourcePath + "/Simulator/walk.gpx");
    const auto track = gpx ? trackFromGPX(*gpx) : gpx.error();
    if (track) LocationService::current().replay(*track);
    return bool(track);
}

static bool readsAboutLocation(Life& life) { return life.does({"More", "About location"}) && life.sees("Who sees it?"); }

static bool turnsPhone(Life& life) {
    life.user.rotate(UIInterfaceOrientation(1 + randomBelow(4)));  // not every way is up for the application
    return true;
}

const std::vector<Life::Deed>& Life::deeds() {
    static const std::vector<Deed> table{
        // clang-format off
        {"lets the watch show another face", 3, showsAnotherFace},
        {"installs or removes a face", 2, changesFacesOfStore},
        {"asks the watch aloud", 3, asksAloud},
        {"types a query on the watch", 2, asksInWriting},
        {"asks for a reminder", 2, asksForReminder},
        {"fetches a page on the watch", 1, fetchesPageOnWatch},
        {"reports a bug of the watch", 1, reportsBugOnWatch},
        {"opens a link that comes from the watch", 1, opensLinkFromWatch},
        {"changes the account", 2, changesAccount},
        {"flips a switch", 3, flipsSwitch},
        {"chooses a calendar", 1, choosesCalendar},
        {"blocks or unblocks an application", 2, blocksOrUnblocksApp},
        {"sends feedback", 2, sendsFeedback},
        {"goes for a walk", 2, goesForAWalk},
        {"reads about location", 1, readsAboutLocation},
        {"turns the phone", 1, turnsPhone},
        // clang-format on
    };
    return table;
}

}  // namespace dulm
