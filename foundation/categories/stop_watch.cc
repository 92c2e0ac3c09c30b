#include "foundation/categories/stop_watch.h"

#include "platform/base/text.h"

namespace dulm {

void BXRStopWatch::start() {
    std::lock_guard guard(lock_);
    startDate_ = Date::now();
}

double BXRStopWatch::lap() {
    std::lock_guard guard(lock_);
    lastLap_ = Date::now();
    return *lastLap_ - startDate_;
}

double BXRStopWatch::lapDelta() {
    std::lock_guard guard(lock_);
    const Date before = lastLap_.value_or(startDate_);
    lastLap_ = Date::now();
    return *lastLap_ - before;
}

double BXRStopWatch::lapAndSave(const std::string& name) {
    std::lock_guard guard(lock_);
    return events_.emplace_back(name, lap()).second;
}

double BXRStopWatch::timeWithName(const std::string& name) {
    std::lock_guard guard(lock_);
    for (auto& [saved, time] : events_)
        if (saved == name) return time;
    return Date::distantFuture() - startDate_;
}

void BXRStopWatch::reset() {
    std::lock_guard guard(lock_);
    events_.clear();
}

std::string BXRStopWatch::description() const {
    std::lock_guard guard(lock_);
    std::vector<std::string> lines;
    for (auto& [name, time] : events_) lines.push_back(format("%3.0f msecs %@", time * 1000, name));
    return format("Stopwatch start %@\n", startDate_) + join(lines, "\n");
}

}  // namespace dulm
