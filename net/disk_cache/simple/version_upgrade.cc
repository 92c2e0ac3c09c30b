/*
 * Decides by the small "index" file whether a folder can hold this cache. A folder without one
 * gets it; a wrong magic number or a version outside 5 to 6 is refused; version 5 is upgraded and
 * version 6 taken as it is. The upgrade replaces the index as its last step, so one that breaks
 * off leaves version 5 there and can start again.
 */
#include "net/disk_cache/simple/version_upgrade.h"

#include "net/disk_cache/simple/entry_format.h"
#include "net/disk_cache/simple/record_io.h"
#include "net/runtime/files/file_util.h"

namespace net {
namespace {

constexpr uint32_t kOldestVersion = 5;
constexpr uint32_t kCurrentVersion = 6;

struct FakeIndexRecord {
    uint64_t magic = kEntryFileMagic;
    uint32_t version = kCurrentVersion;
    uint32_t padding[3] = {};
};
// The fields add up to 8 + 4 + 12 = 24, so no unnamed bytes lie between them.
static_assert(sizeof(FakeIndexRecord) == 24);

bool WriteFakeIndex(const FilePath& path) {
    File file(path, FileFlagCreate | FileFlagWrite);
    if (!file.HasDescriptor()) return false;
    if (WriteRecord(file, 0, FakeIndexRecord())) return true;
    LogError("Failed to write fake index file: " + path.value());
    return false;
}

/// The entries' files are the same; the table of them has moved into a folder of its own.
bool UpgradeFromVersion5(const FilePath& folder, const FilePath& fake_index) {
    if (!DeleteFilePath(folder.AppendPathComponent("the-real-index"), false)) return false;
    const FilePath temporary_path = folder.AppendPathComponent("upgrade-index");
    if (!WriteFakeIndex(temporary_path)) {
        DeleteFilePath(temporary_path, false);  // one that was left over, too: the next attempt succeeds
        LogError("Failed to write a new fake index.");
        return false;
    }
    if (ReplaceFilePath(temporary_path, fake_index, nullptr)) return true;
    LogError("Failed to replace the fake index.");
    return false;
}

}  // namespace

bool UpgradeCacheDirectory(const FilePath& folder) {
    const FilePath fake_index = folder.AppendPathComponent("index");
    File file(fake_index, FileFlagOpen | FileFlagRead);
    // Only a missing file means a new folder; one that can't be opened for another reason is left
    // alone.
    if (!file.HasDescriptor()) return file.error_details() == FileErrorNotFound && WriteFakeIndex(fake_index);
    FakeIndexRecord record;
    if (!ReadRecord(file, 0, record) || record.magic != kEntryFileMagic) {
        LogError("File structure does not match the disk cache backend.");
        return false;
    }
    // The upgrade puts another file in this one's place, which Windows can refuse while it is
    // open.
    file.Close();
    if (record.version < kOldestVersion || record.version > kCurrentVersion) {
        LogError("Inconsistent cache version.");
        return false;
    }
    if (record.version == kCurrentVersion || UpgradeFromVersion5(folder, fake_index)) return true;
    LogError("Failed to upgrade Simple Cache from version: " + std::to_string(record.version));
    return false;
}

}  // namespace net
