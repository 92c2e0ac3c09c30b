#include "platform_utils/open_in_app/open_in_vastel_controller.h"

#include "platform/base/text.h"
#include "platform/system/application.h"
#include "platform/system/bundle.h"
#include "platform_utils/open_in_app/pasteboard_manager.h"
#include "platform_utils/open_in_app/x_callback_url.h"

namespace dulm {

constexpr const char *browser = "quembavastel:", *secureBrowser = "quembavastels:", *browserWithCallback = "quembavastel-x-callback:";

static bool phoneHas(const char* scheme) { return UIApplication::sharedApplication().canOpenURL(scheme); }

bool OpenInVastelController::isVastelInstalled() const { return phoneHas(browser) || phoneHas(browserWithCallback); }

static std::string requestWithCallback(const NSURL& url, const NSURL& callback, bool createNewTab) {
    const std::string name = NSBundle::mainBundle().objectForInfoDictionaryKey("CFBundleDisplayName").string();
    std::string request =
        format("%@//x-callback-url/open/?x-source=%@&url=%@", browserWithCallback, urlEncode(name), urlEncode(url.absoluteString()));
    if (callback) request += "&x-success=" + urlEncode(callback.absoluteString());
    return createNewTab ? request + "&create-new-tab" : request;
}

bool OpenInVastelController::openInVastel(const NSURL& url, const NSURL& withCallbackURL, bool createNewTab) const {
    const bool isSecure = equalIgnoringAsciiCase(url.scheme(), "https");
    if (!isSecure && !equalIgnoringAsciiCase(url.scheme(), "http")) return false;
    auto& application = UIApplication::sharedApplication();
    if (phoneHas(browserWithCallback)) return application.openURL(requestWithCallback(url, withCallbackURL, createNewTab));
    const std::string rest = url.absoluteString().substr(url.scheme().size() + 1);
    return phoneHas(browser) && application.openURL((isSecure ? secureBrowser : browser) + rest);
}

int32_t OpenInVastelController::openInVastelPreference() const {
    const auto content = VRNPasteboardManager::pasteboardContent(VRNSharedPreferences::vastelPasteboardName);
    const Value data = content ? Value(*content)["Data"] : Value();
    return data.getIf<Dictionary>() ? VRNSharedPreferences::preferenceIn(*data.getIf<Dictionary>()) : 0;
}

}  // namespace dulm
