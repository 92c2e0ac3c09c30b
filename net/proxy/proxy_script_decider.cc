/*
 * Walks an ordered list of script sources and, where the bytes are to be fetched, settles on the
 * first that yields a usable script, without blocking. Start builds the list. Each step either
 * finishes at once and calls the next, or returns ERR_IO_PENDING and is taken up again through a
 * closure from ResumeWith. Failures go to FallBack, which moves source_index_ on; success goes to
 * Decide, which fills decision_. The destructor reads state_ to learn whether there is something
 * to cancel.
 */
#include "net/proxy/proxy_script_decider.h"

#include "net/runtime/metrics/histogram_site.h"
#include "platform/proxy/proxy_auto_configuration.h"

namespace net {
namespace {

constexpr Duration kWpadQuickCheckTimeout = std::chrono::seconds(1);
const HistogramSite kWpadQuickCheckSuccess = HistogramSite::Times("Net.WpadQuickCheckSuccess");
const HistogramSite kWpadQuickCheckFailure = HistogramSite::Times("Net.WpadQuickCheckFailure");

}  // namespace

ProxyScriptDecider::ProxyScriptDecider(const PacSearch& search, NetLog* net_log)
    : search_(search),
      host_resolver_(search.fetcher ? search.fetcher->GetHostResolver() : nullptr),
      net_log_(BoundNetLog::Create(net_log, NetLogSourceType::PROXY_SCRIPT_DECIDER)) {}

ProxyScriptDecider::~ProxyScriptDecider() {
    if (state_ == State::NONE) return;
    net_log_.LogEvent(NetLogEventType::CANCELLED);
    if (lookup_) host_resolver_->CancelRequest(lookup_);
    if (state_ == State::FETCH_SCRIPT && source().type != PacSource::WPAD_DHCP) search_.fetcher->Cancel();
    if (search_.dhcp_fetcher) search_.dhcp_fetcher->Cancel();
    End();
}

int ProxyScriptDecider::Start(const ProxyConfig& config, Duration wait_delay, CompletionCallback callback) {
    Check(config.HasAutomaticSettings(), "config.HasAutomaticSettings()");
    net_log_.LogBegin(NetLogEventType::PROXY_SCRIPT_DECIDER);
    callback_ = std::move(callback);
    pac_mandatory_ = config.pac_mandatory;
    // The order of the list is the order of trial. With detection and a named URL it holds DHCP,
    // DNS and custom at indexes 0, 1 and 2.
    if (config.auto_detect) sources_ = {{PacSource::WPAD_DHCP, {}}, {PacSource::WPAD_DNS, QURL::FromText(dulm::discoveredProxyScriptURL)}};
    if (config.pac_url.IsValid()) sources_.push_back({PacSource::CUSTOM, config.pac_url});

    if (wait_delay > Duration()) {
        state_ = State::WAIT;
        timer_.Start(wait_delay, std::bind(ResumeWith(&ProxyScriptDecider::DoWaitComplete), OK));
        net_log_.LogBegin(NetLogEventType::PROXY_SCRIPT_DECIDER_WAIT);
        return ERR_IO_PENDING;
    }
    const int result = TrySource();
    if (result != ERR_IO_PENDING) End();
    return result;
}

CompletionCallback ProxyScriptDecider::ResumeWith(int (ProxyScriptDecider::*step)(int)) {
    return [this, step](int step_result) {
        ProxyScriptDecider& self = *this;  // the step may release this closure
        const int result = (self.*step)(step_result);
        if (result == ERR_IO_PENDING) return;
        // The object's own work must be over before the callback runs, as that may destroy it. The
        // callback is moved out of its member first, so it isn't destroyed while it runs.
        self.End();
        std::exchange(self.callback_, nullptr)(result);
    };
}

int ProxyScriptDecider::DoWaitComplete(int result) {
    net_log_.LogEndWithErrorParameter(NetLogEventType::PROXY_SCRIPT_DECIDER_WAIT, result);
    return TrySource();
}

int ProxyScriptDecider::TrySource() {
    if (!search_.fetch_bytes) return Decide();
    return search_.quick_check && host_resolver_ && source().type == PacSource::WPAD_DNS ? DoQuickCheck() : DoFetchScript();
}

int ProxyScriptDecider::DoQuickCheck() {
    state_ = State::QUICK_CHECK;
    quick_check_start_ = Time::Now();
    const CompletionCallback resume = ResumeWith(&ProxyScriptDecider::DoQuickCheckComplete);
    const auto answered = [this, resume](int result) {
        // The lookup is over, so its handle is cleared before DoQuickCheckComplete could cancel
        // it.
        lookup_ = nullptr;
        resume(result);
    };
    const HostResolverRequestInfo info{.host_port_pair = {source().url.HostWithoutBrackets(), 80}, .flags = RESOLVE_SYSTEM_ONLY};
    HostResolver::RequestHandle lookup = nullptr;
    const int result = host_resolver_->Resolve(info, HIGHEST, &wpad_addresses_, answered, &lookup, net_log_);
    if (result != ERR_IO_PENDING) return DoQuickCheckComplete(result);
    lookup_ = lookup;
    // If the second passes first, the same step runs with ERR_NAME_NOT_RESOLVED while lookup_ is
    // still set, and so cancels the lookup.
    timer_.Start(kWpadQuickCheckTimeout, std::bind(resume, ERR_NAME_NOT_RESOLVED));
    return ERR_IO_PENDING;
}

int ProxyScriptDecider::DoQuickCheckComplete(int result) {
    (result == OK ? kWpadQuickCheckSuccess : kWpadQuickCheckFailure).AddTime(Time::Now() - quick_check_start_);
    if (lookup_) host_resolver_->CancelRequest(std::exchange(lookup_, nullptr));
    // Without this, a name found after 0.2 s would leave the timer to fire at 1 s and run this
    // step again during the fetch.
    timer_.Stop();
    return result == OK ? DoFetchScript() : FallBack(result);
}

int ProxyScriptDecider::DoFetchScript() {
    state_ = State::FETCH_SCRIPT;
    // Indexed by PacSource::Type, so the order must match that enum.
    constexpr const char* kNames[] = {"WPAD DHCP", "WPAD DNS: ", "Custom PAC URL: "};
    const std::string name = kNames[source().type] + source().url.SpecWithoutCredentialsAndRef();
    net_log_.LogBeginWithParameters(NetLogEventType::PROXY_SCRIPT_DECIDER_FETCH_PAC_SCRIPT,
                                    NetLog::MakeStringParameterCallback("source", &name));
    script_text_.clear();
    const CompletionCallback resume = ResumeWith(&ProxyScriptDecider::DoFetchScriptComplete);
    const bool is_dhcp = source().type == PacSource::WPAD_DHCP;
    // Stays so where the fetcher for this source is null; DoFetchScriptComplete then falls back as
    // after a failed download.
    int result = ERR_UNEXPECTED;
    if (is_dhcp && search_.dhcp_fetcher)
        result = search_.dhcp_fetcher->Fetch(&script_text_, resume);
    else if (!is_dhcp && search_.fetcher)
        result = search_.fetcher->Fetch(source().url, &script_text_, resume);
    else
        net_log_.LogEvent(NetLogEventType::PROXY_SCRIPT_DECIDER_HAS_NO_FETCHER);
    return result == ERR_IO_PENDING ? result : DoFetchScriptComplete(result);
}

int ProxyScriptDecider::DoFetchScriptComplete(int result) {
    net_log_.LogEndWithErrorParameter(NetLogEventType::PROXY_SCRIPT_DECIDER_FETCH_PAC_SCRIPT, result);
    if (result != OK) return FallBack(result);
    // A download can succeed and still bring something else, such as an HTML page. Text without
    // the entry point's name counts as a failure.
    return script_text_.find(u"FindProxyForURL") == std::u16string::npos ? FallBack(ERR_PAC_SCRIPT_FAILED) : Decide();
}

int ProxyScriptDecider::FallBack(int error) {
    // The last source's error ends the search. With three sources, index 1 gives 2, not 3, and
    // moves on; index 2 gives 3 and returns.
    if (source_index_ + 1 == sources_.size()) return error;
    ++source_index_;
    net_log_.LogEvent(NetLogEventType::PROXY_SCRIPT_DECIDER_FALLING_BACK_TO_NEXT_PAC_SOURCE);
    return TrySource();
}

int ProxyScriptDecider::Decide() {
    const bool is_custom = source().type == PacSource::CUSTOM;
    if (search_.fetch_bytes) {
        // With fetch_bytes this is reached only after a successful fetch, so for DHCP the fetcher
        // exists and can tell the URL.
        const QURL url = source().type == PacSource::WPAD_DHCP ? search_.dhcp_fetcher->GetPacURL() : source().url;
        decision_ = {{.pac_url = url}, PacScriptData::FromUTF16(script_text_)};
    } else if (is_custom) {
        decision_ = {{.pac_url = source().url}, PacScriptData::FromURL(source().url)};
    } else {
        decision_ = {{.auto_detect = true}, PacScriptData::ForAutoDetect()};
    }
    // The mandatory mark holds for the named URL alone; a script found by detection drops it.
    decision_.effective_config.pac_mandatory = is_custom && pac_mandatory_;
    return OK;
}

void ProxyScriptDecider::End() {
    // NONE keeps the destructor from logging a cancellation and closing the log entry a second
    // time.
    state_ = State::NONE;
    net_log_.LogEnd(NetLogEventType::PROXY_SCRIPT_DECIDER);
}

}  // namespace net
