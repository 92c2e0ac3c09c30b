#pragma once
#include <stdexcept>
#include <string>
#include <utility>
#include <variant>

#include "platform/base/value.h"

namespace dulm {

[[noreturn]] void throwFailedResultWasRead(const NSError& error);  // a std::logic_error that tells the error

/// A value or an error, never neither: `if (!result) return result.error();`
template <class T = void>
class [[nodiscard]] Result {
public:
    Result(T value) : v_(std::in_place_index<0>, std::move(value)) {}
    Result(NSError error) : v_(std::in_place_index<1>, std::move(error)) {
        if (!std::get<1>(v_)) fail("a result made from no error");
    }
    explicit operator bool() const { return v_.index() == 0; }
    const T& operator*() const& { return *operator->(); }
    T& operator*() & { return *operator->(); }
    T operator*() && { return std::move(*operator->()); }  // no reference: `for (auto& one : *list(folder))` is fine
    const T* operator->() const {
        if (!*this) throwFailedResultWasRead(std::get<1>(v_));
        return std::get_if<0>(&v_);
    }
    T* operator->() { return const_cast<T*>(std::as_const(*this).operator->()); }
    T valueOr(T other) const { return *this ? **this : std::move(other); }
    NSError error() const { return *this ? NSError() : std::get<1>(v_); }

private:
    std::variant<T, NSError> v_;
};

template <>
class [[nodiscard]] Result<void> {
public:
    Result() = default;
    Result(NSError error) : error_(std::move(error)) {}
    explicit operator bool() const { return !error_; }
    const NSError& error() const { return error_; }

private:
    NSError error_;
};

/// Raised only for a misuse by the caller, or for a message whose bytes are wrong.
class NSException : public std::runtime_error {
public:
    static constexpr const char* invalidArgument = "NSInvalidArgumentException";
    static constexpr const char* internalInconsistency = "NSInternalInconsistencyException";
    static constexpr const char* range = "NSRangeException";
    static constexpr const char* parseError = "NSParseErrorException";
    static constexpr const char* generic = "NSGenericException";

    NSException(std::string name, std::string reason, Dictionary userInfo = {})
        : runtime_error(name + ": " + reason), name_(std::move(name)), reason_(std::move(reason)), userInfo_(std::move(userInfo)) {}
    const std::string& name() const { return name_; }
    const std::string& reason() const { return reason_; }
    const Dictionary& userInfo() const { return userInfo_; }

private:
    std::string name_, reason_;
    Dictionary userInfo_;
};

}  // namespace dulm
