/*
 * Records samples in histograms that are made at their first use and then found again by their
 * short name. Each public method brings its own way to make one, and Record does the rest: it
 * looks up or makes the histogram under a lock and adds the sample. The prefix and the map are in
 * one shared block, so a histogram found through one copy is known to the others.
 */
#pragma once
#include <map>
#include <mutex>

#include "net/runtime/metrics/histogram.h"

namespace net {

/// Histograms whose names begin alike, for those that know only at run time how: each cache has its own. Copies share what was looked up.
/// For any thread. Without a prefix, nothing is recorded.
class HistogramGroup {
public:
    // An empty prefix leaves the pointer null, which is what Record tests before anything else.
    explicit HistogramGroup(std::string prefix) : known_(prefix.empty() ? nullptr : std::make_shared<Known>(std::move(prefix))) {}

    void Enumeration(std::string_view name, int sample, int boundary) const {
        Record(name, sample, [=](const std::string& full_name) {
            // Samples run from 0 to boundary - 1. A boundary of 5 asks for 6 buckets: one below
            // the minimum of 1, for the sample 0, one each for 1 to 4, and one for 5 and above.
            return GetOrCreateLinearHistogram(full_name, 1, boundary, size_t(boundary) + 1, kUsualHistogramFlags);
        });
    }
    void Boolean(std::string_view name, bool sample) const {
        Record(name, sample, [](const std::string& full_name) { return GetOrCreateBooleanHistogram(full_name, kUsualHistogramFlags); });
    }
    void Count(std::string_view name, int64_t sample, int32_t minimum, int32_t maximum, size_t buckets = 50) const {
        Record(name, sample, [=](const std::string& full_name) {
            return GetOrCreateHistogram(full_name, minimum, maximum, buckets, kUsualHistogramFlags);
        });
    }
    void Time(std::string_view name, Duration sample, Duration minimum = std::chrono::milliseconds(1),
              Duration maximum = std::chrono::seconds(10)) const {
        // Samples are whole milliseconds, so anything shorter than one counts as 0.
        Record(name, sample.InMilliseconds(), [=](const std::string& full_name) {
            return GetOrCreateTimeHistogram(full_name, minimum, maximum, 50, kUsualHistogramFlags);
        });
    }
    void Sparse(std::string_view name, int64_t sample) const {
        Record(name, sample, [](const std::string& full_name) { return GetOrCreateSparseHistogram(full_name, kUsualHistogramFlags); });
    }

private:
    struct Known {
        explicit Known(std::string p) : prefix(std::move(p)) {}
        const std::string prefix;
        std::mutex mutex;  // guards only the map
        // With std::less<> a string_view can be looked up without making a string first.
        std::map<std::string, Histogram*, std::less<>> histograms;
    };

    template <class Make>
    void Record(std::string_view name, int64_t sample, Make make) const {
        if (!known_) return;
        Histogram* histogram = nullptr;
        {
            std::lock_guard guard(known_->mutex);
            auto found = known_->histograms.find(name);
            // The key is the name without the prefix. Making happens once for each name, under the
            // lock, so two threads can't both do it; the kind, range and buckets of the first call
            // then hold for all later ones with that name.
            if (found == known_->histograms.end()) found = known_->histograms.emplace(name, make(known_->prefix + std::string(name))).first;
            histogram = found->second;
        }
        // Runs after the lock is released, so threads wait for each other only during the lookup.
        AddSampleToHistogram(histogram, sample);
    }

    const std::shared_ptr<Known> known_;
};

}  // namespace net
