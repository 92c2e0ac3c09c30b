#pragma once
#include "platform/ui/toolbar.h"
#include "platform/ui/view_controller.h"
#include "platform/web/ui_web_view.h"
#include "ui/kit/core/navigation_dependency.h"
#include "ui/kit/dialogs/messages/slow_server_notice.h"
#include "ui/kit/web/page_title.h"
#include "ui/kit/web/web_resources.h"

namespace dulm {

/// A screen with one web page, a thin progress bar above it, and below it a toolbar to go back, forward and reload. It goes into a
/// navigation controller; where it is the first one in there and was presented, a close button takes it away. Main thread.
class FUEWebViewController : public UIViewController, public FUENavigationDependency, public UIWebViewDelegate {
public:
    enum ToolbarStyle : int64_t {
        ToolbarStyleStandard = 0,
        ToolbarStyleWhenNeeded = 1,  // for a help page: only once there is a page to go back to
    };

    /// Without an address it shows what it is given to load.
    explicit FUEWebViewController(NSURL url = {}) : url_(std::move(url)) {}

    int64_t toolbarStyle() const { return toolbarStyle_; }
    void setToolbarStyle(int64_t style);
    /// What somebody of that age may not open here is left to the system's browser. 0: all may be opened.
    int64_t minimumAgeForURLs() const { return minimumAge_; }
    void setMinimumAgeForURLs(int64_t age) { minimumAge_ = age; }

    const std::shared_ptr<UIWebView>& webView();  // makes the view
    void loadURL(const NSURL& url);
    void loadHTMLString(const std::string& html, const NSURL& baseURL = {});
    void reload();
    virtual void close();  // what the close button does

    void loadView() override;
    void viewWillAppear(bool animated) override;
    void viewWillDisappear(bool animated) override;
    void viewDidLayoutSubviews() override;
    std::shared_ptr<UIScrollView> navigationPrimaryScrollView() override { return webView()->scrollView(); }
    bool accessibilityPerformEscape() override;  // to the page before

    bool shouldStartLoadWithRequest(UIWebView&, const std::shared_ptr<NSURLRequest>&, UIWebViewNavigationType) override;
    void webViewDidStartLoad(UIWebView&) override;
    void webViewDidFinishLoad(UIWebView&) override;
    void didFailLoadWithError(UIWebView&, const NSError&) override;
    void webViewDidChangeAddress(UIWebView&) override { updateToolbar(); }

protected:
    virtual void showFailure(const NSError& error);  // in the place of a page

private:
    double coveredByBars() const { return webView_->scrollView()->contentInset().top; }
    void showProgress(double progress);
    void updateToolbar();

    NSURL url_;
    int64_t toolbarStyle_ = ToolbarStyleStandard, minimumAge_ = 0;
    std::shared_ptr<UIWebView> webView_;
    std::shared_ptr<FUEWebPageTitle> pageTitle_;
    std::shared_ptr<UILabel> failure_;
    std::shared_ptr<UIView> progressBar_;
    std::shared_ptr<UIToolbar> toolbar_;
    std::shared_ptr<UIBarButtonItem> back_, forward_, reload_;
    FUESlowServerNotice slowServer_;
};

}  // namespace dulm
