/*
 * Decides how much of a disk a cache may take, and clears away cache folders. Deleting a large
 * folder can take long, so DelayedCacheCleanup only renames it to a free "old_" name beside it and
 * leaves the deletion to a worker thread. That task goes through every name the renaming can
 * choose, and so also removes what earlier runs left behind.
 */
#include "net/disk_cache/cache_util.h"

#include <sys/statvfs.h>

#include <algorithm>

#include "net/runtime/files/directory_enumerator.h"
#include "net/runtime/files/file_util.h"
#include "net/runtime/files/system_call.h"
#include "net/runtime/logging.h"
#include "net/runtime/threading/worker_pool.h"
#include "platform/base/format.h"

namespace net {
namespace {

constexpr int64_t kMiB = 1 << 20;
constexpr int64_t kDefaultCacheSize = 80 * kMiB;
constexpr int kMaxOldCacheFolders = 100;

// Index 7 for "cache" gives "old_cache_007" in the same parent folder, so that the move stays
// beside the original.
FilePath GetOldCacheFolderName(const FilePath& folder, const std::string& name, int index) {
    return folder.AppendPathComponent(dulm::format("%s%s_%03d", "old_", name, index));
}

void CleanupOldCacheFolders(const FilePath& folder, const std::string& name) {
    for (int index = 0; index < kMaxOldCacheFolders; index++) DeleteCache(GetOldCacheFolderName(folder, name, index), true);
}

}  // namespace

int32_t PreferredCacheSize(int64_t available) {
    // One percent is what remains for 20000 MiB and more, where it starts at the 200 MiB of the
    // step below. Each step meets the next without a jump: 80% of 100 MiB is 80 MiB, and a tenth
    // of 800 MiB is 80 MiB again.
    int64_t size = available / 100;
    if (available < 0)
        size = kDefaultCacheSize;
    else if (available < 100 * kMiB)
        size = available * 8 / 10;
    else if (available < 800 * kMiB)
        size = kDefaultCacheSize;
    else if (available < 2000 * kMiB)
        size = available / 10;
    else if (available < 20'000 * kMiB)
        size = 200 * kMiB;
    // The cap is 320 MiB, reached at 32000 MiB free; it also makes the result fit into 32 bits.
    return int32_t(std::min(size, 4 * kDefaultCacheSize));
}

int64_t FreeDiskBytes(const FilePath& path) {
    struct statvfs information;
    if (CallSystem([&] { return statvfs(path.c_str(), &information); }) != 0) return -1;
    // f_bavail counts units of f_frsize, not of f_bsize. Both are widened before they are
    // multiplied.
    return int64_t(information.f_bavail) * int64_t(information.f_frsize);
}

void DeleteCache(const FilePath& path, bool remove_folder) {
    if (remove_folder) {
        if (!DeleteFilePath(path, true)) LogWarning("Unable to delete cache folder.");
        return;
    }
    DirectoryEnumerator content(path, false, DirectoryEnumerator::kFiles | DirectoryEnumerator::kFolders);
    for (FilePath item; !(item = content.Next()).empty();) {
        if (DeleteFilePath(item, true)) continue;
        LogWarning("Unable to delete cache.");
        // The first failure ends the loop, so later items stay where they are.
        return;
    }
}

bool MoveCache(const FilePath& from, const FilePath& to) { return MoveFilePath(from, to); }

bool DelayedCacheCleanup(const FilePath& path) {
    // With a slash at the end, the path might not split into the parent and the folder's own name.
    const FilePath current = path.StripTrailingSeparators();
    const FilePath folder = current.GetDirName();
    const std::string name = current.GetBaseName().value();
    FilePath aside;
    for (int index = 0;; index++) {
        // All hundred names are taken: nothing has been moved, and the caller still has the old
        // folder in place.
        if (index == kMaxOldCacheFolders) {
            LogError("Unable to get another cache folder");
            return false;
        }
        aside = GetOldCacheFolderName(folder, name, index);
        if (!PathExists(aside)) break;
    }
    if (!MoveCache(path, aside)) {
        LogError("Unable to move cache folder " + path.value() + " to " + aside.value());
        return false;
    }
    // Copies the names, since the task runs when this function may have returned long ago.
    PostTaskToWorkerPool([=] { CleanupOldCacheFolders(folder, name); }, true);
    return true;
}

}  // namespace net
