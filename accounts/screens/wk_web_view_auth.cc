#include "accounts/screens/wk_web_view_auth.h"

#include "accounts/auth_service.h"
#include "foundation/config/hosts.h"
#include "foundation/config/service_locator.h"
#include "foundation/logging/log.h"
#include "ui/framework/web/local_storage.h"

namespace dulm {

void JEUWKWebViewAuth::signInToIdentity(const SSOIdentity::Ref& identity) {
    ++signIns_;
    wkWebView_ = nullptr;  // with a page that may yet lead on
    const auto service = identity ? serviceInstance<JEUAuthService>() : nullptr;
    if (!service) return;
    const auto loadPage = [this, signIn = signIns_](const Result<NSURL>& url) {
        if (signIn != signIns_) return;
        if (!url) return logError("Error signing in to WKWebView: %@", url.error());
        wkWebView_ = make<WKWebView>(CGRect(0, 0, 10, 10));
        wkWebView_->navigationDelegate = weak(this);
        wkWebView_->loadRequest(make<NSMutableURLRequest>(*url));
    };
    service->requestTokenAuthURLForIdentity(identity, NSURL::fromString(hosts::https(hosts::search, "/")), weakly(this, loadPage));
}

void JEUWKWebViewAuth::deleteLocalStorage() { JEULocalStorageController::sharedInstance().deleteLocalStorage(); }

void JEUWKWebViewAuth::didFailNavigation(WKWebView&, const Navigation&, const NSError& error) {
    logError("Auth WebView: Error: %@", error);
}

void JEUWKWebViewAuth::didFailProvisionalNavigation(WKWebView& view, const Navigation& navigation, const NSError& error) {
    didFailNavigation(view, navigation, error);
}

}  // namespace dulm
