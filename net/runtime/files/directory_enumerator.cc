/*
 * Walks a folder one entry at a time, reading a whole folder only when the entries of the one
 * before are used up. Subfolders wait on a stack, so a folder's own entries come before anything
 * inside them, and the last one found is read first.
 */
#include "net/runtime/files/directory_enumerator.h"

#include <fnmatch.h>
#include <sys/stat.h>

#include "platform/storage/file_manager.h"

namespace net {

DirectoryEnumerator::DirectoryEnumerator(const FilePath& root, bool recursive, int types, std::string pattern)
    : recursive_(recursive), types_(types), pattern_(std::move(pattern)), unread_folders_{root} {}

FilePath DirectoryEnumerator::Next() {
    while (entries_.empty()) {
        if (unread_folders_.empty()) return {};
        folder_ = unread_folders_.back().StripTrailingSeparators();
        unread_folders_.pop_back();
        ReadFolder();
    }
    current_ = std::move(entries_.front());
    entries_.pop_front();
    return folder_.AppendPathComponent(current_.name);
}

static DirectoryEntryInfo DescribeDirectoryEntry(const FilePath& path, const std::string& name, bool follow_links) {
    struct stat status;
    // The mode stays 0 on failure, which no real entry has, and ReadFolder takes that as a miss.
    if ((follow_links ? stat : lstat)(path.c_str(), &status) != 0) return {{}, FilePath(name)};
    return {FileInfo::FromStatus(status), FilePath(name), status.st_mode};
}

void DirectoryEnumerator::ReadFolder() {
    auto names = dulm::NSFileManager::defaultManager().list(folder_.value());  // sorted, so that a seed's run is the same on every disk
    has_missed_ |= !names;
    if (!names) return;
    if (types_ & kIncludeDotDot) names->push_back("..");
    for (const std::string& name : *names) {
        const FilePath path = folder_.AppendPathComponent(name);
        // The pattern is matched against the whole path, and a folder that doesn't match isn't
        // entered either.
        if (!pattern_.empty() && fnmatch(pattern_.c_str(), path.c_str(), FNM_NOESCAPE) != 0) continue;
        DirectoryEntryInfo entry = DescribeDirectoryEntry(path, name, !(types_ & kShowSymbolicLinks));
        has_missed_ |= entry.mode == 0;
        // Folders are entered even when types_ doesn't ask for them, but never "..", which would
        // lead back up.
        if (recursive_ && entry.is_directory && name != "..") unread_folders_.push_back(path);
        if (types_ & (entry.is_directory ? kFolders : kFiles)) entries_.push_back(std::move(entry));
    }
}

}  // namespace net
