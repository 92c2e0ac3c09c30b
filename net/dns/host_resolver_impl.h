#pragma once
#include <map>
#include <memory>

#include "net/dns/host_cache.h"
#include "net/dns/network_change_notifier.h"
#include "net/dns/prioritized_dispatcher.h"
#include "net/dns/system_lookup_task.h"
#include "net/runtime/weak_ptr.h"

namespace net {

class HostResolverJob;

struct HostResolverOptions {
    size_t max_concurrent_lookups = 0;  // 0: the usual number
    SystemLookupParams lookup;
    bool enable_caching = true;
    std::string well_known_host;  // as for CreateDefaultHostResolver
};

/// The stack's resolver. An answer comes from the first of these that has one:
///
///     the host is an address -> the cache -> the names of this machine -> a job
///
/// All requests with the same key share one job. A few jobs run at a time, a hundred times as many may wait; beyond that, the oldest of
/// the lowest priority fails with ERR_HOST_RESOLVER_QUEUE_TOO_LARGE, inside the `Resolve` that was one too many. When the network changes,
/// the cache is cleared and running jobs fail with ERR_NETWORK_CHANGED. Lives on the network thread.
class HostResolverImpl : public HostResolver, private IPAddressObserver, private DNSObserver {
public:
    HostResolverImpl(HostResolverOptions options, NetLog* net_log);
    ~HostResolverImpl() override;

    int Resolve(const HostResolverRequestInfo& info, PriorityLevel priority, AddressList* addresses, CompletionCallback callback,
                RequestHandle* request, const BoundNetLog& net_log) override;
    int ResolveFromCache(const HostResolverRequestInfo& info, AddressList* addresses, const BoundNetLog& net_log) override;
    void CancelRequest(RequestHandle request) override;
    HostCache* GetHostCache() override { return cache_.get(); }

private:
    friend class HostResolverJob;

    HostResolverKey GetEffectiveKeyForRequest(const HostResolverRequestInfo& info, const BoundNetLog& net_log);
    bool IsIPv6Reachable(const BoundNetLog& net_log);
    int ResolveHelper(const HostResolverKey& key, const HostResolverRequestInfo& info, AddressList& addresses, const BoundNetLog& net_log);
    int ServeFromCache(const HostResolverKey& key, const HostResolverRequestInfo& info, AddressList& addresses, const BoundNetLog& net_log);
    /// May run the callbacks of other requests, and so outlive the resolver.
    int FindOrMakeJob(const HostResolverKey& key, PriorityLevel priority, const BoundNetLog& net_log, HostResolverJob*& found);

    // For the jobs.
    void RemoveJob(const HostResolverJob& job);
    void RecordLookupSuccess(const HostResolverKey& key, const AddressList& addresses);
    void CacheResult(const HostResolverKey& key, const HostCacheEntry& entry);

    void OnIPAddressChanged() override;
    void OnDNSChanged() override;
    void OnInitialDNSConfigRead() override { UpdateDNSConfig(); }
    void UpdateDNSConfig();
    void TakeDnsConfig(const DnsConfig& config);
    void AbortAllInProgressJobs();

    const HostResolverOptions options_;
    NetLog* const net_log_;
    const std::unique_ptr<HostCache> cache_;  // or null
    PrioritizedDispatcher dispatcher_;
    const size_t max_queued_jobs_;
    std::map<HostResolverKey, std::shared_ptr<HostResolverJob>> jobs_;  // shared only with functions that call out
    bool received_dns_config_ = false;
    bool use_local_ipv6_ = true;
    std::optional<TimeTicks> last_ipv6_probe_time_;
    bool last_ipv6_probe_result_ = true;
    bool resolved_well_known_host_ = false;  // on this network
    WeakPtrMaker<HostResolverImpl> weak_{this};
};

}  // namespace net
