/*
 * Signs requests with a cached access token and lets those that arrive without one share a single
 * token request. authorizeRequest signs at once while the token lives; otherwise it queues the
 * request, and the first in the queue starts requestToken, whose answer reaches
 * tokenRequestFinished, which stores the token and finishes whoever still waits. Token, expiry and
 * queue pointer are guarded by the lock, while callbacks and notifications run after it is
 * released.
 */
#include "sso/authorization.h"

#include "platform/system/notification_center.h"
#include "sso/error.h"
#include "sso/identity_private.h"

namespace dulm {

void SSOAuthorizationImpl::authorizeRequest(const Request& request, ErrorCallback didFinish) {
    const BVKOAuth2AuthorizationArgs args{request, std::move(didFinish)};
    const bool isSafe = !request || request->URL.scheme() == "https" || request->URL.isFileURL() || shouldAuthorizeAllRequests();
    if (!isSafe) return args.finish(SSOError::error(SSOErrorCode::InsecureRequest), nullptr);

    // hasToken takes the same lock again on this thread, so it must be recursive.
    std::unique_lock guard(lock_);
    if (hasToken()) {
        args.sign(accessToken_);
        guard.unlock();
        return args.finish({}, nullptr);
    }
    // The member is a weak pointer; the callback of the token request owns the queue. Should that
    // callback be destroyed unanswered, the pointer expires and the next caller starts afresh
    // instead of waiting for ever.
    if (const auto pending = authorizationQueue_.lock()) return pending->waiting.push_back(args);
    const auto queue = std::make_shared<AuthorizationQueue>();
    queue->waiting.push_back(args);
    authorizationQueue_ = queue;
    guard.unlock();
    requestToken(queue);
}

void SSOAuthorizationImpl::requestToken(const std::shared_ptr<AuthorizationQueue>& queue) {
    const auto identity = SSOIdentityPrivate::of(identity_);
    if (!identity) return tokenRequestFinished(*queue, SSOError::error(SSOErrorCode::IdentityMissing));
    // askedWith is read before the request leaves. If it was A, the request fails and the identity
    // now holds valid credentials with B, the same queue asks again with B.
    auto finished = [self = strong(this), queue, identity, askedWith = identity->refreshToken()](const Result<SSOAccessToken>& token) {
        // Where the user has signed in again meanwhile, it was the old credentials that failed: the new ones must not go for that.
        const bool wasRenewed = identity->hasValidAuth() && identity->refreshToken() != askedWith;
        if (!token && wasRenewed) return self->requestToken(queue);
        self->tokenRequestFinished(*queue, token);
    };
    if (libraryAuth_)
        identity->requestLibraryAccessTokenForScopes(scopes(), finished);
    else
        identity->requestAccessTokenForScopes(scopes(), finished);
}

void SSOAuthorizationImpl::tokenRequestFinished(AuthorizationQueue& queue, const Result<SSOAccessToken>& token) {
    std::vector<BVKOAuth2AuthorizationArgs> waiting;
    {
        std::lock_guard guard(lock_);
        // Resetting the pointer before the callbacks run lets one that calls authorizeRequest find
        // the new token or, after a failure, open a new queue.
        authorizationQueue_.reset();
        accessToken_ = token ? token->token : "";
        tokenExpirationDate_ = token ? std::optional(token->expirationDate) : std::nullopt;
        waiting.swap(queue.waiting);
    }
    for (auto& args : waiting) {
        if (token) args.sign(token->token);
        args.finish(token.error(), fetcherService());
    }
    if (token)
        NSNotificationCenter::defaultCenter().post(kBVKOAuth2AccessTokenRefreshed, strong(this));
    else
        postRefreshFailed(strong(this), token.error());
}

bool SSOAuthorizationImpl::hasToken() const {
    std::lock_guard guard(lock_);
    return !accessToken_.empty() && tokenExpirationDate_ && tokenExpirationDate_->sinceNow() > 0;
}

void SSOAuthorizationImpl::stopAuthorization() {
    std::vector<BVKOAuth2AuthorizationArgs> dropped;  // die outside the lock
    std::lock_guard guard(lock_);
    if (const auto queue = authorizationQueue_.lock()) dropped.swap(queue->waiting);
}

void SSOAuthorizationImpl::stopAuthorizationForRequest(const Request& request) {
    std::lock_guard guard(lock_);
    if (const auto queue = authorizationQueue_.lock()) queue->remove(request);
}

bool SSOAuthorizationImpl::isAuthorizingRequest(const Request& request) {
    std::lock_guard guard(lock_);
    const auto queue = authorizationQueue_.lock();
    return queue && queue->contains(request);
}

bool SSOAuthorizationImpl::primeForRefresh() {
    write(accessToken_, "");
    return true;
}

// While a request signed with A was being refused, another may have fetched B. B is then kept, and
// the answer is still true.
bool SSOAuthorizationImpl::replaceRefused(const Request& refused) {
    std::lock_guard guard(lock_);
    return !isSignedWith(refused, accessToken_) || primeForRefresh();
}

bool SSOAuthorizationImpl::canAuthorize() {
    const auto identity = SSOIdentityPrivate::of(identity_);
    const auto credentials = identity ? identity->auth() : nullptr;
    return credentials && credentials->canAuthorize();
}

}  // namespace dulm
