#pragma once
#include "net/proxy/proxy_config.h"
#include "net/runtime/weak_ptr.h"

namespace net {

/// Reads the configuration on a worker, only when it is asked and the interval has passed, and tells of changes. Lives on the network
/// thread.
class ProxyConfigPoller : public ProxyConfigService {
public:
    ProxyConfigPoller(Duration poll_interval, std::function<ProxyConfig()> read) : poll_interval_(poll_interval), read_(std::move(read)) {}

    void AddObserver(ProxyConfigObserver* observer) override { observers_.AddObserver(observer); }
    void RemoveObserver(ProxyConfigObserver* observer) override { observers_.RemoveObserver(observer); }
    ConfigAvailability LatestConfig(ProxyConfig* config) override;
    void PollIfDue() override;
    void CheckForChangesNow();

private:
    void ConfigPolled(const ProxyConfig& config);

    const Duration poll_interval_;
    const std::function<ProxyConfig()> read_;
    ObserverList<ProxyConfigObserver> observers_;
    std::optional<ProxyConfig> last_config_;
    std::optional<TimeTicks> last_poll_time_;
    bool poll_outstanding_ = false, poll_queued_ = false;
    WeakPtrMaker<ProxyConfigPoller> weak_{this};
};

}  // namespace net
