#pragma once
#include "platform/dispatch/process.h"

namespace dulm {

/// The library's clock.
struct VOBDateProvider {
    static Date currentDate() { return Date::now(); }
    static double timeIntervalSinceNowForDate(Date date) { return date.sinceNow(); }
    /// On the caller's loop.
    static std::shared_ptr<Timer> singleRunTimerWithTimeInterval(double seconds, Job job) {
        return RunLoop::current().after(durationFromSeconds(seconds), std::move(job));
    }
};

}  // namespace dulm
