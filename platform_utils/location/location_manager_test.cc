/*
 * Drives a location manager through simulated hours and compares what its listener heard, second
 * by second, with what the timings promise. The fixture sets the permission and the place and
 * hooks a listener up to a disabled manager, so that no event slips by before a test enables it. A
 * test then moves the phone, makes the service fail or changes a setting, lets the time run and
 * reads the events. "620 at 2" means that second 620 brought a fix at latitude 2.
 */
#include "platform_utils/location/location_manager.h"

#include <gtest/gtest.h>

#include "platform/base/format.h"
#include "platform/dispatch/testing/world.h"
#include "platform/location/location_service.h"
#include "platform/system/notification_center.h"

namespace dulm {
namespace {

using Events = std::vector<std::string>;

/// Notes each event with the second in which it came.
struct Listener : VRNLocationManagerListener {
    const Date start = Date::now();
    Events events;
    Job afterwards = [] {};

    void note(const std::string& event) {
        events.push_back(format("%.0f %@", Date::now() - start, event));
        // Runs inside the notifier's call, so a test can change the list of listeners in the midst
        // of it.
        afterwards();
    }
    void vrnLocationManagerDidUpdateLocation(VRNLocationManager&, const std::shared_ptr<CLLocation>& fix) override {
        note(format("at %.0f", fix->coordinate.latitude));
    }
    void vrnLocationManagerDidFailWithError(VRNLocationManager&, const NSError& error) override {
        note(format("%@ %d", error.domain(), error.code()));
    }
    void vrnLocationManagerDidStopUpdating(VRNLocationManager&) override { note("stop"); }
};

struct LocationManager : testing::Test {
    LocationManager() {
        service.setAuthorization(kCLAuthorizationStatusAuthorizedAlways);
        service.moveTo({1, 0});
        manager->setChangeNotifier(notifier);
        notifier->addListener(listener);
    }
    // Also returns what came before this run and hasn't been fetched yet; the exchange leaves an
    // empty list for the next call.
    Events eventsOf(Duration time) {
        world.run(time);
        return std::exchange(listener->events, {});
    }
    bool isUpdating() { return manager->locationManager()->activities().updates; }

    SimulatedWorld world;
    LocationService& service = LocationService::current();
    std::shared_ptr<VRNLocationManager> manager = make<VRNLocationManager>(false);
    const std::shared_ptr<VRNLocationManagerListenerNotifier> notifier = make<VRNLocationManagerListenerNotifier>();
    const std::shared_ptr<Listener> listener = std::make_shared<Listener>();
};

TEST_F(LocationManager, WorksInWindowsUntilItIsDisabled) {
    manager->setEnabled(true);
    // The window opens at 0 and closes after the default 20 seconds; the rest of 600 then ends at
    // 620.
    EXPECT_EQ(eventsOf(100s), (Events{"0 at 1", "20 stop"}));
    EXPECT_FALSE(isUpdating());
    service.moveTo({2, 0});
    EXPECT_EQ(eventsOf(525s), Events{"620 at 2"});
    EXPECT_NEAR(manager->intervalSinceStartUpdating(), 5, 0.01);
    EXPECT_EQ(manager->description(), "[2.0000,0.0000 : (+/- 5.0m) 5s ago]");

    manager->setEnabled(false);
    EXPECT_EQ(manager->description(), "[null location]");
    EXPECT_EQ(eventsOf(1h), Events{});
    // Giving up the last owner must free the manager here: a timer still armed would keep it
    // alive.
    const std::weak_ptr gone = std::exchange(manager, nullptr);
    EXPECT_TRUE(gone.expired());
}

TEST_F(LocationManager, NewTimingsCountFromNow) {
    manager->setEnabled(true);
    world.run(10s);
    manager->setStopUpdateDelay(15);
    manager->setUpdateInterval(100);
    world.run(40s);
    // It is second 50 and the manager has been resting since 25. The new interval counts from 50,
    // so the next window opens at 80 and closes 15 seconds later.
    manager->setUpdateInterval(30);
    EXPECT_EQ(eventsOf(50s), (Events{"0 at 1", "25 stop", "80 at 1", "95 stop"}));
    manager->setUpdateInterval(NAN);
    manager->setStopUpdateDelay(-3);
    EXPECT_EQ(std::pair(manager->updateInterval(), manager->stopUpdateDelay()), std::pair(0.1, 0.1));
}

TEST_F(LocationManager, OnlyARealChangeOfAccuracyOpensANewWindow) {
    manager->setEnabled(true);
    eventsOf(10s);
    // The filter stays at 20: a step of 0.1 is too small to count, and the window goes on.
    manager->setDesiredAccuracy(VRNLocationManager::unchanged, 20.1);
    EXPECT_EQ(eventsOf(5s), Events{});
    manager->setDesiredAccuracy(100, VRNLocationManager::unchanged);
    EXPECT_EQ(eventsOf(30s), (Events{"15 stop", "15 at 1", "35 stop"}));
    EXPECT_EQ(manager->locationManager()->desiredAccuracy, 100);
    EXPECT_EQ(manager->locationManager()->distanceFilter, 20);
}

TEST_F(LocationManager, PassesOnTheNewestOfABatchAndNotTooOften) {
    manager->setStopUpdateDelay(1000);
    manager->setUpdateNotificationInterval(60);
    manager->setEnabled(true);
    world.run(60s);
    service.moveTo({2, 0});
    world.run(1s);
    // The fix of second 60 came too soon after that of second 0 and was dropped. Of this batch the
    // last one counts.
    service.report({make<CLLocation>(CLLocationCoordinate2D{3, 0}), make<CLLocation>(CLLocationCoordinate2D{4, 0})});
    EXPECT_EQ(eventsOf(1s), (Events{"0 at 1", "61 at 4"}));
}

TEST_F(LocationManager, TheSixthFailureInARowClosesTheWindow) {
    const auto fail = [&](int times) {
        while (times--) service.fail(kCLErrorLocationUnknown);
        world.run(1s);
    };
    manager->setEnabled(true);
    fail(5);
    // The fix ends the row of five, so the next five don't close the window. The single failure at
    // second 3 is then the sixth since the fix.
    service.moveTo({2, 0});
    fail(5);
    eventsOf(1s);
    fail(1);
    // The stop is told before the error, and the rest of 600 starts at 3.
    EXPECT_EQ(eventsOf(601s), (Events{"3 stop", "3 kCLErrorDomain 0", "603 at 2"}));
}

TEST_F(LocationManager, AfterADenialThereIsOneWindowAtATimeUntilTheUserAllowsItAgain) {
    manager->setEnabled(true);
    world.run(1s);
    service.fail(kCLErrorDenied);
    EXPECT_EQ(eventsOf(999s), (Events{"0 at 1", "1 kCLErrorDomain 1"}));
    EXPECT_FALSE(manager->isEnabled() || isUpdating());
    manager->setEnabled(true);
    // There is no second window at 1620. Once the permission has been taken away and given back,
    // windows repeat: 2620 is 2020 plus 600.
    EXPECT_EQ(eventsOf(1000s), (Events{"1000 at 1", "1020 stop"}));
    service.setAuthorization(kCLAuthorizationStatusDenied);
    service.setAuthorization(kCLAuthorizationStatusAuthorizedAlways);
    manager->setEnabled(true);
    EXPECT_EQ(eventsOf(1000s), (Events{"2000 at 1", "2020 stop", "2620 at 1", "2640 stop"}));
}

TEST_F(LocationManager, ANewListenerIsServedOnceAndMayRemoveOthers) {
    const auto second = std::make_shared<Listener>(), third = std::make_shared<Listener>();
    manager->setEnabled(true);
    notifier->addListener(second);
    notifier->addListener(second);
    // The fixture's listener comes first in the list and removes the second before its turn, so
    // the second's one event is the one that addListener gave it.
    listener->afterwards = [&] { notifier->removeListener(second.get()); };
    world.run(1s);
    EXPECT_EQ(second->events, Events{"0 at 1"});
    service.setEnabled(false);
    notifier->addListener(third);
    EXPECT_EQ(third->events, Events{"1 com.quemba.VRNLocationManager 1"});
}

TEST_F(LocationManager, PostsNotificationsUnlessToldOtherwise) {
    const auto posting = make<VRNLocationManager>();
    Events posted;
    NSNotificationCenter::defaultCenter().addObserver(posting.get(), std::nullopt, nullptr, [&](const NSNotification& note) {
        if (!note.name.starts_with("kVRN")) return;
        // The status notification carries the boxed status in place of the manager; 3 is
        // kCLAuthorizationStatusAuthorizedAlways.
        const auto status = std::dynamic_pointer_cast<Boxed<Number>>(note.object);
        EXPECT_TRUE(status || note.object == posting);
        posted.push_back(status ? note.name + status->value.description() : note.name);
        for (auto& [key, value] : note.userInfo) posted.push_back(key);
    });
    service.fail(kCLErrorLocationUnknown);
    world.run(30s);
    EXPECT_EQ(posted, (Events{"kVRNLocationManagerDidChangeAuthorizationStatus3", "kVRNLocationManagerDidUpdateNotification",
                              "kVRNLocationManagerUpdateNewLocationKey", "kVRNLocationManagerDidFailNotification",
                              "kVRNLocationManagerFailedErrorKey", "kVRNLocationManagerDidStopNotification"}));
}

}  // namespace
}  // namespace dulm
