#include "accounts/screens/wk_web_view_auth.h"

#include "accounts/auth_service.h"
#include "foundation/categories/errors.h"
#include "foundation/config/hosts.h"
#include "foundation/config/service_locator.h"
#include "foundation/logging/log.h"
#include "sso/oauth2/sign_in_internal.h"
#include "ui/framework/web/local_storage.h"

namespace dulm {

const std::shared_ptr<WKWebView>& JEUWKWebViewAuth::wkWebView() {
    if (!wkWebView_) {
        wkWebView_ = make<WKWebView>(CGRect(0, 0, 10, 10));
        wkWebView_->navigationDelegate = weak(this);
    }
    return wkWebView_;
}

void JEUWKWebViewAuth::signOutWithCompletion(ErrorCallback completion) {
    endRequest(jeu_errorWithDescription("WK Auth Error"));
    beginRequest(std::move(completion));
    loadURL(NSURL::fromString(format("https://%@/logout", BVKOAuth2SignInInternal::accountsHost())));
}

void JEUWKWebViewAuth::signInToIdentity(const SSOIdentity::Ref& identity, ErrorCallback completion) {
    if (completionBlock_) {
        logError("Request in progress, cannot sign in to WKWebView.");
        return completion(jeu_errorWithDescription("Signout in progress"));
    }
    beginRequest(std::move(completion));
    const auto service = serviceInstance<JEUAuthService>();
    if (!service) return endRequest(jeu_errorWithDescription("No auth service"));
    const auto loadPage = [this, request = requests_](const Result<NSURL>& url) {
        if (request != requests_) return;  // a sign-out has ended it
        url ? loadURL(*url) : endRequest(url.error());
    };
    service->requestTokenAuthURLForIdentity(identity, NSURL::fromString(hosts::https(hosts::search, "/")), weakly(this, loadPage));
}

void JEUWKWebViewAuth::deleteLocalStorage() { JEULocalStorageController::sharedInstance().deleteLocalStorage(); }

// One load

void JEUWKWebViewAuth::beginRequest(ErrorCallback completion) {
    wkWebView()->stopLoading();
    ++requests_;
    completionBlock_ = completion ? std::move(completion) : [](const NSError&) {};
}

void JEUWKWebViewAuth::loadURL(const NSURL& url) { navigation_ = wkWebView()->loadRequest(make<NSMutableURLRequest>(url)); }

void JEUWKWebViewAuth::endRequest(const NSError& error) {
    navigation_ = nullptr;
    if (const auto completion = std::exchange(completionBlock_, nullptr)) completion(error);
}

/// A load that was stopped may still tell of its end when the next one runs.
void JEUWKWebViewAuth::didFinishNavigation(WKWebView&, const Navigation& navigation) {
    if (navigation == navigation_) endRequest({});
}

void JEUWKWebViewAuth::didFailNavigation(WKWebView&, const Navigation& navigation, const NSError& error) {
    if (navigation != navigation_) return;
    logError("Auth WebView: Error: %@", error);
    endRequest(error);
}

void JEUWKWebViewAuth::didFailProvisionalNavigation(WKWebView& view, const Navigation& navigation, const NSError& error) {
    didFailNavigation(view, navigation, error);
}

}  // namespace dulm
