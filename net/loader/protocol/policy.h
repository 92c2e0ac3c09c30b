#pragma once
#include "net/url_request/url_request_context_getter.h"
#include "platform/url/request.h"

namespace net {

/// Which of the phone's requests the stack takes, and which of those it can serve. Never changes; a new one takes its place.
class ProtocolHandlerPolicy {
public:
    using RequestFilter = std::function<bool(dulm::NSURLRequest& request)>;

    ProtocolHandlerPolicy(std::shared_ptr<URLRequestContextGetter> context_getter, RequestFilter filter)
        : context_getter_(std::move(context_getter)), filter_(std::move(filter)) {}

    bool MayHandle(dulm::NSURLRequest& request) const;
    static bool IsSchemeSupported(dulm::NSURLRequest& request);
    const std::shared_ptr<URLRequestContextGetter>& DefaultContextGetter() const { return context_getter_; }

private:
    const std::shared_ptr<URLRequestContextGetter> context_getter_;
    const RequestFilter filter_;  // the application's, or none
};

// For any thread. Whoever has got the old one may still finish with it.
void PublishProtocolHandlerPolicy(std::shared_ptr<const ProtocolHandlerPolicy> policy);
std::shared_ptr<const ProtocolHandlerPolicy> PublishedProtocolHandlerPolicy();  // null before the first

}  // namespace net
