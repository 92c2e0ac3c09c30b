#include "net/proxy/proxy_config_poller.h"

#include "net/runtime/threading/worker_pool.h"

namespace net {

ConfigAvailability ProxyConfigPoller::LatestConfig(ProxyConfig* config) {
    PollIfDue();
    if (!last_config_) return ConfigAvailability::PENDING;
    *config = *last_config_;
    return ConfigAvailability::VALID;
}

void ProxyConfigPoller::PollIfDue() {
    if (!last_poll_time_ || TimeTicks::Now() - *last_poll_time_ > poll_interval_) CheckForChangesNow();
}

void ProxyConfigPoller::CheckForChangesNow() {
    poll_queued_ = poll_outstanding_;
    if (poll_outstanding_) return;
    poll_outstanding_ = true;
    last_poll_time_ = TimeTicks::Now();
    const auto config = std::make_shared<ProxyConfig>();
    PostTaskToWorkerPoolAndReply([config, read = read_] { *config = read(); },
                                 weak_.GetWeakPtr().Bind([this, config] { ConfigPolled(*config); }), /*task_is_slow=*/true);
}

void ProxyConfigPoller::ConfigPolled(const ProxyConfig& config) {
    poll_outstanding_ = false;
    const auto alive = weak_.GetWeakPtr();
    if (!last_config_ || !last_config_->Equals(config)) {
        last_config_ = config;
        observers_.ForEach([&](ProxyConfigObserver& observer) { observer.OnProxyConfigChanged(config, ConfigAvailability::VALID); });
    }
    if (alive && poll_queued_) CheckForChangesNow();
}

}  // namespace net
