#include <gtest/gtest.h>

#include "foundation/categories/delayed_block.h"
#include "foundation/categories/device_metrics.h"
#include "foundation/categories/minute_notification.h"
#include "foundation/categories/stop_watch.h"
#include "platform/dispatch/testing/world.h"
#include "platform/system/application.h"
#include "platform/system/bundle.h"
#include "platform/system/device.h"
#include "platform/system/notification_center.h"
#include "platform/text/region.h"

namespace dulm {
namespace {

TEST(StopWatch, KeepsTimesByName) {
    SimulatedWorld world;
    auto watch = BXRStopWatch::stopWatch();
    world.run(12300us);
    EXPECT_NEAR(watch->lapDelta(), 0.0123, 1e-6);
    watch->lapAndSave("first");
    world.run(1487700us);
    watch->lapAndSave("second");
    watch->lapAndSave("first");
    EXPECT_NEAR(watch->timeWithName("first"), 0.0123, 1e-6);
    EXPECT_TRUE(watch->description().ends_with("\n 12 msecs first\n1500 msecs second\n1500 msecs first")) << watch->description();
    watch->start();
    EXPECT_NEAR(watch->lap(), 0, 1e-6);
    watch->reset();
    EXPECT_GT(watch->timeWithName("first"), 1e9);
}

TEST(DelayedBlock, WaitsForItsRunLoopAndItsMode) {
    SimulatedWorld world;
    std::string ran;
    PerformBlockAfterDelay([&] { ran += "a"; }, 1s);
    PerformBlockAfterDelayInCommonModes([&] { ran += "b"; }, 1s);
    DispatchAfterDelay(
        mainQueue(), [&] { ran += "c"; }, 500ms);
    RunLoop::current().run(2s, {}, LoopMode::Tracking);
    EXPECT_EQ(ran, "cb") << "while the user drags";
    world.run(1ms);
    EXPECT_EQ(ran, "cba");

    auto operation = make<JEUSerialBlockOperation>([&] { ran = "1"; });
    operation->addExecutionBlock([&] { ran += "2"; });
    EXPECT_EQ(operation->status(), "Pending");
    operation->start();
    operation->start();
    EXPECT_EQ(ran, "12");
    EXPECT_EQ(operation->status(), "Complete");
}

struct Minutes {  // the seconds of the day at which the notification came
    explicit Minutes(SimulatedWorld& w) : world(w) {
        world.engine.setWallClock(noon);
        token = NSNotificationCenter::defaultCenter().addObserver(
            kJEUMinuteNotificationName, nullptr, nullptr, [this](auto&) { came.push_back(std::round((Date::now() - noon) * 100) / 100); });
    }
    SimulatedWorld& world;
    const Date noon{455025600};
    std::vector<double> came;
    NSNotificationCenter::Token token;
};

TEST(MinuteNotification, FollowsEveryMinuteWithoutDrift) {
    SimulatedWorld world;
    Minutes minutes(world);
    world.run(59950ms);
    auto provider = make<JEUMinuteNotificationProvider>();
    world.run(180s);
    EXPECT_EQ(minutes.came, (std::vector{60.1, 120.1, 180.1}));

    auto& application = UIApplication::sharedApplication();
    application.finishLaunching();
    application.enterBackground();
    world.run(100s);
    EXPECT_EQ(minutes.came.size(), 3u);
    application.enterForeground();
    world.run(30s);
    EXPECT_EQ(minutes.came, (std::vector{60.1, 120.1, 180.1, 339.95, 360.1}));

    provider = nullptr;
    world.run(120s);
    EXPECT_EQ(minutes.came.size(), 5u) << "it lives as long as its owner holds it";
}

TEST(MinuteNotification, StartsSilentInTheBackground) {
    SimulatedWorld world;
    Minutes minutes(world);
    UIApplication::sharedApplication().finishLaunching(true);
    auto provider = make<JEUMinuteNotificationProvider>();
    world.run(90s);
    UIApplication::sharedApplication().enterForeground();
    world.run(31s);
    EXPECT_EQ(minutes.came, (std::vector{90.0, 120.1}));
}

TEST(DeviceMetrics, TellsTheFourPhoneScreensApart) {
    struct Case {
        UIDevice::Idiom idiom;
        double width, height;
        const char *version, *language, *expected;
    };
    for (auto& [idiom, width, height, version, language, expected] : {Case{UIDevice::Phone, 320, 480, "7.1", "en", "phone 480"},
                                                                      {UIDevice::Phone, 568, 320, "8.4", "en", "phone 568 above7"},
                                                                      {UIDevice::Phone, 375, 667, "10.0", "he", "phone 667 rtl above7"},
                                                                      {UIDevice::Phone, 414, 736, "7", "ar", "phone 736 rtl"},
                                                                      {UIDevice::Phone, 375, 812, "7", "en", "phone"},
                                                                      {UIDevice::Pad, 375, 667, "7", "en", "tablet"}}) {
        SimulatedWorld world;
        auto& device = UIDevice::current();
        device.idiom = idiom;
        device.screenWidth = width;
        device.screenHeight = height;
        device.systemVersion = version;
        NSBundle::mainBundle().localizations = {"en", "ar", "he"};
        currentRegion() = Region{.languages = {language}};
        InitializeDeviceMetricsOnce();
        std::swap(device.screenWidth, device.screenHeight);
        std::string is = DeviceIsTablet() ? "tablet" : "phone";
        if (PhoneScreenIs480()) is += " 480";
        if (PhoneScreenIs568()) is += " 568";
        if (PhoneScreenIs667()) is += " 667";
        if (PhoneScreenIs736()) is += " 736";
        if (InterfaceIsRightToLeft()) is += " rtl";
        if (SystemVersionAbove7()) is += " above7";
        EXPECT_EQ(is, expected);
        EXPECT_EQ(DeviceIsPhone(), !DeviceIsTablet());
        EXPECT_EQ(ScreenLongSide(), std::max(width, height));
        EXPECT_EQ(ScreenShortSide(), std::min(width, height));
    }
}

}  // namespace
}  // namespace dulm
