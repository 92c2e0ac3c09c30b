#include "net/url_request/url_request_context.h"

#include "net/http/session/http_network_session.h"
#include "net/url_request/url_request.h"

namespace net {

URLRequestContext::~URLRequestContext() {
    if (live_requests_.empty()) return;
    LogRecord(kLogFatal) << "Leaked " << live_requests_.size()
                         << " URLRequest(s). First URL: " << (*live_requests_.begin())->Url().SpecWithoutCredentialsAndRef() << ".";
}

std::unique_ptr<URLRequest> URLRequestContext::NewRequest(const QURL& url, PriorityLevel priority, RequestDelegate* delegate) {
    return std::make_unique<URLRequest>(url, priority, delegate, this);
}

const HttpNetworkSessionSettings* URLRequestContext::GetSessionParams() const {
    HttpNetworkSession* const session = http_transaction_factory ? http_transaction_factory->Session() : nullptr;
    return session ? &session->settings() : nullptr;
}

}  // namespace net
