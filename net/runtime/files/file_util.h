#pragma once
#include <cstdint>
#include <string>

#include "net/runtime/files/file.h"

// Files and folders as a whole. Everything blocks, nothing logs, and a failure is false or an empty path. Where a path must not have
// ".." in it, a comment says so.

namespace net {

bool PathExists(const FilePath& path);
bool DirectoryExists(const FilePath& path);
bool GetFileInfo(const FilePath& path, FileInfo& info);
bool GetFileSize(const FilePath& path, int64_t& size);
FilePath MakeAbsoluteFilePath(const FilePath& path);  // of what exists, with links followed

FilePath GetTemporaryDirectoryPath();
FilePath PathForFrameworkResource(const std::string& name);  // in the application's bundle

/// No "..". Of a file that is too long, the output gets the beginning. It may be null.
bool ReadFileToString(const FilePath& path, std::string* contents, size_t maximum_size = SIZE_MAX);
bool ReadFromDescriptor(int descriptor, char* buffer, size_t length);  // all of it, or false

/// With all folders above it, for their owner only. One that exists is fine.
bool CreateDirectoryAndGetError(const FilePath& path, FileError* error);
inline bool CreateDirectoryPath(const FilePath& path) { return CreateDirectoryAndGetError(path, nullptr); }

/// What doesn't exist counts as deleted. Links are removed, never followed.
bool DeleteFilePath(const FilePath& path, bool recursive);
inline bool DeleteCacheFile(const FilePath& path) { return DeleteFilePath(path, false); }

/// In one step, on one disk.
bool ReplaceFilePath(const FilePath& from, const FilePath& to, FileError* error);
/// Also to another disk. A file never takes the place of a folder, nor a folder that of a file.
bool MoveFileUnsafe(const FilePath& from, const FilePath& to);
bool MoveFilePath(const FilePath& from, const FilePath& to);  // the same; no ".."
bool CopyFilePath(const FilePath& from, const FilePath& to);  // the bytes only; no ".."
/// Files and folders, but no links, and not into or onto the source itself. Recursively into a folder that exists, the source becomes a
/// folder in it; else its content becomes the destination's.
bool CopyDirectoryTree(const FilePath& from, const FilePath& to, bool recursive);

}  // namespace net
