/*
 * Puts the WK interface on top of a WebEngine. Calls on the view go down to the engine, and the
 * engine calls back through the nested Client, which turns its events into delegate calls,
 * property changes and script messages. The view owns both, and the Client reads the view's
 * configuration and delegates afresh at each event, so a delegate can be set or replaced at any
 * time. Delegates are held weakly; without one, loads and responses are allowed.
 */
#include "platform/web/wk_web_view.h"

#include "platform/web/engine/engine.h"

namespace dulm {

// Holds a plain reference because the view owns it. Methods that call out to the application first
// take a strong pointer to the view, since a delegate or handler may let go of its last other
// owner during the call.
class WKWebView::Client : public WebEngine::Client {
public:
    explicit Client(WKWebView& view) : view_(view) {}

    // Every navigation must be made as a WKNavigation here: tell() and asNavigation() cast back to
    // that type without a check.
    WebEngine::Navigation makeNavigation() override { return make<WKNavigation>(); }
    std::shared_ptr<NSURLSessionConfiguration> configuration() override {
        auto configuration = NSURLSessionConfiguration::ephemeralSessionConfiguration();
        // Replaces the ephemeral configuration's own cookie storage, so that loads use the cookies
        // of the view's data store.
        configuration->HTTPCookieStorage = view_.configuration->websiteDataStore->httpCookieStore;
        return configuration;
    }

    void decideOnLoad(const std::shared_ptr<NSURLRequest>& request, WebEngine::Way way, const Decision& decide) override {
        const auto view = strong(&view_);
        const auto delegate = view->navigationDelegate.lock();
        if (!delegate) return decide(true);
        // The source frame carries the new request and the target frame the engine's present one.
        // The lambda copies `decide`, so the delegate may keep the handler and answer after this
        // method has returned.
        delegate->decidePolicyForNavigationAction(
            *view, actionFor(request, way, make<WKFrameInfo>(view->engine_->request())),
            [decide](WKNavigationActionPolicy policy) { decide(policy == WKNavigationActionPolicyAllow); });
    }
    bool wantsNewWindow(const std::shared_ptr<NSURLRequest>& request, WebEngine::Way way) override {
        const auto view = strong(&view_);
        // The null target frame tells the delegate that a new window is wanted. The view it
        // returns isn't used here, and the engine is told false either way.
        if (const auto delegate = view->UIDelegate.lock())
            delegate->createWebViewWithConfiguration(*view, view->configuration, actionFor(request, way, nullptr), {});
        return false;
    }
    void decideOnResponse(const std::shared_ptr<NSURLResponse>& response, const Decision& decide) override {
        const auto view = strong(&view_);
        const auto delegate = view->navigationDelegate.lock();
        if (!delegate) return decide(true);
        delegate->decidePolicyForNavigationResponse(
            *view, {response}, [decide](WKNavigationResponsePolicy policy) { decide(policy == WKNavigationResponsePolicyAllow); });
    }

    void didStart(const WebEngine::Navigation& navigation) override {
        tell(&WKNavigationDelegate::didStartProvisionalNavigation, navigation);
    }
    void didRedirect(const WebEngine::Navigation& navigation) override {
        tell(&WKNavigationDelegate::didReceiveServerRedirectForProvisionalNavigation, navigation);
    }
    void didCommit(const WebEngine::Navigation& navigation) override {
        // Held for the whole method, because the scripts still need the view after the delegate
        // has been told.
        const auto view = strong(&view_);
        tell(&WKNavigationDelegate::didCommitNavigation, navigation);
        // Runs over a copy, since a script can post a message whose handler adds or removes user
        // scripts. They run in the order they were added, whatever their injectionTime.
        for (const WKUserScript& script : std::vector(view->configuration->userContentController->userScripts()))
            (void)view->engine_->evaluate(script.source);  // one that fails is the application's concern, and has no one to tell
    }
    void didFinish(const WebEngine::Navigation& navigation) override {
        // Comes before the delegate call, so that didFinishNavigation finds the final loading, URL
        // and title.
        didChangeAddressOrTitle();
        tell(&WKNavigationDelegate::didFinishNavigation, navigation);
    }
    void didFail(const WebEngine::Navigation& navigation, const NSError& error, bool hadCommitted) override {
        tell(hadCommitted ? &WKNavigationDelegate::didFailNavigation : &WKNavigationDelegate::didFailProvisionalNavigation, navigation,
             error);
    }

    void didMakeProgress(double progress) override { strong(&view_)->estimatedProgress = progress; }
    void didChangeAddressOrTitle() override {
        const auto view = strong(&view_);
        // Assigns only a value that differs, so that a call which finds nothing new leaves the
        // properties untouched.
        const auto set = [](auto& property, auto value) {
            if (property.get() != value) property = value;
        };
        set(view->loading, view->engine_->isLoading());
        set(view->URL, view->engine_->addressInSight());
        set(view->title, view->engine_->title());
    }

    std::vector<std::string> messageHandlerNames() const override {
        return view_.configuration->userContentController->messageHandlerNames();
    }
    void scriptSent(const std::string& name, const Value& body) override {
        const auto view = strong(&view_);
        view->configuration->userContentController->deliver({name, body, view});
    }

private:
    static WKNavigationAction actionFor(const std::shared_ptr<NSURLRequest>& request, WebEngine::Way way,
                                        std::shared_ptr<WKFrameInfo> target) {
        // Apart from Other, the numbers of WebEngine::Way must match those of WKNavigationType, as
        // they are cast directly: a way with the value 2 becomes WKNavigationTypeBackForward.
        // Other is mapped by name to -1.
        const auto type = way == WebEngine::Way::Other ? WKNavigationTypeOther : WKNavigationType(way);
        return {request, type, make<WKFrameInfo>(request), std::move(target)};
    }
    // Calls one delegate method, given as a member pointer, with the view, the navigation and
    // whatever follows, such as the error from didFail. The locked pointer keeps the delegate
    // alive until the call returns.
    template <class... A>
    void tell(void (WKNavigationDelegate::*what)(WKWebView&, const Navigation&, const A&...), const WebEngine::Navigation& navigation,
              const A&... arguments) {
        const auto view = strong(&view_);
        const auto delegate = view->navigationDelegate.lock();
        if (delegate) ((*delegate).*what)(*view, std::static_pointer_cast<WKNavigation>(navigation), arguments...);
    }
    WKWebView& view_;
};

static std::shared_ptr<WKNavigation> asNavigation(const WebEngine::Navigation& navigation) {
    return std::static_pointer_cast<WKNavigation>(navigation);
}

// The engine is built with a reference to the client, so client_ must stay declared before engine_
// in the class; members are initialised in the order of declaration, not of this list.
WKWebView::WKWebView(const CGRect& frame, std::shared_ptr<WKWebViewConfiguration> configuration)
    : UIView(frame), configuration(std::move(configuration)), client_(std::make_unique<Client>(*this)), engine_(make<WebEngine>(*client_)) {
    addSubview(engine_->scrollView);
}

void WKWebView::didMake() {
    UIView::didMake();
    for (const unsigned edge : {UIRectEdgeLeft, UIRectEdgeRight}) {
        const auto swipe = make<UIScreenEdgePanGestureRecognizer>();
        swipe->edges = edge;
        // The recognizer is captured as a bare pointer: a shared one, kept in its own target,
        // would make it own itself.
        swipe->addTarget({this, [this, recognizer = swipe.get()] { swiped(*recognizer); }});
        addGestureRecognizer(swipe);
    }
}

// Refuses an edge swipe when the gestures are off or there is no page in that direction; other
// recognizers may begin.
bool WKWebView::gestureRecognizerShouldBegin(UIGestureRecognizer& recognizer) {
    const auto* swipe = dynamic_cast<UIScreenEdgePanGestureRecognizer*>(&recognizer);
    return !swipe || (allowsBackForwardNavigationGestures && (swipe->edges == UIRectEdgeLeft ? canGoBack() : canGoForward()));
}

void WKWebView::swiped(UIScreenEdgePanGestureRecognizer& swipe) {
    constexpr double farEnough = 60;
    // Acts once, when the finger lifts, and only from 60 points of sideways travel: 59 does
    // nothing, 60 navigates. The edge decides the direction, not the sign of the movement.
    if (swipe.state() != UIGestureRecognizerStateEnded || std::abs(swipe.translationInView(this).x) < farEnough) return;
    if (swipe.edges == UIRectEdgeLeft)
        goBack();
    else
        goForward();
}

// The engine is shared and could outlive the view, while its client can't, so it is closed while
// the client still exists.
WKWebView::~WKWebView() { engine_->close(); }

const std::shared_ptr<UIWebScrollView>& WKWebView::webScrollView() const { return engine_->scrollView; }
void WKWebView::layoutSubviews() { engine_->viewDidLayOut(bounds()); }

WKWebView::Navigation WKWebView::loadRequest(const std::shared_ptr<NSURLRequest>& request) {
    const auto navigation = asNavigation(engine_->load(request));
    // Brings loading and URL up to date before the caller gets the navigation back.
    client_->didChangeAddressOrTitle();
    return navigation;
}
WKWebView::Navigation WKWebView::loadHTMLString(const std::string& html, const NSURL& baseURL) {
    return asNavigation(engine_->loadText(html, baseURL));
}
WKWebView::Navigation WKWebView::reload() { return asNavigation(engine_->reload()); }
void WKWebView::stopLoading() { engine_->stop(); }
bool WKWebView::canGoBack() const { return engine_->canGo(-1); }
bool WKWebView::canGoForward() const { return engine_->canGo(1); }
WKWebView::Navigation WKWebView::goBack() { return asNavigation(engine_->go(-1)); }
WKWebView::Navigation WKWebView::goForward() { return asNavigation(engine_->go(1)); }

// Builds a snapshot with new items at each call, so items from two calls can't be compared by
// pointer. With four entries and current 2, entries 0 and 1 go to backList, 2 is currentItem and 3
// goes to forwardList; backItem() is then entry 1. An empty history leaves currentItem null.
WKBackForwardList WKWebView::backForwardList() const {
    WKBackForwardList list;
    const auto& history = engine_->history();
    for (size_t i = 0; i < history.size(); ++i) {
        auto item = make<WKBackForwardListItem>(history[i].url(), history[i].initialURL, history[i].title);
        if (i == engine_->current())
            list.currentItem = std::move(item);
        else
            (i < engine_->current() ? list.backList : list.forwardList).push_back(std::move(item));
    }
    return list;
}

void WKWebView::evaluateJavaScript(const std::string& script, ScriptCompletion completionHandler) {
    const auto result = engine_->evaluate(script);
    // Done even without a completion handler, since the script may have changed the title or begun
    // a load.
    client_->didChangeAddressOrTitle();
    if (!completionHandler) return;
    const NSError error = result ? NSError()
                                 : NSError(WKErrorDomain, WKErrorJavaScriptExceptionOccurred,
                                           {{NSError::localizedDescriptionKey, "A JavaScript exception occurred"},
                                            {NSError::underlyingErrorKey, result.error()}});
    // The block captures copies and not the view, so the answer still arrives if the view has gone
    // by then. After a failure the value is an empty Value and the error wraps the engine's own.
    mainQueue()->async([completionHandler, error, value = result.valueOr({})] { completionHandler(value, error); });
}

}  // namespace dulm
