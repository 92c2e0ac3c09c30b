// The whole way from the phone's location service into a user's location history.

#include <gtest/gtest.h>

#include "app/testing/application_world.h"
#include "assistant/location/location_manager.h"
#include "location_reporting/manager/manager_protocol.h"
#include "platform/location/location_service.h"
#include "simulator/services/location_service.h"

namespace dulm {
namespace {

// Starts with location permission granted before launch, and killAndStart takes the same path
// again. A test steers it with use() to sign in and opt in, walk() to produce fixes, and arrived()
// to ask the simulated service what reached it.
struct HistoryWorld : ApplicationWorld {
    HistoryWorld() { start(); }
    void start() {
        LocationService::current().setAuthorization(kCLAuthorizationStatusAuthorizedAlways);
        launch();
        run(1min);
    }
    void killAndStart() {
        phone->kill();
        restartPhone();
        start();
    }
    void use(const services::User& user) {
        signIn(user)->setOptedInToVey(true);
        JEULocationManager::sharedLocationManager().optUserIn();
        run(1min);
    }
    void walk() {
        for (int i = 0; i < 3; ++i) {
            // The counter lives on between walks, so no place comes twice: the first walk visits
            // 47.31, 47.32 and 47.33, the next begins at 47.34. One step is about a kilometre
            // north, and a walk takes 33 minutes.
            LocationService::current().moveTo({47.3 + 0.01 * ++kilometersWalked, 8.5});
            run(11min);
        }
    }
    auto locations() { return services.get<services::LocationService>(); }
    /// How many of the user's locations are from that span of time, in seconds since 1970.
    size_t arrived(const services::User& user, double from, double to = 1e12) {
        const Array& all = locations()->locationsOf(user);
        return std::count_if(all.begin(), all.end(), [&](auto& one) {
            const double time = one["timestampMs"].real() / 1000;
            // The span includes its start but not its end, so two spans that share a boundary
            // never count the same fix twice.
            return time >= from && time < to;
        });
    }
    void fail() { locations()->misbehave({.times = 1000, .status = 503}); }
    int kilometersWalked = 0;
};

TEST(ApplicationLocationHistory, HoldsWhatEachUserWantedWhateverFails) {
    HistoryWorld world;
    const auto &first = services::sampleUser(), &second = services::secondUser();
    const auto now = [] { return Date::now().since1970(); };
    world.use(first);
    world.fail();
    const double start = now();
    world.walk();
    const double fullDisk = now();
    // Just the files with UploadCache in their path fail to be written; everything else on the
    // disk still works.
    NSFileManager::defaultManager().setWriteFault(
        [](const std::string& path) { return path.find("UploadCache") != std::string::npos ? ENOSPC : 0; });
    world.walk();
    world.killAndStart();
    world.locations()->behave();
    world.walk();
    // Only the walk before the disk filled must arrive, one fix for each of its three steps.
    // Nothing is demanded of the walk that could not be stored.
    EXPECT_GE(world.arrived(first, start, fullDisk), 3u);

    world.fail();
    world.walk();
    // Taken while the first user's last walk is still held up by the failing service. The second
    // user must not inherit those fixes, and the first must get none recorded from here on.
    const double change = now();
    world.locations()->behave();
    world.use(second);
    world.walk();
    EXPECT_EQ(world.arrived(first, change), 0u);
    EXPECT_EQ(world.arrived(second, 0, change), 0u);
    EXPECT_GE(world.arrived(second, change), 3u);

    world.fail();
    world.walk();
    // Counted while the service still refuses the latest walk. The equal count at the end shows
    // that disabling also drops what was waiting, and that a new launch doesn't bring it back.
    const size_t before = world.arrived(second, 0);
    serviceForProtocol<ULRManagerProtocol>()->disableLocationReportingForSSOIdentity(JEUAccount::currentAccount()->identity(), nullptr);
    // The request to disable first meets ten minutes of failures, so it has to be repeated to take
    // effect within the two minutes after them.
    world.run(10min);
    world.locations()->behave();
    world.run(2min);
    EXPECT_FALSE(world.locations()->isReporting(second));
    world.killAndStart();
    world.walk();
    EXPECT_EQ(world.arrived(second, 0), before);
}

}  // namespace
}  // namespace dulm
