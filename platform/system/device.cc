/*
 * Compares system versions and takes in battery changes, announcing them while the battery is
 * monitored.
 */
#include "platform/system/device.h"

#include "platform/base/text.h"
#include "platform/system/notification_center.h"

namespace dulm {

bool UIDevice::systemVersionIsAtLeast(const std::string& version) const {
    const auto ours = split(systemVersion, "."), theirs = split(version, ".");
    for (size_t i = 0; i < std::max(ours.size(), theirs.size()); ++i) {
        // Missing parts count as 0: "8.4" against "8.4.1" ends at 0 < 1, so false, while "8"
        // satisfies "8.0".
        const int64_t a = i < ours.size() ? integerFromText(ours[i]) : 0, b = i < theirs.size() ? integerFromText(theirs[i]) : 0;
        if (a != b) return a > b;
    }
    return true;
}

void UIDevice::setBattery(float level, UIDeviceBatteryState state) {
    livesOn(mainQueue());
    // Both values are stored before anything is posted, and even while unmonitored, so the readers
    // have the latest ones when monitoring starts.
    const bool isNewLevel = batteryLevel_.exchange(level) != level;
    const bool isNewState = batteryState_.exchange(state) != state;
    if (!batteryMonitoringEnabled) return;
    if (isNewState) NSNotificationCenter::defaultCenter().post(UIDeviceBatteryStateDidChangeNotification, strong(this));
    if (isNewLevel) NSNotificationCenter::defaultCenter().post(UIDeviceBatteryLevelDidChangeNotification, strong(this));
}

}  // namespace dulm
