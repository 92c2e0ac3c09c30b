/*
 * Builds a settings list out of nested dictionaries and answers the taps, switches and typing in
 * it. list() turns the children of each section into rows and remembers, in entriesOfRows_ and
 * keys_, which entry and which key belong to them; enabling, scrolling and typed text find their
 * way back through these. A row takes its value from its entry when it is built, so a flipped
 * switch ends in a reload instead of an edit of one row. A drill-down opens a named screen or
 * another list of this class, made from the entry's own children.
 */
#include "app/screens/settings/settings_screen.h"

#include "accounts/current_account_manager.h"
#include "analytics/gateway/launch_exit_reason.h"
#include "app/screens/settings/choice_screen.h"
#include "app/screens/settings/entry.h"
#include "app/screens/settings/link_address.h"
#include "app/screens/settings/oss_licenses.h"
#include "app/screens/settings/rows.h"
#include "app/screens/settings/vocabulary.h"
#include "assistant/client/account_preferences.h"
#include "assistant/location/location_manager.h"
#include "foundation/categories/collections.h"
#include "foundation/config/flags.h"
#include "foundation/config/user_preferences.h"
#include "foundation/logging/app_version.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/application.h"
#include "platform/system/notification_center.h"
#include "platform/text/strings_table.h"
#include "ui/framework/links/external_url_launcher.h"

namespace dulm {

// Tags start here: a tag minus firstTag is a place in keys_, so 10002 stands for keys_[2].
constexpr int64_t firstTag = 10000;

static BXRUserPreferences& userPreferences() { return BXRUserPreferences::defaultUserPreferences(); }

std::shared_ptr<JEUSettingsViewController> JEUSettingsViewController::rootInstance() {
    return make<JEUSettingsViewController>(userPreferences().preferencesConfig(), localizedStringForKey("Settings", "Settings"));
}

JEUSettingsViewController::JEUSettingsViewController(Array sections, const std::string& title) : preferences_(std::move(sections)) {
    setTitle(title);
}

void JEUSettingsViewController::didMake() {
    JEUAbstractSettingsViewController::didMake();
    // What a row says may depend on the account, its agreement, a preference or the location
    // permission, and some of these can change while the app is in the background. Each of these
    // events therefore reloads the whole list.
    for (const char* change : {kJEUCurrentAccountDidChange, kJEUAccountDecisionsDidChange, kJEUPrefDidChangeNotification,
                               JEUVeyAccountPreferencesDidChangeNotification, kJEUPrefSettingsControllerNeedsRefreshNotification,
                               kJEULocationManagerAuthorizationDidChangeNotification, UIApplicationWillEnterForegroundNotification})
        NSNotificationCenter::defaultCenter().addObserver(this, change, nullptr, [this](auto&) { reloadList(); });
    // Notes the time just for a launch that the user started; other reasons leave the stored time
    // as it is.
    AddAppLaunchExitReasonCallback(weakly(this, [](BXEAppLaunchReason reason, BXEAppExitReason) {
        if (reason == BXEAppLaunchReason::UserInitiated)
            NSUserDefaults::standardUserDefaults().setObject(Date::now().since1970(), "kBXEColdLaunchTimeIntervalUserDefaultsKey");
    }));
}

void JEUSettingsViewController::setPreferences(Array sections) {
    preferences_ = std::move(sections);
    reloadList();
}

void JEUSettingsViewController::viewDidLoad() {
    JEUAbstractSettingsViewController::viewDidLoad();
    tableView()->setAccessibilityIdentifier("kJEUAutomationSettingsTable");
    setRespondsToKeyboardEvents(true);
}

void JEUSettingsViewController::viewDidAppear(bool animated) {
    JEUAbstractSettingsViewController::viewDidAppear(animated);
    reloadList();  // the screen behind a row may have changed what the row says of it
}

// The rows

static const Array& childrenOf(const Value& entry) {
    // Shared and empty, so that a reference can be returned even where there are no children; a
    // local array would be gone by then. Otherwise the reference points into the entry and lasts
    // as long as it does.
    static const Array none;
    const auto* children = entry["Children"].getIf<Array>();
    return children ? *children : none;
}

// Builds the list in its flat form: a text opens a section, and the rows after it belong to it.
// Each section of preferences_ gets a title and a list of entries, even if no row is left, so that
// the section numbers match the places in preferences_ that sectionAt() uses.
TableViewModel::List JEUSettingsViewController::list() {
    TableViewModel::List list;
    entriesOfRows_.clear();
    keys_.clear();
    for (const Value& section : preferences_) {
        const size_t title = list.size();
        list.emplace_back(localizedInfoString(section).value_or(""));
        auto& entries = entriesOfRows_.emplace_back();
        for (const Value& child : childrenOf(section)) {
            const auto* entry = child.getIf<Dictionary>();
            if (!entry) continue;
            // Counts the ids so far, hidden or not. With A, a hidden B and C the tags are 10000,
            // 10001 and 10002, and C stays 10002 when B appears, so a field made before a reload
            // still saves under its own key.
            const int64_t tag = firstTag + int64_t(keys_.size());
            if (const auto id = idOfEntry(*entry)) keys_.push_back(*id);  // hidden ones, too: a row keeps its tag
            const Row row = obtainObjectForPreference(*entry, tag);
            if (!row) continue;
            list.emplace_back(row);
            entries.push_back(*entry);
        }
        if (entries.empty()) list[title] = "";  // which would stand alone
    }
    return list;
}

// Null for a path that the last list() didn't fill. The result points into entriesOfRows_ and must
// not be used after the next list().
const Dictionary* JEUSettingsViewController::preferenceForPath(const NSIndexPath& path) const {
    if (path.section() >= entriesOfRows_.size() || path.row() >= entriesOfRows_[path.section()].size()) return nullptr;
    return &entriesOfRows_[path.section()][path.row()];
}

// The order decides: an account, switch or text field stays one even with "Choices", while
// "Choices" outweighs the types after it. A "Link" with choices is thus a Choice. An unknown or
// absent type without them is Plain, a row that gets no tap handler.
JEUSettingsViewController::RowKind JEUSettingsViewController::prefType(const Dictionary& entry) {
    constexpr std::pair<std::string_view, RowKind> beforeChoices[] = {{"UserAccount", Account}, {"Boolean", Switch}, {"String", TextField}},
                                                   afterChoices[] = {{"Link", Link},
                                                                     {"DrillDown", DrillDown},
                                                                     {"DrillDownBoolean", DrillDownBoolean},
                                                                     {"DrillDownString", DrillDownString},
                                                                     {"Action", Action}};
    const std::string type = stringForKey(entry, "Type").value_or("");
    for (const auto& [name, kind] : beforeChoices)
        if (type == name) return kind;
    if (arrayForKey(entry, "Choices")) return Choice;
    for (const auto& [name, kind] : afterChoices)
        if (type == name) return kind;
    return Plain;
}

// Compares by order, so DrillDown, DrillDownBoolean and DrillDownString must stay next to each
// other in RowKind, with DrillDown first and DrillDownString last.
static bool isDrillDown(JEUSettingsViewController::RowKind kind) {
    return kind >= JEUSettingsViewController::DrillDown && kind <= JEUSettingsViewController::DrillDownString;
}

/// The screen that the row opens. Only a plain drill-down shows the older screen for the location.
static std::optional<std::string> screenOfEntry(const Dictionary& entry) {
    const auto name = stringForKey(entry, "ViewController");
    const bool isPlain = JEUSettingsViewController::prefType(entry) == JEUSettingsViewController::DrillDown;
    return name == "JEULocationSettingsViewController" && !isPlain ? "JEUULRLocationSettingsViewController" : name;
}

// True for a drill-down whose screen or list source isn't a known one; its row is left out. One
// that names neither opens a list of its children and so passes. The multistring screen needs a
// source, so for it the check is made even where none is named.
static bool leadsNowhere(const Dictionary& entry) {
    if (!isDrillDown(JEUSettingsViewController::prefType(entry))) return false;
    const auto screen = screenOfEntry(entry), source = stringForKey(entry, "DelegateClass");
    const bool needsSource = source || screen == "JEUSettingsMultistringViewController";
    return (screen && !isSettingsScreen(*screen)) || (needsSource && !isListSource(source.value_or("")));
}

JEUSettingsViewController::Row JEUSettingsViewController::obtainObjectForPreference(const Dictionary& entry, int64_t tag) {
    const auto name = localizedInfoString(entry);
    if (!name || leadsNowhere(entry)) return nullptr;
    const RowKind kind = prefType(entry);
    const Row row = rowOfKind(kind, entry, *name, tag);
    // The cast is to a reference: a new kind of row must be a UIAccessibility, too, or it throws.
    if (const auto identifier = stringForKey(entry, "AccessibilityIdentifier"))
        dynamic_cast<UIAccessibility&>(*row).setAccessibilityIdentifier(*identifier);
    // A plain row does nothing, and a switch reports through the callback it gets in switchRow().
    if (kind == Plain || kind == Switch) return row;
    const bool staysHere = kind == TextField || kind == Action;
    // The handler holds copies of the entry and tag, so it doesn't depend on entriesOfRows_, which
    // list() clears.
    const auto handle = weaklyOr(this, staysHere, [this, entry, tag, staysHere](auto&, auto&) {
        handleTapOnPref(entry, tag);
        return staysHere;
    });
    return staysHere ? actions()->attachTapAction(row, handle) : actions()->attachNavigationAction(row, handle);
}

JEUSettingsViewController::Row JEUSettingsViewController::rowOfKind(RowKind kind, const Dictionary& entry, const std::string& name,
                                                                    int64_t tag) {
    switch (kind) {
        case Account:
            return make<JEUSettingsAccountCell>();
        case Switch:
            return switchRow(entry, name, tag);
        case TextField:
            return textFieldRow(entry, name, tag);
        case Choice: {
            const Value value = valueOfEntry(entry);
            const Array choices = *arrayForKey(entry, "Choices");
            // A negative number turns into a huge unsigned one and fails the comparison, too. With
            // three choices, 0 to 2 can give a subtitle; -1, 3 or a value that isn't a number
            // leaves it empty.
            const bool isChosen = value.getIf<Number>() && uint64_t(value.int64()) < choices.size();
            return make<JEUSettingsSubtitleObject>(
                name, isChosen ? localizedInfoString(choices[size_t(value.int64())]).value_or("") : std::string());
        }
        case DrillDown: {
            // Makes the screen before anyone opens it, as the subtitle comes from it. A screen
            // without this protocol, or an entry without a screen, gives an empty subtitle.
            const auto screen = std::dynamic_pointer_cast<JEUSettingsDrillDownViewControllerProtocol>(keptScreenOfDrillDown(entry));
            return make<JEUSettingsSubtitleObject>(name, screen ? screen->subtitleText() : "");
        }
        case DrillDownBoolean: {
            // Reads "Off" while the entry needs an account and nobody is signed in, whatever its
            // value.
            const bool isOn = shouldEnableCellForPreference(entry) && valueOfEntry(entry).boolean();
            return make<JEUSettingsDetailObject>(name, isOn ? localizedStringForKey("On") : localizedStringForKey("Off"));
        }
        case DrillDownString:
            return make<JEUSettingsDetailObjectRightText>(name, valueOfEntry(entry).string());
        case Plain:
        case Link:
        case Action:
            break;
    }
    return make<JEUSettingsDetailObject>(name);
}

JEUSettingsViewController::Row JEUSettingsViewController::switchRow(const Dictionary& entry, const std::string& name, int64_t tag) {
    // Switching off is stored at once; switching on must first pass mayAgreeBySwitch(). The reload
    // comes in either case, for after a refusal it puts the switch back to the stored value.
    const auto write = weakly(this, [this, id = idOfEntry(entry)](auto&, int64_t, bool on) {
        if (id && (!on || mayAgreeBySwitch(*id))) userPreferences().setValue(on, *id);
        reloadList();
    });
    return make<JEUSettingsSwitchObject>(name, localizedDescriptionStringFromDictionary(entry), valueOfEntry(entry).boolean(), tag, write);
}

static UIKeyboardType keyboardTypeWithString(const std::string& name) {
    constexpr std::string_view names[] = {"UIKeyboardTypeDefault",      "UIKeyboardTypeASCIICapable", "UIKeyboardTypeNumbersAndPunctuation",
                                          "UIKeyboardTypeURL",          "UIKeyboardTypeNumberPad",    "UIKeyboardTypePhonePad",
                                          "UIKeyboardTypeNamePhonePad", "UIKeyboardTypeEmailAddress"};
    // The place in names becomes the enum's value, so their order must be that of UIKeyboardType:
    // "UIKeyboardTypeURL" stands at 3 and gives 3. Unknown names, "None" among them, give the
    // default.
    const auto place = std::ranges::find(names, name);
    return place == std::end(names) ? UIKeyboardTypeDefault : UIKeyboardType(place - names);
}

JEUSettingsViewController::Row JEUSettingsViewController::textFieldRow(const Dictionary& entry, const std::string& name, int64_t tag) {
    const auto row = make<JEUTextFieldContentViewObject>(name);
    const std::string keyboard = stringForKey(entry, "KeyboardType").value_or("");
    const std::string placeholder = stringForKey(entry, "Placeholder").value_or("");
    if (!placeholder.empty()) row->placeholder = localizedStringForKey(placeholder, "", "PreferencesPlist");
    row->text = valueOfEntry(entry).string();
    row->textFieldEnabled = keyboard != "None";
    row->keyboardType = keyboardTypeWithString(keyboard);
    // textFieldDidEndEditing() finds the key by this tag, and handleTapOnPref() finds the field.
    row->elementID = tag;
    row->textFieldDelegate = weak(this);
    return row;
}

/// Made when its row first shows, which has a word of it; null when the row opens none of its own.
JEUSettingsViewController::Controller JEUSettingsViewController::keptScreenOfDrillDown(const Dictionary& entry) {
    const auto screen = screenOfEntry(entry);
    if (!screen) return nullptr;
    // Entries are compared whole, so two rows that name the same screen but differ in anything
    // else keep a screen each.
    const auto isOfEntry = [&](auto& kept) { return kept.first == entry; };
    auto& screens = *drillDownViewControllers_;
    auto kept = std::ranges::find_if(screens, isOfEntry);
    if (kept == screens.end()) kept = screens.insert(kept, {entry, makeSettingsScreen(*screen, entry)});
    return kept->second;
}

// Whether they can be used

bool JEUSettingsViewController::shouldEnableCellForPreference(const Dictionary& entry) {
    const auto onlyIfLoggedIn = entry.find("EnabledOnlyIfLoggedIn");
    return onlyIfLoggedIn == entry.end() || !onlyIfLoggedIn->second.boolean() || JEUAccount::isSignedIn();
}

static bool dependsWell(const Dictionary& entry) {
    return userPreferences().isPrefEnabled(idOfEntry(entry).value_or(""), stringForKey(entry, "EnabledOnlyIf"),
                                           stringForKey(entry, "EnabledOnlyIfNot"));
}

void JEUSettingsViewController::tableViewWillDisplayCell(UITableView& table, UITableViewCell& cell, const NSIndexPath& path) {
    JEUAbstractSettingsViewController::tableViewWillDisplayCell(table, cell, path);
    const Dictionary* entry = preferenceForPath(path);
    if (!entry) return;
    // Worked out again whenever a cell appears, and set either way: a reused cell may come from a
    // row in the other state.
    const bool enabled = shouldEnableCellForPreference(*entry) && dependsWell(*entry);
    setCellEnabled(cell, enabled);
}

// Taps

void JEUSettingsViewController::handleTapOnPref(const Dictionary& entry, int64_t tag) {
    if (const auto analytics = stringForKey(entry, "Analytics")) logSettingsTap(*analytics);
    const RowKind kind = prefType(entry);
    if (kind == Account) return accountButtonTapped();
    if (kind == Action) return performActionForPreference(entry);
    if (kind == Link) return openURLInWebView(bxe_urlForQuembaPreference(entry), localizedInfoString(entry).value_or(""));
    if (kind == TextField) {
        if (const auto field = tableView()->viewWithTag(tag)) field->becomeFirstResponder();
    } else if (kind == Choice) {
        pushViewController(make<JEUSettingsChoiceViewController>(*arrayForKey(entry, "Choices"), idOfEntry(entry).value_or(""),
                                                                 localizedInfoString(entry).value_or("")));
    } else if (shouldDrillDownIntoPref(entry)) {
        drillDownIntoPref(entry);
    } else {
        deselectTappedRow();
    }
}

void JEUSettingsViewController::deselectTappedRow() {
    if (const auto selected = tableView()->indexPathForSelectedRow()) tableView()->deselectRowAtIndexPath(*selected, true);
}

void JEUSettingsViewController::drillDownIntoPref(const Dictionary& entry) {
    if (const Controller controller = controllerForDrillDownIntoPref(entry)) pushViewController(controller);
}

JEUSettingsViewController::Controller JEUSettingsViewController::controllerForDrillDownIntoPref(const Dictionary& entry) {
    const auto screen = screenOfEntry(entry);
    // Without a named screen, the entry's children are the sections of a further list, which gets
    // its own copy of them and is made anew each time. dependsWell() is asked just for named
    // screens.
    if (!screen) return make<JEUSettingsViewController>(childrenOf(entry), localizedInfoString(entry).value_or(""));
    if (!dependsWell(entry)) return nullptr;
    // The row of a plain drill-down has made its screen when it was built, and reusing that one
    // keeps row and screen in agreement. Other kinds, or a list whose rows were never built, get a
    // new one that isn't kept.
    for (const auto& [ofEntry, kept] : *drillDownViewControllers_)
        if (ofEntry == entry) return kept;
    return makeSettingsScreen(*screen, entry);
}

void JEUSettingsViewController::performActionForPreference(const Dictionary& entry) {
    const auto id = idOfEntry(entry);
    if (id == kJEUPrefRateApp) JEUExternalURLLauncher::launcher()->openURL(NSURL::fromString(BXRFlags::flags().appStoreURLString()), false);
    if (id == kJEUPrefOssLicenses) pushViewController(make<BXEOssLicensesViewController>(entry));
}

// Typing

bool JEUSettingsViewController::textFieldShouldReturn(UITextField& field) {
    // Giving up the keyboard ends the editing and so leads to textFieldDidEndEditing(), where the
    // text is stored.
    field.resignFirstResponder();
    return true;
}

void JEUSettingsViewController::textFieldDidEndEditing(UITextField& field) {
    // A tag below firstTag wraps around to a huge number, so the one comparison below turns away
    // tags on both sides of the range.
    const size_t place = size_t(field.tag - firstTag);
    if (place < keys_.size()) userPreferences().setValue(field.text(), std::string(keys_[place]));
}

// Footers

const Dictionary* JEUSettingsViewController::sectionAt(size_t index) const {
    return index < preferences_.size() ? preferences_[index].getIf<Dictionary>() : nullptr;
}

std::string JEUSettingsViewController::titleForFooterInSection(size_t section) {
    const Dictionary* shown = sectionAt(section);
    if (!shown) return "";
    // This group shows the app's version in place of any footer of its own.
    if (idOfEntry(*shown) == kJEUPrefGroupAboutLegal) return format("v. %@", BXRAppVersion::appVersionString());
    const auto footer = shown->find("Footer");
    return footer == shown->end() ? "" : localizedInfoString(footer->second).value_or("");
}

NSTextAlignment JEUSettingsViewController::footerAlignmentInSection(size_t section) {
    constexpr std::pair<std::string_view, NSTextAlignment> alignments[] = {{"Left", NSTextAlignmentLeft},
                                                                           {"Right", NSTextAlignmentRight},
                                                                           {"Justified", NSTextAlignmentJustified},
                                                                           {"Natural", NSTextAlignmentNatural}};
    const Dictionary* shown = sectionAt(section);
    const auto footer = shown ? dictionaryForKey(*shown, "Footer") : std::nullopt;
    const auto alignment = footer ? stringForKey(*footer, "Alignment") : std::nullopt;
    if (!alignment) return NSTextAlignmentNatural;
    for (const auto& [name, meant] : alignments)
        if (alignment == name) return meant;
    // A missing alignment is natural, but a name that isn't in the table is centred; "Center"
    // itself arrives here.
    return NSTextAlignmentCenter;
}

// From outside

static const Dictionary* entryWithId(const Array& sections, const std::string& id) {
    // Looks one level deep, in the sections' own rows; the caller goes deeper step by step. The
    // pointer leads into sections and must not outlive them.
    for (const Value& section : sections)
        for (const Value& child : childrenOf(section))
            if (const auto* entry = child.getIf<Dictionary>(); entry && idOfEntry(*entry) == id) return entry;
    return nullptr;
}

// Follows the ids downwards through the drill-downs among them and shows the last screen reached.
// An id that isn't found, or isn't a usable drill-down, is passed over, and the next is sought in
// the same list. With {"A", "B"}, where A opens a list of its children and B is a switch among
// them, A's list is shown, scrolled to B.
void JEUSettingsViewController::showSettingsWithDrillDownPath(const std::vector<std::string>& ids,
                                                              const std::shared_ptr<UIViewController>& inViewController) {
    Controller reached = strong(this);
    for (const std::string& id : ids) {
        const auto list = std::dynamic_pointer_cast<JEUSettingsViewController>(reached);
        // A screen of another class has no entries to search, so the path ends there.
        if (!list) break;
        const Dictionary* entry = entryWithId(list->preferences_, id);
        const Controller next =
            entry && isDrillDown(prefType(*entry)) && !leadsNowhere(*entry) ? list->controllerForDrillDownIntoPref(*entry) : nullptr;
        if (next) reached = next;
    }
    const auto root = std::dynamic_pointer_cast<JEUAbstractSettingsViewController>(reached);
    if (!root) return;
    // Shown first, for scrollTo() does nothing until the view is loaded.
    root->showSettingsInViewController(inViewController);
    if (const auto list = std::dynamic_pointer_cast<JEUSettingsViewController>(root); list && !ids.empty()) list->scrollTo(ids.back());
}

// Searches the rows as last built, so a hidden entry isn't found and the list stays where it is.
void JEUSettingsViewController::scrollTo(const std::string& id) {
    if (!isViewLoaded()) return;
    for (size_t section = 0; section < entriesOfRows_.size(); ++section)
        for (size_t row = 0; row < entriesOfRows_[section].size(); ++row)
            if (idOfEntry(entriesOfRows_[section][row]) == id)
                return tableView()->scrollToRowAtIndexPath(NSIndexPath::forRow(row, section), UITableViewScrollPositionTop, false);
}

}  // namespace dulm
