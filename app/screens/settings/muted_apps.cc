/*
 * Shows two lists of applications: the blocked ones, which can be unblocked, and the rest, which
 * can be ticked and blocked together. Both screens share a base that fills appList_ from the
 * stored preferences, sorts it and follows changes arriving over the watch link; each screen then
 * filters it by isMuted(). Unblocking is carried out at the tap, while ticks gather in
 * appsToBlock_ until Done.
 */
#include "app/screens/settings/muted_apps.h"

#include "app/screens/settings/unblock_app_row.h"
#include "foundation/config/user_preferences.h"
#include "platform/system/notification_center.h"
#include "platform/text/strings_table.h"
#include "platform/ui/second_tap.h"
#include "platform_utils/text/localized_quantities.h"
#include "ui/framework/kit_additions/shortcuts.h"
#include "ui/kit/core/icon.h"
#include "ui/kit/dialogs/messages/refused_wish.h"
#include "ui/kit/rows/checkbox_row.h"
#include "ui/kit/web/web_resources.h"
#include "watch_link/wearable_service.h"

namespace dulm {

using App = BXEMuteAppsBaseSettingsViewController::App;

// What both lists have in common

void BXEMuteAppsBaseSettingsViewController::didMake() {
    JEUAbstractSettingsViewController::didMake();
    BXRWearableService& link = BXRWearableService::sharedInstance();
    // The listener is added to the data service on every link, and the list is filled again
    // because records may have changed in between.
    link.attachToEveryLink(this, [this, &link] {
        link.dataService()->addDataItemListener(strong(this));
        populateAppList();
    });
    NSNotificationCenter::defaultCenter().addObserver(this, kJEUPrefDidChangeNotification, nullptr, [this](const NSNotification& change) {
        if (change.userInfo.at(kJEUPref).string() == kJEUPrefTessalineBlockOtherEmailCards) populateAppList();
    });
}

static bool comesBefore(const App& a, const App& b) {
    // Tuples compare from left to right, and false comes before true: blocked applications lead,
    // then those with a mute reason, then the most recently notified, then the order of names. The
    // time is negated so that the later one wins: 200 becomes -200, which sorts before -100.
    const auto rank = [](const BXRAppPreferences& app) {
        return std::tuple(!app.isMuted(), app.muteReasonString().empty(), -app.lastNotifiedTime().since1970(), app.displayName());
    };
    return rank(*a) < rank(*b);
}

void BXEMuteAppsBaseSettingsViewController::populateAppList() {
    appList_.clear();
    for (const auto& [id, app] : BXRAppPreferencesUtil::appRecordsByBundleId()) appList_.push_back(app);
    std::ranges::stable_sort(appList_, comesBefore);
    reloadList();
}

/// It says how many are blocked.
static void tellSettingsRoot() { NSNotificationCenter::defaultCenter().post(kJEUPrefSettingsControllerNeedsRefreshNotification); }

void BXEMuteAppsBaseSettingsViewController::dataItemDidChange(const BXRDataItemRecord::Ref& record) {
    const auto id = BXRAppPreferencesUtil::appDescribedBy(*record);
    const App now = id ? BXRAppPreferencesUtil::appPreferenceByBundleId(*id) : nullptr;
    // Ends here for records that describe no application, and for applications without stored
    // preferences.
    if (!now) return;
    const auto shown = std::ranges::find_if(appList_, [&](const App& app) { return app->bundleId() == *id; });
    // Replaces the entry in place or adds it at the end, without sorting, so the rows on screen
    // keep their order until the next populateAppList(). The cast to void gives both branches the
    // same type.
    shown == appList_.end() ? appList_.push_back(now) : void(*shown = now);
    reloadList();
    if (isItemOf(*record, BXRAppPreferencesUtil::mutes)) tellSettingsRoot();
}

static void setMuted(BXRAppPreferences& app, bool muted) {
    // The user is told of a failure here, which is why callers get no result and carry on.
    if (!BXRAppPreferencesUtil::setMutedForApp(app, muted)) tellOfRefusedWish(RefusedWish::EndsWithProgram);
}

// Blocked

size_t BXEMutedAppsSettingsViewController::mutedAppCount() const {
    return size_t(std::ranges::count_if(appList(), [](const App& app) { return app->isMuted(); }));
}

TableViewModel::List BXEMutedAppsSettingsViewController::list() {
    // Has to come before the rows are built. With nothing left to unblock, editing would otherwise
    // leave out the row for adding applications, and updateButtons() would hide the back button
    // without offering Done.
    if (mutedAppCount() == 0) isEditingApps_ = false;
    TableViewModel::List list{
        localizedStringForKey("MUTED_APPS_HEADER_TITLE", "Notifications from these apps will not be sent to your watch.")};
    const auto unblock = weakly(this, [this](BXRAppPreferences& app) { unblockApp(app); });
    for (const App& app : appList())
        if (app->isMuted()) list.emplace_back(make<BXEUnblockAppContentViewObject>(app, isEditingApps_, unblock));
    if (isEditingApps_) return list;
    const auto add = make<FUETextContentViewObject>(localizedStringForKey("MUTED_APPS_ADD_PROMPT", "Add apps to block list"), "",
                                                    BWLIcon::imageWithType(BWLIconAdd, BWLColorGroup::greyColors()->darkerColor()));
    list.emplace_back("");
    list.emplace_back(actions()->attachTapAction(add, weaklyOr(this, true, [this](auto&, auto&) {
                                                     pushViewController(make<BXEMuteMoreAppsSettingsViewController>(Dictionary()));
                                                     return true;
                                                 })));
    return list;
}

void BXEMutedAppsSettingsViewController::viewDidLoad() {
    BXEMuteAppsBaseSettingsViewController::viewDidLoad();
    setTitle(localizedStringForKey("MUTED_APPS_TITLE", "Block apps"));
}

void BXEMutedAppsSettingsViewController::viewDidDisappear(bool animated) {
    BXEMuteAppsBaseSettingsViewController::viewDidDisappear(animated);
    // Leaving in the middle of editing ends it, so the screen comes back with its usual rows and
    // buttons.
    if (isEditingApps_) setEditingApps(false);
}

void BXEMutedAppsSettingsViewController::setModel(std::shared_ptr<TableViewModel> model) {
    BXEMuteAppsBaseSettingsViewController::setModel(std::move(model));
    // A new model may mean a different number of blocked applications, on which the button
    // depends.
    updateButtons();
}

/// Those that fit already stay: one of them may lie under a finger.
void BXEMutedAppsSettingsViewController::updateButtons() {
    using Screen = BXEMutedAppsSettingsViewController;
    std::optional<std::string> identifier;
    if (mutedAppCount() > 0) identifier = isEditingApps_ ? "kJEUAutomationDoneButton" : "kJEUAutomationEditButton";
    const auto shown = navigationItem()->rightBarButtonItem();
    // Two missing identifiers are equal as well, so nothing happens when no button is wanted and
    // none is shown. If two applications are blocked during editing and one is unblocked, Done is
    // both wanted and shown, and the button stays.
    if (identifier == (shown ? shown->accessibilityIdentifier() : std::nullopt)) return;
    navigationItem()->hidesBackButton = isEditingApps_;
    if (!identifier) return navigationItem()->setRightBarButtonItem(nullptr);
    const auto button = isEditingApps_ ? barButtonWithType(FUEBarButtonTypeDone, UIAction(this, &Screen::finishEditingApps))
                                       : barButtonWithType(FUEBarButtonTypeEdit, UIAction(this, &Screen::startEditingApps));
    button->setAccessibilityIdentifier(identifier);
    navigationItem()->setRightBarButtonItem(button);
}

void BXEMutedAppsSettingsViewController::setEditingApps(bool editing) {
    // Set before the reload, since list() reads it to build the rows.
    isEditingApps_ = editing;
    reloadList();
}

void BXEMutedAppsSettingsViewController::finishEditingApps() {
    setEditingApps(false);
    tellSettingsRoot();
}

/// The rows below move up, so a second quick tap would hit the next application.
void BXEMutedAppsSettingsViewController::unblockApp(BXRAppPreferences& app) {
    setMuted(app, false);
    // list() leaves out what is no longer muted, so a reload is enough and appList_ needn't be
    // filled again.
    reloadList();
    ignoreSecondTap();
    tellSettingsRoot();
}

std::string BXEMutedAppsSettingsViewController::subtitleText() {
    const uint64_t count = mutedAppCount();
    // The count is used twice: to choose the plural form and to fill in the number.
    return format(localizedQuantityStringForKey("NUM_APPS_MUTED", count), count);
}

// Not blocked yet

TableViewModel::List BXEMuteMoreAppsSettingsViewController::list() {
    TableViewModel::List list;
    for (const App& app : appList()) {
        if (app->isMuted()) continue;
        const std::string id = app->bundleId();
        const auto row = make<FUECheckboxContentViewObject>(app->displayName(), "", appsToBlock_.contains(id));
        row->shouldLayoutForRTL = true;
        // The action belongs to the row, so it holds the row weakly; a strong reference would form
        // a cycle and keep both alive.
        list.emplace_back(actions()->attachTapAction(row, weaklyOr(this, true, [this, id, row = std::weak_ptr(row)](auto&, auto&) {
                                                         // erase() returns how many entries it removed. 0
                                                         // means the application wasn't ticked, so this tap
                                                         // ticks it; 1 means the tap has just unticked it.
                                                         // Choices are kept by bundle id and therefore
                                                         // survive when dataItemDidChange() replaces a
                                                         // record.
                                                         const bool isChosen = appsToBlock_.erase(id) == 0;
                                                         if (isChosen) appsToBlock_.insert(id);
                                                         if (const auto tapped = row.lock()) tapped->setChecked(isChosen, true);
                                                         return true;
                                                     })));
    }
    return list;
}

void BXEMuteMoreAppsSettingsViewController::viewDidLoad() {
    BXEMuteAppsBaseSettingsViewController::viewDidLoad();
    setTitle(localizedStringForKey("MUTE_MORE_APPS_TITLE", "Block apps"));
    using Screen = BXEMuteMoreAppsSettingsViewController;
    const auto done = barButtonWithType(FUEBarButtonTypeDone, UIAction(this, &Screen::didHitDoneButton));
    done->setAccessibilityIdentifier("kJEUAutomationDoneButton");
    navigationItem()->setRightBarButtonItem(done);
    // Ticks aren't written to the preferences before Done, so cancelling just has to leave the
    // screen.
    const auto cancel =
        make<FUEUIBarButtonItem>(FUEWebResources::webClose(), UIBarButtonItemStylePlain, UIAction(this, &Screen::popViewController));
    cancel->setAccessibilityLabel(titleForButtonType(FUEBarButtonTypeCancel));
    cancel->setAccessibilityIdentifier("kJEUAutomationCancelButton");
    navigationItem()->setLeftBarButtonItem(cancel);
}

void BXEMuteMoreAppsSettingsViewController::didHitDoneButton() {
    // Looping over the list itself would be unsound: an entry added by dataItemDidChange() could
    // invalidate the loop's iterators.
    for (const App& app : std::vector(appList()))  // which changes meanwhile
        if (appsToBlock_.contains(app->bundleId())) setMuted(*app, true);
    popViewController();
}

}  // namespace dulm
