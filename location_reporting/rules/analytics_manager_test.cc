/*
 * Checks which hits the analytics manager hands to its tracker, in what form, and when it sends
 * none. HitsWorld makes DZW give out a recording tracker; a test calls the manager, and take()
 * then turns the recorded hits into lines that are compared in order. Statuses make no line, so
 * they are read from the tracker itself.
 */
#include "location_reporting/rules/analytics_manager.h"

#include "analytics/dzw.h"
#include "analytics/fields.h"
#include "analytics/testing/recording_tracker.h"
#include "location_reporting/testing/reporting_world.h"
#include "platform/location/location_manager.h"

namespace dulm {

/// The library's hits, a line each.
struct HitsWorld : ReportingWorld {
    // Members are initialised before this body runs, so the tracker is there. The lambda keeps a
    // bare pointer to the world and mustn't be called once that is gone.
    HitsWorld() {
        DZW::sharedInstance().setTrackerImplClass([this](auto, auto) { return tracker; });
    }
    // Joins the fields that a hit has, in the order of the list below, and leaves out null ones. A
    // call gives only the hits since the last one.
    std::vector<std::string> take() {
        std::vector<std::string> lines;
        for (auto& hit : tracker->takeHits()) {
            std::vector<std::string> parts;
            for (const char* field : {kDZWEventCategory, kDZWEventAction, kDZWEventLabel, kDZWEventValue, kDZWTimingCategory, kDZWTimingVar,
                                      kDZWTimingLabel, kDZWTimingValue, kDZWExDescription, kDZWExFatal})
                if (const Value part = Value(hit)[field]; !part.isNull()) parts.push_back(part.string());
            lines.push_back(join(parts, "/"));
            EXPECT_EQ(Value(hit)["&cd6"], Value("10"));
        }
        return lines;
    }
    const std::shared_ptr<RecordingTracker> tracker = make<RecordingTracker>();
    const std::shared_ptr<ULRAnalyticsManager> manager = make<ULRAnalyticsManager>();
};
using Lines = std::vector<std::string>;

TEST(ULRAnalyticsManager, SendsWhatTheLibraryMeasures) {
    HitsWorld world;
    auto& manager = *world.manager;
    EXPECT_EQ(manager.tracker()->get("&tid"), "QA-58417293-1");

    // Eight calls, six lines: the empty reason, 3 responsible of only 2 identities and the
    // negative interval send nothing, while 2 of 3 sends two events. 12.5 metres become 13, and
    // 0.25 seconds become 250 milliseconds.
    manager.trackAssumeReportingResponsibilityWithReason("olderLibraryLevel");
    manager.trackDisavowReportingResponsibilityWithReason("triggerStartFailed");
    manager.trackAssumeReportingResponsibilityWithReason("");
    manager.trackResponsibleIdentitiesCount(3, 2);
    manager.trackResponsibleIdentitiesCount(2, 3);
    manager.trackSignificantLocationChangeDistance(12.5);
    manager.trackLocationReportNetworkLatency(0.25);
    manager.trackGPSAccurateLocationFixTimeInterval(-1);
    EXPECT_EQ(world.take(), (Lines{"reportingResponsibility/assume/olderLibraryLevel", "reportingResponsibility/disavow/triggerStartFailed",
                                   "reportingResponsibility/responsibleIdentities/2", "reportingResponsibility/totalIdentities/3",
                                   "distance/significantLocationChangeDistance/13",
                                   "network/locationReportNetworkLatency/locationReportNetworkLatency/250"}));

    const Date now = Date::now();
    // With both dates it counts as a departure; without either there is no hit.
    manager.trackVisitTrigger({.arrivalDate = now, .departureDate = now});
    manager.trackVisitTrigger({.arrivalDate = now});
    manager.trackVisitTrigger({});
    EXPECT_EQ(world.take(), (Lines{"trigger/visit/departure", "trigger/visit/arrival"}));

    manager.trackLocationAuthorizationStatus(kCLAuthorizationStatusAuthorizedWhenInUse);
    // Must leave the "authorizedWhenInUse" in &cd1 as it was.
    manager.trackLocationAuthorizationStatus(5);
    manager.trackLocationServicesEnabled(false);
    EXPECT_EQ(world.tracker->get("&cd1"), "authorizedWhenInUse");
    EXPECT_EQ(world.tracker->get("&cd5"), "disabled");

    // From here on neither hits nor statuses get through, so &cd5 stays "disabled".
    manager.analyticsAllowed = false;
    manager.trackHeartbeatTrigger();
    manager.trackLocationServicesEnabled(true);
    manager.trackError(ULRError(1, "text"), "function", 1);
    EXPECT_EQ(world.take(), Lines{});
    EXPECT_EQ(world.tracker->get("&cd5"), "disabled");
}

TEST(ULRAnalyticsManager, SendsAnErrorWithItsCauses) {
    HitsWorld world;
    const NSError network("NSURLErrorDomain", -1009);
    world.manager->trackError(ULRErrorCreate(ULRErrorDomain, 3002, "no text leaves the phone", network, "report", 42), "caller", 1);
    // Function and line are those of the error, not of the caller; its text appears nowhere.
    EXPECT_EQ(world.take(), (Lines{"ULR,3002(NSURLErrorDomain,-1009)|42:report/0", "NSURLErrorDomain,-1009/0"}));

    NSError chain;
    // Twelve errors, each the cause of the next, give ten hits. The domain's 120 letters overfill
    // the 100 that are sent, so the code is cut off and the lines are alike.
    for (int i = 0; i < 12; ++i) chain = ULRErrorCreate(std::string(120, 'x'), i, "", chain);
    world.manager->trackError(chain, "caller", 1);
    EXPECT_EQ(world.take(), Lines(10, std::string(100, 'x') + "/0"));

    world.manager->trackError(chain, "", 1);
    world.manager->trackError(chain, "caller", 0);
    world.manager->trackError({}, "caller", 1);
    EXPECT_EQ(world.take(), Lines{});
}

}  // namespace dulm
