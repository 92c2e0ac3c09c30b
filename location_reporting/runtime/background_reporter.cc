#include "location_reporting/runtime/background_reporter.h"

#include "location_reporting/runtime/description.h"
#include "location_reporting/runtime/logger.h"
#include "location_reporting/runtime/system_task.h"

namespace dulm {

constexpr double idleSecondsBeforeAlarm = 20;
constexpr double secondsBetweenIdleReports = 1;

/// Keeps the application running until the job that holds it has gone, or the system's time is up.
static std::shared_ptr<ULRSystemTask> timeForOneJob() {
    const auto time = make<ULRSystemTask>();
    time->begin("", weakly(time.get(), [time = time.get()] { time->end(); }));
    return time;
}

void ULRBackgroundReporter::setAlarm(Job alarm) {
    alarm_ = std::move(alarm);
    alarmFired_ = false;
}

void ULRBackgroundReporter::noteIdleInBackground() {
    if (!idleSince_) idleSince_ = Date::now();
}

void ULRBackgroundReporter::noteReasonToRun() {
    alarmFired_ = false;
    idleSince_.reset();
}

void ULRBackgroundReporter::raiseAlarmIfDue() {
    if (!alarm_ || alarmFired_ || !idleSince_ || -idleSince_->sinceNow() <= idleSecondsBeforeAlarm) return;
    alarmFired_ = true;
    mainQueue()->async([time = timeForOneJob(), alarm = alarm_] {
        if (time->end()) alarm();
    });
}

void ULRBackgroundReporter::tell(const std::shared_ptr<ULRMonitor>& monitor, const std::vector<std::string>& identifiers, bool forced) {
    if (forced || identifiers != toldIdentifiers_) {
        ULRLog(ULRLogLevel::Trace, "ULR is running in the background with work: %@.", ulrDescription(identifiers));
        mainQueue()->async([time = timeForOneJob(), monitor, identifiers] { monitor->runningInBackgroundWithIdentifiers(identifiers); });
    }
    toldIdentifiers_ = identifiers;
    if (!identifiers.empty()) {
        idleSince_.reset();
        toldOfIdlenessAt_.reset();
        return;
    }
    if (!forced && toldOfIdlenessAt_ && -toldOfIdlenessAt_->sinceNow() < secondsBetweenIdleReports) return;
    noteIdleInBackground();
    toldOfIdlenessAt_ = Date::now();
    ULRLog(ULRLogLevel::Trace, "ULR has been stopped in the background for %0.2fs.", Date::now() - *idleSince_);
    mainQueue()->async([time = timeForOneJob(), monitor, since = *idleSince_] { monitor->stoppedInBackgroundSinceDate(since); });
}

void ULRBackgroundReporter::forget() {
    idleSince_.reset();
    toldOfIdlenessAt_.reset();
    toldIdentifiers_.clear();
}

}  // namespace dulm
