/*
 * Keeps one value in memory under a lock, and in a file that is read and written through the two
 * callbacks given to the constructor. Getting tries the file first and then copies the value out.
 * Setting lets go of the old file before it stores and saves the new value.
 */
#include "platform/storage/revocable_value.h"

#include <filesystem>

#include "platform/base/text.h"

namespace dulm {

RevocableValue& RevocableValue::named(const std::string& name) {
    return shared<KeptObjects<RevocableValue>>().named("Decisions", replaceAll(name, "/", "%2F"));  // it may hold an ID from outside
}

bool RevocableValue::areAllSaved() {
    auto& values = shared<KeptObjects<RevocableValue>>();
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
    // Taken only after the read, because `takeIn` takes the same lock.
    std::lock_guard guard(lock_);
    return value_;
}

bool RevocableValue::isRead() {
    std::error_code ignored;
    // A file that doesn't exist counts as read, since there is then surely no value.
    return file_.read() || std::filesystem::status(file_.path, ignored).type() == std::filesystem::file_type::not_found;
}

void RevocableValue::set(const Value& value) {
    // Equal values count only once the file is read: an unread value shows as null, so taking it
    // back would otherwise end here and leave the old file.
    if (file_.read() && get() == value) return;
    file_.forget();  // so the old value goes also where the new one can't be written, and even if it was never read
    {
        std::lock_guard guard(lock_);
        value_ = value;
    }
    file_.saveChange();
}

}  // namespace dulm
