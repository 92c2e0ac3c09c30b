/*
 * Starts the jobs that look for an HTTP stream and keeps those that are no longer, or never were,
 * tied to a request. A request gets a main job and, if the server has a usable alternative
 * service, a second job that the main one is blocked on. Preconnecting and orphaned jobs live in
 * the factory's own lists until JobFinished removes them. A new SPDY session is offered to the
 * requests waiting for its key.
 */
#include "net/http/session/http_stream_factory_impl.h"

#include "net/base/hosts_and_ports.h"
#include "net/http/session/http_stream_job.h"
#include "net/http/session/http_stream_request.h"
#include "net/spdy/session/spdy_http_stream.h"

namespace net {

// Unix-like systems traditionally reserve the ports below this one for privileged processes.
constexpr int kFirstUnprivilegedPort = 1024;

HttpStreamFactoryImpl::HttpStreamFactoryImpl(HttpNetworkSession* session, bool for_websockets)
    : session_(session), for_websockets_(for_websockets) {}
HttpStreamFactoryImpl::~HttpStreamFactoryImpl() = default;

std::unique_ptr<HttpStreamFactoryImpl::Request> HttpStreamFactoryImpl::StartStreamRequest(
    const HttpRequestInfo& request_info, PriorityLevel priority, const SSLSettings& server_ssl_settings,
    const SSLSettings& proxy_ssl_settings, StreamRequestDelegate* delegate, WebSocketStreamCreator* creator, const BoundNetLog& net_log) {
    auto request = std::make_unique<Request>(request_info.url, this, delegate, creator, net_log);
    const auto add_job = [&](const AlternativeService& service) -> Job& {
        return request->AddJob(std::make_unique<Job>(this, session_, request_info, priority, server_ssl_settings, proxy_ssl_settings,
                                                     service, net_log.net_log()));
    };
    Job& main_job = add_job({});
    if (const auto services = UsableAlternativeServices(request_info.url); !services.empty()) {
        Job& alternative_job = add_job(services.front());
        // Set before either job starts, so that the main job is already blocked if the alternative
        // one ends inside Start.
        main_job.BlockOn(&alternative_job);
        alternative_job.Start(request.get());
    }
    main_job.Start(request.get());
    return request;
}

void HttpStreamFactoryImpl::Preconnect(int stream_count, const HttpRequestInfo& request_info, PriorityLevel priority,
                                       const SSLSettings& server_ssl_settings, const SSLSettings& proxy_ssl_settings) {
    const auto services = UsableAlternativeServices(request_info.url);
    preconnect_jobs_.push_back(std::make_unique<Job>(this, session_, request_info, priority, server_ssl_settings, proxy_ssl_settings,
                                                     services.empty() ? AlternativeService() : services.front(),
                                                     session_->settings().net_log));
    preconnect_jobs_.back()->Preconnect(stream_count);
}

std::vector<AlternativeService> HttpStreamFactoryImpl::UsableAlternativeServices(const QURL& url) const {
    if (!session_->settings().use_alternate_protocols || url.HasScheme("ftp")) return {};
    HostPortPair origin = HostPortPairOfURL(url);
    std::vector<AlternativeService> usable;
    for (const AlternativeService& service : session_->http_server_properties().FindAlternativeServices(origin))
        if (IsUsable(service, url, origin)) usable.push_back(service);
    return usable;
}

bool HttpStreamFactoryImpl::IsUsable(const AlternativeService& service, const QURL& url, HostPortPair& origin) const {
    const HttpNetworkSessionSettings& settings = session_->settings();
    if (session_->http_server_properties().IsAlternativeBroken(service)) {
        RecordAlternateProtocolUsage(AlternateProtocolUsage::kBroken);
        return false;
    }
    // From port 443, an alternative at 8443 is refused unless alternate_ports_unrestricted is set,
    // while one at 444 passes this test.
    const bool is_less_privileged = service.port >= kFirstUnprivilegedPort && origin.port < kFirstUnprivilegedPort;
    if (is_less_privileged && !settings.alternate_ports_unrestricted) return false;
    origin.port = service.port;
    // Anything but QUIC is treated as SPDY here. The exclusion is looked up for the host at the
    // alternative's port.
    if (service.protocol != AlternateProtocol::kQUIC) return IsSpdyEnabledForProcess() && !session_->IsSpdyExcluded(origin);
    return settings.quic_enabled && !session_->quic_stream_source().QuicSwitchedOffForPort(service.port) &&
           (!settings.quic_only_for_https || url.HasScheme("https"));
}

void HttpStreamFactoryImpl::OrphanJob(std::unique_ptr<Job> job) {
    // The list takes ownership first, so that JobFinished can find the job even if Orphan ends it
    // at once.
    orphaned_jobs_.push_back(std::move(job));
    orphaned_jobs_.back()->Orphan();
}

void HttpStreamFactoryImpl::JobFinished(Job* job) {
    const auto is_it = [job](const auto& one) { return one.get() == job; };
    // Removing the entry destroys the job, so the pointer must not be used afterwards. The
    // preconnecting jobs are searched only if the job was not an orphan.
    if (orphaned_jobs_.remove_if(is_it) == 0) preconnect_jobs_.remove_if(is_it);
}

void HttpStreamFactoryImpl::OnNewSpdySession(const WeakPtr<SpdySession>& session, bool direct, const SSLSettings& used_ssl_settings,
                                             const ProxyResolution& used_proxy, const Negotiation& negotiation) {
    // Session and map are checked anew on every turn, because a delivery may close or fill the
    // session and change who is waiting. The loop relies on a served request leaving the waiting
    // list; otherwise the same one would be served again.
    while (session && session->IsAvailable()) {
        const auto waiting = spdy_session_requests_.find(session->key());
        if (waiting == spdy_session_requests_.end()) return;
        Request& request = *waiting->second.front();
        request.RecordNegotiation(negotiation);
        auto stream = std::make_unique<SpdyHttpStream>(session, direct || request.url().HasScheme("https"));
        request.DeliverStreamOfOtherRequest(used_ssl_settings, used_proxy, std::move(stream));
    }
}

}  // namespace net
