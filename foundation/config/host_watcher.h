#pragma once
#include "platform/system/network.h"

namespace dulm {

enum class HostStatus { Unknown, NotReachable, Reachable, ReachableOverCellular };

/// A connection that has yet to be made counts when it comes about without the user.
HostStatus hostStatusForFlags(uint32_t flags);

/// Tells one owner whether a host can be reached: on the main thread, a little after the start for a first time, then only when that
/// changes. Until then, and when it can't start, owners take the host for reachable. Started and stopped on any thread; it stops by
/// itself when it goes away. (For notifications to everybody see VRNReachability.)
class HostWatcher : public NSObject {
public:
    using StatusChange = std::function<void(HostStatus)>;
    HostWatcher(std::string host, StatusChange statusChange) : host_(std::move(host)), statusChange_(std::move(statusChange)) {}

    bool start();  // whether it runs now
    void stop();   // the status is unknown again
    bool isActive() const;
    const std::string& host() const { return host_; }
    HostStatus reachabilityStatus() const { return status_; }

    /// In place of the phone's own network. False while it runs: nothing changes then.
    bool setNetwork(std::shared_ptr<PhoneNetwork> network);

    virtual void reachabilityFlagsChanged(uint32_t flags);

private:
    const std::string host_;
    const StatusChange statusChange_;
    std::atomic<HostStatus> status_ = HostStatus::Unknown;
    mutable Lock lock_;  // guards what follows
    std::shared_ptr<PhoneNetwork> network_ = strong(&PhoneNetwork::current());
    bool active_ = false;
};

}  // namespace dulm
