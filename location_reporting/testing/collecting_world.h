#pragma once
#include "location_reporting/collectors/ble_scanner.h"
#include "location_reporting/collectors/location_collector.h"
#include "location_reporting/collectors/visit_collector.h"
#include "location_reporting/testing/reporting_world.h"
#include "location_reporting/triggers/burst_manager.h"
#include "location_reporting/triggers/trigger_manager.h"
#include "platform/location/location_service.h"

namespace dulm {

/// Keeps what triggers and collectors would send to analytics, a line each.
class RecordedHits : public ULRCollectionTracker {
public:
    std::vector<std::string> take() {
        std::lock_guard guard(lock_);
        return std::exchange(lines_, {});
    }

    void trackError(const NSError& error, const std::string&, int) override { note("error %d", error.code()); }
    void trackGPSAccurateLocationFixTimeInterval(double time) override { note("accurate after %.0f", time); }
    void trackHeartbeatTrigger() override { note("heartbeat"); }
    void trackSignificantLocationChangeTrigger() override { note("change"); }
    void trackSignificantLocationChangeTimeInterval(double time) override { note("change after %.0f", time); }
    void trackSignificantLocationChangeDistance(double meters) override { note("change by %.0f", meters); }
    void trackLocationRegionEnterTrigger(const ULRRegion& region) override { note("entered %@", region.identifier()); }
    void trackLocationRegionExitTrigger(const ULRRegion& region) override { note("left %@", region.identifier()); }
    void trackLocationRegionTriggerCreateToTriggerDistance(double meters) override { note("moved by %.0f", meters); }
    void trackBLEBeaconRegionEnterTrigger(const ULRRegion&) override { note("beacon came"); }
    void trackBLEBeaconRegionExitTrigger(const ULRRegion&) override { note("beacon went"); }
    void trackVisitTrigger(const CLVisit&) override { note("visit"); }
    void trackVisitArrivalReportLatency(double time) override { note("arrived %.0f ago", time); }
    void trackVisitDepartureReportLatency(double time) override { note("departed %.0f ago", time); }

private:
    template <class... A>
    void note(const char* text, const A&... arguments) {
        std::lock_guard guard(lock_);
        lines_.push_back(format(text, arguments...));
    }
    Lock lock_;
    std::vector<std::string> lines_;
};

/// Everybody's delegate; keeps what it is told.
struct RecordingDelegate : ULRLocationCollectorDelegate,
                           ULRVisitCollectorDelegate,
                           ULRBLEScannerDelegate,
                           ULRTriggerManagerDelegate,
                           ULRBurstManagerDelegate {
    using Location = std::shared_ptr<ULRLocation>;
    std::shared_ptr<ULRMonitor> monitor() override { return itsMonitor.get(); }

    void triggerFromTriggerManager(ULRTriggerManager&) override {
        triggers.push_back(Date::now());
        if (onTrigger) onTrigger();
    }
    void burstReportTriggerFromBurstManager(ULRBurstManager&) override { triggers.push_back(Date::now()); }
    void locationCollectorCollectedLocations(ULRLocationCollector&, const ULRLocations& collected) override {
        locations.insert(locations.end(), collected.begin(), collected.end());
        if (onLocation) onLocation();
    }
    void deferredCollectorDidRequestDeferringUpdatesUntilTraveled(ULRLocationCollector&, double meters, double) override {
        deferrals.push_back(meters);
    }
    void deferredCollectorDidFinishDeferringWithLastCollectedLocation(ULRLocationCollector&, const Location& last) override {
        lastLocations.push_back(last);
    }
    void visitCollectorArrivedLocation(ULRVisitCollector&, const Location& arrived, const Location& departed) override {
        for (auto& location : {arrived, departed})
            if (location) locations.push_back(location);
    }
    void bleScannerDetectedBeacons(ULRBLEScanner&, const ULRSet<ULRBLEBeacon>& beacons) override { scans.push_back(beacons); }

    Property<std::shared_ptr<ULRMonitor>> itsMonitor;
    Job onTrigger, onLocation;
    std::vector<Date> triggers;
    ULRLocations locations, lastLocations;
    std::vector<double> deferrals;
    std::vector<ULRSet<ULRBLEBeacon>> scans;
};

/// A phone whose user allows the use of location, with a work thread. Delegates are called on the main thread.
struct CollectingWorld : ReportingWorld {
    explicit CollectingWorld(uint64_t seed = Simulation::usualSeed, const std::string& home = "") : ReportingWorld(seed, home) {
        service.setAuthorization(kCLAuthorizationStatusAuthorizedAlways);
    }

    template <class Component>
    std::shared_ptr<Component> component() {
        return ULRComponent::create<Component>(delegate, {ULRThread::mainThread(), workThread, observer, hits, make<ULRPowerObserver>()});
    }
    bool isReceiverOn() const {
        const auto managers = service.managers();
        return std::any_of(managers.begin(), managers.end(), [](auto& manager) { return manager->activities().updates; });
    }

    LocationService& service = LocationService::current();
    const std::shared_ptr<ULRWorkThread> workThread = ULRWorkThread::create("work", observer);
    const std::shared_ptr<RecordedHits> hits = std::make_shared<RecordedHits>();
    const std::shared_ptr<RecordingDelegate> delegate = std::make_shared<RecordingDelegate>();
};

}  // namespace dulm
