#pragma once
#include "sso/service.h"

namespace dulm {

class SSOBVKOAuth2SignIn;

/// What a person does on the pages of the accounts service, one after the other: taps something and, where there is a text, types it.
struct SignInStep {
    std::string tap, type;
};
std::vector<SignInStep> signInSteps(const std::string& email);

/// Stands in for the sign-in screens and for the person before them, where a test or the tour has no use for screens: opens the advised
/// page, fills in its forms, and acknowledges every dialog. Lives on the main thread, and serves one sign-in.
///
///     service.signInWithUIDelegate(make<PersonSigningIn>("ada@example.test"), [](auto& identity) { … });
class PersonSigningIn : public NSObject, public SSOServiceSignInUIDelegate {
public:
    explicit PersonSigningIn(std::string email) : email_(std::move(email)) {}  // a stranger closes the page
    std::vector<std::string> dialogsSeen;                                      // their titles

    void willBeginSignInWithCallback(SSOService&, ResultHandler handler) override { handler_ = std::move(handler); }
    void startSignInWithAuthAdvice(SSOService& service, const SSOAuthAdvice& advice) override;
    void serviceWillInvokeSignInCallback(SSOService&) override { handler_ = nullptr; }
    void showDialogWithTitle(SSOService&, const std::string& title, const NSError&, Job acknowledged) override;

private:
    using PageCallback = std::function<void(const NSError& error, const NSURL& redirectOutOfTheWeb)>;
    void goThroughPages(const std::shared_ptr<NSURLRequest>& page, PageCallback done);
    std::optional<Dictionary> fillIn(const std::string& html);
    void useEmbeddedPage(SSOService& service, const NSURL& page);
    void useExternalBrowser(SSOService& service, const NSURL& page);

    const std::string email_;
    bool hasSaidWho_ = false;  // who is asked again is a stranger there
    const std::shared_ptr<NSHTTPCookieStorage> cookies_ = make<NSHTTPCookieStorage>();
    ResultHandler handler_;
};

}  // namespace dulm
