#pragma once
#include "platform/ui/view_controller.h"
#include "platform/web/ui_web_view.h"
#include "ui/kit/web/web_resources.h"

namespace dulm {

/// A screen with one web page, a thin progress bar above it, and below it a toolbar to go back, forward and reload. It goes into a
/// navigation controller; where it is the first one in there and was presented, a close button takes it away. Main thread.
class FUEWebViewController : public UIViewController, protected UIWebViewDelegate {
public:
    enum ToolbarStyle : int64_t {
        ToolbarStyleStandard = 0,
        ToolbarStyleWhenNeeded = 1,  // for a help page: only once there is a page to go back to
    };

    /// Without an address it shows what it is given to load.
    explicit FUEWebViewController(NSURL url = {}) : url_(std::move(url)) {}

    int64_t toolbarStyle() const { return toolbarStyle_; }
    void setToolbarStyle(int64_t style);
    /// Links that somebody of that age may not open leave the page as it is. 0: all may be opened.
    int64_t minimumAgeForURLs() const { return minimumAge_; }
    void setMinimumAgeForURLs(int64_t age) { minimumAge_ = age; }

    const std::shared_ptr<UIWebView>& webView();  // makes the view
    void loadURL(const NSURL& url);
    void loadHTMLString(const std::string& html, const NSURL& baseURL = {});
    virtual void close();  // what the close button does

    void loadView() override;
    void viewWillAppear(bool animated) override;
    void viewDidLayoutSubviews() override;

protected:
    bool shouldStartLoadWithRequest(UIWebView&, const std::shared_ptr<NSURLRequest>&, UIWebViewNavigationType) override;
    void webViewDidStartLoad(UIWebView&) override;
    void webViewDidFinishLoad(UIWebView&) override;
    void didFailLoadWithError(UIWebView&, const NSError&) override;

private:
    NSURL url_;
    int64_t toolbarStyle_ = ToolbarStyleStandard, minimumAge_ = 0;
    std::shared_ptr<UIWebView> webView_;
};

}  // namespace dulm
