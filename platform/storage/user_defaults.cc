#include "platform/storage/user_defaults.h"

#include "platform/storage/file_manager.h"
#include "platform/storage/property_list.h"
#include "platform/system/notification_center.h"

namespace dulm {

constexpr Duration betweenTries = 1min;  // while the disk refuses

namespace {
struct Suites : NSObject {
    Suites() { NSFileManager::defaultManager(); }  // made first, so that it is still there when the last settings are saved
    Lock lock;
    std::map<std::string, std::shared_ptr<NSUserDefaults>> byName;
};
}  // namespace

NSUserDefaults& NSUserDefaults::suiteNamed(const std::string& name) {
    if (name.empty() || name.find('/') != std::string::npos)
        throw NSException(NSException::invalidArgument, "No name for settings: " + name);
    auto& suites = shared<Suites>();
    std::lock_guard guard(suites.lock);
    auto& suite = suites.byName[name];
    if (!suite) suite = make<NSUserDefaults>(NSFileManager::defaultManager().libraryFolder() + "/Preferences/" + name + ".plist");
    return *suite;
}

/// False while there is a file that can't be read. What was written meanwhile is newer than what it holds.
bool NSUserDefaults::load() {
    if (loaded_) return true;
    auto& files = NSFileManager::defaultManager();
    auto settings = files.readOrSetAside(path_, dictionaryFromPropertyList);
    if (!settings && files.exists(path_)) return false;
    if (settings) {
        for (auto& [key, value] : *settings)
            if (!removedUnread_.contains(key)) stored_.emplace(key, value);
    }
    loaded_ = true;
    return true;
}

Value NSUserDefaults::objectForKey(const std::string& key) {
    std::lock_guard guard(lock_);
    load();
    for (auto* domain : {&stored_, &registered_})
        if (auto found = domain->find(key); found != domain->end()) return found->second;
    return {};
}

void NSUserDefaults::setObject(const Value& value, const std::string& key) {
    if (const auto kept = propertyListFromValue(Dictionary{{key, value.isNull() ? Value(0) : value}}); !kept)
        throw NSException(NSException::invalidArgument, "Not a setting, “" + key + "”: " + kept.error().localizedDescription());
    {
        std::lock_guard guard(lock_);
        if (!load() && value.isNull()) removedUnread_.insert(key);
        if (value.isNull())
            stored_.erase(key);
        else
            stored_.insert_or_assign(key, value);
        ++changes_;
        if (!std::exchange(saveIsComing_, true)) Process::current().background->async(weakly(this, [this] { save(); }));
    }
    NSNotificationCenter::defaultCenter().post(didChangeNotification, strong(this));
}

void NSUserDefaults::removeAllObjects() {
    {
        std::lock_guard guard(lock_);
        loaded_ = true;  // nothing in the file counts any more
        stored_.clear();
        ++changes_;
    }
    save();
    NSNotificationCenter::defaultCenter().post(didChangeNotification, strong(this));
}

void NSUserDefaults::registerDefaults(const Dictionary& defaults) {
    std::lock_guard guard(lock_);
    for (auto& [key, value] : defaults) registered_.insert_or_assign(key, value);
}

bool NSUserDefaults::synchronize() { return save(); }

bool NSUserDefaults::save() {
    std::lock_guard order(saving_);
    Dictionary settings;
    uint64_t changes;
    {
        std::lock_guard guard(lock_);
        saveIsComing_ = false;
        if (saved_ == changes_) return true;
        if (!load()) {
            complain("Settings not saved yet: “" + path_ + "” can't be read, and would be lost.");
            return false;
        }
        settings = stored_;
        changes = changes_;
    }
    auto& files = NSFileManager::defaultManager();
    const auto file = propertyListFromValue(settings);
    Result<> written = file ? files.makeFolder(parentOfPath(path_)) : file.error();
    if (written) written = files.write(*file, path_);
    if (!written) {
        complain("Settings not saved yet: " + written.error().localizedDescription());
        std::lock_guard guard(lock_);
        if (weak_from_this().expired()) return false;  // the destructor was the last to try
        if (nextTry_) nextTry_->invalidate();
        nextTry_ = Process::current().background->after(betweenTries, weakly(this, [this] { save(); }));
        return false;
    }
    std::lock_guard guard(lock_);
    saved_ = changes;
    return true;
}

}  // namespace dulm
