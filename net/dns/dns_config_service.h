#pragma once
#include <functional>
#include <optional>

#include "net/dns/dns_config.h"
#include "net/runtime/timer.h"

namespace net {

enum NameServerType { kNameServersNone, kNameServersOfMaker, kNameServersPrivate, kNameServersPublic, kNameServersMixed };
NameServerType ClassifyServers(const std::vector<IPAndPort>& nameservers);

/// Puts the resolver's settings and the hosts file, which are read apart, together, and reports them whenever they have changed. What
/// can't be relied on is reported as an empty configuration: while reading again takes long, and always where changes can't be watched.
/// Lives on a thread with a message loop.
class DnsConfigService {
public:
    using Callback = std::function<void(const DnsConfig& config)>;
    virtual ~DnsConfigService() = default;

    void Start(Callback callback);
    /// Until it has, its reports only say how things stood at the start.
    bool has_noticed_change() const { return settings_.last_invalidate_time || hosts_.last_invalidate_time; }

protected:
    virtual bool StartWatch() = 0;
    virtual void ReadAll() = 0;  // answered, later, by the two that take

    void MarkConfigStale();
    void MarkHostsStale();
    void TakeConfig(const DnsSettings& settings);
    void TakeHosts(const DnsHosts& hosts);
    void set_watch_failed() { watch_failed_ = true; }

private:
    struct Histograms;
    /// The settings, or the hosts.
    struct Half {
        bool is_fresh = false;
        std::optional<TimeTicks> last_invalidate_time;
    };
    void MarkStale(Half& half, const Histograms& histograms);
    void OnStaleTimeout();
    void MarkFresh(Half& half, bool has_changed, const Histograms& histograms);
    void ReportIfComplete();

    Callback callback_;
    DnsConfig dns_config_;
    Half settings_, hosts_;
    bool watch_failed_ = false;
    bool need_update_ = false;
    bool last_sent_empty_ = true;
    std::optional<TimeTicks> last_sent_empty_time_;
    OneShotTimer stale_timer_;

    static const Histograms kSettingsHistograms, kHostsHistograms;
};

}  // namespace net
