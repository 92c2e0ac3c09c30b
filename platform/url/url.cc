/*
 * Keeps a URL as nothing but its text and takes it apart anew whenever a component is asked for.
 * fromString() checks the characters and yields an empty URL for text it refuses; parts() does the
 * splitting, and the accessors unescape where needed. Relative references and the sharing of
 * credentials are left to the net library, which parses the text by itself.
 */
#include "platform/url/url.h"

#include "net/url/credential_sharing.h"
#include "net/url/percent_escape.h"
#include "platform/base/text.h"

namespace dulm {

// Views into text_, valid only while the URL lives and is unchanged. description() also relies on
// this when it works out an offset from their addresses.
struct NSURL::Parts {
    std::string_view scheme, userInfo, host, port, path, query, fragment;
};

// The length matters: at the end of a text such as "a%4" the caller's substr yields a single
// character, which must not pass.
static bool isHexadecimal(std::string_view text) {
    return text.size() == 2 && text.find_first_not_of("0123456789abcdefABCDEF") == std::string_view::npos;
}

NSURL NSURL::fromString(std::string_view text) {
    NSURL url;
    bool fragment = false;
    for (size_t i = 0; i < text.size(); ++i) {
        const char c = text[i];
        // Where char is signed, bytes from 0x80 up are negative and fail the first comparison as
        // well.
        if (c <= ' ' || c == 0x7f || std::string_view("\"<>\\^`{|}").find(c) != std::string_view::npos) return url;
        if (c == '%' && !isHexadecimal(text.substr(i + 1, 2))) return url;
        if (c == '#' && std::exchange(fragment, true)) return url;
    }
    url.text_ = text;
    return url;
}

NSURL NSURL::fileURL(const std::string& path) { return fromString("file://" + net::PercentEscapeForPath(path)); }

/// Splits as the standard's own pattern does: scheme ":" "//" authority path "?" query "#" fragment.
NSURL::Parts NSURL::parts() const {
    Parts parts;
    std::string_view rest = text_;
    auto cut = [&](size_t at, size_t separator) {
        const std::string_view before = rest.substr(0, at);
        rest.remove_prefix(std::min(at + separator, rest.size()));
        return before;
    };
    // The fragment goes first, as it may contain any of the other separators; for the same reason
    // the query goes before the authority is looked for.
    if (const size_t hash = rest.find('#'); hash != std::string_view::npos) {
        parts.fragment = rest.substr(hash + 1);
        rest = rest.substr(0, hash);
    }
    // A colon counts only if no slash or question mark precedes it, so "a/b:c" has no scheme.
    if (const size_t colon = rest.find_first_of(":/?"); colon != std::string_view::npos && colon > 0 && rest[colon] == ':')
        parts.scheme = cut(colon, 1);
    if (const size_t mark = rest.find('?'); mark != std::string_view::npos) {
        parts.query = rest.substr(mark + 1);
        rest = rest.substr(0, mark);
    }
    if (!rest.starts_with("//")) {
        parts.path = rest;
        return parts;
    }
    rest.remove_prefix(2);
    // A separator of 0 leaves the slash in place, as the first character of the path.
    std::string_view authority = cut(std::min(rest.find('/'), rest.size()), 0);
    parts.path = rest;
    if (const size_t at = authority.rfind('@'); at != std::string_view::npos) {
        parts.userInfo = authority.substr(0, at);
        authority.remove_prefix(at + 1);
    }
    // The colons inside an IPv6 address aren't the port's. In "[::1]:8080" the search starts at
    // the bracket at 4 and finds the colon at 5, which gives the port "8080" and, without
    // brackets, the host "::1".
    const size_t afterAddress = authority.starts_with('[') ? std::min(authority.find(']'), authority.size()) : 0;
    const size_t colon = authority.find(':', afterAddress);
    if (colon != std::string_view::npos) parts.port = authority.substr(colon + 1);
    parts.host = authority.substr(0, colon);
    if (parts.host.starts_with('[') && parts.host.ends_with(']')) parts.host = parts.host.substr(1, parts.host.size() - 2);
    return parts;
}

// Decodes once only: "%2541" becomes "%41". What isn't a valid triplet is copied as it stands, and
// so is a plus sign.
static std::string unescaped(std::string_view text) {
    std::string plain;
    for (size_t i = 0; i < text.size(); ++i) {
        unsigned char byte = 0;
        const bool escaped = net::DecodePercentTripletAt(text, i, byte);
        plain += escaped ? char(byte) : text[i];
        if (escaped) i += 2;
    }
    return plain;
}

std::string_view NSURL::scheme() const { return parts().scheme; }
std::string_view NSURL::host() const { return parts().host; }
std::string_view NSURL::pathAsWritten() const { return parts().path; }
std::string_view NSURL::query() const { return parts().query; }
std::string_view NSURL::fragment() const { return parts().fragment; }
bool NSURL::isFileURL() const { return equalIgnoringAsciiCase(scheme(), "file"); }

// Split before unescaping, so that an escaped colon stays part of the name: "a%3Ab:c" is the user
// "a:b" with the password "c".
std::string NSURL::user() const {
    const std::string_view info = parts().userInfo;
    return unescaped(info.substr(0, info.find(':')));
}

std::string NSURL::password() const {
    const std::string_view info = parts().userInfo;
    const size_t colon = info.find(':');
    return colon == std::string_view::npos ? "" : unescaped(info.substr(colon + 1));
}

std::string NSURL::path() const {
    std::string path = unescaped(parts().path);
    // Drops one slash at the end, so "/a/" and "/a" are equal here, but "/" stays. pathAsWritten()
    // keeps the difference.
    if (path.size() > 1 && path.ends_with('/')) path.pop_back();
    return path;
}

std::optional<int> NSURL::port() const {
    const std::string_view port = parts().port;
    return port.empty() ? std::nullopt : std::optional(int(integerFromText(port)));
}

std::string NSURL::description() const {
    const Parts all = parts();
    std::string text = text_.substr(0, text_.find_first_of("?#"));
    if (!all.userInfo.empty()) text.erase(size_t(all.userInfo.data() - text_.data()), all.userInfo.size() + 1);
    return text + (all.query.empty() ? "" : "?…");
}

NSURL NSURL::resolve(std::string_view reference) const {
    const NSURL whole = fromString(reference);
    const bool isRelative =
        whole.host().empty() && !host().empty() && equalIgnoringAsciiCase(whole.scheme(), scheme());  // "http:page.html"
    // A reference that fromString() refuses, for instance because of a space, leaves whole empty
    // and goes on to the net library below. If that fails too, the result is an empty URL.
    if (whole && !whole.scheme().empty() && !isRelative) return whole;
    const std::string escaped = net::PercentEscapeNonASCII(reference);  // a server's own bytes, which need not be UTF-8
    return fromString(net::NSURLTextFromQURL(net::QURL::FromText(text_).ResolveRelative(escaped)).value_or(""));
}

// Needs a URL that has a scheme, since the colon is taken over from the old text. The result isn't
// checked by fromString().
NSURL NSURL::withScheme(std::string_view scheme) const {
    NSURL url;
    url.text_ = std::string(scheme) + text_.substr(parts().scheme.size());
    return url;
}

bool mayShareCredentials(const NSURL& meantFor, const NSURL& with) {
    return net::MayShareCredentials(net::QURL::FromText(meantFor.absoluteString()), net::QURL::FromText(with.absoluteString()));
}

}  // namespace dulm
