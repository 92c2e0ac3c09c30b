#pragma once
#include <optional>

#include "api_client/common/api_class.h"
#include "platform/base/value.h"

namespace dulm {

class APIObject;

/// Typed access to one JSON dictionary: what model objects and queries of both clients are made of. For one thread at a time, even
/// when it is only read.
///
/// The JSON is the only storage. A nested dictionary that is read for the first time moves into an object of its own, and that object
/// takes its place. So a second reading gives the same object, and what is written through the child is part of the parent's JSON.
///
/// Servers may send anything: a member of another type than its field's reads as absent, and so does a JSON null.
/// `JSONValueForKey` tells them apart.
class JSONBacked : public NSObject {
public:
    virtual const APIClass& apiClass() const = 0;

    Value JSON() const;  // a copy of plain values; null when nothing was ever set
    void setJSON(Value json);
    /// None for a key that isn't there; `nullValue()` for a JSON null.
    std::optional<Value> JSONValueForKey(std::string_view key) const;
    void setJSONValue(std::optional<Value> value, std::string_view key);  // none removes the key
    static Value nullValue() { return {}; }

    /// A field by the name of its property, with its dictionaries as objects; null when it is absent or not declared.
    Value valueForKey(std::string_view property) const;
    Value valueForKeyPath(std::string_view path) const;  // "start.timeZone"

protected:
    /// T is a scalar (0 when absent), an optional text, number or date-time, a pointer to a model object, a Value, or a vector of any.
    template <class T>
    T getField(std::string_view key) const {
        Value* member = find(key);
        return member ? read<T>(*member) : T();
    }
    template <class T>
    void setField(std::string_view key, const T& value) {
        setJSONValue(stored(value), key);
    }
    template <class T>
    T read(Value& member) const;

    /// An empty object of the class that this JSON is to have; `declared` may be null.
    virtual std::shared_ptr<APIObject> makeChild(const Value& json, const APIClass* declared) const = 0;
    Value* find(std::string_view key) const;
    Value readAs(Value& member, const APIField& field) const;
    /// Always of the declared class, whatever kind the JSON claims to be; null when it is no dictionary.
    std::shared_ptr<JSONBacked> objectIn(Value& member, const APIClass& declared) const;
    const std::shared_ptr<Value>& storage();  // made when there is none

    std::shared_ptr<Value> json_;

private:
    /// A date-time that was set knows more than its text, such as the name of its zone.
    struct StoredText : NSObject {
        std::string text;
    };
    template <class DateTime>
    struct StoredDateTime : StoredText {
        explicit StoredDateTime(const DateTime& given) : value(given) { text = given.stringValue(); }
        const DateTime value;
    };
    template <class T>
    static constexpr bool isDateTime = requires(T value) {
        value.RFC3339String();
    };
    template <class T>
    static constexpr bool isVector = requires(T value) {
        value.shrink_to_fit();
        requires !std::same_as<T, std::string>;
    };

    static Value plain(const Value& member);
    static std::optional<Number> numberIn(const Value& member);
    void turnIntoObjects(Value& member, const APIClass* declared) const;
    template <class Element>
    std::vector<Element> readArray(Value& member) const;
    template <class T>
    static std::optional<Value> stored(const T& value);
};

template <class T>
T JSONBacked::read(Value& member) const {
    if constexpr (std::same_as<T, Value>) {
        return readAs(member, {.type = FieldType::Object});
    } else if constexpr (std::same_as<T, bool>) {
        return member.boolean();
    } else if constexpr (std::is_arithmetic_v<T>) {
        return fromValue<T>(numberIn(member).value_or(0));
    } else if constexpr (std::same_as<T, std::optional<Number>>) {
        return numberIn(member);
    } else if constexpr (std::same_as<T, std::optional<std::string>>) {
        auto* text = member.getIf<std::string>();
        return text ? T(*text) : std::nullopt;
    } else if constexpr (IsSharedObject<T>::value) {
        return std::static_pointer_cast<typename T::element_type>(objectIn(member, T::element_type::classTable));
    } else if constexpr (isVector<T>) {
        return readArray<typename T::value_type>(member);
    } else {
        using DateTime = typename T::value_type;
        if (auto* text = member.getIf<std::string>()) return DateTime::dateTimeWithRFC3339String(*text);
        const auto given = member.object<StoredDateTime<DateTime>>();
        return given ? T(given->value) : std::nullopt;
    }
}

template <class Element>
std::vector<Element> JSONBacked::readArray(Value& member) const {
    std::vector<Element> elements;
    auto* array = member.getIf<Array>();
    if (!array) return elements;
    elements.reserve(array->size());
    for (auto& one : *array) {
        if constexpr (IsSharedObject<Element>::value) {
            if (auto object = read<Element>(one)) elements.push_back(std::move(object));
        } else if constexpr (std::same_as<Element, Value> || isVector<Element>) {
            elements.push_back(read<Element>(one));
        } else if (auto element = read<std::optional<Element>>(one)) {
            elements.push_back(std::move(*element));
        }
    }
    return elements;
}

template <class T>
std::optional<Value> JSONBacked::stored(const T& value) {
    if constexpr (isVector<T>) {
        Array array;
        for (auto& one : value) array.push_back(stored(one).value_or(nullValue()));
        return Value(std::move(array));
    } else if constexpr (isDateTime<T>) {
        return Value(make<StoredDateTime<T>>(value));
    } else if constexpr (requires { value.has_value(); }) {
        return value ? stored(*value) : std::nullopt;
    } else {
        Value member(value);
        if (member.isNull()) return std::nullopt;
        return member;
    }
}

}  // namespace dulm
