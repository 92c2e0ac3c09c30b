#include "net/disk_cache/blockfile/cache_file.h"

#include <sys/mman.h>

#include "net/runtime/threading/worker_pool.h"

namespace net {

// ---- CacheFile ----

bool CacheFile::Init(const FilePath& path) {
    if (IsOpen()) return false;
    file_.Initialize(path, FileFlagOpen | FileFlagRead | FileFlagWrite);
    return IsOpen();
}

static bool IsCacheFileRange(int64_t length, int64_t offset) {
    return length >= 0 && length <= INT32_MAX && offset >= 0 && offset <= INT32_MAX;
}

bool CacheFile::Read(void* buffer, int64_t length, int64_t offset) {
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
    // Touching memory behind the end of the file, or a hole that a full disk can't fill, would end the program.
    if (size == 0 || GetLength() < size || !file_.ReserveSpace(size)) return false;
    void* memory = mmap(nullptr, size_t(size), PROT_READ | PROT_WRITE, MAP_SHARED, file_.GetDescriptor(), 0);
    if (memory == MAP_FAILED) return false;
    memory_ = memory;
    view_size_ = size;
    char beginning[kBlockFileHeaderSize];
    return Read(beginning, std::min<int64_t>(size, sizeof beginning), 0);  // the memory has no way to report a fault of the disk
}

MappedCacheFile::~MappedCacheFile() {
    if (memory_) munmap(memory_, size_t(view_size_));
}

bool MappedCacheFile::ReadThrough() {
    constexpr int64_t kChunk = 1 << 20;
    const auto buffer = std::make_unique<char[]>(kChunk);
    const int64_t length = GetLength();
    for (int64_t offset = 0; offset < length; offset += kChunk)
        if (!Read(buffer.get(), std::min(kChunk, length - offset), offset)) return false;
    return true;
}

// ---- FileIOController ----

void FileIOController::Post(std::function<int()> work, CompletionCallback callback, TrackedLocation from) {
    const auto operation = operations_.TrackOperation(std::move(callback));
    const Closure task = [operation, work = std::move(work)] { operation->Report(work()); };
    if (!PostTaskToWorkerPool(task, true, from)) task();  // the process ends, and its workers with it
}

void FileIOController::PostRead(std::shared_ptr<CacheFile> file, Buffer buffer, int length, int64_t offset, CompletionCallback callback) {
    Post([=] { return file->Read(buffer->data(), length, offset) ? length : ERR_CACHE_READ_FAILURE; }, std::move(callback));
}

void FileIOController::PostWrite(std::shared_ptr<CacheFile> file, Buffer buffer, int length, int64_t offset, CompletionCallback callback) {
    Post([=] { return file->Write(buffer->data(), length, offset) ? length : ERR_CACHE_WRITE_FAILURE; }, std::move(callback));
}

}  // namespace net
