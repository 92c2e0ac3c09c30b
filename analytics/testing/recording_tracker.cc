/*
 * Keeps parameters and hits in memory under one lock; takeHits hands over the hits and empties the
 * list.
 */
#include "analytics/testing/recording_tracker.h"

namespace dulm {

std::vector<Dictionary> RecordingTracker::takeHits() {
    std::lock_guard guard(lock_);
    return std::exchange(hits_, {});
}

void RecordingTracker::set(const std::string& parameterName, const DZWText& value) {
    std::lock_guard guard(lock_);
    parameters_[parameterName] = value;
}

DZWText RecordingTracker::get(const std::string& parameterName) {
    std::lock_guard guard(lock_);
    return DZWUtil::textOf(Value(parameters_)[parameterName]);
}

void RecordingTracker::send(const Dictionary& hit) {
    std::lock_guard guard(lock_);
    // The hit is laid over a copy, so its values don't leak into later hits.
    DZWUtil::layOver(hits_.emplace_back(parameters_), hit);
}

}  // namespace dulm
