/*
 * Wraps a file descriptor and turns failed system calls into errors that name the path. Reading,
 * writing and seeking share the one position that the kernel keeps for the descriptor. Writes go
 * through the file manager, so its test faults and its rule for killed processes hold here too;
 * opening for reading asks it for a fault first.
 */
#include "platform/storage/file_handle.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "platform/storage/file_manager.h"

namespace dulm {

static constexpr size_t leastAtOnce = 1 << 16;

Result<std::shared_ptr<NSFileHandle>> NSFileHandle::open(const std::string& path, Open how, unsigned mode) {
    if (const int refusal = how == Open::Reading ? NSFileManager::defaultManager().refusalToRead(path) : 0)
        return fileError(refusal, path, false);
    const int flags = how == Open::Reading         ? O_RDONLY
                      : how == Open::Updating      ? O_RDWR
                      : how == Open::UpdatingOrNew ? O_RDWR | O_CREAT
                                                   : O_WRONLY | O_CREAT | O_APPEND;
    const int descriptor = ::open(path.c_str(), flags | O_CLOEXEC, mode);
    if (descriptor < 0) return fileError(errno, path, how != Open::Reading);
    return make<NSFileHandle>(descriptor, path);
}

// These two descriptors belong to the process, so the handle is told not to close them when it
// goes away.
std::shared_ptr<NSFileHandle> NSFileHandle::standardOutput() { return make<NSFileHandle>(STDOUT_FILENO, "standard output", false); }
std::shared_ptr<NSFileHandle> NSFileHandle::standardError() { return make<NSFileHandle>(STDERR_FILENO, "standard error", false); }

NSFileHandle::NSFileHandle(int descriptor, std::string path, bool closes)
    : descriptor_(descriptor), path_(std::move(path)), closes_(closes) {}

NSFileHandle::~NSFileHandle() { close(); }

Result<> NSFileHandle::write(std::string_view bytes) {
    if (const int error = NSFileManager::defaultManager().writeAll(descriptor_, bytes, path_)) return fileError(error, path_, true);
    return {};
}

Result<Data> NSFileHandle::read(size_t atMost) {
    struct stat status {};
    ::fstat(descriptor_, &status);
    const off_t rest = status.st_size - ::lseek(descriptor_, 0, SEEK_CUR);
    // With 10 bytes in the file and the position at 4, the rest is 6 and the buffer gets 7: the
    // first read fills 6, the second finds the end without growing it.
    std::string bytes(std::min(atMost, size_t(std::max<off_t>(rest, 0)) + 1), '\0');  // one more, to see the end at once
    size_t filled = 0;
    while (filled < atMost) {
        // Reached when more comes than the length promised, as from a pipe. A read into no room
        // would return 0 and look like the end, so the buffer grows first.
        if (filled == bytes.size()) bytes.resize(std::min(atMost, std::max(leastAtOnce, 2 * filled)));
        const ssize_t got = ::read(descriptor_, bytes.data() + filled, bytes.size() - filled);
        if (got < 0 && errno == EINTR) continue;
        if (got < 0) return fileError(errno, path_, false);
        if (got == 0) break;
        filled += size_t(got);
    }
    bytes.resize(filled);
    return Data(std::move(bytes));
}

Result<uint64_t> NSFileHandle::move(int64_t offset, int from) {
    const off_t now = ::lseek(descriptor_, offset, from);
    if (now < 0) return fileError(errno, path_, false);
    return uint64_t(now);
}

Result<uint64_t> NSFileHandle::seek(uint64_t offset) { return move(int64_t(offset), SEEK_SET); }
Result<uint64_t> NSFileHandle::seekToEnd() { return move(0, SEEK_END); }
Result<uint64_t> NSFileHandle::offset() { return move(0, SEEK_CUR); }

Result<> NSFileHandle::truncate(uint64_t length) {
    if (Process::currentIsKilled()) return {};
    if (::ftruncate(descriptor_, off_t(length)) != 0) return fileError(errno, path_, true);
    // ftruncate leaves the position alone; from beyond the new end, the next write would leave a
    // gap of zeros.
    auto moved = seek(length);
    return moved ? Result<>() : moved.error();
}

Result<> NSFileHandle::flush() {
    if (::fsync(descriptor_) != 0) return fileError(errno, path_, true);
    return {};
}

void NSFileHandle::close() {
    if (closes_ && descriptor_ >= 0) ::close(descriptor_);
    // With -1 a second close does nothing, and later system calls fail with EBADF instead of
    // reaching a file that was given the same number.
    descriptor_ = -1;
}

}  // namespace dulm
