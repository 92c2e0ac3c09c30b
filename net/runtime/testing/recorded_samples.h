#pragma once
#include "net/runtime/metrics/statistics_recorder.h"

namespace net {

using CountsByBucket = std::map<int32_t, int32_t>;  // by the lower bound

/// What a histogram holds; nothing when there is none of that name. The test calls StatisticsRecorder::Initialize before anything is
/// recorded.
inline CountsByBucket RecordedSamples(std::string_view name) {
    CountsByBucket counts;
    if (const Histogram* histogram = StatisticsRecorder::LookUpHistogram(name))
        for (const SampleBucket& bucket : histogram->CopySamples()->Buckets()) counts[bucket.minimum] = bucket.count;
    return counts;
}

}  // namespace net
