/*
 * Tests the basic, deferred and visit collectors and the beacon scanner against a simulated world.
 * A test creates a component through the world, feeds it fixes, visits, beacons or errors, and
 * moves time on with run, so that timers and posted work take effect. It then compares what the
 * delegate received and checks that receiver, background tasks and observed work are gone. As time
 * moves only in these steps, their exact lengths matter: many checks sit just before and just
 * after a limit.
 */
#include <gmock/gmock.h>

#include "location_reporting/collectors/basic_location_collector.h"
#include "location_reporting/collectors/deferred_location_collector.h"
#include "location_reporting/testing/collecting_world.h"
#include "platform/bluetooth/testing/memory_air.h"
#include "platform/system/bundle.h"

namespace dulm {
using namespace testing;

namespace {

constexpr CLLocationCoordinate2D home{45, 8};

// Lets deliveries arrive, then empties the delegate's list, so each call returns only what came
// since the one before. It moves time on by a tenth of a second.
std::vector<double> accuraciesCollected(CollectingWorld& world) {
    world.run(100ms);
    std::vector<double> accuracies;
    for (auto& location : std::exchange(world.delegate->locations, {})) accuracies.push_back(location->horizontalAccuracy());
    return accuracies;
}

// The age is in seconds, and a negative one gives a fix from the future.
std::shared_ptr<CLLocation> fixOf(double accuracy, double age = 0, double speed = 1.4, double metersAway = 0) {
    return make<CLLocation>(coordinateFrom(home, metersAway), 0, accuracy, -1, Date::now() - age, 0, speed);
}

}  // namespace

TEST(BasicCollector, ARunEndsWhenNothingBetterIsToBeExpected) {
    // The pairs 21 and 20, and 81 and 80, mark the two limits of being accurate enough, with GPS
    // and without. A lone 80 m fix at second 2 with GPS waits 15 seconds and ends at 17. Neither
    // the equal 50 nor the worse 90 prolongs that wait, yet 90 is reported because it is newest.
    // In the last case the fix at second 40 would allow waiting until 55, but the 45 second limit
    // comes first.
    const struct {
        std::map<int, double> accuracyAtSecond;
        bool gps;
        int end;
        std::vector<double> reported;
    } cases[] = {
        {{}, true, 45, {}},
        {{{2, -1}}, true, 45, {}},
        {{{2, 21}, {3, 20}}, true, 3, {20}},
        {{{2, 80}}, true, 17, {80}},
        {{{2, 81}, {3, 80}}, false, 3, {80}},
        {{{2, 50}, {10, 50}, {12, 90}}, true, 17, {90}},
        {{{10, 90}, {20, 80}, {30, 70}, {40, 60}}, true, 45, {60}},
    };
    for (auto& one : cases) {
        CollectingWorld world;
        const auto collector = world.component<ULRBasicLocationCollector>();
        collector->setGPSAllowed(one.gps);
        collector->startCollecting();
        world.run(100ms);
        int second = 0;
        // The bound of 60 stops the loop if a run never ends; the check of the second then fails.
        while (collector->isCollecting() && ++second < 60) {
            // Fixes come 10 ms before the end of a step. One at second 2 arrives at 2.09 after the
            // start, so its timer is due at 17.09, just inside the step that ends at 17.1.
            world.run(990ms);
            if (one.accuracyAtSecond.contains(second)) world.service.moveTo(home, one.accuracyAtSecond.at(second));
            world.run(10ms);
        }
        EXPECT_EQ(second, one.end);
        EXPECT_EQ(accuraciesCollected(world), one.reported);
        EXPECT_FALSE(world.isReceiverOn());
    }
}

TEST(BasicCollector, RunsLieTwoMinutesApartEvenAfterARefusedOne) {
    CollectingWorld world;
    const auto collector = world.component<ULRBasicLocationCollector>();
    world.service.moveTo(home);
    // A last start in the future must not block the next run. The error expected below shows that
    // the run got as far as asking for background time.
    ULRLocationCollector::setLastCollectionStartDate(Date::now() + 1000);
    UIApplication::sharedApplication().grantsBackgroundTime = false;
    collector->startCollecting();
    world.run(119s);
    EXPECT_THAT(world.hits->take(), ElementsAre("error 1851"));
    UIApplication::sharedApplication().grantsBackgroundTime = true;
    collector->startCollecting();
    // The refused run counts as the last start, and just over 119 seconds have passed since, so
    // this one is too early. The burst that follows ignores the pause.
    EXPECT_THAT(accuraciesCollected(world), IsEmpty());
    collector->startCollectingForBurst();
    EXPECT_THAT(accuraciesCollected(world), ElementsAre(5));
    world.run(121s);
    collector->startCollecting();
    EXPECT_THAT(accuraciesCollected(world), ElementsAre(5));
}

TEST(BasicCollector, WhatCutsARunShortDecidesWhetherItsFixIsReported) {
    using Collector = ULRBasicLocationCollector;
    // The number is how many locations are reported. A denial or a reduced authorization ends the
    // run but keeps the fix in hand; an abort or the end of background time loses it.
    const std::pair<void (*)(CollectingWorld&, Collector&), size_t> cases[] = {
        {[](CollectingWorld& world, Collector&) { world.service.fail(kCLErrorDenied); }, 1},
        {[](CollectingWorld& world, Collector&) { world.service.setAuthorization(kCLAuthorizationStatusAuthorizedWhenInUse); }, 1},
        {[](CollectingWorld&, Collector& collector) { EXPECT_TRUE(collector.abortCollecting()); }, 0},
        {[](CollectingWorld& world, Collector&) { world.run(5s); }, 0},  // the background time runs out
    };
    for (auto& [cut, reported] : cases) {
        CollectingWorld world;
        const auto collector = world.component<Collector>();
        UIApplication::sharedApplication().enterBackground();
        // Leaves 3 seconds of background time. The run uses 2 of them before the cut, so the 5
        // seconds in the last case go past the end.
        world.run(UIApplication::backgroundTimeLimit - 3s);
        // At 100 m the fix is usable but not accurate enough to end the run by itself.
        world.service.moveTo(home, 100);
        collector->startCollecting();
        world.run(1s);
        // Neither of these two errors may end the run, and together they lead to a single report.
        world.service.fail(kCLErrorLocationUnknown);
        world.service.fail(kCLErrorDeferredFailed);
        world.run(1s);
        EXPECT_TRUE(collector->isCollecting());
        EXPECT_THAT(world.hits->take(), ElementsAre("error 1850"));
        cut(world, *collector);
        EXPECT_EQ(accuraciesCollected(world).size(), reported);
        EXPECT_FALSE(collector->isCollecting() || world.isReceiverOn());
    }
}

TEST(BasicCollector, LettingGoOfItInARunLeavesNothingRunning) {
    CollectingWorld world;
    auto collector = world.component<ULRBasicLocationCollector>();
    collector->startCollecting();
    world.run(1s);
    // Time is not moved on before the checks, so the cleanup has to happen as the collector is
    // destroyed.
    collector = nullptr;
    EXPECT_FALSE(world.isReceiverOn());
    EXPECT_EQ(UIApplication::sharedApplication().backgroundTasks(), 0u);
    // Without a running work thread no collector can be made, and the result is null.
    world.workThread->stop();
    EXPECT_EQ(world.component<ULRBasicLocationCollector>(), nullptr);
}

// Deferred

namespace {

struct Deferring : CollectingWorld {
    Deferring() {
        collector->setDeferredLocationCollectorAllowed(true);
        collector->startCollecting();
        run(1s);
    }
    std::vector<double> take(const CLLocations& fixes) {
        service.report(fixes);
        return accuraciesCollected(*this);
    }
    // Initialized after the base class and before the constructor's body, which already uses it.
    const std::shared_ptr<ULRDeferredLocationCollector> collector = component<ULRDeferredLocationCollector>();
};

}  // namespace

TEST(DeferredCollector, ThinsABatchToItsBestFixes) {
    // In the second batch 40 and 60 stay while the last fix, 80, goes. A negative accuracy marks
    // an invalid position and is never kept.
    const std::pair<std::vector<double>, std::vector<double>> cases[] = {
        {{50, 15, 18, 60}, {15}},
        {{50, 40, 70, 60, 90, 80}, {40, 60}},
        {{10, -1, 15}, {10}},
    };
    for (auto& [given, kept] : cases) {
        Deferring world;
        CLLocations batch;
        // The size is read before the fix is added, so the oldest comes first: a batch of four is
        // 120, 90, 60 and 30 seconds old.
        for (const double accuracy : given) batch.push_back(fixOf(accuracy, 30.0 * double(given.size() - batch.size())));
        EXPECT_EQ(world.take(batch), kept);
    }
}

TEST(DeferredCollector, DefersOnlyAtAWalkingPace) {
    // The expected distances agree with the speed times 900 seconds, cut down to a multiple of 20
    // and no less than 40. So 1.5 gives 1350 and then 1340, 7.99 gives 7191 and then 7180, and
    // 0.03 gives 27 and then 40. At a speed of 8, or with ten fixes at rest, nothing is deferred
    // and the receiver goes off.
    const struct {
        double speed;
        size_t fixes;
        std::vector<double> meters;
    } cases[] = {{1.5, 1, {1340}}, {0.03, 1, {40}}, {7.99, 1, {7180}}, {8, 1, {}}, {0, 9, {40}}, {0, 10, {}}};
    for (auto& one : cases) {
        Deferring world;
        world.take(CLLocations(one.fixes, fixOf(5, 0, one.speed)));
        EXPECT_EQ(world.delegate->deferrals, one.meters);
        EXPECT_EQ(world.isReceiverOn(), !one.meters.empty());
    }
    Deferring world;
    ULRMotionActivityManager::setMotionActivityPromptAllowed(true);
    MotionService::current().begin({.startDate = Date::now() - 1, .automotive = true});
    // A speed of 3 alone would allow deferring, so it is the automotive activity that ends the
    // run.
    world.take({fixOf(5, 0, 3)});
    EXPECT_FALSE(world.collector->isCollecting());
}

TEST(DeferredCollector, GoesOnFromSleepToSleepForAQuarterOfAnHour) {
    Deferring world;
    EXPECT_THAT(world.take({fixOf(5)}), ElementsAre(5));
    world.engine.deviceSleeps(500s);
    // The fix of 4 m is the most accurate but is left out; it lies only 100 m from the first one.
    // The later fix, one metre on from the last, is not reported either.
    EXPECT_THAT(world.take({fixOf(4, 400, 1.4, 100), fixOf(6, 200, 1.4, 700), fixOf(7, 0, 1.4, 1300)}), ElementsAre(6, 7));
    EXPECT_THAT(world.take({fixOf(5, 0, 1.4, 1301)}), IsEmpty());
    EXPECT_EQ(world.delegate->deferrals.size(), 2u);
    EXPECT_THAT(world.delegate->lastLocations, IsEmpty());

    world.engine.deviceSleeps(500s);
    // About 1000 seconds have passed since the start, more than a quarter of an hour. This fix is
    // therefore reported and ends the run, and it is also handed over as the last location.
    EXPECT_THAT(world.take({fixOf(8, 0, 1.4, 2700)}), ElementsAre(8));
    EXPECT_FALSE(world.isReceiverOn());
    EXPECT_EQ(world.delegate->lastLocations.at(0)->horizontalAccuracy(), 8);
}

TEST(DeferredCollector, EndsAfterSilenceAndWithoutAWordWhenSwitchedOff) {
    {
        Deferring world;
        world.take({fixOf(5, -10)});  // from the future: good only as a fallback
        // Together with the tenths spent in the helper this makes 29.2 seconds since the fix, and
        // nothing may have come yet. One second more brings the fallback.
        world.run(29s);
        EXPECT_THAT(accuraciesCollected(world), IsEmpty());
        world.run(1s);
        EXPECT_THAT(accuraciesCollected(world), ElementsAre(5));
        EXPECT_FALSE(world.isReceiverOn());
    }
    Deferring world;
    world.collector->setDeferredLocationCollectorAllowed(false);
    // Long enough that a pause between runs cannot be what keeps the next start from working.
    world.run(200s);
    world.collector->startCollecting();
    world.run(1s);
    EXPECT_FALSE(world.isReceiverOn());
    EXPECT_THAT(world.delegate->lastLocations, IsEmpty());
}

// Visits

TEST(VisitCollector, ReportsAnArrivalOnce) {
    CollectingWorld world;
    const auto collector = world.component<ULRVisitCollector>();
    // Writes each location as the number of its source, with a plus if it has a power reading.
    // "12+" thus means two locations, the second with a reading.
    const auto reported = [&](const CLVisit& visit) {
        world.run(1s);
        world.service.visit(visit);
        world.run(1s);
        std::string what;
        for (auto& location : std::exchange(world.delegate->locations, {}))
            what += format("%d%@", int(location->source), location->powerReading ? "+" : "");
        return what;
    };
    const CLVisit arrival{home, 30, Date::now() - 600};
    const CLVisit stay{home, 30, arrival.arrivalDate, Date::now()};
    collector->startCollecting();
    // A visit without an arrival date reports nothing.
    EXPECT_EQ(reported({home, 30}), "");
    EXPECT_EQ(reported(arrival), "1");
    // The arrival was reported before, so only the departure follows. When the same stay comes
    // again, both are reported, as the departure closed the visit.
    EXPECT_EQ(reported(stay), "2+");
    EXPECT_EQ(reported(stay), "12+");
    EXPECT_EQ(reported(arrival), "1");

    // Stopping and starting in one block on the work thread leaves no room for other work in
    // between.
    ASSERT_TRUE(world.workThread->performSynchronousBlock([&] {
        collector->stopCollecting();
        collector->startCollecting();
    }));
    EXPECT_EQ(reported(arrival), "");
    EXPECT_EQ(reported(arrival), "1");
    collector->setVisitCollectorAllowed(false);
    EXPECT_EQ(reported(stay), "");
    collector->setVisitCollectorAllowed(true);
    collector->stopCollecting();
    EXPECT_EQ(reported(stay), "");
    collector->startCollecting();
    EXPECT_EQ(reported(stay), "12+");
}

// Beacons

namespace {

struct Scanner : Test {
    Scanner() {
        // Set before the scanner is made, because its setUp creates the Bluetooth manager and
        // reads the state at once.
        BluetoothRadio::setCurrent(air->radio("phone"));
        NSBundle::mainBundle().backgroundModes = {"bluetooth-central"};
        scanner = world.component<ULRBLEScanner>();
        scanner->setBLEScannerAllowed(true);
    }
    void placeBeacons(uint16_t count) {
        std::vector<CLBeacon> beacons;
        // The beacons differ only in the minor number, which is enough to count as different ones.
        for (uint16_t minor = 0; minor < count; ++minor)
            beacons.push_back({ULRBLEIBeaconUUID::velBeaconStandardIBeaconUUID()->uuid, 1, minor});
        world.service.setBeaconsNearby(beacons);
    }
    void startAnew() {
        // Just over the 30 seconds that must lie between two scans. The half second after the
        // start keeps later checks off the exact moments of the timers.
        world.run(31s);
        scanner->startScanning();
        world.run(500ms);
    }

    const std::shared_ptr<MemoryAir> air = make<MemoryAir>();
    CollectingWorld world;
    std::shared_ptr<ULRBLEScanner> scanner;
};

}  // namespace

TEST_F(Scanner, HowLongAScanTakesDependsOnWhatItHears) {
    // Pairs of beacons and seconds. With none the scan is still on at 6.5 seconds and over at 7.5;
    // with 14 it takes the full 15; the fifteenth beacon ends it almost at once.
    for (const auto& [beacons, length] : {std::pair(0, 7), std::pair(14, 15), std::pair(15, 1)}) {
        placeBeacons(uint16_t(beacons));
        startAnew();
        world.run(std::chrono::seconds(length - 1));
        EXPECT_TRUE(scanner->isScanning());
        world.run(1s);
        EXPECT_FALSE(scanner->isScanning());
        EXPECT_EQ(world.delegate->scans.back().size(), size_t(beacons));
        EXPECT_THAT(world.observer->currentWorkIdentifiers(), IsEmpty());
        // Too soon after the last start, which lies at most 15.5 seconds back, so nothing may
        // begin.
        scanner->startScanning();
        EXPECT_FALSE(scanner->isScanning());
    }
    // Ranging tells no transmission power, and the value that stands for unknown is delivered.
    EXPECT_EQ((*world.delegate->scans.back().begin())->transmissionPower, 256);
}

TEST_F(Scanner, KeepsOnlyAdvertisementsThatMakeSense) {
    // The identifier is the first letter of the name, repeated 16 times. That is how the check
    // below recognizes the one sighting that may remain.
    const auto advertise = [&](const char* name, const char* service, std::string head) {
        air->radio(name)->advertise(
            {.name = name, .services = {"ffe4"}, .serviceData = {{service, Data(head + std::string(16, *name))}}, .signalStrength = -71});
    };
    advertise("good", "ffe4", {0, 0, -20});
    advertise("ephemeral", "ffe4", {0x40, 0, -20});
    advertise("impossible power", "feaa", {0, -128});
    startAnew();
    world.run(5s);
    // At 5.5 seconds the scan refuses to stop; at 8.5 it is past its first 7 and agrees.
    EXPECT_FALSE(scanner->stopScanningEarly());
    world.run(3s);
    EXPECT_TRUE(scanner->stopScanningEarly());
    world.run(10ms);
    ASSERT_EQ(world.delegate->scans.at(0).size(), 1u);
    const auto sighting = *world.delegate->scans[0].begin();
    EXPECT_EQ(sighting->uuid->bytes(), Data(std::string(16, 'g')));
    EXPECT_EQ(std::pair(sighting->rssi, sighting->transmissionPower), (std::pair<int64_t, int64_t>(-71, 0)));
}

TEST_F(Scanner, AScanThatLosesItsTimeOrItsOwnerLeavesNothingBehind) {
    auto& application = UIApplication::sharedApplication();
    placeBeacons(1);
    application.enterBackground();
    // Leaves 3 seconds of background time. The beacon nearby would keep the scan going for 15, so
    // its end between 2 and 4 seconds comes from the time running out.
    world.run(UIApplication::backgroundTimeLimit - 3s);
    scanner->startScanning();
    world.run(2s);
    EXPECT_TRUE(scanner->isScanning());
    world.run(2s);
    EXPECT_FALSE(scanner->isScanning());
    EXPECT_THAT(world.observer->currentWorkIdentifiers(), IsEmpty());

    application.enterForeground();
    startAnew();
    EXPECT_TRUE(scanner->isScanning());
    scanner = nullptr;
    world.run(1s);
    EXPECT_THAT(world.observer->currentWorkIdentifiers(), IsEmpty());
    EXPECT_EQ(application.backgroundTasks(), 0u);
    // Covers both scans: neither the one that ran out of time nor the one whose owner let go may
    // deliver.
    EXPECT_THAT(world.delegate->scans, IsEmpty());
}

TEST_F(Scanner, ARadioSwitchedOffDeliversAndAScannerSwitchedOffDoesNot) {
    placeBeacons(1);
    startAnew();
    world.run(2s);
    air->radio("phone")->setPoweredOn(false);
    world.run(1s);
    EXPECT_EQ(world.delegate->scans.size(), 1u);
    // startScanning accepts a radio that is off, but beginScan then returns the state to Idle.
    startAnew();
    EXPECT_FALSE(scanner->isScanning());

    air->radio("phone")->setPoweredOn(true);
    startAnew();
    EXPECT_TRUE(scanner->isScanning());
    scanner->setBLEScannerAllowed(false);
    // Moves time on by more than the pause and tries to start, so neither the discarded scan nor a
    // new one can deliver late without being noticed.
    startAnew();
    EXPECT_EQ(world.delegate->scans.size(), 1u);
    EXPECT_THAT(world.observer->currentWorkIdentifiers(), IsEmpty());
}

}  // namespace dulm
