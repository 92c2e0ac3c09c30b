/*
 * Signs requests for one identity by handing them to its SSOAuthorization, and holds back those
 * that come before there is one. The first to wait starts an authentication; when that ends, its
 * result is stored and everything that waited is sent on or failed. All of this shares one state,
 * touched only on a serial queue: questions wait for that queue, while most changes are merely put
 * on it.
 */
#include "accounts/authorization.h"

#include "accounts/auth_service.h"
#include "foundation/config/service_locator.h"

namespace dulm {

void JEUAuthorization::didMake() {
    NSNotificationCenter::defaultCenter().addObserver(this, kSSOAuthIdentityListDidChange, nullptr, [this](const NSNotification& change) {
        const auto removed = userIDsRemoved(change);
        // The list may have changed for other identities, which leave this one's authorisation as
        // it is.
        if (std::count(removed.begin(), removed.end(), identityID)) changeState([](State& state) { state.ssoAuth = nullptr; });
    });
}

SSOIdentity::Ref JEUAuthorization::identity() const { return JEUAuthService::identityWithID(identityID); }

std::shared_ptr<SSOAuthorization> JEUAuthorization::ssoAuth() {
    std::shared_ptr<SSOAuthorization> held;
    // Waits for the changes queued before it, so a caller sees its own earlier ones. From a block
    // on this same queue it would wait for itself forever.
    authorizationQueue_->sync([&] { held = state_.ssoAuth; });
    return held;
}

void JEUAuthorization::changeState(std::function<void(State&)> change) {
    // The strong reference keeps the state alive until the change has run, even if the caller lets
    // go at once.
    authorizationQueue_->async([self = strong(this), change] { change(self->state_); });
}

void JEUAuthorization::authorizeRequest(const Request& request, ErrorCallback didFinish) {
    const auto self = strong(this);
    const auto signer = identity();
    if (!signer) {
        changeState([](State& state) { state.shouldPostAuthorizationChangedNotification = true; });
        if (didFinish) didFinish(NSError(kJEUAuthorizationErrorDomain, kJEUAuthorizationErrorNoIdentity));
        return;
    }
    std::shared_ptr<SSOAuthorization> held;
    bool isFirst = false;
    // Looking and joining the list are one step. Otherwise an authentication could end between the
    // two, and the request would wait for an answer already given out.
    authorizationQueue_->sync([&] {
        // An authentication that ended after its identity had gone has left one that is no good for the user's next sign-in.
        if (state_.ssoAuth && state_.ssoAuth->identity() != signer) state_.ssoAuth = nullptr;
        held = state_.ssoAuth;
        if (held) return;
        // If A, B and C arrive before the answer, only A finds the list empty and starts an
        // authentication; B and C just join it.
        isFirst = state_.pendingRequestCallbacks.waiting.empty();
        state_.pendingRequestCallbacks.waiting.push_back({request, didFinish});
    });
    if (held) held->authorizeRequest(request, std::move(didFinish));
    if (isFirst) authenticateIdentity(signer);
}

void JEUAuthorization::authenticateIdentity(const SSOIdentity::Ref& identity) {
    serviceInstance<JEUAuthService>()->requestAuthenticationWithIdentity(
        identity, [self = strong(this)](auto& authorization) { self->authenticationFinished(authorization); });
}

void JEUAuthorization::authenticationFinished(const Result<std::shared_ptr<SSOAuthorization>>& authorization) {
    std::vector<BVKOAuth2AuthorizationArgs> waiting;
    bool shouldPost = false;
    authorizationQueue_->sync([&] {
        // A failure leaves null here, so the next request starts a new authentication.
        state_.ssoAuth = authorization.valueOr(nullptr);
        if (state_.ssoAuth) state_.ssoAuth->setShouldAuthorizeAllRequests(state_.authShouldAuthorizeAllRequests);
        // Emptied in the same step that stores the authorisation: a request comes either before
        // and is taken along, or after and finds it.
        waiting.swap(state_.pendingRequestCallbacks.waiting);
        shouldPost = std::exchange(state_.shouldPostAuthorizationChangedNotification, false);
    });
    // Outside the queue, since a completion may ask this object something that waits for it.
    for (auto& one : waiting) {
        if (authorization)
            (*authorization)->authorizeRequest(one.request, one.completionHandler);
        else if (one.completionHandler)
            one.completionHandler(authorization.error());
    }
    if (shouldPost) NSNotificationCenter::defaultCenter().post(kJEUAuthorizationAvailabilityDidChange);
}

void JEUAuthorization::stopAuthorization() {
    changeState([](State& state) {
        if (state.ssoAuth) state.ssoAuth->stopAuthorization();
        // Those still waiting are dropped without a call to their completions.
        state.pendingRequestCallbacks.waiting.clear();
    });
}

void JEUAuthorization::stopAuthorizationForRequest(const Request& request) {
    changeState([request](State& state) {
        if (state.ssoAuth) state.ssoAuth->stopAuthorizationForRequest(request);
        state.pendingRequestCallbacks.remove(request);
    });
}

bool JEUAuthorization::isAuthorizingRequest(const Request& request) {
    bool isWaiting = false;
    authorizationQueue_->sync([&] {
        isWaiting = state_.ssoAuth ? state_.ssoAuth->isAuthorizingRequest(request) : state_.pendingRequestCallbacks.contains(request);
    });
    return isWaiting;
}

bool JEUAuthorization::isAuthorizedRequest(const Request& request) {
    const auto held = ssoAuth();
    return held && held->isAuthorizedRequest(request);
}

std::string JEUAuthorization::userEmail() {
    if (const auto held = ssoAuth()) return held->userEmail();
    const auto signer = identity();
    return signer ? signer->userEmail() : "";
}

bool JEUAuthorization::primeForRefresh() {
    const auto held = ssoAuth();
    return held && held->primeForRefresh();
}

bool JEUAuthorization::replaceRefused(const Request& refused) {
    const auto held = ssoAuth();
    return held && held->replaceRefused(refused);
}

bool JEUAuthorization::canAuthorize() {
    if (const auto held = ssoAuth()) return held->canAuthorize();
    // An identity is enough for a yes, as requests can wait for the authorisation.
    if (identity()) return true;
    changeState([](State& state) { state.shouldPostAuthorizationChangedNotification = true; });
    return false;
}

bool JEUAuthorization::shouldAuthorizeAllRequests() {
    bool all = false;
    authorizationQueue_->sync(
        [&] { all = state_.ssoAuth ? state_.ssoAuth->shouldAuthorizeAllRequests() : state_.authShouldAuthorizeAllRequests; });
    return all;
}

void JEUAuthorization::setShouldAuthorizeAllRequests(bool all) {
    // Before there is an authorisation the wish is kept, and authenticationFinished passes it on.
    changeState([all](State& state) {
        if (state.ssoAuth)
            state.ssoAuth->setShouldAuthorizeAllRequests(all);
        else
            state.authShouldAuthorizeAllRequests = all;
    });
}

}  // namespace dulm
