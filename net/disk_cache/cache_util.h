#pragma once
#include "net/runtime/files/file_path.h"

// What the caches that keep files do with their folders. Everything blocks.

namespace net {

/// What a cache may take of a disk with so many free bytes; negative if nobody knows.
int32_t PreferredCacheSize(int64_t available);
/// For ordinary users; -1 if the system won't tell.
int64_t FreeDiskBytes(const FilePath& path);

/// With everything in it, or only that.
void DeleteCache(const FilePath& path, bool remove_folder);
bool MoveCache(const FilePath& from, const FilePath& to);
/// Moves the folder out of the way, under a name that begins with "old_", and has it deleted in the background.
bool DelayedCacheCleanup(const FilePath& path);

}  // namespace net
