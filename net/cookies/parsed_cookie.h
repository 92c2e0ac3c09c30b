#pragma once
#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace net {

enum class CookieAttribute { kPath, kDomain, kExpires, kMaxAge, kSecure, kHttpOnly, kFirstPartyOnly, kPriority };
constexpr size_t kCookieAttributeCount = 8;

enum class CookiePriorityLevel : int32_t { kLow = 0, kMedium = 1, kHigh = 2 };
/// "high", "medium" or "low" in any case; anything else is medium.
CookiePriorityLevel CookiePriorityFromString(std::string_view text);

/// The text of one "Set-Cookie" header, taken apart into names and values. It judges nothing: see CanonicalCookie. A line
/// that can't make a cookie has no pairs.
class ParsedCookieLine {
public:
    explicit ParsedCookieLine(std::string_view line);

    bool HasPairs() const { return !pairs_.empty(); }
    const std::string& Name() const { return pairs_.front().first; }
    const std::string& Value() const { return pairs_.front().second; }
    bool HasAttribute(CookieAttribute attribute) const { return Index(attribute) != 0; }
    const std::string& AttributeValue(CookieAttribute attribute) const { return pairs_[Index(attribute)].second; }
    CookiePriorityLevel PriorityLevel() const;

private:
    size_t Index(CookieAttribute attribute) const { return indexes_[size_t(attribute)]; }
    void Parse(std::string_view line);

    std::vector<std::pair<std::string, std::string>> pairs_;  // the first is the cookie's own
    std::array<size_t, kCookieAttributeCount> indexes_{};     // of the last pair with that name; 0: there is none
};

}  // namespace net
