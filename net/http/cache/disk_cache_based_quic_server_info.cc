/*
 * Loads what is known of a QUIC server from a cache entry and writes it back when asked. Loading
 * goes through Start, Open, Read and FinishLoading, and a failure on the way skips to the last,
 * which parses what there is and wakes the waiter. Saving goes through SaveToDisk, Write and
 * FinishWriting; new_data_ holds the text being written, and pending_write_data_ one that has to
 * wait for the loading or that write to end. The steps are bound to a weak pointer, so they stop
 * when this object is destroyed. The cache may vanish as well, hence the back end is looked up
 * afresh.
 */
#include "net/http/cache/disk_cache_based_quic_server_info.h"

#include "net/disk_cache/run_then.h"
#include "net/runtime/metrics/histogram_site.h"

namespace net {
namespace {

// By where the entries lie: nowhere yet, in memory, in files.
HistogramSite CallHistogram(const char* name) { return HistogramSite::Enumeration(name, 7); }
// The 7 above and the 11 here are the numbers of values in Call and Failure, kNone included; a new
// value has to raise them.
HistogramSite FailureHistogram(const char* name) { return HistogramSite::Enumeration(name, 11); }
const HistogramSite kCalls[] = {CallHistogram("Net.QuicDiskCache.APICall.NoBackend"),
                                CallHistogram("Net.QuicDiskCache.APICall.MemoryCache"),
                                CallHistogram("Net.QuicDiskCache.APICall.DiskCache")};
const HistogramSite kFailures[] = {FailureHistogram("Net.QuicDiskCache.FailureReason.NoBackend"),
                                   FailureHistogram("Net.QuicDiskCache.FailureReason.MemoryCache"),
                                   FailureHistogram("Net.QuicDiskCache.FailureReason.DiskCache")};
const HistogramSite kFailuresWhileWaiting = FailureHistogram("Net.QuicDiskCache.FailureReason.WaitForDataReady");
const HistogramSite kLoadTime = HistogramSite::Times("Net.QuicServerInfo.DiskCacheLoadTime");

// The result is an index into kCalls and kFailures, whose order must match.
size_t PlaceOf(const CacheBackend* backend) { return !backend ? 0 : backend->GetCacheType() == CacheType::kMemory ? 1 : 2; }

}  // namespace

void DiskCacheBasedQuicServerInfo::Count(Call call) const { kCalls[PlaceOf(Backend())].Add(int(call)); }
// Only the latest failure is kept for ReportLastFailure, so a later one replaces an earlier one.
void DiskCacheBasedQuicServerInfo::Count(Failure failure) {
    last_failure_ = failure;
    kFailures[PlaceOf(Backend())].Add(int(failure));
}
void DiskCacheBasedQuicServerInfo::ReportLastFailure() {
    // Resetting it keeps the same failure from being reported again at the next wait.
    const Failure failure = std::exchange(last_failure_, Failure::kNone);
    if (failure != Failure::kNone) kFailuresWhileWaiting.Add(int(failure));
}

// ---- Loading

void DiskCacheBasedQuicServerInfo::Start() {
    Count(Call::kStart);
    load_start_time_ = TimeTicks::Now();
    RunThen<int>([&](auto next) { return cache_ ? cache_->ObtainBackend(next) : int(ERR_FAILED); },
                 weak_.GetWeakPtr().Bind([this](int result) {
                     // The cache may have ended in the meantime, so success alone doesn't mean
                     // there is a back end. Open relies on this check.
                     if (result == OK && Backend()) return Open();
                     Count(Failure::kGetBackend);
                     FinishLoading("");
                 }));
}

void DiskCacheBasedQuicServerInfo::Open() {
    RunThen<CacheEntryResult>([&](auto next) { return Backend()->OpenEntry(Key(), next); },
                              weak_.GetWeakPtr().Bind([this](CacheEntryResult opened) {
                                  if (opened.result == OK) {
                                      entry_ = std::move(opened.entry);
                                      // This outlasts the entry itself: SaveToDisk later opens the
                                      // entry if it is set and creates one if not.
                                      found_entry_ = true;
                                      return Read();
                                  }
                                  Count(Failure::kOpen);
                                  FinishLoading("");
                              }));
}

void DiskCacheBasedQuicServerInfo::Read() {
    const int size = entry_->GetDataSize(0);
    if (size == 0) return FinishLoading("");
    const auto buffer = std::make_shared<IOBuffer>(size_t(size));
    // The callback holds the buffer, since FinishLoading parses the bytes in place. A negative
    // result is counted and becomes a length of 0, so that loading ends as if nothing had been
    // stored.
    RunThen<int>([&](auto next) { return entry_->ReadData(0, 0, buffer, size, next); }, weak_.GetWeakPtr().Bind([this, buffer](int result) {
        if (result < 0) Count(Failure::kRead);
        FinishLoading({buffer->data(), size_t(std::max(result, 0))});
    }));
}

void DiskCacheBasedQuicServerInfo::FinishLoading(std::string_view data) {
    // Set after failures too, and before the waiter is called, so that it can already persist from
    // its callback.
    ready_ = true;
    entry_ = nullptr;
    Count(Call::kParse);
    if (!Parse(data)) Count(data.empty() ? Failure::kParseNoData : Failure::kParse);
    kLoadTime.AddTime(TimeTicks::Now() - load_start_time_);
    // The callback may destroy this object. Members may be touched afterwards only if `weak` still
    // holds.
    const WeakPtr<DiskCacheBasedQuicServerInfo> weak = weak_.GetWeakPtr();
    if (wait_callback_) {
        wait_for_data_end_time_ = TimeTicks::Now();
        ReportLastFailure();
        std::exchange(wait_callback_, nullptr)(OK);
    }
    // A Persist during loading has left its text here, and now is its turn.
    if (weak && !pending_write_data_.empty()) SaveToDisk();
}

int DiskCacheBasedQuicServerInfo::WaitForDataReady(CompletionCallback callback) {
    wait_for_data_start_time_ = TimeTicks::Now();
    Count(Call::kWaitForDataReady);
    if (ready_) {
        wait_for_data_end_time_ = TimeTicks::Now();
        ReportLastFailure();
        return OK;
    }
    // Without a callback the caller only learns that loading goes on, and isn't registered as
    // waiting.
    if (!callback) return ERR_IO_PENDING;
    // There is room for one waiter; a second is refused and the first stays.
    if (wait_callback_) {
        Count(Failure::kInvalidArgument);
        return ERR_INVALID_ARGUMENT;
    }
    wait_callback_ = std::move(callback);
    return ERR_IO_PENDING;
}

void DiskCacheBasedQuicServerInfo::CancelWaitForDataReadyCallback() {
    Count(Call::kCancelWait);
    // The failure is reported only if someone was waiting; otherwise it is kept for a later wait.
    if (std::exchange(wait_callback_, nullptr)) ReportLastFailure();
}

// ---- Keeping

bool DiskCacheBasedQuicServerInfo::IsReadyToPersist() {
    Count(Call::kReadyToPersist);
    // Text in new_data_ means that a write is still running.
    if (ready_ && new_data_.empty()) return true;
    Count(Failure::kNotReadyToPersist);
    return false;
}

void DiskCacheBasedQuicServerInfo::Persist() {
    if (IsReadyToPersist())
        SaveToDisk();
    else
        pending_write_data_ = SerializeAndClear();
}

void DiskCacheBasedQuicServerInfo::SaveToDisk() {
    new_data_ = pending_write_data_.empty() ? SerializeAndClear() : std::exchange(pending_write_data_, {});
    Count(Call::kPersist);
    if (!Backend()) {
        Count(Failure::kPersistNoBackend);
        // Without a back end the text is dropped, not kept for another try. Clearing it lets
        // IsReadyToPersist succeed again.
        new_data_.clear();
        return;
    }
    RunThen<CacheEntryResult>(
        [&](auto next) { return found_entry_ ? Backend()->OpenEntry(Key(), next) : Backend()->CreateEntry(Key(), next); },
        weak_.GetWeakPtr().Bind([this](CacheEntryResult opened) {
            if (opened.result != OK) {
                Count(Failure::kCreateOrOpen);
                return FinishWriting();
            }
            entry_ = std::move(opened.entry);
            // The entry exists now, so the next save must open it instead of creating it.
            found_entry_ = true;
            Write();
        }));
}

void DiskCacheBasedQuicServerInfo::Write() {
    const auto buffer = std::make_shared<StringIOBuffer>(new_data_);
    RunThen<int>([&](auto next) { return entry_->WriteData(0, 0, buffer, buffer->size(), next, true); },
                 weak_.GetWeakPtr().Bind([this](int result) {
                     if (result < 0) Count(Failure::kWrite);
                     FinishWriting();
                 }));
}

// Reached after success and failure alike; a text that failed isn't tried again. The entry is
// released first, because SaveToDisk opens it anew for the waiting text.
void DiskCacheBasedQuicServerInfo::FinishWriting() {
    entry_ = nullptr;
    new_data_.clear();
    if (!pending_write_data_.empty()) SaveToDisk();
}

void DiskCacheBasedQuicServerInfo::OnExternalCacheHit() {
    Count(Call::kExternalCacheHit);
    if (CacheBackend* const backend = Backend())
        backend->OnExternalCacheHit(Key());
    else
        Count(Failure::kPersistNoBackend);
}

}  // namespace net
