/*
 * Turns each request into a key and tries the sources that can answer at once: an address literal,
 * the phone's settings, the cache, the names of this machine. When all of them miss, the request
 * joins the job for its key in `jobs_`, which is made and given to the dispatcher if there is
 * none. A finished job leaves the map, and the result of a lookup goes to the cache, before
 * callbacks run, so that a callback may ask again. Callbacks may also destroy the resolver, so the
 * functions that run them check a weak pointer before they touch a member again.
 */
#include "net/dns/host_resolver_impl.h"

#include <algorithm>

#include "net/dns/dns_name.h"
#include "net/dns/host_resolver_job.h"
#include "net/runtime/metrics/histogram_site.h"
#include "platform/sockets/network.h"
#include "platform/system/network_settings.h"

namespace net {
namespace {

// Scales the queue with the slots: if the dispatcher had 6 slots, 600 jobs could wait, and the
// 601st would bring an eviction in FindOrMakeJob.
constexpr size_t kQueuedJobsForEachSlot = 100;
constexpr size_t kLongestHostBytes = 4096;
constexpr Duration kAnswerLifetime = std::chrono::seconds(60), kFailureLifetime;
constexpr int64_t kIPv6ProbeHoldsMilliseconds = 1000;
constexpr const char* kIPv6ProbeAddress = "2001:db8::53";  // any far away will do: nothing is sent

const HistogramSite kHaveDnsConfig = HistogramSite::Boolean("AsyncDNS.HaveDnsConfig");
const HistogramSite kUnspecResolvedIPv6 = HistogramSite::Boolean("Net.UnspecResolvedIPv6");

/// Whether the machine has a route there, from an address that is neither local to the link nor a Teredo tunnel's.
bool IsGloballyReachable(const std::string& ipv6_address) {
    // Connecting a datagram socket sends no packet; it makes the system choose a route and a
    // source address, and that address is judged below. A socket that can't be opened or connected
    // counts as no IPv6.
    const auto socket = dulm::Network::current()->openDatagramSocket(dulm::IPVersion::V6, dulm::RunLoop::current().queue());
    if (!socket || !(*socket)->connect({ipv6_address, 53})) return false;
    const auto local_address = (*socket)->localAddress();
    IPAndPort local;
    if (!local_address || !local.SetFromSockAddr(*local_address) || local.Family() != FAMILY_IPV6) return false;
    const IPAddressNumber& bytes = local.address;
    // The mask keeps the top two bits of the second byte, so fe80 to febf match: 0x9A & 0xC0 is
    // 0x80, but 0xC0 & 0xC0 stays 0xC0. Teredo addresses start with 2001:0000; 2001:db8:: isn't
    // one, as its third byte is 0x0D.
    const bool is_link_local = bytes[0] == 0xFE && (bytes[1] & 0xC0) == 0x80;
    const bool is_teredo = bytes[0] == 0x20 && bytes[1] == 0x01 && bytes[2] == 0 && bytes[3] == 0;
    return !is_link_local && !is_teredo;
}

void LogResolveBegin(const BoundNetLog& net_log, const HostResolverRequestInfo& info) {
    net_log.LogBeginWithParameters(NetLogEventType::HOST_RESOLVER_IMPL_REQUEST, [&](NetLogDetailLevel) {
        DictValue parameters;
        parameters.Set("host", info.host_port_pair.Text());
        parameters.Set("address_family", int32_t(info.address_family));
        parameters.Set("allow_cached_response", info.allow_cached_response);
        parameters.Set("is_speculative", info.is_speculative);
        return parameters;
    });
}

// Hands the result back so that a caller can close the log entry and return in one step.
int LogResolveEnd(const BoundNetLog& net_log, int result) {
    net_log.LogEndWithErrorParameter(NetLogEventType::HOST_RESOLVER_IMPL_REQUEST, result);
    return result;
}

// Each of the sources of answers gives ERR_DNS_CACHE_MISS when it has nothing to say.

int ResolveAsIP(const HostResolverKey& key, uint16_t port, AddressList& addresses) {
    IPAddressNumber literal;
    if (!ParseIPLiteral(key.hostname, literal)) return ERR_DNS_CACHE_MISS;
    if (key.address_family != FAMILY_UNSPECIFIED && key.address_family != AddressFamilyOfIPNumber(literal)) return ERR_NAME_NOT_RESOLVED;
    addresses = AddressList::FromIPAddress(std::move(literal), port);
    if (key.flags & RESOLVE_CANONICAL_NAME) addresses.SetDefaultCanonicalName();
    return OK;
}

/// Where the phone's owner leads the name, which may be another port, too.
int ServeFromSettings(const HostResolverKey& key, uint16_t port, AddressList& addresses) {
    // Asked before the cache, so an older cached answer can't hide a changed setting. A
    // destination whose address isn't a literal counts as a miss.
    const auto led = dulm::NetworkSettings::current().destination(key.hostname, port);
    IPAddressNumber address;
    if (!led || !ParseIPLiteral(led->address, address)) return ERR_DNS_CACHE_MISS;
    addresses = AddressList::FromIPAddress(std::move(address), led->port);
    return OK;
}

int ServeLocalhost(const HostResolverKey& key, uint16_t port, AddressList& addresses) {
    AddressList local;
    if (!ResolveLocalhostName(key.hostname, port, local)) return ERR_DNS_CACHE_MISS;
    // That IPv6 doesn't reach the internet says nothing of ::1.
    const bool family_was_forced = key.address_family == FAMILY_IPV4 && (key.flags & RESOLVE_FAMILY_FORCED_NO_IPV6);
    if (key.address_family != FAMILY_UNSPECIFIED && !family_was_forced)
        std::erase_if(local, [&](const IPAndPort& endpoint) { return endpoint.Family() != key.address_family; });
    addresses = std::move(local);
    // A local name without an address of the wanted family fails for good; a miss would send it on
    // to a system lookup.
    return addresses.empty() ? ERR_NAME_NOT_RESOLVED : OK;
}

}  // namespace

std::unique_ptr<HostResolver> CreateDefaultHostResolver(NetLog* net_log, std::string well_known_host) {
    return std::make_unique<HostResolverImpl>(HostResolverOptions{.well_known_host = std::move(well_known_host)}, net_log);
}

// Members are set up in the order in which the class declares them: `cache_` reads `options_`, and
// `max_queued_jobs_` reads the limits of `dispatcher_`, so those two must stay declared first. The
// first configuration is taken without UpdateDNSConfig, which would log a change.
HostResolverImpl::HostResolverImpl(HostResolverOptions options, NetLog* net_log)
    : options_(std::move(options)),
      net_log_(net_log),
      cache_(options_.enable_caching ? HostCache::CreateDefaultCache() : nullptr),
      dispatcher_(GetDispatcherLimits(options_.max_concurrent_lookups)),
      max_queued_jobs_(dispatcher_.GetLimits().total_jobs * kQueuedJobsForEachSlot) {
    NetworkChangeNotifier::WatchIPAddressChanges(this);
    NetworkChangeNotifier::WatchDNSChanges(this);
    TakeDnsConfig(NetworkChangeNotifier::GetDnsConfig());
}

HostResolverImpl::~HostResolverImpl() {
    NetworkChangeNotifier::UnwatchIPAddressChanges(this);
    NetworkChangeNotifier::UnwatchDNSChanges(this);
}

// ---- Requests ----

int HostResolverImpl::Resolve(const HostResolverRequestInfo& info, PriorityLevel priority, AddressList* addresses,
                              CompletionCallback callback, RequestHandle* handle, const BoundNetLog& net_log) {
    // Comes before LogResolveBegin, so this return leaves no log entry open.
    if (!EncodeDnsName(info.host_port_pair.host)) return ERR_NAME_NOT_RESOLVED;
    LogResolveBegin(net_log, info);
    const HostResolverKey key = GetEffectiveKeyForRequest(info, net_log);
    if (const int result = ResolveHelper(key, info, *addresses, net_log); result != ERR_DNS_CACHE_MISS) {
        // An answer given at once counts as a wait of zero, and so does a failure.
        RecordTotalResolveTime(info.is_speculative, {});
        return LogResolveEnd(net_log, result);
    }

    HostResolverJob* job = nullptr;
    // After an error the resolver may be destroyed, so this return uses the caller's log and no
    // member.
    if (const int result = FindOrMakeJob(key, priority, net_log, job); result != OK) return LogResolveEnd(net_log, result);
    const RequestHandle request = job->AddRequest({.net_log = net_log,
                                                   .port = info.host_port_pair.port,
                                                   .is_speculative = info.is_speculative,
                                                   .priority = priority,
                                                   .callback = std::move(callback),
                                                   .addresses = addresses});
    if (handle) *handle = request;
    return ERR_IO_PENDING;
}

int HostResolverImpl::ResolveFromCache(const HostResolverRequestInfo& info, AddressList* addresses, const BoundNetLog& net_log) {
    LogResolveBegin(net_log, info);
    // Needs the same key as Resolve, or answers stored under a narrowed key wouldn't be found. A
    // miss is passed on as it is, and no job is made.
    return LogResolveEnd(net_log, ResolveHelper(GetEffectiveKeyForRequest(info, net_log), info, *addresses, net_log));
}

void HostResolverImpl::CancelRequest(RequestHandle handle) {
    // The request lives inside its job, so the handle is good only until the answer or the
    // cancellation; after that the job may be gone.
    auto& request = static_cast<HostResolverRequest&>(*handle);
    Check(request.job != nullptr, "the request still waits");
    request.job->CancelRequest(request);
}

HostResolverKey HostResolverImpl::GetEffectiveKeyForRequest(const HostResolverRequestInfo& info, const BoundNetLog& net_log) {
    HostResolverKey key{info.address_family, info.flags, info.host_port_pair.host};
    IPAddressNumber literal;
    // The probe comes last because it may open a socket. Literals keep their key, since ::1
    // narrowed to IPv4 would fail in ResolveAsIP as the wrong family. Otherwise, without IPv6, a
    // key of FAMILY_UNSPECIFIED with flags 0 becomes FAMILY_IPV4 with flags 4, and the flag keeps
    // its job and cache entry apart from those of a caller who asked for IPv4.
    if (key.address_family != FAMILY_UNSPECIFIED || use_local_ipv6_ || ParseIPLiteral(key.hostname, literal)) return key;
    if (IsIPv6Reachable(net_log)) return key;
    key.address_family = FAMILY_IPV4;
    key.flags |= RESOLVE_FAMILY_FORCED_NO_IPV6;
    return key;
}

bool HostResolverImpl::IsIPv6Reachable(const BoundNetLog& net_log) {
    const TimeTicks now = TimeTicks::Now();
    // A probe made at 0 ms is still used at 1000 ms and repeated at 1001 ms. OnIPAddressChanged
    // resets the time, which forces a new probe whatever the age.
    const bool is_cached = last_ipv6_probe_time_ && (now - *last_ipv6_probe_time_).InMilliseconds() <= kIPv6ProbeHoldsMilliseconds;
    if (!is_cached) {
        last_ipv6_probe_result_ = IsGloballyReachable(kIPv6ProbeAddress);
        last_ipv6_probe_time_ = now;
    }
    net_log.LogEventWithParameters(NetLogEventType::HOST_RESOLVER_IMPL_IPV6_REACHABILITY_CHECK, [&](NetLogDetailLevel) {
        DictValue parameters;
        parameters.Set("ipv6_available", last_ipv6_probe_result_);
        parameters.Set("cached", is_cached);
        return parameters;
    });
    return last_ipv6_probe_result_;
}

int HostResolverImpl::ResolveHelper(const HostResolverKey& key, const HostResolverRequestInfo& info, AddressList& addresses,
                                    const BoundNetLog& net_log) {
    if (key.hostname.empty() || key.hostname.size() > kLongestHostBytes) return ERR_NAME_NOT_RESOLVED;
    // Only ERR_DNS_CACHE_MISS leads on to the next source; an error from one of them is as final
    // as an address.
    int result = ResolveAsIP(key, info.host_port_pair.port, addresses);
    if (result == ERR_DNS_CACHE_MISS) result = ServeFromSettings(key, info.host_port_pair.port, addresses);
    if (result == ERR_DNS_CACHE_MISS) result = ServeFromCache(key, info, addresses, net_log);
    if (result == ERR_DNS_CACHE_MISS) result = ServeLocalhost(key, info.host_port_pair.port, addresses);
    return result;
}

int HostResolverImpl::ServeFromCache(const HostResolverKey& key, const HostResolverRequestInfo& info, AddressList& addresses,
                                     const BoundNetLog& net_log) {
    const HostCacheEntry* entry = cache_ && info.allow_cached_response ? cache_->Lookup(key, TimeTicks::Now()) : nullptr;
    if (!entry) return ERR_DNS_CACHE_MISS;
    net_log.LogEvent(NetLogEventType::HOST_RESOLVER_IMPL_CACHE_HIT);
    // The key has no port, so the stored list may carry another request's: stored with 80 and
    // asked for with 443, it is copied with 443. A stored failure is returned as the answer and
    // leaves the list untouched.
    if (entry->error == OK) addresses = AddressList::CopyWithPort(entry->addresses, info.host_port_pair.port);
    return entry->error;
}

// ---- Jobs ----

int HostResolverImpl::FindOrMakeJob(const HostResolverKey& key, PriorityLevel priority, const BoundNetLog& net_log,
                                    HostResolverJob*& found) {
    const WeakPtr<HostResolverImpl> alive = weak_.GetWeakPtr();
    // Again, if the callback of an evicted request has joined the new job and cancelled, which ends it.
    while (!jobs_.contains(key)) {
        const auto job = std::make_shared<HostResolverJob>(alive, key, priority, net_log);
        // In the map before anything calls out, so that a callback asking for the same key joins
        // this job instead of making a second one.
        jobs_[key] = job;
        job->Schedule();
        // Each round adds one job and evicts at most one, which holds the queue at its limit.
        // OnEvicted runs callbacks, hence the two checks that follow, with `alive` first because
        // the loop condition reads a member.
        if (dispatcher_.num_queued_jobs() > max_queued_jobs_) static_cast<HostResolverJob*>(dispatcher_.EvictOldestLowest())->OnEvicted();
        if (!alive) return ERR_ABORTED;
        // The new job is itself the victim when all others in the queue have a higher priority. It
        // has no request yet, so the caller gets the error as a return value.
        if (job->was_evicted()) return ERR_HOST_RESOLVER_QUEUE_TOO_LARGE;
    }
    found = jobs_[key].get();
    return OK;
}

void HostResolverImpl::RemoveJob(const HostResolverJob& job) {
    const auto found = jobs_.find(job.key());
    if (found != jobs_.end() && found->second.get() == &job) jobs_.erase(found);  // an aborted job may have a successor already
}

void HostResolverImpl::RecordLookupSuccess(const HostResolverKey& key, const AddressList& addresses) {
    kHaveDnsConfig.Add(received_dns_config_);
    // A key narrowed to IPv4 doesn't count here, as its family is no longer unspecified.
    if (key.address_family != FAMILY_UNSPECIFIED || key.hostname != options_.well_known_host) return;
    if (std::exchange(resolved_well_known_host_, true)) return;
    const auto is_ipv6 = [](const IPAndPort& endpoint) { return endpoint.Family() == FAMILY_IPV6; };
    kUnspecResolvedIPv6.Add(std::any_of(addresses.begin(), addresses.end(), is_ipv6));
}

void HostResolverImpl::CacheResult(const HostResolverKey& key, const HostCacheEntry& entry) {
    if (cache_) cache_->Set(key, entry, TimeTicks::Now(), entry.error == OK ? kAnswerLifetime : kFailureLifetime);
}

// ---- Changes of the network ----

void HostResolverImpl::OnIPAddressChanged() {
    // All that was learned on the old network goes before the jobs are aborted, since their
    // callbacks may ask again at once. The abort stays last because it may destroy the resolver.
    resolved_well_known_host_ = false;
    last_ipv6_probe_time_.reset();
    if (cache_) cache_->Clear();
    AbortAllInProgressJobs();
}

void HostResolverImpl::OnDNSChanged() {
    UpdateDNSConfig();
    if (cache_) cache_->Clear();
    AbortAllInProgressJobs();
}

void HostResolverImpl::UpdateDNSConfig() {
    const DnsConfig config = NetworkChangeNotifier::GetDnsConfig();
    if (net_log_) net_log_->AddGlobalEvent(NetLogEventType::DNS_CONFIG_CHANGED, [&](NetLogDetailLevel) { return config.ToLogValue(); });
    TakeDnsConfig(config);
}

void HostResolverImpl::TakeDnsConfig(const DnsConfig& config) {
    received_dns_config_ = config.IsValid();
    // Without a valid configuration IPv6 is taken as usable, so no probe is made and names are
    // asked for in both families.
    use_local_ipv6_ = !config.IsValid() || config.use_local_ipv6;
}

void HostResolverImpl::AbortAllInProgressJobs() {
    // All leave the map first, so that who asks again from a callback can't join a lookup on the old network.
    std::vector<std::shared_ptr<HostResolverJob>> running;
    // Callbacks can change `jobs_`, so the running jobs are gathered first, and the shared
    // pointers keep them alive. Queued jobs stay: their lookups haven't started.
    for (const auto& [key, job] : jobs_)
        if (job->is_running()) running.push_back(job);
    for (const auto& job : running) RemoveJob(*job);

    // The slots that come free are given out at the end, by priority.
    const DispatcherLimits limits = dispatcher_.GetLimits();
    dispatcher_.SetLimitsToZero();
    const WeakPtr<HostResolverImpl> alive = weak_.GetWeakPtr();
    for (const auto& job : running) {
        if (job->is_running()) job->CompleteRequests({ERR_NETWORK_CHANGED});  // unless a callback has cancelled it
        // The dispatcher went with the resolver, so there are no limits to restore.
        if (!alive) return;
    }
    dispatcher_.SetLimits(limits);
}

}  // namespace net
