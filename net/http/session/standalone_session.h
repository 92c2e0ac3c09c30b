#pragma once
#include "net/http/auth/auth_scheme_registry.h"
#include "net/http/session/http_network_session.h"
#include "net/http/transport_security/transport_security_state.h"
#include "net/proxy/fixed_proxy_config_service.h"

namespace net {

/// A session with all that it needs, on the process's own network: for commands and benchmarks. Needs a message loop for input and output.
class StandaloneSession {
public:
    /// Proxies as FixedProxyConfigService reads them. The log may be null.
    explicit StandaloneSession(std::string_view proxies = "", NetLog* net_log = nullptr)
        : host_resolver_(CreateDefaultHostResolver(net_log)),
          proxy_service_(std::make_unique<FixedProxyConfigService>(proxies), nullptr, net_log) {
        settings.host_resolver = host_resolver_.get();
        settings.cert_verifier = cert_verifier_.get();
        settings.transport_security_state = &transport_security_state_;
        settings.proxy_service = &proxy_service_;
        settings.auth_handler_factory = auth_schemes_.get();
        settings.ssl_config_service = std::make_shared<DefaultSSLSettingsService>();
        settings.http_server_properties = std::make_shared<HttpServerProperties>();
        settings.net_log = net_log;
        settings.next_protocols = NextProtocolList(true, false);
        settings.use_alternate_protocols = true;
    }

    HttpNetworkSessionSettings settings;  // may be changed until the session is first asked for
    HttpNetworkSession& session() {
        if (!session_) session_ = std::make_unique<HttpNetworkSession>(settings);
        return *session_;
    }

private:
    const std::unique_ptr<HostResolver> host_resolver_;
    const std::unique_ptr<CertVerifier> cert_verifier_ = CreateDefaultCertVerifier();
    const std::unique_ptr<AuthSchemeRegistry> auth_schemes_ = AuthSchemeRegistry::CreateDefault();
    TransportSecurityState transport_security_state_;
    ProxyService proxy_service_;
    std::unique_ptr<HttpNetworkSession> session_;
};

}  // namespace net
