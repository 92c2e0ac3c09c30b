#pragma once
#include "foundation/config/reachability.h"

namespace dulm {

// Posted on the main thread, with the monitor as sender.
inline constexpr const char* kJEUNotificationNetworkConnected = "kJEUNotificationNetworkConnected";
inline constexpr const char* kJEUNotificationNetworkDisconnected = "kJEUNotificationNetworkDisconnected";

enum class JEUNetworkConnectionStatus : unsigned { Undetermined, NotConnected, Cellular, WiFi };

/// Tells when the phone goes on line or off line, and remembers when it did. A host that is only on the local network doesn't count.
/// The status may be read on any thread; everything else belongs to the main thread.
class JEUNetworkConnectionMonitor : public NSObject {
public:
    JEUNetworkConnectionMonitor(std::shared_ptr<VRNReachability> reachability, std::shared_ptr<NSNotificationCenter> notificationCenter)
        : reachability_(std::move(reachability)), notificationCenter_(std::move(notificationCenter)) {}

    bool isConnected() const { return currentNetworkStatus() >= JEUNetworkConnectionStatus::Cellular; }
    JEUNetworkConnectionStatus currentNetworkStatus() const { return currentNetworkStatus_; }
    void setCurrentNetworkStatus(JEUNetworkConnectionStatus status) { currentNetworkStatus_ = status; }
    void updateNetworkStatus();

    std::optional<Date> timeOfLastNetworkEvent() const;
    size_t numberOfRecentNetworkEvents() const;  // in the last three minutes

private:
    void didMake() override;
    void reachabilityDidChange();

    const std::shared_ptr<VRNReachability> reachability_;
    const std::shared_ptr<NSNotificationCenter> notificationCenter_;
    std::atomic<JEUNetworkConnectionStatus> currentNetworkStatus_{};
    std::vector<Date> connectionEvents_;  // the oldest first
};

/// Shows the status bar's sign of network activity while there have been more pushes than pops. Lives on the main thread.
class JEUNetworkIndicator : public NSObject {
public:
    static JEUNetworkIndicator& sharedNetworkIndicator() { return shared<JEUNetworkIndicator>(); }

    void pushEvent();
    void popEvent();  // one too many is owed by the next push
    void resetEvent();
    void setIndicatorVisible(bool visible);

private:
    int64_t networkEvents_ = 0;
};

}  // namespace dulm
