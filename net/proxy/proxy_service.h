#pragma once
#include "net/base/network_delegate.h"
#include "net/dns/network_change_notifier.h"
#include "net/proxy/pac_script_poller.h"

namespace net {

struct ProxyResolveRequest;

/// Tells through which proxies a URL is reached, and remembers those that failed. Lives on the network thread. When it dies, requests
/// that still wait are never answered.
///
///     NONE → WAITING_FOR_CONFIG → WAITING_FOR_RESOLVER (only with a script) → READY
///
/// A change of the network, the settings or the script leads back to NONE; requests under way then wait, and begin again.
class ProxyService : private IPAddressObserver, private DNSObserver, private ProxyConfigObserver {
public:
    /// The log may be null.
    ProxyService(std::unique_ptr<ProxyConfigService> config_service, std::unique_ptr<ProxyResolverFactory> resolver_factory,
                 NetLog* net_log);
    ~ProxyService() override;
    /// 0 threads are the usual four.
    static std::unique_ptr<ProxyService> CreateWithSystemResolver(std::unique_ptr<ProxyConfigService> config_service, size_t pac_threads,
                                                                  NetLog* net_log);
    static std::unique_ptr<ProxyConfigService> CreateSystemConfigService();

    void ResetConfigService(std::unique_ptr<ProxyConfigService> config_service);
    /// For a factory that expects a script's bytes; before the first request. Either may be null.
    void SetPacFileFetchers(std::unique_ptr<PacFileFetcher> fetcher, std::unique_ptr<DhcpPacFileFetcher> dhcp_fetcher);

    /// Where a script fails, the way is direct, unless the script is mandatory. After ERR_IO_PENDING the callback tells, and may do
    /// anything; without a callback, nothing is begun. `request` and `delegate` may be null.
    int ResolveProxy(const QURL& url, int load_flags, ProxyResolution* result, CompletionCallback callback, ProxyResolveRequest** request,
                     NetworkDelegate* delegate, const BoundNetLog& net_log);
    /// The result's first proxy failed: on to the next, or ERR_FAILED. If the configuration has changed since, as `ResolveProxy`.
    int FallBackAfterError(const QURL& url, int load_flags, int error, ProxyResolution* result, CompletionCallback callback,
                           ProxyResolveRequest** request, NetworkDelegate* delegate, const BoundNetLog& net_log);
    /// A connection stands, so the proxies that failed before were at fault themselves.
    void CommitBadProxies(const ProxyResolution& result, NetworkDelegate* delegate);
    void CancelResolveRequest(ProxyResolveRequest* request);
    LoadState GetLoadState(const ProxyResolveRequest* request) const;

    const ProxyConfig& fetched_config() const { return fetched_config_; }
    const ProxyConfig& config() const { return config_; }
    const ProxyRetryInfoMap& bad_proxies() const { return bad_proxies_; }

private:
    enum class State { NONE, WAITING_FOR_CONFIG, WAITING_FOR_RESOLVER, READY };

    int TryToCompleteSynchronously(const QURL& url, ProxyResolution* result) const;
    int StartRequest(ProxyResolveRequest& request);
    void QueryComplete(ProxyResolveRequest& request, int result);
    int QueryDidComplete(ProxyResolveRequest& request, int result);
    int FinishResolution(const ProxyResolveRequest& request, int result);
    std::shared_ptr<ProxyResolveRequest> TakePending(ProxyResolveRequest* request);

    void OnIPAddressChanged() override;
    void OnDNSChanged() override { OnIPAddressChanged(); }
    void OnProxyConfigChanged(const ProxyConfig& config, ConfigAvailability availability) override;
    void ApplyConfigIfAvailable();
    void InitializeFromFetchedConfig();
    void InitializeFromDecidedConfig(int result, const PacDecision& decision);
    void CreateResolver(int decider_result, PacDecision decision);
    void OnResolverInitialized(int result, PacDecision decision);
    void SetReady();
    State ResetProxyConfig();
    PacSearch Search() const;

    std::unique_ptr<ProxyConfigService> config_service_;
    const std::unique_ptr<ProxyResolverFactory> resolver_factory_;
    NetLog* const net_log_;
    State state_ = State::NONE;
    ProxyConfig fetched_config_, config_;  // as it came (none while its id is 0); in effect
    int32_t next_config_id_ = 1;
    int permanent_error_ = OK;
    TimeTicks stall_until_;
    std::unique_ptr<ProxyResolver> resolver_;
    ProxyRetryInfoMap bad_proxies_;
    std::vector<std::shared_ptr<ProxyResolveRequest>> pending_;
    std::unique_ptr<PacFileFetcher> fetcher_;
    std::unique_ptr<DhcpPacFileFetcher> dhcp_fetcher_;
    // The two steps of WAITING_FOR_RESOLVER.
    std::unique_ptr<ProxyScriptDecider> decider_;
    std::unique_ptr<ProxyResolverFactory::Request> creation_;
    std::unique_ptr<PacScriptPoller> poller_;
    WeakPtrMaker<ProxyService> weak_{this};
};

}  // namespace net
