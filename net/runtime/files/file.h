#pragma once
#include <cstdint>
#include <string_view>

#include "net/runtime/files/file_path.h"
#include "net/runtime/time.h"

struct stat;

namespace net {

enum FileError : int32_t {
    FileOk = 0,
    FileErrorFailed = -1,
    FileErrorInUse = -2,
    FileErrorExists = -3,
    FileErrorNotFound = -4,
    FileErrorAccessDenied = -5,
    FileErrorTooManyOpened = -6,
    FileErrorNoMemory = -7,
    FileErrorNoSpace = -8,
    FileErrorNotADirectory = -9,
    FileErrorIO = -16,
};

enum FileFlags : uint32_t {
    // One of these five:
    FileFlagOpen = 1,            // one that exists
    FileFlagCreate = 2,          // one that doesn't
    FileFlagOpenAlways = 4,      // made if it is missing
    FileFlagCreateAlways = 8,    // made, or emptied
    FileFlagOpenTruncated = 16,  // one that exists, emptied

    FileFlagRead = 32,
    FileFlagWrite = 64,
    FileFlagAppend = 128,
    FileFlagExclusiveRead = 256,  // these two: FileFlagOpenAlways fails if somebody else makes the file first
    FileFlagExclusiveWrite = 512,
    FileFlagAsync = 1024,  // only remembered
    FileFlagDeleteOnClose = 8192,
    FileFlagTerminalDevice = 65536,
};

struct FileInfo {
    int64_t size = 0;
    bool is_directory = false, is_symbolic_link = false;
    Time last_modified, last_accessed, creation_time;  // the last is when its status changed: all that the system knows

    static FileInfo FromStatus(const struct stat& status);
};

/// Owns an open file. Everything here may block, so it is for file threads and workers, one at a time. What fails answers -1 or false
/// and leaves the reason in `errno`.
class File {
public:
    File() = default;
    explicit File(int descriptor);
    File(const FilePath& path, uint32_t flags) { Initialize(path, flags); }
    File(File&& other) noexcept { *this = std::move(other); }
    File& operator=(File&& other) noexcept;
    ~File() { Close(); }

    /// Refuses a path with ".." in it. A new file is for its owner only.
    void Initialize(const FilePath& path, uint32_t flags);
    FileError error_details() const { return error_details_; }  // of opening
    bool created() const { return created_; }
    bool async() const { return async_; }

    bool HasDescriptor() const { return descriptor_ != -1; }
    int GetDescriptor() const { return descriptor_; }
    int TakeDescriptor() { return std::exchange(descriptor_, -1); }
    void Close();

    enum Whence { kFromBegin, kFromCurrent, kFromEnd };
    int64_t Seek(Whence whence, int64_t offset);

    // These go on until all is done, the file ends or something fails, and tell how far they came; -1 only when that is nowhere.
    int Read(int64_t offset, char* buffer, int size);
    int Write(int64_t offset, const char* data, int size);  // with FileFlagAppend at the end, whatever the offset
    int WriteAtCurrentPos(const char* data, int size);
    // These call the system once.
    int ReadAtCurrentPosNoBestEffort(char* buffer, int size);
    int WriteAtCurrentPosNoBestEffort(const char* data, int size);

    int64_t GetLength() const;  // 0 for a failure, too
    bool SetLength(int64_t length);
    /// Gives the first bytes their place on the disk now. Without it, a full disk stops the program when a mapped file is written to.
    bool ReserveSpace(int64_t length);
    bool GetInfo(FileInfo& info) const;
    bool Flush();  // to the disk itself

    static FileError ErrorFromPosixError(int system_error);

private:
    void FailToOpen(FileError error, int system_error);

    int descriptor_ = -1;
    FileError error_details_ = FileErrorFailed;
    bool created_ = false, async_ = false, appends_ = false;
};

/// A whole file as memory that can be read.
class MappedFile {
public:
    MappedFile() = default;
    ~MappedFile() { Unmap(); }
    MappedFile(const MappedFile&) = delete;

    bool Initialize(File file);  // false for an empty file, and when something is mapped already
    void Unmap();
    std::string_view Bytes() const { return bytes_; }

private:
    std::string_view bytes_;
};

}  // namespace net
