#include "accounts/screens/account_web_view_controller.h"

#include "accounts/screens/auth_controller.h"
#include "accounts/screens/web_view_authorization_handler.h"

namespace dulm {

bool JEUAccountWebViewController::shouldStartLoadWithRequest(UIWebView& webView, const std::shared_ptr<NSURLRequest>& request,
                                                             UIWebViewNavigationType type) {
    if (request->URL.absoluteString() != webViewSignOutURL) return FUEWebViewController::shouldStartLoadWithRequest(webView, request, type);
    const bool isLinkOfSomePage = !isProxiedRequest(*request);
    if (!isLinkOfSomePage) JEUAuthController::chooseAccountAfterWebSignOut(weakly(this, [this] { reload(); }));
    return false;
}

}  // namespace dulm
