/*
 * Decides from the system version whether the phone is affected, and tells the user on the watch,
 * by the icon's badge and, in the background, by a notification. Screens and watch mail are
 * reached through protocols looked up in the service locator at each use, so whatever isn't bound
 * is skipped. Nothing is remembered between calls: each one asks for the version again and repeats
 * the warning.
 */
#include "watch_link/settings/ble_regression.h"

#include "foundation/config/hosts.h"
#include "foundation/config/service_locator.h"
#include "platform/system/application.h"
#include "platform/system/device.h"
#include "platform/text/strings_table.h"
#include "watch_link/rpc/link_notifications.h"

namespace dulm {

BXEiOS10BLERegression::Status BXEiOS10BLERegression::status() {
    const auto& device = UIDevice::current();
    // The range includes its start and excludes its end: 10.0 and 10.0.1 are affected, 9.3.5 and
    // 10.0.2 are not.
    return device.systemVersionIsAtLeast("10.0.0") && !device.systemVersionIsAtLeast("10.0.2") ? Affected : NotAffected;
}

std::string BXEiOS10BLERegression::helpPageURLString() { return hosts::https(hosts::support, "/dulm?p=reconnect_watch_ios10"); }

std::shared_ptr<NSObject> BXEiOS10BLERegression::helpPageViewController() {
    const auto presenter = serviceForProtocol<BXEBLERegressionPresenter>();
    return presenter ? presenter->webViewControllerWithURL(helpPageURLString()) : nullptr;
}

std::string BXEiOS10BLERegression::localizedUpgradeIOSString() {
    return localizedStringForKey("IOS_NEEDS_UPGRADE", "Upgrade iOS to use Brisken Dulm");
}

std::string BXEiOS10BLERegression::localizedLearnMoreString() { return localizedStringForKey("LEARN_MORE", "Learn more", "Vey"); }

void BXEiOS10BLERegression::notifyUserIfRequired() {
    if (status() != Affected) return;
    auto& application = UIApplication::sharedApplication();
    // Set rather than counted up, so repeated warnings leave the badge at 1.
    application.applicationIconBadgeNumber = 1;
    if (const auto presenter = serviceForProtocol<BXEBLERegressionPresenter>()) presenter->showiOSUpdatePromptForBLERegressionOnWatch();
    const auto user = serviceForProtocol<BXRLinkNotifications>();
    // Only in the background, where the user can't see the application itself; the prompt on the
    // watch goes out in either state.
    if (user && application.applicationState() == UIApplication::Background)
        user->presentLink(helpPageURLString(),
                          localizedStringForKey("IOS_NEEDS_UPGRADE_LEARN_MORE", "Upgrade iOS to use Brisken Dulm. Learn more"));
}

void BXEiOS10BLERegression::showLocalNotificationForHelpPage() {
    if (const auto user = serviceForProtocol<BXRLinkNotifications>()) user->presentLink(helpPageURLString());
}

}  // namespace dulm
