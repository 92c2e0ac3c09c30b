#pragma once
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/base/value.h"

namespace dulm {

std::string describe(const Value& value);

/// One argument of a format: it knows its type, so a format can't read what isn't there.
class FormatArgument {
public:
    template <class T>
    requires std::is_arithmetic_v<T> FormatArgument(T v)
        : kind_(std::is_floating_point_v<T> ? Real
                : std::is_signed_v<T>       ? Signed
                                            : Unsigned),
          wide_(sizeof(T) > 4) {
        if constexpr (std::is_floating_point_v<T>)
            real_ = v;
        else
            integer_ = int64_t(v);
    }
    template <class T>
    requires std::is_enum_v<T> FormatArgument(T v) : FormatArgument(std::underlying_type_t<T>(v)) {}
    FormatArgument(const char* v) : kind_(v ? Text : Nothing), text_(v ? v : "") {}
    FormatArgument(std::string v) : kind_(Text), text_(std::move(v)) {}
    FormatArgument(std::string_view v) : kind_(Text), text_(v) {}
    FormatArgument(const Value& v) : kind_(v.isNull() ? Nothing : Text), text_(describe(v)) {}
    FormatArgument(const NSError& v) : FormatArgument(Value(v)) {}
    FormatArgument(const Data& v) : FormatArgument(Value(v)) {}
    FormatArgument(Date v) : FormatArgument(Value(v)) {}
    FormatArgument(Class v) : kind_(Text), text_(v.name()) {}
    FormatArgument(std::nullptr_t) : kind_(Nothing) {}
    template <class T>
    FormatArgument(const std::optional<T>& v) : FormatArgument(v ? FormatArgument(*v) : FormatArgument(nullptr)) {}
    template <class T>
    FormatArgument(const std::vector<T>& v);  // "(a, b)"
    template <class T>
    FormatArgument(const std::shared_ptr<T>& v) : FormatArgument(v.get()) {}
    template <class T>
    FormatArgument(T* v) : kind_(v ? Object : Nothing), integer_(int64_t(reinterpret_cast<uintptr_t>(v))) {
        if constexpr (std::is_base_of_v<NSObject, T>) object_ = v;
    }

    std::string asText() const;  // what %@ shows
    int64_t asSigned() const;
    uint64_t asUnsigned() const;  // narrow negative numbers keep 32 bits, as %X of an int does
    double asReal() const;

private:
    enum Kind { Nothing, Signed, Unsigned, Real, Text, Object };
    Kind kind_;
    bool wide_ = false;
    int64_t integer_ = 0;
    double real_ = 0;
    std::string text_;
    const NSObject* object_ = nullptr;  // described only when the format shows it: a description may print its own address
};

template <class T>
FormatArgument::FormatArgument(const std::vector<T>& v) : kind_(Text), text_("(") {
    for (auto& one : v) text_ += (text_.size() > 1 ? ", " : "") + FormatArgument(one).asText();
    text_ += ")";
}

std::string formatWith(std::string_view pattern, std::span<const FormatArgument> arguments);

/// printf's formats and "%@", which shows a text, a number or any object by its description: `format("%@ has %tu", name,
/// count)`. Positions ("%2$@"), widths, precisions and "*" work; sizes such as "ll" are read and need not fit. An
/// argument that is null shows "(null)", and so does one that isn't there.
template <class... A>
std::string format(std::string_view pattern, const A&... arguments) {
    const std::array<FormatArgument, sizeof...(A)> all{FormatArgument(arguments)...};
    return formatWith(pattern, all);
}

}  // namespace dulm
