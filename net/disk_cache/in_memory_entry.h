#pragma once
#include <map>

#include "net/base/log/net_log.h"
#include "net/disk_cache/disk_cache.h"
#include "net/disk_cache/in_memory_rankings.h"
#include "net/runtime/weak_ptr.h"

namespace net {

class InMemoryBackend;

/// What the in-memory cache keeps under a key, or one piece of a sparse entry. Its owner, the cache or the entry, holds one pointer to it;
/// any other means that it is in use.
///
/// Sparse bytes lie in pieces of 4 kB, each the stream 1 of an entry of its own, but for the first, which is that of the entry itself. They
/// are ranked and evicted one by one, even while the entry is open. Each holds one run of bytes, which ends where the latest write ended.
class InMemoryEntry : public InMemoryRankings<InMemoryEntry>::Links, public std::enable_shared_from_this<InMemoryEntry> {
public:
    InMemoryEntry(WeakPtr<InMemoryBackend> backend, NetLog* net_log, std::string key);
    InMemoryEntry(InMemoryEntry& parent, int64_t piece);
    ~InMemoryEntry();

    int ReadData(int stream, int offset, char* buffer, int length);
    int WriteData(int stream, int offset, const char* bytes, int length, bool truncate);

    int ReadSparseData(int64_t offset, char* buffer, int length);
    int WriteSparseData(int64_t offset, const char* bytes, int length);
    CacheEntry::AvailableRange GetAvailableRange(int64_t offset, int length);

    void Doom();
    void LeaveCache();  // its part of a doom: the owner lets go of it next

    const std::string& key() const { return key_; }
    InMemoryEntry* parent() const { return parent_; }
    void DropPiece(const InMemoryEntry& piece) { pieces_.erase(piece.piece_); }
    bool IsInUse() const { return weak_from_this().use_count() > 1; }
    bool IsDoomed() const { return is_doomed_; }
    bool IsSparse() const { return is_sparse_; }
    int DataSize(int stream) const { return stream >= 0 && stream < CacheEntry::kStreamCount ? int(streams_[stream].size()) : 0; }
    Time last_used() const { return last_used_; }
    Time last_modified() const { return last_modified_; }

private:
    int Read(int stream, int offset, char* buffer, int length);
    int Write(int stream, int offset, const char* bytes, int length, bool truncate);
    int LogResult(NetLogEventType type, int result) const;
    int PrepareSparse(int64_t offset, int length);
    std::shared_ptr<InMemoryEntry> FindPiece(int64_t offset);
    std::shared_ptr<InMemoryEntry> FindOrMakePiece(int64_t offset);
    int BytesInPiece(int64_t offset);
    int64_t GapAt(int64_t offset);
    void NoteUse(bool is_modified);

    const WeakPtr<InMemoryBackend> backend_;
    const std::string key_;
    InMemoryEntry* const parent_ = nullptr;  // of a piece
    const int64_t piece_ = 0;
    const BoundNetLog net_log_;

    std::string streams_[CacheEntry::kStreamCount];
    bool is_sparse_ = false;
    int first_sparse_byte_ = 0;                                 // of this piece
    std::map<int64_t, std::shared_ptr<InMemoryEntry>> pieces_;  // but for the first
    Time last_used_ = Time::Now(), last_modified_ = last_used_;
    bool is_doomed_ = false;
};

}  // namespace net
