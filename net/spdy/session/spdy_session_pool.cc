#include "net/spdy/session/spdy_session_pool.h"

#include <algorithm>

#include "net/runtime/metrics/histogram_site.h"

namespace net {

namespace {

const HistogramSite kSessionGet = HistogramSite::Enumeration("Net.SpdySessionGet", 4);
constexpr int kFoundExisting = 1, kFoundExistingFromIPPool = 2, kImportedFromSocket = 3;
const HistogramSite kIPPoolDomainMatch = HistogramSite::Enumeration("Net.SpdyIPPoolDomainMatch", 2);

}  // namespace

SpdySessionPool::SpdySessionPool(HostResolver* resolver, std::shared_ptr<SSLSettingsService> ssl_config_service,
                                 SpdySessionSettings settings)
    : resolver_(resolver), ssl_config_service_(std::move(ssl_config_service)), settings_(std::move(settings)) {
    NetworkChangeNotifier::WatchIPAddressChanges(this);
    if (ssl_config_service_) ssl_config_service_->AddObserver(this);
}

SpdySessionPool::~SpdySessionPool() {
    CloseAllSessions();
    while (!sessions_.empty()) RemoveUnavailableSession(*sessions_.back());
    if (ssl_config_service_) ssl_config_service_->RemoveObserver(this);
    NetworkChangeNotifier::UnwatchIPAddressChanges(this);
}

// ---- Finding and making

WeakPtr<SpdySession> SpdySessionPool::FindAvailableSession(const SpdySessionKey& key, const BoundNetLog& net_log) {
    const auto found = available_sessions_.find(key);
    if (found == available_sessions_.end()) return FindByAddress(key, net_log);
    kSessionGet.Add(kFoundExisting);
    net_log.LogEventWithParameters(NetLogEventType::HTTP2_SESSION_POOL_FOUND_EXISTING_SESSION,
                                   found->second->net_log().source().MakeParametersCallback());
    return found->second->GetWeakPtr();
}

WeakPtr<SpdySession> SpdySessionPool::FindByAddress(const SpdySessionKey& key, const BoundNetLog& net_log) {
    if (aliases_.empty()) return {};
    AddressList addresses;
    if (resolver_->ResolveFromCache({.host_port_pair = key.host_port_pair}, &addresses, net_log) != OK) return {};
    for (const IPAndPort& address : addresses) {
        const auto alias = aliases_.find(address);
        if (alias == aliases_.end()) continue;
        SpdySessionKey same_way = alias->second;
        same_way.host_port_pair = key.host_port_pair;
        const auto found = available_sessions_.find(alias->second);
        if (same_way != key || found == available_sessions_.end()) continue;

        SpdySession& session = *found->second;
        const bool can_serve = session.CanServeDomain(key.host_port_pair.host);
        kIPPoolDomainMatch.Add(can_serve);
        if (!can_serve) continue;
        kSessionGet.Add(kFoundExistingFromIPPool);
        net_log.LogEventWithParameters(NetLogEventType::HTTP2_SESSION_POOL_FOUND_EXISTING_SESSION_FROM_IP_POOL,
                                       session.net_log().source().MakeParametersCallback());
        available_sessions_.emplace(key, &session);
        session.AddPoolingAlias(key);
        return session.GetWeakPtr();
    }
    return {};
}

WeakPtr<SpdySession> SpdySessionPool::CreateSessionFromSocket(const SpdySessionKey& key, std::unique_ptr<ClientSocketHandle> connection,
                                                              const BoundNetLog& net_log, int certificate_error, bool is_secure) {
    kSessionGet.Add(kImportedFromSocket);
    SpdySession& session = *sessions_.emplace_back(std::make_unique<SpdySession>(key, settings_, net_log.net_log()));
    session.InitializeWithSocket(std::move(connection), this, is_secure, certificate_error);
    Check(available_sessions_.emplace(key, &session).second, "there was no session for the key");
    net_log.LogEventWithParameters(NetLogEventType::HTTP2_SESSION_POOL_IMPORTED_SESSION_FROM_SOCKET,
                                   session.net_log().source().MakeParametersCallback());
    IPAndPort address;
    if (key.proxy.IsDirect() && session.GetPeerAddress(address) == OK) aliases_[address] = key;
    return session.GetWeakPtr();
}

// ---- Letting go

void SpdySessionPool::MakeSessionUnavailable(SpdySession& session) {
    const auto forget = [&](const SpdySessionKey& key) {
        Check(available_sessions_.erase(key) == 1, "available_sessions_ has the key");
        std::erase_if(aliases_, [&](const auto& alias) { return alias.second == key; });
    };
    forget(session.key());
    for (const SpdySessionKey& alias : session.pooling_aliases()) forget(alias);
}

void SpdySessionPool::RemoveUnavailableSession(SpdySession& session) {
    session.net_log().LogEventWithParameters(NetLogEventType::HTTP2_SESSION_POOL_REMOVE_SESSION,
                                             session.net_log().source().MakeParametersCallback());
    const auto place = std::find_if(sessions_.begin(), sessions_.end(), [&](const auto& one) { return one.get() == &session; });
    Check(place != sessions_.end(), "sessions_ has the session");
    const std::unique_ptr<SpdySession> owned = std::move(*place);
    sessions_.erase(place);
}

std::vector<WeakPtr<SpdySession>> SpdySessionPool::Snapshot() const {
    std::vector<WeakPtr<SpdySession>> sessions;
    for (const auto& session : sessions_) sessions.push_back(session->GetWeakPtr());
    return sessions;
}

void SpdySessionPool::CloseSessions(int error, const std::string& description, bool idle_only) {
    for (const auto& session : Snapshot())
        if (session && (session->IsIdle() || !idle_only)) session->CloseSessionOnError(error, description);
}

void SpdySessionPool::CloseCurrentSessions(int error) { CloseSessions(error, "Closing current sessions.", false); }
void SpdySessionPool::CloseCurrentIdleSessions() { CloseSessions(ERR_ABORTED, "Closing idle sessions.", true); }

void SpdySessionPool::CloseAllSessions() {
    do {  // whoever is told may open another one
        CloseSessions(ERR_ABORTED, "Closing all sessions.", false);
    } while (!available_sessions_.empty());
}

void SpdySessionPool::RetireSessions() {
    for (const auto& session : Snapshot()) {
        if (session) session->MarkGoingAway();
        if (session) session->FinishGoingAwayIfIdle();
    }
}

/// What is under way may still arrive, unless the old network is gone. Nothing new begins on its connections.
void SpdySessionPool::OnIPAddressChanged() {
    for (const auto& session : Snapshot()) {
        if (session) session->MarkGoingAway();
        if (session) session->AbandonStreamsAfter(SpdySession::kLastStreamId, ERR_NETWORK_CHANGED);
        if (session) session->FinishGoingAwayIfIdle();
        if (session && !session->IsIdle()) session->SendLivenessPing();
    }
    if (const auto properties = settings_.http_server_properties.lock()) properties->ForgetAllSpdySettings();
}

ArrayValue SpdySessionPool::SessionPoolInfoToValue() const {
    ArrayValue list;
    for (const auto& [key, session] : available_sessions_)
        if (key == session->key()) list.emplace_back(session->DescribeAsValue());
    return list;
}

}  // namespace net
