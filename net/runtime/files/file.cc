/*
 * Wraps a POSIX descriptor in an owner: flags become modes for open(), transfers are carried on
 * until they are complete, and a whole file can be mapped for reading. What alters the disk goes
 * through ChangeDisk, while reads and plain opening go through CallSystem. Read and Write bring
 * their own offset and leave the descriptor's position alone, save when appending. The reason for
 * a failure travels in errno, so code between a failing call and the return has to preserve it.
 */
#include "net/runtime/files/file.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include "net/runtime/files/system_call.h"
#include "net/runtime/logging.h"
#include "net/runtime/metrics/histogram_site.h"
#include "net/runtime/system.h"

namespace net {

const HistogramSite kFileFlushTime = HistogramSite::Times("PlatformFile.FlushTime");
const HistogramSite kUnknownFileErrors = HistogramSite::Sparse("PlatformFile.UnknownErrors.Posix");

// Nanoseconds are cut down to whole microseconds, not rounded: 1999 of them become 1.
static Time TimeOfFileStatus(const timespec& time) {
    return Time::FromUnixSeconds(time.tv_sec) + Duration::Microseconds(time.tv_nsec / 1000);
}

FileInfo FileInfo::FromStatus(const struct stat& status) {
    return {status.st_size,
            S_ISDIR(status.st_mode),
            S_ISLNK(status.st_mode),
            TimeOfFileStatus(status.st_mtim),
            TimeOfFileStatus(status.st_atim),
            TimeOfFileStatus(status.st_ctim)};
}

// ---- Opening and closing ----

static int CreationModeOf(uint32_t flags) {
    // The first flag that matches decides. FileFlagOpen and FileFlagOpenAlways give 0, and
    // Initialize tells by that 0 whether it still has to look for one of them.
    if (flags & FileFlagOpenTruncated) return O_TRUNC;
    if (flags & FileFlagCreateAlways) return O_CREAT | O_TRUNC;
    return flags & FileFlagCreate ? O_CREAT | O_EXCL : 0;
}

static int AccessModeOf(uint32_t flags) {
    int mode = O_RDONLY;
    if (flags & (FileFlagWrite | FileFlagAppend)) mode = flags & FileFlagRead ? O_RDWR : O_WRONLY;
    if (flags & FileFlagAppend) mode |= O_APPEND;
    if (flags & FileFlagTerminalDevice) mode |= O_NOCTTY | O_NDELAY;
    return mode;
}

static int OpenWithMode(const FilePath& path, int mode) {
    const auto call = [&] { return open(path.c_str(), mode | O_CLOEXEC, S_IRUSR | S_IWUSR); };
    return mode & (O_CREAT | O_TRUNC) ? ChangeDisk(call) : CallSystem(call);
}

// An adopted descriptor is asked for its own O_APPEND, as Write has to know whether an offset
// means anything.
File::File(int descriptor)
    : descriptor_(descriptor), error_details_(FileOk), appends_(descriptor != -1 && (fcntl(descriptor, F_GETFL) & O_APPEND)) {}

void File::Initialize(const FilePath& path, uint32_t flags) {
    Close();
    created_ = false;
    if (path.ReferencesParentDirectory()) return FailToOpen(FileErrorAccessDenied, EACCES);
    if (!CreationModeOf(flags) && !(flags & (FileFlagOpen | FileFlagOpenAlways))) return FailToOpen(FileErrorFailed, EOPNOTSUPP);

    int mode = CreationModeOf(flags) | AccessModeOf(flags);
    descriptor_ = OpenWithMode(path, mode);
    // The first try of FileFlagOpenAlways goes without O_CREAT, so that a file already there isn't
    // taken for a new one. After any failure comes a second try with it; O_EXCL makes that fail
    // with EEXIST if the file has appeared in between.
    if (!HasDescriptor() && (flags & FileFlagOpenAlways)) {
        mode |= flags & (FileFlagExclusiveRead | FileFlagExclusiveWrite) ? O_CREAT | O_EXCL : O_CREAT;
        descriptor_ = OpenWithMode(path, mode);
    }
    if (!HasDescriptor()) {
        // Kept at once, since ErrorFromPosixError may count into a histogram, which could
        // overwrite errno.
        const int system_error = errno;
        return FailToOpen(ErrorFromPosixError(system_error), system_error);
    }

    // The name goes now, not at closing; the data stay reachable through the descriptor until it
    // is closed.
    if (flags & FileFlagDeleteOnClose) ChangeDisk([&] { return unlink(path.c_str()); });
    created_ = mode & O_CREAT;
    async_ = flags & FileFlagAsync;
    appends_ = flags & FileFlagAppend;
    error_details_ = FileOk;
}

void File::FailToOpen(FileError error, int system_error) {
    error_details_ = error;
    errno = system_error;
}

File& File::operator=(File&& other) noexcept {
    // Without this, Close would shut the very descriptor that is about to be taken over. Taking it
    // leaves -1 in the other file, whose destructor then has nothing to close.
    if (this == &other) return *this;
    Close();
    descriptor_ = other.TakeDescriptor();
    error_details_ = other.error_details_;
    created_ = other.created_;
    async_ = other.async_;
    appends_ = other.appends_;
    return *this;
}

void File::Close() {
    // The descriptor is forgotten before the outcome is known, so a failed close is never repeated
    // on a number that may belong to another file by then. EINTR counts as closed, as Linux has
    // released the descriptor all the same.
    if (!HasDescriptor() || close(TakeDescriptor()) == 0 || errno == EINTR) return;
    // A folder on another machine may find out only now that its disk is full.
    if (errno != EBADF) return LogError("What was last written to a file may be lost: closing it failed. " + SafeStrerror(errno));
    // Somebody else has closed it, and what was written since may have gone into another file.
    CheckFailed("0 == IGNORE_EINTR(close(fd)). ", SafeStrerror(errno), __FILE__, __LINE__);
}

// ---- Reading and writing ----

static bool IsTransferSize(int size) {
    if (size < 0) errno = EINVAL;
    return size >= 0;
}

/// `transfer` is told how many bytes are done.
template <class Transfer>
static int TransferAll(int size, Transfer transfer) {
    if (!IsTransferSize(size)) return -1;
    int done = 0;
    while (done < size) {
        const auto count = int(transfer(done));
        // An error after some progress is answered with the progress: of 100 bytes, 60 done and
        // then -1 gives 60. Only a first transfer that fails gives -1, and one that finds the end
        // gives 0.
        if (count <= 0) return done > 0 ? done : count;
        done += count;
    }
    return done;
}

int64_t File::Seek(Whence whence, int64_t offset) {
    static_assert(kFromBegin == SEEK_SET && kFromCurrent == SEEK_CUR && kFromEnd == SEEK_END);
    return lseek(descriptor_, offset, whence);
}

int File::Read(int64_t offset, char* buffer, int size) {
    return TransferAll(size,
                       [&](int done) { return CallSystem([&] { return pread(descriptor_, buffer + done, size - done, offset + done); }); });
}

int File::Write(int64_t offset, const char* data, int size) {
    if (appends_) return WriteAtCurrentPos(data, size);
    return TransferAll(size,
                       [&](int done) { return ChangeDisk([&] { return pwrite(descriptor_, data + done, size - done, offset + done); }); });
}

int File::WriteAtCurrentPos(const char* data, int size) {
    return TransferAll(size, [&](int done) { return WriteAtCurrentPosNoBestEffort(data + done, size - done); });
}

int File::ReadAtCurrentPosNoBestEffort(char* buffer, int size) {
    return IsTransferSize(size) ? int(CallSystem([&] { return read(descriptor_, buffer, size); })) : -1;
}

int File::WriteAtCurrentPosNoBestEffort(const char* data, int size) {
    return IsTransferSize(size) ? int(ChangeDisk([&] { return write(descriptor_, data, size); })) : -1;
}

int64_t File::GetLength() const {
    FileInfo info;
    return GetInfo(info) ? info.size : 0;
}

bool File::SetLength(int64_t length) {
    return ChangeDisk([&] { return ftruncate(descriptor_, length); }) == 0;
}

bool File::ReserveSpace(int64_t length) {
    return ChangeDisk([&] {
               // posix_fallocate returns its error and leaves errno alone, so this gives it the
               // form of the other calls: -1, with the reason in errno.
               errno = posix_fallocate(descriptor_, 0, length);
               return errno ? -1 : 0;
           }) == 0;
}

bool File::GetInfo(FileInfo& info) const {
    struct stat status;
    if (fstat(descriptor_, &status) != 0) return false;
    info = FileInfo::FromStatus(status);
    return true;
}

bool File::Flush() {
    const TimeTicks began = TimeTicks::Now();
    const bool is_flushed = ChangeDisk([&] { return fsync(descriptor_); }) == 0;
    // Timing and counting may change errno before the caller reads it.
    const int system_error = errno;
    kFileFlushTime.AddTime(TimeTicks::Now() - began);
    errno = system_error;
    return is_flushed;
}

FileError File::ErrorFromPosixError(int system_error) {
    // clang-format off
    switch (system_error) {
        case EBUSY: case ETXTBSY: return FileErrorInUse;
        case EEXIST: return FileErrorExists;
        case ENOENT: return FileErrorNotFound;
        case EACCES: case EISDIR: case EROFS: case EPERM: return FileErrorAccessDenied;
        case EMFILE: return FileErrorTooManyOpened;
        case ENOMEM: return FileErrorNoMemory;
        case ENOSPC: return FileErrorNoSpace;
        case ENOTDIR: return FileErrorNotADirectory;
        case EIO: return FileErrorIO;
    }
    // clang-format on
    kUnknownFileErrors.Add(PhoneErrorNumber(system_error));
    return FileErrorFailed;
}

// ---- MappedFile ----

bool MappedFile::Initialize(File file) {
    // Bytes that aren't empty mark a live mapping. A second one would overwrite the only address
    // by which Unmap can release the first.
    if (!bytes_.empty()) return false;
    const auto length = size_t(file.GetLength());
    // mmap refuses a length of 0, which is what an empty file and a failed GetLength both give.
    void* address = mmap(nullptr, length, PROT_READ, MAP_SHARED, file.GetDescriptor(), 0);  // which outlives the descriptor
    if (address == MAP_FAILED) return false;
    bytes_ = {static_cast<const char*>(address), length};
    return true;
}

void MappedFile::Unmap() {
    if (!bytes_.empty()) munmap(const_cast<char*>(bytes_.data()), bytes_.size());
    bytes_ = {};
}

}  // namespace net
