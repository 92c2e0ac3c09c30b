#pragma once
#include "net/proxy/proxy_config.h"

namespace net {

/// Always the same configuration, for whoever is told which proxy to use.
class FixedProxyConfigService : public ProxyConfigService {
public:
    /// Proxies as ProxyServer reads them, the first choice first: "a:3128;socks5://b;direct://". None: always directly.
    explicit FixedProxyConfigService(std::string_view proxies) {
        if (proxies.empty()) return;
        config_.rules.type = ProxyConfig::Rules::SINGLE_PROXY;
        config_.rules.single_proxy.SetFromText(proxies);
    }

    void AddObserver(ProxyConfigObserver*) override {}
    void RemoveObserver(ProxyConfigObserver*) override {}
    ConfigAvailability LatestConfig(ProxyConfig* config) override {
        *config = config_;
        return ConfigAvailability::VALID;
    }

private:
    ProxyConfig config_;
};

}  // namespace net
