#pragma once
#include "sso/service.h"

namespace dulm {

class SSOBVKOAuth2SignIn;

/// Stands in for the sign-in screens and for the person before them, until there are screens: opens the advised page, follows the link that
/// bears the person's address, and acknowledges every dialog. Lives on the main thread, and serves one sign-in.
///
///     service.signInWithUIDelegate(make<PersonSigningIn>("ada@example.test"), [](auto& identity) { … });
class PersonSigningIn : public NSObject, public SSOServiceSignInUIDelegate {
public:
    explicit PersonSigningIn(std::string email) : email_(std::move(email)) {}  // one that the page doesn't offer: closes the page
    std::vector<std::string> dialogsSeen;                                      // their titles

    void willBeginSignInWithCallback(SSOService&, ResultHandler handler) override { handler_ = std::move(handler); }
    void startSignInWithAuthAdvice(SSOService& service, const SSOAuthAdvice& advice) override;
    void serviceWillInvokeSignInCallback(SSOService&) override { handler_ = nullptr; }
    void showDialogWithTitle(SSOService&, const std::string& title, const NSError&, Job acknowledged) override;

private:
    using PageCallback = std::function<void(const NSError& error, const NSURL& redirectOutOfTheWeb)>;
    void pickAccountOn(const std::shared_ptr<NSURLRequest>& page, PageCallback done);
    std::shared_ptr<BVKSessionFetcher> fetcherOfBrowser(const std::shared_ptr<NSURLRequest>& request) const;
    void useEmbeddedPage(SSOService& service, const NSURL& page);
    void useExternalBrowser(SSOService& service, const NSURL& page);

    const std::string email_;
    const std::shared_ptr<NSHTTPCookieStorage> cookies_ = make<NSHTTPCookieStorage>();
    ResultHandler handler_;
};

}  // namespace dulm
