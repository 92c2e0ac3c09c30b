#include "platform_utils/open_in_app/app_watchdog.h"

#include "platform/system/notification_center.h"

namespace dulm {

VRNAppWatchdog::VRNAppWatchdog(std::shared_ptr<VRNApp> app, Intervals intervals)
    : app_(std::move(app)), intervals_(intervals), appInstalled_(app_->isInstalled()) {}

void VRNAppWatchdog::start() { scheduleTest(intervals_.initialDelay); }

void VRNAppWatchdog::scheduleTest(Duration delay) {
    Process::current().background->after(delay, weakly(this, [this, delay] {
                                             if (stopped) return;
                                             const Duration grown =
                                                 std::chrono::duration_cast<Duration>(delay * intervals_.multiplierFactor);
                                             test();
                                             scheduleTest(delay < intervals_.maxDelay ? std::min(grown, intervals_.maxDelay) : delay);
                                         }));
}

void VRNAppWatchdog::test() {
    const bool installed = app_->isInstalled();
    if (appInstalled_.exchange(installed) == installed) return;
    NSNotificationCenter::defaultCenter().post(
        kVRNAppWatchdogNotification, strong(this),
        {{kVRNAppWatchdogAppNotificationParameterKey, app_}, {kVRNAppWatchdogAppAvailabilityNotificationParameterKey, installed}});
}

}  // namespace dulm
