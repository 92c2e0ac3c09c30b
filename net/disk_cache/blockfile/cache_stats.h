#pragma once
#include <string>
#include <utility>
#include <vector>

#include "net/disk_cache/blockfile/disk_format.h"
#include "net/disk_cache/histogram_group.h"
#include "net/runtime/time.h"

namespace net {

/// What a cache counts over all its runs: events, and pieces of stored data by their size. Its cell in the cache's files keeps it.
class CacheStats {
public:
    enum Counter : int {
        kOpenMiss,
        kOpenHit,
        kCreateMiss,
        kCreateHit,
        kResurrectHit,
        kCreateError,
        kTrimEntry,
        kDoomEntry,
        kDoomCache,
        kInvalidEntry,
        kOpenEntries,
        kMaxEntries,
        kTimer,
        kReadData,
        kWriteData,
        kOpenRankings,
        kGetRankings,
        kFatalError,
        kLastReport,
        kLastReportTimer,
        kDoomRecentEntries,
        kUnused,
        kCounterCount
    };
    static constexpr int kSizeBucketCount = 28;
    static constexpr int kReservedRecordBytes = 512;

    /// From the bytes of its cell; none for a new one. False when they are something else.
    bool Init(std::string_view bytes, CellAddress address);
    std::string Serialize() const;
    CellAddress storage() const { return storage_; }

    void OnStatsEvent(Counter counter) { ++counters_[counter]; }
    void SetCounterValue(Counter counter, int64_t value) { counters_[counter] = value; }
    int64_t CounterValue(Counter counter) const { return counters_[counter]; }

    /// A piece of data has another size now; 0 is none.
    void MoveSizeBucket(int64_t old_size, int64_t new_size);
    /// For the report of all sizes: clears buckets that have become negative.
    int32_t TakeSizeBucket(int bucket) { return size_buckets_[bucket] = std::max(size_buckets_[bucket], 0); }
    int64_t LargeEntriesSize() const;

    int HitRatio() const { return Ratio(kOpenHit, kOpenMiss); }  // in percent
    int ResurrectRatio() const { return Ratio(kResurrectHit, kCreateHit); }
    void ResetRatios();

    void AppendItems(std::vector<std::pair<std::string, std::string>>& items) const;

private:
    int Ratio(Counter hit, Counter miss) const;

    CellAddress storage_;
    int32_t size_buckets_[kSizeBucketCount] = {};
    int64_t counters_[kCounterCount] = {};
};

int StatsSizeBucket(int64_t size);
int64_t StatsBucketLowerBound(int bucket);

/// The histograms of a cache: each type of cache has its own.
class CacheHistograms {
public:
    explicit CacheHistograms(int cache_type) : group_("DiskCache." + std::to_string(cache_type) + ".") {}
    void Time(std::string_view name, TimeTicks began) const { group_.Time(name, TimeTicks::Now() - began); }
    void Count(std::string_view name, int64_t sample, int32_t maximum = 1000000) const { group_.Count(name, sample, 1, maximum); }
    void Percentage(std::string_view name, int64_t sample) const { group_.Enumeration(name, int(sample), 101); }
    void Error(std::string_view name, int sample) const { group_.Enumeration(name, sample, 50); }
    static constexpr int32_t kTenThousand = 10000;  // for counts in hours and megabytes

private:
    const HistogramGroup group_;
};

/// The font family that a key of the fonts' service asks for; empty for other keys.
std::string WebFontLabel(std::string_view key);
enum WebFontEventKind { kWebFontMiss, kWebFontHit, kWebFontEvicted };
void RecordWebFontEvent(std::string_view key, WebFontEventKind kind);
/// When an entry is used again ("Hit") or evicted ("Evict").
void RecordWebFontUse(std::string_view key, const char* what, int reuse_count, Time created);

}  // namespace net
