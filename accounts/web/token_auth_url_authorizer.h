#pragma once
#include "fetcher/session/fetcher_authorization.h"
#include "sso/identity.h"
#include "sso/oauth2/errors.h"

namespace dulm {

// The mark of a request whose address signs in on the way.
bool isTokenAuthURL(const NSURLRequest& request);
void updateWithTokenAuthURL(NSMutableURLRequest& request, const NSURL& url);

/// For pages that take no bearer token: sends the request by way of the accounts service, which sets the identity's cookies and leads on
/// to the page. A request whose token comes when the identity isn't current any more fails: the cookies would be another's. Lives on the
/// main thread.
class JEUTokenAuthURLAuthorizer : public NSObject, public BVKFetcherAuthorizationProtocol {
public:
    static std::shared_ptr<JEUTokenAuthURLAuthorizer> authorizerForCurrentAccount();  // a new one; null for the guest
    explicit JEUTokenAuthURLAuthorizer(SSOIdentity::Ref identity) : identity(std::move(identity)) {}
    const SSOIdentity::Ref identity;

    void authorizeRequest(const Request& request, ErrorCallback didFinish) override;
    void stopAuthorization() override { pendingRequests_.clear(); }
    void stopAuthorizationForRequest(const Request& request) override;
    bool isAuthorizingRequest(const Request& request) override;
    bool isAuthorizedRequest(const Request& request) override { return isTokenAuthURL(*request); }
    std::string userEmail() override { return identity ? identity->userEmail() : ""; }

private:
    std::map<uint64_t, Request> pendingRequests_;  // by the number of the asking; one that is missing was stopped
    uint64_t timesAsked_ = 0;
};

}  // namespace dulm
