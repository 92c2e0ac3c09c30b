#include "platform/storage/user_defaults.h"

#include "platform/storage/file_manager.h"
#include "platform/storage/property_list.h"
#include "platform/system/notification_center.h"

namespace dulm {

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

void NSUserDefaults::load() {
    if (std::exchange(loaded_, true)) return;
    if (auto settings = NSFileManager::defaultManager().readOrSetAside(path_, dictionaryFromPropertyList)) stored_ = std::move(*settings);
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
        load();
        if (value.isNull())
            stored_.erase(key);
        else
            stored_.insert_or_assign(key, value);
        ++changes_;
        if (!std::exchange(saveIsComing_, true)) Process::current().background->async(weakly(this, [this] { save(false); }));
    }
    NSNotificationCenter::defaultCenter().post(didChangeNotification, strong(this));
}

void NSUserDefaults::registerDefaults(const Dictionary& defaults) {
    std::lock_guard guard(lock_);
    for (auto& [key, value] : defaults) registered_.insert_or_assign(key, value);
}

bool NSUserDefaults::synchronize() { return save(true); }

bool NSUserDefaults::save(bool flush) {
    std::lock_guard order(saving_);
    Dictionary settings;
    uint64_t changes;
    {
        std::lock_guard guard(lock_);
        saveIsComing_ = false;
        if ((flush ? flushed_ : saved_) == changes_) return true;
        settings = stored_;
        changes = changes_;
    }
    auto& files = NSFileManager::defaultManager();
    const auto file = propertyListFromValue(settings);
    Result<> written = file ? files.makeFolder(parentOfPath(path_)) : file.error();
    if (written) written = files.write(*file, path_, flush);
    if (!written) {
        complain("Settings not saved yet: " + written.error().localizedDescription());
        return false;
    }
    std::lock_guard guard(lock_);
    saved_ = changes;
    if (flush) flushed_ = changes;
    return true;
}

}  // namespace dulm
