/*
 * Finds component boundaries by searching for separator characters and records them as offsets
 * into the text it was given, leading blanks included. The parsers trim the ends, take what stands
 * before the first colon as the scheme, and pass the rest to shared helpers that split an
 * authority from the right and a path from its "#" and "?". The filesystem parser runs one of the
 * other parsers on the text after its scheme and moves the resulting offsets.
 */
#include "net/url/url_parse.h"

#include <algorithm>

#include "net/runtime/numbers.h"
#include "net/runtime/strings.h"
#include "net/url/url_canon.h"

namespace net {

const Component& Parsed::operator[](URLPart part) const {
    // Indexed by URLPart, so the order here must be that of the enum; kURLPartCount is no valid
    // index.
    static constexpr Component Parsed::*parts[] = {&Parsed::scheme, &Parsed::username, &Parsed::password, &Parsed::host,
                                                   &Parsed::port,   &Parsed::path,     &Parsed::query,    &Parsed::ref};
    return this->*parts[part];
}

// The components lie in the text in enum order, so the last one present tells where the text ends.
// For "http:" only the scheme is present: it ends at 4, and its ":" makes 5.
int32_t Parsed::SpecLength() const {
    for (URLPart part : {kRef, kQuery, kPath, kPort, kHost})
        if ((*this)[part].IsPresent()) return (*this)[part].End();
    for (URLPart part : {kPassword, kUsername, kScheme})
        if ((*this)[part].IsPresent()) return (*this)[part].End() + 1;  // and the "@" or ":" after it
    return 0;
}

int32_t Parsed::OffsetBefore(URLPart part, bool include_delimiter) const {
    if (part == kScheme) return scheme.begin;
    for (int later = part; later < kURLPartCount; ++later) {
        const Component& component = (*this)[URLPart(later)];
        if (!component.IsPresent()) continue;
        const bool delimited = later == kPort || later == kQuery || later == kRef;
        return component.begin - (delimited && (later != part || include_delimiter) ? 1 : 0);
    }
    return SpecLength();
}

int32_t CountLeadingSlashes(std::string_view text, int32_t begin) {
    int32_t end = begin;
    while (end < int32_t(text.size()) && IsSlash(text[end])) ++end;
    return end - begin;
}

/// The first place from `begin` on where the character is one of those; the end when there is none.
template <class Predicate>
static int32_t FindWhere(std::string_view text, int32_t begin, Predicate is_wanted) {
    return int32_t(std::find_if(text.begin() + begin, text.end(), is_wanted) - text.begin());
}

constexpr auto EndsAuthority = [](char c) { return IsSlash(c) || c == '?' || c == '#'; };
constexpr auto IsRemovable = [](char c) { return c == '\t' || c == '\n' || c == '\r'; };

static int32_t LeadingBlanks(std::string_view text) {
    return FindWhere(text, 0, [](char c) { return !IsTrimmable(c); });
}

/// Cuts what may be cut at the end and answers where the rest begins, so that positions stay those of the whole text.
static int32_t TrimEnds(std::string_view& text) {
    // The front isn't cut here, because that would move every offset found later. In a text of
    // blanks only, begin equals the size and nothing is removed.
    const int32_t begin = LeadingBlanks(text);
    while (int32_t(text.size()) > begin && IsTrimmable(text.back())) text.remove_suffix(1);
    return begin;
}

std::string_view TrimURL(std::string_view text) {
    const int32_t begin = TrimEnds(text);
    return text.substr(begin);
}

// When there is no colon, the scheme is left as it was. Leading blanks are skipped here, so the
// caller needn't remove them.
bool FindScheme(std::string_view text, Component& scheme) {
    const int32_t begin = LeadingBlanks(text);
    const size_t colon = text.find(':', begin);
    if (colon == std::string_view::npos) return false;
    scheme = Component::Range(begin, colon);
    return true;
}

// The "#" is looked for first, because a "?" after it belongs to the ref: "#a?b" has the ref "a?b"
// and no query. All three components are reset even when there is nothing to split.
void SplitPathQueryRef(std::string_view text, Component all, Parsed& parsed) {
    parsed.path = parsed.query = parsed.ref = {};
    if (!all.IsPresent()) return;
    int64_t end = all.End();
    text = text.substr(0, end);
    if (const size_t hash = text.find('#', all.begin); hash != std::string_view::npos) {
        parsed.ref = Component::Range(hash + 1, end);
        end = hash;
    }
    if (const size_t mark = text.substr(0, end).find('?', all.begin); mark != std::string_view::npos) {
        parsed.query = Component::Range(mark + 1, end);
        end = mark;
    }
    // With nothing before the "?" or "#", the path is absent, not empty.
    if (end > all.begin) parsed.path = Component::Range(all.begin, end);
}

// The first colon divides, so "user:pa:ss" has the password "pa:ss". Without a colon the password
// stays absent; "@host" gives an empty username that is present.
static void ParseUserInfo(std::string_view text, int32_t begin, int32_t end, Parsed& parsed) {
    const size_t colon = text.substr(0, end).find(':', begin);
    parsed.username = Component::Range(begin, std::min<size_t>(colon, end));
    if (colon != std::string_view::npos) parsed.password = Component::Range(colon + 1, end);
}

static void ParseServerInfo(std::string_view text, int32_t begin, int32_t end, Parsed& parsed) {
    if (begin == end) return;
    // The colons of an IPv6 address start no port; without its "]" they run to the end.
    int64_t bracket = text[begin] == '[' ? end : -1, colon = -1;
    // Only a colon after the last "]" starts a port. In "[::1]:80" the bracket is at 4 and the
    // colon at 5, so the port is "80"; in "[::1" the bracket stays at the end, which no colon can
    // pass, and all of it is the host.
    for (int32_t i = begin; i < end; ++i) {
        if (text[i] == ']')
            bracket = i;
        else if (text[i] == ':')
            colon = i;
    }
    if (colon > bracket) {
        parsed.port = Component::Range(colon + 1, end);
        end = int32_t(colon);
    }
    if (end > begin) parsed.host = Component::Range(begin, end);
}

void ParseAuthorityAndPath(std::string_view text, int32_t after_scheme, Parsed& parsed) {
    // Any number of slashes will do, even none: "http:host" has the host "host".
    const int32_t begin = after_scheme + CountLeadingSlashes(text, after_scheme);
    const int32_t end = FindWhere(text, begin, EndsAuthority);
    parsed.username = parsed.password = parsed.host = parsed.port = {};
    if (end > begin) {
        const size_t at = text.substr(0, end).rfind('@');
        // The search runs back over the whole text, so an "@" before the authority must be ruled
        // out. The last one counts: "a@b@c" has the username "a@b".
        const bool user = at != std::string_view::npos && int64_t(at) >= begin;
        if (user) ParseUserInfo(text, begin, int32_t(at), parsed);
        ParseServerInfo(text, user ? int32_t(at) + 1 : begin, end, parsed);
    }
    SplitPathQueryRef(text, end < int32_t(text.size()) ? Component::Range(end, text.size()) : Component(), parsed);
}

Parsed ParseStandardSchemeURL(std::string_view text) {
    Parsed parsed;
    const int32_t begin = TrimEnds(text);
    ParseAuthorityAndPath(text, FindScheme(text, parsed.scheme) ? parsed.scheme.End() + 1 : begin, parsed);
    return parsed;
}

Parsed ParseFileSchemeURL(std::string_view text) {
    Parsed parsed;
    int32_t after_scheme = TrimEnds(text);
    const int32_t size = int32_t(text.size());
    // A text that begins with a slash is a path at once, so the colon in "/foo.c:5" starts no
    // scheme.
    if (after_scheme < size && !IsSlash(text[after_scheme]) && FindScheme(text, parsed.scheme)) after_scheme = parsed.scheme.End() + 1;
    if (after_scheme == size) return parsed;

    const int32_t slashes = CountLeadingSlashes(text, after_scheme);
    int32_t path = after_scheme + std::max(slashes - 1, 0);
    if (slashes == 2) {  // exactly two: a host follows
        const int32_t host = after_scheme + 2;
        // Only a slash ends the host here; a "?" or "#" before it stays in the host.
        path = FindWhere(text, host, IsSlash);
        if (path > host) parsed.host = Component::Range(host, path);
        if (path == size) return parsed;
    }
    SplitPathQueryRef(text, Component::Range(path, size), parsed);
    return parsed;
}

static void Shift(Parsed& parsed, int32_t by) {
    // Absent components keep their default begin, so they still compare equal to Component().
    for (int part = 0; part < kURLPartCount; ++part)
        if (Component& component = parsed[URLPart(part)]; component.IsPresent()) component.begin += by;
}

Parsed ParseFilesystemSchemeURL(std::string_view text) {
    Parsed parsed;
    TrimEnds(text);
    if (!FindScheme(text, parsed.scheme)) return parsed;
    const int32_t inner_begin = parsed.scheme.End() + 1;
    const std::string_view inner_text = text.substr(inner_begin);
    Component inner_scheme;
    // Without an inner scheme, or with nothing after its colon, only the outer scheme is set and
    // inner stays null.
    if (!FindScheme(inner_text, inner_scheme) || inner_scheme.End() + 1 == int32_t(inner_text.size())) return parsed;

    const std::string_view scheme = inner_scheme.In(inner_text);
    Parsed inner;
    if (EqualsLowercaseLiteral(scheme, "file"))
        inner = ParseFileSchemeURL(inner_text);
    else if (!EqualsLowercaseLiteral(scheme, "filesystem") && IsStandardScheme(scheme))
        inner = ParseStandardSchemeURL(inner_text);
    else
        return parsed;
    // The offsets must count from the start of the whole text before the path is divided below,
    // since that search uses the whole text.
    Shift(inner, inner_begin);

    parsed.query = std::exchange(inner.query, {});
    parsed.ref = std::exchange(inner.ref, {});
    // The inner URL keeps the first segment of the path, the kind of storage; the outer one has the rest.
    if (inner.path.IsNonEmpty()) {
        const int32_t end = inner.path.End();
        // The search starts after the first slash, so "/temporary/a/b" divides into "/temporary"
        // and "/a/b". Without a second slash the outer path is present but empty.
        const int32_t cut = FindWhere(text.substr(0, end), inner.path.begin + 1, IsSlash);
        parsed.path = Component::Range(cut, end);
        inner.path = Component::Range(inner.path.begin, cut);
    }
    parsed.inner = std::make_shared<const Parsed>(std::move(inner));
    return parsed;
}

Parsed ParseMailtoSchemeURL(std::string_view text) {
    Parsed parsed;
    int32_t begin = TrimEnds(text);
    if (FindScheme(text, parsed.scheme)) begin = parsed.scheme.End() + 1;
    // A "#" divides nothing here; it stays in the path or the query.
    const size_t mark = text.find('?', begin);
    const int64_t end = std::min(mark, text.size());
    if (mark != std::string_view::npos) parsed.query = Component::Range(mark + 1, text.size());
    if (end > begin) parsed.path = Component::Range(begin, end);
    return parsed;
}

Parsed ParseOpaqueURL(std::string_view text) {
    Parsed parsed;
    int32_t begin = TrimEnds(text);
    if (FindScheme(text, parsed.scheme)) begin = parsed.scheme.End() + 1;
    if (begin < int32_t(text.size())) SplitPathQueryRef(text, Component::Range(begin, text.size()), parsed);
    return parsed;
}

int ParsePortNumber(std::string_view port) {
    if (port.empty()) return kPortUnspecified;
    // Leading zeros go before the length is checked, so "000080" is 80. Five digits at most are
    // left, which an int32_t holds; a port of zeros only ends up empty and gives 0.
    port.remove_prefix(std::min(port.find_first_not_of('0'), port.size()));
    if (port.size() > 5 || !std::all_of(port.begin(), port.end(), IsDecimalDigit)) return kPortInvalid;
    int32_t number = 0;
    ParseInt32(port, number);
    return number <= 65535 ? number : kPortInvalid;
}

std::string_view StripTabsAndNewlines(std::string_view text, std::string& buffer) {
    if (std::none_of(text.begin(), text.end(), IsRemovable)) return text;
    // The result may point into the buffer, which must then outlive it. Characters are appended,
    // so the buffer has to be empty on entry.
    buffer.reserve(text.size());
    std::remove_copy_if(text.begin(), text.end(), std::back_inserter(buffer), IsRemovable);
    return buffer;
}

}  // namespace net
