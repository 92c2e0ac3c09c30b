/*
 * Answers which proxies to use for a URL, from settings that may first need a script to be found
 * and loaded. ResolveProxy replies at once where manual rules in effect suffice; otherwise the
 * request waits in pending_ for a configuration or for the resolver. Settings arrive through
 * OnProxyConfigChanged, pass the decider and the resolver factory if they name a script, and end
 * in config_, after which SetReady serves those who waited. ResetProxyConfig undoes this and sends
 * running requests back to waiting. Callbacks may cancel requests or destroy the service, so a
 * request leaves pending_ before its callback runs.
 */
#include "net/proxy/proxy_service.h"

#include "net/proxy/system_proxy.h"
#include "net/runtime/metrics/histogram_site.h"

namespace net {

// ResolveProxy fills the first six members by position, so their order matters. `result` belongs
// to the caller and is written when the answer comes, so it must live until then or until the
// request is cancelled.
struct ProxyResolveRequest {
    QURL url;
    int load_flags;
    ProxyResolution* result;
    CompletionCallback callback;  // none once it is answered or cancelled
    NetworkDelegate* delegate;
    BoundNetLog net_log;
    TimeTicks creation_time = TimeTicks::Now();
    ProxyResolver::Request* job = nullptr;
    // Of the configuration under which the job began.
    int32_t config_id = 0;
    ProxyConfigSource config_source = ProxyConfigSource::UNKNOWN;
};

namespace {

constexpr size_t kDefaultPacThreads = 4;
// Right after a change the network is often not of use yet, and a script that can't be fetched counts as failed.
constexpr Duration kStallAfterNetworkChange = std::chrono::seconds(2);
constexpr auto kProxyLogVerbose = LogSeverity(-1);

HistogramSite ProxyTimes(const char* name) { return HistogramSite::Times(name, std::chrono::microseconds(100), std::chrono::seconds(20)); }
const HistogramSite kResolveProxyTime = ProxyTimes("Net.ProxyService.ResolveProxyTime");
const HistogramSite kGetProxyUsingScriptTime = ProxyTimes("Net.ProxyService.GetProxyUsingScriptTime");
const HistogramSite kResolvedUsingScript = HistogramSite::Boolean("Net.ProxyService.ResolvedUsingScript");
const HistogramSite kScriptTerminated = HistogramSite::Boolean("Net.ProxyService.ScriptTerminated");
const HistogramSite kScriptTerminatedOnInit = HistogramSite::Boolean("Net.ProxyService.ScriptTerminatedOnInit");

void RecordProxyResolution(const ProxyResolveRequest& request, int result) {
    const Duration time = TimeTicks::Now() - request.creation_time;
    if (request.job) {
        kScriptTerminated.Add(result == ERR_PAC_SCRIPT_TERMINATED);
        kGetProxyUsingScriptTime.AddTime(time);
    }
    kResolvedUsingScript.Add(request.job != nullptr);
    kResolveProxyTime.AddTime(time);
}

/// Anybody on the network may have sent the script, so it doesn't see what TLS hides.
QURL URLForProxyScript(const QURL& url) { return url.IsSecureScheme() ? url.OriginOnly() : url; }

}  // namespace

ProxyService::ProxyService(std::unique_ptr<ProxyConfigService> config_service, std::unique_ptr<ProxyResolverFactory> resolver_factory,
                           NetLog* net_log)
    : resolver_factory_(std::move(resolver_factory)), net_log_(net_log) {
    NetworkChangeNotifier::WatchIPAddressChanges(this);
    NetworkChangeNotifier::WatchDNSChanges(this);
    // state_ is still NONE, so this subscribes without loading; the first request asks for the
    // settings, unless the service reports them earlier.
    ResetConfigService(std::move(config_service));
}

ProxyService::~ProxyService() {
    // Unsubscribing comes first, so that no notice starts a new round while requests are dropped.
    // Each cancellation shortens pending_, which ends the loop below.
    NetworkChangeNotifier::UnwatchIPAddressChanges(this);
    NetworkChangeNotifier::UnwatchDNSChanges(this);
    config_service_->RemoveObserver(this);
    while (!pending_.empty()) CancelResolveRequest(pending_.front().get());
}

std::unique_ptr<ProxyService> ProxyService::CreateWithSystemResolver(std::unique_ptr<ProxyConfigService> config_service, size_t pac_threads,
                                                                     NetLog* net_log) {
    auto factory = std::make_unique<SystemResolverFactory>(pac_threads == 0 ? kDefaultPacThreads : pac_threads);
    return std::make_unique<ProxyService>(std::move(config_service), std::move(factory), net_log);
}

std::unique_ptr<ProxyConfigService> ProxyService::CreateSystemConfigService() { return std::make_unique<SystemProxyConfigService>(); }

void ProxyService::ResetConfigService(std::unique_ptr<ProxyConfigService> config_service) {
    const State previous = ResetProxyConfig();
    // An id of 0 makes ApplyConfigIfAvailable ask the new service instead of using the old
    // settings again.
    fetched_config_ = {};
    if (config_service_) config_service_->RemoveObserver(this);
    config_service_ = std::move(config_service);
    config_service_->AddObserver(this);
    if (previous != State::NONE) ApplyConfigIfAvailable();
}

void ProxyService::SetPacFileFetchers(std::unique_ptr<PacFileFetcher> fetcher, std::unique_ptr<DhcpPacFileFetcher> dhcp_fetcher) {
    // In NONE there is neither a decider nor a poller, both of which are given plain pointers to
    // the fetchers.
    Check(state_ == State::NONE, "state_ == State::NONE");
    fetcher_ = std::move(fetcher);
    dhcp_fetcher_ = std::move(dhcp_fetcher);
}

// Requests.

int ProxyService::ResolveProxy(const QURL& url, int load_flags, ProxyResolution* result, CompletionCallback callback,
                               ProxyResolveRequest** handle, NetworkDelegate* delegate, const BoundNetLog& net_log) {
    net_log.LogBegin(NetLogEventType::PROXY_SERVICE);
    config_service_->PollIfDue();
    if (poller_) poller_->OnLazyPoll();
    // Where others wait, a task is under way for them: their callbacks must not run in here.
    if (state_ == State::NONE && pending_.empty()) ApplyConfigIfAvailable();

    // Credentials and fragment are cut off here once, so neither the script nor the delegate gets
    // them.
    ProxyResolveRequest asked{url.StripCredentialsAndRef(), load_flags, result, std::move(callback), delegate, net_log};
    if (const int code = TryToCompleteSynchronously(asked.url, result); code != ERR_IO_PENDING) {
        if (asked.callback) RecordProxyResolution(asked, code);
        return FinishResolution(asked, code);
    }
    // Without a callback the caller wants an answer now or none, so ERR_IO_PENDING promises
    // nothing here.
    if (!asked.callback) {
        net_log.LogEnd(NetLogEventType::PROXY_SERVICE);
        return ERR_IO_PENDING;
    }

    // From here on the address must not change: the resolver gets a pointer to `job`, and the
    // caller gets the request itself as its handle. Shared ownership keeps it alive while a
    // callback cancels it.
    const auto request = std::make_shared<ProxyResolveRequest>(std::move(asked));
    if (state_ != State::READY)
        net_log.LogBegin(NetLogEventType::PROXY_SERVICE_WAITING_FOR_INIT_PAC);
    else if (const int code = StartRequest(*request); code != ERR_IO_PENDING)
        return QueryDidComplete(*request, code);
    pending_.push_back(request);
    if (handle) *handle = request.get();
    return ERR_IO_PENDING;
}

int ProxyService::TryToCompleteSynchronously(const QURL& url, ProxyResolution* result) const {
    if (state_ != State::READY) return ERR_IO_PENDING;
    // Set when a mandatory script couldn't be put to use; it blocks every URL until the next
    // reset.
    if (permanent_error_ != OK) return permanent_error_;
    if (config_.HasAutomaticSettings()) return ERR_IO_PENDING;
    config_.rules.Apply(url, result);
    result->config_source = config_.source;
    result->config_id = config_.id;
    return OK;
}

int ProxyService::StartRequest(ProxyResolveRequest& request) {
    // Copied now, because FinishResolution clears config_ after a terminated script, before
    // QueryDidComplete stamps the result.
    request.config_id = config_.id;
    request.config_source = config_.source;
    const auto answered = [this, &request](int result) { QueryComplete(request, result); };
    return resolver_->ResolveUrl(URLForProxyScript(request.url), request.result, answered, &request.job, request.net_log);
}

void ProxyService::QueryComplete(ProxyResolveRequest& request, int result) {
    // First, or a reset in finishing it would begin it again.
    const auto kept = TakePending(&request);
    // An empty callback tells SetReady, which walks a copy of pending_, that this request is done.
    const CompletionCallback callback = std::exchange(request.callback, nullptr);
    // Comes last, as the callback may destroy the service; `kept` still holds the request.
    callback(QueryDidComplete(request, result));
}

int ProxyService::QueryDidComplete(ProxyResolveRequest& request, int result) {
    RecordProxyResolution(request, result);
    request.job = nullptr;
    result = FinishResolution(request, result);
    request.result->config_id = request.config_id;
    request.result->config_source = request.config_source;
    request.result->did_use_pac_script = true;
    request.result->resolve_start = request.creation_time;
    request.result->resolve_end = TimeTicks::Now();
    return result;
}

int ProxyService::FinishResolution(const ProxyResolveRequest& request, int result) {
    // Worked out first, since the reset further down clears config_ and pac_mandatory with it.
    const bool is_refused = result != OK && config_.pac_mandatory;
    if (result != OK) {
        request.net_log.LogEventWithErrorParameter(NetLogEventType::PROXY_SERVICE_RESOLVED_PROXY_LIST, result);
        if (!is_refused) request.result->SetDirect();
    }
    if (!is_refused && request.delegate) request.delegate->RunResolveProxyHook(request.url, request.load_flags, *this, request.result);
    if (result == OK) {
        request.net_log.LogEventWithParameters(NetLogEventType::PROXY_SERVICE_RESOLVED_PROXY_LIST, [&](NetLogDetailLevel) {
            DictValue parameters;
            parameters.Set("pac_string", request.result->PacText());
            return parameters;
        });
        // Done after the delegate's turn, so that proxies it put in are demoted too if they failed
        // lately.
        request.result->DemoteBadProxies(bad_proxies_);
    }
    if (result == ERR_PAC_SCRIPT_TERMINATED) {
        // The resolver whose script was terminated is given up. Other requests go back to waiting,
        // and the task below begins anew for them.
        ResetProxyConfig();
        // Not at once: the callbacks of the others could then run before this one's, and cancel it.
        GetCurrentThreadTaskRunner()->PostTask(weak_.GetWeakPtr().Bind([this] {
            if (state_ == State::NONE && !pending_.empty()) ApplyConfigIfAvailable();
        }));
    }
    request.net_log.LogEnd(NetLogEventType::PROXY_SERVICE);
    // Without the mandatory mark a failed script still ends in OK, because the result then holds
    // the direct route set above.
    return is_refused ? ERR_MANDATORY_PROXY_CONFIGURATION_FAILED : OK;
}

int ProxyService::FallBackAfterError(const QURL& url, int load_flags, int error, ProxyResolution* result, CompletionCallback callback,
                                     ProxyResolveRequest** request, NetworkDelegate* delegate, const BoundNetLog& net_log) {
    // With equal ids the result just moves down its own list. A result stamped 3 while config_ has
    // id 4 comes from an earlier start, so the URL is resolved anew.
    if (result->config_id == config_.id) return result->FallBack(error, net_log) ? OK : ERR_FAILED;
    bad_proxies_.clear();
    return ResolveProxy(url, load_flags, result, std::move(callback), request, delegate, net_log);
}

void ProxyService::CommitBadProxies(const ProxyResolution& result, NetworkDelegate* delegate) {
    if (result.bad_proxies.empty()) return;
    ArrayValue keys;
    for (const auto& [key, info] : result.bad_proxies) {
        keys.emplace_back(key);
        const auto [known, is_new] = bad_proxies_.try_emplace(key, info);
        // The later end wins: a proxy known as bad until minute 5 and now reported until minute 2
        // stays bad until 5. The delegate hears just of new entries.
        known->second.bad_until = std::max(known->second.bad_until, info.bad_until);
        if (is_new && delegate) delegate->RunProxyFallbackHook(ProxyServer::FromURI(key), info.net_error);
    }
    if (!net_log_) return;
    net_log_->AddGlobalEvent(NetLogEventType::BAD_PROXY_LIST_REPORTED, [&](NetLogDetailLevel) {
        DictValue parameters;
        parameters.Set("bad_proxy_list", keys);
        return parameters;
    });
}

void ProxyService::CancelResolveRequest(ProxyResolveRequest* request) {
    const auto kept = TakePending(request);
    request->net_log.LogEvent(NetLogEventType::CANCELLED);
    if (request->job) resolver_->CancelResolve(std::exchange(request->job, nullptr));
    request->callback = nullptr;
    request->net_log.LogEnd(NetLogEventType::PROXY_SERVICE);
}

std::shared_ptr<ProxyResolveRequest> ProxyService::TakePending(ProxyResolveRequest* request) {
    const auto found = std::find_if(pending_.begin(), pending_.end(), [&](const auto& one) { return one.get() == request; });
    // An answered or cancelled request has left the list, so its handle must not be used to cancel
    // it again.
    Check(found != pending_.end(), "the request still waits");
    auto taken = std::move(*found);
    pending_.erase(found);
    return taken;
}

LoadState ProxyService::GetLoadState(const ProxyResolveRequest* request) const {
    Check(request != nullptr, "req");
    if (decider_) return LoadState::DOWNLOADING_PROXY_SCRIPT;
    return request->job ? resolver_->GetLoadState(request->job) : LoadState::RESOLVING_PROXY_FOR_URL;
}

// The configuration.

void ProxyService::OnIPAddressChanged() {
    // Noted even in NONE, so that a later start waits for the rest. After a change at second 10, a
    // start at 11.5 is delayed by 0.5 s; one at 13 gets -1 s, which the decider takes as no delay.
    stall_until_ = TimeTicks::Now() + kStallAfterNetworkChange;
    if (ResetProxyConfig() != State::NONE) ApplyConfigIfAvailable();
}

void ProxyService::ApplyConfigIfAvailable() {
    config_service_->PollIfDue();
    // Settings that are already known are used again, as after a network change or a terminated
    // script.
    if (fetched_config_.id != 0) return InitializeFromFetchedConfig();
    state_ = State::WAITING_FOR_CONFIG;
    ProxyConfig config;
    const ConfigAvailability availability = config_service_->LatestConfig(&config);
    OnProxyConfigChanged(config, availability);
}

void ProxyService::OnProxyConfigChanged(const ProxyConfig& config, ConfigAvailability availability) {
    if (availability == ConfigAvailability::PENDING) return;
    // An answer other than VALID or PENDING counts as empty settings.
    const ProxyConfig taken = availability == ConfigAvailability::VALID ? config : ProxyConfig();
    if (net_log_) {
        net_log_->AddGlobalEvent(NetLogEventType::PROXY_CONFIG_CHANGED, [&](NetLogDetailLevel) {
            DictValue parameters;
            if (fetched_config_.id != 0) parameters.Set("old_config", fetched_config_.ToLogValue());
            parameters.Set("new_config", taken.ToLogValue());
            return parameters;
        });
    }
    fetched_config_ = taken;
    InitializeFromFetchedConfig();
}

void ProxyService::InitializeFromFetchedConfig() {
    ResetProxyConfig();
    // A new id for each start, even with the same settings, lets FallBackAfterError recognise
    // results from before it.
    fetched_config_.id = next_config_id_++;
    if (!fetched_config_.HasAutomaticSettings()) {
        config_ = fetched_config_;
        return SetReady();
    }
    state_ = State::WAITING_FOR_RESOLVER;
    decider_ = std::make_unique<ProxyScriptDecider>(Search(), net_log_);
    const auto decided = [this](int result) { CreateResolver(result, decider_->decision()); };
    const int result = decider_->Start(fetched_config_, stall_until_ - TimeTicks::Now(), decided);
    if (result != ERR_IO_PENDING) decided(result);
}

// The poller brings a finished decision, so the decider is skipped. fetched_config_ and its id
// stay as they are.
void ProxyService::InitializeFromDecidedConfig(int result, const PacDecision& decision) {
    ResetProxyConfig();
    state_ = State::WAITING_FOR_RESOLVER;
    CreateResolver(result, decision);
}

void ProxyService::CreateResolver(int decider_result, PacDecision decision) {
    // Destroys the decider that owns the decision, which is why the decision is taken by value.
    decider_.reset();
    const auto created = [this, decision](int result) { OnResolverInitialized(result, decision); };
    if (decider_result != OK) return created(decider_result);
    const int result = resolver_factory_->CreateResolver(decision.script_data, &resolver_, created, &creation_);
    if (result != ERR_IO_PENDING) created(result);
}

void ProxyService::OnResolverInitialized(int result, PacDecision decision) {
    creation_.reset();
    // The poller is set up after a failure too, with the result as its starting point.
    poller_ = std::make_unique<PacScriptPoller>(fetched_config_, Search(), result, decision.script_data,
                                                std::bind_front(&ProxyService::InitializeFromDecidedConfig, this));
    kScriptTerminatedOnInit.Add(result == ERR_PAC_SCRIPT_TERMINATED);
    config_ = result == OK ? decision.effective_config : fetched_config_;
    // The decider fills in just the script's part of effective_config, so id and source are
    // carried over from the fetched settings.
    config_.id = fetched_config_.id;
    config_.source = fetched_config_.source;
    if (result == OK) return SetReady();

    resolver_.reset();
    if (config_.pac_mandatory) {
        LogRecord(kProxyLogVerbose) << "Failed configuring with mandatory PAC script, blocking all traffic.";
        permanent_error_ = ERR_MANDATORY_PROXY_CONFIGURATION_FAILED;
    } else {
        LogRecord(kProxyLogVerbose) << "Failed configuring with PAC script, falling-back to manual proxy servers.";
        // What is left are the manual rules, which TryToCompleteSynchronously applies without a
        // resolver.
        config_.ClearAutomaticSettings();
    }
    SetReady();
}

void ProxyService::SetReady() {
    state_ = State::READY;
    // A callback may destroy the service, so the loop checks this pointer before it reads state_.
    const auto alive = weak_.GetWeakPtr();
    // The copy keeps the loop valid while callbacks change pending_, and keeps the requests alive.
    for (const auto& request : std::vector(pending_)) {
        if (!alive || state_ != State::READY) return;  // by a callback
        // Already begun by a nested SetReady, or answered or cancelled in the meantime.
        if (request->job || !request->callback) continue;
        request->net_log.LogEnd(NetLogEventType::PROXY_SERVICE_WAITING_FOR_INIT_PAC);
        int result = TryToCompleteSynchronously(request->url, request->result);
        if (result == ERR_IO_PENDING) result = StartRequest(*request);
        if (result != ERR_IO_PENDING) QueryComplete(*request, result);
    }
}

ProxyService::State ProxyService::ResetProxyConfig() {
    permanent_error_ = OK;
    bad_proxies_.clear();
    poller_.reset();
    decider_.reset();
    creation_.reset();
    for (const auto& request : pending_) {
        if (!request->job) continue;
        // Must come before resolver_ is destroyed, since the jobs are run by it. With `job` null
        // again, the next SetReady begins the request afresh.
        resolver_->CancelResolve(std::exchange(request->job, nullptr));
        request->net_log.LogBegin(NetLogEventType::PROXY_SERVICE_WAITING_FOR_INIT_PAC);
    }
    resolver_.reset();
    config_ = {};
    // Callers use the former state to tell whether there was anything to start again.
    return std::exchange(state_, State::NONE);
}

PacSearch ProxyService::Search() const { return {fetcher_.get(), dhcp_fetcher_.get(), resolver_factory_->expects_pac_bytes}; }

}  // namespace net
