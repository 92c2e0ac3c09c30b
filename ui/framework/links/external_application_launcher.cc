/*
 * Finds other applications by name, reports whether they are installed and opens addresses in
 * them. Lookups go through openController_, while openURL decides between opening with a callback
 * and opening plainly. Answers about installation are cached under a lock and forgotten when the
 * application enters the background.
 */
#include "ui/framework/links/external_application_launcher.h"

#include "foundation/config/preference_keys.h"
#include "foundation/config/user_preferences.h"
#include "platform/system/application_delegate.h"
#include "platform/system/notification_center.h"

namespace dulm {

constexpr const char* wayBack = "dulmapp://";

// Gives null if the application's delegate doesn't implement this interface.
std::shared_ptr<VRNOpenInAppControllerDelegate> applicationThatOpensURLs() {
    return std::dynamic_pointer_cast<VRNOpenInAppControllerDelegate>(UIApplication::sharedApplication().delegate());
}

void JEUExternalApplicationLauncher::didMake() {
    openController_ = VRNOpenInAppController::controllerWithResources();
    // The controller may be missing. appWithName then finds nothing, and openURL returns false for
    // a null application before it touches the controller.
    if (openController_) openController_->delegate = applicationThatOpensURLs();
    NSNotificationCenter::defaultCenter().addObserver(this, UIApplicationDidEnterBackgroundNotification, nullptr,
                                                      [this](auto&) { appDidEnterBackground(); });
}

/// Meanwhile the user may install and remove applications.
void JEUExternalApplicationLauncher::appDidEnterBackground() {
    std::lock_guard guard(lock_);
    installedAppCache_.clear();
}

std::shared_ptr<VRNApp> JEUExternalApplicationLauncher::appWithName(const std::string& name) const {
    return openController_ ? openController_->appWithName(name) : nullptr;
}

bool JEUExternalApplicationLauncher::isAppInstalled(const std::string& name) {
    // Held during the question to the application as well, so threads that ask at the same time
    // share one answer.
    std::lock_guard guard(lock_);
    const auto known = installedAppCache_.find(name);
    if (known != installedAppCache_.end()) return known->second;
    const auto app = appWithName(name);
    // An unknown name counts as not installed, and that answer is cached too.
    return installedAppCache_[name] = app && app->isInstalled();
}

NSURL JEUExternalApplicationLauncher::appStoreURL(const std::string& name) const {
    const auto app = appWithName(name);
    return app ? NSURL::fromString(app->appStoreURL().value_or("")) : NSURL();
}

bool JEUExternalApplicationLauncher::openURL(const NSURL& url, const std::shared_ptr<VRNApp>& inApp, const Dictionary& actionParameters,
                                             bool requireXCallback) {
    if (!inApp || !inApp->canOpenURL(url)) return false;
    const NSURL back = NSURL::fromString(wayBack);
    // Success, error and cancellation lead back to the same address, so the return alone doesn't
    // tell them apart.
    const VRNApp::Callback callback{.successURL = back, .errorURL = back, .cancelURL = back, .actionParameters = actionParameters};
    // The application's delegate says yes to any address, so the phone is asked first.
    if (inApp->canBeOpenedWithXCallback() && openController_->openURL(url, inApp, callback)) return true;
    // Reached if the application takes no callbacks or the attempt with one failed. A caller that
    // requires a callback gets false instead of a plain opening.
    return !requireXCallback && openController_->openURL(url, inApp);
}

bool JEUExternalApplicationLauncher::openURLInVastel(const NSURL& url) {
    return openURL(url, appWithName("Vastel"), {{"create-new-tab", nullptr}}, false);
}
bool JEUExternalApplicationLauncher::openURLInZIrpo(const NSURL& url) { return openURL(url, appWithName("Zirpo"), {}, false); }
bool JEUExternalApplicationLauncher::openURLInTYrak(const NSURL& url) { return openURL(url, appWithName("Quemba+"), {}, false); }

int JEUExternalApplicationLauncher::mapActionType(bool hasMap) {
    if (!hasMap) return 0;
    const bool wanted = BXRUserPreferences::defaultUserPreferences().valueForKey(kJEUPrefQuembaMapsEnabled).boolean();
    // With a map the answer is 1 only if the preference is on and the maps application is missing;
    // an installed application or a preference that is off gives 2.
    return wanted && !sharedLauncher().isMapsInstalled() ? 1 : 2;
}

std::vector<JEUExternalApplicationLauncher::OtherApp> JEUExternalApplicationLauncher::appsInIntentsKit() {
    return {{"Vastel", "Vastel", 3},   {"Drive", "Quemba Drive", 4}, {"Zirpo", "Zirpo", 5},
            {"Quemba+", "Quemba+", 6}, {"Maps", "Quemba Maps", 7},   {"StroVia", "StroVia", 8}};
}

std::vector<JEUExternalApplicationLauncher::OtherApp> JEUExternalApplicationLauncher::appsNotInIntentsKit() {
    return {{"Translate", "quembatranslate", 19}, {"Quemba Mail", "quembamail", 0}, {"Calendar", "quembacalendar", 0}};
}

}  // namespace dulm
