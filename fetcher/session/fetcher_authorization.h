#pragma once
#include "platform/url/request.h"

namespace dulm {

class BVKSessionFetcherServiceProtocol;

inline constexpr int mostTriesOfACredential = 3;  // when a server or proxy asks for a password

/// Signs requests, usually by setting their "Authorization". Fetchers ask before each try; every operation may be called on
/// any thread.
class BVKFetcherAuthorizationProtocol {
public:
    using Request = std::shared_ptr<NSMutableURLRequest>;
    virtual ~BVKFetcherAuthorizationProtocol() = default;

    /// Signs this very request, then calls the handler, on whatever thread. Without credentials it calls with an error.
    virtual void authorizeRequest(const Request& request, std::function<void(const NSError&)> didFinish) = 0;
    virtual void stopAuthorization() = 0;
    virtual void stopAuthorizationForRequest(const Request& request) = 0;  // the handler isn't called then
    virtual bool isAuthorizingRequest(const Request& request) = 0;
    virtual bool isAuthorizedRequest(const Request& request) = 0;  // signed already, and still good
    virtual std::string userEmail() = 0;

    /// True when the next authorisation will use fresh credentials, after a server has refused the old ones.
    virtual bool primeForRefresh() { return false; }
    /// The same for those with which this request was signed; where there are newer ones by now, they stay.
    virtual bool replaceRefused(const Request& /*refused*/) { return primeForRefresh(); }
    virtual bool canAuthorize() { return true; }
    virtual bool shouldAuthorizeAllRequests() { return false; }
    virtual void setShouldAuthorizeAllRequests(bool) {}
    virtual std::shared_ptr<BVKSessionFetcherServiceProtocol> fetcherService() { return nullptr; }
    virtual void setFetcherService(const std::shared_ptr<BVKSessionFetcherServiceProtocol>&) {}  // to be held weakly
};

}  // namespace dulm
