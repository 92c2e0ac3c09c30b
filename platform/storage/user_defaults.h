#pragma once
#include <optional>

#include "platform/base/data.h"
#include "platform/base/value.h"
#include "platform/storage/kept_file.h"

namespace dulm {

/// Settings that outlive the program, by key: texts, numbers, bytes, dates, arrays and dictionaries. Where nothing is
/// stored, what the program registered counts; that is never saved. May be used on any thread.
class NSUserDefaults : public NSObject {
public:
    /// Posted on the writing thread, after each write, with the settings as sender.
    static constexpr const char* didChangeNotification = "NSUserDefaultsDidChangeNotification";

    static NSUserDefaults& standardUserDefaults() { return suiteNamed("Standard"); }
    /// Settings of their own, in a file of that name.
    static NSUserDefaults& suiteNamed(const std::string& name);

    explicit NSUserDefaults(std::string path);  // for suiteNamed only

    Value objectForKey(const std::string& key);
    // Of another type is as good as none: absent, 0 or false.
    std::optional<std::string> stringForKey(const std::string& key) { return typed<std::string>(key); }
    std::optional<Data> dataForKey(const std::string& key) { return typed<Data>(key); }
    std::optional<Date> dateForKey(const std::string& key) { return typed<Date>(key); }
    std::optional<Array> arrayForKey(const std::string& key) { return typed<Array>(key); }
    std::optional<Dictionary> dictionaryForKey(const std::string& key) { return typed<Dictionary>(key); }
    int64_t integerForKey(const std::string& key) { return typed<Number>(key).value_or(0).int64(); }
    double doubleForKey(const std::string& key) { return typed<Number>(key).value_or(0).real(); }
    bool boolForKey(const std::string& key) { return typed<Number>(key).value_or(false).boolean(); }

    /// Null removes. Goes to the disk a little later, and at the latest when the process ends. Raises for values that a
    /// property list can't hold.
    void setObject(const Value& value, const std::string& key);
    void removeObject(const std::string& key) { setObject({}, key); }
    void removeAllObjects();  // what was registered stays
    /// Adds to what was registered before.
    void registerDefaults(const Dictionary& defaults);
    /// Everything to the disk now, safe from a power cut. False while the disk refuses, or the file that is there can't be
    /// read; the next write or call tries again.
    bool synchronize() { return file_.save(); }
    bool isRead() { return file_.read(); }  // false while the file that is there can't be read
    /// For a change that depends on what is stored: at once, or as soon as the file that is there can be read.
    void whenRead(Job job) { file_.whenRead(std::move(job)); }

private:
    template <class T>
    std::optional<T> typed(const std::string& key) {
        const Value value = objectForKey(key);
        auto* found = value.getIf<T>();
        return found ? std::optional<T>(*found) : std::nullopt;
    }
    bool takeIn(const Value& saved);
    Value stored();

    Lock lock_;  // guards what follows
    Dictionary stored_, registered_;
    std::set<std::string> removedUnread_;  // before the file could be read
    KeptFile file_;
};

}  // namespace dulm
