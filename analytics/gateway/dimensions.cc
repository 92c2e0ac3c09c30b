/*
 * Writes what describes phone and user into tracker dimensions, first in one go at the start and
 * then when a notification reports a change. The functions read the present state anew rather than
 * take it from the notification, so a repeated one merely writes the same value again. Values go
 * through writeDimension to the gateway's queue. A rotation and the weekly search for other
 * applications also log events.
 */
#include "analytics/gateway/dimensions.h"

#include "analytics/gateway/analytics.h"
#include "foundation/categories/device_metrics.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/application.h"
#include "platform/system/notification_center.h"
#include "platform_utils/device/device.h"

namespace dulm {

constexpr const char* kJEUOtherQuembaAppsLastScanKey = "kJEUOtherQuembaAppsLastScanKey";
constexpr double secondsBetweenAppScans = 604800;

static void writeDimension(uint64_t index, const std::string& value) { JEUAnalytics::sharedAnalytics().setDimension(index, value); }

static const char* descriptionForInterfaceOrientation() {
    return UIApplication::sharedApplication().interfaceIsLandscape ? "Landscape" : "Portrait";
}

static const char* descriptionForSignInStatus(JEUAnalyticsFacts& facts) {
    // Only without a current account does it matter whether the phone has one at all.
    if (facts.hasCurrentAccount()) return facts.isOptedInToVey() ? "Signed In (Vey Enabled)" : "Signed In (Vey Disabled)";
    return facts.hasAnyAccount() ? "Signed Out" : "Never Signed In";
}

void JEUAnalyticsDimensions::didMake() {
    const std::pair<const char*, void (*)()> reactions[] = {
        {"kJEUCurrentAccountDidChange", determineSignInStatus},  // accounts/ stands above this folder
        {"kJEUCurrentAccountVeyOptInStateDidChange", determineSignInStatus},
        {UIApplicationDidChangeStatusBarOrientationNotification, interfaceOrientationDidChange},
        {UIApplicationBackgroundRefreshStatusDidChangeNotification, determineBackgroundFetchStatus},
    };
    // The function is copied into the observer, since the array is gone when didMake returns.
    for (const auto& [name, reaction] : reactions)
        NSNotificationCenter::defaultCenter().addObserver(this, name, nullptr, [react = reaction](auto&) { mainQueue()->perform(react); });
    // Not at once: the gateway makes this object within its own didMake, and start asks for the
    // shared gateway.
    mainQueue()->async(start);
}

void JEUAnalyticsDimensions::start() {
    writeDimension(JEUAnalytics::DeviceGeneration, VRNDevice::currentDevice().generation());
    determineBackgroundFetchStatus();
    determineLogicalScreenSize();
    determineOrientation();
    determineSignInStatus();
    determineOtherQuembaApps();
}

void JEUAnalyticsDimensions::determineSignInStatus() {
    writeDimension(JEUAnalytics::SignInStatus, descriptionForSignInStatus(*JEUAnalyticsFacts::current()));
}

void JEUAnalyticsDimensions::determineBackgroundFetchStatus() {
    // In the order of the system's values 0, 1 and 2. A value beyond them, or a negative one that
    // size_t turns large, reads as "Unknown".
    constexpr const char* names[] = {"Restricted", "Denied", "Available"};
    const auto status = size_t(UIApplication::sharedApplication().backgroundRefreshStatus());
    writeDimension(JEUAnalytics::BackgroundRefresh, status < std::size(names) ? names[status] : "Unknown");
}

void JEUAnalyticsDimensions::determineLogicalScreenSize() {
    const UIDevice& device = UIDevice::current();
    const double nativeScale = device.screenNativeScale.value_or(device.screenScale);
    // Zoom shows as a native scale below the screen's on the 667 screen but above it on the 568
    // one. Without a native scale both are equal and nothing counts as zoomed.
    const bool zoomed =
        (PhoneScreenIs667() && device.screenScale > nativeScale) || (PhoneScreenIs568() && device.screenScale < nativeScale);
    writeDimension(JEUAnalytics::LogicalScreenSize, format("%@ - %.0f x %.0f%@", VRNDevice::currentDevice().generation(), ScreenShortSide(),
                                                           ScreenLongSide(), zoomed ? " Zoomed" : ""));
}

void JEUAnalyticsDimensions::determineOrientation() { writeDimension(JEUAnalytics::Orientation, descriptionForInterfaceOrientation()); }

void JEUAnalyticsDimensions::interfaceOrientationDidChange() {
    // The event is queued before the dimension, so unless it is held it still carries the former
    // orientation.
    JEUAnalytics::logToAnalytics(JEUAnalytics::Category::rotation, format("Rotated to %@", descriptionForInterfaceOrientation()));
    determineOrientation();
}

void JEUAnalyticsDimensions::determineOtherQuembaApps() {
    auto& defaults = NSUserDefaults::standardUserDefaults();
    if (!isTimeAgain(defaults.dateForKey(kJEUOtherQuembaAppsLastScanKey), secondsBetweenAppScans)) return;
    // Noted before the search, so that one that breaks off isn't repeated until the week is over.
    defaults.setObject(Date::now(), kJEUOtherQuembaAppsLastScanKey);
    JEUAnalytics::otherQuembaAppsScanned();
    const auto facts = JEUAnalyticsFacts::current();
    for (const auto& app : facts->appsInIntentsKit()) appIsInstalled(facts->isAppInstalled(app.key), app);
    // Here the key is a URL scheme: "tel" is asked for as "tel:".
    for (const auto& app : facts->appsNotInIntentsKit()) appIsInstalled(UIApplication::sharedApplication().canOpenURL(app.key + ":"), app);
}

void JEUAnalyticsDimensions::appIsInstalled(bool installed, const JEUAnalyticsFacts::OtherApp& app) {
    // 0 means that the application has no dimension; if it is installed, its event is logged all
    // the same.
    if (app.customDimension != 0) writeDimension(app.customDimension, installed ? "Installed" : "Not Installed");
    if (installed) JEUAnalytics::appFound(app.name);
}

}  // namespace dulm
