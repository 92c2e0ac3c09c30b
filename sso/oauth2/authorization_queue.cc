/*
 * Signs requests with a bearer token, tells those who wait how it went, and finds or removes
 * entries in the queue of waiting requests. Nothing here takes a lock: callers that touch a queue
 * must hold the authoriser's.
 */
#include "sso/oauth2/authorization_queue.h"

#include "fetcher/session/session_fetcher.h"
#include "platform/system/notification_center.h"

namespace dulm {

constexpr const char* bearer = "Bearer ";

void BVKOAuth2AuthorizationArgs::sign(const std::string& token) const {
    if (request) request->setValue(bearer + token, "Authorization");
}

void BVKOAuth2AuthorizationArgs::finish(const NSError& error, const std::shared_ptr<BVKSessionFetcherServiceProtocol>& service) const {
    if (!completionHandler) return;
    if (thread == Process::threadIdentity()) return completionHandler(error);
    // The block owns copies of the handler and the error, as these arguments may be gone when it
    // runs. A service without a callback queue is treated like no service.
    const QueueRef queue = service ? service->callbackQueue() : nullptr;
    (queue ? queue : mainQueue())->async([handler = completionHandler, error] { handler(error); });
}

bool AuthorizationQueue::contains(const BVKFetcherAuthorizationProtocol::Request& request) const {
    // Requests are compared by pointer, so an equal copy of a waiting request isn't found.
    return std::any_of(waiting.begin(), waiting.end(), [&](auto& one) { return one.request == request; });
}

void AuthorizationQueue::remove(const BVKFetcherAuthorizationProtocol::Request& request) {
    // Only the first match goes; a request queued twice would keep its second entry.
    const auto found = std::find_if(waiting.begin(), waiting.end(), [&](auto& one) { return one.request == request; });
    if (found != waiting.end()) waiting.erase(found);
}

bool hasAuthorizationHeader(const BVKFetcherAuthorizationProtocol::Request& request) {
    return request && !request->valueForHTTPHeaderField("Authorization").value_or("").empty();
}

bool isSignedWith(const BVKFetcherAuthorizationProtocol::Request& request, const std::string& token) {
    // A missing header is unequal to any token.
    return request && request->valueForHTTPHeaderField("Authorization") == bearer + token;
}

void postRefreshFailed(const std::shared_ptr<NSObject>& authorizer, const NSError& error) {
    Dictionary userInfo;
    if (error) userInfo.emplace(kBVKOAuth2ErrorObjectKey, error);
    if (const std::string word = oauthErrorOf(error); !word.empty()) userInfo.emplace(kBVKOAuth2ErrorMessageKey, word);
    NSNotificationCenter::defaultCenter().post(kBVKOAuth2AccessTokenRefreshFailed, authorizer, std::move(userInfo));
}

}  // namespace dulm
