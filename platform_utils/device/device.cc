/*
 * Turns what UIDevice says of the phone into the names and numbers that callers compare or send.
 * Questions about the model go from the stored identifier through one of two fixed tables, those
 * about the version through a single number, on which screenScaleFactor() also relies. The
 * keyboard's size is different: it is state, written by two notification handlers, and stays zero
 * until startListeningToKeyboardEvents() has been called.
 */
#include "platform_utils/device/device.h"

#include "platform/base/text.h"
#include "platform/system/notification_center.h"
#include "platform/system/screen_notifications.h"

namespace dulm {

// In the form that iPhoneOSVersion() returns: 4.0 gives 4 * 10000.
constexpr uint64_t firstVersionWithScales = 40000;

constexpr std::pair<const char*, const char*> modelsOfGenerations[] = {
    {"iPhone", "iPhone1,1"},
    {"iPhone 3G", "iPhone1,2"},
    {"iPhone 3Gs", "iPhone2,1"},
    {"iPhone 4", "iPhone3,1 iPhone3,2 iPhone3,3"},
    {"iPhone 4s", "iPhone4,1 iPhone4,2"},
    {"iPhone 5", "iPhone5,1 iPhone5,2"},
    {"iPhone 5c", "iPhone5,3 iPhone5,4"},
    {"iPhone 5s", "iPhone6,1 iPhone6,2"},
    {"iPhone 6 Plus", "iPhone7,1"},
    {"iPhone 6", "iPhone7,2"},
    {"iPhone 6s", "iPhone8,1"},
    {"iPhone 6s Plus", "iPhone8,2"},
    {"iPhone SE", "iPhone8,4"},
    {"iPod Touch 1", "iPod1,1"},
    {"iPod Touch 2", "iPod2,1"},
    {"iPod Touch 3", "iPod3,1"},
    {"iPod Touch 4", "iPod4,1"},
    {"iPod Touch 5", "iPod5,1"},
    {"iPod Touch 6", "iPod7,1"},
    {"iPad", "iPad1,1"},
    {"iPad 2", "iPad2,1 iPad2,2 iPad2,3 iPad2,4"},
    {"iPad Mini", "iPad2,5 iPad2,6 iPad2,7"},
    {"iPad 3", "iPad3,1 iPad3,2 iPad3,3"},
    {"iPad 4", "iPad3,4 iPad3,5 iPad3,6"},
    {"iPad Air", "iPad4,1 iPad4,2 iPad4,3"},
    {"iPad Mini Retina", "iPad4,4 iPad4,5 iPad4,6"},
    {"iPad Mini 3", "iPad4,7 iPad4,8 iPad4,9"},
    {"iPad Mini 4", "iPad5,1 iPad5,2"},
    {"iPad Air 2", "iPad5,3 iPad5,4"},
    {"iPad Pro 9.7”", "iPad6,3 iPad6,4"},
    {"iPad Pro 12.9”", "iPad6,7 iPad6,8"},
};

constexpr std::pair<const char*, const char*> categoriesByPrefix[] = {
    {"iPhone", "iPhone"}, {"iPod", "iPodTouch"}, {"iPad", "iPad"}, {"AppleTV", "AppleTV"}, {"Watch", "Watch"}};

// Splits each entry and compares whole identifiers, so "iPhone1" or an unlisted "iPhone9,1" finds
// nothing and gives null.
static const char* generationOfModel(const std::string& model) {
    for (auto [name, models] : modelsOfGenerations)
        for (auto& one : split(models, " "))
            if (one == model) return name;
    return nullptr;
}

bool VRNDevice::isRecognizedModel() const { return generationOfModel(machine_) != nullptr; }
// Null must be ruled out first, since a std::string can't be made from a null pointer.
std::string VRNDevice::generation() const { return isRecognizedModel() ? generationOfModel(machine_) : machine_; }

std::string VRNDevice::deviceCategory() const {
    for (auto [prefix, category] : categoriesByPrefix)
        if (machine_.starts_with(prefix)) return category;
    return "Unknown";
}

uint64_t VRNDevice::iPhoneOSVersion() const {
    uint64_t number = 0, weight = 10000;
    for (auto& part : split(systemVersion_, ".")) {
        number += weight * uint64_t(integerFromText(part));
        weight /= 100;
    }
    return number;
}

double VRNDevice::screenScaleFactor() const { return iPhoneOSVersion() < firstVersionWithScales ? 1 : device_->screenScale; }

static CGSize sizeOfKeyboard(const Value& userInfo) {
    // The first key that holds a rectangle wins; with neither, the size is zero.
    for (const char* key : {"UIKeyboardFrameBeginUserInfoKey", "UIKeyboardBoundsUserInfoKey"})
        if (const auto frame = userInfo[key].object<Boxed<CGRect>>()) return frame->value.size();
    return {};
}

void VRNDevice::startListeningToKeyboardEvents() {
    // Both handlers are registered under this, so one removal clears them, and starting twice
    // doesn't leave doubles.
    stopListeningToKeyboardEvents();
    auto& center = NSNotificationCenter::defaultCenter();
    center.addObserver(this, UIKeyboardDidShowNotification, nullptr,
                       [this](auto& shown) { keyboardSize_ = sizeOfKeyboard(shown.userInfo); });
    center.addObserver(this, UIKeyboardWillHideNotification, nullptr, [this](auto&) { keyboardSize_ = CGSize(); });
}

void VRNDevice::stopListeningToKeyboardEvents() { NSNotificationCenter::defaultCenter().removeObserver(this); }

}  // namespace dulm
