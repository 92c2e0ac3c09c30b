#pragma once
#include "net/http/auth/auth_cache.h"
#include "net/http/http_server_properties.h"
#include "net/http/response_body_drainer.h"
#include "net/http/session/client_socket_pool_manager.h"
#include "net/proxy/proxy_service.h"
#include "net/quic/client/quic_stream_factory.h"
#include "net/ssl/client_cert_cache.h"
#include "platform/system/phone_user.h"

namespace net {

class HttpStreamFactoryImpl;

/// What all requests of one context have in common. What is pointed to outlives the session.
struct HttpNetworkSessionSettings : QuicSettings {
    // Always needed.
    HostResolver* host_resolver = nullptr;
    CertVerifier* cert_verifier = nullptr;
    ProxyService* proxy_service = nullptr;
    AuthSchemeHandlerFactory* auth_handler_factory = nullptr;
    std::shared_ptr<SSLSettingsService> ssl_config_service;
    std::shared_ptr<HttpServerProperties> http_server_properties;

    // These may be null.
    ClientSocketFactory* socket_factory = nullptr;  // then the process's own
    ChannelIDService* channel_id_service = nullptr;
    PublicKeyPins* transport_security_state = nullptr;
    CTVerifier* ct_verifier = nullptr;
    CertPolicyEnforcer* ct_policy = nullptr;
    NetworkDelegate* network_delegate = nullptr;
    ProxyDelegate* proxy_delegate = nullptr;
    NetLog* net_log = nullptr;
    const HostMappingRules* host_mapping_rules = nullptr;

    std::string ssl_session_cache_shard;
    std::string first_party_domain;  // whose hosts are measured apart; may be empty
    bool ignore_certificate_errors = false;
    uint16_t fixed_http_port = 0, fixed_https_port = 0;  // unless 0, in place of all others
    bool tcp_fast_open_for_ssl = false;

    std::vector<NextProtocol> next_protocols;  // that may be agreed on
    bool use_alternate_protocols = false;
    SpdySessionSettings spdy;                      // the session adds what it has itself
    std::set<HostPortPair> spdy_excluded_origins;  // never reached by SPDY instead of their own way
    double alternative_service_probability_threshold = 1;
    bool quic_enabled = false;
    bool quic_only_for_https = false;
    bool quic_enabled_for_proxies = false;
    HostPortPair origin_to_force_quic_on;
    std::function<std::unique_ptr<QuicStreamSource>()> make_quic_stream_source;  // in place of the session's own
    bool alternate_ports_unrestricted = false;  // a service on a port that anybody may open can stand for one that needs a right
};

/// Holds together what network transactions share: connections, ways to servers, passwords and certificates that were chosen. Lives on the
/// network thread, and outlives its transactions.
class HttpNetworkSession {
public:
    explicit HttpNetworkSession(HttpNetworkSessionSettings settings);
    ~HttpNetworkSession();
    HttpNetworkSession(const HttpNetworkSession&) = delete;

    const HttpNetworkSessionSettings& settings() const { return settings_; }
    ProxyService& proxy_service() const { return *settings_.proxy_service; }
    HttpServerProperties& http_server_properties() const { return *settings_.http_server_properties; }
    HttpAuthCache& http_auth_cache() { return auth_cache_; }
    ClientCertCache& client_cert_cache() { return client_cert_cache_; }
    ClientSocketPoolManager& pool_manager(SocketPoolKind kind) {
        return kind == SocketPoolKind::kWebSocket ? *websocket_pool_manager_ : *normal_pool_manager_;
    }
    QuicStreamSource& quic_stream_source() { return *quic_stream_source_; }
    SpdySessionPool& spdy_session_pool() { return *spdy_session_pool_; }
    HttpStreamFactoryImpl& http_stream_factory() { return *http_stream_factory_; }
    HttpStreamFactoryImpl& websocket_stream_factory() { return *websocket_stream_factory_; }
    ResponseBodyDrainers& response_drainers() { return *response_drainers_; }

    std::vector<NextProtocol> GetNextProtocols() const;  // to offer in a TLS handshake
    const std::set<AlternateProtocol>& enabled_alternate_protocols() const { return enabled_alternate_protocols_; }
    bool ProtocolFlag(AlternateProtocol protocol) const { return enabled_alternate_protocols_.contains(protocol); }

    bool IsSpdyExcluded(const HostPortPair& origin) const { return settings_.spdy_excluded_origins.contains(origin); }

    void CloseIdleConnections();
    /// To be called as a request begins: passwords, and connections that one has signed in, end with the person to whom they belong.
    void ForgetFormerUser();

    // For those who look for faults.
    ArrayValue DescribeSocketPools() const { return normal_pool_manager_->PoolsInfoValue(); }
    ArrayValue DescribeSpdySessions() const { return spdy_session_pool_->SessionPoolInfoToValue(); }
    DictValue BuildQuicInfoValue() const;

private:
    SSLPoolServices PoolServices() const;

    const HttpNetworkSessionSettings settings_;
    std::vector<NextProtocol> next_protocols_;
    std::set<AlternateProtocol> enabled_alternate_protocols_;

    // Each may use those above it, also while it ends.
    dulm::PhoneUser::Turn turn_;
    HttpAuthCache auth_cache_;
    ClientCertCache client_cert_cache_;
    const std::unique_ptr<ClientSocketPoolManager> normal_pool_manager_, websocket_pool_manager_;
    const std::unique_ptr<QuicStreamSource> quic_stream_source_;
    const std::unique_ptr<SpdySessionPool> spdy_session_pool_;
    const std::unique_ptr<HttpStreamFactoryImpl> http_stream_factory_, websocket_stream_factory_;
    std::unique_ptr<ResponseBodyDrainers> response_drainers_ = std::make_unique<ResponseBodyDrainers>();
};

/// For the whole process, at any time; on unless somebody switches it off.
bool IsSpdyEnabledForProcess();
void SetSpdyEnabledForProcess(bool enabled);

}  // namespace net
