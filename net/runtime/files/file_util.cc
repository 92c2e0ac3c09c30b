/*
 * Asks about, reads, makes, deletes, moves and copies files and folders by path. A move is a
 * rename or, failing that, a copy of the tree followed by deleting the source. Copying and
 * deleting trees walk with DirectoryEnumerator and rely on its giving a folder before what is in
 * it. Questions follow symbolic links, as stat and access do, while the walks take links as
 * themselves. What fails halfway isn't undone.
 */
#include "net/runtime/files/file_util.h"

#include <algorithm>
#include <climits>
#include <cstdio>
#include <cstdlib>

#include <sys/stat.h>
#include <unistd.h>

#include "net/runtime/files/directory_enumerator.h"
#include "net/runtime/files/system_call.h"
#include "platform/storage/file_manager.h"
#include "platform/system/bundle.h"

namespace net {

constexpr int kFilePieceBytes = 65536;
constexpr size_t kTooLongSourcePath = 1024;

bool PathExists(const FilePath& path) { return access(path.c_str(), F_OK) == 0; }

bool DirectoryExists(const FilePath& path) {
    FileInfo info;
    return GetFileInfo(path, info) && info.is_directory;
}

bool GetFileInfo(const FilePath& path, FileInfo& info) {
    struct stat status;
    if (stat(path.c_str(), &status) != 0) return false;
    info = FileInfo::FromStatus(status);
    return true;
}

bool GetFileSize(const FilePath& path, int64_t& size) {
    FileInfo info;
    if (!GetFileInfo(path, info)) return false;
    size = info.size;
    return true;
}

FilePath MakeAbsoluteFilePath(const FilePath& path) {
    char resolved[PATH_MAX];
    return realpath(path.c_str(), resolved) ? FilePath(resolved) : FilePath();
}

FilePath GetTemporaryDirectoryPath() { return FilePath(dulm::NSFileManager::defaultManager().temporaryFolder()); }

FilePath PathForFrameworkResource(const std::string& name) {
    return FilePath(dulm::NSBundle::mainBundle().pathForResource(name, "").value_or(""));
}

// ---- Reading ----

/// False when reading fails or `take` refuses a piece.
template <class Take>
static bool ReadFileInPieces(File& file, Take take) {
    std::string piece(kFilePieceBytes, '\0');
    for (;;) {
        const int count = file.ReadAtCurrentPosNoBestEffort(piece.data(), kFilePieceBytes);
        if (count <= 0) return count == 0;
        if (!take(std::string_view(piece.data(), size_t(count)))) return false;
    }
}

bool ReadFileToString(const FilePath& path, std::string* contents, size_t maximum_size) {
    if (contents) contents->clear();
    File file(path, FileFlagOpen | FileFlagRead);
    size_t room = maximum_size;
    return file.HasDescriptor() && ReadFileInPieces(file, [&](std::string_view piece) {
               // With room for 10 bytes, a file of 12 leaves its first 10 in `contents` and the
               // answer is false; one of exactly 10 succeeds, as nothing follows.
               if (contents) *contents += piece.substr(0, room);
               if (piece.size() > room) return false;
               room -= piece.size();
               return true;
           });
}

bool ReadFromDescriptor(int descriptor, char* buffer, size_t length) {
    for (size_t done = 0; done < length;) {
        const ssize_t count = CallSystem([&] { return read(descriptor, buffer + done, length - done); });
        if (count <= 0) return false;
        done += size_t(count);
    }
    return true;
}

// ---- Making and deleting ----

/// 0, or the system's error. Somebody else may have been faster.
static int MakeOneFolder(const FilePath& path, mode_t mode) {
    if (ChangeDisk([&] { return mkdir(path.c_str(), mode); }) == 0) return 0;
    const int system_error = errno;
    // A folder there now is as good as one made here; a file in its place keeps the error. errno
    // was saved first, as looking may change it.
    return DirectoryExists(path) ? 0 : system_error;
}

bool CreateDirectoryAndGetError(const FilePath& path, FileError* error) {
    if (DirectoryExists(path)) return true;
    const FilePath parent = path.GetDirName();
    // Climbs to the nearest folder that exists and makes the missing ones on the way back. The
    // root and "." are their own parents, which ends the climb.
    if (parent != path && !CreateDirectoryAndGetError(parent, error)) return false;
    const int system_error = MakeOneFolder(path, S_IRWXU);
    if (system_error && error) *error = File::ErrorFromPosixError(system_error);
    return system_error == 0;
}

static bool RemoveOneEntry(const FilePath& path) {
    return ChangeDisk([&] { return std::remove(path.c_str()); }) == 0;
}

bool DeleteFilePath(const FilePath& path, bool recursive) {
    const FilePath named = path.StripTrailingSeparators();  // with a "/" at its end, a link would be followed
    struct stat status;
    // lstat looks at a link itself, so a link to a folder is removed alone and the folder stays.
    // What doesn't exist counts as deleted.
    if (lstat(named.c_str(), &status) != 0) return errno == ENOENT || errno == ENOTDIR;
    if (!recursive || !S_ISDIR(status.st_mode)) return RemoveOneEntry(named);

    std::vector<FilePath> folders{named};
    DirectoryEnumerator entries(named, true,
                                DirectoryEnumerator::kFiles | DirectoryEnumerator::kFolders | DirectoryEnumerator::kShowSymbolicLinks);
    for (FilePath entry = entries.Next(); !entry.empty(); entry = entries.Next()) {
        if (entries.GetInfo().is_directory)
            folders.push_back(entry);
        else if (!RemoveOneEntry(entry))
            return false;
    }
    // Folders were noted parents first, so going backwards removes "a/b" before "a". One that
    // couldn't be read and isn't empty makes its own removal fail.
    return std::all_of(folders.rbegin(), folders.rend(), RemoveOneEntry);
}

// ---- Moving and copying ----

bool ReplaceFilePath(const FilePath& from, const FilePath& to, FileError* error) {
    if (ChangeDisk([&] { return std::rename(from.c_str(), to.c_str()); }) == 0) return true;
    if (error) *error = File::ErrorFromPosixError(errno);
    return false;
}

bool MoveFileUnsafe(const FilePath& from, const FilePath& to) {
    FileInfo source, destination;
    // A file never takes the place of a folder, nor a folder that of a file. Without this, the
    // copy below would put a file into the folder.
    if (GetFileInfo(to, destination) && (!GetFileInfo(from, source) || source.is_directory != destination.is_directory)) return false;
    if (ReplaceFilePath(from, to, nullptr)) return true;
    // A rename fails between file systems, for one; then the source is deleted only once the copy
    // has reported success.
    if (!CopyDirectoryTree(from, to, true)) return false;
    DeleteFilePath(from, true);
    return true;
}

bool MoveFilePath(const FilePath& from, const FilePath& to) {
    return !from.ReferencesParentDirectory() && !to.ReferencesParentDirectory() && MoveFileUnsafe(from, to);
}

static bool AreTheSameFile(const FilePath& a, const FilePath& b) {
    struct stat of_a, of_b;
    return stat(a.c_str(), &of_a) == 0 && stat(b.c_str(), &of_b) == 0 && of_a.st_dev == of_b.st_dev && of_a.st_ino == of_b.st_ino;
}

bool CopyFilePath(const FilePath& from, const FilePath& to) {
    File source(from, FileFlagOpen | FileFlagRead);
    if (!source.HasDescriptor() || DirectoryExists(from) || AreTheSameFile(from, to)) return false;  // before the destination is emptied
    File destination(to, FileFlagCreateAlways | FileFlagWrite);
    return destination.HasDescriptor() && ReadFileInPieces(source, [&](std::string_view piece) {
               return destination.WriteAtCurrentPos(piece.data(), int(piece.size())) == int(piece.size());
           });
}

static bool MayCopyTree(const FilePath& from, const FilePath& to) {
    const FilePath source = MakeAbsoluteFilePath(from);
    // A destination that doesn't exist yet can't be resolved, so its parent stands for it. Copying
    // "/a" to "/a/new" thus compares "/a" with "/a" and is refused; otherwise the walk could meet
    // its own copies.
    const FilePath destination = MakeAbsoluteFilePath(PathExists(to) ? to : to.GetDirName());
    if (from.value().size() >= kTooLongSourcePath || source.empty() || destination.empty()) return false;
    return source != destination && !source.AppendRelativePath(destination, nullptr);
}

static bool CopyTreeEntry(const FilePath& entry, mode_t mode, const FilePath& base, FilePath target) {
    if (entry != base && !base.AppendRelativePath(entry, &target)) return false;
    // The owner needs full access to fill the folder: 0555 becomes 0755. The mask drops the
    // set-user-ID and set-group-ID bits.
    if (S_ISDIR(mode)) return !AreTheSameFile(entry, target) && MakeOneFolder(target, (mode & 01777) | S_IRWXU) == 0;
    // Links and devices are passed over as done. So is an entry of unknown kind, with mode 0,
    // which HasMissedAnything reports in the end.
    return !S_ISREG(mode) || CopyFilePath(entry, target);
}

bool CopyDirectoryTree(const FilePath& from, const FilePath& to, bool recursive) {
    struct stat status;
    if (!MayCopyTree(from, to) || stat(from.c_str(), &status) != 0) return false;
    // Into a folder that exists, a recursive copy goes under its own name: from "/x/a" to "/y",
    // the base is "/x" and "/x/a/f" becomes "/y/a/f". Otherwise the base is "/x/a" and the same
    // file becomes "/y/f".
    const FilePath base = recursive && DirectoryExists(to) ? from.GetDirName() : from;
    if (!CopyTreeEntry(from, status.st_mode, base, to)) return false;
    if (!S_ISDIR(status.st_mode)) return true;

    const int types = DirectoryEnumerator::kFiles | DirectoryEnumerator::kShowSymbolicLinks;
    // Without `recursive`, only the files right in the folder are copied.
    DirectoryEnumerator entries(from, recursive, recursive ? types | DirectoryEnumerator::kFolders : types);
    for (FilePath entry = entries.Next(); !entry.empty(); entry = entries.Next())
        if (!CopyTreeEntry(entry, entries.GetInfo().mode, base, to)) return false;
    return !entries.HasMissedAnything();  // or a move would go on to delete what has no copy
}

}  // namespace net
