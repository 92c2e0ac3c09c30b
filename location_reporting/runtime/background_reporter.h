#pragma once
#include "location_reporting/runtime/monitor.h"
#include "platform/dispatch/engine.h"

namespace dulm {

/// Tells the monitor which work keeps the application running in the background, or since when it has been running without any; and raises
/// the alarm when that has gone on for too long. Both hear of it later, on the main thread. The background observer's lock guards it.
class ULRBackgroundReporter {
public:
    Job alarm() const { return alarm_; }
    void setAlarm(Job alarm);

    void noteIdleInBackground();
    void noteReasonToRun();  // the foreground, or work of the library
    void raiseAlarmIfDue();

    /// Unless forced, only what is news.
    void tell(const std::shared_ptr<ULRMonitor>& monitor, const std::vector<std::string>& workIdentifiers, bool forced);
    void forget();  // there is nobody to tell, or nothing

private:
    Job alarm_;
    bool alarmFired_ = false;
    std::optional<Date> idleSince_, toldOfIdlenessAt_;
    std::vector<std::string> toldIdentifiers_;
};

}  // namespace dulm
