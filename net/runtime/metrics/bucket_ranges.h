#pragma once
#include <cstddef>
#include <cstdint>
#include <limits>
#include <vector>

namespace net {

constexpr int32_t kLargestSample = std::numeric_limits<int32_t>::max();  // the open end of every last bucket

/// The bounds of a histogram's buckets: bucket i holds range(i) <= sample < range(i + 1). Never changes.
class BucketRanges {
public:
    explicit BucketRanges(std::vector<int32_t> entries);

    // From 0 to kLargestSample: one bucket for what lies below the minimum, one for the maximum and all above.
    static BucketRanges Exponential(int32_t minimum, int32_t maximum, size_t bucket_count);
    static BucketRanges Linear(int32_t minimum, int32_t maximum, size_t bucket_count);
    static BucketRanges FromList(std::vector<int32_t> bounds);  // in any order

    size_t bucket_count() const { return entries_.size() - 1; }
    int32_t range(size_t index) const { return entries_[index]; }
    const std::vector<int32_t>& entries() const { return entries_; }
    size_t BucketIndex(int32_t sample) const;  // it has to lie in one

    uint32_t checksum() const { return checksum_; }
    bool HasValidChecksum() const { return checksum_ == ComputeChecksum(); }  // false when something has written over it
    friend bool operator==(const BucketRanges& a, const BucketRanges& b) { return a.checksum_ == b.checksum_ && a.entries_ == b.entries_; }

private:
    uint32_t ComputeChecksum() const;

    std::vector<int32_t> entries_;
    uint32_t checksum_;
};

}  // namespace net
