#pragma once
#include "platform/base/property.h"
#include "platform/url/request.h"
#include "platform/web/engine/web_scroll_view.h"

namespace dulm {

class UIWebView;
class WebEngine;

enum UIWebViewNavigationType : int64_t {
    UIWebViewNavigationTypeLinkClicked = 0,
    UIWebViewNavigationTypeFormSubmitted = 1,
    UIWebViewNavigationTypeBackForward = 2,
    UIWebViewNavigationTypeReload = 3,
    UIWebViewNavigationTypeFormResubmitted = 4,
    UIWebViewNavigationTypeOther = 5
};

class UIWebViewDelegate {
public:
    virtual ~UIWebViewDelegate() = default;
    /// Before each load, of which nobody hears any more after a false; and before each redirect, which then fails as interrupted.
    virtual bool shouldStartLoadWithRequest(UIWebView&, const std::shared_ptr<NSURLRequest>&, UIWebViewNavigationType) { return true; }
    virtual void webViewDidStartLoad(UIWebView&) {}
    virtual void webViewDidFinishLoad(UIWebView&) {}
    virtual void didFailLoadWithError(UIWebView&, const NSError&) {}  // also when it was stopped: NSURLErrorCancelled
    virtual void webViewDidChangeAddress(UIWebView&) {}               // also within a page, which loads nothing
};

/// Shows a web page, the older way: it loads through the registered protocol classes and shares the application's cookies, and scripts
/// answer at once. What pages can and can't do is told in engine/engine.h. Main thread.
class UIWebView : public UIView, public UIScrollViewHolder {
public:
    explicit UIWebView(const CGRect& frame = {});
    ~UIWebView() override;

    virtual std::shared_ptr<UIWebViewDelegate> delegate() const { return delegate_.lock(); }
    virtual void setDelegate(std::weak_ptr<UIWebViewDelegate> delegate) { delegate_ = std::move(delegate); }
    std::shared_ptr<UIScrollView> scrollView() const override { return webScrollView(); }
    const std::shared_ptr<UIWebScrollView>& webScrollView() const;

    virtual void loadRequest(const std::shared_ptr<NSURLRequest>& request);
    virtual void loadHTMLString(const std::string& html, const NSURL& baseURL = {});
    virtual void reload();
    virtual void stopLoading();
    virtual bool canGoBack() const;
    virtual bool canGoForward() const;
    virtual void goBack();
    virtual void goForward();
    bool isLoading() const;
    std::shared_ptr<NSURLRequest> request() const;  // of the page that shows, after redirects; null before the first

    /// The script's result as a text; an empty one for null and undefined. None when it fails, or there is no page yet.
    virtual std::optional<std::string> stringByEvaluatingJavaScriptFromString(const std::string& script);

    Property<double> estimatedProgress;  // of the load, from 0 to 1

    /// For pages that sign somebody in, whoever that will be. Others end with the turn of whose the phone is: see system/phone_user.h.
    bool outlivesPhoneUser = false;

    // Wishes; a page is always as wide as the view, and plays nothing.
    bool scalesPageToFit = false, mediaPlaybackRequiresUserAction = true, keyboardDisplayRequiresUserAction = true;
    unsigned dataDetectorTypes = 2;  // UIDataDetectorTypeLink

    void layoutSubviews() override;

private:
    class Client;
    const std::unique_ptr<Client> client_;
    const std::shared_ptr<WebEngine> engine_;
    std::weak_ptr<UIWebViewDelegate> delegate_;
};

}  // namespace dulm
