/*
 * Keeps a process's files below one home folder, and reads, replaces, lists, walks and sets them
 * aside. The home is settled by setHomeFolder, or else at the first request, and the named folders
 * are made below it on demand. A write fills a locked, unfinished file and renames it over the
 * target; settling on a lasting home clears away what killed writes left there. System errors
 * become codes in fileError, and other methods branch on those codes. The mutex isn't recursive,
 * so it is released before a fault is called.
 */
#include "platform/storage/file_manager.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <system_error>

#include "platform/base/text.h"
#include "platform/storage/cocoa_error.h"
#include "platform/storage/damaged_files.h"
#include "platform/storage/file_handle.h"
#include "platform/storage/last_refusal.h"
#include "platform/system/notification_center.h"
#include "platform/system/process_info.h"
#include "platform/text/foreign_text.h"

namespace dulm {

namespace fs = std::filesystem;

static constexpr const char* protectionAttribute = "user.dulm.protection";
// write() makes files with this prefix and removeAbandonedWrites() looks for it, so both have to
// use the same one.
static constexpr const char* unfinishedFilePrefix = ".unfinished-";

// The same number gives different codes by direction: ENOENT is 260 when reading and 4 when
// writing. readOrSetAside relies on the first, and setAside on EEXIST becoming WriteFileExists.
// The number itself stays available in the underlying error.
NSError fileError(int errorNumber, const std::string& path, bool writing) {
    const auto code = [&]() -> int64_t {
        switch (errorNumber) {
            case ENOENT:
                return writing ? NSFileManager::NoSuchFile : NSFileManager::ReadNoSuchFile;
            case EACCES:
            case EPERM:
            case EROFS:
                return writing ? NSFileManager::WriteNoPermission : NSFileManager::ReadNoPermission;
            case EFBIG:
                return writing ? NSFileManager::WriteUnknown : NSFileManager::ReadTooLarge;
            case EEXIST:
            case ENOTEMPTY:
                return NSFileManager::WriteFileExists;
            case ENOSPC:
            case EDQUOT:
                return NSFileManager::WriteOutOfSpace;
            default:
                return writing ? NSFileManager::WriteUnknown : NSFileManager::ReadUnknown;
        }
    }();
    const std::string reason = std::generic_category().message(errorNumber);
    return cocoaError(code, format("“%@” couldn’t be %@: %@", path, writing ? "changed" : "read", reason),
                      NSError("NSPOSIXErrorDomain", errorNumber, {{NSError::localizedDescriptionKey, reason}}));
}

std::string pathAppending(const std::string& folder, const std::string& name) {
    if (folder.empty()) return name;
    // A name of nothing but slashes finds npos, which is cut to its length, so that substr gets a
    // valid start: "a" and "//" give "a/", "a/" and "//b" give "a/b".
    const size_t from = std::min(name.find_first_not_of('/'), name.size());
    return folder + (folder.back() == '/' ? "" : "/") + name.substr(from);
}

// Without a slash rfind gives npos, and adding 1 wraps to 0, which takes the whole path. A path
// that ends in a slash gives an empty name.
std::string lastPathComponent(std::string_view path) { return std::string(path.substr(path.rfind('/') + 1)); }

std::string pathExtension(std::string_view path) {
    const std::string name = lastPathComponent(path);
    // Searched in the last component only, so "/a.b/c" has no extension. A leading dot counts as
    // well: ".profile" gives "profile".
    const size_t dot = name.rfind('.');
    return dot == std::string::npos ? "" : name.substr(dot + 1);
}

std::string parentOfPath(std::string_view path) {
    const size_t slash = path.rfind('/');
    if (slash == std::string_view::npos) return ".";
    // At least one character is kept, so the parent of "/a" is "/", and so is that of "/".
    // makeFolder stops climbing when a path is its own parent.
    return std::string(path.substr(0, std::max<size_t>(slash, 1)));
}

namespace {
// Closes its file at the end of the scope, which also gives up the lock that was taken through it.
struct Descriptor {
    int number;
    ~Descriptor() {
        if (number >= 0) ::close(number);
    }
};

/// What a kill left of a write is a copy that no store knows of, so none would ever erase it. Another program may be writing in the same
/// home: a writer locks its file before the first byte.
void removeAbandonedWrites(const std::string& home) {
    std::error_code error;
    for (fs::directory_iterator entry(pathAppending(home, "tmp"), error), end; !error && entry != end; entry.increment(error)) {
        if (!entry->path().filename().string().starts_with(unfinishedFilePrefix)) continue;
        // O_NONBLOCK keeps a pipe with that name from holding up the launch until somebody writes
        // to it.
        const Descriptor file{::open(entry->path().c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC)};
        // An empty file may belong to a writer that has made it but not locked it yet, so it is
        // left alone. From the first byte on, a lock that can be had means that the writer is
        // gone.
        const bool isBegun = file.number >= 0 && ::lseek(file.number, 0, SEEK_END) > 0;
        if (isBegun && ::flock(file.number, LOCK_EX | LOCK_NB) == 0) ::unlink(entry->path().c_str());
    }
}
}  // namespace

// Folders

namespace {
// Outcome of the writes of whole files, readable on other threads without the manager's mutex. A
// later success ends only isStanding; the reason of the last refusal is kept.
struct LastRefusal : NSObject {
    std::atomic<bool> wasForWantOfRoom = false, isStanding = false;
};
}  // namespace

bool wasRefusedForWantOfRoom() { return shared<LastRefusal>().wasForWantOfRoom; }
bool isDiskRefusing() { return shared<LastRefusal>().isStanding; }
void rememberRefusal(bool forWantOfRoom) { shared<LastRefusal>().wasForWantOfRoom = forWantOfRoom; }

static NSError refusal(int errorNumber, const std::string& path) {
    const NSError error = fileError(errorNumber, path, true);
    rememberRefusal(error.code() == NSFileManager::WriteOutOfSpace);
    shared<LastRefusal>().isStanding = true;
    return error;
}

std::string makeTemporaryFolder() {
    // In memory if possible: a thousand worlds with a file each take a third of a second there, and many on a busy disk.
    const bool inMemory = !std::getenv("TMPDIR") && ::access("/dev/shm", W_OK) == 0;
    // mkdtemp replaces the six X in this very string, so path holds the real name afterwards.
    std::string path = (inMemory ? fs::path("/dev/shm") : fs::temp_directory_path()) / "dulm-XXXXXX";
    if (!::mkdtemp(path.data())) fail("no temporary folder can be made: " + std::generic_category().message(errno));
    return path;
}

// throwaway_ may be set from simulated_ because that one is declared, and so initialised, before
// it.
NSFileManager::NSFileManager() : simulated_(Process::current().engine.simulated()), throwaway_(simulated_) {
    shared<LastRefusal>();  // made first, so that it is still there when the last files are saved
}

NSFileManager::~NSFileManager() {
    std::error_code ignored;
    // Only a folder that homeFolder() made itself is recorded here; a home that was set by path is
    // never removed.
    if (!throwawayFolder_.empty()) fs::remove_all(throwawayFolder_, ignored);
}

void NSFileManager::useThrowawayHome() {
    std::lock_guard guard(mutex_);
    // A home already settled stays as it is, since homeFolder() looks at this only while home_ is
    // empty.
    throwaway_ = true;
}

void NSFileManager::setHomeFolder(const std::string& path) {
    std::lock_guard guard(mutex_);
    home_ = fs::absolute(path).lexically_normal();
    // write() compares a path with the home plus "/", so a slash left at the end would make files
    // inside look foreign. "/a/b/../c/" becomes "/a/c/" above and "/a/c" here.
    if (home_.size() > 1 && home_.back() == '/') home_.pop_back();
    removeAbandonedWrites(home_);
}

std::string NSFileManager::homeFolder() {
    std::lock_guard guard(mutex_);
    if (home_.empty() && throwaway_) home_ = throwawayFolder_ = makeTemporaryFolder();
    if (home_.empty()) {
        home_ = usualHomeFolder();
        removeAbandonedWrites(home_);
    }
    return home_;
}

// When the folder can't be made, that is logged and the path returned all the same; the failure
// then shows when the caller uses it. Not to be called with the mutex held, because homeFolder()
// locks it.
std::string NSFileManager::folder(const char* name) {
    const std::string path = pathAppending(homeFolder(), name);
    if (auto made = makeFolder(path); !made) complain("A folder of the application is missing: " + made.error().localizedDescription());
    return path;
}

// Tries the folder itself first and climbs only when something above it is missing. For "/a/b/c"
// with only "/a" there, the first mkdir fails with ENOENT, the call for "/a/b" succeeds, and the
// second mkdir makes "c".
Result<> NSFileManager::makeFolder(const std::string& path) {
    if (::mkdir(path.c_str(), 0700) == 0 || (errno == EEXIST && isFolder(path))) return {};
    if (errno != ENOENT || path.empty()) return fileError(errno, path, true);
    const std::string parent = parentOfPath(path);
    if (parent == path) return fileError(ENOENT, path, true);
    if (auto made = makeFolder(parent); !made) return made;
    // Somebody else may have made it since the first try, so EEXIST is no failure here.
    if (::mkdir(path.c_str(), 0700) == 0 || errno == EEXIST) return {};
    return fileError(errno, path, true);
}

// Whole files

bool NSFileManager::exists(const std::string& path) {
    struct stat status;
    return ::stat(path.c_str(), &status) == 0;
}

bool NSFileManager::isFolder(const std::string& path) {
    struct stat status;
    // makeFolder still needs the errno of its mkdir after asking this, and a failed stat would
    // overwrite it.
    const int before = errno;
    const bool is = ::stat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode);
    errno = before;
    return is;
}

Result<Data> NSFileManager::read(const std::string& path) {
    const auto file = NSFileHandle::open(path, NSFileHandle::Open::Reading);
    return file ? (*file)->read() : file.error();
}

int NSFileManager::refusalToRead(const std::string& path) {
    std::unique_lock guard(mutex_);
    // Copied, so that the function runs without the lock and may itself use the manager.
    const auto fault = readFault_;
    guard.unlock();
    return fault ? fault(path) : 0;
}

// Also serves file handles. A killed process is told that everything was written, though nothing
// was. A short write goes on with the remaining bytes, and an interrupted one is tried again.
int NSFileManager::writeAll(int descriptor, std::string_view bytes, const std::string& path) {
    std::unique_lock guard(mutex_);
    const auto fault = writeFault_;
    guard.unlock();
    if (fault) {
        if (const int refused = fault(path)) return refused;
    }
    if (Process::currentIsKilled()) return 0;
    while (!bytes.empty()) {
        const ssize_t written = ::write(descriptor, bytes.data(), bytes.size());
        if (written < 0 && errno != EINTR) return errno;
        if (written > 0) bytes.remove_prefix(size_t(written));
    }
    if (simulated_) {  // the world has a clock of its own
        const auto now =
            std::chrono::duration_cast<std::chrono::nanoseconds>(std::chrono::duration<double>(Date::now().since1970())).count();
        // Access and modification get the same time, split into seconds and nanoseconds: 1.5
        // seconds are 1,500,000,000 nanoseconds, thus 1 and 500,000,000.
        const timespec times[2]{{now / 1'000'000'000, now % 1'000'000'000}, {now / 1'000'000'000, now % 1'000'000'000}};
        ::futimens(descriptor, times);
    }
    return 0;
}

Result<> NSFileManager::write(const Data& data, const std::string& path, bool flush) {
    if (Process::currentIsKilled()) return {};
    flush = flush && !simulated_;  // no simulated power cut reaches the disk
    // The unfinished file lies where nobody lists it, and where the next launch finds it after a crash.
    const bool ours = path.starts_with(homeFolder() + "/");
    // A rename can't cross from one disk to another, so a file outside the home gets its
    // unfinished copy beside it. The slash in the comparison keeps "/home/ab" from counting as
    // inside "/home/a".
    std::string unfinished = pathAppending(ours ? temporaryFolder() : parentOfPath(path), unfinishedFilePrefix) + "XXXXXX";
    const Descriptor file{::mkostemp(unfinished.data(), O_CLOEXEC)};
    if (file.number < 0) return refusal(errno, path);
    ::flock(file.number, LOCK_EX | LOCK_NB);  // so that it doesn't look abandoned
    int error = writeAll(file.number, data.view(), path);
    // The unfinished file stays behind, as after a real kill, and its lock goes with the
    // descriptor. The target is untouched.
    if (Process::currentIsKilled()) return {};  // in the middle of it
    // The bytes have to reach the disk before the rename does; otherwise a power cut could leave
    // the new name on a file without its content.
    if (!error && flush && ::fsync(file.number) != 0) error = errno;
    if (!error && simulated_) ::unlink(path.c_str());  // a disk takes a millisecond to replace a file, and a simulated world has no witness
    if (!error && ::rename(unfinished.c_str(), path.c_str()) != 0) error = errno;
    if (error) {
        ::unlink(unfinished.c_str());
        return refusal(error, path);
    }
    shared<LastRefusal>().isStanding = false;
    if (flush) {
        // The rename is an entry in the folder, so the folder is flushed too. The new file is in
        // place by now, and a failure here isn't reported.
        const Descriptor folder{::open(parentOfPath(path).c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)};
        if (folder.number >= 0) ::fsync(folder.number);
    }
    return {};
}

Result<> NSFileManager::move(const std::string& from, const std::string& to) {
    if (Process::currentIsKilled()) return {};
    // The kernel checks for the target and renames in one step, so no file made in between can be
    // overwritten.
    if (::renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0) return {};
    // An existing target is the target's fault, and the error names it; other failures name the
    // source.
    return fileError(errno, errno == EEXIST ? to : from, true);
}

Result<> NSFileManager::remove(const std::string& path) {
    if (Process::currentIsKilled()) return {};
    if (::unlink(path.c_str()) == 0) return {};  // a file goes also when nothing more can be opened
    std::error_code error;
    const auto removed = fs::remove_all(path, error);
    if (error) return fileError(error.value(), path, true);
    // remove_all counts what it removed and takes a missing path for success, so 0 is turned into
    // an error here.
    if (removed == 0) return fileError(ENOENT, path, true);
    return {};
}

Result<std::vector<std::string>> NSFileManager::list(const std::string& folder) {
    std::error_code error;
    std::vector<std::string> names;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error))
        names.push_back(entry->path().filename());
    // An error in the middle of the folder discards the names gathered so far: callers get a whole
    // list or none.
    if (error) return fileError(error.value(), folder, false);
    std::sort(names.begin(), names.end());
    return names;
}

void NSFileManager::walk(const std::string& folder, const Visitor& visitor, const ErrorHandler& onError) {
    std::vector<std::string> open;  // what is still to visit, the next one last
    auto enter = [&](const std::string& into) {
        auto names = list(into);
        if (!names) return onError(into, names.error());
        // Pushed backwards, because the last one is taken first. With "a" and "b" in the folder
        // and "x" and "y" in "a", the visits go a, x, y, b.
        for (auto name = names->rbegin(); name != names->rend(); ++name) open.push_back(pathAppending(into, *name));
        return true;
    };
    if (!enter(folder)) return;
    while (!open.empty()) {
        const std::string path = std::move(open.back());
        open.pop_back();
        auto found = attributes(path);
        // It may have gone since its folder was listed; the handler decides whether the walk
        // continues.
        if (!found) {
            if (!onError(path, found.error())) return;
            continue;
        }
        const Next next = visitor(path, *found);
        if (next == Next::Stop) return;
        // Asked only after the visitor returns, so the visitor may remove the folder if it then
        // answers Skip. Enter does nothing for files and links.
        if (next == Next::Enter && found->kind == FileAttributes::Folder && !enter(path)) return;
    }
}

// Attributes

Result<FileAttributes> NSFileManager::attributes(const std::string& path) {
    struct stat status;
    if (::lstat(path.c_str(), &status) != 0) return fileError(errno, path, false);
    FileAttributes found;
    found.kind = S_ISREG(status.st_mode)   ? FileAttributes::File
                 : S_ISDIR(status.st_mode) ? FileAttributes::Folder
                 : S_ISLNK(status.st_mode) ? FileAttributes::Link
                                           : FileAttributes::Other;
    found.size = uint64_t(status.st_size);
    // A double has steps of about a quarter of a microsecond at present-day times, so the last
    // nanosecond digits are lost.
    found.modified = Date::since1970(double(status.st_mtim.tv_sec) + double(status.st_mtim.tv_nsec) / 1e9);
    char protection[100];
    const ssize_t size = ::lgetxattr(path.c_str(), protectionAttribute, protection, sizeof protection);
    if (size > 0) found.protection.assign(protection, size_t(size));
    std::lock_guard guard(mutex_);
    // The map counts only when the attribute couldn't be read from the disk.
    if (auto kept = protections_.find(status.st_ino); size < 0 && kept != protections_.end()) found.protection = kept->second;
    return found;
}

Result<> NSFileManager::setProtection(const std::string& path, const std::string& protection) {
    if (::setxattr(path.c_str(), protectionAttribute, protection.data(), protection.size(), 0) == 0) return {};
    const int error = errno;
    std::lock_guard guard(mutex_);
    struct stat status;
    // Only a disk without attributes below a throwaway home gets the substitute. Elsewhere the
    // caller has to learn that the protection wasn't kept.
    if (error != ENOTSUP || !throwaway_ || ::stat(path.c_str(), &status) != 0) return fileError(error, path, true);
    protections_[status.st_ino] = protection;  // a folder in memory may keep no attributes; it ends with this process anyway
    return {};
}

Result<> NSFileManager::excludeFromBackup(const std::string& path) {
    constexpr std::string_view no = "false";
    if (::setxattr(path.c_str(), "user.xdg.robots.backup", no.data(), no.size(), 0) == 0 || errno == ENOTSUP) return {};
    return fileError(errno, path, true);
}

// Damage

constexpr const char* damagedMark = ".damaged-";

void removeDamagedFiles() {
    auto& files = NSFileManager::defaultManager();
    // A folder with the mark goes with its whole content, hence Skip. One that can't be removed is
    // logged, and the walk goes on to the others.
    const auto removeIfDamaged = [&](const std::string& path, auto&) {
        if (lastPathComponent(path).find(damagedMark) == std::string::npos) return NSFileManager::Next::Enter;
        if (const NSError stays = files.remove(path).error()) complain(format("“%@” stays: %@", path, stays.localizedDescription()));
        return NSFileManager::Next::Skip;
    };
    files.walk(files.libraryFolder(), removeIfDamaged, [](auto&, auto&) { return true; });
}

Result<Value> NSFileManager::readOrSetAside(const std::string& path, const Decode& decode) {
    const auto bytes = read(path);
    if (!bytes && bytes.error().code() == ReadNoSuchFile) return Value();
    auto decoded = bytes ? decode(*bytes) : bytes.error();
    // Returned as they are: a decoded value, a failed read, and a refusal with ReadNoPermission.
    // None of these shows damage, so the file stays where it is.
    if (decoded || !bytes || decoded.error().code() == ReadNoPermission) return decoded;
    const auto gone = setAside(path, decoded.error());
    // If the file couldn't be moved, the caller gets the error instead of null, since null would
    // invite him to write over it.
    return gone ? Result<Value>(Value()) : gone.error();
}

Result<> NSFileManager::setAside(const std::string& path, const NSError& reason, const std::vector<std::string>& endings) {
    Result<> moved;
    std::string aside;
    // Takes the first free number: with "a.damaged-1" there, "a" becomes "a.damaged-2". Only a
    // taken name leads to another try; a different error ends the search at once.
    for (int count = 1; count < 1000; ++count) {
        aside = path + damagedMark + std::to_string(count);
        moved = move(path, aside);
        if (moved || moved.error().code() != WriteFileExists) break;
    }
    // The companions take the same number as the file, so they still belong together. If the file
    // itself stayed, they stay too.
    for (const std::string& ending : endings)
        if (moved && !move(path + ending, aside + ending)) (void)remove(path + ending);  // the next file mustn't take it for its own
    complain(format("“%@” is damaged (%@). %@", path, reason.localizedDescription(),
                    moved ? "It is kept as “" + aside + "”." : "It can't be set aside: " + moved.error().localizedDescription()));
    return moved;
}

void NSFileManager::setWriteFault(std::function<int(const std::string&)> fault) {
    std::lock_guard guard(mutex_);
    writeFault_ = std::move(fault);
}

void NSFileManager::setReadFault(std::function<int(const std::string&)> fault) {
    std::lock_guard guard(mutex_);
    readFault_ = std::move(fault);
}

Result<> readFilesOfKind(const std::string& folder, std::string_view extension, int64_t largest,
                         const std::function<std::string(const std::string&, ForeignLines&)>& faultOf) {
    constexpr size_t readAtOnce = 1 << 16;
    auto& manager = NSFileManager::defaultManager();
    if (!manager.exists(folder)) return {};
    const auto names = manager.list(folder);
    if (!names) return names.error();
    for (const std::string& name : *names) {
        if (name.starts_with('.') || !equalIgnoringAsciiCase(pathExtension(name), extension)) continue;  // editors leave hidden ones
        const std::string path = pathAppending(folder, name);
        struct stat status;
        if (::stat(path.c_str(), &status) != 0 || !S_ISREG(status.st_mode)) continue;  // links lead nowhere, and pipes never end
        // A file of exactly the largest size is still read. A larger one isn't opened; EFBIG gives
        // it the code ReadTooLarge, which the check below counts among the file's own faults.
        const auto file = status.st_size > largest ? fileError(EFBIG, path, false) : NSFileHandle::open(path, NSFileHandle::Open::Reading);
        const int64_t refusal = file.error().code();
        // These concern this one file, which is then announced with its fault. Another error, such
        // as having too many files open, ends the run without announcing it.
        const bool isItsOwn = refusal == NSFileManager::ReadNoPermission || refusal == NSFileManager::ReadNoSuchFile ||
                              refusal == NSFileManager::ReadTooLarge;
        if (!file && !isItsOwn) return file.error();
        std::string fault = file.error().localizedDescription();
        if (file) {
            Result<Data> bytes = Data();
            ForeignLines lines([&] {
                // After a failed read the error is kept and no further read is tried; the lines
                // get empty data instead.
                if (bytes) bytes = (*file)->read(readAtOnce);
                return bytes.valueOr({});
            });
            fault = faultOf(name, lines);
            // The verdict of faultOf rests on a file cut short here, so it is dropped and nothing
            // is posted for this one. Files before it have been announced already.
            if (!bytes) return bytes.error();
        }
        NSNotificationCenter::defaultCenter().post(UsersFileWasReadNotification, nullptr, {{"path", path}, {"fault", fault}});
    }
    return {};
}

}  // namespace dulm
