#pragma once
#include "location_reporting/collectors/location_collector.h"
#include "location_reporting/gates/motion_activity_manager.h"

namespace dulm {

/// The collector for somebody who walks: after the first fix it has the system hold updates back, so that the phone can sleep, and reports
/// the batches that come, thinned to a location every two minutes. A run ends when the user is fast or stands still, after 15 minutes,
/// after a minute of updates that weren't held back, or when the phone has been awake for 30 seconds without any. It is off until it is
/// allowed, which is for debugging. May be used on any thread.
class ULRDeferredLocationCollector : public ULRLocationCollector {
public:
    static bool deferredLocationCollectorSupported() { return CLLocationManager::deferredLocationUpdatesAvailable(); }
    bool shouldUseDeferredLocationCollector() const { return allowed_ && deferredLocationCollectorSupported(); }
    bool deferredLocationCollectorAllowed() const { return allowed_; }
    void setDeferredLocationCollectorAllowed(bool allowed);

    void startCollecting() override;

    void locationManagerDidUpdateLocations(ULRLocationManager&, const CLLocations& fixes) override;
    void locationManagerDidFinishDeferredUpdatesWithError(ULRLocationManager&, const NSError& error) override;

private:
    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);
    ULRDeferredLocationCollector(const std::shared_ptr<Delegate>& delegate, const Setup& setup) : ULRLocationCollector(delegate, setup) {}
    void setUp() override;

    void startRun();
    void restartExpirationTimer();
    void locationUpdateExpiration();
    ULRLocations groomedLocations(const CLLocations& fixes, Date collectionDate, bool deferred) const;
    void collectedLocations(const ULRLocations& locations, bool deferred);
    void requestDeferredLocationUpdates(const CLLocations& fixes, Date date);
    double averageSpeed() const;
    bool isWorthDeferring(double speed) const;

    bool canRunGoOn() const override { return shouldUseDeferredLocationCollector() && !warmUpTask_.isExpired(); }
    void finishCollecting() override;
    void stopUpdates() override;
    void clearCollectionState() override;

    struct Run {
        std::optional<Date> deferRequestDate;  // while a deferral is outstanding
        bool hasDeferralEnded = false;
        std::optional<Date> lastLocationUpdateDate, lastMonitorUpdateDate;
        double undeferredSeconds = 0;
        uint64_t totalCollectedLocations = 0;
        std::shared_ptr<ULRLocation> lastCollectedLocation;
        std::shared_ptr<ULRLocation> fallbackLocation;  // reported when there is no other
    };

    std::atomic<bool> allowed_ = false;
    const std::shared_ptr<ULRMotionActivityManager> motionManager_ = make<ULRMotionActivityManager>();
    CLLocations speedAverageLocations_;  // outlast the run
    ULRHeldTimer expirationTimer_;
    ULRHeldTask warmUpTask_;  // until the first batch
    Run run_;
};

}  // namespace dulm
