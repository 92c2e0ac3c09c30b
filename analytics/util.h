#pragma once
#include "platform/base/result.h"

namespace dulm {

using DZWText = std::optional<std::string>;
using DZWNumber = std::optional<Number>;

/// A hit is a Dictionary of texts. A null value marks a parameter that has none: it hides what the tracker would say, and isn't sent.
namespace DZWUtil {
inline Value valueForString(const DZWText& text) { return text; }
inline Value valueForNumber(const DZWNumber& number) { return number ? Value(number->description()) : Value(); }
inline DZWText textOf(const Value& value) { return value.getIf<std::string>() ? DZWText(value.string()) : std::nullopt; }
DZWText descriptionFromError(const NSError& error);

/// The entries of `over` replace those of the same name.
inline void layOver(Dictionary& hit, const Dictionary& over) {
    for (const auto& [key, value] : over) hit[key] = value;
}
}  // namespace DZWUtil

namespace DZWError {
inline constexpr const char* domain = "com.quemba.analytics.error";
NSError errorWithCode(int64_t code);
NSError errorWithCode(int64_t code, const std::string& description);
NSError errorWithCode(int64_t code, const std::string& failedFilePath, const std::string& description);
NSError errorWithCode(int64_t code, const NSError& underlyingError, const std::string& description);
}  // namespace DZWError

}  // namespace dulm
