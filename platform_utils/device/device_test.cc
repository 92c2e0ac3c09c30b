/*
 * Checks how a simulated phone's model, version, screen scale and keyboard notifications come out
 * of VRNDevice, with a fresh SimulatedWorld for each model and for the keyboard.
 */
#include "platform_utils/device/device.h"

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"
#include "platform/system/notification_center.h"

namespace dulm {
namespace {

TEST(Device, NamesModelsAndNumbersVersions) {
    const struct {
        const char *machine, *version, *generation, *category;
        uint64_t number;
        double scale;
    } cases[] = {
        {"iPhone9,1", "10.0", "iPhone9,1", "iPhone", 100000, 2},
        {"iPod7,1", "9.3.2.7", "iPod Touch 6", "iPodTouch", 90302, 2},
        {"iPad6,8", "7.1b", "iPad Pro 12.9\u201d", "iPad", 70100, 2},
        {"x86_64", "3.2", "x86_64", "Unknown", 30200, 1},
    };
    for (auto& one : cases) {
        // Model and version must be set before currentDevice() is first asked in this world,
        // because the device copies both when it is made.
        SimulatedWorld world;
        UIDevice::current().machine = one.machine;
        UIDevice::current().systemVersion = one.version;
        const auto& device = VRNDevice::currentDevice();
        EXPECT_EQ(device.generation(), one.generation);
        // An unknown model is its own generation, so the two texts differ just when the model is
        // in the table.
        EXPECT_EQ(device.isRecognizedModel(), std::string(one.machine) != one.generation);
        EXPECT_EQ(device.deviceCategory(), one.category);
        EXPECT_EQ(device.iPhoneOSVersion(), one.number);
        EXPECT_EQ(device.screenScaleFactor(), one.scale);
    }
}

TEST(Device, FollowsTheKeyboardOnceItListens) {
    SimulatedWorld world;
    const auto sizeAfter = [](const char* name, const Dictionary& userInfo) {
        NSNotificationCenter::defaultCenter().post(name, nullptr, userInfo);
        return VRNDevice::currentDevice().keyboardSize();
    };
    const Dictionary frame{{"UIKeyboardFrameBeginUserInfoKey", toValue(CGRect(0, 667, 375, 216))}};
    // Nobody listens yet, so the notification passes without a trace; the same one sets 375 by 216
    // after ensureInitialized().
    EXPECT_EQ(sizeAfter("UIKeyboardDidShowNotification", frame), CGSize());
    VRNDevice::ensureInitialized();
    EXPECT_EQ(sizeAfter("UIKeyboardDidShowNotification", frame), (CGSize{375, 216}));
    EXPECT_EQ(sizeAfter("UIKeyboardWillHideNotification", frame), CGSize());
}

}  // namespace
}  // namespace dulm
