/*
 * Uses the settings as their owner would, and checks at the watch and the location service that
 * the changes arrive there. One list controller, taken when the settings open, serves all parts:
 * blocking an app, calendar cards, the watch's switches, location reporting, and at last a walk
 * through the screens behind the rows. Rows are found by what their entry says, scrolled to and
 * tapped. Each part has to end on that list, because the next waits for it to be in front before
 * it touches a row.
 */
#include "app/screens/settings/settings_screen.h"
#include "foundation/config/user_preferences.h"
#include "platform/ui/navigation/navigation_controller.h"
#include "platform/ui/testing/user.h"
#include "simulator/tour/stops.h"
#include "ui/kit/controls/testing/switches.h"
#include "watch_link/settings/settings_manager.h"

namespace dulm::tour {

using SettingsList = std::shared_ptr<JEUSettingsViewController>;

// Null while a transition runs as well as without open settings, so callers that poll take null as
// "not yet" and never get a screen that is still sliding in.
static std::shared_ptr<UIViewController> screenInFront() {
    const auto root = JEUAbstractSettingsViewController::displayedRootController();
    const auto screens = root ? root->navigationController() : nullptr;
    return screens && !screens->transitionCoordinator() ? screens->topViewController() : nullptr;
}

static Result<std::shared_ptr<UITableViewCell>> scrollTo(const SettingsList& list, const NSIndexPath& path) {
    if (!waitUntil([&] { return screenInFront() == list && !UITouchScreen::current().ignoresNewTouches(); }))
        return wentWrong("the settings' list doesn't come back");
    // Without animation the row is in place at once. The layout that follows lets the table make
    // its cells, as it has none to give for a row out of sight.
    list->tableView()->scrollToRowAtIndexPath(path, UITableViewScrollPositionMiddle, false);
    UIScreen::mainScreen().layoutIfNeeded();
    const auto cell = list->tableView()->cellForRowAtIndexPath(path);
    if (!cell) return wentWrong("a row of the settings has no cell");
    return cell;
}

/// Opens what the row leads to, and keeps a picture of it.
static Result<std::shared_ptr<UIViewController>> open(const SettingsList& list, const NSIndexPath& path) {
    const auto cell = scrollTo(list, path);
    if (!cell) return cell.error();
    // The outcome of this wait is dropped: the tap is tried in any case, and the check of `opened`
    // below decides whether it led anywhere.
    waitUntil([&] { return !UITouchScreen::current().ignoresTap(User::middleOf(**cell)); });  // all rows are opened from one place
    User().tap(**cell);
    std::shared_ptr<UIViewController> opened;
    // The list still in front means that the tap hasn't acted yet, and null that the new screen is
    // on its way; both go on waiting.
    waitUntil([&] {
        opened = screenInFront();
        return opened && opened != list && !opened->title().empty();  // it gets one with its view
    });
    if (!opened || opened == list) return wentWrong(format("%@ leads nowhere", (*list->preferenceForPath(path)).at("Name")));
    if (const auto seen = see(opened->title()); !seen) return seen.error();
    return opened;
}

// Relies on the order of the enumerators: whatever is declared from Choice to DrillDownString
// counts as leading to a screen, so a kind put between them is opened by openAll, too.
static bool leadsToScreen(const Dictionary& entry) {
    const auto kind = JEUSettingsViewController::prefType(entry);
    return kind >= JEUSettingsViewController::Choice && kind <= JEUSettingsViewController::DrillDownString;
}

/// All screens behind the rows of that list, and those behind them.
static Result<int> openAll(const SettingsList& list) {
    // Counts depth first. If a list has two such rows, and the first opens a list with three, the
    // inner call returns 3 and this one 1 + 3 + 1 = 5.
    int opened = 0;
    for (size_t section = 0; section < list->tableView()->numberOfSections(); ++section)
        for (size_t row = 0; row < list->tableView()->numberOfRowsInSection(section); ++row) {
            const auto path = NSIndexPath::forRow(row, section);
            if (const auto* entry = list->preferenceForPath(path); !entry || !leadsToScreen(*entry)) continue;
            const auto screen = open(list, path);
            if (!screen) return screen.error();
            ++opened;
            // Only another settings list is searched further; a screen of any other class counts
            // as one. The inner walk ends with its own list in front, so that the "Back" below
            // leaves that list and not a deeper screen.
            if (const auto inner = std::dynamic_pointer_cast<JEUSettingsViewController>(*screen)) {
                const auto more = openAll(inner);
                if (!more) return more.error();
                opened += *more;
            }
            if (const auto back = tap("Back"); !back) return back.error();
        }
    return opened;
}

// Compares one field of the entries, such as "Name" or "Id", and gives the first match from the
// top. Rows without an entry are passed over.
static Result<NSIndexPath> rowWhose(const char* fact, const std::string& is, const SettingsList& list) {
    for (size_t section = 0; section < list->tableView()->numberOfSections(); ++section)
        for (size_t row = 0; row < list->tableView()->numberOfRowsInSection(section); ++row) {
            const auto path = NSIndexPath::forRow(row, section);
            if (const auto* entry = list->preferenceForPath(path); entry && Value(*entry)[fact] == is) return path;
        }
    return wentWrong(format("the settings have no row \"%@\"", is));
}

static Result<> openByName(const SettingsList& list, const char* name) {
    const auto row = rowWhose("Name", name, list);
    if (!row) return row.error();
    const auto opened = open(list, *row);
    return opened ? Result<>() : opened.error();
}

/// Over, and back again.
static Result<> flipSwitchesOfWatch(const SettingsList& list) {
    // Two passes flip a switch over and back, so the preference ends as it began, and both
    // directions are tried.
    for (const auto& one : BXRSettingsManager::sharedSwitches())
        for (int time = 0; time < 2; ++time) {
            const auto isOn = [&] { return BXRUserPreferences::defaultUserPreferences().valueForKey(one.preference).boolean(); };
            // Looked up again on each pass, so that no path from before a flip is used after it.
            const auto row = rowWhose("Id", one.preference, list);
            if (!row) return row.error();
            if (const auto cell = scrollTo(list, *row); !cell) return cell.error();
            const std::string title = list->preferenceForPath(*row)->at("Name").string();
            const auto control = switchOf(title);
            if (!control) return wentWrong(format("there is no switch beside \"%@\"", title));
            // Read before the tap, as it is what the change is measured against. From false, the
            // wait needs true both in the phone's preferences and in the watch's field.
            const bool before = isOn();
            User().tap(*control);
            if (!waitUntil([&] { return isOn() != before && askWatch("settings")[one.field] == Value(!before); }))
                return wentWrong(format("the watch doesn't follow the switch \"%@\"", title));
        }
    return {};
}

// An action and the text it is given. `act` is a plain function pointer, which tap and see fit as
// they are, while a lambda with captures wouldn't.
struct Step {
    Result<> (*act)(const std::string& name);
    const char* name;
};
static Result<> follow(std::initializer_list<Step> steps) {
    // The first failure is returned as it is and the later steps are left out, since they count on
    // the screen that the failed one should have brought.
    for (const Step& step : steps)
        if (const auto done = step.act(step.name); !done) return done;
    return {};
}

static int64_t reportedLocations() { return reportOf("locations")["locations"].int64(); }

/// The user has agreed to it when signing in. Switches it off once locations have come.
static Result<int64_t> reportLocations(const SettingsList& list) {
    constexpr const char* offRow = "kJEUAutomationPrivacyULRSettingDisabling";
    constexpr Duration longEnoughForAnother = 3s;
    const auto changes = [] { return reportOf("locations")["changes"].int64(); };
    // Reporting has to be seen at work first, or the standstill checked at the end would prove
    // nothing.
    if (!waitUntil([] { return reportedLocations() > 0; })) return wentWrong("no location reaches the service");
    // Taken before anything is tapped, so that the service's news can't slip in ahead of the count
    // it is compared with.
    const int64_t changesBefore = changes();
    if (const auto opened = openByName(list, "Location"); !opened) return opened.error();
    if (const auto off = follow({{tap, "Location Reporting"}, {see, offRow}, {tap, offRow}}); !off) return off.error();
    if (!waitUntil([&] { return changes() > changesBefore; }))
        return wentWrong("the service doesn't learn that there are to be no more locations");
    // Counted only now that the service knows. Locations that came in before that are no failure;
    // one more after it is.
    const int64_t reported = reportedLocations();
    // That nothing comes can't be waited for as a condition, so the phone simply runs for this
    // long and the counts are compared.
    Process::current().run(longEnoughForAnother);
    if (reportedLocations() != reported) return wentWrong("locations go on leaving the phone");
    // Two screens were opened on the way here, so it takes two steps back to reach the list.
    if (const auto back = follow({{tap, "Back"}, {tap, "Back"}}); !back) return back.error();
    return reported;
}

// Holds only if the app is the single one blocked; a second entry would make the arrays differ.
static bool watchHasBlocked(const std::string& app) { return askWatch("phonesapps")["blocked"] == Array{app}; }

Seen settings() {
    constexpr const char* blockedApp = "Chatter";
    if (const auto opened = follow({{tap, "Settings"}, {see, "Settings"}}); !opened) return opened.error();
    // Null if no settings are displayed or if their root is of another class; the check below
    // covers both.
    const auto list = std::dynamic_pointer_cast<JEUSettingsViewController>(JEUAbstractSettingsViewController::displayedRootController());
    if (!list) return wentWrong("the home screen doesn't open the settings");

    if (const auto opened = openByName(list, "Blocked app notifications"); !opened) return opened.error();
    if (const auto blocked = follow(
            {{tap, "Add apps to block list"}, {see, blockedApp}, {tap, blockedApp}, {see, blockedApp}, {tap, "Done"}, {see, "Edit"}});
        !blocked)
        return blocked.error();
    if (!waitUntil([] { return watchHasBlocked(blockedApp); })) return wentWrong("the watch goes on showing what was blocked");
    // Takes the app off the list again, and the wait below needs the watch to report an empty
    // list, not just one without this app.
    if (const auto unblocked = follow({{tap, "Edit"}, {see, "Unblock"}, {tap, "Unblock"}, {tap, "Back"}}); !unblocked)
        return unblocked.error();
    if (!waitUntil([] { return askWatch("phonesapps")["blocked"] == Array(); }))
        return wentWrong("the watch doesn't learn of the unblocking");

    if (const auto opened = openByName(list, "Calendar cards"); !opened) return opened.error();
    if (const auto chosen = tap("No calendar event cards"); !chosen) return chosen.error();
    if (!waitUntil([] { return askWatch("organiser")["events"] == Array(); })) return wentWrong("the watch keeps the events");
    // Picks a source of events again, so that the settings aren't left with the cards off.
    if (const auto chosen = follow({{tap, "Quemba calendar event cards"}, {tap, "Back"}}); !chosen) return chosen.error();

    if (const auto flipped = flipSwitchesOfWatch(list); !flipped) return flipped.error();

    const auto reported = reportLocations(list);
    if (!reported) return reported.error();

    const auto opened = openAll(list);
    if (!opened) return opened.error();
    if (const auto closed = tap("Done"); !closed) return closed.error();
    return format(
        "the watch has followed its switches, kept %@ quiet for a while, and shown no events; the history has got %d locations; "
        "the rows lead to %d screens",
        blockedApp, *reported, *opened);
}

}  // namespace dulm::tour
