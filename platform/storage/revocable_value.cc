#include "platform/storage/revocable_value.h"

#include "platform/base/text.h"

namespace dulm {

namespace {
struct RevocableValues : NSObject {
    RevocableValues() { NSFileManager::defaultManager(); }  // made first, so that it is still there when the last values are saved
    Lock lock;
    std::map<std::string, std::shared_ptr<RevocableValue>> byName;
};
}  // namespace

RevocableValue& RevocableValue::named(const std::string& name) {
    auto& values = shared<RevocableValues>();
    std::lock_guard guard(values.lock);
    auto& value = values.byName[name];
    if (!value) {
        const std::string file = replaceAll(name, "/", "%2F");  // it may hold an ID from outside
        value = make<RevocableValue>(NSFileManager::defaultManager().libraryFolder() + "/Decisions/" + file + ".plist");
    }
    return *value;
}

bool RevocableValue::areAllSaved() {
    auto& values = shared<RevocableValues>();
    std::lock_guard guard(values.lock);
    return std::ranges::all_of(values.byName, [](auto& named) { return named.second->file_.save(); });
}

RevocableValue::RevocableValue(const std::string& path)
    : file_(*this, path,
            {.takeIn =
                 [this](const Value& saved) {
                     std::lock_guard guard(lock_);
                     value_ = saved["value"];
                     return !value_.isNull();
                 },
             .content = [this]() -> Value {
                 std::lock_guard guard(lock_);
                 return value_.isNull() ? Value() : Value(Dictionary{{"value", value_}});
             }}) {}

Value RevocableValue::get() {
    file_.read();
    std::lock_guard guard(lock_);
    return value_;
}

void RevocableValue::set(const Value& value) {
    if (file_.read() && get() == value) return;
    file_.forget();  // so the old value goes also where the new one can't be written, and even if it was never read
    {
        std::lock_guard guard(lock_);
        value_ = value;
    }
    file_.saveChange();
}

}  // namespace dulm
