/*
 * Counts the events of a cache and the sizes of its entries, and turns these numbers into a stored
 * record and back. Init fills the counters from a record or starts them at zero, the counting
 * methods change them in memory, and Serialize gives the bytes to store. The size buckets depend
 * on two functions that must agree, one from size to bucket and one from bucket to its lowest
 * size. Apart from that, web fonts are recognised by their keys and reported to histograms named
 * after their label.
 */
#include "net/disk_cache/blockfile/cache_stats.h"

#include <algorithm>
#include <bit>

#include "net/runtime/metrics/histogram.h"
#include "platform/base/format.h"

namespace net {

// ---- The record ----

namespace {
// Copied byte for byte to and from storage, so order and width of the fields are the format. 8 +
// 28 * 4 + 22 * 8 = 296 leaves no gaps between them.
struct StatsRecord {
    static constexpr uint32_t kSignature = 0xf01427e0;
    uint32_t signature;
    int32_t record_size;
    int32_t size_buckets[CacheStats::kSizeBucketCount];
    int64_t counters[CacheStats::kCounterCount];
};
static_assert(sizeof(StatsRecord) == 296);
}  // namespace

// In the order of the Counter values, since AppendItems finds a name by the number of its counter.
constexpr const char* kCounterNames[] = {"Open miss",           "Open hit",     "Create miss", "Create hit",  "Resurrect hit",
                                         "Create error",        "Trim entry",   "Doom entry",  "Doom cache",  "Invalid entry",
                                         "Open entries",        "Max entries",  "Timer",       "Read data",   "Write data",
                                         "Open rankings",       "Get rankings", "Fatal error", "Last report", "Last report timer",
                                         "Doom recent entries", "unused"};
static_assert(std::size(kCounterNames) == CacheStats::kCounterCount);

// With no bytes everything starts at 0. When it answers false, the object keeps what it had,
// because the members are set only after all checks.
bool CacheStats::Init(std::string_view bytes, CellAddress address) {
    StatsRecord record{};
    if (!bytes.empty()) {
        if (bytes.size() < sizeof record) return false;
        memcpy(&record, bytes.data(), sizeof record);
        // A block of zeros is one that was never written, and is accepted without a signature.
        const bool is_fresh = std::all_of(bytes.begin(), bytes.begin() + sizeof record, [](char byte) { return byte == 0; });
        if (record.signature != StatsRecord::kSignature && !is_fresh) return false;
        // Another version's: what a shorter one lacks is 0, and a longer one means something else.
        const size_t known = record.record_size < 0 || record.record_size > int(sizeof record) ? 0 : size_t(record.record_size);
        // A record that says 200 keeps its first 200 bytes, and the other 96 become 0. A negative
        // length or one above 296 clears all of it.
        memset(reinterpret_cast<char*>(&record) + known, 0, sizeof record - known);
    }
    std::copy(std::begin(record.size_buckets), std::end(record.size_buckets), size_buckets_);
    std::copy(std::begin(record.counters), std::end(record.counters), counters_);
    counters_[kUnused] = 0;
    storage_ = address;
    return true;
}

std::string CacheStats::Serialize() const {
    StatsRecord record{StatsRecord::kSignature, sizeof record};
    std::copy(std::begin(size_buckets_), std::end(size_buckets_), record.size_buckets);
    std::copy(std::begin(counters_), std::end(counters_), record.counters);
    return {reinterpret_cast<const char*>(&record), sizeof record};
}

// ---- Counting ----

int StatsSizeBucket(int64_t size) {
    // Bucket 0 ends at 1 KB and bucket 1 at 2 KB. Then come steps of 2 KB up to 20 KB, steps of 4
    // KB up to 40 KB, and from 64 KB on a bucket for each power of two.
    if (size < 1024) return 0;
    if (size < 20480) return int(size / 2048) + 1;
    // 30,000 is 9,520 above 20,480, which makes two whole steps: bucket 13.
    if (size < 40960) return int((size - 20480) / 4096) + 11;
    // The number of bits is the bucket: 100,000 needs 17. The last bucket takes everything from 64
    // MB up.
    return std::min(int(std::bit_width(uint64_t(size))), CacheStats::kSizeBucketCount - 1);
}

int64_t StatsBucketLowerBound(int bucket) {
    if (bucket < 2) return 1024 * bucket;
    if (bucket < 12) return 2048 * (bucket - 1);
    if (bucket < 17) return 4096 * (bucket - 11) + 20480;
    // Has to match the bit count above: a size of n bits is at least 2 to the power n - 1, so
    // bucket 20 begins at 65,536 << 3, or 512 KB.
    return int64_t(65536) << (bucket - 17);
}

void CacheStats::MoveSizeBucket(int64_t old_size, int64_t new_size) {
    // A size of 0 stands for no data and is in no bucket, so a new entry only adds and a removed
    // one only subtracts.
    if (new_size) ++size_buckets_[StatsSizeBucket(new_size)];
    if (old_size) --size_buckets_[StatsSizeBucket(old_size)];
}

int64_t CacheStats::LargeEntriesSize() const {
    int64_t size = 0;
    // Counts each entry with the lowest size of its bucket, so the sum is an estimate from below:
    // two entries of 700 KB add 1 MB. Bucket 20 is the first, at 512 KB.
    for (int bucket = 20; bucket < kSizeBucketCount; ++bucket) size += size_buckets_[bucket] * (int64_t(512 * 1024) << (bucket - 20));
    return size;
}

int CacheStats::Ratio(Counter hit, Counter miss) const {
    const int64_t hits = counters_[hit], all = hits + counters_[miss];
    // 3 hits and 1 miss give 75; fractions are cut off. Without hits the answer is 0, which also
    // avoids a division by zero.
    return hits > 0 && all > 0 ? int(double(hits) * 100 / double(all)) : 0;
}

void CacheStats::ResetRatios() {
    // Hits and misses of opening are cleared together, or the next ratio would mix old and new
    // counts.
    for (const Counter counter : {kOpenHit, kOpenMiss, kResurrectHit, kCreateHit}) counters_[counter] = 0;
}

void CacheStats::AppendItems(std::vector<std::pair<std::string, std::string>>& items) const {
    for (int i = 0; i < kSizeBucketCount; ++i) items.emplace_back(dulm::format("Size%02d", i), dulm::format("0x%08x", size_buckets_[i]));
    for (int i = 0; i < kCounterCount; ++i) items.emplace_back(kCounterNames[i], dulm::format("0x%llx", counters_[i]));
}

// ---- Web fonts ----

constexpr std::string_view kWebFontLocations[] = {"themes.content.quemba.test/static/webfont/", "cdn.fonts.quemba.test/",
                                                  "fonts.quemba.test/s/"};

std::string WebFontLabel(std::string_view key) {
    // The length of the scheme to cut off, with 0 for a key that has neither.
    const size_t scheme = key.starts_with("http://") ? 7 : key.starts_with("https://") ? 8 : 0;
    if (!scheme) return "";
    key.remove_prefix(scheme);
    // The first place that fits decides, and later ones are not tried.
    for (const std::string_view location : kWebFontLocations) {
        if (!key.starts_with(location)) continue;
        key.remove_prefix(location.size());
        for (const char* family : {"fenlix", "opensans"})
            if (key.starts_with(family)) return family;
        return "others";
    }
    return "";
}

void RecordWebFontEvent(std::string_view key, WebFontEventKind kind) {
    const std::string label = WebFontLabel(key);
    if (label.empty()) return;
    // The label is one of three words and not the key itself, so there are at most three of these
    // histograms.
    AddSampleToHistogram(GetOrCreateLinearHistogram("WebFont.DiskCacheHit_" + label, 1, 3, 4, kUsualHistogramFlags), kind);
}

void RecordWebFontUse(std::string_view key, const char* what, int reuse_count, Time created) {
    const std::string label = WebFontLabel(key);
    if (label.empty()) return;
    // Both samples share the label and the caller's `what` in the histogram name; only the first
    // part differs.
    const auto record = [&](const char* name, int64_t sample) {
        const std::string full_name = dulm::format("WebFont.DiskCache.%s.%s_%s", name, what, label);
        AddSampleToHistogram(GetOrCreateHistogram(full_name, 1, CacheHistograms::kTenThousand, 50, kUsualHistogramFlags), sample);
    };
    record("ReuseCount", reuse_count);
    record("EntryAge", (Time::Now() - created).InHours());
}

}  // namespace net
