#pragma once
#include "accounts/neighbours.h"
#include "platform/web/wk_web_view.h"

namespace dulm {

/// Signs the newer web views in as soon as an account is current, before there is a page to see: their cookies are apart from the
/// application's, so a hidden web view loads the accounts service's page that sets them. Where that fails, each page signs itself in. Main
/// thread.
class JEUWKWebViewAuth : public NSObject, public JEUAccountWebViews, public WKNavigationDelegate {
public:
    void signInToIdentity(const SSOIdentity::Ref& identity) override;
    void deleteLocalStorage() override;

    void didFailNavigation(WKWebView& view, const Navigation& navigation, const NSError& error) override;
    void didFailProvisionalNavigation(WKWebView& view, const Navigation& navigation, const NSError& error) override;

private:
    std::shared_ptr<WKWebView> wkWebView_;
    uint64_t signIns_ = 0;  // only the last one counts
};

}  // namespace dulm
