#pragma once
#include "fetcher/session/fetcher_authorization.h"
#include "platform/dispatch/process.h"
#include "sso/oauth2/errors.h"

namespace dulm {

// What the authorisers that sign with a bearer token have in common.

/// One request that is to be signed, and who waits for that.
struct BVKOAuth2AuthorizationArgs {
    BVKFetcherAuthorizationProtocol::Request request;  // may be null: then only the token is wanted
    ErrorCallback completionHandler;                   // may be empty
    const void* thread = Process::threadIdentity();

    void sign(const std::string& token) const;
    /// At once on the thread that asked; from any other, on the service's callback queue or else the main queue.
    void finish(const NSError& error, const std::shared_ptr<BVKSessionFetcherServiceProtocol>& service) const;
};

/// The requests that wait for one token request. That request owns them and the authoriser only looks on: a waiting fetcher owns
/// its authoriser, so the other way round nobody would ever be released. The authoriser's lock guards it.
struct AuthorizationQueue {
    std::vector<BVKOAuth2AuthorizationArgs> waiting;

    bool contains(const BVKFetcherAuthorizationProtocol::Request& request) const;
    void remove(const BVKFetcherAuthorizationProtocol::Request& request);
};

bool hasAuthorizationHeader(const BVKFetcherAuthorizationProtocol::Request& request);
bool isSignedWith(const BVKFetcherAuthorizationProtocol::Request& request, const std::string& token);

/// Posted by an authoriser when the token that requests waited for has come.
inline constexpr const char* kBVKOAuth2AccessTokenRefreshed = "kBVKOAuth2AccessTokenRefreshed";
/// Or hasn't: with the error under `kBVKOAuth2ErrorObjectKey` and, after status 400, the server's word under "error".
inline constexpr const char* kBVKOAuth2AccessTokenRefreshFailed = "kBVKOAuth2AccessTokenRefreshFailed";
void postRefreshFailed(const std::shared_ptr<NSObject>& authorizer, const NSError& error);

}  // namespace dulm
