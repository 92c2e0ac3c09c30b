#pragma once
#include <atomic>
#include <map>
#include <memory>
#include <vector>

#include "net/runtime/metrics/bucket_ranges.h"
#include "net/runtime/pickle.h"

namespace net {

/// So many samples had minimum <= value < maximum.
struct SampleBucket {
    int32_t minimum;
    int64_t maximum;  // of a sparse histogram's largest value, it lies beyond 32 bits
    int32_t count;
    friend bool operator==(const SampleBucket&, const SampleBucket&) = default;
};

/// The counts behind a histogram, or a copy of them. Counts wrap around.
class SampleCounts {
public:
    virtual ~SampleCounts() = default;

    virtual void Accumulate(int32_t value, int32_t count) = 0;
    virtual int32_t CountOf(int32_t value) const = 0;       // of the bucket that holds it
    virtual std::vector<SampleBucket> Buckets() const = 0;  // those that aren't empty, from the lowest up
    int32_t TotalCount() const;
    int64_t sum() const { return sum_.load(std::memory_order_relaxed); }
    /// The number of samples once more, counted apart from the buckets, so that damage shows.
    int32_t redundant_count() const { return redundant_count_.load(std::memory_order_relaxed); }

    // False at the first bucket that has no like here; the sum and what came before it have been taken then.
    bool Add(const SampleCounts& other) { return Merge(other.sum(), other.redundant_count(), other.Buckets(), 1); }
    bool Subtract(const SampleCounts& other) { return Merge(other.sum(), other.redundant_count(), other.Buckets(), -1); }
    bool AddFromPickle(PickleReader& reader);

    void Serialize(Pickle& pickle) const;  // as the last thing in it: the buckets go on until it ends

protected:
    void IncreaseTotals(int64_t sum, int32_t count);
    virtual bool AddToBucket(const SampleBucket& bucket) = 0;

private:
    bool Merge(int64_t sum, int32_t count, const std::vector<SampleBucket>& buckets, int sign);

    std::atomic<int64_t> sum_ = 0;
    std::atomic<int32_t> redundant_count_ = 0;
};

/// A count for each bucket. Any thread may add at any time, without a lock and without loss.
class SampleVector final : public SampleCounts {
public:
    explicit SampleVector(std::shared_ptr<const BucketRanges> ranges) : ranges_(std::move(ranges)), counts_(ranges_->bucket_count()) {}

    void Accumulate(int32_t value, int32_t count) override;
    int32_t CountOf(int32_t value) const override { return CountAtIndex(ranges_->BucketIndex(value)); }
    std::vector<SampleBucket> Buckets() const override;
    int32_t CountAtIndex(size_t index) const { return counts_[index].load(std::memory_order_relaxed); }

private:
    bool AddToBucket(const SampleBucket& bucket) override;

    const std::shared_ptr<const BucketRanges> ranges_;
    std::vector<std::atomic<int32_t>> counts_;
};

/// A count for each value that has come. For one thread at a time.
class SampleCountMap final : public SampleCounts {
public:
    void Accumulate(int32_t value, int32_t count) override;
    int32_t CountOf(int32_t value) const override;
    std::vector<SampleBucket> Buckets() const override;

private:
    bool AddToBucket(const SampleBucket& bucket) override;

    std::map<int32_t, uint32_t> counts_;  // unsigned, so that they may wrap
};

}  // namespace net
