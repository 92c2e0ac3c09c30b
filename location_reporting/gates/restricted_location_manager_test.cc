/*
 * Takes a manager through starts, pauses, a refusal and an exemption, and looks at whether its
 * updates are on. The scenario runs twice: with a manager of the restricted class, and with a
 * plain one under the general restriction. Its steps build on each other, so their order matters.
 */
#include "location_reporting/gates/restricted_location_manager.h"

#include <gmock/gmock.h>

#include "location_reporting/gates/location_manager.h"
#include "location_reporting/testing/reporting_world.h"
#include "platform/location/location_service.h"

namespace dulm {
using namespace testing;

TEST(RestrictedLocationManager, RunsOnlyInTheForegroundUnlessExempt) {
    struct Listener : CLLocationManagerDelegate {
        void locationManagerDidFailWithError(CLLocationManager&, const NSError&) override { ++failures; }
        int failures = 0;
    };
    for (const bool restrictsAll : {false, true}) {
        ReportingWorld world;
        auto& application = UIApplication::sharedApplication();
        LocationService::current().setAuthorization(kCLAuthorizationStatusAuthorizedAlways);
        LocationService::current().moveTo({45, 8});
        const std::shared_ptr<CLLocationManager> manager = restrictsAll ? make<CLLocationManager>() : make<ULRRestrictedLocationManager>();
        const auto listener = std::make_shared<Listener>();
        manager->delegate = std::weak_ptr<CLLocationManagerDelegate>(listener);
        // The manager was made before this call, so the second round also covers managers that
        // exist already.
        if (restrictsAll) ulr_restrictAllLocationManagers();
        const auto isOn = [&] {
            // Pausing logs and resuming starts through blocks on this thread, which need a turn of
            // the loop.
            world.run(1s);
            return manager->activities().updates;
        };

        manager->startUpdatingLocation();
        application.enterBackground();
        EXPECT_FALSE(isOn());
        application.enterForeground();
        // No turn of the loop since the foreground began: the queued resume must find that it is
        // out of date.
        application.enterBackground();
        EXPECT_FALSE(isOn());
        application.enterForeground();
        EXPECT_TRUE(isOn());

        application.enterBackground();
        manager->stopUpdatingLocation();
        // Refused in the background. That is the one failure counted below, and coming back to the
        // foreground must not make up for it.
        manager->startUpdatingLocation();
        application.enterForeground();
        EXPECT_FALSE(isOn());
        EXPECT_EQ(listener->failures, 1);
        EXPECT_EQ(world.logged("stopped after it was paused."), 1u);

        ulr_startUpdatingLocationUnrestricted(*manager);
        application.enterBackground();
        EXPECT_TRUE(isOn());
        // The library's own manager has to get its updates in the background, also in the round
        // that restricts the others.
        const auto ours = ULRLocationManager::create(world.observer);
        ours->startUpdatingLocationWithPurpose("collection");
        EXPECT_TRUE(LocationService::current().managers().back()->activities().updates);
    }
}

}  // namespace dulm
