/*
 * Puts a recording tracker into the shared analytics and turns each hit it has received into a
 * line of text that a test can compare. The tracker is set before the container is reported
 * available, and the `take()` that follows leaves it empty for the test.
 */
#include "analytics/gateway/testing/recorded_events.h"

#include "analytics/fields.h"

namespace dulm {

static std::string lineOfRecordedHit(const Value& hit) {
    const bool timing = hit[kDZWHitType] == kDZWTiming;
    std::string line = timing ? format("timing: %@ | %@", hit[kDZWTimingCategory], hit[kDZWTimingVar])
                              : format("%@ | %@", hit[kDZWEventCategory], hit[kDZWEventAction]);
    // Only a null label is left out; an empty one still adds its separator.
    if (const Value& label = hit[timing ? kDZWTimingLabel : kDZWEventLabel]; !label.isNull()) line += " | " + label.string();
    if (const Value& value = hit[timing ? kDZWTimingValue : kDZWEventValue]; !value.isNull()) line += " = " + value.string();
    return line;
}

RecordedEvents::RecordedEvents() {
    JEUAnalytics::sharedAnalytics().setTracker(tracker);
    JEUAnalytics::sharedAnalytics().containerAvailable(nullptr);
    take();
}

std::vector<std::string> RecordedEvents::take() {
    Process::current().run(1us);  // time moves on only when all queues are done
    std::vector<std::string> lines;
    for (const auto& hit : tracker->takeHits()) lines.push_back(lineOfRecordedHit(hit));
    return lines;
}

}  // namespace dulm
