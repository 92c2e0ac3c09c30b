/*
 * Runs one of two kinds of web view and passes what happens in it to a weakly held delegate. A
 * load begins in loadRequest() or in the page itself; shouldStartLoadWithRequest() then lets it go
 * on, hands it to the external launcher or stops it. currentURL_ moves as soon as a load begins,
 * so it can be ahead of pageInSight(). isLedByStranger_ builds up over the hops of one load and
 * helps decide whether a call needs a prompt. The older kind is polled by pageInfoMonitor_; the
 * newer one reports through watched properties and a script message.
 */
#include "app/screens/browser/web_view_controller.h"

#include "accounts/screens/web_view_authorization_handler.h"
#include "analytics/gateway/experiments.h"
#include "foundation/config/flags.h"
#include "foundation/web/url_classification.h"
#include "platform/base/text.h"
#include "platform/storage/keyed_archive.h"
#include "platform/system/notification_center.h"
#include "platform_utils/open_in_app/x_callback_url.h"
#include "ui/framework/additions/application.h"
#include "ui/framework/additions/scroll_views.h"
#include "ui/framework/links/external_application_launcher.h"
#include "ui/framework/links/external_url_prompter.h"

namespace dulm {

constexpr const char *themeColorReporter = "JEUThemeColorReporter", *restoredPageKey = "_currentURLString", *blankPage = "about:blank";
// format() puts the handler's name in place of %@. It must be the name given to
// addScriptMessageHandler(), or the color reaches nobody.
constexpr const char* webkitThemeColorMonitor =
    "var JEUThemeColor = document.querySelector('meta[name=theme-color]'); if (JEUThemeColor && JEUThemeColor.content) "
    "{window.webkit.messageHandlers.%@.postMessage(JEUThemeColor.content);}";
constexpr const char* pauseMedia =
    "Array.prototype.forEach.call(  document.querySelectorAll('video, audio'),   function(media) { media.pause(); })";
// 30 s at 500 ms leaves room for about 60 looks at a page after a load, 5 s for about 10 after a
// touch.
constexpr Duration pollEvery = 500ms, pollAfterLoad = 30s, pollAfterTouch = 5s, scrollDelegateLives = 2s;

bool JEUWebViewController::isWKWebViewEnabled() { return JEUExperimentManager::sharedInstance().shouldUseWKWebView(); }

void JEUWebViewController::didMake() {
    JEUViewController::didMake();
    auto& center = NSNotificationCenter::defaultCenter();
    center.addObserver(this, kJEUCurrentAccountDidChange, nullptr, [this](auto&) { currentAccountDidChange(); });
    center.addObserver(this, kJEUExternalURLLauncherWillPrompt, nullptr, [this](auto&) { externalURLLauncherWillPrompt(); });
    for (const char* name : {"MPRemoteCommandTargetsDidChangeNotification", "MPAVControllerItemReadyToPlayNotification"})
        center.addObserver(this, name, nullptr, [this](auto&) { videoPlayBackWillStart(); });
    center.addObserver(this, UIApplicationDidEnterBackgroundNotification, nullptr, [this](auto&) { didSyncTimeOffset_ = false; });
}

// A watch may have up to 30 s left to poll, so it ends with its owner. The newer kind has no
// monitor, hence the check.
JEUWebViewController::~JEUWebViewController() {
    if (pageInfoMonitor_) pageInfoMonitor_->stopMonitoring();
}

// The view

std::shared_ptr<JEUWebViewProtocol> JEUWebViewController::webView() {
    // Asking for the view runs loadView() when there is none yet, which sets one of the two
    // pointers. So a load can be requested before the controller is shown.
    view();
    return older_ ? std::shared_ptr<JEUWebViewProtocol>(older_) : newer_;
}

void JEUWebViewController::loadView() {
    const auto root = make<UIView>(CGRect(0, 0, 1, 1));
    const auto page = isWKWebView() ? makeNewerWebView(root->bounds()) : makeOlderWebView(root->bounds());
    // Has to come before the first webView() below: that calls view(), which without a view set
    // would enter loadView() again.
    setView(root);
    page->restorationIdentifier = "WebView";
    page->autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleHeight;
    webView()->jeu_setDelegate(strong(this));
    startManagingScrollsToTop(*webView()->jeu_scrollView());
    allowScrollsToTop(*webView()->jeu_scrollView(), true);
    root->addSubview(page);
}

std::shared_ptr<UIView> JEUWebViewController::makeOlderWebView(const CGRect& frame) {
    older_ = make<JEUWebView>(frame);
    older_->dataDetectorTypes = 0;
    older_->scalesPageToFit = true;
    older_->progressDelegate = weak(this);
    pageInfoMonitor_ = make<VRNWebViewPageInfoMonitor>(older_, weak(this));
    // With no minimum duration, and neither cancelling nor delaying, this sees a touch at its very
    // start and leaves it to the page.
    touchRecognizer_ = make<UILongPressGestureRecognizer>();
    touchRecognizer_->cancelsTouchesInView = touchRecognizer_->delaysTouchesEnded = false;
    touchRecognizer_->minimumPressDuration = 0;
    touchRecognizer_->delegate = weak(this);
    older_->addGestureRecognizer(touchRecognizer_);
    return older_;
}

std::shared_ptr<UIView> JEUWebViewController::makeNewerWebView(const CGRect& frame) {
    newer_ = make<JEURestorableWKWebView>(frame, make<WKWebViewConfiguration>());
    newer_->allowsBackForwardNavigationGestures = true;
    newer_->estimatedProgress.watch(this,
                                    [this](double, double now) { tell(&JEUWebViewControllerDelegate::didReceiveProgressChange, now); });
    newer_->title.watch(this, [this](auto&, const std::string& now) {
        tell(&JEUWebViewControllerDelegate::didUpdateTitle, std::optional(now), newer_->URL.get().absoluteString());
    });
    newer_->URL.watch(this, [this](auto&, const NSURL& now) {
        if (!now) return;
        // A script's history.pushState() on a finished page changes the URL without a load: the
        // address is taken over below, but the delegate hears of no new page.
        if (newer_->loading) return didStartPageLoad(now);
        setCurrentURL(now);  // the page in sight has moved within itself, or nothing has come to take its place
        isLoadingDistinctPage_ = false;
    });
    // A page that has crashed leaves its scroll view white.
    newer_->webScrollView()->givenBackgroundColor.watch(this, [this](auto&, const std::optional<UIColor>& now) {
        if (now == UIColor::whiteColor()) tell(&JEUWebViewControllerDelegate::webViewControllerDidCrash);
    });
    // The scroll view still calls a delegate that has just gone.
    newer_->webScrollView()->givenDelegate.watch(this, [](auto&, const std::weak_ptr<UIScrollViewDelegate>& now) {
        if (const auto kept = now.lock()) mainQueue()->after(scrollDelegateLives, [kept] {});
    });
    return newer_;
}

void JEUWebViewController::viewWillAppear(bool animated) {
    JEUViewController::viewWillAppear(animated);
    // Decoding only notes the address. The load waits until here, and the exchange makes it happen
    // once.
    if (std::exchange(didRestore_, false)) reload();
    if (!newer_) return;
    auto& content = *newer_->configuration->userContentController;
    // WebKit raises an exception when a name gets a second handler, so one that is still there has
    // to go first.
    content.removeScriptMessageHandlerForName(themeColorReporter);
    // The content controller owns its handlers, so a strong pointer would close a circle through
    // newer_ and keep this controller alive.
    content.addScriptMessageHandler(weak(this), themeColorReporter);
    content.addUserScript({format(webkitThemeColorMonitor, themeColorReporter)});
}

void JEUWebViewController::viewWillDisappear(bool animated) {
    webView()->jeu_evaluateJavaScript(pauseMedia);
    if (newer_) {
        newer_->configuration->userContentController->removeScriptMessageHandlerForName(themeColorReporter);
        newer_->configuration->userContentController->removeAllUserScripts();
    }
    JEUViewController::viewWillDisappear(animated);
}

void JEUWebViewController::encodeRestorableStateWithCoder(NSKeyedArchiver& coder) {
    JEUViewController::encodeRestorableStateWithCoder(coder);
    // Saved as written, not as currentURLString() shows it: decoding %26 to & would make a
    // different query.
    coder.encodeObject(currentURL_.absoluteString(), restoredPageKey);
}

void JEUWebViewController::decodeRestorableStateWithCoder(NSKeyedUnarchiver& coder) {
    JEUViewController::decodeRestorableStateWithCoder(coder);
    currentURL_ = NSURL::fromString(coder.decodeObject(restoredPageKey).string());
    didRestore_ = true;
}

// The page

void JEUWebViewController::loadRequest(const std::shared_ptr<NSURLRequest>& request) {
    // Sets currentURL_ before the web view reports anything. When it then names the same address,
    // setCurrentURL() sees no change and previousURL_ survives.
    didStartPageLoad(request->URL);
    currentRequest_ = request;
    webView()->jeu_loadRequest(request);
}

void JEUWebViewController::loadBlankPage() {
    cancelScrollForWebkitBug();
    webView()->jeu_evaluateJavaScript("document.body.innerHTML = ''; document.body.style.background = '#eeeeee';");
}

void JEUWebViewController::reload() {
    didStartPageLoad(currentURL_);
    webView()->jeu_reload();
    // After a failed first load or a restore the web view has no address and nothing to repeat, so
    // currentURL_ is loaded as a new request.
    const bool hasNoPageYet = !webView()->jeu_URL();
    if (hasNoPageYet && currentURL_) webView()->jeu_loadRequest(make<NSMutableURLRequest>(currentURL_));
}

bool JEUWebViewController::goBack() {
    const bool can = webView()->jeu_canGoBack();
    if (can) webView()->jeu_goBack();
    return can;
}

bool JEUWebViewController::goForward() {
    const bool can = webView()->jeu_canGoForward();
    if (can) webView()->jeu_goForward();
    return can;
}

void JEUWebViewController::setCurrentURL(NSURL url) {
    // The sign-in address is swapped for the page it leads to, so currentURL() names that page and
    // not the detour.
    if (pageBehindSignIn_ && url == signInAddress_) url = pageBehindSignIn_;  // the other is good for one time, and only here
    const bool isOnlyServer = url.pathAsWritten().empty() && url.query().empty() && url.fragment().empty() && !url.host().empty();
    if (isOnlyServer) url = NSURL::fromString(url.absoluteString() + "/");
    if (url != currentURL_) previousURL_ = std::exchange(currentURL_, std::move(url));
}

void JEUWebViewController::didStartPageLoad(const NSURL& url) {
    if (!url || url.absoluteString() == blankPage) return;
    setCurrentURL(url);
    isLoadingDistinctPage_ = true;
    tell(&JEUWebViewControllerDelegate::didStartLoadingDistinctPageWithURLString, url.absoluteString());
}

std::string JEUWebViewController::currentURLString() const {
    return urlDecode(currentURL_.absoluteString()).value_or(currentURL_.absoluteString());
}

std::string JEUWebViewController::currentPageTitle() {
    const auto title = pageInfoMonitor_ ? pageInfoMonitor_->currentTitle : std::nullopt;
    return title ? *title : webView()->jeu_title();
}

NSURL JEUWebViewController::currentExternalURL() {
    const NSURL url = currentURL_.scheme() == "about" ? webView()->jeu_URL() : currentURL_;
    const Dictionary replacements = BXRFlags::flags().quembaSearchReferrerTransform();
    if (!hasQuembaHost(url) || replacements.empty()) return url;
    std::string text = url.absoluteString();
    for (const auto& [old, now] : replacements) text = replaceAll(text, old, now.string());
    return NSURL::fromString(text);
}

void JEUWebViewController::openInVastel() { JEUExternalApplicationLauncher::sharedLauncher().openURLInVastel(currentExternalURL()); }

void JEUWebViewController::openInSafari() {
    const NSURL url = currentExternalURL();
    if (const auto opener = applicationThatOpensURLs(); url && opener) opener->openURL(url);
}

// Where links lead

static bool isMakersPage(const NSURL& page) { return hasQuembaHost(page) || hasStroviaHost(page); }

// False means that the page must not load the request, also when something else has taken it. The
// order matters: sign-out and the launcher come before the delegate, which so hears only of what
// would stay here.
bool JEUWebViewController::shouldStartLoadWithRequest(JEUWebViewProtocol&, const std::shared_ptr<NSURLRequest>& request,
                                                      UIWebViewNavigationType type) {
    const auto alive = strong(this);
    const NSURL& url = request->URL;
    cancelScrollForWebkitBug();
    if (actionSheetVisible_) return false;
    if (url.absoluteString() == blankPage) return true;
    // A tap or a sent form is the user's own doing, so a sign-out after it may ask again; a
    // redirect doesn't renew that.
    if (type == UIWebViewNavigationTypeLinkClicked || type == UIWebViewNavigationTypeFormSubmitted) hasAskedWhoGoesOn_ = false;
    const bool signsOut = url.absoluteString() == webViewSignOutURL && (isProxiedRequest(*request) || isCalledFromMakersPage());
    if (signsOut && (handleUserSignOut() || hasAskedWhoGoesOn_)) return false;

    const bool isMainDocument = url == request->mainDocumentURL;
    const auto native = VRNNativeURL::nativeURL(url);
    // A frame that loads by itself has type Other and is not the main document, so it can leave
    // only by a native URL with a handler. A main page redirected to tel:117 is Other too, yet may
    // leave.
    const bool mayLeave = type != UIWebViewNavigationTypeOther || isMainDocument || (native && native->hasRegisteredHandler);
    if (mayLeave && launchExternally(url)) return false;
    const auto asked = delegate.lock();
    if (asked && !asked->shouldStartLoadWithRequest(*this, request, type)) return false;
    monitorPageInfoChanges();
    // Comes after launchExternally(), so it counts from the next hop on. Say the maker's page
    // leads to a.test, which redirects to tel:0900: the first hop sets the flag, and the second is
    // judged as a stranger's call. A further hop over the maker's host doesn't lift it.
    if (isMainDocument && !isMakersPage(url)) isLedByStranger_ = true;
    return true;
}

// The notice of a prompt reaches every controller that observes it. The flag is up just during the
// call, so only the one whose link is leaving reacts.
bool JEUWebViewController::launchExternally(const NSURL& url) {
    isLaunchingExternalURL_ = true;
    const bool isCall = equalIgnoringAsciiCase(url.scheme(), "tel");
    const bool isTaken =
        isCall ? externalURLLauncher->launchURLExternally(url, !isCalledFromMakersPage()) : externalURLLauncher->launchURLExternally(url);
    isLaunchingExternalURL_ = false;
    return isTaken;
}

NSURL JEUWebViewController::pageInSight() const {
    if (older_) return older_->jeu_URL();
    // The newer kind's own URL may already name a page on its way; the current item of the history
    // changes only when that page arrives.
    const auto item = newer_ ? newer_->backForwardList().currentItem : nullptr;
    return item ? item->URL : NSURL();
}

/// A stranger's server that the maker's page leads to may redirect to a call: so what is on its way counts, too.
bool JEUWebViewController::isCalledFromMakersPage() const {
    const NSURL page = pageInSight();
    return isMakersPage(page ? page : referringURL) && !isLedByStranger_;
}

void JEUWebViewController::externalURLLauncherWillPrompt() {
    if (!isLaunchingExternalURL_) return;
    if (!pageInSight()) return tell(&JEUWebViewControllerDelegate::webViewControllerWillShowRedirectPromptWithoutContent);
    const auto judge = [this](const Value& result, const NSError& error) {
        const auto* text = result.getIf<std::string>();  // the older kind answers texts
        const int64_t parts = text ? integerFromText(*text) : result.int64();
        if (!error && parts == 0) tell(&JEUWebViewControllerDelegate::webViewControllerWillShowRedirectPromptWithoutContent);
    };
    // The answer comes later, when the controller may be gone, hence weakly(). A body without
    // child nodes counts as empty.
    webView()->jeu_evaluateJavaScript("document.body.childNodes.length", weakly(this, judge));
}

bool JEUWebViewController::shouldLoadNewWindowRequest(JEUWebViewProtocol&, const std::shared_ptr<NSURLRequest>& request) {
    const auto asked = delegate.lock();
    return !asked || asked->shouldLoadNewWindowRequest(*this, request);
}

// How loads go

void JEUWebViewController::jeuWebViewDidStartLoad(JEUWebViewProtocol&) {
    monitorPageInfoChanges();
    tell(&JEUWebViewControllerDelegate::webViewControllerDidStartLoad);
}

void JEUWebViewController::jeuWebViewDidFinishLoad(JEUWebViewProtocol&) {
    const auto alive = strong(this);
    isLedByStranger_ = isStranger_ = false;
    pageBehindSignIn_ = {};
    monitorPageInfoChanges();
    if (pageInfoMonitor_) pageInfoMonitor_->updatePageInfo();
    // Cleared before the delegate is told, so a load that it starts from there keeps its own flag.
    if (std::exchange(isLoadingDistinctPage_, false)) tell(&JEUWebViewControllerDelegate::webViewControllerDidFinishLoadingDistinctPage);
    if (older_ && !longPressRecognizer_) {
        longPressRecognizer_ = make<UILongPressGestureRecognizer>();
        longPressRecognizer_->addTarget({this, &JEUWebViewController::longPressOnImage});
        longPressRecognizer_->cancelsTouchesInView = false;
        longPressRecognizer_->delegate = weak(this);
        view()->addGestureRecognizer(longPressRecognizer_);
    }
    tell(&JEUWebViewControllerDelegate::webViewControllerDidFinishLoad);
}

void JEUWebViewController::didFailLoadWithError(JEUWebViewProtocol&, const NSError& error) {
    constexpr int64_t harmless[] = {101, 102, 204};  // can't be shown here; a decision stopped it; a plug-in took over
    // A second tap, for example, cancels the first load after the new one has already raised
    // isLedByStranger_. Clearing it then would let a stranger's redirect dial without a prompt.
    if (error.code() != NSURLErrorCancelled) isLedByStranger_ = isStranger_ = false;  // else the next load may have begun
    if (Value(error.userInfo())[NSURLErrorFailingURLStringErrorKey] == Value(blankPage) || error.code() == NSURLErrorCancelled) return;
    if (error.domain() == "WebKitErrorDomain" && std::find(std::begin(harmless), std::end(harmless), error.code()) != std::end(harmless))
        return;
    tell(&JEUWebViewControllerDelegate::didFailLoadWithError, error);
}

void JEUWebViewController::monitorPageInfoChanges() {
    if (pageInfoMonitor_) pageInfoMonitor_->monitorPageInfoChangesWithInterval(pollEvery, pollAfterLoad);
}

void JEUWebViewController::progressDidChange(JEUWebView&, double progress) {
    tell(&JEUWebViewControllerDelegate::didReceiveProgressChange, progress);
}
void JEUWebViewController::didUpdateTitle(UIWebView&, const std::optional<std::string>& title, const std::string& forURLString) {
    tell(&JEUWebViewControllerDelegate::didUpdateTitle, title, forURLString);
}
void JEUWebViewController::didUpdateThemeColor(UIWebView&, const std::optional<std::string>& color, const std::string& forURLString) {
    tell(&JEUWebViewControllerDelegate::didUpdateThemeColor, color, forURLString);
}
void JEUWebViewController::didReceiveScriptMessage(WKUserContentController&, const WKScriptMessage& message) {
    const auto* color = message.body.getIf<std::string>();
    if (message.name == themeColorReporter && color)
        tell(&JEUWebViewControllerDelegate::didUpdateThemeColor, std::optional(*color), currentURL_.absoluteString());
}

bool JEUWebViewController::gestureRecognizerShouldReceiveTouch(UIGestureRecognizer& recognizer, const UITouch&) {
    if (&recognizer != touchRecognizer_.get()) return true;
    // A watch that still runs is left alone, since a touch would otherwise cut the 30 s after a
    // load to 5 s.
    if (!pageInfoMonitor_->isMonitoring()) pageInfoMonitor_->monitorPageInfoChangesWithInterval(pollEvery, pollAfterTouch);
    return false;  // it only notices that there is one
}

/// The older kind loses its new page while a finger drags the old one.
void JEUWebViewController::cancelScrollForWebkitBug() {
    if (webViewType_ != Older || !older_ || !older_->scrollView()->isDragging()) return;
    const auto parent = older_->superview();
    if (!parent) return;
    const auto siblings = parent->subviews();
    // Found before the removal, so the page returns to the same depth among its siblings. Leaving
    // the view tree is what ends the drag.
    const size_t index = size_t(std::find(siblings.begin(), siblings.end(), older_) - siblings.begin());
    older_->removeFromSuperview();
    parent->insertSubview(older_, index);
}

void JEUWebViewController::videoPlayBackWillStart() {
    const auto& application = UIApplication::sharedApplication();
    // While the application isn't active the flag stays down, so a later notice of playback tries
    // again.
    if (didSyncTimeOffset_ || application.applicationState() != UIApplication::Active) return;
    didSyncTimeOffset_ = true;
    syncWindowTimeOffsetsToKeyWindow(application);
}

}  // namespace dulm
