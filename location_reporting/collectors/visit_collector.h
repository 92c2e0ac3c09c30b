#pragma once
#include "location_reporting/component/component.h"
#include "location_reporting/stores/location_caches.h"

namespace dulm {

class ULRVisitCollector;

class ULRVisitCollectorDelegate : public virtual ULRMonitorableDelegate {
public:
    /// On the delegate thread. One of the two may be null.
    virtual void visitCollectorArrivedLocation(ULRVisitCollector& collector, const std::shared_ptr<ULRLocation>& arrived,
                                               const std::shared_ptr<ULRLocation>& departed) = 0;
};

/// Turns each stay that the system notices into an arrival and a departure. The system tells the arrival twice, alone and later with the
/// departure; it is reported once, also when the application was ended in between. May be used on any thread.
class ULRVisitCollector : public ULRComponent {
public:
    using Delegate = ULRVisitCollectorDelegate;
    static constexpr bool makesLocations = true;

    static bool visitCollectionSupported() { return CLLocationManager::isVisitMonitoringAvailable(); }
    bool shouldUseVisitCollector() const { return allowed_ && visitCollectionSupported(); }

    void startCollecting();
    void stopCollecting();
    bool isCollecting() const { return started_ && visitMonitoringEnabled_; }

    // For debugging.
    bool visitCollectorAllowed() const { return allowed_; }
    void setVisitCollectorAllowed(bool allowed);

    void locationManagerDidVisit(ULRLocationManager&, const CLVisit& visit) override;
    void locationManagerDidChangeAuthorizationStatus(ULRLocationManager&, CLAuthorizationStatus status) override;

    const std::weak_ptr<Delegate> delegate;

private:
    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);
    ULRVisitCollector(const std::shared_ptr<Delegate>& delegate, const Setup& setup)
        : ULRComponent(delegate, setup), delegate(delegate), powerObserver_(setup.powerObserver) {}
    void setUp() override { lastArrivalCache_ = makeCache<ULRLastVisitArrivalCache>(); }

    void askAndEnableIfWanted();
    void enableVisitMonitoring();
    void disableVisitMonitoring();
    std::shared_ptr<ULRLocation> locationOfVisit(const CLVisit& visit, Date date, ULRLocationSource source, Date received) const;
    void handOut(const std::shared_ptr<ULRLocation>& arrival, const std::shared_ptr<ULRLocation>& departure, Date received);

    const std::shared_ptr<ULRPowerObserver> powerObserver_;
    std::shared_ptr<ULRLastVisitArrivalCache> lastArrivalCache_;
    std::atomic<bool> allowed_ = true, started_ = false, visitMonitoringEnabled_ = false;
};

}  // namespace dulm
