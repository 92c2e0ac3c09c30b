#pragma once
#include "platform/url/cookie.h"
#include "platform/url/transport.h"

namespace dulm {

// What HTTP says about a single request or response.

/// What an upload sends; of other loads the request says.
struct UploadBody {
    std::optional<Data> data;
    std::string file;
    bool isStreamed = false;
};

/// The request as it goes out, without credentials. A `stream` takes the place of any other body.
Result<ExchangeRequest> exchangeForRequest(NSURLRequest& request, const UploadBody& body, const std::shared_ptr<NSInputStream>& stream,
                                           const std::vector<NSHTTPCookie>& cookies);

/// The same for somebody who sees the request alone.
Result<std::shared_ptr<NSMutableURLRequest>> requestWithBody(NSURLRequest& request, const UploadBody& body,
                                                             const std::shared_ptr<NSInputStream>& stream);

std::vector<NSHTTPCookie> cookiesOfHead(const ExchangeHead& head, const NSURL& url);
std::shared_ptr<NSMutableURLRequest> redirectedRequest(NSURLRequest& request, const NSHTTPURLResponse& response);  // null when it is none

/// None unless the server or a proxy asks for a password in a way that we know.
std::optional<NSURLAuthenticationChallenge> passwordChallenge(const NSURL& url, const std::shared_ptr<NSHTTPURLResponse>& response);
NSURLAuthenticationChallenge trustChallenge(const NSURL& url, const std::shared_ptr<SecTrust>& trust, const NSError& error);

}  // namespace dulm
