#pragma once
#include "platform/system/phone_user.h"
#include "ui/framework/web/web_view_protocol.h"

namespace dulm {

/// Counts how loads in web views of the newer kind end. The application binds one in the service locator.
class JEUWebViewListener {
public:
    virtual ~JEUWebViewListener() = default;
    virtual void wkWebViewDidFinishNavigation() = 0;
    virtual void wkWebViewDidFailNavigation() = 0;
};

/// Tells a `JEUWebViewDelegate` what a web view of the newer kind tells.
class JEUDelegateAdapterWKWebView : public NSObject, public WKNavigationDelegate, public WKUIDelegate {
public:
    explicit JEUDelegateAdapterWKWebView(std::weak_ptr<JEUWebViewDelegate> forwardingDelegate)
        : forwardingDelegate(std::move(forwardingDelegate)) {}
    std::weak_ptr<JEUWebViewDelegate> forwardingDelegate;
    void decidePolicyForNavigationAction(WKWebView& view, const WKNavigationAction& action, const ActionDecision& decide) override;
    void decidePolicyForNavigationResponse(WKWebView& view, const WKNavigationResponse& response, const ResponseDecision& decide) override;
    void didStartProvisionalNavigation(WKWebView& view, const Navigation&) override;
    void didFinishNavigation(WKWebView& view, const Navigation&) override;
    void didFailNavigation(WKWebView& view, const Navigation&, const NSError& error) override;
    void didFailProvisionalNavigation(WKWebView& view, const Navigation&, const NSError& error) override;
    std::shared_ptr<WKWebView> createWebViewWithConfiguration(WKWebView& view, const std::shared_ptr<WKWebViewConfiguration>&,
                                                              const WKNavigationAction& action, const WKWindowFeatures&) override;
};

/// Passes everything on to a delegate that may change at any time.
class JEUScrollViewDelegateForwarder : public NSObject, public UIScrollViewDelegate {
public:
    std::weak_ptr<UIScrollViewDelegate> delegate;
    void scrollViewDidScroll(UIScrollView& view) override;
    void scrollViewWillBeginDragging(UIScrollView& view) override;
    void scrollViewWillEndDragging(UIScrollView& view, CGPoint velocity, CGPoint& targetContentOffset) override;
    void scrollViewDidEndDragging(UIScrollView& view, bool willDecelerate) override;
    void scrollViewWillBeginDecelerating(UIScrollView& view) override;
    void scrollViewDidEndDecelerating(UIScrollView& view) override;
    void scrollViewDidEndScrollingAnimation(UIScrollView& view) override;
    bool scrollViewShouldScrollToTop(UIScrollView& view) override;
    void scrollViewDidScrollToTop(UIScrollView& view) override;
};

/// The application's web view of the newer kind. When the application comes back after it was ended, the first reload brings the page that
/// was showing, and the pages before it can still be gone back to. Main thread.
class JEURestorableWKWebView : public WKWebView, public JEUWebViewProtocol {
public:
    using WKWebView::WKWebView;

    Navigation reload() override;
    bool canGoBack() const override;
    Navigation goBack() override;
    bool shouldInterceptBack() const;  // going back leads to pages from before the relaunch
    void encodeRestorableStateWithCoder(NSKeyedArchiver& coder) override;
    void decodeRestorableStateWithCoder(NSKeyedUnarchiver& coder) override;

    void jeu_reload() override { reload(); }
    void jeu_stopLoading() override { stopLoading(); }
    void jeu_goForward() override { goForward(); }
    void jeu_goBack() override { goBack(); }
    void jeu_loadRequest(const std::shared_ptr<NSURLRequest>& request) override { loadRequest(request); }
    std::optional<std::string> bxr_stringByEvaluatingJavaScriptFromString(const std::string& script) override;
    void jeu_evaluateJavaScript(const std::string& script, ScriptHandler completionHandler = {}) override {
        evaluateJavaScript(script, std::move(completionHandler));
    }
    std::shared_ptr<UIScrollView> jeu_scrollView() const override { return scrollView(); }
    bool jeu_canGoBack() const override { return canGoBack(); }
    bool jeu_canGoForward() const override { return canGoForward(); }
    std::string jeu_title() override { return title; }
    NSURL jeu_URL() const override { return URL; }
    NSURL jeu_mainDocumentURL() const override { return {}; }
    bool jeu_isZoomingEnabled() const override { return true; }
    void jeu_setZoomingEnabled(bool) override {}
    bool jeu_mediaPlaybackRequiresUserAction() const override { return configuration->mediaPlaybackRequiresUserAction; }
    void jeu_setMediaPlaybackRequiresUserAction(bool requiresAction) override {
        configuration->mediaPlaybackRequiresUserAction = requiresAction;
    }
    std::shared_ptr<JEUWebViewDelegate> jeu_delegate() const override { return adapter_ ? adapter_->forwardingDelegate.lock() : nullptr; }
    void jeu_setDelegate(const std::shared_ptr<JEUWebViewDelegate>& delegate) override;
    std::shared_ptr<UIScrollViewDelegate> jeu_scrollViewDelegate() const override {
        return scrollViewDelegate_ ? scrollViewDelegate_->delegate.lock() : nullptr;
    }
    void jeu_setScrollViewDelegate(const std::shared_ptr<UIScrollViewDelegate>& delegate) override;

private:
    std::shared_ptr<JEUDelegateAdapterWKWebView> adapter_;
    std::shared_ptr<JEUScrollViewDelegateForwarder> scrollViewDelegate_;
    struct FromBeforeRelaunch {
        NSURL current;
        std::vector<NSURL> back;  // the oldest first
        size_t backCount = 0;     // how often one of them was gone back to
    };
    Personal<FromBeforeRelaunch> restored_;
};

}  // namespace dulm
