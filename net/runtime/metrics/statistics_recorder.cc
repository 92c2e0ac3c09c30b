/*
 * Keeps the histograms and bucket ranges of a process, finds them by name or content, and prints
 * them. The static lookups go through Current and give nothing when it is null. Matching gathers
 * pointers under the mutex and WriteMatching prints after its release; the pointers hold because
 * histograms are not removed while the recorder lives.
 */
#include "net/runtime/metrics/statistics_recorder.h"

#include "net/runtime/logging.h"
#include "platform/dispatch/process.h"

namespace net {

constexpr LogSeverity kVerboseStatistics = LogSeverity(-1);

StatisticsRecorder::~StatisticsRecorder() {
    // With a minimum severity of 0, -1 lies below it and the text isn't even built.
    if (!is_active_ || kVerboseStatistics < minimum_log_severity) return;
    std::string text;
    WriteMatching("", text);
    LogRecord(kVerboseStatistics) << text;
}

StatisticsRecorder* StatisticsRecorder::Current() {
    dulm::Process* process = dulm::Process::currentOrNull();
    return process && !process->isEnding() ? &process->shared<StatisticsRecorder>() : nullptr;
}

void StatisticsRecorder::Initialize() {
    if (StatisticsRecorder* recorder = Current()) recorder->is_active_ = true;
}

bool StatisticsRecorder::IsActive() {
    const StatisticsRecorder* recorder = Current();
    return recorder && recorder->is_active_;
}

Histogram* StatisticsRecorder::RegisterOrDropDuplicate(std::unique_ptr<Histogram> histogram) {
    std::lock_guard guard(mutex_);
    // Kept although nobody can find it, because the caller goes on using the pointer. A later
    // Initialize doesn't move it into the map.
    if (!is_active_) return unregistered_.emplace_back(std::move(histogram)).get();
    std::unique_ptr<Histogram>& registered = histograms_[histogram->name()];
    // If the name is taken, the new histogram is destroyed on return, so callers must go on with
    // the returned pointer and not their own.
    if (!registered) registered = std::move(histogram);
    return registered.get();
}

std::shared_ptr<const BucketRanges> StatisticsRecorder::RegisterOrDropDuplicateRanges(BucketRanges ranges) {
    // Taken before the ranges are moved from below.
    const uint32_t checksum = ranges.checksum();
    std::lock_guard guard(mutex_);
    // Different ranges can share a checksum, so each candidate is compared in full.
    for (auto [same, end] = ranges_.equal_range(checksum); same != end; ++same)
        if (*same->second == ranges) return same->second;
    return ranges_.emplace(checksum, std::make_shared<const BucketRanges>(std::move(ranges)))->second;
}

Histogram* StatisticsRecorder::LookUpHistogram(std::string_view name) {
    StatisticsRecorder* recorder = Current();
    if (!recorder) return nullptr;
    std::lock_guard guard(recorder->mutex_);
    const auto found = recorder->histograms_.find(name);
    return found == recorder->histograms_.end() ? nullptr : found->second.get();
}

std::vector<Histogram*> StatisticsRecorder::CollectMatching(std::string_view query) {
    StatisticsRecorder* recorder = Current();
    return recorder ? recorder->Matching(query) : std::vector<Histogram*>();
}

std::vector<Histogram*> StatisticsRecorder::Matching(std::string_view query) {
    std::vector<Histogram*> matching;
    std::lock_guard guard(mutex_);
    for (const auto& [name, histogram] : histograms_)
        if (name.find(query) != std::string::npos) matching.push_back(histogram.get());
    return matching;
}

void StatisticsRecorder::WriteText(std::string_view query, std::string& output) {
    // IsActive is false without a recorder as well; the output then stays as it was.
    if (IsActive()) Current()->WriteMatching(query, output);
}

void StatisticsRecorder::WriteMatching(std::string_view query, std::string& output) {
    output += query.empty() ? "Collections of all histograms\n" : "Collections of histograms for " + std::string(query) + "\n";
    for (const Histogram* histogram : Matching(query)) {
        histogram->WriteText(output);
        output += "\n";
    }
}

}  // namespace net
