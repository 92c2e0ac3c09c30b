#pragma once
#include "sso/authorization.h"

namespace dulm {

inline constexpr const char* kJEUAuthorizationErrorDomain = "kJEUAuthorizationErrorDomain";
inline constexpr int64_t kJEUAuthorizationErrorNoIdentity = 1;
/// Posted, without a sender, when an authoriser that had to say no may be asked again.
inline constexpr const char* kJEUAuthorizationAvailabilityDidChange = "kJEUAuthorizationAvailabilityDidChange";

/// What features hand to their fetchers: `fetcher->setAuthorizer(account->authorization())`. It signs for that one account, whoever is
/// current later, and with all of the application's scopes; once the identity is gone, requests fail at once.
///
/// The signing itself is the sign-in library's; requests wait here only until its authorisation is there. May be used on any thread. Its
/// state lives on a queue of its own, and completions run outside of that.
class JEUAuthorization : public NSObject, public BVKFetcherAuthorizationProtocol {
public:
    explicit JEUAuthorization(std::string identityID) : identityID(std::move(identityID)) {}
    const std::string identityID;
    SSOIdentity::Ref identity() const;

    void authorizeRequest(const Request& request, ErrorCallback didFinish) override;
    void stopAuthorization() override;
    void stopAuthorizationForRequest(const Request& request) override;
    bool isAuthorizingRequest(const Request& request) override;
    bool isAuthorizedRequest(const Request& request) override;
    std::string userEmail() override;
    bool primeForRefresh() override;
    bool replaceRefused(const Request& refused) override;
    bool canAuthorize() override;
    bool shouldAuthorizeAllRequests() override;
    void setShouldAuthorizeAllRequests(bool all) override;

private:
    struct State {
        bool shouldPostAuthorizationChangedNotification = false;
        bool authShouldAuthorizeAllRequests = false;
        AuthorizationQueue pendingRequestCallbacks;  // empty while there is an `ssoAuth`
        std::shared_ptr<SSOAuthorization> ssoAuth;
    };

    void didMake() override;
    std::shared_ptr<SSOAuthorization> ssoAuth();
    void changeState(std::function<void(State&)> change);  // later
    void authenticateIdentity(const SSOIdentity::Ref& identity);
    void authenticationFinished(const Result<std::shared_ptr<SSOAuthorization>>& authorization);

    const QueueRef authorizationQueue_ = Queue::serial("com.quemba.QuembaMobile.JEUAuthorization");
    State state_;
};

}  // namespace dulm
