#pragma once
#include "net/proxy/proxy_resolver.h"

namespace net {

/// Makes resolvers that never block: each hands its requests, in their order, to blocking resolvers on threads that it starts as it needs
/// them. Factory and resolvers live on the network thread.
class MultiThreadedProxyResolverFactory : public ProxyResolverFactory {
public:
    MultiThreadedProxyResolverFactory(size_t max_threads, bool expects_pac_bytes)
        : ProxyResolverFactory(expects_pac_bytes), max_threads_(max_threads) {}
    ~MultiThreadedProxyResolverFactory() override;  // what is being made is never finished

    int CreateResolver(const PacScriptData& script, std::unique_ptr<ProxyResolver>* resolver, CompletionCallback callback,
                       std::unique_ptr<Request>* request) override;

private:
    /// It and its resolvers answer without callbacks. Several threads may use it at once.
    virtual std::unique_ptr<ProxyResolverFactory> CreatePerThreadFactory() = 0;

    struct Creation;
    const size_t max_threads_;
    std::vector<Creation*> creations_;
};

}  // namespace net
