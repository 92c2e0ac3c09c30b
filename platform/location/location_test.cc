/*
 * Tests location managers, regions, beacons, tracks and motion against a simulated world with its
 * own clock. Tests change the phone through `LocationService` or `MotionService`, and the
 * application's side is mostly a `Listener`, which owns a manager, is its delegate and writes each
 * call down as a short string. Calls arrive only while a loop turns, so a test changes something,
 * lets time pass with `heard` or `world.run`, and compares the strings in order.
 */
#include <gmock/gmock.h>

#include "platform/base/format.h"
#include "platform/dispatch/testing/world.h"
#include "platform/location/location_service.h"
#include "platform/location/motion.h"

namespace dulm {
namespace {

using Events = std::vector<std::string>;
constexpr CLLocationCoordinate2D home{47.37, 8.54};
const std::string beaconId = "E2C56DB5-DFFB-48D2-B060-D0F5A71096E0";

// The places in these tests lie on one line from home, so the number given here is the one that a
// `Listener` notes: `north(60)` shows up as "at 60".
CLLocationCoordinate2D north(double meters) { return coordinateFrom(home, meters); }

/// Notes what its manager tells; a fix as the metres from home.
struct Listener : NSObject, CLLocationManagerDelegate {
    const std::shared_ptr<CLLocationManager> manager = make<CLLocationManager>();
    Events events;
    std::string thread;

    // The listener owns the manager and the manager knows the listener only weakly, so dropping
    // the listener frees both. The first status call comes later, from the loop, and so still
    // finds this delegate.
    void didMake() override { manager->delegate = std::weak_ptr<CLLocationManagerDelegate>(weak(this)); }
    Events heard() {
        // Turns the loop so that waiting calls arrive, then empties the list: each call of `heard`
        // gives just what came since the one before.
        Process::current().run(10ms);
        return std::exchange(events, {});
    }
    void locationManagerDidUpdateLocations(CLLocationManager&, const CLLocations& fixes) override {
        thread = Thread::current().name;
        // One entry per call, not per fix: a batch reads "at 6 12", two separate calls would read
        // "at 6", "at 12". This is what lets tests check batching.
        events.push_back("at");
        for (auto& fix : fixes) events.back() += format(" %.0f", metersBetween(home, fix->coordinate));
    }
    void locationManagerDidFailWithError(CLLocationManager&, const NSError& error) override { note("error %d", error.code()); }
    void locationManagerDidChangeAuthorizationStatus(CLLocationManager&, CLAuthorizationStatus now) override { note("status %d", now); }
    void locationManagerDidFinishDeferredUpdatesWithError(CLLocationManager&, const NSError& error) override {
        // No error is noted as -1, since 0 is itself a code here, for an unknown location.
        note("deferred %d", error ? error.code() : -1);
    }
    void locationManagerDidVisit(CLLocationManager&, const CLVisit&) override { note("visit"); }
    void locationManagerDidEnterRegion(CLLocationManager&, const std::shared_ptr<CLRegion>& r) override { note("enter %@", r->identifier); }
    void locationManagerDidExitRegion(CLLocationManager&, const std::shared_ptr<CLRegion>& r) override { note("exit %@", r->identifier); }
    void locationManagerMonitoringDidFailForRegion(CLLocationManager&, const std::shared_ptr<CLRegion>& r, const NSError& error) override {
        note("no %@ %d", r->identifier, error.code());
    }
    void locationManagerDidRangeBeacons(CLLocationManager&, const std::vector<CLBeacon>& all,
                                        const std::shared_ptr<CLBeaconRegion>&) override {
        note("beacons %d", all.size());
    }
    template <class... A>
    void note(const char* pattern, const A&... arguments) {
        events.push_back(format(pattern, arguments...));
    }
};

// Swallows the status call that follows the making of a manager, so that a test starts with an
// empty list. Tests that want to see that call use `make<Listener>()` instead.
std::shared_ptr<Listener> listen() {
    auto listener = make<Listener>();
    listener->heard();
    return listener;
}

struct Location : testing::Test {
    // Declared before `service`, so the world exists when the service is first fetched.
    SimulatedWorld world;
    LocationService& service = LocationService::current();
    void allowAtHome() {
        service.setAuthorization(kCLAuthorizationStatusAuthorizedAlways);
        service.moveTo(home);
    }
};

TEST(Distance, IsMeasuredAlongGreatCircles) {
    // One degree on a sphere with a radius of about 6,371 km. The next pair lies on both sides of
    // the date line, one degree apart and not 359; at 60° north that degree is half as long. The
    // third pair are opposite points of the globe, half a circumference apart.
    EXPECT_NEAR(metersBetween({0, 0}, {1, 0}), 111'195, 1);
    EXPECT_NEAR(metersBetween({60, 179.5}, {60, -179.5}), 55'597, 2);
    EXPECT_NEAR(metersBetween({10, 20}, {-10, -160}), 20'015'114, 2);
    EXPECT_NEAR(metersBetween(home, coordinateFrom(home, 0.5, 135)), 0.5, 1e-6);
    EXPECT_NEAR(courseBetween(home, coordinateFrom(home, 900, 250)), 250, 1e-6);
}

TEST_F(Location, StartingAsksOnceAndEveryManagerHearsTheAnswer) {
    auto first = listen(), second = listen();
    // Leaves the question open, so the time before the answer can be checked: stopping asks
    // nothing, two starts by different managers ask once, and the phone's fix is withheld although
    // it exists.
    service.answerToPrompt = LocationService::Answer::None;
    service.moveTo(home);
    first->manager->stopUpdatingLocation();
    EXPECT_EQ(service.prompts(), 0);
    first->manager->startUpdatingLocation();
    second->manager->startMonitoringVisits();
    EXPECT_EQ(service.prompts(), 1);
    EXPECT_EQ(first->heard(), Events{});
    EXPECT_FALSE(first->manager->location());

    // Answers the open question by hand. The first manager asked for updates and gets the fix from
    // before the answer; the second asked for visits and gets only the visit.
    service.setAuthorization(kCLAuthorizationStatusAuthorizedAlways);
    service.visit({home});
    EXPECT_EQ(first->heard(), (Events{"status 3", "at 0"}));
    EXPECT_EQ(second->heard(), (Events{"status 3", "visit"}));

    // 7 is no status and counts as denied, so both hear 2. The manager with updates also gets
    // error 1, denied; the fix and the visit after it reach nobody.
    service.setAuthorization(7);
    service.moveTo(north(50));
    service.visit({home});
    EXPECT_EQ(first->heard(), (Events{"status 2", "error 1"}));
    EXPECT_EQ(second->heard(), Events{"status 2"});
}

TEST_F(Location, WithoutAFixOrWithTheSwitchOffThereIsAnError) {
    auto listener = listen();
    listener->manager->startUpdatingLocation();
    // Starting asked the user, who allows by default, and the "always" permission came back. There
    // is no fix yet, hence error 0, location unknown.
    EXPECT_EQ(listener->heard(), (Events{"status 3", "error 0"}));
    service.setEnabled(false);
    // The phone goes on noting where it is while the switch is off. Turning it on again therefore
    // gives a fix without another move.
    service.moveTo(home);
    EXPECT_EQ(listener->heard(), Events{"error 1"});
    service.setEnabled(true);
    EXPECT_EQ(listener->heard(), Events{"at 0"});
}

TEST_F(Location, EachManagerGetsTheFixesThatItAskedFor) {
    allowAtHome();
    auto all = listen(), filtered = listen(), significant = listen();
    filtered->manager->distanceFilter = 10;
    all->manager->startUpdatingLocation();
    filtered->manager->startUpdatingLocation();
    significant->manager->startMonitoringSignificantLocationChanges();
    // The filter measures from the last fix told: 6 m from 0 is less than 10 and is left out of
    // the batch, 12 m passes. For significant changes 510 is more than 500 m from 0, but 900 is
    // only 390 m from 510.
    service.report({make<CLLocation>(north(6)), make<CLLocation>(north(12))});
    service.moveTo(north(510));
    // Nothing has been delivered so far, as no loop has turned. What was on its way, up to "at
    // 510", still arrives after the stop; 900 doesn't.
    all->manager->stopUpdatingLocation();
    service.moveTo(north(900));
    EXPECT_EQ(all->heard(), (Events{"at 0", "at 6 12", "at 510"}));
    EXPECT_EQ(filtered->heard(), (Events{"at 0", "at 12", "at 510", "at 900"}));
    EXPECT_EQ(significant->heard(), (Events{"at 0", "at 510"}));
}

TEST_F(Location, CallbacksComeOnTheThreadThatMadeTheManager) {
    allowAtHome();
    std::shared_ptr<Listener> listener;
    Thread::launch("worker", [&] {
        listener = make<Listener>();
        RunLoop::current().run();
    });
    // Gives the worker time to make the listener and enter its loop; before that `listener` is
    // null. The start then comes from the test's thread, but the fix must arrive on the worker.
    world.run(1s);
    listener->manager->startUpdatingLocation();
    world.run(1s);
    EXPECT_EQ(listener->thread, "worker");
}

TEST_F(Location, DeferredUpdatesComeInOneBatchAfterTheWayOrTheTime) {
    allowAtHome();
    auto listener = listen();
    auto& manager = *listener->manager;
    // Deferring before updates have started fails with 12, not updating. The second request, after
    // the start, holds: "at 0" was already on its way, 60 is kept back.
    manager.allowDeferredLocationUpdatesUntilTraveled(100, 60);
    manager.startUpdatingLocation();
    manager.allowDeferredLocationUpdatesUntilTraveled(100, 60);
    service.moveTo(north(60));
    EXPECT_EQ(listener->heard(), (Events{"deferred 12", "at 0"}));
    service.moveTo(north(120));
    // 120 m is beyond the 100 allowed, so both held fixes come in one call, and the end of the
    // deferral follows without an error.
    EXPECT_EQ(listener->heard(), (Events{"at 60 120", "deferred -1"}));

    manager.allowDeferredLocationUpdatesUntilTraveled(100, 60);
    service.moveTo(north(130));
    // This time the way is only 10 m, and the 60 seconds end the deferral. The last request is
    // cancelled at once, giving 15, and no "at" as nothing was held.
    world.run(61s);
    manager.allowDeferredLocationUpdatesUntilTraveled(100, 60);
    manager.disallowDeferredLocationUpdates();
    EXPECT_EQ(listener->heard(), (Events{"at 130", "deferred -1", "deferred 15"}));
}

TEST_F(Location, RegionsAreEnteredAndLeftForEveryManager) {
    allowAtHome();
    auto starter = listen(), other = listen();
    starter->manager->startMonitoringForRegion(make<CLCircularRegion>(home, 100, "home"));
    starter->manager->startMonitoringForRegion(make<CLCircularRegion>(north(5000), 100, "work"));
    // Takes the place of the "work" above, since the identifier is the same. Otherwise the move to
    // 5000 would be an entry, not an exit.
    starter->manager->startMonitoringForRegion(make<CLCircularRegion>(north(1000), 100, "work"));
    // 500 km is more than the largest radius of 400 km, so this one fails with 5, monitoring
    // failure.
    starter->manager->startMonitoringForRegion(make<CLCircularRegion>(home, 500'000, "country"));
    EXPECT_EQ(starter->heard(), Events{"no country 5"});
    // 99 is still within 100 m of home and 101 is not; 950 is within 100 m of 1000. All of it is
    // heard by `other`, which began none of the monitoring.
    for (double meters : {99, 101, 950, 5000}) service.moveTo(north(meters));
    EXPECT_EQ(other->heard(), (Events{"exit home", "enter work", "exit work"}));

    service.setAuthorization(kCLAuthorizationStatusAuthorizedWhenInUse);
    // Back inside "home", but "when in use" isn't enough for regions: no entry is told, and new
    // monitoring fails with 4.
    service.moveTo(home);
    other->manager->startMonitoringForRegion(make<CLCircularRegion>(home, 10, "bed"));
    EXPECT_EQ(other->heard(), (Events{"status 4", "no bed 4"}));
}

TEST_F(Location, ACrossingWaitsUntilTheApplicationHasAManager) {
    allowAtHome();
    // The listener and its manager die at the end of this statement; the region stays. The exit at
    // 200 m thus finds no manager and waits for the next one, which hears it after its status. The
    // one after that hears only its status, as a crossing is told once.
    listen()->manager->startMonitoringForRegion(make<CLCircularRegion>(home, 100, "home"));
    service.moveTo(north(200));
    world.run(1s);
    EXPECT_EQ(make<Listener>()->heard(), (Events{"status 3", "exit home"}));
    EXPECT_EQ(make<Listener>()->heard(), Events{"status 3"});
}

TEST_F(Location, BeaconsMakeRegionsAndAreRangedOnceASecond) {
    allowAtHome();
    auto listener = listen();
    // Without a minor number any will do: of the three beacons set later, the two with major 7
    // count and the one with 8 doesn't.
    const auto shop = make<CLBeaconRegion>(beaconId, 7, std::nullopt, "shop");
    listener->manager->startMonitoringForRegion(shop);
    listener->manager->startRangingBeaconsInRegion(shop);
    service.setBeaconsNearby({{beaconId, 8, 1}});
    // Ranging reports at 1 s with nothing found. The beacons appear at 1.5 s, which is an entry at
    // once, and the report at 2 s counts 2. Ranging then stops, yet monitoring goes on and tells
    // of the exit.
    world.run(1500ms);
    service.setBeaconsNearby({{beaconId, 7, 1}, {beaconId, 7, 2}, {beaconId, 8, 1}});
    world.run(1s);
    listener->manager->stopRangingBeaconsInRegion(shop);
    service.setBeaconsNearby({});
    world.run(5s);
    EXPECT_EQ(listener->heard(), (Events{"beacons 0", "enter shop", "beacons 2", "exit shop"}));
}

TEST(LocationAfterRelaunch, PermissionAndRegionsOutlastACrash) {
    for (int seed = 0; seed < seeds(10); ++seed) {
        const std::string folder = makeTemporaryFolder();
        {
            SimulatedWorld world(seed);
            NSFileManager::defaultManager().setHomeFolder(folder);
            LocationService::current().moveTo(home);
            auto listener = listen();
            listener->manager->startMonitoringForRegion(make<CLCircularRegion>(home, 100, "home"));
            // Lets the answer to the question arrive, so the permission is stored before the
            // crash.
            listener->heard();
            listener->manager->startMonitoringForRegion(make<CLBeaconRegion>(beaconId, 7, 65535, "shop"));
            // Killed with no turn of the loop since the second region was started, so it must have
            // been stored before `startMonitoringForRegion` returned.
            world.phone.kill();
        }
        SimulatedWorld world;
        NSFileManager::defaultManager().setHomeFolder(folder);
        auto listener = make<Listener>();
        LocationService::current().moveTo(north(200));
        EXPECT_EQ(listener->heard(), (Events{"status 3", "exit home"}));
        const auto regions = listener->manager->monitoredRegions();
        // The regions come sorted by identifier, so "shop" is second. 65535 is the largest 16-bit
        // number and must not come back as -1.
        ASSERT_EQ(regions.size(), 2u);
        EXPECT_EQ(dynamic_cast<CLBeaconRegion&>(*regions[1]).minor, 65535);
        EXPECT_TRUE(NSFileManager::defaultManager().remove(folder));
    }
}

TEST_F(Location, AFixComesBackFromAnArchive) {
    NSKeyedUnarchiver::setClass<CLLocation>({"CLLocation"});
    // Fractions such as 1000.25 and 1.5 are exact in binary, so the values can be compared for
    // equality.
    const auto fix = make<CLLocation>(home, 408, 12, 3, Date(1000.25), 90, 1.5);
    const auto back = NSKeyedUnarchiver::unarchivedObject(*NSKeyedArchiver::archivedData(fix))->object<CLLocation>();
    EXPECT_EQ(back->description(), fix->description());
    EXPECT_EQ(std::tuple(back->altitude, back->verticalAccuracy, back->timestamp), std::tuple(408., 3., Date(1000.25)));
}

TEST_F(Location, ATrackIsReplayedInItsOwnTime) {
    // The lone waypoint is left out because there is a track. The second time, with its offset of
    // two hours, is 10.5 s after the first. The third point has no time and is reached at walking
    // pace, 111 m in roughly 75 to 80 s.
    const auto track = trackFromGPX(Data(std::string(R"(<gpx xmlns="http://www.topografix.com/GPX/1/1"><wpt lat="1" lon="1"/><trk><trkseg>
        <trkpt lat="47.37" lon="8.54"><ele>408</ele><time>2016-05-01T10:00:00Z</time></trkpt>
        <trkpt lat="47.371" lon="8.54"><time>2016-05-01T12:00:10.5+02:00</time></trkpt>
        <trkpt lat="47.372" lon="8.54"/></trkseg></trk></gpx>)")));
    ASSERT_TRUE(track) << track.error().description();
    service.setAuthorization(kCLAuthorizationStatusAuthorizedWhenInUse);
    auto listener = listen();
    const Date start = Date::now();
    service.replay(*track);
    listener->manager->startUpdatingLocation();
    // Known before any loop has turned, since `replay` reports its first point itself.
    EXPECT_EQ(listener->manager->location()->altitude, 408);
    EXPECT_NEAR(listener->manager->location()->speed, 10.59, 0.01);
    // Just short of the 10.5 s at which the second point is due, even with the 10 ms that `heard`
    // adds.
    world.run(10400ms);
    EXPECT_EQ(listener->heard(), Events{"at 0"});
    world.run(75s);
    EXPECT_EQ(listener->heard(), Events{"at 111"});
    world.run(5s);
    EXPECT_EQ(listener->heard(), Events{"at 222"});

    std::vector<CMMotionActivity> found;
    // The walk began at 10.5 s, before the span asked for, but lasts into it and so is found; the
    // faster first leg isn't. At the last point the phone stands still.
    make<CMMotionActivityManager>()->queryActivityStartingFromDate(start + 20, Date::now(), mainQueue(),
                                                                   [&](auto& all, auto&) { found = all; });
    world.run(1s);
    ASSERT_EQ(found.size(), 2u);
    EXPECT_TRUE(found[0].walking);
    EXPECT_TRUE(found[1].stationary);
}

TEST(Track, IsWalkedBetweenDistantPoints) {
    // The leg of 20 s becomes 10 steps of 2 s, the one of 1 s stays whole, and the very long one
    // is capped at 1000 steps. Step 5 is halfway in time, place and elevation, and crosses the
    // date line the short way, at 180 and not at 0; either sign of 180 will do.
    const Track walked = withSteps({{{10, 179}, 0, 100}, {{20, -179}, 20, 200}, {{20, -179}, 21}, {{21, -179}, 1e9}});
    ASSERT_EQ(walked.size(), 1u + 10 + 1 + 1000);
    EXPECT_EQ(walked[5].seconds, 10);
    EXPECT_EQ(walked[5].elevation, 150);
    EXPECT_NEAR(walked[5].coordinate.latitude, 15, 1e-9);
    EXPECT_NEAR(std::abs(walked[5].coordinate.longitude), 180, 1e-9);
    EXPECT_EQ(walked[10].coordinate.longitude, -179);
    EXPECT_EQ(walked.back().seconds, 1e9);
}

TEST(Track, WhatIsNoTrackIsAnError) {
    // Besides broken XML and missing points or coordinates, these cover a latitude beyond 90,
    // "nan", which slips through a plain comparison with limits, and an entity that would expand
    // to a valid 1 if it were accepted.
    for (std::string text :
         {"", "no", "<gpx/>", "<gpx><wpt lat='1' lon='2'>", "<gpx><wpt lat='91' lon='2'/></gpx>", "<gpx><wpt lat='1'/></gpx>",
          "<gpx><wpt lat='nan' lon='2'/></gpx>", "<!DOCTYPE gpx [<!ENTITY a '1'>]><gpx><wpt lat='&a;' lon='2'/></gpx>"})
        EXPECT_FALSE(trackFromGPX(Data(text))) << text;
}

TEST_F(Location, MotionIsToldOnTheGivenQueueAndOnlyWithPermission) {
    auto& motion = MotionService::current();
    const auto manager = make<CMMotionActivityManager>();
    const auto queue = Queue::serial("motion");
    Events told;
    // Motion by itself asks for no permission; starting updates does. The speeds 1 and 1.2 are
    // both walking and give one entry in all.
    motion.moveAtSpeed(1);
    EXPECT_FALSE(motion.hasPrompted());
    manager->startActivityUpdatesToQueue(queue, [&](auto& activity) {
        EXPECT_TRUE(queue->isCurrent());
        told.push_back(activity.walking ? "walking" : "other");
    });
    EXPECT_TRUE(motion.hasPrompted());
    motion.moveAtSpeed(1.2);
    motion.moveAtSpeed(20);
    // From here the change to walking isn't told, and the query gives an empty list with error
    // 105, not authorized.
    motion.userAllows = false;
    motion.moveAtSpeed(1);
    manager->queryActivityStartingFromDate(Date::distantPast(), Date::now(), queue, [&](auto& all, auto& error) {
        told.push_back(format("%d, error %d", all.size(), error.code()));
    });
    manager->stopActivityUpdates();
    motion.userAllows = true;
    motion.moveAtSpeed(0);
    // The handlers run only now, after the stop; what was under way before it still arrives, while
    // the change to standing still doesn't.
    world.run(1s);
    EXPECT_EQ(told, (Events{"walking", "other", "0, error 105"}));
}

TEST_F(Location, WhatAMotionHandlerHoldsMayStopOtherManagersAsItDies) {
    const auto first = make<CMMotionActivityManager>(), second = make<CMMotionActivityManager>(), third = make<CMMotionActivityManager>();
    Events told;
    // The pointer is null, but a `shared_ptr` made with a deleter runs it all the same. The first
    // manager's handler becomes the sole owner, so stopping that manager destroys the handler,
    // which stops the second in the middle of the first's stop. The third, started last, must be
    // unharmed by this.
    std::shared_ptr<void> owner(nullptr, [&](void*) { second->stopActivityUpdates(); });
    second->startActivityUpdatesToQueue(mainQueue(), [&](auto&) { told.push_back("second"); });
    first->startActivityUpdatesToQueue(mainQueue(), [owner = std::move(owner)](auto&) {});
    third->startActivityUpdatesToQueue(mainQueue(), [&](auto&) { told.push_back("third"); });
    first->stopActivityUpdates();
    MotionService::current().moveAtSpeed(1);
    world.run(1s);
    EXPECT_EQ(told, Events{"third"});
}

}  // namespace
}  // namespace dulm
