#include "foundation/config/host_watcher.h"

namespace dulm {

HostStatus hostStatusForFlags(uint32_t flags) {
    const bool connectsByItself =
        (flags & (kSCNetworkReachabilityFlagsConnectionOnTraffic | kSCNetworkReachabilityFlagsConnectionOnDemand)) &&
        !(flags & kSCNetworkReachabilityFlagsInterventionRequired);
    if (!(flags & kSCNetworkReachabilityFlagsReachable)) return HostStatus::NotReachable;
    if ((flags & kSCNetworkReachabilityFlagsConnectionRequired) && !connectsByItself) return HostStatus::NotReachable;
    return flags & kSCNetworkReachabilityFlagsIsWWAN ? HostStatus::ReachableOverCellular : HostStatus::Reachable;
}

bool HostWatcher::start() {
    std::lock_guard guard(lock_);
    if (!active_) active_ = network_->watch(strong(this), host_, weakly(this, [this](uint32_t flags) { reachabilityFlagsChanged(flags); }));
    return active_;
}

void HostWatcher::stop() {
    std::lock_guard guard(lock_);
    if (!std::exchange(active_, false)) return;
    network_->unwatch(this);
    status_ = HostStatus::Unknown;
}

bool HostWatcher::isActive() const {
    std::lock_guard guard(lock_);
    return active_;
}

bool HostWatcher::setNetwork(std::shared_ptr<PhoneNetwork> network) {
    std::lock_guard guard(lock_);
    if (!active_) network_ = std::move(network);
    return !active_;
}

void HostWatcher::reachabilityFlagsChanged(uint32_t flags) {
    const HostStatus status = hostStatusForFlags(flags);
    if (status_.exchange(status) != status && statusChange_) statusChange_(status);
}

}  // namespace dulm
