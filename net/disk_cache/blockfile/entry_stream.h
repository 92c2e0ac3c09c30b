#pragma once
#include "net/disk_cache/blockfile/cache_file.h"
#include "net/disk_cache/blockfile/stream_buffer.h"

namespace net {

class EntryImpl;

/// One of an entry's three streams. What is written stays in memory as long as it is small, and reaches the disk at the latest when the
/// entry is closed: in a block cell, or beyond 16 kB in a file of its own. Its size and place stand in the entry's record. Lives on the
/// cache thread.
class EntryStream {
public:
    EntryStream(EntryImpl& entry, int index) : entry_(entry), index_(index) {}
    EntryStream(const EntryStream&) = delete;

    int32_t Size() const;

    // The number of bytes, or an error; ERR_IO_PENDING only with a callback, which then gets it.
    int Read(int32_t offset, const std::shared_ptr<IOBuffer>& buffer, int32_t length, const CompletionCallback& callback);
    int Write(int32_t offset, const std::shared_ptr<IOBuffer>& buffer, int32_t length, const CompletionCallback& callback, bool truncate);

    /// When the entry is closed. False when data is lost.
    bool Save();
    void FreeStorage();
    void DropBuffer() { buffer_ = nullptr; }
    /// All of a small stream, without counting as a use. Empty when it can't be read.
    std::string Contents();

private:
    CellAddress Address() const;
    void SetSize(int32_t size);
    void SetStorage(CellAddress address);
    std::shared_ptr<CacheFile> OpenFile();

    bool PrepareWrite(int32_t offset, int32_t length, bool truncate);
    bool Truncate(int32_t offset, int32_t length);
    bool CopyToBuffer();
    bool PullIntoBuffer();
    bool MakeRoomInBuffer(int32_t offset, int32_t length);
    bool Flush(int64_t minimum_length);

    EntryImpl& entry_;
    const int index_;
    std::unique_ptr<StreamBuffer> buffer_;
    std::shared_ptr<CacheFile> external_file_;
    int32_t unreported_size_ = 0;  // by which it has changed since the cache's total was told
};

}  // namespace net
