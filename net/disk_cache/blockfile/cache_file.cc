/*
 * Reads and writes the files of the cache, directly, through mapped memory or on worker threads.
 * Opening a mapped file reserves its space on the disk, maps it and tries one read. Records then
 * go through the memory if the file was opened with room to grow, and through ordinary reads and
 * writes if not. Work for other threads is wrapped in an operation, which gets the result for the
 * callback.
 */
#include "net/disk_cache/blockfile/cache_file.h"

#include <sys/mman.h>

#include "net/runtime/threading/worker_pool.h"

namespace net {

// ---- CacheFile ----

bool CacheFile::Init(const FilePath& path) {
    // An object opens one file in its life. This also keeps a mapped file from being mapped twice,
    // which would lose the first mapping.
    if (IsOpen()) return false;
    file_.Initialize(path, FileFlagOpen | FileFlagRead | FileFlagWrite);
    return IsOpen();
}

static bool IsCacheFileRange(int64_t length, int64_t offset) {
    return length >= 0 && length <= INT32_MAX && offset >= 0 && offset <= INT32_MAX;
}

bool CacheFile::Read(void* buffer, int64_t length, int64_t offset) {
    // The range is checked first because the length is narrowed to int: 3,000,000,000 would turn
    // negative. Fewer bytes than asked for count as a failure.
    return IsCacheFileRange(length, offset) && file_.Read(offset, static_cast<char*>(buffer), int(length)) == length;
}

bool CacheFile::Write(const void* data, int64_t length, int64_t offset) {
    return IsCacheFileRange(length, offset) && file_.Write(offset, static_cast<const char*>(data), int(length)) == length;
}

bool CacheFile::SetLength(int64_t length) { return length >= 0 && length <= UINT32_MAX && file_.SetLength(length); }

// ---- MappedCacheFile ----

bool MappedCacheFile::Init(const FilePath& path, int64_t size) {
    if (!CacheFile::Init(path)) return false;
    if (size == 0) size = GetLength();
    // A mapping must not be longer than the file. An empty file passes with size 0 here, and Map
    // refuses it.
    return GetLength() >= size && Map(size, size);
}

bool MappedCacheFile::InitWithRoom(const FilePath& path, int64_t room) {
    has_room_ = true;
    // The mapping covers the whole room, also the part behind the present end of the file. That
    // part may be touched only after Grow has reserved it.
    return CacheFile::Init(path) && GetLength() <= room && Map(GetLength(), room);
}

bool MappedCacheFile::Map(int64_t length, int64_t room) {
    // Touching memory behind the end of the file, or a hole that a full disk can't fill, would end the program.
    if (length == 0 || !file_.ReserveSpace(length)) return false;
    void* memory = mmap(nullptr, size_t(room), PROT_READ | PROT_WRITE, MAP_SHARED, file_.GetDescriptor(), 0);
    if (memory == MAP_FAILED) return false;
    // Stored before the trial read, so that the destructor unmaps the memory even if that read
    // fails and Map answers false.
    memory_ = memory;
    view_size_ = room;
    char beginning[kBlockFileHeaderSize];
    return Read(beginning, std::min<int64_t>(length, sizeof beginning), 0);  // the memory has no way to report a fault of the disk
}

// Mapped room needs real space on the disk before it is touched. Without it, records are written
// by calls that can report a full disk, and a new length is enough.
bool MappedCacheFile::Grow(int64_t length) { return has_room_ ? file_.ReserveSpace(length) : SetLength(length); }

/// Null where only the header is mapped.
Ordered<uint32_t>* MappedCacheFile::MappedRecord(int size, int64_t offset) const {
    if (!has_room_ || offset + size > view_size_) return nullptr;
    return reinterpret_cast<Ordered<uint32_t>*>(static_cast<char*>(memory_) + offset);
}

bool MappedCacheFile::LoadRecord(void* record, int size, int64_t offset) {
    // The hash is not checked on either way; that is left to the caller.
    const auto* mapped = MappedRecord(size, offset);
    if (!mapped) return Read(record, size, offset);
    memcpy(record, mapped, size_t(size));
    return true;
}

bool MappedCacheFile::StoreRecord(const void* record, int size, int64_t offset) {
    auto* mapped = MappedRecord(size, offset);
    if (!mapped) return Write(record, size, offset);
    if (dulm::Process::currentIsKilled()) return false;
    const auto* words = static_cast<const uint32_t*>(record);
    // The hash is the last word of the record. For 36 bytes it is word 8: it is cleared first,
    // words 0 to 7 follow, and the loop sets it again at the end. `size` must be a multiple of 4.
    const int hash = size / 4 - 1;
    mapped[hash] = 0;
    for (int i = 0; i <= hash; ++i) mapped[i] = words[i];
    return true;
}

MappedCacheFile::~MappedCacheFile() {
    if (memory_) munmap(memory_, size_t(view_size_));
}

bool MappedCacheFile::ReadThrough() {
    constexpr int64_t kChunk = 1 << 20;
    const auto buffer = std::make_unique<char[]>(kChunk);
    const int64_t length = GetLength();
    // Reads 1 MB at a time and drops the data; the last piece is what remains.
    for (int64_t offset = 0; offset < length; offset += kChunk)
        if (!Read(buffer.get(), std::min(kChunk, length - offset), offset)) return false;
    return true;
}

// ---- FileIOController ----

void FileIOController::Post(std::function<int()> work, CompletionCallback callback, TrackedLocation from) {
    const auto operation = operations_.TrackOperation(std::move(callback));
    // The task shares the operation, which therefore lives until the work has reported.
    const Closure task = [operation, work = std::move(work)] { operation->Report(work()); };
    // If no worker takes the task, it runs here and blocks the caller, but the operation still
    // gets its result.
    if (!PostTaskToWorkerPool(task, true, from)) task();  // the process ends, and its workers with it
}

void FileIOController::PostRead(std::shared_ptr<CacheFile> file, Buffer buffer, int length, int64_t offset, CompletionCallback callback) {
    // Copies of both pointers keep file and buffer alive until the read is done, even if the
    // caller lets go of them.
    Post([=] { return file->Read(buffer->data(), length, offset) ? length : ERR_CACHE_READ_FAILURE; }, std::move(callback));
}

void FileIOController::PostWrite(std::shared_ptr<CacheFile> file, Buffer buffer, int length, int64_t offset, CompletionCallback callback) {
    Post([=] { return file->Write(buffer->data(), length, offset) ? length : ERR_CACHE_WRITE_FAILURE; }, std::move(callback));
}

}  // namespace net
