#pragma once
#include "platform/base/geometry.h"
#include "platform/base/property.h"
#include "platform/system/device.h"

namespace dulm {

/// Facts of the phone in the forms that requests and reports want. Model and version are read once, when it is made. May be asked on any
/// thread.
class VRNDevice : public NSObject {
public:
    static VRNDevice& currentDevice() { return shared<VRNDevice>(); }
    static void ensureInitialized() { currentDevice().startListeningToKeyboardEvents(); }

    const std::string& modelVersion() const { return machine_; }  // "iPhone7,2"
    std::string generation() const;                               // "iPhone 6"; of a model that isn't known, its identifier
    bool isRecognizedModel() const;
    std::string deviceCategory() const;  // "iPhone", "iPodTouch", "iPad", "AppleTV", "Watch" or "Unknown"
    uint64_t iPhoneOSVersion() const;    // 90302 for "9.3.2"

    CGSize screenDimensions() const { return {device_->screenWidth, device_->screenHeight}; }  // points
    double screenScaleFactor() const;

    bool isProximitySensingEnabled() const { return device_->proximityMonitoringEnabled; }
    void setProximitySensingEnabled(bool enabled) { device_->proximityMonitoringEnabled = enabled; }
    bool proximityState() const { return device_->proximityState(); }

    CGSize keyboardSize() const { return keyboardSize_; }  // zero while it is hidden, or nobody listens
    void startListeningToKeyboardEvents();
    void stopListeningToKeyboardEvents();

private:
    const std::shared_ptr<UIDevice> device_ = strong(&UIDevice::current());
    const std::string machine_ = device_->machine, systemVersion_ = device_->systemVersion;
    Property<CGSize> keyboardSize_;
};

}  // namespace dulm
