#pragma once
#include "platform/dispatch/process.h"

namespace dulm {

/// What views lay themselves out by. Measured once, when the application starts; turning the phone changes nothing.
struct DeviceMetrics : NSObject {
    DeviceMetrics();
    const bool isTablet;
    const double screenLongSide, screenShortSide;  // in points
    const bool interfaceIsRightToLeft;
    const bool systemVersionAbove7;
    bool isPhoneWithLongSide(double points) const { return !isTablet && screenLongSide == points; }
};

inline void InitializeDeviceMetricsOnce() { shared<DeviceMetrics>(); }
inline bool DeviceIsTablet() { return shared<DeviceMetrics>().isTablet; }
inline bool DeviceIsPhone() { return !DeviceIsTablet(); }
inline double ScreenLongSide() { return shared<DeviceMetrics>().screenLongSide; }
inline double ScreenShortSide() { return shared<DeviceMetrics>().screenShortSide; }
inline bool PhoneScreenIs480() { return shared<DeviceMetrics>().isPhoneWithLongSide(480); }
inline bool PhoneScreenIs568() { return shared<DeviceMetrics>().isPhoneWithLongSide(568); }
inline bool PhoneScreenIs667() { return shared<DeviceMetrics>().isPhoneWithLongSide(667); }
inline bool PhoneScreenIs736() { return shared<DeviceMetrics>().isPhoneWithLongSide(736); }
inline bool InterfaceIsRightToLeft() { return shared<DeviceMetrics>().interfaceIsRightToLeft; }
inline bool SystemVersionAbove7() { return shared<DeviceMetrics>().systemVersionAbove7; }

/// How the status bar should look while somebody overrides it.
struct JEUStatusBarOverrideController : NSObject {
    static JEUStatusBarOverrideController& sharedInstance() { return shared<JEUStatusBarOverrideController>(); }
    bool shouldOverrideStatusBarControl = false;
    int64_t preferredStatusBarStyle = 0;
    int64_t preferredStatusBarUpdateAnimation = 0;
    bool prefersStatusBarHidden = false;
};

}  // namespace dulm
