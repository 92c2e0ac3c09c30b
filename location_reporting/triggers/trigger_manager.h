#pragma once
#include "location_reporting/component/component.h"
#include "location_reporting/gates/motion_activity_manager.h"
#include "location_reporting/stores/beacon_trigger_cache.h"
#include "location_reporting/stores/location_caches.h"

namespace dulm {

class ULRTriggerManager;

class ULRTriggerManagerDelegate : public virtual ULRMonitorableDelegate {
public:
    virtual void triggerFromTriggerManager(ULRTriggerManager& manager) = 0;  // on the delegate thread
};

/// Decides when a location is worth collecting. It has the system wake the application for a significant change of place, a visit, or the
/// crossing of a region (trigger_regions.h), and keeps a heartbeat for when none of that happens. Each is one trigger for the delegate.
/// After a crossing or a heartbeat an attempt of at most 45 seconds looks for a fresh fix, around which the ring is placed anew.
///
/// Regions outlast the program: those of the last launch are taken over, and trigger even before the start. May be used on any thread.
class ULRTriggerManager : public ULRComponent, public ULRMotionActivityManagerDelegate {
public:
    using Delegate = ULRTriggerManagerDelegate;

    static bool triggersSupported() { return CLLocationManager::significantLocationChangeMonitoringAvailable(); }
    static bool locationRegionTriggersSupported() { return ULRCircularRegion::circularRegionsSupported(); }
    static bool beaconRegionTriggersSupported() { return ULRBeaconRegion::beaconRegionsSupported(); }
    static bool visitTriggersSupported() { return CLLocationManager::isVisitMonitoringAvailable(); }
    static bool motionTriggerAdjustmentSupported() { return ULRMotionActivityManager::motionActivitySupported(); }

    Result<> startTriggers();  // a second time it checks that everything is armed
    void stopTriggers();
    bool isStarted() const { return started_; }

    void pauseLocationRegionTriggers();
    void resumeLocationRegionTriggers();
    /// Moves the ring to a collected location, if that is newer than its centre.
    void maybeUpdateLocationRegionTriggersForLocation(const std::shared_ptr<ULRLocation>& location, bool resumeLocationRegionTriggers);
    void updateMonitorState() override;

    // For debugging.
    bool locationRegionTriggersAllowed() const { return locationRegionTriggers_.allowed; }
    bool beaconRegionTriggersAllowed() const { return beaconRegionTriggers_.allowed; }
    bool visitTriggersAllowed() const { return visitTriggers_.allowed; }
    void setLocationRegionTriggersAllowed(bool allowed);
    void setBeaconRegionTriggersAllowed(bool allowed);
    void setVisitTriggersAllowed(bool allowed);
    std::atomic<bool> motionTriggerAdjustmentAllowed = false;  // from the next ring on

    bool shouldUseLocationRegionTriggers() const { return locationRegionTriggersAllowed() && locationRegionTriggersSupported(); }
    bool shouldUseBeaconRegionTriggers() const;
    bool shouldUseVisitTriggers() const { return visitTriggersAllowed() && visitTriggersSupported(); }
    bool shouldUseMotionTriggerAdjustment() const { return motionTriggerAdjustmentAllowed && motionTriggerAdjustmentSupported(); }

    // What the system tells: trigger_manager_events.cc
    void locationManagerDidUpdateLocations(ULRLocationManager&, const CLLocations& fixes) override;
    void locationManagerDidEnterRegion(ULRLocationManager&, const std::shared_ptr<CLRegion>& region) override;
    void locationManagerDidExitRegion(ULRLocationManager&, const std::shared_ptr<CLRegion>& region) override;
    void locationManagerDidVisit(ULRLocationManager&, const CLVisit& visit) override;
    void locationManagerDidFailWithError(ULRLocationManager&, const NSError& error) override;
    void locationManagerMonitoringDidFailForRegion(ULRLocationManager&, const std::shared_ptr<CLRegion>& region,
                                                   const NSError& error) override;
    void locationManagerDidChangeAuthorizationStatus(ULRLocationManager&, CLAuthorizationStatus status) override;
    void allowedMotionActivityPromptFromMotionActivityManager(ULRMotionActivityManager&) override;
    void deniedMotionActivityPromptFromMotionActivityManager(ULRMotionActivityManager&) override {}

    const std::weak_ptr<Delegate> delegate;

private:
    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);
    using Regions = ULRSet<ULRRegion>;
    using Fix = std::shared_ptr<CLLocation>;
    enum class Crossing { Entry, Exit };
    struct Source {
        std::atomic<bool> allowed;
        bool enabled = false;  // as the log last said
    };
    /// What has fired its trigger, and waits for the attempt's fix. A fix that nothing waits for is a significant change.
    struct Pending {
        bool heartbeat = false;
        Regions entered, exited, inForce;
    };

    ULRTriggerManager(const std::shared_ptr<Delegate>& delegate, const Setup& setup) : ULRComponent(delegate, setup), delegate(delegate) {}
    void setUp() override;

    // Its life and its heartbeat: trigger_manager.cc
    void arm(bool wasStarted);
    void armRegions(bool wasStarted);
    void disarm(bool wasStarted);
    void setAllowed(Source& source, bool allowed, void (ULRTriggerManager::*update)());
    void noteEnabled(Source& source, bool enabled, const char* lineIfNew);
    void resetHeartBeat();
    void fireHeartBeat();
    void fireTrigger();

    // What the system is to watch: trigger_manager_regions.cc
    static bool isLocationRefused();
    static bool isWaitingForPrompt();
    void setLocationTriggerRegionsForLocation(const Fix& fix);
    void updateLocationRegionTriggers();
    void locationRegionUpdateAttemptFailed(bool timedOut = false);
    void endLocationRegionUpdateAttempt();
    void updateBeaconTriggerRegions();
    bool areBeaconTriggersRepeating();
    void forgetBeaconTriggers() { (void)beaconTriggerCache_->clearCache(); }  // the cache has reported a failure itself
    void updateVisitTriggers();
    void removeVisitTriggers();

    Regions triggerRegions(bool (*hasIdentifier)(const std::string&)) const;
    void addTriggerRegion(const std::shared_ptr<ULRRegion>& region);
    bool removeTriggerRegions(const Regions& regions);  // whether there were any
    void removeAllTriggerRegions();
    void removeAllLocationTriggerRegions(bool notifyingMonitor);
    void removeAllBeaconTriggerRegions(bool notifyingMonitor);
    void updateMonitorWithCurrentTriggerRegions(bool forced);

    // trigger_manager_events.cc
    void failAttemptIfExpired();
    void triggeredBySignificantChange(const Fix& fix);
    void reportRegionTrigger(const Fix& fix, const Pending& pending, const std::shared_ptr<ULRLocation>& lastCenter);
    void crossed(const CLRegion& systemRegion, Crossing crossing);
    void takeFailure(const NSError& error, const char* text);
    void restartIfStarted(const char* line);

    Lock lock_;  // for changes of the next two
    std::atomic<bool> started_ = false, locationRegionsPaused_ = false;
    bool isDisarmed_ = false;  // since a stop: what was still on its way must not set everything going again
    Source locationRegionTriggers_{true}, beaconRegionTriggers_{false}, visitTriggers_{true};

    const std::shared_ptr<ULRMotionActivityManager> motionManager_ = make<ULRMotionActivityManager>();
    std::shared_ptr<ULRBeaconTriggerCache> beaconTriggerCache_;
    std::shared_ptr<ULRSingleLocationCache> lastSLCLocationCache_, triggerRegionCreateLocationCache_;

    Regions triggerRegions_;
    std::optional<Date> ringDate_;  // of the fix at its centre; none for a ring of the last launch
    std::optional<Regions> lastMonitorLocationRegions_, lastMonitorBeaconRegions_;

    ULRHeldTimer attemptTimer_, heartBeatTimer_;
    ULRHeldTask attemptTask_;
    Pending pending_;
    Date heartBeatDue_ = Date::distantPast();
};

}  // namespace dulm
