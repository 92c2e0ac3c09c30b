#pragma once
#include "fetcher/session/guarded.h"
#include "sso/identity.h"
#include "sso/oauth2/authorization_queue.h"
#include "sso/tokens.h"

namespace dulm {

/// Signs requests for one identity and one set of scopes.
class SSOAuthorization : public BVKFetcherAuthorizationProtocol {
public:
    virtual std::string accessToken() = 0;  // empty when there is none
    virtual std::optional<Date> tokenExpirationDate() = 0;
    virtual SSOIdentity::Ref identity() = 0;
    virtual bool isLibraryAuth() = 0;  // its tokens are the library's own, not the application's
    virtual Scopes scopes() = 0;
};

/// Keeps the token in memory and asks the identity for another when it has expired; whoever comes meanwhile waits for that one request.
/// Signs only what goes over https. Tells of each request's end with `kBVKOAuth2AccessTokenRefreshed` or `…RefreshFailed`.
///
/// May be used on any thread. Callbacks run outside its lock, so they may ask it again.
class SSOAuthorizationImpl : public NSObject, public SSOAuthorization, private Guarded {
public:
    SSOAuthorizationImpl(SSOIdentity::Ref identity, Scopes scopes, bool libraryAuth = false)
        : identity_(std::move(identity)), libraryAuth_(libraryAuth), scopes_(std::move(scopes)) {}
    static std::shared_ptr<SSOAuthorizationImpl> libraryAuthorizationWithIdentity(SSOIdentity::Ref identity, Scopes scopes) {
        return make<SSOAuthorizationImpl>(std::move(identity), std::move(scopes), true);
    }

    void authorizeRequest(const Request& request, ErrorCallback didFinish) override;
    void stopAuthorization() override;  // a token that is on its way is still kept
    void stopAuthorizationForRequest(const Request& request) override;
    bool isAuthorizingRequest(const Request& request) override;
    bool isAuthorizedRequest(const Request& request) override { return hasAuthorizationHeader(request); }
    std::string userEmail() override { return identity_ ? identity_->userEmail() : ""; }
    bool primeForRefresh() override;
    bool replaceRefused(const Request& refused) override;
    bool canAuthorize() override;
    bool shouldAuthorizeAllRequests() override { return read(shouldAuthorizeAllRequests_); }
    void setShouldAuthorizeAllRequests(bool all) override { write(shouldAuthorizeAllRequests_, all); }
    std::shared_ptr<BVKSessionFetcherServiceProtocol> fetcherService() override { return read(fetcherService_).lock(); }
    void setFetcherService(const std::shared_ptr<BVKSessionFetcherServiceProtocol>& service) override { write(fetcherService_, service); }

    bool hasToken() const;
    std::string accessToken() override { return read(accessToken_); }
    std::optional<Date> tokenExpirationDate() override { return read(tokenExpirationDate_); }
    SSOIdentity::Ref identity() override { return identity_; }
    bool isLibraryAuth() override { return libraryAuth_; }
    Scopes scopes() override { return read(scopes_); }
    void setScopes(Scopes scopes) { write(scopes_, std::move(scopes)); }

private:
    void requestToken(const std::shared_ptr<AuthorizationQueue>& queue);
    void tokenRequestFinished(AuthorizationQueue& queue, const Result<SSOAccessToken>& token);

    const SSOIdentity::Ref identity_;
    const bool libraryAuth_;

    // Guarded by the lock.
    Scopes scopes_;
    std::weak_ptr<AuthorizationQueue> authorizationQueue_;  // there while a token request is
    std::string accessToken_;
    std::optional<Date> tokenExpirationDate_;
    bool shouldAuthorizeAllRequests_ = false;
    std::weak_ptr<BVKSessionFetcherServiceProtocol> fetcherService_;
};

}  // namespace dulm
