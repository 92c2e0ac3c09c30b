#pragma once
#include <mutex>
#include <string>

#include "net/runtime/metrics/sample_counts.h"
#include "net/runtime/time.h"
#include "net/runtime/values.h"

// Measurements by name. To record one whose name is fixed, take a HistogramSite (histogram_site.h); the factories below are for names
// that are put together at run time. All of it may be used on any thread.

namespace net {

enum HistogramType { HISTOGRAM, LINEAR_HISTOGRAM, BOOLEAN_HISTOGRAM, CUSTOM_HISTOGRAM, SPARSE_HISTOGRAM };
const char* HistogramTypeName(HistogramType type);

constexpr int32_t kUsualHistogramFlags = 0x1;  // only ever shown
constexpr int32_t kHexRangesFlag = 0x8000;     // bounds are written in hexadecimal

enum HistogramInconsistency { kRangeChecksumError = 0x1, kBucketOrderError = 0x2, kCountHighError = 0x4, kCountLowError = 0x8 };

/// Belongs to the StatisticsRecorder, and lives as long as the process.
class Histogram {
public:
    explicit Histogram(std::string name) : name_(std::move(name)) {}
    virtual ~Histogram() = default;

    const std::string& name() const { return name_; }
    int32_t flags() const { return flags_; }
    void AddFlags(int32_t flags) { flags_ |= flags; }
    virtual HistogramType GetType() const = 0;
    virtual bool MatchesArguments(int32_t /* minimum */, int32_t /* maximum */, size_t /* bucket_count */) const { return false; }

    virtual void Add(int32_t sample) = 0;
    virtual void AddSamples(const SampleCounts& samples) = 0;
    virtual bool AddSamplesFromPickle(PickleReader& reader) = 0;
    virtual std::unique_ptr<SampleCounts> CopySamples() const = 0;
    /// Bits of HistogramInconsistency, of the histogram and a copy of its samples.
    virtual int CheckConsistency(const SampleCounts&) const { return 0; }

    // Append a bar graph.
    void WriteText(std::string& output) const { WriteTextImpl("\n", output); }
    void WriteHtml(std::string& output) const;

    virtual void PickleInfo(Pickle& pickle) const;  // what it is, without its samples
    virtual void DescribeParameters(DictValue&) const {}
    virtual void DescribeBuckets(int32_t& /* count */, int64_t& /* sum */, ArrayValue& /* buckets */) const {}

protected:
    virtual void WriteTextImpl(const char* line_end, std::string& output) const = 0;
    std::string HeaderText(int32_t total, std::string_view average) const;
    std::string NumericRangeText(int32_t value) const;

private:
    const std::string name_;
    std::atomic<int32_t> flags_ = 0;
};

/// Every type but the sparse one: they differ only in their bounds and in how they are drawn. A sample takes no lock; one that is too
/// small or too large counts in the first or the last bucket.
class BucketedHistogram final : public Histogram {
public:
    using Descriptions = std::map<int32_t, std::string>;  // shown in place of a bucket's lower bound

    BucketedHistogram(std::string name, HistogramType type, int32_t minimum, int32_t maximum, std::shared_ptr<const BucketRanges> ranges,
                      Descriptions descriptions = {});

    HistogramType GetType() const override { return type_; }
    bool MatchesArguments(int32_t minimum, int32_t maximum, size_t bucket_count) const override;
    const BucketRanges& ranges() const { return *ranges_; }

    void Add(int32_t sample) override;
    void AddSamples(const SampleCounts& samples) override { samples_.Add(samples); }
    bool AddSamplesFromPickle(PickleReader& reader) override { return samples_.AddFromPickle(reader); }
    std::unique_ptr<SampleCounts> CopySamples() const override { return CopyVector(); }
    int CheckConsistency(const SampleCounts& samples) const override;

    void PickleInfo(Pickle& pickle) const override;
    void DescribeParameters(DictValue& parameters) const override;
    void DescribeBuckets(int32_t& count, int64_t& sum, ArrayValue& buckets) const override;

private:
    std::unique_ptr<SampleVector> CopyVector() const;
    void WriteTextImpl(const char* line_end, std::string& output) const override;
    bool PrintEmptyBucket(size_t index) const { return !descriptions_.contains(ranges_->range(index)); }
    double BucketSize(int32_t count, size_t index) const;
    std::string BucketRangeText(size_t index) const;

    const HistogramType type_;
    const int32_t declared_minimum_, declared_maximum_;
    const std::shared_ptr<const BucketRanges> ranges_;
    const Descriptions descriptions_;
    SampleVector samples_;
};

/// Counts every value by itself, negative ones too: for a few out of very many, such as error numbers. A sample takes a lock.
class SparseHistogram final : public Histogram {
public:
    using Histogram::Histogram;
    HistogramType GetType() const override { return SPARSE_HISTOGRAM; }

    void Add(int32_t sample) override;
    void AddSamples(const SampleCounts& samples) override;
    bool AddSamplesFromPickle(PickleReader& reader) override;
    std::unique_ptr<SampleCounts> CopySamples() const override;

private:
    void WriteTextImpl(const char* line_end, std::string& output) const override;

    mutable std::mutex mutex_;  // a leaf
    SampleCountMap samples_;
};

// Each gives the process's histogram of that name, and makes it if there is none. Null while the process ends, and from those that take
// a minimum when the name has been used with other arguments.
Histogram* GetOrCreateHistogram(std::string_view name, int32_t minimum, int32_t maximum, size_t bucket_count, int32_t flags);
Histogram* GetOrCreateTimeHistogram(std::string_view name, Duration minimum, Duration maximum, size_t bucket_count, int32_t flags);
Histogram* GetOrCreateLinearHistogram(std::string_view name, int32_t minimum, int32_t maximum, size_t bucket_count, int32_t flags,
                                      const BucketedHistogram::Descriptions& descriptions = {});
Histogram* GetOrCreateBooleanHistogram(std::string_view name, int32_t flags);
Histogram* GetOrCreateCustomHistogram(std::string_view name, const std::vector<int32_t>& bounds, int32_t flags);
Histogram* GetOrCreateSparseHistogram(std::string_view name, int32_t flags);

/// Bounds that give each of the values a bucket of its own.
std::vector<int32_t> CustomRangesFromArray(const std::vector<int32_t>& values);

// Both take null. What doesn't fit into 32 bits counts as the nearest that does.
void AddSampleToHistogram(Histogram* histogram, int64_t sample);
inline void AddTimeSampleToHistogram(Histogram* histogram, Duration time) { AddSampleToHistogram(histogram, time.InMilliseconds()); }

}  // namespace net
