#include <gmock/gmock.h>

#include <random>

#include "location_reporting/collectors/basic_location_collector.h"
#include "location_reporting/testing/collecting_world.h"
#include "location_reporting/triggers/trigger_regions.h"
#include "platform/storage/testing/folder.h"

namespace dulm {
using namespace testing;

namespace {

constexpr CLLocationCoordinate2D home{45, 8};

std::vector<std::shared_ptr<CLRegion>> monitored(CollectingWorld& world) { return world.service.managers().front()->monitoredRegions(); }

bool isRingAround(CollectingWorld& world, CLLocationCoordinate2D place) {
    for (auto& region : monitored(world))
        if (region->identifier == "ULRTriggerRegion.Inner") return static_cast<CLCircularRegion&>(*region).center == place;
    return false;
}

struct Triggers : Test {
    void start() {
        world.service.moveTo(home);
        EXPECT_TRUE(manager->startTriggers());
        fired();
        world.hits->take();
    }
    size_t fired() {
        world.run(1s);
        return std::exchange(world.delegate->triggers, {}).size();
    }

    CollectingWorld world;
    const std::shared_ptr<ULRTriggerManager> manager = world.component<ULRTriggerManager>();
};

/// Triggers and collector, joined as the library's manager joins them.
struct TrackedPhone : CollectingWorld {
    TrackedPhone(int seed, const std::string& folder, Date now) : CollectingWorld(seed, folder) {
        engine.setWallClock(now);
        delegate->onTrigger = [this] { collector->startCollecting(); };
        delegate->onLocation = [this] { triggers->maybeUpdateLocationRegionTriggersForLocation(delegate->locations.back(), false); };
    }
    const std::shared_ptr<ULRTriggerManager> triggers = component<ULRTriggerManager>();
    const std::shared_ptr<ULRBasicLocationCollector> collector = component<ULRBasicLocationCollector>();
};

}  // namespace

TEST(TriggerRing, GrowsWithSpeedAndMotion) {
    SimulatedWorld world;
    const struct {
        double speed;
        bool recent;
        CMMotionActivity motion;
        double largest, inner, outer;
    } cases[] = {
        {-1, false, {}, 1e5, 30, 75},
        {30, true, {}, 1e5, 500, 1250},
        {30, true, {}, 400, 400, 400},
        {20, true, {.startDate = {}, .automotive = true}, 1e5, 400, 1000},
        {20, false, {.startDate = {}, .automotive = true}, 1e5, 250, 625},
        {1, true, {.startDate = {}, .confidence = CMMotionActivityConfidenceLow, .automotive = true}, 1e5, 30, 75},
        {1, true, {.startDate = {}, .cycling = true}, 1e5, 100, 250},
        {20, true, {.startDate = {}, .walking = true}, 1e5, 100, 250},
    };
    for (auto& one : cases) {
        const auto fix = make<CLLocation>(home, 0, 5, -1, Date::now(), -1, one.speed);
        const auto ring = ULRRingAround(fix, {one.recent, make<ULRMotionActivity>(one.motion), one.largest});
        ASSERT_EQ(ring.size(), 5u);
        EXPECT_EQ(ring[0]->radius(), one.inner);
        EXPECT_EQ(ring[4]->radius(), one.outer);
    }

    const auto around = [](double latitude, double longitude) {
        return ULRRingAround(make<CLLocation>(CLLocationCoordinate2D{latitude, longitude}), {false, nullptr, 1e5});
    };
    EXPECT_NEAR(around(45, 8)[1]->center().latitude, 45.000945, 1e-9);
    EXPECT_NEAR(around(45, 8)[4]->center().longitude, 8 - 0.0013364, 1e-7);
    EXPECT_LT(around(0, 179.9999)[2]->center().longitude, -179.99);
    EXPECT_EQ(around(89.9999, 0).size(), 4u);
    EXPECT_EQ(around(90, 0).size(), 1u);
}

TEST_F(Triggers, LeavingTheRingTriggersAndMovesIt) {
    struct Monitor : ULRMonitor {
        void triggeredByLocationRegionAtLocation(const Fix&, const ULRRegionCrossings& what) override { crossings.push_back(what); }
        std::vector<ULRRegionCrossings> crossings;
    };
    const auto monitor = std::make_shared<Monitor>();
    world.delegate->itsMonitor = monitor;
    start();
    manager->maybeUpdateLocationRegionTriggersForLocation(sampleLocation(0.5, home), false);  // only a centre in the past is cached
    fired();
    world.service.moveTo(coordinateFrom(home, 25));
    EXPECT_EQ(fired(), 0u);

    const auto east = coordinateFrom(home, 60, 90);
    world.service.moveTo(east);
    EXPECT_EQ(fired(), 2u);
    EXPECT_THAT(world.hits->take(), ElementsAre("entered ULRTriggerRegion.E", "left ULRTriggerRegion.Inner", "moved by 60"));
    EXPECT_TRUE(isRingAround(world, east));
    EXPECT_FALSE(world.isReceiverOn());
    ASSERT_EQ(monitor->crossings.size(), 1u);
    EXPECT_EQ(monitor->crossings[0].triggerRegions.size(), 5u);
    EXPECT_EQ(monitor->crossings[0].exitedRegions.at(0)->identifier, "ULRTriggerRegion.Inner");
}

TEST_F(Triggers, OnlyAVisitNewerThanTheRingTriggers) {
    start();
    const Date arrival = Date::now() - 600;
    const auto cafe = coordinateFrom(home, 10);
    world.service.visit({cafe, 20, arrival});
    world.service.visit({cafe, 20});
    EXPECT_EQ(fired(), 0u);
    world.service.visit({cafe, 20, arrival, Date::now() - 1});
    EXPECT_EQ(fired(), 1u);
    EXPECT_THAT(world.hits->take(), ElementsAre("arrived 600 ago", "departed 1 ago", "visit"));
    EXPECT_TRUE(isRingAround(world, cafe));
}

TEST_F(Triggers, ABeaconThatComesAndGoesIsSilencedForAWhile) {
    manager->setBeaconRegionTriggersAllowed(true);
    start();
    const std::vector<CLBeacon> beacon = {{ULRBLEIBeaconUUID::velBeaconStandardIBeaconUUID()->uuid}};
    for (int crossing = 1; crossing <= 5; ++crossing) {
        world.service.setBeaconsNearby(crossing % 2 ? beacon : std::vector<CLBeacon>());
        EXPECT_EQ(fired(), crossing < 4 ? 1u : 0u) << crossing;
    }
    world.run(170s);
    EXPECT_EQ(monitored(world).size(), 5u);
    world.run(80s);
    EXPECT_EQ(monitored(world).size(), 6u);
}

TEST_F(Triggers, APauseTakesTheRingAwayUntilItIsResumed) {
    start();
    manager->pauseLocationRegionTriggers();
    manager->maybeUpdateLocationRegionTriggersForLocation(sampleLocation(0, home), false);
    fired();
    EXPECT_THAT(monitored(world), IsEmpty());
    manager->maybeUpdateLocationRegionTriggersForLocation(sampleLocation(0, home), true);
    manager->maybeUpdateLocationRegionTriggersForLocation(sampleLocation(5, {1, 1}), true);
    fired();
    EXPECT_TRUE(isRingAround(world, home));
}

TEST_F(Triggers, TheLastOfStopAndStartWinsAndLateFixesDoNotUndoAStop) {
    start();
    manager->stopTriggers();
    ASSERT_TRUE(manager->startTriggers());
    fired();
    EXPECT_TRUE(isRingAround(world, home));

    ASSERT_TRUE(world.workThread->performSynchronousBlock([&] {
        manager->stopTriggers();
        world.service.moveTo(coordinateFrom(home, 1000));
    }));
    world.run(1h);
    EXPECT_EQ(fired(), 0u);
    EXPECT_THAT(monitored(world), IsEmpty());
    EXPECT_EQ(UIApplication::sharedApplication().backgroundTasks(), 0u);

    world.service.capabilities = LocationService::Capabilities{.significantChanges = false};
    EXPECT_EQ(manager->startTriggers().error().code(), 1800);
    EXPECT_FALSE(manager->isStarted());
}

TEST_F(Triggers, AnAttemptWithoutAFreshFixEndsAfter45Seconds) {
    ASSERT_TRUE(manager->startTriggers());
    world.run(44s);
    world.service.report({make<CLLocation>(home, 0, 5, -1, Date::now() - 61)});
    world.run(500ms);
    EXPECT_TRUE(world.isReceiverOn());
    EXPECT_TRUE(isRingAround(world, home));
    EXPECT_EQ(fired(), 0u);
    EXPECT_FALSE(world.isReceiverOn());
}

TEST_F(Triggers, AHeartbeatWithoutPermissionDoesNotSwallowTheFirstFix) {
    world.service.setAuthorization(kCLAuthorizationStatusNotDetermined);
    start();
    world.run(121s);
    EXPECT_EQ(fired(), 1u);
    world.service.setAuthorization(kCLAuthorizationStatusAuthorizedAlways);
    EXPECT_GE(fired(), 1u);
    EXPECT_TRUE(isRingAround(world, home));
}

TEST_F(Triggers, ACrossingWithoutPermissionDoesNotSwallowTheNextChange) {
    start();
    ASSERT_TRUE(world.workThread->performSynchronousBlock([&] {
        world.service.moveTo(coordinateFrom(home, 60));
        world.service.setAuthorization(kCLAuthorizationStatusNotDetermined);
    }));
    EXPECT_GE(fired(), 1u);
    world.service.moveTo(coordinateFrom(home, 1000));
    world.service.setAuthorization(kCLAuthorizationStatusAuthorizedAlways);
    fired();
    EXPECT_THAT(world.hits->take(), Contains("change"));
}

TEST_F(Triggers, ARingLeftWithoutBackgroundTimeCatchesUpAtTheNextHeartbeat) {
    start();
    const auto away = coordinateFrom(home, 400);
    UIApplication::sharedApplication().grantsBackgroundTime = false;
    world.service.moveTo(away);
    EXPECT_EQ(fired(), 0u);
    UIApplication::sharedApplication().grantsBackgroundTime = true;
    world.run(117s);
    EXPECT_TRUE(isRingAround(world, home));
    world.run(2s);
    EXPECT_EQ(fired(), 1u);
    EXPECT_TRUE(isRingAround(world, away));
}

TEST(TriggersOverADay, APhoneThatLiesStillWakesOnlyForItsHeartbeats) {
    for (const auto& [inBackground, interval] : {std::pair(false, 120.0), std::pair(true, 600.0)}) {
        TrackedPhone phone(1, "", Date(455e6));
        phone.service.moveTo(home);
        ASSERT_TRUE(phone.triggers->startTriggers());
        if (inBackground) phone.runOutOfBackgroundTime();
        phone.run(1300s);
        phone.delegate->triggers.clear();
        phone.hits->take();

        phone.run(inBackground ? 24h : 1h);
        const auto& times = phone.delegate->triggers;
        ASSERT_EQ(times.size(), inBackground ? 144u : 30u);
        for (size_t i = 1; i < times.size(); ++i) EXPECT_NEAR(times[i] - times[i - 1], interval, 0.01);
        EXPECT_THAT(phone.hits->take(), Each(AnyOf("heartbeat", "accurate after 0")));
    }
}

TEST(TriggersOverADay, EveryDepartureIsNoticedAndEveryRunEnds) {
    for (int seed = 0; seed < seeds(6); ++seed) {
        const TemporaryFolder folder;
        std::mt19937 random(seed);
        CLLocationCoordinate2D place = home;
        Date now(455e6);
        for (int launch = 0; launch < 3; ++launch) {
            TrackedPhone phone(seed, folder.path, now);
            const auto move = [&] {
                place = coordinateFrom(place, 35 + random() % 700, random() % 360);
                phone.delegate->triggers.clear();
                phone.hits->take();
                const Date departure = Date::now();
                phone.service.moveTo(place, random() % 2 ? 5 : 150);
                phone.run(46s);
                EXPECT_FALSE(phone.isReceiverOn());
                const auto hits = phone.hits->take();
                const auto& times = phone.delegate->triggers;
                return std::ssize(times) > std::count(hits.begin(), hits.end(), "heartbeat") && times.front() == departure;
            };
            EXPECT_EQ(move(), launch > 0);  // by the ring of the last launch
            ASSERT_TRUE(phone.triggers->startTriggers());
            if (random() % 2) phone.runOutOfBackgroundTime();
            phone.run(50s);

            for (int step = 0; step < 8; ++step) {
                if (const auto trouble = random() % 8; trouble < 2) {
                    if (trouble == 0) phone.service.setAuthorization(kCLAuthorizationStatusDenied);
                    if (trouble == 1) UIApplication::sharedApplication().grantsBackgroundTime = false;
                    EXPECT_FALSE(move());
                    phone.service.setAuthorization(kCLAuthorizationStatusAuthorizedAlways);
                    UIApplication::sharedApplication().grantsBackgroundTime = true;
                    phone.run(1250s);  // a heartbeat finds the phone again
                }
                ASSERT_TRUE(move());
                ASSERT_TRUE(isRingAround(phone, place));
                EXPECT_EQ(UIApplication::sharedApplication().backgroundTasks(), 0u);
                phone.run(std::chrono::seconds(random() % 1500));
            }
            EXPECT_THAT(phone.delegate->locations, Not(IsEmpty()));
            now = Date::now() + 600;
            phone.phone.kill();
        }
    }
}

// Bursts

namespace {

struct Bursts : CollectingWorld {
    explicit Bursts(const std::string& folder = "", double later = 0) : CollectingWorld(1, folder) {
        engine.setWallClock(Date::now() + later);
        NSNotificationCenter::defaultCenter().addObserver(std::nullopt, nullptr, nullptr, [this](auto& notification) {
            expirations += notification.name == ULRManagerBurstRequestExpirationNotification;
            cancellations += notification.name == ULRManagerBurstRequestCancellationNotification;
        });
        manager = component<ULRBurstManager>();
    }
    int64_t ask(double duration, double interval) { return manager->reportingBurstWithDuration(duration, interval).error().code(); }

    std::shared_ptr<ULRBurstManager> manager;
    int expirations = 0, cancellations = 0;
};

}  // namespace

TEST(Burst, IsRefusedForAReason) {
    Bursts world;
    EXPECT_EQ(world.ask(120, 60), 6000);
    world.manager->startBursts();
    EXPECT_EQ(world.ask(119.9, 1), 6001);
    EXPECT_EQ(world.ask(NAN, 60), 6001);
    EXPECT_EQ(world.ask(7200, 600.5), 6002);
    UIDevice::current().setBattery(0.15F, UIDeviceBatteryStateUnplugged);
    EXPECT_EQ(world.ask(120, 60), 6004);
    UIDevice::current().setBattery(0.05F, UIDeviceBatteryStateCharging);
    EXPECT_EQ(world.ask(7200, 600), 0);
    for (const auto status : {kCLAuthorizationStatusAuthorizedWhenInUse, kCLAuthorizationStatusNotDetermined}) {
        world.service.setAuthorization(status);
        EXPECT_EQ(world.ask(120, 60), 6003);
    }
    EXPECT_EQ(world.manager->burstRequests().size(), 1u);
}

TEST(Burst, TriggersAtTheShortestIntervalUntilTheLastRequestExpires) {
    Bursts world;
    const Date start = Date::now();
    world.manager->startBursts();
    world.ask(400, 100);
    world.ask(130, 60);
    world.run(10min);
    EXPECT_THAT(world.delegate->triggers, ElementsAre(start, start + 60, start + 120, start + 220, start + 320));
    EXPECT_EQ(world.expirations, 2);
    EXPECT_FALSE(world.isReceiverOn());
    EXPECT_EQ(UIApplication::sharedApplication().backgroundTasks(), 0u);
}

TEST(Burst, GoesOnWhenTheClockIsSetBack) {
    Bursts world;
    world.manager->startBursts();
    world.ask(600, 60);
    world.run(1s);
    world.engine.setWallClock(Date::now() - 3600);
    world.run(5min);
    EXPECT_EQ(world.delegate->triggers.size(), 6u);
}

TEST(Burst, OutlastsTheProgramButNotTheBattery) {
    const TemporaryFolder folder;
    {
        Bursts world(folder.path);
        world.manager->startBursts();
        world.ask(120, 60);
        world.ask(7200, 60);
        world.manager->cancelReportingBurst(*world.manager->reportingBurstWithDuration(7200, 60));
        world.run(1s);
        world.phone.kill();
    }
    Bursts world(folder.path, 200);
    world.manager->startBursts();
    world.run(1s);
    EXPECT_EQ(world.expirations, 1);
    EXPECT_TRUE(world.isReceiverOn());

    world.runOutOfBackgroundTime();
    EXPECT_FALSE(world.isReceiverOn());
    world.ask(120, 60);
    world.run(1s);
    EXPECT_TRUE(world.isReceiverOn());
    UIDevice::current().setBattery(0.1F, UIDeviceBatteryStateUnplugged);
    world.run(5s);
    EXPECT_EQ(world.cancellations, 2);
    EXPECT_TRUE(world.manager->burstRequests().empty());
    EXPECT_FALSE(world.isReceiverOn());
}

}  // namespace dulm
