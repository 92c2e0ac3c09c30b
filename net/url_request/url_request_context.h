#pragma once
#include <functional>
#include <memory>
#include <set>
#include <string>

#include "net/base/request_priority.h"
#include "net/cookies/cookie_store.h"
#include "net/http/session/http_transaction.h"

namespace net {

class NetworkDelegate;
class NetworkQualityMonitor;
class RequestDelegate;
class RequestJobFactory;
class SdchDictionaryStore;
class ThrottlingRegistry;
class TransportSecurityState;
class URLRequest;
struct HttpNetworkSessionSettings;

/// What goes along with every request that doesn't say it itself.
struct FixedUserAgentSettings {
    std::string accept_language, user_agent;
};

/// What the requests of one network thread share. Whoever makes it fills in the services before the first request; what is pointed to
/// is his, and outlives the context. What the connections need (resolver, proxies, certificates) belongs to the session behind the
/// transaction factory.
///
///     URLRequestContext context;
///     context.http_transaction_factory = &cache_or_network;
///     context.job_factory = &schemes;
///
/// Requests must be gone before their context: otherwise it stops the program.
class URLRequestContext {
public:
    URLRequestContext() = default;
    ~URLRequestContext();
    URLRequestContext(const URLRequestContext&) = delete;

    std::unique_ptr<URLRequest> NewRequest(const QURL& url, PriorityLevel priority, RequestDelegate* delegate);

    // Always needed. Without a transaction factory, "http" and "https" fail.
    RequestJobFactory* job_factory = nullptr;
    HttpTransactionFactoryBase* http_transaction_factory = nullptr;  // the network's or a cache's

    // These may be null or empty.
    NetLog* net_log = nullptr;
    NetworkDelegate* network_delegate = nullptr;
    FixedUserAgentSettings user_agent_settings;
    std::shared_ptr<CookieStore> cookie_store;
    TransportSecurityState* transport_security_state = nullptr;
    ThrottlingRegistry* throttling_registry = nullptr;
    SdchDictionaryStore* sdch_dictionary_store = nullptr;
    NetworkQualityMonitor* network_quality_monitor = nullptr;
    /// Hears of hosts whose certificate has none of the keys that it should have.
    std::function<void(const std::string& host, const SSLInfo& ssl_info)> report_fraudulent_certificate;

    const HttpNetworkSessionSettings* GetSessionParams() const;  // null without a session
    const std::set<URLRequest*>& live_requests() const { return live_requests_; }

private:
    friend class URLRequest;
    std::set<URLRequest*> live_requests_;
};

}  // namespace net
