#pragma once
#include <concepts>
#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "platform/base/data.h"
#include "platform/base/date.h"
#include "platform/base/object.h"

namespace dulm {

class Value;
using Array = std::vector<Value>;
using Dictionary = std::map<std::string, Value, std::less<>>;  // in no order that anybody may see

/// A number that remembers how it was made. Numbers are equal when their values are, whatever the kind: true is 1, and 2
/// is 2.0.
class Number {
public:
    enum Kind { Boolean, Signed, Unsigned, Float, Double };
    template <std::integral I>
    Number(I value) : kind_(std::same_as<I, bool> ? Boolean
                            : std::is_signed_v<I> ? Signed
                                                  : Unsigned),
                      integer_(int64_t(value)) {}
    Number(float value) : kind_(Float), real_(value) {}
    Number(double value) : kind_(Double), real_(value) {}

    Kind kind() const { return kind_; }
    bool isInteger() const { return kind_ <= Unsigned; }
    bool boolean() const { return isInteger() ? integer_ != 0 : real_ != 0; }
    int64_t int64() const;    // reals are cut towards zero and clamped
    uint64_t uint64() const;  // as above; a negative integer keeps its bits
    double real() const { return !isInteger() ? real_ : kind_ == Unsigned ? double(uint64_t(integer_)) : double(integer_); }
    std::string description() const;  // "1", "2.5"
    size_t hash() const;
    friend bool operator==(const Number& a, const Number& b);
    friend bool operator<(const Number& a, const Number& b);

private:
    Kind kind_;
    union {
        int64_t integer_;
        double real_;
    };
};

/// A value, not an object: copied freely, false when there is no error.
class NSError {
public:
    // The keys of userInfo that have a meaning everywhere.
    static constexpr const char* localizedDescriptionKey = "NSLocalizedDescription";
    static constexpr const char* localizedFailureReasonKey = "NSLocalizedFailureReason";
    static constexpr const char* localizedRecoverySuggestionKey = "NSLocalizedRecoverySuggestion";
    static constexpr const char* underlyingErrorKey = "NSUnderlyingError";

    NSError() = default;
    NSError(std::string domain, int64_t code, Dictionary userInfo = {});
    explicit operator bool() const { return body_ != nullptr; }
    const std::string& domain() const;
    int64_t code() const;
    const Dictionary& userInfo() const;
    std::string localizedDescription() const;
    std::string description() const;
    friend bool operator==(const NSError& a, const NSError& b);

private:
    struct Body;
    std::shared_ptr<const Body> body_;
};

/// An object of any kind: what the callers of a general mechanism put in and take out again. Callers who know the type
/// use a typed face instead (`Promise<T>`, `Stream<T>`).
class Value {
public:
    using Object = std::shared_ptr<NSObject>;
    Value() = default;
    Value(std::nullptr_t) {}
    template <class N>
    requires std::is_arithmetic_v<N> Value(N v) : v_(Number(v)) {}
    Value(Number v) : v_(v) {}
    Value(const char* v) : v_(std::string(v)) {}
    Value(std::string_view v) : v_(std::string(v)) {}
    Value(std::string v) : v_(std::move(v)) {}
    Value(Data v) : v_(std::move(v)) {}
    Value(Date v) : v_(v) {}
    Value(Array v) : v_(std::move(v)) {}
    Value(Dictionary v) : v_(std::move(v)) {}
    Value(NSError v) {
        if (v) v_ = std::move(v);
    }
    template <std::derived_from<NSObject> T>
    Value(std::shared_ptr<T> v) {
        if (v) v_ = Object(std::move(v));
    }
    template <class T>
    Value(std::optional<T> v) {
        if (v) *this = Value(std::move(*v));
    }
    Value(const void*) = delete;  // else every pointer would become "true"

    bool isNull() const { return v_.index() == 0; }
    /// The value as T (Number, std::string, Data, Date, Array, Dictionary, NSError, Value::Object); null when it is
    /// something else.
    template <class T>
    const T* getIf() const {
        return std::get_if<T>(&v_);
    }
    template <class T>
    T* getIf() {
        return std::get_if<T>(&v_);
    }
    template <class T>
    std::shared_ptr<T> object() const {  // null when it holds something else
        auto* o = getIf<Object>();
        return o ? std::dynamic_pointer_cast<T>(*o) : nullptr;
    }

    // What a message to an object of unknown kind would answer: numbers and texts convert, anything else is 0, false, "".
    int64_t int64() const;
    double real() const;
    bool boolean() const;
    std::string string() const;
    /// The member of a dictionary; null for a missing key, and for anything but a dictionary.
    const Value& operator[](std::string_view key) const;
    const Value& operator[](const char* key) const { return (*this)[std::string_view(key)]; }
    std::string description() const;
    size_t hash() const;
    friend bool operator==(const Value& a, const Value& b);

private:
    std::variant<std::monostate, Number, std::string, Data, Date, Array, Dictionary, NSError, Object> v_;
};

/// A thing of some C++ type that is no NSObject, carried by a Value.
template <class T>
struct Boxed : NSObject {
    explicit Boxed(T v) : value(std::move(v)) {}
    T value;
};

template <class T>
struct IsSharedObject : std::false_type {};
template <class T>
struct IsSharedObject<std::shared_ptr<T>> : std::is_base_of<NSObject, T> {};
template <class T>
constexpr bool isNativeValue = std::same_as<T, Number> || std::same_as<T, std::string> || std::same_as<T, Data> || std::same_as<T, Date> ||
                               std::same_as<T, Array> || std::same_as<T, Dictionary> || std::same_as<T, NSError>;

// The two crossings between a typed face and the untyped core.
template <class T>
Value toValue(T v) {
    if constexpr (isNativeValue<T> || std::is_arithmetic_v<T> || IsSharedObject<T>::value || std::same_as<T, Value>)
        return Value(std::move(v));
    else
        return Value(make<Boxed<T>>(std::move(v)));
}

template <class T>
T fromValue(const Value& v) {
    auto wrongType = [&] { fail("a value of another type than its receiver says: " + v.description()); };
    if constexpr (std::same_as<T, Value>) {
        return v;
    } else if constexpr (IsSharedObject<T>::value) {
        auto object = v.object<typename T::element_type>();
        if (!object && !v.isNull()) wrongType();
        return object;
    } else if constexpr (std::is_arithmetic_v<T>) {
        auto* number = v.getIf<Number>();
        if (!number) wrongType();
        if constexpr (std::same_as<T, bool>)
            return number->boolean();
        else if constexpr (std::is_floating_point_v<T>)
            return T(number->real());
        else if constexpr (std::is_unsigned_v<T>)
            return T(number->uint64());
        else
            return T(number->int64());
    } else if constexpr (isNativeValue<T>) {
        auto* native = v.getIf<T>();
        if (!native) wrongType();
        return *native;
    } else {
        auto box = v.object<Boxed<T>>();
        if (!box) wrongType();
        return box->value;
    }
}

}  // namespace dulm

template <>
struct std::hash<dulm::Value> {
    size_t operator()(const dulm::Value& value) const { return value.hash(); }
};
