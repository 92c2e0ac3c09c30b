#pragma once
#include "net/proxy/multi_threaded_proxy_resolver.h"
#include "net/proxy/proxy_config_poller.h"

// The phone's own proxy settings, and its way of running proxy scripts.

namespace net {

/// A script's URL, and one HTTP proxy for http and https. Nothing else of the settings counts.
ProxyConfig ReadSystemProxyConfig();

class SystemProxyConfigService : public ProxyConfigPoller {
public:
    SystemProxyConfigService() : ProxyConfigPoller(std::chrono::seconds(10), ReadSystemProxyConfig) {}
};

class SystemResolverFactory : public MultiThreadedProxyResolverFactory {
public:
    explicit SystemResolverFactory(size_t max_threads) : MultiThreadedProxyResolverFactory(max_threads, /*expects_pac_bytes=*/false) {}

private:
    std::unique_ptr<ProxyResolverFactory> CreatePerThreadFactory() override;
};

}  // namespace net
