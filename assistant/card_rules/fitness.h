#pragma once
#include "messages/fitness/data_point.proto.h"

namespace dulm {

// Step counts among the watch's fitness data.

bool isValidCumulativeStepCountData(const FITDataPointChange& change);
bool isValid(const FITDataPoint& point);                 // both times and exactly one value
int32_t cumulativeStepCount(const FITDataPoint& point);  // 0, and a line in the log, unless there is exactly one value
Date startTime(const FITDataPoint& point);               // in whole seconds, as is the next
Date endTime(const FITDataPoint& point);

}  // namespace dulm
