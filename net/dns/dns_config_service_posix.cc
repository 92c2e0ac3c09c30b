/*
 * Supplies the two halves from the system: one worker reads the resolver's settings, another the
 * hosts file. Each does its blocking part in `DoWork`, keeps the result in its own fields, and
 * hands it to the service in `OnWorkFinished`. Only the hosts file is watched; a change marks that
 * half stale and starts its reader again. `StartWatch` says false in any case, which makes the
 * base class report empty configurations.
 */
#include "net/dns/dns_config_service_posix.h"

#include "net/dns/serial_worker.h"
#include "net/runtime/metrics/histogram_site.h"

namespace net {
namespace {

/// Whatever the system's own resolver waits.
constexpr Duration kNameServerTimeout = std::chrono::seconds(1);

enum DnsWatchStatus { kWatchStarted, kConfigWatchNotStarted, kHostsWatchNotStarted, kConfigWatchFailed, kHostsWatchFailed };

const HistogramSite kWatchStatus = HistogramSite::Enumeration("AsyncDNS.WatchStatus", kHostsWatchFailed + 1);
const HistogramSite kConfigParsePosix = HistogramSite::Enumeration("AsyncDNS.ConfigParsePosix", 10);
const HistogramSite kConfigParseResult = HistogramSite::Boolean("AsyncDNS.ConfigParseResult");
const HistogramSite kConfigParseDuration = HistogramSite::Times("AsyncDNS.ConfigParseDuration");
const HistogramSite kHostParseResult = HistogramSite::Boolean("AsyncDNS.HostParseResult");
const HistogramSite kHostsParseDuration = HistogramSite::Times("AsyncDNS.HostsParseDuration");

void ReportWatchFailure(DnsWatchStatus status, const char* text) {
    LogError(text);
    kWatchStatus.Add(status);
}

}  // namespace

// `DoWork` may still be running when the service is gone, so it keeps to the reader's own fields;
// `service_` is touched only in `OnWorkFinished`, which `Cancel` holds back.
class DnsConfigServicePosix::ResolverStateReader : public SerialWorker {
public:
    ResolverStateReader(DnsConfigServicePosix& service, ReadSettings read) : service_(service), read_(std::move(read)) {}

private:
    void DoWork() override {
        const TimeTicks began = TimeTicks::Now();
        // Each run starts from the defaults, so nothing from an earlier read is left in a field
        // that this one doesn't set.
        settings_ = {};
        const ResolverStateResult result = read_(settings_);
        settings_.timeout = kNameServerTimeout;
        // Missing or unhandled options still leave usable settings, so they count as success;
        // other results are dropped in `OnWorkFinished`.
        succeeded_ = result == kResolverStateOk || result == kMissingResolverOptions || result == kUnhandledResolverOptions;
        kConfigParsePosix.Add(result);
        kConfigParseResult.Add(succeeded_);
        kConfigParseDuration.AddTime(TimeTicks::Now() - began);
    }

    void OnWorkFinished() override {
        if (!succeeded_) return LogWarning("Failed to read DnsConfig.");
        service_.TakeConfig(settings_);
    }

    DnsConfigServicePosix& service_;
    const ReadSettings read_;
    DnsSettings settings_;
    bool succeeded_ = false;
};

class DnsConfigServicePosix::HostsFileReader : public SerialWorker {
public:
    HostsFileReader(DnsConfigServicePosix& service, FilePath path) : service_(service), path_(std::move(path)) {}

private:
    void DoWork() override {
        const TimeTicks began = TimeTicks::Now();
        succeeded_ = ParseHostsFile(path_, hosts_);
        kHostParseResult.Add(succeeded_);
        kHostsParseDuration.AddTime(TimeTicks::Now() - began);
    }

    void OnWorkFinished() override {
        // The hosts then stay stale, so a stale timer that is already running isn't stopped by
        // this read.
        if (!succeeded_) return LogWarning("Failed to read DnsHosts.");
        service_.TakeHosts(hosts_);
    }

    DnsConfigServicePosix& service_;
    const FilePath path_;
    DnsHosts hosts_;
    bool succeeded_ = false;
};

// The readers get `*this` before the service is fully built, which works because they just keep
// the reference until a run has finished.
DnsConfigServicePosix::DnsConfigServicePosix(FilePath hosts_path, ReadSettings read_settings)
    : hosts_path_(std::move(hosts_path)),
      settings_reader_(std::make_shared<ResolverStateReader>(*this, std::move(read_settings))),
      hosts_reader_(std::make_shared<HostsFileReader>(*this, hosts_path_)) {}

DnsConfigServicePosix::~DnsConfigServicePosix() {
    settings_reader_->Cancel();
    hosts_reader_->Cancel();
}

bool DnsConfigServicePosix::StartWatch() {
    kWatchStatus.Add(kWatchStarted);
    // Recorded on every start, as there is no watch for the settings to begin with. The hosts
    // watch is still tried, since its changes are worth a report.
    ReportWatchFailure(kConfigWatchNotStarted, "DNS config watch failed to start.");
    if (!hosts_watcher_.Watch(hosts_path_, false, [this](const FilePath&, bool error) { HostsFileChanged(error); }))
        ReportWatchFailure(kHostsWatchNotStarted, "DNS hosts watch failed to start.");
    // Must stay false even when the hosts watch works, or settings that may be out of date would
    // be reported as current.
    return false;
}

void DnsConfigServicePosix::ReadAll() {
    settings_reader_->WorkNow();
    hosts_reader_->WorkNow();
}

void DnsConfigServicePosix::HostsFileChanged(bool watch_has_failed) {
    // Marked before the read is requested, so that the answer finds the half stale and stops the
    // timer. If the watch has failed no read follows, and the timer can run out and report an
    // empty configuration.
    MarkHostsStale();
    if (!watch_has_failed) return hosts_reader_->WorkNow();
    ReportWatchFailure(kHostsWatchFailed, "DNS hosts watch failed.");
    set_watch_failed();
}

}  // namespace net
