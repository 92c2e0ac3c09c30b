#pragma once
#include "analytics/lost_connection/lost_connection_view_controller.h"
#include "ui/kit/web/web_view_controller.h"

namespace dulm {

/// The kit's web screen for pages of the maker's, which know who is signed in: when one signs the user out, they choose who goes on, and
/// whoever does sees the page as their own. One that the network has kept away comes when it is back. Main thread.
class JEUAccountWebViewController : public FUEWebViewController, public JEULostConnectionViewControllerDelegate {
public:
    using FUEWebViewController::FUEWebViewController;
    bool shouldStartLoadWithRequest(UIWebView& webView, const std::shared_ptr<NSURLRequest>& request,
                                    UIWebViewNavigationType type) override;
    void loadView() override;
    void retryLostConnection(JEULostConnectionViewController&) override { reload(); }

protected:
    void didMake() override;
    void showFailure(const NSError& error) override;

private:
    const std::shared_ptr<JEULostConnectionViewController> lostConnection_ =
        make<JEULostConnectionViewController>(JEULostConnectionViewController::WebPage);
    bool hasAskedWhoGoesOn_ = false;  // since the last tap on a page; one that signs out by itself would ask for ever
};

}  // namespace dulm
