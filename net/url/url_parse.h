#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <utility>

// Splits the text of a URL into its components, without changing or checking a character. It never fails: what is no URL
// gives absent or oddly placed components, and canonicalising it tells that it isn't valid. "/" and "\" are both slashes.

namespace net {

/// A range of a text. Absent is not the same as empty: "http://h/?" has an empty query.
struct Component {
    int32_t begin = 0, len = -1;

    static constexpr Component Range(int64_t begin, int64_t end) { return {int32_t(begin), int32_t(end - begin)}; }
    constexpr bool IsPresent() const { return len != -1; }
    constexpr bool IsNonEmpty() const { return len > 0; }
    constexpr int32_t End() const { return begin + len; }
    constexpr std::string_view In(std::string_view text) const { return IsPresent() ? text.substr(begin, len) : std::string_view(); }
    friend constexpr bool operator==(Component, Component) = default;
};

enum URLPart { kScheme, kUsername, kPassword, kHost, kPort, kPath, kQuery, kRef, kURLPartCount };

/// Where each component of a text lies. Separators belong to none.
struct Parsed {
    Component scheme, username, password;
    Component host;  // with the brackets of an IPv6 address
    Component port;
    Component path;  // with its slash
    Component query, ref;
    std::shared_ptr<const Parsed> inner;  // the URL inside a filesystem URL, in the same text

    const Component& operator[](URLPart part) const;
    Component& operator[](URLPart part) { return const_cast<Component&>(std::as_const(*this)[part]); }

    /// How much of the text the components cover.
    int32_t SpecLength() const;
    /// Where the component begins, or would begin; with or without the ":", "?" or "#" before it.
    int32_t OffsetBefore(URLPart part, bool include_delimiter) const;
};

constexpr bool IsSlash(char c) { return c == '/' || c == '\\'; }
constexpr bool IsTrimmable(char c) { return static_cast<unsigned char>(c) <= ' '; }
int32_t CountLeadingSlashes(std::string_view text, int32_t begin);
std::string_view TrimURL(std::string_view text);

/// False without a ":". The scheme may be empty, and nothing looks at its characters.
bool FindScheme(std::string_view text, Component& scheme);

// One parser for each shape of URL; the scheme decides which. Texts are at most INT32_MAX long.
Parsed ParseStandardSchemeURL(std::string_view text);
Parsed ParseFileSchemeURL(std::string_view text);
Parsed ParseFilesystemSchemeURL(std::string_view text);  // a URL in a URL: filesystem:http://host/temporary/file
Parsed ParseMailtoSchemeURL(std::string_view text);
Parsed ParseOpaqueURL(std::string_view text);

/// All that follows the scheme of a standard URL.
void ParseAuthorityAndPath(std::string_view text, int32_t after_scheme, Parsed& parsed);
void SplitPathQueryRef(std::string_view text, Component all, Parsed& parsed);

constexpr int kPortUnspecified = -1, kPortInvalid = -2;
int ParsePortNumber(std::string_view port);

/// The text itself when it has no tab, line feed or carriage return, else a copy in the buffer without them.
std::string_view StripTabsAndNewlines(std::string_view text, std::string& buffer);

}  // namespace net
