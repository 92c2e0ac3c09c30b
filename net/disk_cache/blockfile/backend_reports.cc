/*
 * Keeps the cache's counters in a cell of its own block files, brings them up to date at each
 * timer tick and turns them into histogram samples. LoadStats has to fill stats_ first, since
 * ReportDue and the tick read their counters from there. ReportDue makes one decision, which both
 * the size report at loading and the usage report of the first working tick follow. The tick also
 * measures the load, starts trimming and saves the counters. ReportUsage resets some of what it
 * has reported, so that the next report starts from there.
 */
#include "net/disk_cache/blockfile/backend_impl.h"
#include "net/runtime/metrics/histogram.h"
#include "net/runtime/random.h"

// What the cache tells of itself: its statistics, which survive the program, and a report once a week.

namespace net {

constexpr int kTicksBetweenSaves = 10;
constexpr int kBusyEntries = 300;  // in one interval
constexpr int64_t kBusyBytes = 7 << 20;
constexpr Duration kReportInterval = std::chrono::hours(7 * 24);
constexpr int32_t kTenThousandHours = CacheHistograms::kTenThousand;

// A zero divisor gives 0, so the ratios of an empty cache come out as 0.
static int64_t Quotient(int64_t a, int64_t b) { return b ? a / b : 0; }
// Rounds down: 1.9 MB counts as 1, and anything under 1 MB as 0.
static int64_t InMegabytes(int64_t bytes) { return bytes >> 20; }
static int64_t HoursSince(int64_t time) { return (Time::Now() - Time::FromMicroseconds(time)).InHours(); }

// ---- Keeping them ----

bool BackendImpl::LoadStats() {
    const CellAddress known = header_->stats_cell;
    // Without a cell in the header, 256-byte blocks for the whole record are reserved, and their
    // address is kept in the header for the next run to find.
    if (!known.value()) {
        const CellAddress cell = block_files_.CreateBlock(kBlocksOf256, CacheStats::kReservedRecordBytes / 256);
        if (!cell.IsSet()) return false;
        header_->stats_cell = cell;
        return stats_.Init("", cell);
    }
    const auto file = BlockFileFor(known);
    std::string bytes(size_t(known.CellSize()), '\0');
    // The order counts: Init must see the bytes only after a successful read. A file that can't be
    // had, a failed read or a record that Init refuses makes loading fail.
    if (!file || !file->Read(bytes.data(), int64_t(bytes.size()), known.DataOffset()) || !stats_.Init(bytes, known)) return false;
    // Only after Init, as ReportDue takes the time of the last report from stats_.
    if (settings_.type == CacheType::kHttp && ReportDue()) ReportSizes();
    return true;
}

void BackendImpl::SaveStats() {
    const std::string bytes = stats_.Serialize();
    // Without the file this save is skipped silently; the counters stay in memory for the next
    // one.
    if (const auto file = BlockFileFor(stats_.storage())) file->Write(bytes.data(), int64_t(bytes.size()), stats_.storage().DataOffset());
}

void BackendImpl::GetStats(std::vector<std::pair<std::string, std::string>>& items) const {
    if (IsDisabled()) return;
    items.emplace_back("Entries", std::to_string(header_->entry_count));
    items.emplace_back("Pending IO", std::to_string(pending_io_));
    items.emplace_back("Max size", std::to_string(max_size_));
    items.emplace_back("Current size", std::to_string(header_->stored_bytes));
    items.emplace_back("Cache type", "Blockfile Cache");
    stats_.AppendItems(items);
}

// ---- Every 30 seconds ----

void BackendImpl::OnTimerTick() {
    // Tried again at each tick for as long as the cache is disabled and no entry is open. The
    // check after it ends the tick before the header or the counters of a cache that is still
    // disabled are touched.
    if (is_disabled_ && open_entries_.empty()) RebuildCache(true);  // the disk has refused it before
    if (IsDisabled()) return;
    OnStatsEvent(CacheStats::kTimer);
    const int64_t open_now = int64_t(open_entries_.size()), average = stats_.CounterValue(CacheStats::kOpenEntries);
    // The stored average moves a fiftieth of the way towards the present number, but by at least
    // 1, as the integer division would leave it stuck when less than 50 away. From 100, it goes to
    // 104 with 300 open, and to 101 with 110 open. With none open it stays as it is.
    if (open_now && open_now != average) {
        const int64_t step = (open_now - average) / 50;
        stats_.SetCounterValue(CacheStats::kOpenEntries, average + (step ? step : open_now > average ? 1 : -1));
        stats_.SetCounterValue(CacheStats::kMaxEntries, max_refs_);
    }
    histograms_.Count("NumberOfReferences", open_now);
    histograms_.Count("EntryAccessRate", interval_entries_, CacheHistograms::kTenThousand);
    histograms_.Count("ByteIORate", interval_bytes_ / 1024);
    // Judges the interval that has just ended, so it must come before the two counts are cleared.
    // More than 300 entries or more than 7,340,032 bytes is enough; exactly 300 is not.
    has_user_load_ = interval_entries_ > kBusyEntries || interval_bytes_ > kBusyBytes;
    interval_entries_ = 0;
    interval_bytes_ = 0;
    ++up_ticks_;
    TrimIfFull();

    // The exchange clears the flag at the first tick that gets this far, whether a report is due
    // or not, so later ticks pass this by.
    if (std::exchange(is_first_tick_, false) && ReportDue()) ReportUsage();
    // kTimer is saved with the other counters and goes on from run to run, so this is each tenth
    // tick of the total use, about every five minutes, not of this run.
    if (stats_.CounterValue(CacheStats::kTimer) % kTicksBetweenSaves == 0) SaveStats();
}

// ---- Reports ----

/// Decided once a run.
bool BackendImpl::ReportDue() {
    // The first answer is kept because finding it also stamps the present time as that of the last
    // report: worked out again, it would be false. A stamp of 0 makes a report due at once; one in
    // the future gives a negative difference, so none is due.
    if (is_report_due_) return *is_report_due_;
    const int64_t last = stats_.CounterValue(CacheStats::kLastReport);
    is_report_due_ = last == 0 || Time::Now() - Time::FromMicroseconds(last) >= kReportInterval;
    if (*is_report_due_) stats_.SetCounterValue(CacheStats::kLastReport, Time::Now().InMicroseconds());
    return *is_report_due_;
}

constexpr int64_t kMostReportedSizes = 100000;

void BackendImpl::ReportSizes() {
    struct HasReported : dulm::NSObject {
        std::atomic<bool> yes = false;
    };
    // The exchange sets the flag and tells whether it was set already, so two caches that come
    // here at the same time can't both report.
    if (dulm::shared<HasReported>().yes.exchange(true)) return;
    Histogram* sizes = GetOrCreateHistogram("DiskCache.SizeStats2", 1, 65536, 75, kUsualHistogramFlags);
    for (int bucket = 0; bucket < CacheStats::kSizeBucketCount; ++bucket) {
        // A damaged count mustn't keep us here for ever.
        const int64_t possible = std::min<int64_t>(int64_t(header_->entry_count) * (kStreamCount + 1), kMostReportedSizes);
        const int64_t count = std::min<int64_t>(stats_.TakeSizeBucket(bucket), possible);
        // Each count becomes one sample of the bucket's lower bound in whole kB; a bound below
        // 1024 bytes gives 0.
        for (int64_t i = 0; i < count; ++i) AddSampleToHistogram(sizes, StatsBucketLowerBound(bucket) / 1024);
    }
}

void BackendImpl::RecordOpen(bool is_hit, TimeTicks began) const {
    const std::string end = is_hit ? ".Hit" : ".Miss";
    const int64_t hours = HoursOfUse();
    histograms_.Time(is_hit ? "OpenTime" : "OpenTime.Miss", began);
    // The time is recorded even when the cache is disabled; the rest reads the header and needs a
    // working one.
    if (IsDisabled()) return;
    histograms_.Count("AllOpenBySize" + end, InMegabytes(header_->stored_bytes), CacheHistograms::kTenThousand);
    histograms_.Count("AllOpenByTotalHours" + end, hours, kTenThousandHours);
    histograms_.Count("AllOpenByUseHours" + end, hours - stats_.CounterValue(CacheStats::kLastReportTimer) / 120, kTenThousandHours);
}

void BackendImpl::ReportUsage() {
    const auto count = [&](const char* name, int64_t sample) { histograms_.Count(name, sample, CacheHistograms::kTenThousand); };
    // Reads a counter and sets it back to 0, so the next report covers only what came after this
    // one.
    const auto take = [&](CacheStats::Counter counter) {
        const int64_t value = stats_.CounterValue(counter);
        stats_.SetCounterValue(counter, 0);
        return value;
    };
    const int64_t size = InMegabytes(header_->stored_bytes), max_size = InMegabytes(max_size_);
    const int64_t entries = header_->entry_count, hit_ratio = stats_.HitRatio();
    // As often as there are hits: its distribution beside that of the same name without "HitRatio" shows what they depend on.
    const auto count_hits = [&](const char* name, int64_t sample) {
        // Lets a sample through with a chance of hit_ratio per cent: at 40, the draws 0 to 39 out
        // of 0 to 99 pass.
        if (int64_t(Random64Bits() % 100) < hit_ratio) count(name, sample);
    };

    histograms_.Count("Entries", entries);
    count("Size2", size);
    count_hits("HitRatioBySize2", size);
    count("MaxSize2", max_size);
    // Both sizes are whole megabytes, so a limit under 1 MB is 0 here; the divisor is kept at 1 or
    // more.
    histograms_.Percentage("UsedSpace", size * 100 / std::max<int64_t>(max_size, 1));
    count("AverageOpenEntries2", stats_.CounterValue(CacheStats::kOpenEntries));
    count("MaxOpenEntries2", take(CacheStats::kMaxEntries));
    count("TotalFatalErrors", take(CacheStats::kFatalError));
    count("TotalDoomCache", take(CacheStats::kDoomCache));
    count("TotalDoomRecentEntries", take(CacheStats::kDoomRecentEntries));
    if (const int64_t age = HoursSince(header_->creation_time)) count("FilesAge", age);

    const int64_t total_hours = HoursOfUse();
    const bool has_no_age = header_->creation_time == 0, was_never_full = header_->eviction.full_flag == 0;
    if (has_no_age || was_never_full) {
        // The shift binds before the |, so the sample is 1 for a missing creation time, 2 for a
        // cache that was never full and 3 for both. Such a report ends here and leaves
        // kLastReportTimer alone.
        histograms_.Error("ShortReport", has_no_age | was_never_full << 1);
        return count("TotalTimeNotFull", total_hours);
    }
    count("TotalTime", total_hours);
    count_hits("HitRatioByTotalTime", total_hours);

    const int64_t last_report_hours = stats_.CounterValue(CacheStats::kLastReportTimer) / 120;
    // Must use the old mark before the next line moves it. With 24000 ticks in all and the mark at
    // 18000, this is 200 - 150 = 50 hours. A mark below 120 ticks counts as none and gives 0, so
    // the first full report does little more than set the mark.
    const int64_t use_hours = last_report_hours ? total_hours - last_report_hours : 0;
    stats_.SetCounterValue(CacheStats::kLastReportTimer, stats_.CounterValue(CacheStats::kTimer));
    // Guards the divisions below by hours, entries and bytes. As it returns before kTrimEntry is
    // taken and the ratios are reset, these go on adding up for the next report.
    if (!use_hours || !GetEntryCount() || !header_->stored_bytes) return;
    count("UseTime", use_hours);
    count_hits("HitRatioByUseTime", use_hours);
    histograms_.Percentage("HitRatio", hit_ratio);
    histograms_.Count("TrimRate", take(CacheStats::kTrimEntry) / use_hours);
    histograms_.Count("EntrySize", header_->stored_bytes / GetEntryCount());
    histograms_.Count("EntriesFull", entries);
    histograms_.Percentage("IndexLoad", entries * 100 / TableSize());
    histograms_.Percentage("LargeEntriesRatio", stats_.LargeEntriesSize() * 100 / header_->stored_bytes);
    if (ranks_by_reuse_) {
        histograms_.Percentage("ResurrectRatio", stats_.ResurrectRatio());
        ReportListSizes("");
        // entries is the header's count, not the visible one checked above, so a zero is still
        // caught here.
        histograms_.Percentage("DeletedRatio", Quotient(int64_t(header_->eviction.list_sizes[kDeleted]) * 100, entries));
    }
    stats_.ResetRatios();
    if (settings_.type == CacheType::kHttp) block_files_.ReportBlockUsage();
}

void BackendImpl::ReportListSizes(const std::string& prefix) const {
    // Runs parallel to the lists: kListsWithData must not exceed the number of names.
    constexpr const char* names[] = {"NoUseRatio", "LowUseRatio", "HighUseRatio"};
    for (int list = 0; list < kListsWithData; ++list)
        histograms_.Percentage(prefix + names[list], Quotient(int64_t(header_->eviction.list_sizes[list]) * 100, header_->entry_count));
}

void BackendImpl::ReportFirstFill() {
    const int64_t entries = GetEntryCount(), ticks = stats_.CounterValue(CacheStats::kTimer), stored = header_->stored_bytes;
    if (!entries) return;
    histograms_.Count("FillupAge", HoursSince(header_->creation_time), CacheHistograms::kTenThousand);
    histograms_.Count("FillupTime", HoursOfUse(), CacheHistograms::kTenThousand);
    histograms_.Percentage("FirstHitRatio", stats_.HitRatio());
    // The rates here are per tick, not per hour as in TrimRate: 600 entries after 200 ticks give
    // 3. Before the first tick the divisor is 1.
    histograms_.Count("FirstEntryAccessRate", header_->entry_count / std::max<int64_t>(ticks, 1), CacheHistograms::kTenThousand);
    histograms_.Count("FirstByteIORate", stored / 1024 / std::max<int64_t>(ticks, 1));
    histograms_.Count("FirstEntrySize", stored / entries);
    histograms_.Percentage("FirstLargeEntriesRatio", Quotient(stats_.LargeEntriesSize() * 100, stored));
    if (ranks_by_reuse_) {
        histograms_.Percentage("FirstResurrectRatio", stats_.ResurrectRatio());
        ReportListSizes("First");
    }
    // The ratios start afresh, so a later ReportUsage doesn't mix in what came before this point.
    stats_.ResetRatios();
}

}  // namespace net
