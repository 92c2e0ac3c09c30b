/*
 * Passes what a web view of the older kind reports along a chain: the view tells the interceptor,
 * the interceptor tells the adapter, and the adapter tells the application's delegate. Both links
 * hold the next one weakly and lock it for the length of a call. When it is gone, notices are
 * dropped and loads are allowed. Scripts run to their end inside the call, so completion handlers
 * are called before it returns.
 */
#include "ui/framework/web/older_web_view.h"

namespace dulm {

// The interceptor

bool VRNWebViewDelegateInterceptor::shouldStartLoadWithRequest(UIWebView& view, const std::shared_ptr<NSURLRequest>& request,
                                                               UIWebViewNavigationType type) {
    const auto told = delegate.lock();
    return !told || told->shouldStartLoadWithRequest(view, request, type);
}
void VRNWebViewDelegateInterceptor::webViewDidStartLoad(UIWebView& view) {
    if (const auto told = delegate.lock()) told->webViewDidStartLoad(view);
}
void VRNWebViewDelegateInterceptor::webViewDidFinishLoad(UIWebView& view) {
    if (const auto told = delegate.lock()) told->webViewDidFinishLoad(view);
}
void VRNWebViewDelegateInterceptor::didFailLoadWithError(UIWebView& view, const NSError& error) {
    if (const auto told = delegate.lock()) told->didFailLoadWithError(view, error);
}

// The qualified call gives the interceptor to the base class. The override in this class would
// store the interceptor as its own delegate instead.
VRNWebView::VRNWebView(const CGRect& frame) : UIWebView(frame) { UIWebView::setDelegate(interceptor_); }

void VRNWebView::cleanup() {
    // The delegate goes first, so that it hears nothing of the load on the next line.
    setDelegate({});
    loadHTMLString("<html></html>", NSURL::fromString("about:blank"));
    // The empty block holds the view until a later turn of the main queue, so it outlives the
    // present call even if its owner lets go now.
    mainQueue()->async([alive = strong(this)] {});
}

// The adapter. It is told only by the view that owns it.

static JEUWebView& asOlderJEUWebView(UIWebView& view) { return static_cast<JEUWebView&>(view); }

bool JEUDelegateAdapterUIWebView::shouldStartLoadWithRequest(UIWebView& view, const std::shared_ptr<NSURLRequest>& request,
                                                             UIWebViewNavigationType type) {
    const auto told = forwardingDelegate.lock();
    return !told || told->shouldStartLoadWithRequest(asOlderJEUWebView(view), request, type);
}
void JEUDelegateAdapterUIWebView::webViewDidStartLoad(UIWebView& view) {
    if (const auto told = forwardingDelegate.lock()) told->jeuWebViewDidStartLoad(asOlderJEUWebView(view));
}
void JEUDelegateAdapterUIWebView::webViewDidFinishLoad(UIWebView& view) {
    if (const auto told = forwardingDelegate.lock()) told->jeuWebViewDidFinishLoad(asOlderJEUWebView(view));
}
void JEUDelegateAdapterUIWebView::didFailLoadWithError(UIWebView& view, const NSError& error) {
    if (const auto told = forwardingDelegate.lock()) told->didFailLoadWithError(asOlderJEUWebView(view), error);
}

// The view

JEUWebView::JEUWebView(const CGRect& frame) : VRNWebView(frame) { setAccessibilityIdentifier("kJEUAutomationJEUWebView"); }

void JEUWebView::didMake() {
    VRNWebView::didMake();
    estimatedProgress.watch(this, [this](double, double progress) {
        constexpr double meansNothing = 0.5;
        const auto told = progressDelegate.lock();
        // Exactly 0.5 is not passed on; 0.49 and 0.51 are.
        if (told && progress != meansNothing) told->progressDidChange(*this, progress);
    });
}

void JEUWebView::jeu_evaluateJavaScript(const std::string& script, ScriptHandler completionHandler) {
    const auto result = stringByEvaluatingJavaScriptFromString(script);
    if (!completionHandler) return;
    // A script without a result hands over an empty value and an error with code 1; otherwise the
    // error is empty.
    if (result)
        completionHandler(*result, {});
    else
        completionHandler({}, NSError(errorDomain, 1));
}

void JEUWebView::jeu_setDelegate(const std::shared_ptr<JEUWebViewDelegate>& delegate) {
    // The interceptor keeps only a weak reference, so the adapter must be stored here to stay
    // alive. A null delegate drops the adapter, and loads are then allowed unasked.
    adapter_ = delegate ? make<JEUDelegateAdapterUIWebView>(delegate) : nullptr;
    setDelegate(adapter_);
}

}  // namespace dulm
