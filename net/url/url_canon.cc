/*
 * Writes the parts of an already split URL in canonical form into one output and notes where each
 * part lands. The writers of whole URLs, at the end, call those of single parts in the order of
 * the text, since positions are taken from the output's length. Invalid input gives false, but
 * writing goes on where it can, so that a readable text is left. Hosts go the longest way:
 * unescaped, converted to an ASCII name if need be, and only then tried as an IP address.
 */
#include "net/url/url_canon.h"

#include <unicode/uidna.h>

#include <algorithm>

#include "net/runtime/numbers.h"
#include "net/runtime/strings.h"
#include "net/runtime/unicode.h"
#include "net/url/percent_escape.h"
#include "platform/base/fail.h"
#include "platform/base/format.h"

namespace net {

// ---- What may stand where ----

enum CharacterClass : uint8_t { kQueryClass = 1, kUserInfoClass = 2, kIPv4Class = 4, kHexClass = 8, kDecimalClass = 16, kOctalClass = 32 };

// An invalid character is written in its escaped form too, but makes the host fail. A space
// becomes %20 and the host stays valid; a stray "%" becomes %25 and it doesn't.
enum HostRule : uint8_t { kHostInvalid, kHostEscape, kHostPass };
enum PathRule : uint8_t {
    kPathEscape,
    kPathPass,      // as it is; its escaped form stays escaped
    kPathUnescape,  // as it is; its escaped form is unescaped
    kPathInvalid,
};

static constexpr bool IsLetter(int c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }
// The view is made from a literal without its closing NUL, so c = 0 is in no set.
static constexpr bool IsIn(std::string_view set, int c) { return set.find(char(c)) != std::string_view::npos; }

template <class Rule>
static constexpr std::array<uint8_t, 256> Table(Rule rule) {
    std::array<uint8_t, 256> table{};
    for (int c = 0; c < 256; ++c) table[c] = rule(c);
    return table;
}

// One byte holds all classes as bits. "%" passes in queries and user info, so what is escaped
// already isn't escaped again. ":", "/" and "@" are missing from user info and "#" from queries,
// as they would end the part early. "x" may stand in an IPv4 address but is no hex digit.
static constexpr auto kClasses = Table([](int c) -> uint8_t {
    if (c <= ' ' || c >= 0x7F) return 0;
    const bool digit = IsDecimalDigit(char(c)), hex = IsHexDigit(char(c));
    int classes = 0;
    if (!IsIn("\"#'<>", c)) classes |= kQueryClass;
    if (digit || IsLetter(c) || IsIn("!$%&()*+,-._~", c)) classes |= kUserInfoClass;
    if (hex || IsIn(".Xx", c)) classes |= kIPv4Class;
    if (hex) classes |= kHexClass;
    if (digit) classes |= kDecimalClass;
    if (c >= '0' && c <= '7') classes |= kOctalClass;
    return uint8_t(classes);
});

// Brackets and colons pass here so that an IPv6 literal gets as far as CanonIPAddress, which
// refuses them anywhere else. Bytes from 0x80 on are never looked up: AppendSimpleHost takes them
// out first.
static constexpr auto kHostRules = Table([](int c) -> uint8_t {
    if (c < ' ' || c >= 0x7F || IsIn("%/;?\\^~", c)) return kHostInvalid;
    return IsDecimalDigit(char(c)) || IsLetter(c) || IsIn("+-.:[]_", c) ? kHostPass : kHostEscape;
});

// %41 becomes "A", but %2F stays, since a "/" unescaped would split a segment in two. "%" itself
// falls under kPathEscape, which stops the copying in CanonPartialPath so that the triplet can be
// looked at.
static constexpr auto kPathRules = Table([](int c) -> uint8_t {
    if (c == 0) return kPathInvalid;
    if (c < 0x80 && (IsDecimalDigit(char(c)) || IsLetter(c) || IsIn("-_~.", c))) return kPathUnescape;
    return c < 0x80 && IsIn("!$&'()*+,/:;=@[]", c) ? kPathPass : kPathEscape;
});

// The cast matters where char is signed: a byte from 0x80 on would be a negative index.
static bool IsOfClass(char c, CharacterClass wanted) { return kClasses[static_cast<unsigned char>(c)] & wanted; }
static bool IsASCII(char c) { return static_cast<unsigned char>(c) < 0x80; }

bool IsSchemeCharacter(char c) { return IsASCII(c) && (IsLetter(c) || IsDecimalDigit(c) || IsIn("+-.", c)); }

bool IsStandardScheme(std::string_view scheme) {
    constexpr std::string_view standard[] = {"http", "https", "file", "ftp", "gopher", "ws", "wss", "filesystem"};
    return std::any_of(std::begin(standard), std::end(standard), [&](auto one) { return EqualsLowercaseLiteral(scheme, one); });
}

// Compares exactly, so the scheme must be in lower case already. -1 stands for schemes without a
// default, such as file.
int DefaultPortOfScheme(std::string_view scheme) {
    constexpr std::pair<std::string_view, int> ports[] = {{"http", 80},   {"https", 443}, {"ftp", 21},
                                                          {"gopher", 70}, {"ws", 80},     {"wss", 443}};
    for (auto& [name, port] : ports)
        if (scheme == name) return port;
    return -1;
}

// ---- Writing ----

void CanonicalizerOutput::AppendEscaped(unsigned char byte) {
    // A triplet is written whole or not at all; half of one would read as a stray "%".
    if (Fits(3)) AppendPercentTriplet(byte, text_);
}

void CanonicalizerOutput::AppendEscapedUTF8(char32_t code_point) {
    std::string bytes;
    AppendCodePoint(code_point, bytes);
    for (unsigned char byte : bytes) AppendEscaped(byte);
}

/// Refuses the code points that stand for no character, too.
static bool ReadURLCodePoint(std::string_view text, size_t& index, char32_t& c) {
    // The mask catches the last two code points of every plane, such as U+FFFE and U+1FFFF. What
    // is refused is replaced by U+FFFD, which ends up as %EF%BF%BD when escaped. The callers'
    // loops count on the index moving on even then.
    const bool valid = ReadCodePoint(text, index, c) && !(c >= 0xFDD0 && c <= 0xFDEF) && (c & 0xFFFE) != 0xFFFE;
    if (!valid) c = 0xFFFD;
    return valid;
}

/// Copies what the predicate accepts; the rest is escaped, as UTF-8 where it isn't ASCII. False when something wasn't valid.
template <class Accepts>
static bool AppendEscapingOthers(std::string_view text, CanonicalizerOutput& output, Accepts accepts) {
    bool valid = true;
    for (size_t i = 0; i < text.size();) {
        // The predicate sees single bytes. Those passed in here all refuse bytes from 0x80 on, so
        // a run stops before the first byte of a longer character and the code point is read
        // whole.
        size_t run = i;
        while (run < text.size() && accepts(text[run])) ++run;
        output.Append(text.substr(i, run - i));
        if ((i = run) == text.size()) break;
        char32_t c;
        valid &= ReadURLCodePoint(text, i, c);
        output.AppendEscapedUTF8(c);
    }
    return valid;
}

// Drops the answer about validity: broken UTF-8 in a query or in user info turns into an escaped
// U+FFFD but doesn't make the URL invalid.
static void AppendEscapedByClass(std::string_view text, CharacterClass allowed, CanonicalizerOutput& output) {
    AppendEscapingOthers(text, output, [=](char c) { return IsOfClass(c, allowed); });
}

/// Shows broken input so that it can be read.
static void AppendInvalidText(std::string_view text, CanonicalizerOutput& output) {
    AppendEscapingOthers(text, output, [](char c) { return c > ' ' && c < 0x7F; });
}

/// The path of URLs that have no structure: only control characters and what isn't ASCII changes.
static bool AppendOpaqueText(std::string_view text, CanonicalizerOutput& output) {
    return AppendEscapingOthers(text, output, [](char c) { return IsASCII(c) && c >= ' '; });
}

// A part that is absent stays without a value, while one that is present but empty gets an empty
// text. CanonQuery and CanonRef need the difference to keep the "?" of "/a?".
URLComponentSources::URLComponentSources(std::string_view text, const Parsed& parsed) : inner_text(text), inner(parsed.inner) {
    for (int part = 0; part < kURLPartCount; ++part)
        if (const Component component = parsed[URLPart(part)]; component.IsPresent()) parts[part] = component.In(text);
}

// ---- Scheme, user, port ----

bool CanonScheme(ComponentSource source, CanonicalizerOutput& output, Component& scheme) {
    const int32_t begin = output.Length();
    const std::string_view text = source.value_or("");
    bool valid = true;
    for (size_t i = 0; i < text.size();) {
        const char c = text[i];
        // The first character has to be a letter: "1a" is written as "%31a" and is invalid.
        if (i == 0 ? IsASCII(c) && IsLetter(c) : IsSchemeCharacter(c)) {
            output.Append(ToLowerAscii(c));
            ++i;
            continue;
        }
        valid = false;
        // Copied, not escaped, so that a scheme shown with escapes doesn't gain a further %25 each
        // time it is canonicalized. It is invalid all the same.
        if (c == '%') {
            output.Append(c);
            ++i;
        } else {
            char32_t code_point;
            ReadURLCodePoint(text, i, code_point);
            output.AppendEscapedUTF8(code_point);
        }
    }
    // Measured before the colon is written, as the component doesn't include it.
    scheme = Component::Range(begin, output.Length());
    output.Append(':');
    return valid;
}

void CanonUserInfo(ComponentSource username, ComponentSource password, CanonicalizerOutput& output, Parsed& parsed) {
    parsed.username = parsed.password = {};
    const std::string_view name = username.value_or(""), secret = password.value_or("");
    // Nothing is written for "@" or ":@", so a URL with empty user info equals the one without.
    // "user:@" loses its colon likewise. A password alone keeps its place as ":secret@", with a
    // username that is present and empty.
    if (name.empty() && secret.empty()) return;
    const int32_t begin = output.Length();
    AppendEscapedByClass(name, kUserInfoClass, output);
    parsed.username = Component::Range(begin, output.Length());
    if (!secret.empty()) {
        output.Append(':');
        const int32_t after_colon = output.Length();
        AppendEscapedByClass(secret, kUserInfoClass, output);
        parsed.password = Component::Range(after_colon, output.Length());
    }
    output.Append('@');
}

bool CanonPort(ComponentSource source, int default_port, CanonicalizerOutput& output, Component& port) {
    port = {};
    const int number = ParsePortNumber(source.value_or(""));
    // A port left out and the scheme's own one have to give the same text: ":80" vanishes after
    // http but stays after https.
    if (number == kPortUnspecified || number == default_port) return true;
    output.Append(':');
    const int32_t begin = output.Length();
    // The text is kept behind the colon to be shown. Reading *source relies on ParsePortNumber not
    // calling an empty text invalid, since an absent port comes in as one.
    if (number == kPortInvalid)
        AppendInvalidText(*source, output);
    else
        output.Append(std::to_string(number));
    port = Component::Range(begin, output.Length());
    return number != kPortInvalid;
}

// ---- Host ----

/// Unescapes, writes letters in lower case and escapes what needs it. What isn't ASCII is copied, and noted.
static bool AppendSimpleHost(std::string_view host, CanonicalizerOutput& output, bool& is_ascii) {
    bool valid = true;
    is_ascii = true;
    for (size_t i = 0; i < host.size(); ++i) {
        unsigned char c = static_cast<unsigned char>(host[i]);
        if (c == '%') {
            // Decodes just once. "%2541" gives a "%", which is written as %25 and makes the host
            // invalid, and then "41"; it never becomes "A". The loop's own step makes up the third
            // character of the triplet.
            if (DecodePercentTripletAt(host, i, c))
                i += 2;
            else
                c = '%';  // which no host can have
        }
        // Such a byte may have stood there as it is or come from an escape like %C3. It is copied
        // raw because the conversion of names needs UTF-8; whether it is valid UTF-8 is left to
        // AppendHost.
        if (c >= 0x80) {
            is_ascii = false;
            output.Append(char(c));
        } else if (kHostRules[c] == kHostPass) {
            output.Append(ToLowerAscii(char(c)));
        } else {
            output.AppendEscaped(c);
            valid &= kHostRules[c] != kHostInvalid;
        }
    }
    return valid;
}

static const UIDNA& InternationalNames() {
    // Opened at the first call and kept from then on. Being a local static, it is opened only once
    // even when several threads come first together.
    static const UIDNA* const names = [] {
        UErrorCode error = U_ZERO_ERROR;
        const UIDNA* opened = uidna_openUTS46(UIDNA_CHECK_BIDI, &error);
        if (U_FAILURE(error)) dulm::fail("failed to open UTS46 data with error: " + std::to_string(error));
        return opened;
    }();
    return *names;
}

/// A name of more than 253 characters is none in the end, but with accents enough it takes minutes to find that out.
constexpr size_t kLongestNameToConvert = 8192;

static bool ConvertToASCIIName(std::string_view name, std::string& ascii) {
    // The limit also keeps the sizes well within int32_t for the casts below.
    if (name.size() > kLongestNameToConvert) return false;
    ascii.resize(std::max<size_t>(256, name.size()));
    for (;;) {
        UErrorCode error = U_ZERO_ERROR;
        UIDNAInfo info = UIDNA_INFO_INITIALIZER;
        const int32_t length = uidna_nameToASCII_UTF8(&InternationalNames(), name.data(), int32_t(name.size()), ascii.data(),
                                                      int32_t(ascii.size()), &info, &error);
        // ICU gives the full length even when the buffer is too small, so the second round has one
        // that fits. The comparison must come before the resize, which changes the size it looks
        // at. A result that fits exactly, without room for a NUL, is only a warning to ICU.
        const bool fits = length <= int32_t(ascii.size());
        ascii.resize(length);
        if (info.errors || (U_FAILURE(error) && error != U_BUFFER_OVERFLOW_ERROR)) return false;
        if (fits) return true;
    }
}

// Writes the ASCII form of a name. The result of the conversion goes through AppendSimpleHost
// again, which decodes escapes that have come forth and refuses characters no host can have; a
// byte that isn't ASCII is refused here through is_ascii. On failure part of a host may be left in
// the output, and AppendHost cuts it off.
static bool AppendInternationalHost(std::string_view host, CanonicalizerOutput& output) {
    std::string escaped, ascii;
    CanonicalizerOutput escaped_output(escaped);
    bool is_ascii;
    // The answer can be ignored, since AppendHost passes on only what was valid. Escapes written
    // in the first round, such as %20, are decoded and come out the same.
    AppendSimpleHost(host, escaped_output, is_ascii);
    // The conversion can bring forth escapes, from the wide forms of their characters.
    return ConvertToASCIIName(escaped, ascii) && AppendSimpleHost(ascii, output, is_ascii) && is_ascii;
}

static bool IsValidURLText(std::string_view text) {
    char32_t c;
    for (size_t i = 0; i < text.size();)
        if (!ReadURLCodePoint(text, i, c)) return false;
    return true;
}

static bool AppendHost(std::string_view host, CanonicalizerOutput& output) {
    const int32_t begin = output.Length();
    bool is_ascii;
    const bool valid = AppendSimpleHost(host, output, is_ascii);
    if (is_ascii) return valid;

    // A copy, because the text is about to be cut from the output it would be read from. From here
    // on "B\xC3\xBCcher.example", already in lower case, becomes "xn--bcher-kva.example".
    const std::string unescaped(output.From(begin));
    output.CutBackTo(begin);
    if (valid && IsValidURLText(unescaped) && AppendInternationalHost(unescaped, output)) return true;
    // A failed conversion may have written something. The readable form replaces it, with the
    // unescaped bytes as triplets again.
    output.CutBackTo(begin);
    AppendInvalidText(unescaped, output);
    return false;
}

HostCanonInfo CanonHostVerbose(ComponentSource source, CanonicalizerOutput& output) {
    HostCanonInfo info;
    // An empty host is left to the callers: CanonStandardURL refuses it, CanonFileURL does without
    // one.
    if (source.value_or("").empty()) return info;
    const int32_t begin = output.Length();
    if (AppendHost(*source, output)) {
        std::string address;
        CanonicalizerOutput address_output(address);
        info = CanonIPAddress(output.From(begin), address_output);
        if (info.IsIPAddress()) {
            output.CutBackTo(begin);
            output.Append(address);
        }
    } else {
        info.family = HostFamily::kBroken;
    }
    // Replaces the range CanonIPAddress has set, which counts within the separate address text.
    info.host = Component::Range(begin, output.Length());
    return info;
}

bool CanonHost(ComponentSource source, CanonicalizerOutput& output, Component& host) {
    const HostCanonInfo info = CanonHostVerbose(source, output);
    host = info.host;
    return info.family != HostFamily::kBroken;
}

std::string CanonicalizeHostName(std::string_view host, HostCanonInfo& info) {
    std::string canonical;
    CanonicalizerOutput output(canonical);
    info = CanonHostVerbose(host, output);
    // The empty string stands for a broken host, for one that is too long and for an empty one;
    // the family in info tells a broken host from the others.
    return info.family == HostFamily::kBroken || output.Overflowed() ? "" : canonical;
}

// ---- IP addresses ----

static HostFamily ParseIPv4Number(std::string_view text, uint64_t& value) {
    int base = 10;
    CharacterClass digits = kDecimalClass;
    // "0x10" is 16, "010" is 8 and "08" is no number at all, so the host is taken for a name. A
    // single "0" stays decimal, and "0x" with nothing after it counts as 0.
    if (text.starts_with("0x") || text.starts_with("0X")) {
        text.remove_prefix(2);
        base = 16, digits = kHexClass;
    } else if (text.size() > 1 && text[0] == '0') {
        base = 8, digits = kOctalClass;
    }
    if (!std::all_of(text.begin(), text.end(), [=](char c) { return IsOfClass(c, digits); })) return HostFamily::kNeutral;
    value = 0;
    // Checked after each digit, so the value stays small enough for 64 bits however long the text
    // is.
    for (char c : text)
        if ((value = value * base + HexDigitValue(c)) > UINT32_MAX) return HostFamily::kBroken;
    return HostFamily::kIPv4;
}

// Tells a name (kNeutral) from an address that is out of range (kBroken). The bytes of the address
// count only with kIPv4, as some may be written before a failure shows.
HostFamily ParseIPv4Literal(std::string_view host, uint8_t address[4], int& component_count) {
    component_count = 0;
    if (!std::all_of(host.begin(), host.end(), [](char c) { return IsOfClass(c, kIPv4Class); })) return HostFamily::kNeutral;
    // One dot at the end is allowed, as in "1.2.3.4."; with two, an empty part is left and the
    // host is a name.
    if (host.ends_with('.')) host.remove_suffix(1);
    uint64_t values[4];
    bool broken = false;
    for (size_t from = 0, to; from <= host.size(); from = to + 1) {
        to = std::min(host.find('.', from), host.size());
        if (to == from || component_count == 4) return HostFamily::kNeutral;
        const HostFamily kind = ParseIPv4Number(host.substr(from, to - from), values[component_count++]);
        if (kind == HostFamily::kNeutral) return kind;
        // Only noted, since a later part can still show that this is a name: "4294967296.a" has a
        // first number that is too large, but "a" is no decimal number.
        broken |= kind == HostFamily::kBroken;
    }
    if (broken) return HostFamily::kBroken;

    uint64_t last = values[component_count - 1];
    for (int i = 0; i < component_count - 1; ++i) {
        if (values[i] > 255) return HostFamily::kBroken;
        address[i] = uint8_t(values[i]);
    }
    for (int i = 3; i >= component_count - 1; --i, last >>= 8) address[i] = uint8_t(last);
    return last ? HostFamily::kBroken : HostFamily::kIPv4;
}

bool ParseIPv6Literal(std::string_view bracketed, uint8_t address[16]) {
    if (bracketed.size() < 3 || bracketed.front() != '[' || bracketed.back() != ']') return false;
    const std::string_view text = bracketed.substr(1, bracketed.size() - 2);

    std::string groups, ipv4;  // as bytes of the address
    // Where the "::" stood, as an index into groups. The zeros go in there once it is known how
    // many are missing.
    size_t contraction = std::string::npos;
    for (size_t i = 0; i < text.size();) {
        if (text.substr(i).starts_with("::")) {
            if (contraction != std::string::npos) return false;
            contraction = groups.size();
            i += 2;
            continue;
        }
        // Steps over the colon between two groups. After "::" the character before is a colon
        // already, so the group begins at once. "1:" fails because nothing follows.
        if (i > 0 && text[i - 1] != ':') {  // after a group, one colon and something more
            if (text[i] != ':' || ++i == text.size()) return false;
        }
        const size_t end = std::min(text.find(':', i), text.size());
        const std::string_view group = text.substr(i, end - i);
        if (!std::all_of(group.begin(), group.end(), IsHexDigit)) {
            uint8_t embedded[4];
            int count;
            if (ParseIPv4Literal(text.substr(i), embedded, count) != HostFamily::kIPv4) return false;
            ipv4.assign(embedded, embedded + 4);
            break;
        }
        uint32_t value;
        // The loop relies on HexStringToUInt32 refusing an empty group: "[:1]" comes here with
        // one, and i would never move on.
        if (group.size() > 4 || !HexStringToUInt32(group, value)) return false;
        (groups += char(value >> 8)) += char(value);
        i = end;
    }
    const size_t size = groups.size() + ipv4.size();
    if (contraction != std::string::npos) {
        // At 14 bytes there is still one group for "::" to stand for; with more it would stand for
        // nothing. "::1" has 2 bytes and gets 14 zeros in front.
        if (size > 14) return false;
        groups.insert(contraction, 16 - size, '\0');
    } else if (size != 16) {
        return false;
    }
    groups += ipv4;
    std::copy(groups.begin(), groups.end(), address);
    return true;
}

void AppendIPv4Address(const uint8_t address[4], CanonicalizerOutput& output) {
    for (int i = 0; i < 4; ++i) {
        if (i > 0) output.Append('.');
        output.Append(std::to_string(address[i]));
    }
}

void AppendIPv6Address(const uint8_t address[16], CanonicalizerOutput& output) {
    const auto group = [&](int i) { return address[2 * i] << 8 | address[2 * i + 1]; };
    int longest = 0, contracted = 8;  // the first of the longest runs of zeros, if there are two at least
    for (int i = 0; i < 8; ++i) {
        int end = i;
        while (end < 8 && !group(end)) ++end;
        // A single zero group isn't contracted, and of runs of the same length the first wins:
        // 2001:db8:0:0:1:0:0:1 becomes 2001:db8::1:0:0:1. With no such run contracted stays 8,
        // which the writing loop never reaches.
        if (end - i > std::max(longest, 1)) longest = end - i, contracted = i;
        i = std::max(i, end - 1);
    }
    for (int i = 0; i < 8;) {
        if (i == contracted) {
            output.Append("::");
            i += longest;
            continue;
        }
        // The "::" has brought the colon for the group after it.
        if (i > 0 && i != contracted + longest) output.Append(':');
        output.Append(dulm::format("%x", group(i++)));
    }
}

// Writes nothing for a name, which the caller then keeps as it is. IPv6 is tried only if the text
// isn't IPv4, whether good or broken. Brackets or colons left over, as in "a:b" or "[1::2::3]",
// make the host broken, since no name has them.
HostCanonInfo CanonIPAddress(std::string_view host, CanonicalizerOutput& output) {
    HostCanonInfo info;
    const int32_t begin = output.Length();
    info.family = ParseIPv4Literal(host, info.address.data(), info.ipv4_components);
    if (info.family == HostFamily::kIPv4) {
        AppendIPv4Address(info.address.data(), output);
    } else if (info.family == HostFamily::kNeutral) {
        if (ParseIPv6Literal(host, info.address.data())) {
            info.family = HostFamily::kIPv6;
            output.Append('[');
            AppendIPv6Address(info.address.data(), output);
            output.Append(']');
        } else if (host.find_first_of("[]:") != std::string_view::npos) {
            info.family = HostFamily::kBroken;
        }
    }
    if (info.IsIPAddress()) info.host = Component::Range(begin, output.Length());
    return info;
}

// ---- Path, query, ref ----

/// How many characters a dot takes at the position: 1, 3 when it is escaped, 0 when there is none.
static size_t DotAt(std::string_view text, size_t position) {
    unsigned char byte;
    if (position < text.size() && text[position] == '.') return 1;
    return DecodePercentTripletAt(text, position, byte) && byte == '.' ? 3 : 0;
}

static bool EndsSegment(std::string_view text, size_t position) { return position == text.size() || IsSlash(text[position]); }

/// From after one slash back to after the one before, but never past the beginning of the path.
static void RemoveLastSegment(int32_t path_begin, CanonicalizerOutput& output) {
    // The search starts before the closing slash: "/a/b/" becomes "/a/", and "/" stays. Without an
    // earlier slash npos turns into -1, and the cut falls on path_begin.
    const std::string_view path = output.From(path_begin);
    if (path.size() > 1) output.CutBackTo(path_begin + int32_t(path.rfind('/', path.size() - 2)) + 1);
}

/// Whether the text ends in a "%" that starts no triplet yet: a digit unescaped after it would make one of it.
static bool EndsInOpenTriplet(std::string_view text) {
    const size_t size = text.size();
    return (size > 0 && text[size - 1] == '%') || (size > 1 && text[size - 2] == '%' && IsHexDigit(text[size - 1]));
}

// What already stands between path_begin and the end of the output belongs to the path, so ".."
// can take it away as well.
bool CanonPartialPath(std::string_view source, int32_t path_begin, CanonicalizerOutput& output) {
    // Dots are held back although the table lets them pass, because each may begin a "." or ".."
    // segment.
    const auto passes = [&](char c) {
        return c != '.' &&
               (kPathRules[static_cast<unsigned char>(c)] == kPathPass || kPathRules[static_cast<unsigned char>(c)] == kPathUnescape);
    };
    bool valid = true;
    for (size_t i = 0; i < source.size();) {
        size_t run = i;
        while (run < source.size() && passes(source[run])) ++run;
        output.Append(source.substr(i, run - i));
        if ((i = run) == source.size()) break;

        if (const size_t dot = DotAt(source, i)) {
            i += dot;
            const size_t second = DotAt(source, i);
            // Only a dot right after a slash can begin such a segment; the one in "a.b" is simply
            // written.
            if (!output.From(path_begin).ends_with('/')) {
                output.Append('.');
            } else if (EndsSegment(source, i)) {
                // Skips the slash after the dot, as the output ends in one already: "/a/./b"
                // becomes "/a/b".
                i += i < source.size();
            } else if (second && EndsSegment(source, i + second)) {
                // For "/a/b/../c" the output is "/a/b/" here and is cut to "/a/", to which "c" is
                // added. An escaped dot counts too, so "%2E%2E" does the same.
                i += second;
                i += i < source.size();
                RemoveLastSegment(path_begin, output);
            } else {
                output.Append('.');
            }
            continue;
        }

        const char c = source[i];
        unsigned char byte;
        if (c == '\\') {
            output.Append('/');
        } else if (c != '%') {
            // Escapes bytes, not code points. Broken UTF-8 thus keeps its bytes and the path stays
            // valid, while in a query it would become U+FFFD. Only NUL makes the path invalid,
            // here as in its escaped form below.
            output.AppendEscaped(static_cast<unsigned char>(c));
            valid &= c != '\0';
        } else if (!DecodePercentTripletAt(source, i, byte)) {
            output.Append('%');
        } else {
            // "%%341" stays as it is: with %34 unescaped it would end in "%41", and canonicalizing
            // it again would give an "A". A triplet that stays is copied with its digits in the
            // case they had.
            if (kPathRules[byte] == kPathUnescape && !(IsHexDigit(char(byte)) && EndsInOpenTriplet(output.From(path_begin))))
                output.Append(char(byte));
            else
                output.Append(source.substr(i, 3));
            valid &= byte != 0;
            i += 2;
        }
        ++i;
    }
    return valid;
}

bool CanonPath(ComponentSource source, CanonicalizerOutput& output, Component& path) {
    const int32_t begin = output.Length();
    const std::string_view text = source.value_or("");
    // The slash must be there first, because dots are judged by the slash before them: "../a"
    // becomes "/a".
    if (text.empty() || !IsSlash(text[0])) output.Append('/');
    const bool valid = CanonPartialPath(text, begin, output);
    path = Component::Range(begin, output.Length());
    return valid;
}

void CanonQuery(ComponentSource source, CanonicalizerOutput& output, Component& query) {
    query = {};
    if (!source) return;
    output.Append('?');
    const int32_t begin = output.Length();
    AppendEscapedByClass(*source, kQueryClass, output);
    query = Component::Range(begin, output.Length());
}

void CanonRef(ComponentSource source, CanonicalizerOutput& output, Component& ref) {
    ref = {};
    if (!source) return;
    output.Append('#');
    const int32_t begin = output.Length();
    for (size_t i = 0; i < source->size();) {
        const char c = (*source)[i];
        if (IsASCII(c)) {
            ++i;
            // NUL is dropped and other control characters are escaped. Spaces stay, and so does
            // what isn't ASCII, written as UTF-8; broken bytes become U+FFFD without making the
            // URL invalid.
            if (c >= ' ')
                output.Append(c);
            else if (c)
                output.AppendEscaped(static_cast<unsigned char>(c));
        } else {
            char32_t code_point;
            ReadURLCodePoint(*source, i, code_point);
            std::string bytes;
            AppendCodePoint(code_point, bytes);
            output.Append(bytes);
        }
    }
    ref = Component::Range(begin, output.Length());
}

// ---- Whole URLs ----

bool CanonStandardURL(const URLComponentSources& sources, CanonicalizerOutput& output, Parsed& parsed) {
    parsed = {};
    bool valid = CanonScheme(sources[kScheme], output, parsed.scheme);
    const bool has_authority =
        sources[kUsername] || sources[kPassword] || !sources[kHost].value_or("").empty() || sources[kPort].has_value();
    if (has_authority) {
        if (sources[kScheme]) output.Append("//");
        CanonUserInfo(sources[kUsername], sources[kPassword], output, parsed);
        // &= has no short cut, so the parts after an invalid one are written too. A user or port
        // without a host gets this far and fails at the next line.
        valid &= CanonHost(sources[kHost], output, parsed.host);
        valid &= parsed.host.IsNonEmpty();
        // Takes the scheme from the output, where it is in lower case, as DefaultPortOfScheme
        // needs it.
        const int default_port = DefaultPortOfScheme(parsed.scheme.In(output.View()));
        valid &= CanonPort(sources[kPort], default_port, output, parsed.port);
    } else {
        valid = false;
    }
    if (sources[kPath] || has_authority || sources[kQuery] || sources[kRef]) valid &= CanonPath(sources[kPath], output, parsed.path);
    CanonQuery(sources[kQuery], output, parsed.query);
    CanonRef(sources[kRef], output, parsed.ref);
    return valid;
}

void CollapseLeadingSlashes(int32_t path_begin, CanonicalizerOutput& output) {
    const std::string path(output.From(path_begin));
    if (!path.starts_with("//")) return;
    output.CutBackTo(path_begin);
    // Keeps the last of the slashes: "///a" gives "/a". In a path of nothing but slashes npos is
    // brought down to the size, and "/" is left.
    output.Append(std::string_view(path).substr(std::min(path.find_first_not_of('/'), path.size()) - 1));
}

bool CanonFileURL(const URLComponentSources& sources, CanonicalizerOutput& output, Parsed& parsed) {
    parsed = {};
    parsed.scheme = {output.Length(), 4};
    output.Append("file://");
    bool valid = CanonHost(sources[kHost], output, parsed.host);
    valid &= CanonPath(sources[kPath], output, parsed.path);
    // Only without a host; after one, double slashes stay. The path is measured again because its
    // end has moved.
    if (!parsed.host.IsNonEmpty()) {
        CollapseLeadingSlashes(parsed.path.begin, output);
        parsed.path = Component::Range(parsed.path.begin, output.Length());
    }
    CanonQuery(sources[kQuery], output, parsed.query);
    CanonRef(sources[kRef], output, parsed.ref);
    return valid;
}

bool CanonFilesystemURL(const URLComponentSources& sources, CanonicalizerOutput& output, Parsed& parsed) {
    parsed = {};
    parsed.scheme = {output.Length(), 10};
    output.Append("filesystem:");
    // Only "filesystem:" has been written by now. Past this line the inner scheme has a value, so
    // it can be read without asking.
    if (!sources.inner || !sources.inner->scheme.IsPresent()) return false;

    const URLComponentSources inner_sources(sources.inner_text, *sources.inner);
    const std::string_view inner_scheme = *inner_sources[kScheme];
    Parsed inner;
    bool valid;
    // An inner file URL is written without its host, which isn't looked at.
    if (EqualsLowercaseLiteral(inner_scheme, "file")) {
        inner.scheme = {output.Length(), 4};
        output.Append("file://");
        valid = CanonPath(inner_sources[kPath], output, inner.path);
    } else if (IsStandardScheme(inner_scheme)) {
        valid = CanonStandardURL(inner_sources, output, inner);
    } else {
        return false;
    }
    // The kind of storage must be there, and still be there once dots are gone.
    valid &= inner.path.len > 1;
    valid &= CanonPath(sources[kPath], output, parsed.path);
    CanonQuery(sources[kQuery], output, parsed.query);
    CanonRef(sources[kRef], output, parsed.ref);
    // Handed on only if everything was valid. Its positions count from the beginning of the whole
    // output, not of the inner URL.
    if (valid) parsed.inner = std::make_shared<const Parsed>(std::move(inner));
    return valid;
}

bool CanonMailtoURL(const URLComponentSources& sources, CanonicalizerOutput& output, Parsed& parsed) {
    parsed = {};
    parsed.scheme = {output.Length(), 6};
    output.Append("mailto:");
    bool valid = true;
    // "mailto:" alone is valid and has no path. Host and ref are not written.
    if (sources[kPath]) {
        const int32_t begin = output.Length();
        valid = AppendOpaqueText(*sources[kPath], output);
        parsed.path = Component::Range(begin, output.Length());
    }
    CanonQuery(sources[kQuery], output, parsed.query);
    return valid;
}

bool CanonOpaqueURL(const URLComponentSources& sources, CanonicalizerOutput& output, Parsed& parsed) {
    parsed = {};
    bool valid = CanonScheme(sources[kScheme], output, parsed.scheme);
    // The order is that of the text, and each separator stays outside its component. Query and ref
    // are treated differently from those of CanonQuery and CanonRef: quotes stay in the query, the
    // ref is escaped where it isn't ASCII, and broken UTF-8 makes the URL invalid.
    for (auto [part, separator] : {std::pair(kPath, ""), std::pair(kQuery, "?"), std::pair(kRef, "#")}) {
        if (!sources[part]) continue;
        output.Append(separator);
        const int32_t begin = output.Length();
        valid &= AppendOpaqueText(*sources[part], output);
        parsed[part] = Component::Range(begin, output.Length());
    }
    return valid;
}

}  // namespace net
