#pragma once
#include <array>
#include <deque>

#include "net/base/log/net_log.h"
#include "net/disk_cache/blockfile/entry_stream.h"
#include "net/disk_cache/blockfile/rankings.h"

namespace net {

class BackendImpl;
class SparseControl;

/// Lets one operation after the other begin; each says when it is over.
class Turns {
public:
    void Take(Closure begin) {
        waiting_.push_back(std::move(begin));
        BeginWaiting();
    }
    void End() {
        is_taken_ = false;
        BeginWaiting();
    }

private:
    void BeginWaiting();
    std::deque<Closure> waiting_;
    bool is_taken_ = false, is_beginning_ = false;
};

/// An entry of a block-file cache that somebody uses, on the cache thread. There is one object for each, and it is held by EntryRefs: when
/// the last of them goes, on whatever thread, the entry is closed on the cache thread, and deleted if it was doomed.
///
/// While it is in use its rankings record carries the number of the cache's run. An entry that a later run finds with such a mark was never
/// closed, so nobody knows what became of its data: it is thrown away.
class EntryImpl : public std::enable_shared_from_this<EntryImpl> {
public:
    EntryImpl(BackendImpl& backend, CellAddress address);
    ~EntryImpl();
    std::shared_ptr<EntryImpl> Ref();

    /// For every thread: what the last `Publish` said.
    struct Facts {
        std::atomic<int32_t> stream_sizes[kStreamCount] = {};
        std::atomic<int64_t> last_used = 0, last_modified = 0;
        std::atomic<bool> has_sparse_control = false;
    };
    const Facts& facts() const { return facts_; }
    void Publish();
    void RecordTotalTime(TimeTicks began) const;  // of an operation, from the moment when it was asked for

    // ---- Making and opening; only the back end does that ----

    bool InitNewEntry(CellAddress rankings_cell, const std::string& key, uint32_t hash);
    void FreeKey();  // of a new entry that comes to nothing
    bool LoadRankingsNode();
    bool CheckRecord() const;
    bool CheckRecordData();
    void RepairForDeletion();
    void StartNetLog(NetLog* net_log, bool created);
    bool StoreRecords() { return record_.Store() && node_->Store(); }

    // ---- What it is ----

    CellAddress address() const { return record_.address(); }
    BackendImpl& backend() const { return *backend_; }
    StorageBlock<EntryRecord>& record() { return record_; }
    RankingsNode& node() { return *node_; }
    EntryStream& stream(int index) { return streams_[size_t(index)]; }
    const BoundNetLog& net_log() const { return net_log_; }
    Turns& turns(int stream) { return turns_[size_t(stream)]; }

    std::string GetKey();
    bool MatchesKey(const std::string& key, uint32_t hash);
    CellAddress ChainNext() const { return record_->chain_next; }
    bool SetChainNext(CellAddress address);  // and stores it
    void AddEntryFlags(uint32_t flags);
    Time LastUsed() const { return Time::FromMicroseconds((*node_)->used_time); }
    /// Its place in the lists belongs to nobody, or to another entry, and stays as it is.
    bool NodeDetached() const { return !(*node_)->entry_cell.IsSet(); }

    // ---- Its end ----

    bool MarkInUse();
    bool IsDirty() const { return is_dirty_; }  // an earlier run didn't close it, or it is damaged
    void SetDirtyId(int32_t run_id);
    void MarkDamaged() { is_damaged_ = true; }  // data is lost: the next run throws it away
    bool IsDoomed() const { return is_doomed_; }
    void DoomOnCacheThread();
    void MarkDoomed();
    /// `everything`: also the record.
    void FreeEntryStorage(bool everything);
    /// The back end goes: nothing more is written.
    void Abandon();

    // ---- Data. With a callback, the result may be ERR_IO_PENDING ----

    using Buffer = std::shared_ptr<IOBuffer>;
    int CacheThreadRead(int stream, int32_t offset, const Buffer& buffer, int32_t length, const CompletionCallback& callback);
    int CacheThreadWrite(int stream, int32_t offset, const Buffer& buffer, int32_t length, const CompletionCallback& callback,
                         bool truncate);
    int CacheThreadSparseTransfer(bool is_write, int64_t offset, const Buffer& buffer, int32_t length, const CompletionCallback& callback);
    int CacheThreadAvailableRange(int64_t offset, int32_t length, int64_t& start);
    void CacheThreadCancelSparse();
    int CacheThreadSparseReady(const CompletionCallback& callback);

    void UpdateRank(bool modified);
    /// The completion of a file operation, which keeps this entry in use until then.
    CompletionCallback TrackIO(CompletionCallback callback, void (*on_failure)(EntryImpl&));

private:
    struct EndOfUse;
    void Close();
    void SaveAndMarkClosed();
    int EnsureSparseControl();
    int LogResult(NetLogEventType type, int result) const;
    CompletionCallback LoggedCompletion(NetLogEventType type, const CompletionCallback& callback);
    const char* InlineKey() const { return reinterpret_cast<const char*>(record_.operator->()) + offsetof(EntryRecord, inline_key); }
    char* InlineKey() { return reinterpret_cast<char*>(record_.operator->()) + offsetof(EntryRecord, inline_key); }

    BackendImpl* backend_;  // null once it is gone
    std::weak_ptr<EntryImpl> user_;
    StorageBlock<EntryRecord> record_;
    std::shared_ptr<RankingsNode> node_;  // never null; when it couldn't be loaded, one without a cell
    std::array<EntryStream, kStreamCount> streams_;
    std::array<Turns, kStreamCount> turns_;
    std::string long_key_;
    std::unique_ptr<SparseControl> sparse_;
    bool is_doomed_ = false, is_dirty_ = false, is_damaged_ = false, is_closing_ = false;
    BoundNetLog net_log_;
    Facts facts_;
};

using EntryRef = std::shared_ptr<EntryImpl>;

}  // namespace net
