#pragma once
#include "platform/dispatch/queue.h"
#include "platform_utils/open_in_app/app.h"

namespace dulm {

/// Posted on a background queue with the watchdog as sender, when the application has come or gone.
inline constexpr const char* kVRNAppWatchdogNotification = "kVRNAppWatchdogNotification";
inline constexpr const char* kVRNAppWatchdogAppNotificationParameterKey = "kVRNAppWatchdogAppNotificationParameterKey";
inline constexpr const char* kVRNAppWatchdogAppAvailabilityNotificationParameterKey =
    "kVRNAppWatchdogAppAvailabilityNotificationParameterKey";

/// Looks again and again, at growing intervals, whether the phone has an application.
class VRNAppWatchdog : public NSObject {
public:
    struct Intervals {
        Duration initialDelay = 1500ms, maxDelay = 60s;
        double multiplierFactor = 2;
    };
    explicit VRNAppWatchdog(std::shared_ptr<VRNApp> app, Intervals intervals);
    explicit VRNAppWatchdog(std::shared_ptr<VRNApp> app) : VRNAppWatchdog(std::move(app), Intervals()) {}

    void start();
    void stop() { stopped = true; }
    std::atomic<bool> stopped = false;  // to be cleared before another start

private:
    void scheduleTest(Duration delay);
    void test();

    const std::shared_ptr<VRNApp> app_;
    const Intervals intervals_;
    std::atomic<bool> appInstalled_;
};

}  // namespace dulm
