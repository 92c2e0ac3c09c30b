/*
 * Keeps profiles and pictures in a map in memory and in a folder for each user on the disk. A
 * lookup tries the map first, then the file, and puts what it has read into the map. A store fills
 * the map at once and leaves the file to the serial queue. The map's key has no tag, so whoever
 * wants another size of a picture must first empty that type.
 */
#include "sso/profile_cache.h"

#include "foundation/config/file_paths.h"
#include "platform/storage/property_list.h"
#include "platform/system/device.h"

namespace dulm {

using ItemType = SSOProfileItemType;

std::string SSOProfileCache::folder() {
    return pathAppending(NSFileManager::defaultManager().cachesFolder(), "com.quemba.commmon.SSO");  // so spelled in every version
}

// Without a value the ID has no place on the disk: object() then misses, and store() and
// removeUser() touch memory only.
static std::optional<std::string> profileFolderOf(const std::string& userID) { return pathOfEntry(SSOProfileCache::folder(), userID); }

std::string SSOProfileCache::cacheFilenameForItemType(ItemType type, const std::string& tag) {
    const char* name = type == ItemType::CoverImage ? "Cover" : "Profile";
    const char* extension = type == ItemType::Profile ? "plist" : "png";
    return tag.empty() ? format("%@.%@", name, extension) : format("%@-%@.%@", name, tag, extension);
}

static Value readProfileItem(const std::string& path, ItemType type) {
    const auto data = NSFileManager::defaultManager().read(path);
    if (!data) return {};
    // The screen's scale is given with the pixels: 80 of them at scale 2 make 40 points.
    if (type != ItemType::Profile) return UIImage::imageWithData(*data, UIDevice::current().screenScale).valueOr(nullptr);
    const auto profile = dictionaryFromPropertyList(*data);
    return profile ? Value(*profile) : Value();
}

Value SSOProfileCache::object(const std::string& userID, ItemType type, const std::string& tag) {
    std::lock_guard guard(lock_);
    if (const auto found = memory_.find({type, userID}); found != memory_.end()) return found->second;
    const auto place = profileFolderOf(userID);
    if (!place) return {};
    const Value stored = readProfileItem(pathAppending(*place, cacheFilenameForItemType(type, tag)), type);
    if (!stored.isNull())
        keepInMemory(stored, userID, type);
    else if (!tag.empty())  // older versions kept one size, without a tag
        (void)NSFileManager::defaultManager().remove(pathAppending(*place, cacheFilenameForItemType(type, "")));
    return stored;
}

// object() calls this with lock_ held, so the lock has to allow a second turn on the same thread.
void SSOProfileCache::keepInMemory(const Value& object, const std::string& userID, ItemType type) {
    std::lock_guard guard(lock_);
    memory_.insert_or_assign({type, userID}, object);
}

static void writeProfileItem(const Value& object, const std::string& path) {
    NSFileManager& files = NSFileManager::defaultManager();
    // Storing null removes the file, while the null kept in memory answers later lookups without
    // reading the disk.
    if (object.isNull()) return (void)files.remove(path);
    const auto image = object.object<UIImage>();
    const auto data = image ? image->pngRepresentation() : propertyListFromValue(object, PropertyListFormat::Xml);
    const std::string place = parentOfPath(path);
    if (!data || !files.makeFolder(place) || !files.write(*data, path, false)) return;
    for (auto& made : {parentOfPath(place), place, path}) {
        (void)files.setProtection(made, NSFileProtectionCompleteUntilFirstUserAuthentication);
        (void)files.excludeFromBackup(made);
    }
}

void SSOProfileCache::store(const Value& object, const std::string& userID, ItemType type, const std::string& tag) {
    keepInMemory(object, userID, type);
    if (const auto place = profileFolderOf(userID))
        fileWriteQueue_->async(
            [object, path = pathAppending(*place, cacheFilenameForItemType(type, tag))] { writeProfileItem(object, path); });
}

void SSOProfileCache::emptyMemory(ItemType type) {
    std::lock_guard guard(lock_);
    std::erase_if(memory_, [&](auto& entry) { return entry.first.first == type; });
}

void SSOProfileCache::removeUser(const std::string& userID) {
    // The lock is held until the files are gone, or object() could read one back into memory in
    // between. Queued writes do not take lock_, so they can finish while this waits for them.
    std::lock_guard guard(lock_);
    std::erase_if(memory_, [&](auto& entry) { return entry.first.second == userID; });
    if (const auto place = profileFolderOf(userID)) removeInTurn(*place);
}

void SSOProfileCache::removeFiles() { removeInTurn(folder()); }

void SSOProfileCache::removeInTurn(const std::string& path) {
    // Waiting in the queue puts the removal after the writes queued before it, which would
    // otherwise bring the files back.
    fileWriteQueue_->sync([&] { (void)NSFileManager::defaultManager().remove(path); });
}

}  // namespace dulm
