#include "app/screens/settings/location/location_settings.h"

#include "accounts/current_account_manager.h"
#include "app/screens/settings/rows.h"
#include "assistant/location/location_manager.h"
#include "foundation/config/flags.h"
#include "platform/system/notification_center.h"
#include "platform/text/strings_table.h"

namespace dulm {

constexpr int64_t reportingSwitch = 0xbadf00d;

JEULocationSettingsViewController::JEULocationSettingsViewController(const Dictionary&) {
    setTitle(localizedStringForKey("LOCATION_PRIVACY_SECTION", "Location"));
}

bool JEULocationSettingsViewController::locationServicesEnabled() const {
    return JEULocationManager::sharedLocationManager().isLocationServicesEnabled();
}

TableViewModel::List JEULocationSettingsViewController::list() {
    const auto account = JEUAccount::currentAccount();
    const auto history = make<JEUSettingsDetailObject>(localizedStringForKey("LOCATION_HISTORY", "Location history"));
    const auto reporting = make<JEUSettingsSwitchObject>(localizedStringForKey("LOCATION_REPORTING", "Location reporting"), "",
                                                         account && locationServicesEnabled() && account->isLocationReportingEnabled(),
                                                         reportingSwitch, [](auto&, int64_t, bool on) {
                                                             if (const auto current = JEUAccount::currentAccount())
                                                                 current->setLocationReportingEnabled(on);
                                                         });
    const auto learnMore = make<JEUTextContentViewObject>(localizedStringForKey("LEARN_MORE_ABOUT_LOCATION_REPORTING", "Learn more"));
    history->setAccessibilityIdentifier("kJEUAutomationPrivacyLocationHistory");
    reporting->setAccessibilityIdentifier("kJEUAutomationPrivacyLocationReporting");
    learnMore->setAccessibilityIdentifier("kJEUAutomationPrivacyLocationLearnMore");
    const std::string footer =
        BXRFlags::flags().isLocationReportingEnabled()
            ? localizedStringForKey(
                  "LOCATION_REPORTING_FOOTER",
                  "Location reporting helps Quemba Vey show you cards related to traffic alerts, directions, and more. The "
                  "Location Reporting setting affects whether this app accesses and stores your location data when the app "
                  "is not in use.\n\nLocation reporting doesn’t require use of the GPS. It is optimized to use cell towers "
                  "and Wi-Fi to update location, so updates should have minimal impact on battery life.")
            : localizedStringForKey("LOCATION_REPORTING_DISABLED_FOOTER",
                                    "Location reporting is not available in this version of the Quemba app.");
    return {actions()->attachNavigationAction(history, weaklyOr(this, false,
                                                                [this](auto&, auto&) {
                                                                    openLocationHistoryLink();
                                                                    return false;
                                                                })),
            reporting, TableViewModel::Footer{footer}, "",
            actions()->attachNavigationAction(learnMore, weaklyOr(this, false, [this, row = learnMore.get()](auto&, auto&) {
                                                  openURLInWebView(NSURL::fromString(BXRFlags::flags().locationReportingLearnMoreURL()),
                                                                   row->title);
                                                  return false;
                                              }))};
}

void JEULocationSettingsViewController::tableViewWillDisplayCell(UITableView& table, UITableViewCell& cell, const NSIndexPath& path) {
    JEUAbstractSettingsViewController::tableViewWillDisplayCell(table, cell, path);
    const auto row = std::dynamic_pointer_cast<JEUSettingsSwitchObject>(model()->objectAtIndexPath(path));
    const bool enabled = !row || row->elementID != reportingSwitch ||
                         (BXRFlags::flags().isLocationReportingEnabled() && JEUAccount::isSignedIn() && locationServicesEnabled());
    setCellEnabled(cell, enabled);
}

// The page of the history shows no longer than the account is there

void JEULocationSettingsViewController::openLocationHistoryLink() {
    NSNotificationCenter::defaultCenter().addObserver(this, kJEUCurrentAccountDidChange, nullptr,
                                                      [this](auto&) { popLocationHistoryWebViewIfSignedOut(); });
    openURLInWebView(NSURL::fromString(BXRFlags::flags().locationHistoryDashboardURL()),
                     localizedStringForKey("LOCATION_HISTORY", "Location history"));
}

void JEULocationSettingsViewController::popLocationHistoryWebViewIfSignedOut() {
    if (!JEUAccount::isSignedIn()) popViewController();
}

void JEULocationSettingsViewController::viewWillAppear(bool animated) {
    JEUAbstractSettingsViewController::viewWillAppear(animated);
    NSNotificationCenter::defaultCenter().removeObserver(this, kJEUCurrentAccountDidChange);
    reloadList();
}

}  // namespace dulm
