/*
 * Makes a WKWebView usable through the interface that the older kind of web view shares. An
 * adapter translates navigation events and policy questions for the JEU delegate, and a forwarder
 * passes on the scroll view's events; both hold their targets weakly and have an answer ready when
 * there is none. The rest carries the current address and the back list over a relaunch: decoding
 * fills restored_, and reload, canGoBack and goBack draw on it until the view's own history takes
 * over.
 */
#include "ui/framework/web/newer_web_view.h"

#include "foundation/config/service_locator.h"
#include "foundation/web/url_manipulation.h"
#include "platform/dispatch/run_loop.h"
#include "platform/storage/keyed_archive.h"

namespace dulm {

// Encoding and decoding share these keys; with other names, state that was saved before would not
// be found.
constexpr const char *restoredCurrentURLKey = "_restoredCurrentURL", *restoredBackURLsKey = "_restoredBackURLs";

// The adapter. It is told only by the view that owns it.

static JEURestorableWKWebView& asNewerJEUWebView(WKWebView& view) { return static_cast<JEURestorableWKWebView&>(view); }

// The two enumerations have the same numbers from 0, a tapped link, to 4, a form sent again.
// "Other" differs, -1 here and 5 in the older one, so it can't simply be cast.
static UIWebViewNavigationType olderNumberOf(WKNavigationType type) {
    const bool isKnown = type >= WKNavigationTypeLinkActivated && type <= WKNavigationTypeFormResubmitted;
    return isKnown ? UIWebViewNavigationType(type) : UIWebViewNavigationTypeOther;
}

void JEUDelegateAdapterWKWebView::decidePolicyForNavigationAction(WKWebView& view, const WKNavigationAction& action,
                                                                  const ActionDecision& decide) {
    const auto told = forwardingDelegate.lock();
    // Without a delegate the navigation is allowed. The decision handler is called exactly once on
    // either path, as WebKit demands.
    const bool allows =
        !told || told->shouldStartLoadWithRequest(asNewerJEUWebView(view), action.request, olderNumberOf(action.navigationType));
    decide(allows ? WKNavigationActionPolicyAllow : WKNavigationActionPolicyCancel);
}

void JEUDelegateAdapterWKWebView::decidePolicyForNavigationResponse(WKWebView& view, const WKNavigationResponse& response,
                                                                    const ResponseDecision& decide) {
    const auto told = forwardingDelegate.lock();
    // The cast gives null for a response that isn't HTTP, so the delegate must be ready for that.
    const bool allows =
        !told || told->shouldLoadPageWithResponse(asNewerJEUWebView(view), std::dynamic_pointer_cast<NSHTTPURLResponse>(response.response),
                                                  response.forMainFrame);
    decide(allows ? WKNavigationResponsePolicyAllow : WKNavigationResponsePolicyCancel);
}

void JEUDelegateAdapterWKWebView::didStartProvisionalNavigation(WKWebView& view, const Navigation&) {
    if (const auto told = forwardingDelegate.lock()) told->jeuWebViewDidStartLoad(asNewerJEUWebView(view));
}

void JEUDelegateAdapterWKWebView::didFinishNavigation(WKWebView& view, const Navigation&) {
    // The listener is a service apart from the delegate, and hears of the end of a load even when
    // no delegate is left.
    if (const auto listener = serviceForProtocol<JEUWebViewListener>()) listener->wkWebViewDidFinishNavigation();
    if (const auto told = forwardingDelegate.lock()) told->jeuWebViewDidFinishLoad(asNewerJEUWebView(view));
}

void JEUDelegateAdapterWKWebView::didFailNavigation(WKWebView& view, const Navigation& navigation, const NSError& error) {
    // Only failures after the page began to arrive reach the listener; the delegate hears of these
    // and of the earlier, provisional ones alike.
    if (const auto listener = serviceForProtocol<JEUWebViewListener>()) listener->wkWebViewDidFailNavigation();
    didFailProvisionalNavigation(view, navigation, error);
}

void JEUDelegateAdapterWKWebView::didFailProvisionalNavigation(WKWebView& view, const Navigation&, const NSError& error) {
    if (const auto told = forwardingDelegate.lock()) told->didFailLoadWithError(asNewerJEUWebView(view), error);
}

std::shared_ptr<WKWebView> JEUDelegateAdapterWKWebView::createWebViewWithConfiguration(WKWebView& view,
                                                                                       const std::shared_ptr<WKWebViewConfiguration>&,
                                                                                       const WKNavigationAction& action,
                                                                                       const WKWindowFeatures&) {
    // No target frame means that the page asks for a new window. The request is then loaded in
    // this same view, unless the delegate objects, and null tells WebKit that no window was made.
    if (action.targetFrame) return nullptr;
    const auto told = forwardingDelegate.lock();
    if (!told || told->shouldLoadNewWindowRequest(asNewerJEUWebView(view), action.request)) view.loadRequest(action.request);
    return nullptr;
}

// The scroll view's delegate

void JEUScrollViewDelegateForwarder::scrollViewDidScroll(UIScrollView& view) {
    if (const auto told = delegate.lock()) told->scrollViewDidScroll(view);
}
void JEUScrollViewDelegateForwarder::scrollViewWillBeginDragging(UIScrollView& view) {
    if (const auto told = delegate.lock()) told->scrollViewWillBeginDragging(view);
}
void JEUScrollViewDelegateForwarder::scrollViewWillEndDragging(UIScrollView& view, CGPoint velocity, CGPoint& targetContentOffset) {
    if (const auto told = delegate.lock()) told->scrollViewWillEndDragging(view, velocity, targetContentOffset);
}
void JEUScrollViewDelegateForwarder::scrollViewDidEndDragging(UIScrollView& view, bool willDecelerate) {
    if (const auto told = delegate.lock()) told->scrollViewDidEndDragging(view, willDecelerate);
}
void JEUScrollViewDelegateForwarder::scrollViewWillBeginDecelerating(UIScrollView& view) {
    if (const auto told = delegate.lock()) told->scrollViewWillBeginDecelerating(view);
}
void JEUScrollViewDelegateForwarder::scrollViewDidEndDecelerating(UIScrollView& view) {
    if (const auto told = delegate.lock()) told->scrollViewDidEndDecelerating(view);
}
void JEUScrollViewDelegateForwarder::scrollViewDidEndScrollingAnimation(UIScrollView& view) {
    if (const auto told = delegate.lock()) told->scrollViewDidEndScrollingAnimation(view);
}
bool JEUScrollViewDelegateForwarder::scrollViewShouldScrollToTop(UIScrollView& view) {
    const auto told = delegate.lock();
    // Without a delegate the answer is yes, the same as UIKit's default.
    return !told || told->scrollViewShouldScrollToTop(view);
}
void JEUScrollViewDelegateForwarder::scrollViewDidScrollToTop(UIScrollView& view) {
    if (const auto told = delegate.lock()) told->scrollViewDidScrollToTop(view);
}

// The view

void JEURestorableWKWebView::jeu_setDelegate(const std::shared_ptr<JEUWebViewDelegate>& delegate) {
    // One adapter serves in both roles, and each call makes a new one. A null delegate takes it
    // out of both.
    adapter_ = delegate ? make<JEUDelegateAdapterWKWebView>(delegate) : nullptr;
    navigationDelegate = adapter_;
    UIDelegate = adapter_;
}

void JEURestorableWKWebView::jeu_setScrollViewDelegate(const std::shared_ptr<UIScrollViewDelegate>& delegate) {
    // The forwarder is made and attached once; later calls only change its target, and null leaves
    // it in place without one.
    if (!scrollViewDelegate_) {
        scrollViewDelegate_ = make<JEUScrollViewDelegateForwarder>();
        scrollView()->setDelegate(scrollViewDelegate_);
    }
    scrollViewDelegate_->delegate = delegate;
}

std::optional<std::string> JEURestorableWKWebView::bxr_stringByEvaluatingJavaScriptFromString(const std::string& script) {
    struct Outcome {
        bool isDone = false;
        std::optional<std::string> result;
    };
    const auto outcome = std::make_shared<Outcome>();
    // The loop below handles other events too, and one of them could release the last reference to
    // this view.
    const auto alive = strong(this);
    evaluateJavaScript(script, [outcome](const Value& result, const NSError& error) {
        if (const auto* text = result.getIf<std::string>(); text && !error) outcome->result = *text;
        outcome->isDone = true;
    });
    // Makes an asynchronous call look synchronous by running the loop, without a time limit, until
    // the answer is there. Other code can run meanwhile, so callers must not count on their state
    // being untouched. A script that fails or gives no text ends in nullopt.
    RunLoop::current().run(never, [&] { return outcome->isDone; });
    return outcome->result;
}

// After a relaunch

static NSURL plainURL(const Value& text) { return NSURL::fromString(text.string()); }

JEURestorableWKWebView::Navigation JEURestorableWKWebView::reload() {
    // A restored address serves for one reload. The exchange empties it, so that the next reload
    // is WebKit's own.
    if (!restored_->current) return WKWebView::reload();
    return loadRequest(make<NSMutableURLRequest>(std::exchange(restored_->current, {})));
}

// Tells whether going back means the restored list instead of WebKit's. Each restored step back is
// a new load, which WebKit adds to its own list, and backCount counts these. With A and B restored
// behind C, going back loads B: count 1, own list [C], so the next step is restored too. A link
// from B to D makes the own list [C, B], and WebKit goes back first.
bool JEURestorableWKWebView::shouldInterceptBack() const {
    if (restored_->back.empty() && restored_->backCount == 0) return false;
    return restored_->backCount >= backForwardList().backList.size();
}

bool JEURestorableWKWebView::canGoBack() const { return shouldInterceptBack() ? !restored_->back.empty() : WKWebView::canGoBack(); }

JEURestorableWKWebView::Navigation JEURestorableWKWebView::goBack() {
    if (!shouldInterceptBack()) return WKWebView::goBack();
    if (restored_->back.empty()) return nullptr;
    // A copy, since pop_back destroys the element.
    const NSURL url = restored_->back.back();
    restored_->back.pop_back();
    // Counted before the load, which makes WebKit's own list one longer.
    ++restored_->backCount;
    return loadRequest(make<NSMutableURLRequest>(url));
}

void JEURestorableWKWebView::encodeRestorableStateWithCoder(NSKeyedArchiver& coder) {
    WKWebView::encodeRestorableStateWithCoder(coder);
    // Until the first load after a relaunch the view has no address of its own; the restored one
    // is then saved again instead of being lost.
    const NSURL current = URL.get() ? URL.get() : restored_->current;
    if (current) coder.encodeObject(current.absoluteString(), restoredCurrentURLKey);

    std::vector<NSURL> back = restored_->back;
    const auto own = backForwardList().backList;
    const size_t leftWhileGoingBack = restored_->backCount < own.size() ? restored_->backCount : 0;
    // Starts behind the entries that were only left by going back. With A still restored, an own
    // list of [C, B] and a count of 1, it skips C and saves [A, B].
    for (size_t i = leftWhileGoingBack; i < own.size(); ++i) {
        const NSURL& url = own[i]->initialURL;
        // Neighbours that differ only in their fragment are saved once, as the first of them.
        if (back.empty() || bxr_URLWithoutFragment(url) != bxr_URLWithoutFragment(back.back())) back.push_back(url);
    }
    Array texts;
    for (const NSURL& url : back) texts.push_back(url.absoluteString());
    if (!texts.empty()) coder.encodeObject(texts, restoredBackURLsKey);
}

void JEURestorableWKWebView::decodeRestorableStateWithCoder(NSKeyedUnarchiver& coder) {
    WKWebView::decodeRestorableStateWithCoder(coder);
    restored_->current = plainURL(coder.decodeObject(restoredCurrentURLKey));
    restored_->back.clear();
    const Value back = coder.decodeObject(restoredBackURLsKey);
    // A missing or differently typed value leaves the list empty, which fits the encoder, as it
    // writes no key for an empty list. Texts that give no address are passed over.
    if (const auto* all = back.getIf<Array>())
        for (const Value& one : *all)
            if (const NSURL url = plainURL(one)) restored_->back.push_back(url);
}

}  // namespace dulm
