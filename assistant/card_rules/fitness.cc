/*
 * Recognises cumulative step counts among fitness data and reads their value and times; the whole
 * check of a change includes the check of its point.
 */
#include "assistant/card_rules/fitness.h"

#include "assistant/card_rules/support.h"
#include "foundation/logging/log.h"
#include "platform/base/text.h"

namespace dulm {

constexpr int64_t nanosecondsPerSecond = 1'000'000'000;

bool isValidCumulativeStepCountData(const FITDataPointChange& change) {
    // The data type is the second colon-separated part, so an id with fewer than two parts is
    // refused before parts[1] is read.
    const auto parts = split(change.dataSourceId(), ":");
    return parts.size() >= 2 && parts[1] == "com.quemba.step_count.cumulative" && isValid(*change.dataPoint());
}

bool isValid(const FITDataPoint& point) { return point.hasStartTimeNanos() && point.hasEndTimeNanos() && point.valueArray().size() == 1; }

int32_t cumulativeStepCount(const FITDataPoint& point) {
    if (point.valueArray().size() == 1) return point.valueArray()[0]->intVal();
    logError("Malformed FITDataPoint: %@ #fit", point.description());
    return 0;
}

// The division drops the fraction: 1,999,999,999 nanoseconds become second 1.
Date startTime(const FITDataPoint& point) { return dateOfSeconds(point.startTimeNanos() / nanosecondsPerSecond); }
Date endTime(const FITDataPoint& point) { return dateOfSeconds(point.endTimeNanos() / nanosecondsPerSecond); }

}  // namespace dulm
