#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"
#include "platform/system/application.h"
#include "platform/system/device.h"
#include "platform/system/notification_center.h"
#include "platform/system/telephony.h"
#include "platform/system/uncaught_exception.h"

namespace dulm {
namespace {

using Names = std::vector<std::string>;

TEST(PhoneFacts, TheBatteryIsKnownOnlyWhileItIsMonitored) {
    SimulatedWorld world;
    Names told;
    NSNotificationCenter::defaultCenter().addObserver(std::nullopt, nullptr, nullptr, [&](auto& note) { told.push_back(note.name); });
    auto& device = UIDevice::current();
    device.setBattery(0.5, UIDeviceBatteryStateUnplugged);
    EXPECT_EQ(device.batteryLevel(), -1);
    EXPECT_EQ(device.batteryState(), UIDeviceBatteryStateUnknown);

    device.batteryMonitoringEnabled = true;
    EXPECT_EQ(device.batteryLevel(), 0.5);
    device.setBattery(0.5, UIDeviceBatteryStateCharging);
    device.setBattery(0.6, UIDeviceBatteryStateCharging);
    EXPECT_EQ(told, (Names{UIDeviceBatteryStateDidChangeNotification, UIDeviceBatteryLevelDidChangeNotification}));
}

TEST(PhoneFacts, BackgroundTimeRunsOutOnlyBehindOtherApplications) {
    SimulatedWorld world;
    auto& application = UIApplication::sharedApplication();
    application.finishLaunching();
    application.enterBackground();
    world.run(30s);
    EXPECT_NEAR(application.backgroundTimeRemaining(), 150, 0.01);
    world.run(200s);
    EXPECT_EQ(application.backgroundTimeRemaining(), 0);
    application.enterForeground();
    EXPECT_GT(application.backgroundTimeRemaining(), 1e9);
}

TEST(PhoneFacts, AChangeOfCarrierIsToldWhileTheAskerLives) {
    SimulatedWorld world;
    Names told;
    auto info = make<CTTelephonyNetworkInfo>();
    info->setSubscriberCellularProviderDidUpdateNotifier([&](auto& carrier) { told.push_back(carrier ? carrier->isoCountryCode : "-"); });
    currentCarrier() = std::nullopt;
    world.run(1s);
    EXPECT_FALSE(info->subscriberCellularProvider());
    currentCarrier() = CTCarrier{.isoCountryCode = "ch"};
    world.run(1s);
    info.reset();
    currentCarrier() = CTCarrier();
    world.run(1s);
    EXPECT_EQ(told, (Names{"-", "ch"}));
}

void throwWhereNobodyCatches() {
    SimulatedWorld world;
    NSSetUncaughtExceptionHandler([](const NSException& exception) { std::fprintf(stderr, "heard %s", exception.reason().c_str()); });
    const std::function<void()> raise = [] { throw std::out_of_range("too far"); };
    [&]() noexcept { raise(); }();
}

TEST(PhoneFactsDeathTest, TheHandlerHearsOfAnUncaughtExceptionBeforeTheEnd) { EXPECT_DEATH(throwWhereNobodyCatches(), "heard too far"); }

}  // namespace
}  // namespace dulm
