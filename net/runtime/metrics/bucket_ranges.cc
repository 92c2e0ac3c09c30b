/*
 * Builds the bounds of histogram buckets, finds the bucket of a sample and computes the checksum
 * that reveals a changed bound. The three factories hand their lists to one constructor, which
 * computes the checksum and checks the values. Bounds have to ascend, because the lookup is a
 * binary search.
 */
#include "net/runtime/metrics/bucket_ranges.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include <zlib.h>

#include "net/runtime/logging.h"

namespace net {

BucketRanges::BucketRanges(std::vector<int32_t> entries) : entries_(std::move(entries)), checksum_(ComputeChecksum()) {
    // Two bounds enclose one bucket, the least there can be.
    Check(entries_.size() >= 2, "bucket_count >= 1u");
    for (const int32_t value : entries_) Check(value >= 0, "value >= 0");
}

BucketRanges BucketRanges::Exponential(int32_t minimum, int32_t maximum, size_t bucket_count) {
    std::vector<int32_t> entries{0, minimum};
    const double log_maximum = std::log(double(maximum));
    for (size_t i = 2; i < bucket_count; ++i) {
        const int32_t current = entries.back();
        const double log_current = std::log(double(current));
        // Spreads what is left evenly on a logarithmic scale, anew at each step, so the last step
        // lands on the maximum. From 1 to 64 with 8 buckets the bounds are 0, 1, 2, 4, 8, 16, 32,
        // 64 and kLargestSample. The minimum must be at least 1 for its logarithm.
        const auto next = int32_t(std::floor(std::exp(log_current + (log_maximum - log_current) / double(bucket_count - i)) + 0.5));
        // Rounding can repeat a small bound; this keeps them strictly ascending.
        entries.push_back(std::max(next, current + 1));
    }
    entries.push_back(kLargestSample);
    return BucketRanges(std::move(entries));
}

BucketRanges BucketRanges::Linear(int32_t minimum, int32_t maximum, size_t bucket_count) {
    Check(bucket_count >= 3, "bucket_count >= 3");
    std::vector<int32_t> entries{0};
    const auto n = double(bucket_count);
    // Goes from the minimum at i = 1 to the maximum at i = n - 1, hence the division by n - 2 and
    // the three buckets required above. 1 to 5 with 6 buckets gives 1, 2, 3, 4, 5.
    for (double i = 1; i < n; ++i) entries.push_back(int32_t((minimum * (n - 1 - i) + maximum * (i - 1)) / (n - 2) + 0.5));
    entries.push_back(kLargestSample);
    return BucketRanges(std::move(entries));
}

BucketRanges BucketRanges::FromList(std::vector<int32_t> bounds) {
    bounds.push_back(0);
    bounds.push_back(kLargestSample);
    std::sort(bounds.begin(), bounds.end());
    // Also drops a second 0 or kLargestSample if the caller's list had one.
    bounds.erase(std::unique(bounds.begin(), bounds.end()), bounds.end());
    return BucketRanges(std::move(bounds));
}

size_t BucketRanges::BucketIndex(int32_t sample) const {
    Check(sample >= entries_.front(), "value >= bucket_ranges_->range(0)");
    Check(sample < entries_.back(), "value < bucket_ranges_->range(bucket_count)");
    // Finds the first bound above the sample and steps back one: with 0, 5, 10 and kLargestSample,
    // 5 gives 2 - 1 = 1.
    return size_t(std::upper_bound(entries_.begin(), entries_.end(), sample) - entries_.begin()) - 1;
}

uint32_t BucketRanges::ComputeChecksum() const {
    static_assert(std::endian::native == std::endian::little);
    // A CRC-32 that starts with the number of entries and inverts nothing: zlib's two inversions are undone.
    const auto* bytes = reinterpret_cast<const Bytef*>(entries_.data());
    return ~uint32_t(crc32_z(~uint32_t(entries_.size()), bytes, entries_.size() * sizeof(int32_t)));
}

}  // namespace net
