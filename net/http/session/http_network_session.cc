#include "net/http/session/http_network_session.h"

#include "net/http/session/http_stream_factory_impl.h"
#include "net/ssl/default_client_socket_factory.h"

namespace net {

namespace {

struct SpdySwitch : dulm::NSObject {
    std::atomic<bool> is_on{true};
};

/// Four characters, or hexadecimal digits.
std::string QuicTagToText(uint32_t tag) {
    std::string text;
    for (int shift = 0; shift < 32; shift += 8) text += char(tag >> shift & 0xFF);
    if (text.back() == '\0') text.back() = ' ';
    const bool is_text = std::all_of(text.begin(), text.end(), [](char c) { return c >= ' ' && c <= '~'; });
    if (is_text) return text;
    char digits[12];
    std::snprintf(digits, sizeof digits, "%08x", tag);
    return digits;
}

SpdySessionSettings SpdySettingsFor(const HttpNetworkSessionSettings& settings) {
    SpdySessionSettings spdy = settings.spdy;
    spdy.http_server_properties = settings.http_server_properties;
    spdy.transport_security_state = settings.transport_security_state;
    spdy.first_party_domain = settings.first_party_domain;
    return spdy;
}

QuicServices QuicServicesFor(const HttpNetworkSessionSettings& settings) {
    return {.host_resolver = settings.host_resolver,
            .socket_factory = settings.socket_factory,
            .cert_verifier = settings.cert_verifier,
            .http_server_properties = settings.http_server_properties,
            .channel_id_service = settings.channel_id_service,
            .transport_security_state = settings.transport_security_state,
            .first_party_domain = settings.first_party_domain,
            .net_log = settings.net_log};
}

}  // namespace

bool IsSpdyEnabledForProcess() { return dulm::shared<SpdySwitch>().is_on; }
void SetSpdyEnabledForProcess(bool enabled) { dulm::shared<SpdySwitch>().is_on = enabled; }

HttpNetworkSession::HttpNetworkSession(HttpNetworkSessionSettings settings)
    : settings_([&] {
          Check(settings.http_server_properties != nullptr, "http_server_properties_");
          if (!settings.socket_factory) settings.socket_factory = &DefaultSocketFactoryInstance();
          return std::move(settings);
      }()),
      normal_pool_manager_(std::make_unique<ClientSocketPoolManager>(SocketPoolKind::kNormal, settings_.host_resolver, PoolServices())),
      websocket_pool_manager_(
          std::make_unique<ClientSocketPoolManager>(SocketPoolKind::kWebSocket, settings_.host_resolver, PoolServices())),
      quic_stream_source_(settings_.make_quic_stream_source ? settings_.make_quic_stream_source()
                                                            : std::make_unique<QuicStreamFactory>(settings_, QuicServicesFor(settings_))),
      spdy_session_pool_(
          std::make_unique<SpdySessionPool>(settings_.host_resolver, settings_.ssl_config_service, SpdySettingsFor(settings_))),
      http_stream_factory_(std::make_unique<HttpStreamFactoryImpl>(this, false)),
      websocket_stream_factory_(std::make_unique<HttpStreamFactoryImpl>(this, true)) {
    for (const NextProtocol protocol : settings_.next_protocols) {
        if (protocol != kProtocolQUIC1SPDY3) next_protocols_.push_back(protocol);
        const AlternateProtocol alternate = AlternateProtocolFromNextProto(protocol);
        if (IsAlternateProtocolValid(alternate)) enabled_alternate_protocols_.insert(alternate);
    }
    http_server_properties().SetProbabilityThreshold(settings_.alternative_service_probability_threshold);
}

HttpNetworkSession::~HttpNetworkSession() {
    response_drainers_ = nullptr;
    spdy_session_pool_->CloseAllSessions();
}

SSLPoolServices HttpNetworkSession::PoolServices() const {
    return {.context = {.cert_verifier = settings_.cert_verifier,
                        .channel_id_service = settings_.channel_id_service,
                        .transport_security_state = settings_.transport_security_state,
                        .cert_transparency_verifier = settings_.ct_verifier,
                        .cert_policy_enforcer = settings_.ct_policy,
                        .ssl_session_cache_shard = settings_.ssl_session_cache_shard},
            .client_socket_factory = settings_.socket_factory,
            .ssl_settings_service = settings_.ssl_config_service,
            .first_party_domain = settings_.first_party_domain,
            .net_log = settings_.net_log};
}

std::vector<NextProtocol> HttpNetworkSession::GetNextProtocols() const {
    return IsSpdyEnabledForProcess() ? next_protocols_ : std::vector<NextProtocol>();
}

void HttpNetworkSession::CloseIdleConnections() {
    normal_pool_manager_->CloseIdleSocketsInPools();
    websocket_pool_manager_->CloseIdleSocketsInPools();
    spdy_session_pool_->CloseCurrentIdleSessions();
}

void HttpNetworkSession::ForgetFormerUser() {
    if (!turn_.isOver()) return;
    turn_ = {};
    auth_cache_ = {};
    if (settings_.channel_id_service) settings_.channel_id_service->channel_id_store().DeleteAll(nullptr);
    spdy_session_pool_->RetireSessions();
    normal_pool_manager_->RetireSocketsInPools();
    websocket_pool_manager_->RetireSocketsInPools();
}

DictValue HttpNetworkSession::BuildQuicInfoValue() const {
    ArrayValue options;
    for (const uint32_t tag : settings_.quic_connection_options) options.push_back("'" + QuicTagToText(tag) + "'");
    DictValue info;
    info.Set("sessions", quic_stream_source_->SessionsInfoToValue());
    info.Set("quic_enabled", settings_.quic_enabled);
    info.Set("quic_enabled_for_proxies", settings_.quic_enabled_for_proxies);
    info.Set("enable_quic_port_selection", settings_.enable_quic_port_selection);
    info.Set("connection_options", std::move(options));
    info.Set("origin_to_force_quic_on", settings_.origin_to_force_quic_on.Text());
    info.Set("alternative_service_probability_threshold", settings_.alternative_service_probability_threshold);
    info.Set("disabled_reason", quic_stream_source_->DisabledReason());
    return info;
}

}  // namespace net
