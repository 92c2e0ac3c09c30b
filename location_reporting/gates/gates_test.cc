/*
 * Exercises the gates to location, motion and Bluetooth, with the motion collector and the power
 * observer, against simulated system services. A test typically gives a manager the shared
 * Listener as its delegate, sets up the simulated service, makes calls and lets the world's time
 * run so that queued answers arrive. Reading what was heard also clears it, and the list of work
 * shows only the present moment, so the order of calls and checks matters. Leave to prompt is a
 * static switch on the manager classes, not a setting of one manager.
 */
#include <gmock/gmock.h>

#include "location_reporting/gates/bluetooth_manager.h"
#include "location_reporting/gates/location_manager.h"
#include "location_reporting/gates/motion_collector.h"
#include "location_reporting/gates/power_observer.h"
#include "location_reporting/testing/reporting_world.h"
#include "platform/bluetooth/testing/memory_air.h"
#include "platform/location/location_service.h"
#include "platform/system/device.h"

namespace dulm {
using namespace testing;

namespace {

// Serves as the delegate of all three managers and turns each call into a short text, so one list
// shows the order of events across them.
struct Listener : ULRLocationManagerDelegate, ULRMotionActivityManagerDelegate, ULRBluetoothManagerDelegate {
    using Location = ULRLocationManager;
    void deniedLocationServicesPromptFromLocationManager(Location&) override { note("denied"); }
    void locationManagerDidFailWithError(Location&, const NSError& error) override { note(format("failed %d", error.code())); }
    void locationManagerMonitoringDidFailForRegion(Location&, const std::shared_ptr<CLRegion>& region, const NSError& error) override {
        note(format("monitoring %@ %d", region->identifier, error.code()));
    }
    void locationManagerRangingBeaconsDidFailForRegion(Location&, const std::shared_ptr<CLBeaconRegion>&, const NSError& error) override {
        note(format("ranging %d", error.code()));
    }
    void locationManagerDidUpdateLocations(Location&, const CLLocations&) override { note("fix"); }
    void allowedMotionActivityPromptFromMotionActivityManager(ULRMotionActivityManager&) override { note("allowed"); }
    void deniedMotionActivityPromptFromMotionActivityManager(ULRMotionActivityManager&) override { note("denied"); }
    void centralManagerDidUpdateState(ULRBluetoothManager& manager) override { note(format("state %d", manager.state())); }
    void centralManagerDidDiscoverPeripheral(ULRBluetoothManager&, const std::shared_ptr<CBPeripheral>&,
                                             const CBAdvertisement& what) override {
        note(format("%@", what.localName));
    }

    // The extra job runs while the manager is still delivering its call, which lets a test look at
    // state that exists only then.
    void note(std::string event) {
        heard.push_back(std::move(event));
        if (alsoDo) alsoDo();
    }
    std::vector<std::string> heard;
    Job alsoDo;
};

struct Gates : Test {
    // Runs two seconds so that queued answers come in, then empties the list. Each check therefore
    // sees only what came since the one before.
    std::vector<std::string> heard() {
        world.run(2s);
        return std::exchange(listener->heard, {});
    }
    std::vector<std::string> work() { return world.observer->currentWorkIdentifiers(); }

    std::shared_ptr<ULRLocationManager> locationManager() {
        const auto manager = ULRLocationManager::create(world.observer);
        manager->setDelegate(listener);
        return manager;
    }
    std::shared_ptr<ULRMotionActivityManager> motionManager() {
        const auto manager = make<ULRMotionActivityManager>();
        manager->delegate = listener;
        return manager;
    }
    // Notes its result in the same list as the delegate's calls, so their order can be checked.
    // Code 0 stands for no error.
    void query(ULRMotionActivityManager& manager) {
        manager.queryActivityStartingFromDate(Date::now() - 60, Date::now(), [this](auto& found, auto& error) {
            listener->note(format("%d found, error %d", found.size(), error.code()));
        });
    }

    const std::shared_ptr<MemoryAir> air = make<MemoryAir>();
    ReportingWorld world;
    std::shared_ptr<Listener> listener = std::make_shared<Listener>();
    const std::shared_ptr<CLBeaconRegion> door = make<CLBeaconRegion>("68753A44-4D6F-1226-9C60-0050E4C00067", "door");
};

}  // namespace

TEST_F(Gates, NothingPromptsForLocationBeforeTheHostAllowsIt) {
    ULRLogger::sharedLogger().consoleLogLevel = ULRLogLevel::Trace;
    const auto manager = locationManager();
    // Calls with a failure message of their own are answered twice, with the refusal and then the
    // failure. Visits and the two requests get the refusal alone, and an empty purpose gets
    // neither.
    const std::pair<Job, std::vector<std::string>> calls[] = {
        {[&] { manager->startUpdatingLocationWithPurpose("a"); }, {"denied", "failed 5500"}},
        {[&] { manager->startMonitoringSignificantLocationChanges(); }, {"denied", "failed 5500"}},
        {[&] { manager->startUpdatingHeading(); }, {"denied", "failed 5500"}},
        {[&] { manager->startMonitoringForRegion(door); }, {"denied", "monitoring door 5500"}},
        {[&] { manager->startRangingBeaconsInRegion(door, "b"); }, {"denied", "ranging 5500"}},
        {[&] { manager->startMonitoringVisits(); }, {"denied"}},
        {[&] { manager->requestAlwaysAuthorization(); }, {"denied"}},
        {[&] { manager->requestWhenInUseAuthorization(); }, {"denied"}},
        {[&] { manager->startUpdatingLocationWithPurpose(""); }, {}},
    };
    for (auto& [call, answers] : calls) {
        call();
        // Nothing may be heard before time runs: the refusal must not reach the delegate from
        // inside the call that caused it.
        EXPECT_THAT(listener->heard, IsEmpty());
        EXPECT_EQ(heard(), answers);
    }
    // The delegate is taken away between the call and its answer, and the pending refusal must
    // then reach nobody.
    manager->startMonitoringVisits();
    manager->setDelegate(nullptr);
    EXPECT_THAT(heard(), IsEmpty());
    EXPECT_EQ(LocationService::current().prompts(), 0);
    EXPECT_THAT(work(), IsEmpty());
    // Nine calls were refused up to here, eight from the table and the one after it, yet the line
    // is logged once.
    EXPECT_EQ(world.logged("ULRLocationManager waiting for host app to prompt for Location Services."), 1u);

    ULRLocationManager::setLocationServicesPromptAllowed(true);
    manager->requestAlwaysAuthorization();
    EXPECT_EQ(LocationService::current().prompts(), 1);
}

TEST_F(Gates, OnceTheUserHasSaidNoTheSystemReportsItsOwnFailure) {
    LocationService::current().setAuthorization(kCLAuthorizationStatusDenied);
    const auto manager = locationManager();
    // The host has not allowed prompting here, but the user has already answered, so no prompt
    // could appear. The call goes through and only the system's failure comes back, without
    // "denied".
    manager->startUpdatingLocationWithPurpose("a");
    EXPECT_THAT(heard(), ElementsAre("failed 1"));
    // The system's own values run from 0 to 4; numbers on either side of that range count as
    // denied.
    for (const int32_t odd : {5, -1}) EXPECT_EQ(ULRAuthorizationStatusFromSystemStatus(odd), kCLAuthorizationStatusDenied);
}

TEST_F(Gates, LocationWorkIsNumberedAndReported) {
    LocationService::current().setAuthorization(kCLAuthorizationStatusAuthorizedAlways);
    const auto manager = locationManager();
    manager->startUpdatingLocationWithPurpose("A");
    // Within the delivery of a fix the same work is listed twice, and outside it once. The job is
    // taken off afterwards because it would run again on later events, where this expectation does
    // not hold.
    listener->alsoDo = [&] { EXPECT_THAT(work(), ElementsAre("(ULRLocationManager-1) A", "(ULRLocationManager-1) A")); };
    LocationService::current().moveTo({47, 8});
    EXPECT_THAT(heard(), Contains("fix"));
    listener->alsoDo = nullptr;

    // Deferral lasts until 1000 metres or 10 seconds. Meanwhile the manager does not count as
    // working; after 11 seconds it is listed again under its old number.
    manager->allowDeferredLocationUpdatesUntilTraveled(1000, 10);
    EXPECT_THAT(work(), IsEmpty());
    world.run(11s);
    EXPECT_THAT(work(), ElementsAre("(ULRLocationManager-1) A"));

    manager->startRangingBeaconsInRegion(door, "B");
    // A second start replaces purpose A with C. Ranging began earlier, but the purpose of the
    // location updates is named first. Stopping the updates removes C and keeps number 2, since
    // ranging goes on.
    manager->startUpdatingLocationWithPurpose("C");
    EXPECT_EQ(manager->uniqueIdentifier(), "(ULRLocationManager-2) C,B");
    manager->stopUpdatingLocation();
    EXPECT_EQ(manager->uniqueIdentifier(), "(ULRLocationManager-2) B");
    manager->stopRangingBeaconsInRegion(door);
    EXPECT_EQ(manager->startMachAbsoluteTime(), 0u);
    EXPECT_THAT(work(), IsEmpty());

    // The only reference goes at the end of the statement, so the work has to leave the list with
    // the manager, without a stop.
    locationManager()->startUpdatingLocationWithPurpose("let go without a stop");
    EXPECT_THAT(work(), IsEmpty());
}

TEST_F(Gates, BluetoothScansOnlyForAPurpose) {
    BluetoothRadio::setCurrent(air->radio("phone"));
    air->radio("beacon")->advertise({.name = "beacon", .services = {"feaa"}});
    const auto manager = ULRBluetoothManager::create(listener, mainQueue(), world.observer);
    // The beacon is already advertising, so hearing only the state, 5 for powered on, shows that
    // no scan was started.
    manager->scanForPeripheralsWithServices({"FEAA"}, false, "");
    EXPECT_THAT(heard(), ElementsAre("state 5"));

    manager->scanForPeripheralsWithServices({"FEAA"}, false, "P");
    // The second start must neither rename the work nor bring the beacon in twice.
    manager->scanForPeripheralsWithServices({"FEAA"}, false, "Q");
    EXPECT_THAT(heard(), ElementsAre("beacon"));
    EXPECT_THAT(work(), ElementsAre("(ULRBluetoothManager-1) P"));
    manager->stopScan();
    EXPECT_THAT(work(), IsEmpty());

    // The manager does not keep its listener alive. The scan still runs and finds the beacon, and
    // the undeliverable call is logged instead.
    listener = nullptr;
    manager->scanForPeripheralsWithServices({"FEAA"}, false, "R");
    world.run(1s);
    EXPECT_EQ(manager->uniqueIdentifier(), "(ULRBluetoothManager-2) R");
    EXPECT_EQ(world.logged("missing target for invocation"), 1u);
}

TEST_F(Gates, NothingPromptsForMotionBeforeTheHostAllowsIt) {
    MotionService::current().moveAtSpeed(1);
    const auto manager = motionManager();
    // Three calls are refused and bring one "denied" each. The query alone has a handler to
    // answer, which gets error 105 and no activities.
    query(*manager);
    manager->startActivityUpdatesWithHandler({});
    EXPECT_EQ(manager->currentActivity(), nullptr);
    EXPECT_THAT(heard(), ElementsAre("0 found, error 105", "denied", "denied", "denied"));
    EXPECT_FALSE(MotionService::current().hasPrompted());

    ULRMotionActivityManager::setMotionActivityPromptAllowed(true);
    query(*manager);
    EXPECT_THAT(heard(), ElementsAre("1 found, error 0", "allowed"));
    // The switch governs the prompt, not the data: once the user has allowed it, queries still
    // succeed with the switch off. "allowed" is not repeated either.
    ULRMotionActivityManager::setMotionActivityPromptAllowed(false);
    query(*manager);
    EXPECT_THAT(heard(), ElementsAre("1 found, error 0"));
}

TEST_F(Gates, APhoneWithoutMotionSaysSoOnce) {
    // Only the query has something to answer, so stopping and asking for the current activity stay
    // silent, and no "denied" is heard.
    MotionService::current().isAvailable = false;
    const auto manager = motionManager();
    query(*manager);
    manager->stopActivityUpdates();
    EXPECT_EQ(manager->currentActivity(), nullptr);
    EXPECT_THAT(heard(), ElementsAre("0 found, error 104"));
}

TEST_F(Gates, TheWaitForMotionHistoryEndsAfterASecond) {
    ULRMotionActivityManager::setMotionActivityPromptAllowed(true);
    auto& service = MotionService::current();
    const auto manager = motionManager();
    service.userAllows = false;
    // A refusal by the user gives an empty list, while running out of time gives no list at all.
    // Callers can tell the two apart.
    EXPECT_THAT(manager->queryActivityStartingFromDate(Date::now() - 60), Optional(IsEmpty()));

    // The answer would take 1.5 seconds, but the caller is let go after exactly 1. The further
    // second lets the late answer arrive, and the line must still have been logged just once.
    service.queryTime = 1500ms;
    const Date before = Date::now();
    EXPECT_EQ(manager->queryActivityStartingFromDate(Date::now() - 60), std::nullopt);
    EXPECT_EQ(Date::now() - before, 1);
    world.run(1s);
    EXPECT_EQ(world.logged("unable to retrieve historical motion data. (com.quemba.UserLocation:6200)"), 1u);

    service.userAllows = true;
    service.moveAtSpeed(1);
    manager->startActivityUpdatesWithHandler([this](auto& activity) { listener->note(activity->walking ? "walking" : "else"); });
    EXPECT_THAT(heard(), ElementsAre("allowed", "walking"));
    EXPECT_NE(manager->currentActivity(), nullptr);
    manager->stopActivityUpdates();
    EXPECT_EQ(manager->currentActivity(), nullptr);
}

TEST_F(Gates, TheMotionCollectorAnswersOnlyWhenStartedAndAllowed) {
    ULRMotionActivityManager::setMotionActivityPromptAllowed(true);
    MotionService::current().moveAtSpeed(0);
    const auto thread = ULRWorkThread::create("work", world.observer);
    const auto collector = ULRMotionCollector::create(thread, world.errors);
    // Starting is not enough, as the collector is not allowed at first. Allowing it later works
    // without another start, and stopping ends the answers although it is still allowed.
    collector->startCollecting();
    EXPECT_EQ(collector->currentActivity(), nullptr);
    collector->motionCollectorAllowed = true;
    EXPECT_TRUE(collector->currentActivity()->trueStationary());
    collector->stopCollecting();
    EXPECT_EQ(collector->activitiesFromDate(Date(), Date::now()), std::nullopt);
    thread->stop();
    // A collector cannot be made on a work thread that has stopped.
    EXPECT_EQ(ULRMotionCollector::create(thread, world.errors), nullptr);
}

TEST_F(Gates, OnlyABatteryThatIsNotFullCharges) {
    const auto power = make<ULRPowerObserver>([] { return nullptr; });
    UIDevice::current().setBattery(1, UIDeviceBatteryStateFull);
    // A full battery reads as not charging. At 0.5 and charging, the reading says so without
    // knowing the kind of charging, and in an unknown state there is no reading, although a level
    // was given.
    EXPECT_EQ(power->powerReading()->tolmesChargingEnum(), "notCharging");
    UIDevice::current().setBattery(0.5, UIDeviceBatteryStateCharging);
    EXPECT_TRUE(equal(power->powerReading(), ULRPowerReading::create(0.5, ULRCharging::UnknownCharging, Date::now())));
    UIDevice::current().setBattery(0.5, UIDeviceBatteryStateUnknown);
    EXPECT_EQ(power->powerReading(), nullptr);
    // A level and a time alone do not make a reading.
    EXPECT_EQ(ULRPowerObserver::powerReadingFromDictionary({{"level", 0.5}, {"timestamp", Date()}}), nullptr);
}

}  // namespace dulm
