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

static constexpr size_t keySize = 32;
static constexpr Duration lockRetry = 1ms;

Keychain::Keychain()
    : folder(NSFileManager::defaultManager().libraryFolder() + "/Keychain"),
      accessGroups{"DULM." + NSBundle::mainBundle().bundleIdentifier} {}

void Keychain::joinAccessGroup(const std::string& name) { accessGroups.push_back(prefixOfAccessGroup(accessGroups.front()) + "." + name); }

std::string prefixOfAccessGroup(const std::string& group) { return group.substr(0, group.find('.')); }

namespace {
/// The items, held by this thread alone among all threads of all programs.
class Store {
public:
    Array items;
    OSStatus status = errSecSuccess;  // else nothing could be read

    Store() : Store(NSFileManager::defaultManager()) {  // complete from here on: an exception closes the lock
        if (lock())
            read();
        else
            refuse("it can’t be locked");
    }
    ~Store() {
        if (lock_ >= 0) ::close(lock_);
    }
    Store(const Store&) = delete;

    OSStatus save() {
        const auto list = propertyListFromValue(items);
        if (!list) return errSecParam;
        return files_.write(Data(seal(key_, list->view())), path()) ? errSecSuccess : errSecIO;
    }

private:
    explicit Store(NSFileManager& files) : files_(files), folder_(Keychain::keychain().folder) {}
    std::string path() const { return folder_ + "/items"; }

    bool lock() {
        if (!files_.makeFolder(folder_)) return false;
        lock_ = ::open((folder_ + "/lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
        while (lock_ >= 0 && ::flock(lock_, LOCK_EX | LOCK_NB) != 0) {
            if (errno != EWOULDBLOCK && errno != EINTR) return false;
            Semaphore().wait(lockRetry);  // not in the system: there the simulation couldn't let the owner go on
        }
        return lock_ >= 0;
    }

    void refuse(const std::string& why) {
        complain("The keychain can’t be used: " + why);
        status = errSecIO;
    }

    void read() {
        const std::string keyPath = folder_ + "/key";
        auto key = files_.read(keyPath);
        if (key && key->size() != keySize) {  // nothing can be opened with it: the items follow it aside below
            files_.setAside(keyPath, cocoaError(NSFileManager::ReadCorrupt, "it isn’t a key"));
            if (files_.exists(keyPath)) return refuse("its key is damaged");
            key = files_.read(keyPath);
        }
        if (!key && key.error().code() == NSFileManager::ReadNoSuchFile) {
            key = Data(randomBytes(keySize));
            if (auto written = files_.write(*key, keyPath); !written) key = written.error();
        }
        if (!key) return refuse(key.error().localizedDescription());
        key_ = key->string();

        const auto file = files_.read(path());
        if (!file) {
            if (file.error().code() != NSFileManager::ReadNoSuchFile) refuse(file.error().localizedDescription());
            return;
        }
        const auto bytes = unseal(key_, file->view());
        auto list = valueFromPropertyList(Data(bytes.value_or("")));
        if (list && list->getIf<Array>())
            items = std::move(*list->getIf<Array>());
        else
            files_.setAside(path(), cocoaError(NSFileManager::ReadCorrupt, "the key doesn’t fit or the content was changed"));
    }

    NSFileManager& files_;
    const std::string folder_;
    int lock_ = -1;
    std::string key_;
};

bool isAttribute(const std::string& key) { return !key.starts_with("kSecReturn") && key != kSecMatchLimit; }

bool mayUse(const Value& group) {
    auto& groups = Keychain::keychain().accessGroups;
    return std::find(groups.begin(), groups.end(), group.string()) != groups.end();
}

bool matches(const Value& item, const Dictionary& query) {
    return mayUse(item[kSecAttrAccessGroup]) && std::all_of(query.begin(), query.end(), [&](auto& asked) {
               return !isAttribute(asked.first) || item[asked.first] == asked.second;
           });
}

bool hasNull(const Dictionary& attributes) {
    return std::any_of(attributes.begin(), attributes.end(), [](auto& one) { return one.second.isNull(); });
}

bool sameItem(const Value& a, const Value& b) {
    for (auto* key : {kSecClass, kSecAttrService, kSecAttrAccount, kSecAttrAccessGroup})
        if (a[key].string() != b[key].string()) return false;
    return true;
}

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
    if (result) *result = all ? Value(std::move(found)) : found.front();
    return errSecSuccess;
}

OSStatus SecItemAdd(const Dictionary& attributes, Value* result) {
    if (hasNull(attributes) || Value(attributes)[kSecClass].string() != kSecClassGenericPassword) return errSecParam;
    Dictionary item{{kSecAttrAccessGroup, Keychain::keychain().accessGroups.front()}, {kSecAttrAccessible, kSecAttrAccessibleWhenUnlocked}};
    for (auto& [key, value] : attributes)
        if (isAttribute(key)) item.insert_or_assign(key, value);
    item.insert_or_assign(kSecValuePersistentRef, Data("genp" + randomBytes(16)));
    if (!mayUse(item.at(kSecAttrAccessGroup))) return errSecMissingEntitlement;

    Store store;
    if (store.status) return store.status;
    if (std::any_of(store.items.begin(), store.items.end(), [&](auto& other) { return sameItem(other, item); })) return errSecDuplicateItem;
    store.items.push_back(item);
    if (const OSStatus failed = store.save()) return failed;
    if (result) *result = answer(item, attributes);
    return errSecSuccess;
}

OSStatus SecItemUpdate(const Dictionary& query, const Dictionary& attributes) {
    if (hasNull(query) || hasNull(attributes)) return errSecParam;
    auto group = attributes.find(kSecAttrAccessGroup);
    if (group != attributes.end() && !mayUse(group->second)) return errSecMissingEntitlement;

    Store store;
    if (store.status) return store.status;
    std::vector<Value*> changed;
    for (auto& item : store.items)
        if (matches(item, query)) changed.push_back(&item);
    if (changed.empty()) return errSecItemNotFound;
    for (Value* item : changed)
        for (auto& [key, value] : attributes)
            if (isAttribute(key) && key != kSecValuePersistentRef) item->getIf<Dictionary>()->insert_or_assign(key, value);
    for (Value* item : changed)
        for (auto& other : store.items)
            if (&other != item && sameItem(other, *item)) return errSecDuplicateItem;
    return store.save();
}

OSStatus SecItemDelete(const Dictionary& query) {
    if (hasNull(query)) return errSecParam;
    Store store;
    if (store.status) return store.status;
    if (std::erase_if(store.items, [&](auto& item) { return matches(item, query); }) == 0) return errSecItemNotFound;
    return store.save();
}

}  // namespace dulm
