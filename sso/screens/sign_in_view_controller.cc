#include "sso/screens/sign_in_view_controller.h"

#include "foundation/logging/log.h"
#include "foundation/web/url_classification.h"
#include "platform/url/url_error.h"
#include "sso/resources.h"
#include "sso/screens/account_errors.h"
#include "sso/screens/fast_setup_view_controller.h"
#include "ui/kit/core/kit_functions.h"

namespace dulm {

static BVKOAuth2Authentication::Ref libraryAuthentication(const SSOConfiguration& configuration) {
    const auto authentication = SSOBVKOAuth2SignIn::signInClass().standardQuembaAuthenticationForScope(
        legacyLoginScope(), configuration.libraryClientID(), configuration.libraryClientSecret());
    authentication->setFetcherService(configuration.fetcherService);
    return authentication;
}

/// The service wants the user's profile, too, which the sign-in has.
static BVKOAuth2ViewControllerTouch::Completion withProfile(SSOSignInViewController::ResultHandler completion) {
    return [completion = std::move(completion)](BVKOAuth2ViewControllerTouch& screen, auto& authentication, auto& error) {
        if (completion) completion(screen.signIn()->userProfile(), authentication, error);
    };
}

SSOSignInViewController::SSOSignInViewController(std::shared_ptr<SSOConfiguration> configuration, ResultHandler completion)
    : BVKOAuth2ViewControllerTouch(libraryAuthentication(*configuration), SSOBVKOAuth2SignIn::signInClass().quembaAuthorizationURL, "",
                                   withProfile(std::move(completion))),
      configuration_(std::move(configuration)) {}

SSOSignInViewController::Ref SSOSignInViewController::forConfiguration(std::shared_ptr<SSOConfiguration> configuration,
                                                                       ResultHandler completion) {
    if (configuration->enableFastSetup) return make<SSOFastSetupSignInViewController>(std::move(configuration), std::move(completion));
    return make<SSOSignInViewController>(std::move(configuration), std::move(completion));
}

std::shared_ptr<BVKOAuth2SignIn> SSOSignInViewController::makeSignIn(BVKOAuth2SignIn::Delegate delegate) {
    const auto signIn =
        make<SSOBVKOAuth2SignIn>(authentication(), SSOBVKOAuth2SignIn::signInClass().quembaAuthorizationURL, std::move(delegate));
    signIn->shouldUseLoginScope = true;
    signIn->additionalAuthorizationParameters = configuration_->additionalAuthorizationParameters;
    return signIn;
}

void SSOSignInViewController::didMake() {
    BVKOAuth2ViewControllerTouch::didMake();
    setTitle(ssoText(SSOStringID::TitleSignIn));
    std::shared_ptr<UIWebView> webView;
    if (const auto provider = configuration_->webViewProvider) webView = std::dynamic_pointer_cast<UIWebView>(provider->webView());
    if (!webView) {
        webView = make<UIWebView>();
        webView->keyboardDisplayRequiresUserAction = false;
    }
    setWebView(webView);

    auto& center = NSNotificationCenter::defaultCenter();
    center.addObserver(this, kBVKOAuth2WebViewStartedLoading, strong(this), [this](auto&) { activityIndicator_->increment(); });
    center.addObserver(this, kBVKOAuth2WebViewStoppedLoading, strong(this), [this](auto&) { activityIndicator_->decrement(); });
    center.addObserver(this, kBVKOAuth2FetchStarted, authentication(), [this](auto&) { activityIndicator_->increment(); });
    center.addObserver(this, kBVKOAuth2FetchStopped, authentication(), [this](auto&) { activityIndicator_->decrement(); });
}

void SSOSignInViewController::beginSignInAt(const NSURL& page) {
    if (page) signIn()->authorizationURL = page;
    signIn()->startSigningIn();
}

void SSOSignInViewController::loadView() {
    webView()->setFrame(UIScreen::mainScreen().bounds());
    prepareWebView();
    setView(webView());
    if (closeItem) navigationItem()->setLeftBarButtonItem(closeItem);
    navigationItem()->setRightBarButtonItem(make<UIBarButtonItem>(activityIndicator_));
}

void SSOSignInViewController::viewDidAppear(bool animated) {
    BVKOAuth2ViewControllerTouch::viewDidAppear(animated);
    UIAccessibilityPostNotification(UIAccessibilityScreenChangedNotification, ssoText(SSOStringID::TitleSignIn));
}

// Cookies

void SSOSignInViewController::swapOutCookies() {
    if (const auto manager = configuration_->cookieManager) return manager->swapOutCookies();
    BVKOAuth2ViewControllerTouch::swapOutCookies();
}

void SSOSignInViewController::swapInCookies() {
    if (const auto manager = configuration_->cookieManager) return manager->swapInCookies();
    BVKOAuth2ViewControllerTouch::swapInCookies();
}

std::shared_ptr<NSHTTPCookieStorage> SSOSignInViewController::systemCookieStorage() {
    const auto manager = configuration_->cookieManager;
    const auto storage = manager ? manager->systemCookieStorage() : nullptr;
    return storage ? storage : BVKOAuth2ViewControllerTouch::systemCookieStorage();
}

// The page

bool SSOSignInViewController::shouldStartLoadWithRequest(UIWebView& webView, const std::shared_ptr<NSURLRequest>& request,
                                                         UIWebViewNavigationType type) {
    if (FUEURLAllowedForMinimumAge(request->URL.absoluteString(), configuration_->minimumAge))
        return BVKOAuth2ViewControllerTouch::shouldStartLoadWithRequest(webView, request, type);
    UIApplication::sharedApplication().openURL(request->URL.absoluteString());
    return false;
}

void SSOSignInViewController::didFailLoadWithError(UIWebView& webView, const NSError& error) {
    const bool isInsecure = error.domain() == NSURLErrorDomain && error.code() == NSURLErrorSecureConnectionFailed;
    const std::string host(NSURL::fromString(Value(error.userInfo())[NSURLErrorFailingURLErrorKey].string()).host());
    if (isInsecure) logError("App Transport Security error: %@", errorWithoutSecrets(error));
    if (!isInsecure || isMakersHost(host)) return BVKOAuth2ViewControllerTouch::didFailLoadWithError(webView, error);
    const auto alert = FUEAlertView::errorDialog();
    alert->setTitle(ssoText(SSOStringID::ErrorUnableToAddAccount));
    alert->setSubtitle(format(ssoText(SSOStringID::AppTransportSecurityErrorMessage), host));
    alert->show();
    announceStop(Stop::Failed);  // the page before it stays
}

void SSOSignInViewController::nextPageFailed(const NSError& error) {
    if (error.domain() == NSURLErrorDomain) alertViewForError(error, SSOStringID::ErrorUnableToAddAccount)->show();
}

}  // namespace dulm
