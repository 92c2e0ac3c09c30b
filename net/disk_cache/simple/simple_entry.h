#pragma once
#include <deque>

#include "net/base/log/net_log.h"
#include "net/disk_cache/simple/folder_hold.h"
#include "net/disk_cache/simple/sync_entry.h"
#include "net/runtime/task_runner.h"
#include "net/runtime/weak_ptr.h"

namespace net {

class SimpleBackendImpl;

enum class EntryOpType { kOpen, kCreate, kClose, kRead, kWrite, kReadSparse, kWriteSparse, kAvailableRange, kDoom };

/// What an operation touches.
struct SimpleEntryOp {
    EntryOpType type;
    int stream = 0;
    int64_t offset = 0;
    int length = 0;
    bool truncate = false;
    bool optimistic = false;      // its caller was told of its success before it began
    bool alone_in_queue = false;  // when it was asked for

    bool IsRead() const { return type == EntryOpType::kRead || type == EntryOpType::kReadSparse; }
    bool IsWrite() const { return type == EntryOpType::kWrite || type == EntryOpType::kWriteSparse; }
    bool IsSparse() const { return type == EntryOpType::kReadSparse || type == EntryOpType::kWriteSparse; }
};
/// Whether two of them may not run side by side.
bool OpsConflict(const SimpleEntryOp& a, const SimpleEntryOp& b);

/// The half of an entry that lives on the network thread; all who have it open share it. Operations run in the order of their calls, and
/// while one has a worker at the files (SimpleSyncEntry), the others wait. Two things are quicker than that:
///
/// - stream 0, where the small and often used data is, stays in memory as long as the entry is open;
/// - where nothing waits, creating an entry and writing to it succeed at once: "optimistically". If the disk then fails, later operations
/// do.
///
///     kUninitialized --open, create--> kReady --close--> kUninitialized
///                                      kReady --a failure--> kFailed --close--> kUninitialized
///
/// kIoPending stands between any two of them while a worker is busy.
class SimpleEntryImpl : public std::enable_shared_from_this<SimpleEntryImpl> {
public:
    /// Puts an entry out of its cache's sight when it goes.
    using ActiveEntryToken = std::shared_ptr<void>;

    SimpleEntryImpl(SimpleBackendImpl& backend, uint64_t entry_hash);
    ~SimpleEntryImpl();
    SimpleEntryImpl(const SimpleEntryImpl&) = delete;

    // For the cache.
    void AttachActiveToken(ActiveEntryToken token) { active_entry_token_ = std::move(token); }
    void SetEntryKey(const std::string& key);
    CacheEntryResult StartOpen(CacheEntryCallback callback);
    CacheEntryResult StartCreate(CacheEntryCallback callback);
    int StartDoom(CompletionCallback callback);  // ERR_FILE_NOT_FOUND if there is no such entry
    void OnCacheClosing();                       // nobody can use the entry any more

    // For those who have it open.
    bool IsUsable() const { return bool(backend_); }
    void Close();
    const std::optional<std::string>& key() const { return key_; }  // none until the files of an entry found by its hash have told it
    const SimpleEntryInfo& info() const { return info_; }
    int ReadData(int stream, int offset, std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback);
    int WriteData(int stream, int offset, std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback, bool truncate);
    int ReadSparseData(int64_t offset, std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback);
    int WriteSparseData(int64_t offset, std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback);
    int GetAvailableRange(int64_t offset, int length, CacheEntry::RangeCallback callback);

private:
    enum EntryState { kUninitialized, kReady, kIoPending, kFailed };
    /// What reading has told of a stream that wasn't written.
    enum class CrcCheckState : int { kReadPartly, kReadWithoutCheck, kChecked, kNeverRead, kBoundary };
    struct StreamState {
        // The CRC of the bytes before `crc_end`; none is known if that is 0.
        int32_t crc_end = 0;
        uint32_t crc = 0;
        bool have_written = false;  // since the entry was opened
        CrcCheckState crc_check_state = CrcCheckState::kNeverRead;
    };
    struct WorkResult {
        int result = OK;
        SimpleEntryInfo info = {};
        uint32_t crc = 0;
    };

    void Queue(const SimpleEntryOp& op, Closure run);
    void RunNextOperation();
    void RecordDependency(const SimpleEntryOp& op) const;
    /// Has a worker do something; nothing else of this entry runs until `done` has been called with what it gave.
    template <class Result>
    void PostWork(std::function<Result()> work, std::function<void(Result)> done, TrackedLocation from = TrackedLocation::Here());
    /// Calls back later, unless the cache is gone by then.
    void PostClientCallback(Closure call, TrackedLocation from = TrackedLocation::Here());
    void PostResult(const CompletionCallback& callback, int result, TrackedLocation from = TrackedLocation::Here());

    std::unique_ptr<CacheEntry> HandEntryToCaller();
    void PostEntry(const CacheEntryCallback& callback, int result);
    void QueueOpen(bool have_index, const CacheEntryCallback& callback);
    void QueueCreate(bool have_index, const CacheEntryCallback& callback, bool optimistic);
    /// When opening or creating it has failed, the cache makes another one for those who wait for their turn to do so.
    std::shared_ptr<SimpleEntryImpl> Successor() const;
    void OpenEntryInternal(bool have_index, const CacheEntryCallback& callback);
    void CreateEntryInternal(bool have_index, const CacheEntryCallback& callback, bool optimistic);
    void CreationComplete(const CacheEntryCallback& callback, bool optimistic, TimeTicks began, SimpleOpenCreateResult made,
                          NetLogEventType end_event);
    void CloseInternal();
    void CloseComplete();
    std::vector<StreamCrcRecord> TakeCrcRecords() const;
    void DoomEntryInternal(const CompletionCallback& callback);
    void MarkDoomed();
    void LeaveCache();
    void ResetToUninitialized();

    void ReadDataInternal(int stream, int offset, std::shared_ptr<IOBuffer> buffer, int length, const CompletionCallback& callback);
    int ReadStream0(int offset, char* buffer, int length);
    void ReadOperationComplete(int stream, int offset, const CompletionCallback& callback, const WorkResult& read);
    void CheckStreamEnd(int stream, int read, const CompletionCallback& callback);
    void FinishRead(const CompletionCallback& callback, const SimpleEntryInfo& info, int result, int recorded);
    void WriteDataInternal(int stream, int offset, std::shared_ptr<IOBuffer> buffer, int length, const CompletionCallback& callback,
                           bool truncate);
    int WriteStream0(int offset, const char* data, int length, bool truncate);
    void RecordHeaderSize(int old_size, int new_size);
    void ExtendStreamCrc(int stream, int offset, std::string_view bytes);
    /// With a worker and the sparse data, if the entry is open.
    void RunSparse(std::function<int(SimpleSyncEntry&, SimpleEntryInfo&)> work, const CompletionCallback& callback);
    void EntryOperationComplete(const CompletionCallback& callback, const SimpleEntryInfo& info, int result);
    void ApplyEntryInfo(const SimpleEntryInfo& info);
    void TouchInIndex();
    int64_t EstimatedDiskUsage() const;
    bool IsIdle() const { return state_ == kReady && pending_operations_.empty(); }

    const BoundNetLog& Log() const;  // the log lives only as long as the cache must

    const WeakPtr<SimpleBackendImpl> backend_;
    std::shared_ptr<FolderHold> folder_hold_;  // as long as it may touch files that have names
    const std::shared_ptr<TaskRunner> worker_pool_;
    const HistogramGroup histograms_;
    const FilePath folder_;
    const uint64_t entry_hash_;
    const bool use_optimistic_operations_;
    const BoundNetLog net_log_;
    ActiveEntryToken active_entry_token_;
    std::optional<std::string> key_;
    SimpleEntryInfo info_;
    StreamState streams_[CacheEntry::kStreamCount];
    std::string stream_0_data_;
    int open_count_ = 0;
    bool doomed_ = false;  // or at least out of the cache's sight
    bool has_successor_ = false;
    EntryState state_ = kUninitialized;
    std::shared_ptr<SimpleSyncEntry> sync_entry_;  // while it is open on the disk
    std::deque<std::pair<SimpleEntryOp, Closure>> pending_operations_;
    std::optional<SimpleEntryOp> executing_operation_;  // the last that began
};

}  // namespace net
