#include "watch_link/testing/refusing_disk.h"

#include <sqlite3.h>

#include <cstring>
#include <filesystem>
#include <fstream>
#include <map>

#include "foundation/config/file_paths.h"
#include "platform/storage/file_manager.h"
#include "watch_link/wearable_service.h"

namespace dulm {

// A file system for SQLite that does what the usual one does, but asks before it writes. Each open file keeps the usual
// one's structure; only its table of operations is replaced by a copy with another `xWrite`.

static RefusingDisk::Fault currentFault;
static sqlite3_vfs* usual;
static sqlite3_vfs refusing;

struct Operations : sqlite3_io_methods {
    const sqlite3_io_methods* original;
};
static std::map<const sqlite3_io_methods*, Operations>& tables() {
    static std::map<const sqlite3_io_methods*, Operations> all;
    return all;
}

static int write(sqlite3_file* file, const void* bytes, int count, sqlite3_int64 offset) {
    const int error = currentFault ? currentFault("data items") : 0;
    if (error) return error == ENOSPC ? SQLITE_FULL : SQLITE_IOERR_WRITE;
    return static_cast<const Operations*>(file->pMethods)->original->xWrite(file, bytes, count, offset);
}

/// Part of the file that several connections share; none where there was none before.
static int extendShared(sqlite3_file* file, int region, int size, int mayExtend, void volatile** memory) {
    const auto* original = static_cast<const Operations*>(file->pMethods)->original;
    const int code = original->xShmMap(file, region, size, false, memory);
    if (code != SQLITE_OK || *memory || !mayExtend) return code;
    if (currentFault && currentFault("data items")) return SQLITE_IOERR_SHMSIZE;
    return original->xShmMap(file, region, size, true, memory);
}

static int open(sqlite3_vfs*, const char* name, sqlite3_file* file, int flags, int* flagsOut) {
    const int code = usual->xOpen(usual, name, file, flags, flagsOut);
    if (!file->pMethods) return code;
    auto [place, isNew] = tables().try_emplace(file->pMethods);
    if (isNew) {
        static_cast<sqlite3_io_methods&>(place->second) = *file->pMethods;
        place->second.original = file->pMethods;
        place->second.xWrite = write;
        if (place->second.xShmMap) place->second.xShmMap = extendShared;
    }
    file->pMethods = &place->second;
    return code;
}

RefusingDisk::RefusingDisk(Fault fault) {
    currentFault = std::move(fault);
    if (!usual) usual = sqlite3_vfs_find(nullptr);
    refusing = *usual;
    refusing.zName = "refusing";
    refusing.xOpen = open;
    sqlite3_vfs_register(&refusing, true);
}

RefusingDisk::~RefusingDisk() {
    sqlite3_vfs_unregister(&refusing);
    sqlite3_vfs_register(usual, true);
    currentFault = nullptr;
}

void RefusingDisk::joinProcess() { NSFileManager::defaultManager().setWriteFault(currentFault); }

void damageDataItems() {
    const std::string path = BXRFilePaths::filePaths().libraryPathWithName("tessalinedataitems.db");
    for (const std::string& file : {path, path + "-wal"})
        std::fstream(file, std::ios::in | std::ios::out) << std::string(std::filesystem::file_size(file), 'x');
    // It knows the pages of a small file by heart.
    BXRWearableService::sharedInstance().dataService()->dataItemStorage()->db()->executeSQL("PRAGMA shrink_memory");
}

}  // namespace dulm
