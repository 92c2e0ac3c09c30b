#pragma once
#include "ui/kit/web/web_view_controller.h"

namespace dulm {

/// The kit's web screen for pages of the maker's, which know who is signed in: when one signs the user out, they choose who goes on, and
/// whoever does sees the page as their own. Main thread.
class JEUAccountWebViewController : public FUEWebViewController {
public:
    using FUEWebViewController::FUEWebViewController;
    bool shouldStartLoadWithRequest(UIWebView& webView, const std::shared_ptr<NSURLRequest>& request,
                                    UIWebViewNavigationType type) override;

protected:
    void didMake() override;
};

}  // namespace dulm
