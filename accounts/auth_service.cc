/*
 * Wraps the sign-in library for the rest of the application. Requests for authorisations, service
 * tokens and authenticated URLs first pass through signInIdentityIfNecessary, and go on only if it
 * succeeds. Bare tokens take another path: they are for the current account, are looked up by
 * scope in authTokens_, and are fetched when no valid one is there. Each kept token remembers the
 * credentials it was requested under, so a change of account makes it unusable without the map
 * being cleared.
 */
#include "accounts/auth_service.h"

#include "accounts/account.h"
#include "foundation/config/hosts.h"
#include "foundation/config/service_locator.h"
#include "sso/error.h"
#include "sso/identity_private.h"
#include "sso/scopes.h"

namespace dulm {

JEUAuthConfiguration::JEUAuthConfiguration() : SSOConfiguration(clientIDWithPrefix("318275093742-tb5kx7wqn2mr8fjz4dlh9sgc1vpy3eua")) {
    applicationIdentifier = "com.quemba.Dulm*";
    omitAppNameSingleAppSignOut = true;
}

std::string JEUAuthService::veyScope() { return hosts::https(hosts::apis, "/auth/quembavey"); }

Scopes JEUAuthService::allScopes() {
    using hosts::apis;
    using hosts::https;
    return {
        https(apis, "/auth/pos"),
        https(apis, "/auth/userinfo.profile"),
        https(apis, "/auth/tobinglade.stream.read"),
        https(apis, "/auth/calendar.readonly"),
        https(apis, "/auth/contacts.readonly"),
        https(apis, "/auth/merivane"),
        https(apis, "/auth/paths.notifications"),
        https(apis, "/auth/personal_derived_data"),
        https(apis, "/auth/vorn.me"),
        https(apis, "/auth/vorn.peopleapi.readwrite"),
        veyScope(),
        https(hosts::mail, "/"),
        locationReportingScope(),
    };
}

// An empty ID gives null without asking the library, as does a call made before the service is
// bound.
SSOIdentity::Ref JEUAuthService::identityWithID(const std::string& identityID) {
    const auto service = serviceInstance<JEUAuthService>();
    return service && !identityID.empty() ? service->ssoService->identityForUserID(identityID) : nullptr;
}

// A signed-in identity is answered before this returns, on the caller's thread. A null identity
// goes to the library like one that is signed out.
void JEUAuthService::signInIdentityIfNecessary(const SSOIdentity::Ref& identity, const SSOService::SignInCallback& callback) {
    if (identity && identity->isSignedIn()) return callback(identity);
    ssoService->signInIdentity(identity, callback);
}

void JEUAuthService::requestAuthenticationWithIdentity(const SSOIdentity::Ref& identity,
                                                       ResultCallback<std::shared_ptr<SSOAuthorization>> callback) {
    signInIdentityIfNecessary(identity, [sso = ssoService, identity, callback](const Result<SSOIdentity::Ref>& signedIn) {
        if (!signedIn) return callback(signedIn.error());
        callback(sso->authorizationForIdentity(identity, allScopes()));
    });
}

void JEUAuthService::requestServiceTokenWithIdentity(const SSOIdentity::Ref& identity, const std::string& service,
                                                     ResultCallback<std::string> callback) {
    // The callback holds the library's service rather than this object, so the request can finish
    // even if this object is gone.
    signInIdentityIfNecessary(identity, [sso = ssoService, service, callback](const Result<SSOIdentity::Ref>& signedIn) {
        if (!signedIn) return callback(signedIn.error());
        sso->requestServiceTokenWithIdentity(*signedIn, service, callback);
    });
}

void JEUAuthService::requestTokenAuthURLForIdentity(const SSOIdentity::Ref& identity, const NSURL& targetURL,
                                                    ResultCallback<NSURL> callback) {
    signInIdentityIfNecessary(identity, [sso = ssoService, targetURL, callback](const Result<SSOIdentity::Ref>& signedIn) {
        if (!signedIn) return callback(signedIn.error());
        sso->requestTokenAuthURLForIdentity(*signedIn, targetURL, "", "", callback);
    });
}

// Bare tokens

NSError JEUAuthService::getNilScopeError() { return NSError(kJEUAuthErrorDomain, 1, {{kSSODebugDescriptionKey, "Provided scope is nil"}}); }

static SSOIdentity::Ref currentIdentity() {
    const auto account = JEUAccount::currentAccount();
    return account ? account->identity() : nullptr;
}

static BVKOAuth2Authentication::Ref credentialsOf(const SSOIdentity::Ref& identity) {
    return identity ? SSOIdentityPrivate::of(identity)->auth() : nullptr;
}

// A kept token counts only if it has not expired and its credentials are the very object the
// current account uses now. Without current credentials there is no answer, which also keeps an
// expired weak pointer, locking to null, from matching a null.
std::optional<std::string> JEUAuthService::getValidCachedAuthTokenForScopeIfAvailable(const std::string& scope) const {
    const auto cached = authTokens_.find(scope);
    const auto credentials = credentialsOf(currentIdentity());
    if (cached == authTokens_.end() || !credentials) return std::nullopt;
    const BXEAuthTokenState& state = cached->second;
    return state.expires.sinceNow() > 0 && state.credentials.lock() == credentials ? std::optional(state.token) : std::nullopt;
}

void JEUAuthService::getAuthTokenForScope(const std::string& scope, ResultCallback<std::string> callback) {
    const auto token = getValidCachedAuthTokenForScopeIfAvailable(scope);
    // Only the fetch can take time; a kept token reaches the callback before this returns.
    if (!token) return fetchAuthTokenForScope(scope, std::move(callback));
    if (callback) callback(*token);
}

void JEUAuthService::refreshAuthTokenForScope(const std::string& scope, double ifExpiresInLessThanSeconds) {
    // The order matters: at() would throw for an unknown scope, but is reached only once a valid
    // token is known to exist. With a limit of 300, a token with 200 seconds left is fetched again
    // and one with 900 is left alone.
    if (!hasValidTokenForScope(scope) || authTokens_.at(scope).expires.sinceNow() <= ifExpiresInLessThanSeconds)
        fetchAuthTokenForScope(scope, nullptr);
}

void JEUAuthService::fetchAuthTokenForScope(const std::string& scope, ResultCallback<std::string> callback) {
    // An empty callback is replaced by one that does nothing, so the calls below need no check.
    if (!callback) callback = [](auto&) {};
    if (scope.empty()) return callback(getNilScopeError());
    const auto identity = currentIdentity();
    // Noted before the request, to be compared when the answer comes. The weak pointer lets old
    // credentials be freed even while a token requested under them is kept.
    const std::weak_ptr credentials = credentialsOf(identity);
    // The strong self keeps the token map alive until the answer arrives.
    ssoService->requestAccessTokenWithIdentity(identity, {scope}, [=, self = strong(this)](const Result<SSOAccessToken>& issued) {
        if (!issued) return callback(issued.error());
        // If the account changes from A to B while the request runs, A's token still goes to the
        // callback that asked for it but is not kept, so it can't replace one already stored for B
        // under the same scope.
        if (credentials.lock() == credentialsOf(currentIdentity()))  // else another account's token may have come first
            self->authTokens_.insert_or_assign(scope, BXEAuthTokenState{issued->token, issued->expirationDate, credentials, scope});
        callback(issued->token);
    });
}

}  // namespace dulm
