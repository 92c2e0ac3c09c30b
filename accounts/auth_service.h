#pragma once
#include "sso/service.h"

namespace dulm {

inline constexpr const char* kJEUAuthErrorDomain = "kJEUAuthErrorDomain";

/// How this application introduces itself to the sign-in library.
class JEUAuthConfiguration : public SSOConfiguration {
public:
    JEUAuthConfiguration();
};

struct BXEAuthTokenState {
    std::string token;
    Date expires;
    std::weak_ptr<BVKOAuth2Authentication> credentials;  // who signs in again gets new ones
    std::string scope;
};

/// The application's one door to the sign-in library: `serviceInstance<JEUAuthService>()`. It knows which scopes the application asks for,
/// and keeps bare tokens for those who can't use an authoriser. These live on the main thread; all else may be used on any.
class JEUAuthService : public NSObject {
public:
    explicit JEUAuthService(std::shared_ptr<SSOService> service) : ssoService(std::move(service)) {}
    const std::shared_ptr<SSOService> ssoService;

    static Scopes allScopes();
    static std::string veyScope();  // the assistant's, by which the search knows the user, too
    SSOService::Identities identities() { return ssoService->identities(); }
    /// Null when the library doesn't know the user, and before the application has its services.
    static SSOIdentity::Ref identityWithID(const std::string& identityID);
    SSOProfileSource& profileSource() { return ssoService->profileSource(); }
    bool isValidIdentityID(const std::string& identityID) { return ssoService->isValidUserID(identityID); }
    std::string clientId() const { return ssoService->configuration->clientID; }
    std::string deviceId() const { return SSOService::deviceIdentifier(); }
    void forgetIdentity(const SSOIdentity::Ref& identity, ErrorCallback callback) {
        ssoService->forgetIdentity(identity, std::move(callback));
    }

    // The first two answer at once for an identity that is signed in; else, like the others, on the main thread.
    virtual void signInIdentityIfNecessary(const SSOIdentity::Ref& identity, const SSOService::SignInCallback& callback);
    virtual void requestAuthenticationWithIdentity(const SSOIdentity::Ref& identity,
                                                   ResultCallback<std::shared_ptr<SSOAuthorization>> callback);
    void requestServiceTokenWithIdentity(const SSOIdentity::Ref& identity, const std::string& service,
                                         ResultCallback<std::string> callback);
    void requestTokenAuthURLForIdentity(const SSOIdentity::Ref& identity, const NSURL& targetURL, ResultCallback<NSURL> callback);

    // Bare tokens of the current account, each for one scope. Callbacks may be empty. An empty scope is `getNilScopeError`, and no current
    // account is `SSOErrorCode::IdentityMissing`.
    bool hasValidTokenForScope(const std::string& scope) const { return getValidCachedAuthTokenForScopeIfAvailable(scope).has_value(); }
    std::optional<std::string> getValidCachedAuthTokenForScopeIfAvailable(const std::string& scope) const;
    void getAuthTokenForScope(const std::string& scope, ResultCallback<std::string> callback);
    void refreshAuthTokenForScope(const std::string& scope, double ifExpiresInLessThanSeconds);  // also when there is none
    void fetchAuthTokenForScope(const std::string& scope, ResultCallback<std::string> callback);
    static NSError getNilScopeError();

private:
    std::map<std::string, BXEAuthTokenState> authTokens_;  // by scope
};

}  // namespace dulm
