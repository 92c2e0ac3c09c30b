/*
 * Turns a page request into one that signs in on the way: the auth service is asked for a token
 * address made for the request's own, and the request gets that address and a mark. What is under
 * way stands in pendingRequests_ under a number, by which a late answer learns whether it is still
 * wanted.
 */
#include "accounts/web/token_auth_url_authorizer.h"

#include "accounts/account.h"
#include "accounts/auth_service.h"
#include "accounts/web/search_cookie_authorization.h"
#include "foundation/config/service_locator.h"
#include "foundation/web/url_manipulation.h"

namespace dulm {

constexpr const char* tokenAuthURLKey = "kJEUTokenAuthURLKey";

bool isTokenAuthURL(const NSURLRequest& request) { return Value(request.properties)[tokenAuthURLKey].boolean(); }

void updateWithTokenAuthURL(NSMutableURLRequest& request, const NSURL& url) {
    request.URL = url;
    request.properties.insert_or_assign(tokenAuthURLKey, true);
}

std::shared_ptr<JEUTokenAuthURLAuthorizer> JEUTokenAuthURLAuthorizer::authorizerForCurrentAccount() {
    const auto account = JEUAccount::currentAccount();
    return account ? make<JEUTokenAuthURLAuthorizer>(account->identity()) : nullptr;
}

void JEUTokenAuthURLAuthorizer::authorizeRequest(const Request& request, ErrorCallback didFinish) {
    const uint64_t number = ++timesAsked_;
    pendingRequests_.emplace(number, request);
    auto finish = [self = strong(this), number, request, didFinish](const Result<NSURL>& url) {
        // An entry that is gone means a stop in the meantime: the request stays as it was and
        // didFinish isn't called. With the number as key, a request asked for twice has two
        // entries and gets two answers.
        if (!self->pendingRequests_.erase(number)) return;
        const auto account = JEUAccount::currentAccount();
        const bool isCurrent = account && self->identity && account->identityUserID() == self->identity->userID();
        if (url && isCurrent) updateWithTokenAuthURL(*request, bxr_URLByAppendingQueryValue(*url, "1", "sarp"));
        // When no token came, the service's own error goes on, whoever is current.
        if (didFinish) didFinish(url && !isCurrent ? JEUSearchCookieAuthorizationError::invalidAccountError() : url.error());
    };
    serviceInstance<JEUAuthService>()->requestTokenAuthURLForIdentity(identity, request->URL, finish);
}

void JEUTokenAuthURLAuthorizer::stopAuthorizationForRequest(const Request& request) {
    std::erase_if(pendingRequests_, [&](auto& pending) { return pending.second == request; });
}

bool JEUTokenAuthURLAuthorizer::isAuthorizingRequest(const Request& request) {
    return std::any_of(pendingRequests_.begin(), pendingRequests_.end(), [&](auto& pending) { return pending.second == request; });
}

}  // namespace dulm
