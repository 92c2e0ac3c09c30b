#pragma once
#include <string>

#include "platform/dispatch/process.h"

namespace dulm {

enum UIDeviceBatteryState {
    UIDeviceBatteryStateUnknown = 0,
    UIDeviceBatteryStateUnplugged = 1,
    UIDeviceBatteryStateCharging = 2,
    UIDeviceBatteryStateFull = 3
};

// Posted on the main thread, while the battery is monitored.
inline constexpr const char* UIDeviceBatteryStateDidChangeNotification = "UIDeviceBatteryStateDidChangeNotification";
inline constexpr const char* UIDeviceBatteryLevelDidChangeNotification = "UIDeviceBatteryLevelDidChangeNotification";

/// What the phone is. Everybody reads it here, so that a test or a user can say otherwise: `UIDevice::current().systemVersion
/// = "8.1";` before whoever cares is made. (Language, region and time zone: platform/text/locale.h.)
class UIDevice : public NSObject {
public:
    static UIDevice& current() { return shared<UIDevice>(); }

    enum Idiom { Phone = 0, Pad = 1 };
    std::string name = "Phone";
    std::string model = "iPhone";
    std::string machine = "iPhone7,2";
    std::string systemName = "iPhone OS";
    std::string systemVersion = "8.4";
    std::string systemBuild = "12H143";
    Idiom idiom = Phone;
    double screenWidth = 375, screenHeight = 667;  // in points, upright
    double screenScale = 2;
    std::optional<double> screenNativeScale;  // pixels a point, where the display is zoomed
    std::string identifierForVendor = "5B1F7C52-0000-4000-8000-000000000001";

    /// Compares part by part: "8.10" comes after "8.9".
    bool systemVersionIsAtLeast(const std::string& version) const;

    // What changes while the program runs may be read on any thread.
    std::atomic<float> outputVolume = 0.5;  // 0 to 1
    std::atomic<bool> proximityMonitoringEnabled = false;
    std::atomic<bool> isNearTheUser = false;
    bool proximityState() const { return proximityMonitoringEnabled && isNearTheUser; }

    std::atomic<bool> batteryMonitoringEnabled = false;
    float batteryLevel() const { return batteryMonitoringEnabled ? batteryLevel_.load() : -1; }  // 0 to 1; -1: not known
    UIDeviceBatteryState batteryState() const { return batteryMonitoringEnabled ? batteryState_.load() : UIDeviceBatteryStateUnknown; }
    void setBattery(float level, UIDeviceBatteryState state);  // on the main thread

private:
    std::atomic<float> batteryLevel_ = 0.8F;
    std::atomic<UIDeviceBatteryState> batteryState_ = UIDeviceBatteryStateUnplugged;
};

}  // namespace dulm
