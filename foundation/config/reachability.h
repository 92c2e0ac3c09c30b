#pragma once
#include "platform/system/network.h"
#include "platform/system/notification_center.h"

namespace dulm {

/// Posted on the main thread, with the monitor as sender and the flags before the change.
inline constexpr const char* kVRNReachabilityChangedNotification = "kVRNReachabilityChangedNotification";
inline constexpr const char* kVRNReachabilityPreviousValueKey = "kVRNReachabilityPreviousValueKey";

/// Watches whether a host, or the network in general, can be reached, and tells when that changes. The flags may be read on any
/// thread; everything else belongs to the main thread.
class VRNReachability : public NSObject {
public:
    explicit VRNReachability(std::string hostName = "") : hostName_(std::move(hostName)) {}

    /// Knows the flags before it returns.
    void start();
    /// The handler is called once the flags are known, also on a monitor that runs already.
    void startWithCompletionHandler(std::function<void()> handler);
    void stop();
    const std::string& hostName() const { return hostName_; }
    bool monitoring() const { return monitoring_; }

    bool isReachable() const { return isFlagEnabled(kSCNetworkReachabilityFlagsReachable); }
    bool isConnectionRequired() const { return isFlagEnabled(kSCNetworkReachabilityFlagsConnectionRequired); }
    bool isConnectionOnTraffic() const { return isFlagEnabled(kSCNetworkReachabilityFlagsConnectionOnTraffic); }
    bool isInterventionRequired() const { return isFlagEnabled(kSCNetworkReachabilityFlagsInterventionRequired); }
    bool isConnectionOnDemand() const { return isFlagEnabled(kSCNetworkReachabilityFlagsConnectionOnDemand); }
    bool isDirect() const { return isFlagEnabled(kSCNetworkReachabilityFlagsIsDirect); }
    bool isCellularNetwork() const { return isFlagEnabled(kSCNetworkReachabilityFlagsIsWWAN); }
    bool isFlagEnabled(uint32_t mask) const { return reachabilityFlags_ & mask; }

    static bool wasPreviouslyReachable(const NSNotification& notification);

private:
    void callbackWithFlags(uint32_t flags);

    const std::string hostName_;
    std::atomic<uint32_t> reachabilityFlags_ = 0;
    std::atomic<bool> monitoring_ = false;
    bool hasPostedNotification_ = false;  // since the start
};

}  // namespace dulm
