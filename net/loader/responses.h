#pragma once
#include "net/url_request/url_request.h"
#include "platform/url/url_cache.h"

// What the phone's URL loading wants to be told and asked in its own terms.

namespace net {

/// For the response that a request has got. The phone is told to keep none: the stack has a cache of its own.
std::shared_ptr<dulm::NSURLResponse> MakeResponseForRequest(const URLRequest& request);

/// "Mozilla/5.0 (iPhone; CPU iPhone OS 8_4 like Mac OS X) …", with the application's product, such as "Name/1.0".
std::string BuildStackUserAgent(const std::string& product);

/// Stands for the phone's cache, so that no request is answered before it reaches the stack.
struct EmptyNSURLCache : dulm::NSURLCache {
    std::optional<dulm::NSCachedURLResponse> cachedResponseForRequest(const std::shared_ptr<dulm::NSURLRequest>&) override { return {}; }
};

}  // namespace net
