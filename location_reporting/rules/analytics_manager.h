#pragma once
#include "analytics/tracker.h"
#include "location_reporting/component/collection_tracker.h"
#include "location_reporting/server/connection.h"

namespace dulm {

/// Sends the library's usage hits, apart from those of its host: who takes over reporting and why, what triggers it, how far and how long,
/// and what fails. For any thread, also with locks held.
class ULRAnalyticsManager : public NSObject, public ULRCollectionTracker, public ULRUploadTracker {
public:
    std::atomic<bool> analyticsAllowed = true;  // for those who look for faults; hits of then are lost

    // What later hits carry, too

    void trackLocationAuthorizationStatus(int32_t status);  // a CLAuthorizationStatus
    void trackLocationServicesEnabled(bool enabled);

    // Who reports

    void trackAssumeReportingResponsibilityWithReason(const std::string& reason);  // none: nobody counts it
    void trackDisavowReportingResponsibilityWithReason(const std::string& reason);
    void trackResponsibleIdentitiesCount(size_t responsible, size_t againstTotalIdentities);

    // What made the library look, and how well it did. Seconds and metres.

    void trackHeartbeatTrigger() override;
    void trackSignificantLocationChangeTrigger() override;
    void trackLocationRegionEnterTrigger(const ULRRegion& region) override;
    void trackLocationRegionExitTrigger(const ULRRegion& region) override;
    void trackBLEBeaconRegionEnterTrigger(const ULRRegion& region) override;
    void trackBLEBeaconRegionExitTrigger(const ULRRegion& region) override;
    void trackVisitTrigger(const CLVisit& visit) override;

    void trackSignificantLocationChangeDistance(double fromTheLast) override;
    void trackLocationRegionTriggerCreateToTriggerDistance(double fromTheRingsCenter) override;

    void trackGPSAccurateLocationFixTimeInterval(double sinceCollectionStart) override;
    void trackSignificantLocationChangeTimeInterval(double sinceTheLast) override;
    void trackVisitArrivalReportLatency(double sinceArrival) override;
    void trackVisitDepartureReportLatency(double sinceDeparture) override;
    void trackLocationDetectionToReportLatency(double sinceTheFix) override;
    void trackLocationReportNetworkLatency(double sinceTheRequest) override;

    /// A hit for the error and one for each of its causes, ten at most. Function and line only have to be there.
    void trackError(const NSError& error, const std::string& function, int line) override;

    // What all of these come down to

    enum class EventCategory { ReportingResponsibility, Trigger, Distance };
    enum class TimerCategory { LocationQuality, Network };
    static std::shared_ptr<DZWTracker> tracker();
    void trackStatus(uint64_t dimension, const std::string& value);  // sends nothing itself
    void trackEvent(EventCategory category, const std::string& action, const DZWText& label = {}, const DZWNumber& value = {});
    void trackTimer(TimerCategory category, double interval, const std::string& name);

private:
    void send(const Dictionary& hit);
};

}  // namespace dulm
