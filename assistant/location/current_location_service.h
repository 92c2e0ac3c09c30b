#pragma once
#include "foundation/async/pending_call.h"
#include "platform/location/location_manager.h"

namespace dulm {

/// Gets one fix: the location service runs until a fix is good enough or the time is up. Whoever needs one owns one. A fix that goes to a
/// completion is offered to the watch as well. Lives on the main thread.
class BXRCurrentLocationService : public NSObject, public CLLocationManagerDelegate {
public:
    /// Neither a fix nor an error: none came in time.
    using Completion = std::function<void(const std::shared_ptr<CLLocation>& fix, const NSError& error)>;

    double timeoutInterval = 10;      // seconds
    double shortCircuitAccuracy = 0;  // metres; a better fix ends the retrieval
    double desiredAccuracy() const { return locationManager_->desiredAccuracy; }
    void setDesiredAccuracy(double meters) { locationManager_->desiredAccuracy = meters; }

    /// Takes over a retrieval that is running, whose completion is then never called.
    void retrieveLocationWithCompletion(Completion completion);
    void abort();  // without a call of the completion
    bool isUpdatingLocation() const { return updatingLocation_; }
    bool isFixGoodEnough(const CLLocation& fix) const;  // none is while the battery is full: it can afford the best

    void locationManagerDidUpdateLocations(CLLocationManager&, const CLLocations& fixes) override;
    void locationManagerDidFailWithError(CLLocationManager&, const NSError& error) override;

private:
    void didMake() override;
    void reportLocationAndStopUpdating();
    Completion stopUpdating();

    const std::shared_ptr<CLLocationManager> locationManager_ = make<CLLocationManager>();
    bool updatingLocation_ = false;
    Completion completion_;
    std::shared_ptr<CLLocation> currentLocation_;
    PendingCall timeout_;
};

}  // namespace dulm
