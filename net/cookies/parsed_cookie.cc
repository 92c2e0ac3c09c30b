/*
 * Takes a "Set-Cookie" line apart in one pass. The constructor refuses lines that are too long,
 * cuts the rest at the first line end or NUL and hands it to Parse, which fills pairs_. It then
 * notes where the known attributes are. Whatever is refused leaves pairs_ empty, so callers must
 * ask HasPairs() before Name() or Value().
 */
#include "net/cookies/parsed_cookie.h"

#include <algorithm>

#include "net/runtime/logging.h"
#include "net/runtime/strings.h"

namespace net {

constexpr size_t kMaxLineLength = 4096;
// Includes the cookie's own pair, so 15 attributes at most; what follows is ignored.
constexpr size_t kMaxPairs = 16;
constexpr std::string_view kBlanks = " \t";
// In the order of CookieAttribute, whose values index this table, and in lowercase, as Parse
// leaves the names.
constexpr std::string_view kAttributeNames[kCookieAttributeCount] = {"path",   "domain",   "expires",          "max-age",
                                                                     "secure", "httponly", "first-party-only", "priority"};

CookiePriorityLevel CookiePriorityFromString(std::string_view text) {
    if (EqualsLowercaseLiteral(text, "high")) return CookiePriorityLevel::kHigh;
    if (EqualsLowercaseLiteral(text, "low")) return CookiePriorityLevel::kLow;
    return CookiePriorityLevel::kMedium;
}

ParsedCookieLine::ParsedCookieLine(std::string_view line) {
    if (line.size() > kMaxLineLength) {
        LogRecord(LogSeverity(-1)) << "Not parsing cookie, too large: " << line.size();
        return;
    }
    // The length is given because the NUL would otherwise end the literal.
    Parse(line.substr(0, line.find_first_of(std::string_view("\r\n\0", 3))));
    // A line such as "=" or ";" gives one pair with nothing in it.
    if (HasPairs() && Name().empty() && Value().empty()) pairs_.clear();
    // Starts after the cookie's own pair, so a cookie may be called "path", and index 0 is free to
    // mean "absent". A later duplicate overwrites the index.
    for (size_t i = 1; i < pairs_.size(); ++i) {
        const auto* known = std::find(std::begin(kAttributeNames), std::end(kAttributeNames), pairs_[i].first);
        if (known != std::end(kAttributeNames)) indexes_[size_t(known - kAttributeNames)] = i;
    }
}

void ParsedCookieLine::Parse(std::string_view line) {
    auto is_wrong = [](const std::string& text) {
        // Unsigned, so that bytes from 0x80 up aren't taken for control characters.
        return std::any_of(text.begin(), text.end(), [](char c) { return static_cast<unsigned char>(c) < 0x20 || c == ';'; });
    };
    size_t at = 0;
    while (pairs_.size() < kMaxPairs) {
        at = line.find_first_not_of(kBlanks, at);
        if (at == std::string_view::npos) return;
        const size_t token_end = std::min(line.find_first_of(";=", at), line.size());
        std::string name;
        if (token_end < line.size() && line[token_end] == '=') {
            name = TrimPieceCharacters(line.substr(at, token_end - at), kBlanks, kTrimTrailing);
            at = token_end + 1;
        } else if (!pairs_.empty()) {  // a bare word is a name; as the first pair it is a value without one
            name = TrimPieceCharacters(line.substr(at, token_end - at), kBlanks, kTrimTrailing);
            // Stays on the semicolon or the end, which makes the value empty.
            at = token_end;
        }
        // Only a semicolon ends a value: "a=b=c" gives "b=c".
        const size_t value_end = std::min(line.find(';', at), line.size());
        std::string value(TrimPieceCharacters(line.substr(at, value_end - at), kBlanks));
        if (!pairs_.empty()) name = lowercaseAscii(name);
        if (is_wrong(name) || is_wrong(value)) return pairs_.clear();
        pairs_.emplace_back(std::move(name), std::move(value));
        at = value_end + 1;
        if (at > line.size()) return;
    }
}

CookiePriorityLevel ParsedCookieLine::PriorityLevel() const {
    // Without the check, index 0 would give the cookie's own value, and "a=high" would raise its
    // priority.
    return HasAttribute(CookieAttribute::kPriority) ? CookiePriorityFromString(AttributeValue(CookieAttribute::kPriority))
                                                    : CookiePriorityLevel::kMedium;
}

}  // namespace net
