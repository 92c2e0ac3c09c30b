#pragma once
#include <deque>
#include <string>
#include <vector>

#include "net/runtime/files/file.h"

namespace net {

/// All zeros, but for its name, when the system wouldn't tell more.
struct DirectoryEntryInfo : FileInfo {
    FilePath name;
    uint32_t mode = 0;  // type and permissions, as the system has them
};

/// Walks a folder, in no order but that a folder comes before what is in it. Folders that can't be read are passed over. It blocks.
///
///     for (FilePath path = entries.Next(); !path.empty(); path = entries.Next()) use(path, entries.GetInfo());
class DirectoryEnumerator {
public:
    enum Types {
        kFiles = 1,  // everything but folders
        kFolders = 2,
        kIncludeDotDot = 4,
        kShowSymbolicLinks = 16,  // as themselves, in place of what they lead to
    };
    /// The pattern, with the shell's wildcards, has to match the whole path.
    DirectoryEnumerator(const FilePath& root, bool recursive, int types, std::string pattern = "");

    FilePath Next();  // empty at the end
    const DirectoryEntryInfo& GetInfo() const { return current_; }
    /// Whether, so far, a folder couldn't be read or the system wouldn't tell what an entry is.
    bool HasMissedAnything() const { return has_missed_; }

private:
    void ReadFolder();

    const bool recursive_;
    const int types_;
    const std::string pattern_;
    std::vector<FilePath> unread_folders_;
    FilePath folder_;
    std::deque<DirectoryEntryInfo> entries_;  // of that folder, still to come
    DirectoryEntryInfo current_;
    bool has_missed_ = false;
};

}  // namespace net
