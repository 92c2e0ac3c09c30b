#pragma once
#include "location_reporting/component/component.h"
#include "location_reporting/records/location.h"

namespace dulm {

class ULRLocationCollector;

/// Called on the delegate thread.
class ULRLocationCollectorDelegate : public virtual ULRMonitorableDelegate {
public:
    virtual void locationCollectorCollectedLocations(ULRLocationCollector& collector, const ULRLocations& locations) = 0;

    // Only from the deferred collector.
    virtual void deferredCollectorDidRequestDeferringUpdatesUntilTraveled(ULRLocationCollector&, double /*meters*/, double /*timeout*/) {}
    virtual void deferredCollectorDidFinishDeferringWithLastCollectedLocation(ULRLocationCollector&, const std::shared_ptr<ULRLocation>&) {}
};

/// The base of what finds out where the phone is, in runs: the receiver is switched on, and off again when the run is over. Runs begin more
/// than two minutes apart, whichever collector makes them, and also across launches. A run that is finished reports what it has; one that
/// is aborted doesn't. May be used on any thread.
class ULRLocationCollector : public ULRComponent {
public:
    using Delegate = ULRLocationCollectorDelegate;
    static constexpr bool makesLocations = true;

    virtual void startCollecting() = 0;  // later; a refusal is only logged
    Result<> abortCollecting();          // waits for the work thread
    bool isCollecting() const { return collectionStart_.get().has_value(); }

    static void setLastCollectionStartDate(Date date);

    void locationManagerDidFailWithError(ULRLocationManager&, const NSError& error) override;
    void locationManagerDidChangeAuthorizationStatus(ULRLocationManager&, CLAuthorizationStatus status) override;
    void deniedLocationServicesPromptFromLocationManager(ULRLocationManager&) override;

    const std::weak_ptr<Delegate> delegate;

protected:
    ULRLocationCollector(const std::shared_ptr<Delegate>& delegate, const Setup& setup);
    void setUp() override;

    /// False, with a line in the log, while a run is under way or the last began too recently.
    bool beginRun(bool ignoringLastCollectionStart);
    std::shared_ptr<ULRLocation> locationFromFix(const std::shared_ptr<CLLocation>& fix) const;
    std::shared_ptr<ULRLocation> locationIfFreshAndValid(const std::shared_ptr<CLLocation>& fix) const;
    void handOut(const ULRLocations& locations, ULRCollectorState state, Date since);
    void abortRun();

    virtual bool canRunGoOn() const = 0;
    virtual void finishCollecting() = 0;
    virtual void stopUpdates() { locationManager_->stopUpdatingLocation(); }
    virtual void clearCollectionState() = 0;

    Property<std::optional<Date>> collectionStart_;  // none while idle

private:
    const std::shared_ptr<ULRPowerObserver> powerObserver_;
};

}  // namespace dulm
