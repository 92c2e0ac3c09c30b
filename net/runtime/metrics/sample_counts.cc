/*
 * Adds samples to histogram counts, merges one set of counts into another or takes it out again,
 * and carries a set through a pickle. Add, Subtract and AddFromPickle all end in Merge, which
 * changes the base class's totals first and then hands each bucket to AddToBucket of the vector or
 * the map. Serialize and AddFromPickle must agree on the order of the fields.
 */
#include "net/runtime/metrics/sample_counts.h"

namespace net {

int32_t SampleCounts::TotalCount() const {
    // Summed in 64 bits and cut to 32 only at the end, so that the result wraps as redundant_count
    // does.
    int64_t total = 0;
    for (const SampleBucket& bucket : Buckets()) total += bucket.count;
    return int32_t(total);
}

void SampleCounts::IncreaseTotals(int64_t sum, int32_t count) {
    sum_.fetch_add(sum, std::memory_order_relaxed);
    redundant_count_.fetch_add(count, std::memory_order_relaxed);
}

bool SampleCounts::Merge(int64_t sum, int32_t count, const std::vector<SampleBucket>& buckets, int sign) {
    // Unsigned, because signed overflow is undefined: times -1, even the lowest int64_t wraps to
    // itself.
    const auto with_sign = [&](int64_t number) { return int64_t(uint64_t(number) * uint64_t(sign)); };
    IncreaseTotals(with_sign(sum), int32_t(with_sign(count)));
    for (const SampleBucket& bucket : buckets)
        if (!AddToBucket({bucket.minimum, bucket.maximum, int32_t(with_sign(bucket.count))})) return false;
    return true;
}

void SampleCounts::Serialize(Pickle& pickle) const {
    pickle.WriteInt64(sum());
    pickle.WriteInt(redundant_count());
    for (const SampleBucket& bucket : Buckets()) {
        pickle.WriteInt(bucket.minimum);
        pickle.WriteInt(int32_t(bucket.maximum));
        pickle.WriteInt(bucket.count);
    }
}

bool SampleCounts::AddFromPickle(PickleReader& reader) {
    int64_t sum = 0;
    int32_t total = 0;
    if (!reader.ReadInt64(sum) || !reader.ReadInt(total)) return false;
    std::vector<SampleBucket> buckets;
    for (int32_t minimum = 0, maximum = 0, count = 0; reader.ReadInt(minimum) && reader.ReadInt(maximum) && reader.ReadInt(count);) {
        // The largest value, 2147483647, has the maximum 2147483648, which Serialize writes as
        // -2147483648. The unsigned difference is 1 again, and minimum + 1 restores the 64-bit
        // maximum.
        const uint32_t width = uint32_t(maximum) - uint32_t(minimum);  // also where the maximum has wrapped
        buckets.push_back({minimum, int64_t(minimum) + width, count});
    }
    return Merge(sum, total, buckets, 1);
}

// ---- SampleVector ----

void SampleVector::Accumulate(int32_t value, int32_t count) {
    counts_[ranges_->BucketIndex(value)].fetch_add(count, std::memory_order_relaxed);
    IncreaseTotals(int64_t(value) * count, count);
}

std::vector<SampleBucket> SampleVector::Buckets() const {
    std::vector<SampleBucket> buckets;
    for (size_t i = 0; i < counts_.size(); ++i)
        if (const int32_t count = CountAtIndex(i)) buckets.push_back({ranges_->range(i), ranges_->range(i + 1), count});
    return buckets;
}

bool SampleVector::AddToBucket(const SampleBucket& bucket) {
    if (bucket.minimum < ranges_->entries().front() || bucket.minimum >= ranges_->entries().back()) return false;
    const size_t index = ranges_->BucketIndex(bucket.minimum);
    // Both limits must match, since the samples of a bucket that was cut differently can't be
    // divided among those here.
    if (bucket.minimum != ranges_->range(index) || bucket.maximum != ranges_->range(index + 1)) return false;
    counts_[index].fetch_add(bucket.count, std::memory_order_relaxed);
    return true;
}

// ---- SampleCountMap ----

void SampleCountMap::Accumulate(int32_t value, int32_t count) {
    counts_[value] += uint32_t(count);
    IncreaseTotals(int64_t(value) * count, count);
}

int32_t SampleCountMap::CountOf(int32_t value) const {
    const auto found = counts_.find(value);
    return found == counts_.end() ? 0 : int32_t(found->second);
}

std::vector<SampleBucket> SampleCountMap::Buckets() const {
    std::vector<SampleBucket> buckets;
    // After a Subtract a value can stay in the map with a count of zero; it is passed over here.
    for (const auto& [value, count] : counts_)
        if (count != 0) buckets.push_back({value, int64_t(value) + 1, int32_t(count)});
    return buckets;
}

bool SampleCountMap::AddToBucket(const SampleBucket& bucket) {
    // Compared in 64 bits, so that 2147483647 has a successor too.
    if (bucket.maximum != int64_t(bucket.minimum) + 1) return false;
    counts_[bucket.minimum] += uint32_t(bucket.count);
    return true;
}

}  // namespace net
