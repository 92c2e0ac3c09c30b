#pragma once
#include <optional>
#include <string>
#include <string_view>

namespace dulm {

// Bytes as text, and back.

std::string lowercaseHex(std::string_view bytes);  // "0aff"
std::string uppercaseHex(std::string_view bytes);
std::optional<std::string> bytesFromHex(std::string_view text);  // of either case; none unless all of it is pairs of digits
int hexDigitValue(char digit);                                   // -1 for any other character

enum class Base64 {
    standard,
    webSafe,  // "-" and "_" in place of "+" and "/"
};
enum class Padding { with, without };

std::string base64FromBytes(std::string_view bytes, Base64 alphabet = Base64::standard, Padding padding = Padding::with);
/// Passes over white space and doesn't ask for padding; none when there is anything else that is no base64.
std::optional<std::string> bytesFromBase64(std::string_view text, Base64 alphabet = Base64::standard);

std::string uuidFromBytes(std::string_view sixteenBytes);  // "68753A44-4D6F-1226-9C60-0050E4C00067"
std::string makeUUID();                                    // a random one

}  // namespace dulm
