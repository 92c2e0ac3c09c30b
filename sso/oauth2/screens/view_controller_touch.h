#pragma once
#include "platform/ui/view_controller.h"
#include "platform/url/cookie.h"
#include "platform/web/ui_web_view.h"
#include "sso/oauth2/sign_in.h"
#include "ui/kit/web/page_title.h"

namespace dulm {

// Notifications, with the screen as sender.
inline constexpr const char* kBVKOAuth2CookiesWillSwapOut = "kBVKOAuth2CookiesWillSwapOut";
inline constexpr const char* kBVKOAuth2CookiesDidSwapIn = "kBVKOAuth2CookiesDidSwapIn";
inline constexpr const char* kBVKOAuth2WebViewStartedLoading = "kBVKOAuth2WebViewStartedLoading";  // once until it has stopped
inline constexpr const char* kBVKOAuth2WebViewStoppedLoading = "kBVKOAuth2WebViewStoppedLoading";
inline constexpr const char* kBVKOAuth2WebViewKey = "kBVKOAuth2WebViewKey";
inline constexpr const char* kBVKOAuth2WebViewStopKindKey = "kBVKOAuth2WebViewStopKindKey";  // "finished", "failed" or "cancelled"

/// The web page of an OAuth 2 sign-in. While it is on the screen, the shared jar holds the page's cookies, and the application's lie by; a
/// program that dies meanwhile has them again at its next launch. The completion comes once, unless the sign-in is cancelled by
/// `cancelSigningIn`: with credentials, or with the reason why not; -1000 when the user has closed the page. Main thread.
class BVKOAuth2ViewControllerTouch : public UIViewController, public UIWebViewDelegate {
public:
    using Completion = std::function<void(BVKOAuth2ViewControllerTouch&, const BVKOAuth2Authentication::Ref&, const NSError&)>;
    /// An empty item name: the keychain isn't used.
    BVKOAuth2ViewControllerTouch(BVKOAuth2Authentication::Ref authentication, NSURL authorizationURL, std::string keychainItemName,
                                 Completion completion);
    /// Quemba's own page.
    BVKOAuth2ViewControllerTouch(const std::string& scope, const std::string& clientID, const std::string& clientSecret,
                                 std::string keychainItemName, Completion completion);

    const std::shared_ptr<BVKOAuth2SignIn>& signIn() const { return signIn_; }
    const BVKOAuth2Authentication::Ref& authentication() const { return authentication_; }
    const std::shared_ptr<UIWebView>& webView() const { return webView_; }
    void setWebView(std::shared_ptr<UIWebView> webView) { webView_ = std::move(webView); }  // before the view loads

    std::string keychainItemName, keychainItemAccessibility;
    bool shouldUseKeychain() const { return !keychainItemName.empty(); }
    std::string initialHTMLString;                      // shown before the page
    std::optional<bool> showsInitialActivityIndicator;  // none: unless there is such a text
    Job popViewBlock;                                   // takes the screen away, instead of the navigation controller
    Value userData;
    Dictionary properties;
    double networkLossTimeoutInterval() const { return signIn_->networkLossTimeoutInterval; }
    void setNetworkLossTimeoutInterval(double seconds) { signIn_->networkLossTimeoutInterval = seconds; }

    void cancelSigningIn();
    virtual void popView();
    virtual void swapOutCookies();
    virtual void swapInCookies();
    virtual std::shared_ptr<NSHTTPCookieStorage> systemCookieStorage() { return NSHTTPCookieStorage::sharedHTTPCookieStorage(); }

    void loadView() override;
    void viewWillAppear(bool animated) override;
    void viewDidAppear(bool animated) override;
    void viewWillDisappear(bool animated) override;
    bool accessibilityPerformEscape() override;  // to the page before

    bool shouldStartLoadWithRequest(UIWebView& webView, const std::shared_ptr<NSURLRequest>& request,
                                    UIWebViewNavigationType type) override;
    void webViewDidStartLoad(UIWebView& webView) override;
    void webViewDidFinishLoad(UIWebView& webView) override;
    void didFailLoadWithError(UIWebView& webView, const NSError& error) override;

protected:
    void didMake() override;
    void prepareWebView();  // for whichever view holds it
    virtual std::shared_ptr<BVKOAuth2SignIn> makeSignIn(BVKOAuth2SignIn::Delegate delegate);
    enum class Stop { Finished, Failed, Cancelled };
    void announceStop(Stop kind);                   // of a load that was announced; else nothing
    virtual void nextPageFailed(const NSError&) {}  // the one before it stays, and the user may try again

private:
    using Cookies = std::vector<NSHTTPCookie>;
    void displayRequest(const std::shared_ptr<NSURLRequest>& request);
    void finishedWithAuth(const BVKOAuth2Authentication::Ref& authentication, const NSError& error);
    void wasClosed();
    void announceStart();
    void updateButtons();
    void hideInitialActivityIndicator();
    Cookies swapBrowserCookies(const Cookies& cookies);
    void acceptCookiesWhileShown();

    const BVKOAuth2Authentication::Ref authentication_;
    const NSURL authorizationURL_;
    Completion completion_;  // until it has been called
    std::shared_ptr<BVKOAuth2SignIn> signIn_;
    std::shared_ptr<UIWebView> webView_;
    std::shared_ptr<FUEWebPageTitle> pageTitle_;
    std::shared_ptr<UIBarButtonItem> backButton_, forwardButton_;  // null in a screen that has none
    std::shared_ptr<UIView> initialActivityIndicator_;
    std::shared_ptr<NSURLRequest> waitingRequest_;  // behind the initial text

    bool hasBeenShown_ = false, hasAppeared_ = false, hasAnnouncedStart_ = false, hasDoneFinalRedirect_ = false, hasRemovedItself_ = false;
    bool cookiesAreSwappedOut_ = false;
    std::shared_ptr<Cookies> systemCookies_;  // those that it has put aside
    Cookies signInCookies_;
    std::optional<NSHTTPCookieStorage::AcceptPolicy> savedCookiePolicy_;
};

}  // namespace dulm
