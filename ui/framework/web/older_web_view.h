/*
 * Declares the older kind of web view in two layers. The lower one puts an interceptor, fixed for
 * the view's life, between the view and a delegate that can be exchanged. The upper one fits the
 * view to the protocol shared with the newer kind, mostly by direct calls, and sets an adapter as
 * that delegate to translate the notices. The view owns interceptor and adapter, while delegates
 * are held weakly and must be kept alive by someone else.
 */
#pragma once
#include "ui/framework/web/web_view_protocol.h"

namespace dulm {

/// Stands between a web view and its delegate, so that the view can be cut off from it before it goes.
class VRNWebViewDelegateInterceptor : public NSObject, public UIWebViewDelegate {
public:
    // Once this has expired, loads are allowed and the other notices go nowhere.
    std::weak_ptr<UIWebViewDelegate> delegate;
    bool shouldStartLoadWithRequest(UIWebView& view, const std::shared_ptr<NSURLRequest>& request, UIWebViewNavigationType type) override;
    void webViewDidStartLoad(UIWebView& view) override;
    void webViewDidFinishLoad(UIWebView& view) override;
    void didFailLoadWithError(UIWebView& view, const NSError& error) override;
};

/// A web view of the older kind that can be cleaned up. Main thread.
class VRNWebView : public UIWebView {
public:
    explicit VRNWebView(const CGRect& frame = {});
    // Gives the delegate behind the interceptor, not the interceptor that the base class knows;
    // null once that delegate is gone.
    std::shared_ptr<UIWebViewDelegate> delegate() const override { return interceptor_->delegate.lock(); }
    void setDelegate(std::weak_ptr<UIWebViewDelegate> delegate) override { interceptor_->delegate = std::move(delegate); }
    void cleanup();  // nobody hears of it any more, and the old page is gone

private:
    // Made before the constructor's body runs, which hands it to the base class. Being const, it
    // is never exchanged, so a new delegate needs no change in the base.
    const std::shared_ptr<VRNWebViewDelegateInterceptor> interceptor_ = make<VRNWebViewDelegateInterceptor>();
};

// Declared ahead because the progress delegate names the view and the view holds the progress
// delegate.
class JEUWebView;

class JEUWebViewLoadingProgressDelegate {
public:
    virtual ~JEUWebViewLoadingProgressDelegate() = default;
    // Called from the watcher set up in `didMake()`, which leaves out the value 0.5.
    virtual void progressDidChange(JEUWebView& webView, double progress) = 0;  // from 0 to 1
};

/// Tells a `JEUWebViewDelegate` what a web view of the older kind tells.
class JEUDelegateAdapterUIWebView : public NSObject, public UIWebViewDelegate {
public:
    // To be set only on a `JEUWebView`, since the methods cast the view they are given to that
    // type without a check.
    explicit JEUDelegateAdapterUIWebView(std::weak_ptr<JEUWebViewDelegate> forwardingDelegate)
        : forwardingDelegate(std::move(forwardingDelegate)) {}
    std::weak_ptr<JEUWebViewDelegate> forwardingDelegate;
    bool shouldStartLoadWithRequest(UIWebView& view, const std::shared_ptr<NSURLRequest>& request, UIWebViewNavigationType type) override;
    void webViewDidStartLoad(UIWebView& view) override;
    void webViewDidFinishLoad(UIWebView& view) override;
    void didFailLoadWithError(UIWebView& view, const NSError& error) override;
};

/// The application's web view of the older kind. Main thread.
class JEUWebView : public VRNWebView, public JEUWebViewProtocol {
public:
    // The domain of the error a completion handler gets when its script gave no result.
    static constexpr const char* errorDomain = "TODO(terzib): WebView Error";

    explicit JEUWebView(const CGRect& frame = {});
    std::weak_ptr<JEUWebViewLoadingProgressDelegate> progressDelegate;

    void jeu_reload() override { reload(); }
    void jeu_stopLoading() override { stopLoading(); }
    void jeu_goForward() override { goForward(); }
    void jeu_goBack() override { goBack(); }
    void jeu_loadRequest(const std::shared_ptr<NSURLRequest>& request) override { loadRequest(request); }
    std::optional<std::string> bxr_stringByEvaluatingJavaScriptFromString(const std::string& script) override {
        return stringByEvaluatingJavaScriptFromString(script);
    }
    // Calls the handler before it returns, so a caller must be ready for that. Without a handler
    // the script still runs.
    void jeu_evaluateJavaScript(const std::string& script, ScriptHandler completionHandler = {}) override;
    std::shared_ptr<UIScrollView> jeu_scrollView() const override { return scrollView(); }
    bool jeu_canGoBack() const override { return canGoBack(); }
    bool jeu_canGoForward() const override { return canGoForward(); }
    // Runs a script in the page for each call and gives an empty string when that has no result.
    // This is why the method is not const.
    std::string jeu_title() override { return stringByEvaluatingJavaScriptFromString("document.title").value_or(""); }
    // An empty address as long as the view has no request.
    NSURL jeu_URL() const override { return request() ? request()->URL : NSURL(); }
    NSURL jeu_mainDocumentURL() const override { return request() ? request()->mainDocumentURL : NSURL(); }
    // Zooming has no state of its own here; it is the view's `scalesPageToFit`.
    bool jeu_isZoomingEnabled() const override { return scalesPageToFit; }
    void jeu_setZoomingEnabled(bool enabled) override { scalesPageToFit = enabled; }
    bool jeu_mediaPlaybackRequiresUserAction() const override { return mediaPlaybackRequiresUserAction; }
    void jeu_setMediaPlaybackRequiresUserAction(bool requiresAction) override { mediaPlaybackRequiresUserAction = requiresAction; }
    // Null both when no delegate was set and when the one that was set is gone.
    std::shared_ptr<JEUWebViewDelegate> jeu_delegate() const override { return adapter_ ? adapter_->forwardingDelegate.lock() : nullptr; }
    void jeu_setDelegate(const std::shared_ptr<JEUWebViewDelegate>& delegate) override;
    // The scroll view itself keeps this delegate; no forwarder stands in between as with the newer
    // kind.
    std::shared_ptr<UIScrollViewDelegate> jeu_scrollViewDelegate() const override { return scrollView()->delegate(); }
    void jeu_setScrollViewDelegate(const std::shared_ptr<UIScrollViewDelegate>& delegate) override { scrollView()->setDelegate(delegate); }

protected:
    // Calls the base version first, then starts watching the progress.
    void didMake() override;

private:
    // The owning reference; the interceptor holds the same adapter only weakly.
    std::shared_ptr<JEUDelegateAdapterUIWebView> adapter_;
};

}  // namespace dulm
