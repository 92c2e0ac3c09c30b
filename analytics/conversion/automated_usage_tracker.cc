/*
 * Reports usage once per hour-long interval for each enabled conversion id. All ids share one
 * interval end, which is kept in the user defaults so that the next launch continues the same
 * rhythm. State changes on the lock queue, while reports run on the main queue. Enabling the first
 * id starts a chain of timers in which each one sets up the next.
 */
#include "analytics/conversion/automated_usage_tracker.h"

#include "analytics/conversion/application.h"
#include "analytics/conversion/environment.h"
#include "analytics/conversion/search_ads.h"
#include "platform/storage/user_defaults.h"

namespace dulm {

constexpr const char* usageIntervalEndKey = "quemba_ulb_aur_uit";
constexpr double usageIntervalSeconds = 3600;
constexpr double sameMomentSeconds = 0.01;
constexpr Duration pastTheIntervalEnd = 1ms;  // at its very end an interval is still the current one

static double endOfCurrentUsageInterval(double priorEnd) {
    const double now = Date::now().since1970();
    if (priorEnd <= 0 || priorEnd > now + usageIntervalSeconds) return now + usageIntervalSeconds;  // or the clock was set back
    if (now <= priorEnd) return priorEnd;
    // Goes forward by whole hours, so the rhythm stays. With a prior end of 1000 and now at 9000,
    // floor(8000 / 3600 + 1) is 3, and the new end is 11800.
    return priorEnd + usageIntervalSeconds * std::floor((now - priorEnd) / usageIntervalSeconds + 1);
}

static void reportUsage(const std::shared_ptr<ULBAutomatedUsageReporter>& reporter, double intervalEnd) {
    // The job owns the reporter, so a report that is already queued still goes out after the id is
    // disabled.
    mainQueue()->async([reporter, intervalEnd] {
        reporter->timestamp = intervalEnd;
        reporter->report();
    });
}

void ULBAutomatedUsageTracker::enableAutomatedUsageReportingWithConversionID(const std::string& conversionID) {
    auto& tracker = *ULBApplication::sharedApplication().automatedUsageTracker;
    tracker.lockQueue_->sync([&] { tracker.enable(conversionID); });
}

void ULBAutomatedUsageTracker::disableAutomatedUsageReportingWithConversionID(const std::string& conversionID) {
    auto& tracker = *ULBApplication::sharedApplication().automatedUsageTracker;
    tracker.lockQueue_->sync([&] {
        tracker.reporters_.erase(conversionID);
        tracker.disabledConversionIDs_.insert(conversionID);
    });
}

void ULBAutomatedUsageTracker::attemptToEnableAutomatedUsageReportingWithConversionID(const std::string& conversionID) {
    lockQueue_->sync([&] {
        if (!disabledConversionIDs_.contains(conversionID)) enable(conversionID);
    });
}

bool ULBAutomatedUsageTracker::isAutomatedUsageReportingDisabledForConversionID(const std::string& conversionID) {
    bool disabled = false;
    lockQueue_->sync([&] { disabled = disabledConversionIDs_.contains(conversionID); });
    return disabled;
}

// Must run on the lock queue, as both callers see to. An id that is turned away here stays marked
// as disabled, since the mark is removed only after the checks.
void ULBAutomatedUsageTracker::enable(const std::string& conversionID) {
    if (conversionID.empty() || !ULBDevice::hasIDFA() || reporters_.contains(conversionID)) return;
    const Reporter reporter = reporters_[conversionID] = make<ULBAutomatedUsageReporter>(conversionID);
    disabledConversionIDs_.erase(conversionID);

    const double storedEnd = NSUserDefaults::standardUserDefaults().doubleForKey(usageIntervalEndKey);
    const bool goesOn = storedEnd > 0 && storedEnd <= endOfCurrentUsageInterval(0);
    if (goesOn) reportUsage(reporter, storedEnd);
    setIntervalEnd(endOfCurrentUsageInterval(storedEnd));
    // A stored end that is still ahead gives one report. If it has passed, as with 1000 at 9000,
    // both 1000 and the new end 11800 are reported. One more than an hour ahead is ignored and a
    // new interval begins.
    if (std::abs(intervalEnd_ - storedEnd) >= sameMomentSeconds) reportUsage(reporter, intervalEnd_);
    if (!std::exchange(hasStartedUsageReporting_, true)) reportAtSecondsSince1970(intervalEnd_);
}

void ULBAutomatedUsageTracker::setIntervalEnd(double since1970) {
    intervalEnd_ = since1970;
    NSUserDefaults::standardUserDefaults().setObject(since1970, usageIntervalEndKey);
}

void ULBAutomatedUsageTracker::reportAtSecondsSince1970(double time) {
    // Without the extra millisecond the timer could fire exactly at the end, get the same interval
    // back and set itself up for it again.
    const Duration delay = durationFromSeconds(std::max(0.0, Date::since1970(time).sinceNow())) + pastTheIntervalEnd;
    lockQueue_->after(delay, weakly(this, [this] { reportingIntervalElapsed(); }));
}

void ULBAutomatedUsageTracker::reportingIntervalElapsed() {
    const double ended = intervalEnd_;
    setIntervalEnd(endOfCurrentUsageInterval(ended));
    for (const auto& [conversionID, reporter] : reporters_)
        if (std::abs(ended - reporter->timestamp) >= sameMomentSeconds) reportUsage(reporter, ended);
    reportAtSecondsSince1970(intervalEnd_);
}

}  // namespace dulm
