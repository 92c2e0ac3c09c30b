/*
 * Answers from two dictionaries under one lock: what is stored, and behind it what the program
 * registered. Only the stored one goes to the file. Changes made before the file could be read are
 * merged with its content later, and observers hear of each change after the lock is released.
 */
#include "platform/storage/user_defaults.h"

#include "platform/storage/property_list.h"
#include "platform/system/notification_center.h"

namespace dulm {

NSUserDefaults& NSUserDefaults::suiteNamed(const std::string& name) {
    // A slash would lead to another folder.
    if (name.empty() || name.find('/') != std::string::npos)
        throw NSException(NSException::invalidArgument, "No name for settings: " + name);
    return shared<KeptObjects<NSUserDefaults>>().named("Preferences", name);
}

NSUserDefaults::NSUserDefaults(std::string path)
    : file_(*this, std::move(path),
            {.takeIn = [this](const Value& saved) { return takeIn(saved); }, .content = [this] { return stored(); }}) {}

bool NSUserDefaults::takeIn(const Value& saved) {
    const auto* settings = saved.getIf<Dictionary>();
    if (!settings) return false;
    std::lock_guard guard(lock_);
    for (auto& [key, value] : *settings)
        if (!removedUnread_.contains(key)) stored_.emplace(key, value);
    return true;
}

Value NSUserDefaults::stored() {
    std::lock_guard guard(lock_);
    return stored_;
}

Value NSUserDefaults::objectForKey(const std::string& key) {
    file_.read();
    std::lock_guard guard(lock_);
    for (auto* domain : {&stored_, &registered_})
        if (auto found = domain->find(key); found != domain->end()) return found->second;
    return {};
}

void NSUserDefaults::setObject(const Value& value, const std::string& key) {
    // Checks the key as well as the value, before anything changes. Null stands for a removal, so
    // 0 takes its place in the check.
    if (const auto kept = propertyListFromValue(Dictionary{{key, value.isNull() ? Value(0) : value}}); !kept)
        throw NSException(NSException::invalidArgument, "Not a setting, “" + key + "”: " + kept.error().localizedDescription());
    const bool isRead = file_.read();
    {
        std::lock_guard guard(lock_);
        if (!value.isNull())
            stored_.insert_or_assign(key, value);
        else if (stored_.erase(key); !isRead)
            removedUnread_.insert(key);
    }
    file_.changed();
    // Posted without the lock, so that an observer may read and write settings itself.
    NSNotificationCenter::defaultCenter().post(didChangeNotification, strong(this));
}

void NSUserDefaults::removeAllObjects() {
    file_.forget();
    {
        std::lock_guard guard(lock_);
        stored_.clear();
    }
    file_.saveChange();
    NSNotificationCenter::defaultCenter().post(didChangeNotification, strong(this));
}

void NSUserDefaults::registerDefaults(const Dictionary& defaults) {
    std::lock_guard guard(lock_);
    for (auto& [key, value] : defaults) registered_.insert_or_assign(key, value);
}

}  // namespace dulm
