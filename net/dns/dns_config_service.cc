/*
 * Merges two halves, the settings and the hosts, into `dns_config_` and decides when the callback
 * hears of it. A result comes in through `TakeConfig` or `TakeHosts`, which note whether it
 * differs and go on through `MarkFresh` to `ReportIfComplete`. A change that was noticed goes
 * through `MarkStale`, which may start a timer that withdraws the last report. Both halves share
 * `need_update_`, `last_sent_empty_` and the one timer without a lock, so all these calls belong
 * on one thread.
 */
#include "net/dns/dns_config_service.h"

#include "net/base/ip_pattern.h"
#include "net/runtime/metrics/histogram_site.h"

namespace net {
namespace {

/// Most changes are read sooner, and nobody has to do without a configuration meanwhile.
constexpr Duration kStaleConfigTimeout = std::chrono::milliseconds(150);

/// The first that matches holds. Like its host names, the addresses of the maker's service are reserved ones as shipped.
constexpr std::pair<const char*, NameServerType> kNameServerTypeTable[] = {
    {"192.0.2.53", kNameServersOfMaker},
    {"198.51.100.53", kNameServersOfMaker},
    {"2001:db8:0:0:0:0:0:53", kNameServersOfMaker},
    {"2001:db8:0:0:0:0:1:53", kNameServersOfMaker},
    {"127.*.*.*", kNameServersPrivate},
    {"0:0:0:0:0:0:0:1", kNameServersPrivate},
    {"10.*.*.*", kNameServersPrivate},
    {"172.[16-31].*.*", kNameServersPrivate},
    {"192.168.*.*", kNameServersPrivate},
    {"169.254.*.*", kNameServersPrivate},
    {"fe80:*:*:*:*:*:*:*", kNameServersPrivate},
    {"*.*.*.*", kNameServersPublic},
    {"*:*:*:*:*:*:*:*", kNameServersPublic},
};

// The bound is one past the largest value: the enumerators run from 0 to 4, so it is 5.
const HistogramSite kNameServersType = HistogramSite::Enumeration("AsyncDNS.NameServersType", kNameServersMixed + 1);

HistogramSite ConfigIntervals(const char* name) { return HistogramSite::Times(name, std::chrono::milliseconds(1), std::chrono::hours(1)); }

NameServerType ClassifyServer(const IPAddressNumber& address) {
    for (const auto& [text, type] : kNameServerTypeTable)
        if (IPPattern pattern; pattern.ParsePattern(text) && pattern.Match(address)) return type;
    return kNameServersNone;
}

}  // namespace

struct DnsConfigService::Histograms {
    HistogramSite notify_interval, unchanged_interval, change;
};
const DnsConfigService::Histograms DnsConfigService::kSettingsHistograms{ConfigIntervals("AsyncDNS.ConfigNotifyInterval"),
                                                                         ConfigIntervals("AsyncDNS.UnchangedConfigInterval"),
                                                                         HistogramSite::Boolean("AsyncDNS.ConfigChange")};
const DnsConfigService::Histograms DnsConfigService::kHostsHistograms{ConfigIntervals("AsyncDNS.HostsNotifyInterval"),
                                                                      ConfigIntervals("AsyncDNS.UnchangedHostsInterval"),
                                                                      HistogramSite::Boolean("AsyncDNS.HostsChange")};

NameServerType ClassifyServers(const std::vector<IPAndPort>& nameservers) {
    NameServerType common = kNameServersNone;
    for (const IPAndPort& server : nameservers) {
        const NameServerType type = ClassifyServer(server.address);
        if (type == kNameServersNone) continue;
        if (common != kNameServersNone && common != type) return kNameServersMixed;
        common = type;
    }
    return common;
}

void DnsConfigService::Start(Callback callback) {
    callback_ = std::move(callback);
    // Watching begins before the first read, so that a change during the read is noticed.
    // `ReportIfComplete` goes by this flag, so it is set before any answer is taken.
    watch_failed_ = !StartWatch();
    ReadAll();
}

void DnsConfigService::MarkConfigStale() { MarkStale(settings_, kSettingsHistograms); }
void DnsConfigService::MarkHostsStale() { MarkStale(hosts_, kHostsHistograms); }

void DnsConfigService::MarkStale(Half& half, const Histograms& histograms) {
    const TimeTicks now = TimeTicks::Now();
    if (half.last_invalidate_time) histograms.notify_interval.AddTime(now - *half.last_invalidate_time);
    half.last_invalidate_time = now;
    // Only the step from fresh to stale starts the timer, so more changes to the same half don't
    // put off the deadline. While `last_sent_empty_` holds, as it does before the first report,
    // there is nothing to withdraw.
    if (std::exchange(half.is_fresh, false) && !last_sent_empty_) stale_timer_.Start(kStaleConfigTimeout, [this] { OnStaleTimeout(); });
}

void DnsConfigService::OnStaleTimeout() {
    need_update_ = true;  // even if nothing turns out to have changed
    last_sent_empty_ = true;
    last_sent_empty_time_ = TimeTicks::Now();
    callback_({});
}

void DnsConfigService::TakeConfig(const DnsSettings& settings) {
    // Has to be compared before the copy overwrites the old settings.
    const bool has_changed = !dns_config_.SameExceptHosts(settings);
    dns_config_.CopyExceptHosts(settings);
    kNameServersType.Add(ClassifyServers(dns_config_.nameservers));
    MarkFresh(settings_, has_changed, kSettingsHistograms);
}

void DnsConfigService::TakeHosts(const DnsHosts& hosts) {
    const bool has_changed = hosts != dns_config_.hosts;
    if (has_changed) dns_config_.hosts = hosts;
    MarkFresh(hosts_, has_changed, kHostsHistograms);
}

void DnsConfigService::MarkFresh(Half& half, bool has_changed, const Histograms& histograms) {
    if (!has_changed && last_sent_empty_time_) histograms.unchanged_interval.AddTime(TimeTicks::Now() - *last_sent_empty_time_);
    histograms.change.Add(has_changed);
    // Added to the flag rather than assigned: a change in one half must last until the other half
    // is fresh too.
    need_update_ |= has_changed;
    half.is_fresh = true;
    ReportIfComplete();
}

void DnsConfigService::ReportIfComplete() {
    // Without a working watch neither half is waited for, since the report is empty in any case.
    if (!watch_failed_ && !(settings_.is_fresh && hosts_.is_fresh)) return;
    stale_timer_.Stop();
    // A half that went stale and came back the same before the timer ran out ends here, and the
    // receiver hears nothing.
    if (!std::exchange(need_update_, false)) return;
    last_sent_empty_ = false;
    callback_(watch_failed_ ? DnsConfig() : dns_config_);
}

}  // namespace net
