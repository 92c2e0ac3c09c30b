/*
 * Turns what happens in the library into hits for an analytics service. Events, timings and
 * exceptions are built and passed to send, while a status is only set on the tracker, for later
 * hits to carry. The named methods further down choose the category, action or label and leave the
 * rest to trackStatus, trackEvent and trackTimer. Those three and trackError give up when
 * analyticsAllowed is false; send doesn't look at it, so a new caller of send must.
 */
#include "location_reporting/rules/analytics_manager.h"

#include "analytics/dictionary_builder.h"
#include "analytics/dzw.h"
#include "analytics/fields.h"
#include "location_reporting/component/component.h"
#include "location_reporting/rules/environment.h"
#include "location_reporting/runtime/logger.h"
#include "platform/base/text.h"

namespace dulm {

constexpr uint64_t authorizationDimension = 1, locationServicesDimension = 5, libraryLevelDimension = 6;
// Both category lists are indexed by the number of their enum's value, so their order must follow
// the enumerators.
constexpr const char* eventCategories[] = {"reportingResponsibility", "trigger", "distance"};
constexpr const char* timerCategories[] = {"locationQuality", "network"};
// Bounds the loop in trackError, so a very long chain of causes, or one that leads back to itself,
// can't send hits without end.
constexpr int mostErrorsOfAChain = 10;
constexpr size_t longestErrorText = 100;  // the service cuts what is longer

// The four kinds

std::shared_ptr<DZWTracker> ULRAnalyticsManager::tracker() {
    // Looked up for each use rather than kept, so a tracking id that is set later takes effect.
    // Callers must test the result for null.
    return DZW::sharedInstance().trackerWithName("ULRAnalyticsTracker", ULREnvironment::environment().trackingId);
}

// Called before each send and each status, so no hit leaves without the library level.
static void attachTrackerMetadata(DZWTracker& tracker) {
    tracker.set(DZWFields::customDimensionForIndex(libraryLevelDimension), std::to_string(ULRLibraryLevel));
}

void ULRAnalyticsManager::send(const Dictionary& hit) {
    const auto sender = tracker();
    if (!sender) return;  // nobody has given the library a tracking id
    attachTrackerMetadata(*sender);
    sender->send(hit);
}

// Sends nothing by itself: the value reaches the service with the next event, timing or exception.
// An empty value is ignored and doesn't clear an earlier one.
void ULRAnalyticsManager::trackStatus(uint64_t dimension, const std::string& value) {
    if (!analyticsAllowed) return;
    if (value.empty()) return ULRLog(ULRLogLevel::Trace, "%@ ignoring status update. Value is empty.", isa());
    const auto sender = tracker();
    if (!sender) return;
    attachTrackerMetadata(*sender);
    sender->set(DZWFields::customDimensionForIndex(dimension), value);
}

// The permission is tested first, so without it nothing is logged or built either. Label and value
// may be left empty, but an event needs an action.
void ULRAnalyticsManager::trackEvent(EventCategory category, const std::string& action, const DZWText& label, const DZWNumber& value) {
    if (!analyticsAllowed) return;
    if (action.empty()) return ULRLog(ULRLogLevel::Trace, "%@ ignoring event update. Action is empty.", isa());
    send(DZWDictionaryBuilder::createEventWithCategory(eventCategories[int(category)], action, label, value).build());
}

// Halves go away from zero: 2.5 becomes 3 and -2.5 becomes -3. The result passes through Number
// because a direct cast of a double that doesn't fit an int64_t is undefined.
static int64_t roundedToWhole(double number) { return Number(std::round(number)).int64(); }

void ULRAnalyticsManager::trackTimer(TimerCategory category, double interval, const std::string& name) {
    if (!analyticsAllowed) return;
    // Written as a negation so that NaN is refused along with negative intervals; a test for
    // interval < 0 would let NaN through.
    if (!(interval >= 0)) return ULRLog(ULRLogLevel::Trace, "%@ ignoring timer update. Time interval is invalid.", isa());
    // The interval is in seconds and the service takes milliseconds: 0.0126 becomes 12.6 and is
    // sent as 13. The multiplication comes before the rounding, or the fraction would be lost.
    send(DZWDictionaryBuilder::createTimingWithCategory(timerCategories[int(category)], roundedToWhole(interval * 1000), name, name)
             .build());
}

// Shortens the library's own domain, which leaves more of the limited text for the rest. Code 3 of
// that domain reads "ULR,3".
static std::string nameOfError(const NSError& error) {
    return format("%@,%ld", error.domain() == ULRErrorDomain ? "ULR" : error.domain(), error.code());
}

static std::string textOfError(const NSError& error) {
    std::string text = nameOfError(error);
    if (const NSError cause = ULRUnderlyingError(error)) text += "(" + nameOfError(cause) + ")";
    const Value details = error.userInfo();
    const std::string function = details[ULRErrorFunctionKey].string();
    // The place is added only when both the function and the line are known.
    if (!function.empty() && !details[ULRErrorLineKey].isNull()) text += format("|%ld:%@", details[ULRErrorLineKey].int64(), function);
    // The cut takes from the end, so a long function name is shortened before the error codes are.
    return utf16Substring(text, 0, longestErrorText);
}

void ULRAnalyticsManager::trackError(const NSError& error, const std::string& function, int line) {
    if (!analyticsAllowed || function.empty() || line < 1) return;
    NSError next = error;
    // Walks from the error down to its root. If A was caused by B and B by C, three hits go out: A
    // with B in brackets, B with C, and C alone. The false marks them as not fatal.
    for (int count = 0; next && count < mostErrorsOfAChain; ++count) {
        send(DZWDictionaryBuilder::createExceptionWithDescription(textOfError(next), false).build());
        next = ULRUnderlyingError(next);
    }
}

// What later hits carry, too

void ULRAnalyticsManager::trackLocationAuthorizationStatus(int32_t status) {
    // The order is that of CLAuthorizationStatus, so 3 is "authorizedAlways". A number outside the
    // list gives an empty text, which trackStatus ignores, and the tracker keeps the status it
    // had.
    constexpr const char* names[] = {"notDetermined", "restricted", "denied", "authorizedAlways", "authorizedWhenInUse"};
    trackStatus(authorizationDimension, status >= 0 && size_t(status) < std::size(names) ? names[status] : "");
}

void ULRAnalyticsManager::trackLocationServicesEnabled(bool enabled) {
    trackStatus(locationServicesDimension, enabled ? "enabled" : "disabled");
}

// Who reports

void ULRAnalyticsManager::trackAssumeReportingResponsibilityWithReason(const std::string& reason) {
    if (!reason.empty()) trackEvent(EventCategory::ReportingResponsibility, "assume", reason);
}

void ULRAnalyticsManager::trackDisavowReportingResponsibilityWithReason(const std::string& reason) {
    if (!reason.empty()) trackEvent(EventCategory::ReportingResponsibility, "disavow", reason);
}

void ULRAnalyticsManager::trackResponsibleIdentitiesCount(size_t responsible, size_t againstTotalIdentities) {
    // A part can't exceed its whole, so such a pair is dropped altogether. For 2 of 3, two events
    // follow, with the values 2 and 3.
    if (againstTotalIdentities < responsible) return;
    trackEvent(EventCategory::ReportingResponsibility, "responsibleIdentities", {}, responsible);
    trackEvent(EventCategory::ReportingResponsibility, "totalIdentities", {}, againstTotalIdentities);
}

// What made the library look

void ULRAnalyticsManager::trackHeartbeatTrigger() { trackEvent(EventCategory::Trigger, "heartbeat"); }
void ULRAnalyticsManager::trackSignificantLocationChangeTrigger() { trackEvent(EventCategory::Trigger, "significantLocationChange"); }

// The region's identifier becomes the label of the event, here and in the three methods below, so
// whatever text an identifier holds goes to the service.
void ULRAnalyticsManager::trackLocationRegionEnterTrigger(const ULRRegion& region) {
    trackEvent(EventCategory::Trigger, "locationRegionEnter", region.identifier());
}
void ULRAnalyticsManager::trackLocationRegionExitTrigger(const ULRRegion& region) {
    trackEvent(EventCategory::Trigger, "locationRegionExit", region.identifier());
}
void ULRAnalyticsManager::trackBLEBeaconRegionEnterTrigger(const ULRRegion& region) {
    trackEvent(EventCategory::Trigger, "bleRegionEnter", region.identifier());
}
void ULRAnalyticsManager::trackBLEBeaconRegionExitTrigger(const ULRRegion& region) {
    trackEvent(EventCategory::Trigger, "bleRegionExit", region.identifier());
}

void ULRAnalyticsManager::trackVisitTrigger(const CLVisit& visit) {
    // The departure is tested first because a finished visit usually has a known arrival as well
    // and would otherwise count as an arrival. A visit with neither date sends nothing.
    if (ULRIsKnownVisitDate(visit.departureDate))
        trackEvent(EventCategory::Trigger, "visit", "departure");
    else if (ULRIsKnownVisitDate(visit.arrivalDate))
        trackEvent(EventCategory::Trigger, "visit", "arrival");
}

// How well it did

void ULRAnalyticsManager::trackSignificantLocationChangeDistance(double fromTheLast) {
    // Event values are sent as whole numbers here: a distance of 1234.6 goes out as 1235.
    trackEvent(EventCategory::Distance, "significantLocationChangeDistance", {}, roundedToWhole(fromTheLast));
}
void ULRAnalyticsManager::trackLocationRegionTriggerCreateToTriggerDistance(double fromTheRingsCenter) {
    trackEvent(EventCategory::Distance, "locationTriggerCreateToTriggerDistance", {}, roundedToWhole(fromTheRingsCenter));
}

void ULRAnalyticsManager::trackGPSAccurateLocationFixTimeInterval(double sinceCollectionStart) {
    trackTimer(TimerCategory::LocationQuality, sinceCollectionStart, "gpsAccurateLocationFix");
}
void ULRAnalyticsManager::trackSignificantLocationChangeTimeInterval(double sinceTheLast) {
    trackTimer(TimerCategory::LocationQuality, sinceTheLast, "significantLocationChangeInterval");
}
// The intervals here and below are passed on unchecked. If the clock was set back and one comes
// out negative, trackTimer drops it.
void ULRAnalyticsManager::trackVisitArrivalReportLatency(double sinceArrival) {
    trackTimer(TimerCategory::LocationQuality, sinceArrival, "visitArrivalReportLatency");
}
void ULRAnalyticsManager::trackVisitDepartureReportLatency(double sinceDeparture) {
    trackTimer(TimerCategory::LocationQuality, sinceDeparture, "visitDepartureReportLatency");
}
void ULRAnalyticsManager::trackLocationDetectionToReportLatency(double sinceTheFix) {
    trackTimer(TimerCategory::LocationQuality, sinceTheFix, "locationDetectionToReportLatency");
}
// Filed under "network", unlike the timers above, because it measures the request and not the
// quality of a location.
void ULRAnalyticsManager::trackLocationReportNetworkLatency(double sinceTheRequest) {
    trackTimer(TimerCategory::Network, sinceTheRequest, "locationReportNetworkLatency");
}

}  // namespace dulm
