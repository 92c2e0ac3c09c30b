/*
 * The interface through which location components report measurements, with one call for each kind
 * of event or figure and no results to wait for. ULRComponent holds it as its analytics manager
 * and also passes its errors to it, which is why it extends the error tracker.
 */
#pragma once
#include "location_reporting/records/region.h"
#include "location_reporting/runtime/errors.h"

namespace dulm {

/// Who sends analytics what triggers and collectors measure. Called on the work thread. Times are seconds, distances metres.
class ULRCollectionTracker : public virtual ULRErrorTracker {
public:
    virtual void trackGPSAccurateLocationFixTimeInterval(double sinceCollectionStart) = 0;

    virtual void trackHeartbeatTrigger() = 0;
    virtual void trackSignificantLocationChangeTrigger() = 0;
    virtual void trackSignificantLocationChangeTimeInterval(double sinceTheLast) = 0;
    virtual void trackSignificantLocationChangeDistance(double fromTheLast) = 0;

    virtual void trackLocationRegionEnterTrigger(const ULRRegion& region) = 0;
    virtual void trackLocationRegionExitTrigger(const ULRRegion& region) = 0;
    virtual void trackLocationRegionTriggerCreateToTriggerDistance(double fromTheRingsCenter) = 0;
    virtual void trackBLEBeaconRegionEnterTrigger(const ULRRegion& region) = 0;
    virtual void trackBLEBeaconRegionExitTrigger(const ULRRegion& region) = 0;

    // Takes the visit as a whole. The two latencies are calls of their own because an arrival can
    // be known while the departure is still open.
    virtual void trackVisitTrigger(const CLVisit& visit) = 0;
    virtual void trackVisitArrivalReportLatency(double sinceArrival) = 0;
    virtual void trackVisitDepartureReportLatency(double sinceDeparture) = 0;
};

}  // namespace dulm
