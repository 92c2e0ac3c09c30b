#pragma once
#include "accounts/neighbours.h"
#include "platform/web/wk_web_view.h"

namespace dulm {

class JEUAuthService;

/// Keeps the newer web views signed in as the current account. Their cookies are apart from the application's, so a hidden web view loads
/// the accounts service's pages that set and clear them. One load at a time: a sign-out ends what runs, a sign-in doesn't. Main thread.
class JEUWKWebViewAuth : public NSObject, public JEUAccountWebViews, public WKNavigationDelegate {
public:
    void signOutWithCompletion(ErrorCallback completion) override;
    void signInToIdentity(const SSOIdentity::Ref& identity, ErrorCallback completion) override;
    void deleteLocalStorage() override;

    void didFinishNavigation(WKWebView& view, const Navigation& navigation) override;
    void didFailNavigation(WKWebView& view, const Navigation& navigation, const NSError& error) override;
    void didFailProvisionalNavigation(WKWebView& view, const Navigation& navigation, const NSError& error) override;

private:
    const std::shared_ptr<WKWebView>& wkWebView();
    void beginRequest(ErrorCallback completion);
    void loadURL(const NSURL& url);
    void endRequest(const NSError& error);

    std::shared_ptr<WKWebView> wkWebView_;
    ErrorCallback completionBlock_;  // while a load runs
    Navigation navigation_;          // of that load, once it has begun
    uint64_t requests_ = 0;
};

}  // namespace dulm
