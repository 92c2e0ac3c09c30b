#include "sso/oauth2/screens/view_controller_touch.h"

#include "platform/base/format.h"
#include "platform/system/notification_center.h"
#include "platform/ui/navigation/navigation_controller.h"
#include "platform/url/shared_cookies.h"
#include "platform/url/url_error.h"
#include "sso/oauth2/keychain.h"
#include "ui/kit/core/activity_indicator.h"
#include "ui/kit/core/icon.h"
#include "ui/kit/core/leaving.h"

namespace dulm {

constexpr Duration delayOfEarlyEnd = 500ms;              // until the screen has come to rest
constexpr double earliestPlausibleTime = 1'293'840'000;  // 2011
constexpr const char* clockPage =
    "<html><body><div align=center><font size='7'>&#x231A; ?<br><i>System Clock Incorrect</i><br>%@</font></div></body></html>";

BVKOAuth2ViewControllerTouch::BVKOAuth2ViewControllerTouch(BVKOAuth2Authentication::Ref authentication, NSURL authorizationURL,
                                                           std::string keychainItemName, Completion completion)
    : keychainItemName(std::move(keychainItemName)),
      authentication_(std::move(authentication)),
      authorizationURL_(std::move(authorizationURL)),
      completion_(std::move(completion)) {}

BVKOAuth2ViewControllerTouch::BVKOAuth2ViewControllerTouch(const std::string& scope, const std::string& clientID,
                                                           const std::string& clientSecret, std::string keychainItemName,
                                                           Completion completion)
    : BVKOAuth2ViewControllerTouch(BVKOAuth2SignIn::signInClass().standardQuembaAuthenticationForScope(scope, clientID, clientSecret),
                                   BVKOAuth2SignIn::signInClass().quembaAuthorizationURL, std::move(keychainItemName),
                                   std::move(completion)) {}

void BVKOAuth2ViewControllerTouch::didMake() {
    UIViewController::didMake();
    Process::current().hold(strong(this));  // until the sign-in has ended: it may outlive the screens around it
    signIn_ = makeSignIn({
        .webRequest = weakly(this, [this](const std::shared_ptr<NSURLRequest>& request) { displayRequest(request); }),
        .finished = weakly(this, [this](auto& signedIn, auto& error) { finishedWithAuth(signedIn, error); }),
    });
}

std::shared_ptr<BVKOAuth2SignIn> BVKOAuth2ViewControllerTouch::makeSignIn(BVKOAuth2SignIn::Delegate delegate) {
    return make<BVKOAuth2SignIn>(authentication_, authorizationURL_, std::move(delegate));
}

void BVKOAuth2ViewControllerTouch::loadView() {
    UIViewController::loadView();
    if (!webView_) webView_ = make<UIWebView>();
    webView_->setFrame(view()->bounds());
    prepareWebView();
    view()->addSubview(webView_);

    const auto goes = [this](void (UIWebView::*where)()) { return UIAction(this, [this, where] { (webView_.get()->*where)(); }); };
    backButton_ = BWLIcon::templateBarButtonItemWithType(BWLIconArrowBack, goes(&UIWebView::goBack));
    forwardButton_ = BWLIcon::templateBarButtonItemWithType(BWLIconArrowForward, goes(&UIWebView::goForward));
    navigationItem()->rightBarButtonItems = {forwardButton_, backButton_};

    const auto indicator =
        make<BWLActivityIndicator>(CGRect(0, 0, BWLActivityIndicator::defaultHeight, BWLActivityIndicator::defaultHeight));
    indicator->setCenter(view()->bounds().center());
    indicator->autoresizingMask = UIViewAutoresizingFlexibleLeftMargin | UIViewAutoresizingFlexibleRightMargin |
                                  UIViewAutoresizingFlexibleTopMargin | UIViewAutoresizingFlexibleBottomMargin;
    indicator->startAnimating();
    view()->addSubview(indicator);
    initialActivityIndicator_ = indicator;
}

void BVKOAuth2ViewControllerTouch::prepareWebView() {
    webView_->autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleHeight;
    webView_->setDelegate(weak(this));
    webView_->outlivesPhoneUser = true;  // who signs in becomes the phone's user
    pageTitle_ = make<FUEWebPageTitle>(navigationItem(), webView_->webScrollView());
}

// ---- Coming and going

void BVKOAuth2ViewControllerTouch::viewWillAppear(bool animated) {
    UIViewController::viewWillAppear(animated);
    const auto self = strong(this);
    NSNotificationCenter::defaultCenter().post(kBVKOAuth2CookiesWillSwapOut, self);
    if (!std::exchange(cookiesAreSwappedOut_, true)) swapOutCookies();
    if (std::exchange(hasBeenShown_, true)) return;
    acceptCookiesWhileShown();
    if (!signIn_->startSigningIn()) RunLoop::current().after(delayOfEarlyEnd, weakly(this, [this] { popView(); }));
}

void BVKOAuth2ViewControllerTouch::acceptCookiesWhileShown() {
    const auto storage = systemCookieStorage();
    if (storage->cookieAcceptPolicy() != NSHTTPCookieStorage::AcceptNever) return;
    savedCookiePolicy_ = NSHTTPCookieStorage::AcceptNever;
    storage->setCookieAcceptPolicy(NSHTTPCookieStorage::AcceptOnlyFromMainDocumentDomain);
}

void BVKOAuth2ViewControllerTouch::viewDidAppear(bool animated) {
    UIViewController::viewDidAppear(animated);
    hasAppeared_ = true;
}

void BVKOAuth2ViewControllerTouch::viewWillDisappear(bool animated) {
    UIViewController::viewWillDisappear(animated);
    const auto self = strong(this);
    if (std::exchange(cookiesAreSwappedOut_, false)) swapInCookies();
    NSNotificationCenter::defaultCenter().post(kBVKOAuth2CookiesDidSwapIn, self);
    whenLeavingForGood(*this, weakly(this, [this] { wasClosed(); }));  // last: whoever hears of it has the application's cookies back
}

bool BVKOAuth2ViewControllerTouch::accessibilityPerformEscape() {
    const bool can = webView_ && webView_->canGoBack();
    if (can) webView_->goBack();
    return can;
}

void BVKOAuth2ViewControllerTouch::wasClosed() {
    if (savedCookiePolicy_) systemCookieStorage()->setCookieAcceptPolicy(*std::exchange(savedCookiePolicy_, std::nullopt));
    if (hasRemovedItself_) return;
    announceStop(Stop::Cancelled);
    signIn_->windowWasClosed();
    popViewBlock = nullptr;
}

void BVKOAuth2ViewControllerTouch::popView() {
    const auto navigation = navigationController();
    const bool isOnTop = navigation && navigation->topViewController().get() == this;
    if ((!popViewBlock && !isOnTop) || !isViewLoaded() || view()->isHidden()) return;
    const auto self = strong(this);
    hasRemovedItself_ = true;
    if (const Job pop = std::exchange(popViewBlock, nullptr))
        pop();
    else
        navigation->popViewControllerAnimated(true);
    view()->setHidden(true);
}

void BVKOAuth2ViewControllerTouch::cancelSigningIn() {
    const auto self = strong(this);
    completion_ = nullptr;
    signIn_->cancelSigningIn();
    hasDoneFinalRedirect_ = true;
    Process::current().letGo(this);
}

// ---- Cookies

BVKOAuth2ViewControllerTouch::Cookies BVKOAuth2ViewControllerTouch::swapBrowserCookies(const Cookies& cookies) {
    const auto storage = systemCookieStorage();
    const auto policy = storage->cookieAcceptPolicy();
    storage->setCookieAcceptPolicy(NSHTTPCookieStorage::AcceptAlways);
    storage->changeHands();
    const Cookies before = storage->cookies();
    for (const auto& cookie : before) storage->deleteCookie(cookie);
    for (const auto& cookie : cookies) storage->setCookie(cookie);
    storage->setCookieAcceptPolicy(policy);
    return before;
}

namespace {
/// What each page on the screen has put aside: the first one the application's cookies, each further one those of the page under it.
struct CookiesPutAside : NSObject {
    std::vector<std::shared_ptr<std::vector<NSHTTPCookie>>> piles;
};
}  // namespace

void BVKOAuth2ViewControllerTouch::swapOutCookies() {
    auto& piles = shared<CookiesPutAside>().piles;
    if (piles.empty()) lendSharedCookies();
    systemCookies_ = std::make_shared<Cookies>(swapBrowserCookies(std::exchange(signInCookies_, {})));
    piles.push_back(systemCookies_);
}

/// Pages may go in any order: one that lies under another finds its cookies in the other's pile, and leaves its own pile there.
void BVKOAuth2ViewControllerTouch::swapInCookies() {
    auto& piles = shared<CookiesPutAside>().piles;
    const auto own = std::find(piles.begin(), piles.end(), std::exchange(systemCookies_, nullptr));
    if (own == piles.end()) return;
    const auto above = std::next(own);
    signInCookies_ = above == piles.end() ? swapBrowserCookies(**own) : std::exchange(**above, **own);
    piles.erase(own);
    if (piles.empty()) takeSharedCookiesBack();
}

// ---- The sign-in

void BVKOAuth2ViewControllerTouch::displayRequest(const std::shared_ptr<NSURLRequest>& request) {
    if (!request) return popView();
    if (Date::now().since1970() < earliestPlausibleTime)  // no certificate would hold
        return webView_->loadHTMLString(format(clockPage, Date::now()));
    if (showsInitialActivityIndicator.value_or(initialHTMLString.empty()) == false) hideInitialActivityIndicator();
    if (initialHTMLString.empty()) return webView_->loadRequest(request);
    waitingRequest_ = request;
    webView_->loadHTMLString(initialHTMLString);
}

void BVKOAuth2ViewControllerTouch::finishedWithAuth(const BVKOAuth2Authentication::Ref& signedIn, const NSError& error) {
    Process::current().letGo(this);
    const Completion completion = std::exchange(completion_, nullptr);
    if (!completion) return;
    if (!error && shouldUseKeychain()) (void)saveParamsToKeychainForName(keychainItemName, *signedIn, keychainItemAccessibility);
    completion(*this, signedIn, error);
}

// ---- The web view

bool BVKOAuth2ViewControllerTouch::shouldStartLoadWithRequest(UIWebView&, const std::shared_ptr<NSURLRequest>& request,
                                                              UIWebViewNavigationType) {
    if (hasDoneFinalRedirect_) return true;
    hasDoneFinalRedirect_ = signIn_->requestRedirectedToRequest(*request);
    return !hasDoneFinalRedirect_;
}

void BVKOAuth2ViewControllerTouch::webViewDidStartLoad(UIWebView&) {
    announceStart();
    updateButtons();
}

void BVKOAuth2ViewControllerTouch::webViewDidFinishLoad(UIWebView& webView) {
    const auto self = strong(this);
    announceStop(Stop::Finished);
    const std::string title = webView.stringByEvaluatingJavaScriptFromString("document.title").value_or("");
    if (!title.empty()) signIn_->titleChanged(title);
    if (const auto request = std::exchange(waitingRequest_, nullptr)) {
        initialHTMLString.clear();
        return webView.loadRequest(request);
    }
    hideInitialActivityIndicator();
    signIn_->cookiesChanged(*systemCookieStorage());
    updateButtons();
}

void BVKOAuth2ViewControllerTouch::didFailLoadWithError(UIWebView&, const NSError& error) {
    const auto self = strong(this);
    announceStop(Stop::Failed);
    if (!hasAppeared_)
        RunLoop::current().after(delayOfEarlyEnd, weakly(this, [this, error] { signIn_->loadFailedWithError(error); }));
    else if ((error.domain() != NSURLErrorDomain || error.code() != NSURLErrorCancelled) && !signIn_->loadFailedWithError(error))
        nextPageFailed(error);
}

void BVKOAuth2ViewControllerTouch::announceStart() {
    if (std::exchange(hasAnnouncedStart_, true)) return;
    NSNotificationCenter::defaultCenter().post(kBVKOAuth2WebViewStartedLoading, strong(this), {{kBVKOAuth2WebViewKey, webView_}});
}

void BVKOAuth2ViewControllerTouch::announceStop(Stop kind) {
    if (!std::exchange(hasAnnouncedStart_, false)) return;
    constexpr const char* names[] = {"finished", "failed", "cancelled"};
    NSNotificationCenter::defaultCenter().post(kBVKOAuth2WebViewStoppedLoading, strong(this),
                                               {{kBVKOAuth2WebViewKey, webView_}, {kBVKOAuth2WebViewStopKindKey, names[int(kind)]}});
}

void BVKOAuth2ViewControllerTouch::updateButtons() {
    if (backButton_) backButton_->enabled = webView_->canGoBack();
    if (forwardButton_) forwardButton_->enabled = webView_->canGoForward();
}

void BVKOAuth2ViewControllerTouch::hideInitialActivityIndicator() {
    if (initialActivityIndicator_) initialActivityIndicator_->setHidden(true);
}

}  // namespace dulm
