#pragma once
#include "net/base/io_buffer.h"
#include "net/disk_cache/blockfile/disk_format.h"
#include "net/disk_cache/blockfile/in_flight_io.h"
#include "net/runtime/files/file.h"

// The files of a block-file cache, for its thread.

namespace net {

/// Reads and writes all that was asked for, or fails.
class CacheFile {
public:
    CacheFile() = default;
    explicit CacheFile(File file) : file_(std::move(file)) {}
    virtual ~CacheFile() = default;
    CacheFile(const CacheFile&) = delete;

    bool Init(const FilePath& path);  // a file that exists
    bool IsOpen() const { return file_.HasDescriptor(); }

    // On any thread. At most 2 GB, and nothing beyond the first 2 GB of the file.
    bool Read(void* buffer, int64_t length, int64_t offset);
    bool Write(const void* data, int64_t length, int64_t offset);

    bool SetLength(int64_t length);
    int64_t GetLength() const { return file_.GetLength(); }

protected:
    File file_;
};

/// A file whose beginning is mapped into memory: the whole index, or the header of a block file. What the program writes there is in the
/// file even if it is killed a moment later.
class MappedCacheFile : public CacheFile {
public:
    ~MappedCacheFile() override;

    /// All of the file when `size` is 0. Fails for a file that is shorter, can't be read, or has no place on a full disk.
    bool Init(const FilePath& path, int64_t size = 0);
    /// The same for all that the file has now, and all that it may grow to.
    bool InitWithRoom(const FilePath& path, int64_t room);
    bool Grow(int64_t length);

    /// Whole records, which end with their hash. Where they are mapped, that costs no call of the system. A crash in the middle leaves a
    /// record without a hash, of which every field is the old or the new one.
    bool LoadRecord(void* record, int size, int64_t offset);
    bool StoreRecord(const void* record, int size, int64_t offset);
    template <class Header>
    Header* As() const {
        return static_cast<Header*>(memory_);
    }
    int64_t view_size() const { return view_size_; }
    bool ReadThrough();  // so that it is in the system's memory

private:
    bool Map(int64_t length, int64_t room);
    Ordered<uint32_t>* MappedRecord(int size, int64_t offset) const;

    void* memory_ = nullptr;
    int64_t view_size_ = 0;
    bool has_room_ = false;
};

/// The reads and writes that workers do for one cache, side by side. File and buffer live as long as a worker uses them.
class FileIOController {
public:
    using Buffer = std::shared_ptr<IOBuffer>;
    /// The callback gets the length, or an error.
    void PostRead(std::shared_ptr<CacheFile> file, Buffer buffer, int length, int64_t offset, CompletionCallback callback);
    void PostWrite(std::shared_ptr<CacheFile> file, Buffer buffer, int length, int64_t offset, CompletionCallback callback);
    void AwaitPendingIO() { operations_.AwaitPendingIO(); }

private:
    void Post(std::function<int()> work, CompletionCallback callback, TrackedLocation from = TrackedLocation::Here());

    InFlightIOController operations_;
};

}  // namespace net
