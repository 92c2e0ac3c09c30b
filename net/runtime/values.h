#pragma once
#include <cmath>
#include <concepts>
#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "platform/base/data.h"

// Values of any kind, in trees: what event logs are made of. They are copied whole and compared by what they hold.

namespace net {

class Value;

/// Values by name, in the order of the names' bytes. A name with dots can be a path through dictionaries inside:
/// `event.SetAtPath("headers.size", 12);`
class DictValue {
public:
    using Map = std::map<std::string, Value, std::less<>>;

    void Set(std::string_view key, Value value);  // the key as it stands
    const Value* Find(std::string_view key) const;
    Value* Find(std::string_view key);
    bool Remove(std::string_view key, Value* removed = nullptr);  // false when it isn't there

    /// Makes the dictionaries on the way, in place of anything else that is there.
    void SetAtPath(std::string_view path, Value value);
    const Value* FindAtPath(std::string_view path) const;
    bool RemoveAtPath(std::string_view path, Value* removed = nullptr);
    /// And the dictionaries on the way that this left empty.
    bool RemoveAtPathAndPrune(std::string_view path, Value* removed = nullptr);

    size_t size() const { return values_.size(); }
    bool empty() const { return values_.empty(); }
    void clear() { values_.clear(); }
    Map::const_iterator begin() const;
    Map::const_iterator end() const;
    friend bool operator==(const DictValue& a, const DictValue& b);

private:
    Map values_;
};

using ArrayValue = std::vector<Value>;

class Value {
public:
    enum Type { kNull, kBoolean, kInteger, kDouble, kString, kBinary, kDictionary, kList };

    Value() = default;
    template <std::same_as<bool> B>
    Value(B value) : v_(value) {}
    Value(int32_t value) : v_(value) {}
    Value(double value) : v_(std::isfinite(value) ? value : 0.0) {}  // the text forms have no other numbers
    Value(const char* text) : v_(std::string(text)) {}
    Value(std::string_view text) : v_(std::string(text)) {}
    Value(std::string text) : v_(std::move(text)) {}
    Value(dulm::Data bytes) : v_(std::move(bytes)) {}
    Value(DictValue values) : v_(std::move(values)) {}
    Value(ArrayValue values) : v_(std::move(values)) {}
    template <std::integral I>
    requires(!std::same_as<I, bool>) Value(I)
    = delete;  // wider than 32 bits or unsigned: say how it should be written
    Value(const void*) = delete;

    Type type() const { return Type(v_.index()); }
    // Null, or false, when it is of another kind. Integers are doubles, too.
    const std::string* GetIfString() const { return std::get_if<std::string>(&v_); }
    const dulm::Data* GetIfBinary() const { return std::get_if<dulm::Data>(&v_); }
    const DictValue* GetIfDictionary() const { return std::get_if<DictValue>(&v_); }
    DictValue* GetIfDictionary() { return std::get_if<DictValue>(&v_); }
    const ArrayValue* GetIfList() const { return std::get_if<ArrayValue>(&v_); }
    ArrayValue* GetIfList() { return std::get_if<ArrayValue>(&v_); }
    bool GetAsBoolean(bool& value) const { return Get(value); }
    bool GetAsInteger(int32_t& value) const { return Get(value); }
    bool GetAsDouble(double& value) const;

    friend bool operator==(const Value& a, const Value& b) { return a.v_ == b.v_; }

private:
    template <class T>
    bool Get(T& value) const {
        const T* held = std::get_if<T>(&v_);
        if (held) value = *held;
        return held;
    }
    std::variant<std::monostate, bool, int32_t, double, std::string, dulm::Data, DictValue, ArrayValue> v_;
};

/// Compact text, dictionaries in the order of their keys. Always writes everything; false when something could not be written
/// as it was: a text that isn't UTF-8, or binary data, whose place stays empty.
bool WriteValueAsJSON(const Value& value, std::string& output);

/// False when the text held something that isn't UTF-8 (or a lone surrogate) and is U+FFFD now. "<" is escaped, so that the
/// result can stand in a web page's script.
bool AppendEscapedJSONString(std::string_view text, bool put_in_quotes, std::string& output);
bool AppendEscapedJSONString(std::u16string_view text, bool put_in_quotes, std::string& output);

}  // namespace net
