#pragma once
#include "sso/oauth2/screens/view_controller_touch.h"
#include "sso/screens/sign_in_activity_indicator.h"
#include "sso/service.h"
#include "sso/web_sign_in.h"
#include "ui/kit/state_navigation/screen.h"

namespace dulm {

/// The library's sign-in page. It stays until whoever shows it takes it away, and loads once it is on the screen and knows where to begin:
///
///     const auto page = SSOSignInViewController::forConfiguration(configuration, handler);
///     navigation->pushViewController(page, true);
///     page->beginSignInAt(advice.URI);
class SSOSignInViewController : public BVKOAuth2ViewControllerTouch, public FUEUIViewController {
public:
    using ResultHandler = SSOServiceSignInUIDelegate::ResultHandler;
    using Ref = std::shared_ptr<SSOSignInViewController>;
    SSOSignInViewController(std::shared_ptr<SSOConfiguration> configuration, ResultHandler completion);
    static Ref forConfiguration(std::shared_ptr<SSOConfiguration> configuration, ResultHandler completion);  // in the configured looks

    void beginSignInAt(const NSURL& page);  // none: the usual one

    std::shared_ptr<UIBarButtonItem> closeItem;  // on the left of the bar; null: none
    bool disableAutorotation = false;
    unsigned supportedOrientations = UIInterfaceOrientationMaskAll;
    const std::shared_ptr<SSOSignInActivityIndicator>& activityIndicator() const { return activityIndicator_; }

    void loadView() override;
    void viewDidAppear(bool animated) override;
    bool shouldAutorotate() const override { return !disableAutorotation; }
    unsigned supportedInterfaceOrientations() const override { return supportedOrientations; }
    void popView() override {}
    void swapOutCookies() override;
    void swapInCookies() override;
    std::shared_ptr<NSHTTPCookieStorage> systemCookieStorage() override;

    bool shouldStartLoadWithRequest(UIWebView& webView, const std::shared_ptr<NSURLRequest>& request,
                                    UIWebViewNavigationType type) override;
    void didFailLoadWithError(UIWebView& webView, const NSError& error) override;

protected:
    void didMake() override;
    std::shared_ptr<BVKOAuth2SignIn> makeSignIn(BVKOAuth2SignIn::Delegate delegate) override;
    void nextPageFailed(const NSError& error) override;
    const std::shared_ptr<SSOConfiguration> configuration_;

private:
    const std::shared_ptr<SSOSignInActivityIndicator> activityIndicator_ = make<SSOSignInActivityIndicator>();
};

}  // namespace dulm
