/*
 * Puts the prefix of a cache type before a histogram's name and adds a sample to the histogram of
 * that name, which is looked up or created at each call. Objects without a prefix drop their
 * samples. The one member is a pointer that never changes, so copies can go along with tasks to
 * other threads.
 */
#pragma once
#include <chrono>
#include <string>

#include "net/disk_cache/disk_cache.h"
#include "net/runtime/metrics/histogram.h"

namespace net {

/// The histograms of a simple cache: each type of cache has its own, and some have none. For any thread.
class SimpleCacheHistograms {
public:
    // Literals outlive every copy of the object; types not named here get an empty one, which the
    // methods recognise by its first character.
    explicit SimpleCacheHistograms(CacheType type)
        : prefix_(type == CacheType::kHttp          ? "SimpleCache.Http."
                  : type == CacheType::kMedia       ? "SimpleCache.Media."
                  : type == CacheType::kApplication ? "SimpleCache.App."
                                                    : "") {}

    void Enumeration(std::string_view name, int sample, int boundary) const {
        // A boundary of 4 asks for 5 buckets: samples 0 to 3 and whatever lies beyond.
        if (*prefix_) AddSampleToHistogram(GetOrCreateLinearHistogram(Name(name), 1, boundary, size_t(boundary) + 1, kFlags), sample);
    }
    void Boolean(std::string_view name, bool sample) const {
        if (*prefix_) AddSampleToHistogram(GetOrCreateBooleanHistogram(Name(name), kFlags), sample);
    }
    void Count(std::string_view name, int64_t sample, int32_t minimum, int32_t maximum, size_t buckets = 50) const {
        if (*prefix_) AddSampleToHistogram(GetOrCreateHistogram(Name(name), minimum, maximum, buckets, kFlags), sample);
    }
    void Time(std::string_view name, Duration sample, Duration minimum = std::chrono::milliseconds(1),
              Duration maximum = std::chrono::seconds(10)) const {
        if (*prefix_) AddTimeSampleToHistogram(GetOrCreateTimeHistogram(Name(name), minimum, maximum, 50, kFlags), sample);
    }
    void Sparse(std::string_view name, int64_t sample) const {
        if (*prefix_) AddSampleToHistogram(GetOrCreateSparseHistogram(Name(name), kFlags), sample);
    }

private:
    static constexpr int32_t kFlags = kUsualHistogramFlags;
    std::string Name(std::string_view name) const { return prefix_ + std::string(name); }
    const char* const prefix_;
};

}  // namespace net
