/*
 * Carries out the four keychain calls on one encrypted list of items. Each call checks its
 * arguments, then makes a Store, which takes a lock shared with other programs and reads the whole
 * list. Changes are made in memory and written back whole by save(); the lock is let go when the
 * Store is destroyed. So reading, changing and writing are one step for everybody else, and a call
 * that returns before save() leaves the stored items as they were.
 */
#include "platform/storage/keychain.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <cerrno>

#include "platform/storage/cocoa_error.h"
#include "platform/storage/file_manager.h"
#include "platform/storage/property_list.h"
#include "platform/system/bundle.h"
#include "platform/system/security.h"

namespace dulm {

static constexpr size_t keySize = 32, usualReserve = 262'144;
static constexpr Duration lockRetry = 1ms;

Keychain::Keychain()
    : folder(NSFileManager::defaultManager().libraryFolder() + "/Keychain"),
      accessGroups{"DULM." + NSBundle::mainBundle().bundleIdentifier} {}

// Added at the end, as the first group is the one SecItemAdd() falls back on. With "DULM.app" in
// front, the name "shared" gives "DULM.shared".
void Keychain::joinAccessGroup(const std::string& name) { accessGroups.push_back(prefixOfAccessGroup(accessGroups.front()) + "." + name); }

std::string prefixOfAccessGroup(const std::string& group) { return group.substr(0, group.find('.')); }

namespace {
/// The items, held by this thread alone among all threads of all programs.
class Store {
public:
    Array items;
    // To be checked before `items` is used: after a failure the list is empty, and saving it would
    // wipe out what is stored.
    OSStatus status = errSecSuccess;  // else nothing could be read

    Store() : Store(NSFileManager::defaultManager()) {  // complete from here on: an exception closes the lock
        const Result<> isRead = lock() ? read() : cocoaError(NSFileManager::ReadUnknown, "it can’t be locked");
        if (isRead) return;
        complain("The keychain can’t be used: " + isRead.error().localizedDescription());
        status = errSecIO;
    }
    // Closing the descriptor also gives up the lock.
    ~Store() {
        if (lock_ >= 0) ::close(lock_);
    }
    Store(const Store&) = delete;

    OSStatus save() {
        // Fails when an attribute has a value that a property list can't hold, hence the parameter
        // error.
        const auto list = propertyListFromValue(items);
        if (!list) return errSecParam;
        // The first save makes the key, and writes it before the items: stopped in between, it
        // leaves a key without items, never items that no key opens.
        if (key_.empty()) {
            key_ = randomBytes(keySize);
            if (!files_.write(Data(key_), folder_ + "/key")) return errSecIO;
        }
        return write(seal(key_, list->view())) ? errSecSuccess : errSecIO;
    }

private:
    explicit Store(NSFileManager& files) : files_(files), folder_(Keychain::keychain().folder) {}

    /// Where nothing can be written, there may be no lock, and needn't be one.
    bool lock() {
        const auto made = files_.makeFolder(folder_);
        lock_ = ::open((folder_ + "/lock").c_str(), O_RDONLY | O_CREAT | O_CLOEXEC, 0600);
        // True here means going on without a lock, with `lock_` still -1, so that items can at
        // least be read where writing is forbidden.
        if (lock_ < 0) return errno == EROFS || errno == EACCES || (!made && made.error().code() == NSFileManager::WriteNoPermission);
        // The lock belongs to this one opening of the file, so it also keeps out other threads of
        // the same program. A thread that already holds a Store must not make a second: it would
        // wait for itself for ever.
        while (::flock(lock_, LOCK_EX | LOCK_NB) != 0) {
            if (errno != EWOULDBLOCK && errno != EINTR) return false;
            Semaphore().wait(lockRetry);  // not in the system: there the simulation couldn't let the owner go on
        }
        return true;
    }

    /// A full disk must let go of secrets, too, or somebody who has signed out is there again after a kill. So there is a file that only
    /// keeps room for the next writes.
    bool write(const std::string& items) {
        const std::string path = folder_ + "/items", reserve = folder_ + "/reserve";
        // If the first try fails, the reserve is removed and the write tried again in the room it
        // leaves.
        if (!files_.write(Data(items), path) && !(files_.remove(reserve) && files_.write(Data(items), path))) return false;
        const auto kept = files_.attributes(reserve);
        const size_t held = kept ? kept->size : 0;
        // Enough is held already. A reserve of 262,144 bytes does for items of up to 131,071;
        // items of 150,000 bytes ask for a new one of 600,000.
        if (held > 2 * items.size()) return true;
        // Starts large and takes off a quarter until the disk accepts it: 262,144, then 196,608,
        // then 147,456. It ends once the size would be no larger than the items or the present
        // reserve. Failing here is no error, as the items are already written.
        for (size_t size = std::max(usualReserve, 4 * items.size()); size > std::max(items.size(), held); size -= size / 4)
            if (files_.write(Data(seal(key_, std::string(size, '\0'))), reserve)) break;  // sealed: no disk can press it together
        return true;
    }

    // The key comes first, since the items can't be opened without it. Where there is no file yet,
    // `key_` or `items` just stays empty.
    Result<> read() {
        const auto key = files_.readOrSetAside(folder_ + "/key", [](const Data& bytes) -> Result<Value> {
            if (bytes.size() == keySize) return Value(bytes);
            return cocoaError(NSFileManager::ReadCorrupt, "it isn’t a key");
        });
        if (!key) return key.error();
        if (auto* bytes = key->getIf<Data>()) key_ = bytes->string();
        auto list = files_.readOrSetAside(folder_ + "/items", [this](const Data& bytes) -> Result<Value> {
            const auto opened = key_.empty() ? std::nullopt : unseal(key_, bytes.view());
            auto found = valueFromPropertyList(Data(opened.value_or("")));
            // save() writes nothing but a list, so anything else counts as damage.
            if (found && found->getIf<Array>()) return found;
            return cocoaError(NSFileManager::ReadCorrupt, "the key doesn’t fit or the content was changed");
        });
        if (!list) return list.error();
        if (auto* found = list->getIf<Array>()) items = std::move(*found);
        return {};
    }

    NSFileManager& files_;
    const std::string folder_;
    int lock_ = -1;
    std::string key_;
};

// Tells what is stored with an item and compared in a search from what only shapes the answer.
bool isAttribute(const std::string& key) { return !key.starts_with("kSecReturn") && key != kSecMatchLimit; }

bool mayUse(const Value& group) {
    auto& groups = Keychain::keychain().accessGroups;
    return std::find(groups.begin(), groups.end(), group.string()) != groups.end();
}

// The group is checked whatever the query says, so an empty query matches all items of the
// program's own groups and none of the others.
bool matches(const Value& item, const Dictionary& query) {
    return mayUse(item[kSecAttrAccessGroup]) && std::all_of(query.begin(), query.end(), [&](auto& asked) {
               return !isAttribute(asked.first) || item[asked.first] == asked.second;
           });
}

bool hasNull(const Dictionary& attributes) {
    return std::any_of(attributes.begin(), attributes.end(), [](auto& one) { return one.second.isNull(); });
}

// The data plays no part: the same account with another password is still the same item.
bool sameItem(const Value& a, const Value& b) {
    for (auto* key : {kSecClass, kSecAttrService, kSecAttrAccount, kSecAttrAccessGroup})
        if (a[key].string() != b[key].string()) return false;
    return true;
}

// Without kSecReturnAttributes only one thing can come back, and the data goes before the
// reference. If nothing was asked for, the answer is null.
Value answer(const Value& item, const Dictionary& query) {
    const Value asked(query);
    if (!asked[kSecReturnAttributes].boolean()) {
        if (asked[kSecReturnData].boolean()) return item[kSecValueData];
        return asked[kSecReturnPersistentRef].boolean() ? item[kSecValuePersistentRef] : Value();
    }
    Dictionary attributes = *item.getIf<Dictionary>();
    if (!asked[kSecReturnData].boolean()) attributes.erase(kSecValueData);
    if (!asked[kSecReturnPersistentRef].boolean()) attributes.erase(kSecValuePersistentRef);
    return attributes;
}
}  // namespace

OSStatus SecItemCopyMatching(const Dictionary& query, Value* result) {
    if (hasNull(query)) return errSecParam;
    const Store store;
    if (store.status) return store.status;
    const bool all = Value(query)[kSecMatchLimit].string() == kSecMatchLimitAll;
    Array found;
    for (auto& item : store.items) {
        if (!matches(item, query)) continue;
        found.push_back(answer(item, query));
        if (!all) break;
    }
    if (found.empty()) return errSecItemNotFound;
    // With kSecMatchLimitAll even a single match comes in an array.
    if (result) *result = all ? Value(std::move(found)) : found.front();
    return errSecSuccess;
}

OSStatus SecItemAdd(const Dictionary& attributes, Value* result) {
    if (hasNull(attributes) || Value(attributes)[kSecClass].string() != kSecClassGenericPassword) return errSecParam;
    // Defaults, which the caller's own attributes replace in the loop below.
    Dictionary item{{kSecAttrAccessGroup, Keychain::keychain().accessGroups.front()}, {kSecAttrAccessible, kSecAttrAccessibleWhenUnlocked}};
    for (auto& [key, value] : attributes)
        if (isAttribute(key)) item.insert_or_assign(key, value);
    // Set after the loop, so a reference given by the caller is overwritten.
    item.insert_or_assign(kSecValuePersistentRef, Data("genp" + randomBytes(16)));
    if (!mayUse(item.at(kSecAttrAccessGroup))) return errSecMissingEntitlement;

    Store store;
    if (store.status) return store.status;
    if (std::any_of(store.items.begin(), store.items.end(), [&](auto& other) { return sameItem(other, item); })) return errSecDuplicateItem;
    store.items.push_back(item);
    if (const OSStatus failed = store.save()) return failed;
    // The attributes serve as the query here: their kSecReturn keys choose what comes back. It's
    // filled in only once the item is saved.
    if (result) *result = answer(item, attributes);
    return errSecSuccess;
}

OSStatus SecItemUpdate(const Dictionary& query, const Dictionary& attributes) {
    if (hasNull(query) || hasNull(attributes)) return errSecParam;
    // Moving items into another group takes the right to that group, too.
    auto group = attributes.find(kSecAttrAccessGroup);
    if (group != attributes.end() && !mayUse(group->second)) return errSecMissingEntitlement;

    Store store;
    if (store.status) return store.status;
    // Pointers into the list, valid because nothing is added or removed before they are last used.
    std::vector<Value*> changed;
    for (auto& item : store.items)
        if (matches(item, query)) changed.push_back(&item);
    if (changed.empty()) return errSecItemNotFound;
    for (Value* item : changed)
        for (auto& [key, value] : attributes)
            if (isAttribute(key) && key != kSecValuePersistentRef) item->getIf<Dictionary>()->insert_or_assign(key, value);
    // Checked after all changes, since these can make two items the same: if accounts "a" and "b"
    // both match and are set to "c", they collide. The changed list is then dropped unsaved.
    for (Value* item : changed)
        for (auto& other : store.items)
            if (&other != item && sameItem(other, *item)) return errSecDuplicateItem;
    return store.save();
}

OSStatus SecItemDelete(const Dictionary& query) {
    if (hasNull(query)) return errSecParam;
    Store store;
    if (store.status) return store.status;
    // Nothing is written when nothing matched.
    if (std::erase_if(store.items, [&](auto& item) { return matches(item, query); }) == 0) return errSecItemNotFound;
    return store.save();
}

}  // namespace dulm
