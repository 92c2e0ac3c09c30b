/*
 * Keeps the records of one file address in memory and moves them as a whole: Load fills them all
 * from the file, Store writes them all back. The address is fixed at construction and gives both
 * their number and their place. What is changed through the operators stays in memory until a
 * Store, made at once or put off with MarkModified.
 */
#pragma once
#include <vector>

#include "net/disk_cache/blockfile/cache_file.h"
#include "net/runtime/logging.h"

namespace net {

/// A record in memory, tied to its cell: `block->used_time = …; block.Store();` Without a file, neither loading nor storing works.
template <class Record>
class StorageBlock {
public:
    StorageBlock(std::shared_ptr<MappedCacheFile> file, CellAddress address)
        : file_(std::move(file)), address_(address), records_(size_t(address.BlockCount())) {}
    StorageBlock(const StorageBlock&) = delete;

    CellAddress address() const { return address_; }
    Record* operator->() { return records_.data(); }
    const Record* operator->() const { return records_.data(); }
    Record& operator*() { return records_[0]; }
    size_t Size() const { return records_.size() * sizeof(Record); }
    void Clear() { std::fill(records_.begin(), records_.end(), Record{}); }

    bool Load() {
        if (!file_) return false;
        // Changes that were marked but not stored are forgotten here, even if the read then fails.
        is_modified_ = false;
        if (file_->LoadRecord(records_.data(), int(Size()), address_.DataOffset())) return true;
        LogWarning("Failed data load.");
        return false;
    }

    bool Store() {
        if (!file_) return false;
        // Only the first record's hash is renewed, right before the write, so that HashMatches
        // holds for what the next Load brings.
        records_[0].record_hash = RecordHash(records_[0]);
        is_modified_ = false;
        if (file_->StoreRecord(records_.data(), int(Size()), address_.DataOffset())) return true;
        LogError("Failed data store.");
        return false;
    }

    /// For what may wait until the entry is closed.
    void MarkModified() { is_modified_ = true; }
    // True also when nothing was marked: false means that a write was due and failed.
    bool StoreIfModified() { return !is_modified_ || Store(); }

    bool HashMatches() const { return records_[0].record_hash == 0 || records_[0].record_hash == RecordHash(records_[0]); }

private:
    const std::shared_ptr<MappedCacheFile> file_;
    const CellAddress address_;
    std::vector<Record> records_;
    bool is_modified_ = false;
};

}  // namespace net
