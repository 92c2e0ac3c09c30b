#include "accounts/screens/account_web_view_controller.h"

#include "accounts/screens/auth_controller.h"
#include "accounts/screens/web_view_authorization_handler.h"
#include "foundation/web/network_errors.h"
#include "foundation/web/url_classification.h"
#include "ui/framework/links/external_url_launcher.h"

namespace dulm {

void JEUAccountWebViewController::didMake() {
    FUEWebViewController::didMake();
    lostConnection_->delegate = weak(this);
    NSNotificationCenter::defaultCenter().addObserver(this, kJEUCurrentAccountDidChange, nullptr, [this](auto&) {
        if (!isViewLoaded()) return;
        if (JEUAccount::isSignedIn()) return reload();
        // Whoever has just signed out isn't asked to sign in.
        if (const auto shown = webView()->request()) webView()->loadRequest(proxiedRequest(shown));
    });
}

bool JEUAccountWebViewController::shouldStartLoadWithRequest(UIWebView& webView, const std::shared_ptr<NSURLRequest>& request,
                                                             UIWebViewNavigationType type) {
    if (type == UIWebViewNavigationTypeLinkClicked || type == UIWebViewNavigationTypeFormSubmitted) hasAskedWhoGoesOn_ = false;
    if (request->URL.absoluteString() != webViewSignOutURL) {
        if (!FUEWebViewController::shouldStartLoadWithRequest(webView, request, type)) return false;
        const bool leaves = type == UIWebViewNavigationTypeLinkClicked && !isWebLink(request->URL);  // such as a number to call
        return !leaves || !JEUExternalURLLauncher::launcher()->launchURLExternally(request->URL);
    }
    const bool isLinkOfSomePage = !isProxiedRequest(*request);
    if (isLinkOfSomePage) return false;
    if (std::exchange(hasAskedWhoGoesOn_, true))
        didFailLoadWithError(webView, urlError(NSURLErrorHTTPTooManyRedirects, request->URL, "too many HTTP redirects"));
    else
        JEUAuthController::chooseAccountAfterWebSignOut(weakly(this, [this] { reload(); }));
    return false;
}

void JEUAccountWebViewController::loadView() {
    FUEWebViewController::loadView();
    webView()->estimatedProgress.watch(this, [this](double, double) {
        if (webView()->request()) lostConnection_->removeConnectionError();  // its pictures may still be on their way
    });
}

void JEUAccountWebViewController::showFailure(const NSError& error) {
    if (isConnectionError(error)) return lostConnection_->showConnectionErrorInView(*webView(), *this);
    lostConnection_->removeConnectionError();
    FUEWebViewController::showFailure(error);
}

}  // namespace dulm
