#pragma once
#include <cstdint>
#include <functional>
#include <vector>

#include "net/runtime/time.h"

namespace net {

class Histogram;

/// The way to record a measurement: a constant at the top of the file, and a line where it is measured.
///
///     const HistogramSite kFlushTime = HistogramSite::Times("PlatformFile.FlushTime");
///     kFlushTime.AddTime(TimeTicks::Now() - began);
///
/// Only its first sample in a process looks the name up. Where the name is taken by a histogram with other arguments, and where there is
/// no process, samples are dropped. For any thread. Each site takes a place in every process for good: make none that isn't static.
class HistogramSite {
public:
    static HistogramSite Counts(const char* name, int32_t minimum = 1, int32_t maximum = 1000000, size_t bucket_count = 50);
    static HistogramSite Times(const char* name, Duration minimum = std::chrono::milliseconds(1),
                               Duration maximum = std::chrono::seconds(10), size_t bucket_count = 50);
    static HistogramSite Linear(const char* name, int32_t minimum, int32_t maximum, size_t bucket_count);
    /// A bucket for each value below the boundary.
    static HistogramSite Enumeration(const char* name, int32_t boundary) { return Linear(name, 1, boundary, size_t(boundary) + 1); }
    static HistogramSite Boolean(const char* name);
    static HistogramSite Custom(const char* name, std::vector<int32_t> bounds);
    static HistogramSite Sparse(const char* name);
    /// For other flags, or descriptions: calls one of the factories in histogram.h.
    explicit HistogramSite(std::function<Histogram*()> get_or_create);
    HistogramSite(const HistogramSite&) = delete;

    void Add(int64_t sample) const;
    void AddTime(Duration time) const { Add(time.InMilliseconds()); }

private:
    const std::function<Histogram*()> get_or_create_;
    const size_t number_;
};

}  // namespace net
