/*
 * Takes the text of HTTP/1.x messages apart and puts some of it together again: quoted strings,
 * lists, pairs, header blocks, media types and byte ranges. NameValuePairsIterator and
 * ParseBytesRangeHeader both get their pieces from ValuesIterator, which has already trimmed them
 * and dropped the empty ones. NormalizeHeaderBlock first cuts off what LocateStatusLine finds in
 * front of the status line. Order matters where a record is reused: ParseMediaType builds on
 * earlier headers, and ResolveAgainstSize works once per range.
 */
#include "net/http/http_text.h"

#include <algorithm>
#include <numeric>

#include "net/runtime/numbers.h"
#include "net/runtime/time.h"

namespace net {

constexpr std::string_view kLineEnds = "\r\n";
constexpr size_t kMostBytesBeforeStatusLine = 4;

std::string_view TrimLinearWhitespace(std::string_view text) {
    while (!text.empty() && IsLinearWhitespace(text.front())) text.remove_prefix(1);
    while (!text.empty() && IsLinearWhitespace(text.back())) text.remove_suffix(1);
    return text;
}

// At least two characters are needed, or a lone quote would count as both the opening and the
// closing one.
static bool IsInQuotes(std::string_view text) { return text.size() >= 2 && IsQuoteChar(text.front()) && text.back() == text.front(); }

std::string StripQuotes(std::string_view text) {
    if (!IsInQuotes(text)) return std::string(text);
    text = text.substr(1, text.size() - 2);
    std::string inside;
    for (size_t i = 0; i < text.size(); ++i) {
        // The character behind a backslash is taken as it is. A backslash at the very end has
        // nothing to escape and is dropped, so "a\" gives a.
        if (text[i] == '\\' && ++i == text.size()) break;
        inside += text[i];
    }
    return inside;
}

std::string AddQuotes(std::string_view text) {
    std::string quoted = "\"";
    for (const char c : text) {
        if (c == '"' || c == '\\') quoted += '\\';
        quoted += c;
    }
    return quoted + '"';
}

bool ValuesIterator::Next() {
    while (tokens_.Next()) {
        value_ = TrimLinearWhitespace(tokens_.Token());
        if (!value_.empty()) return true;
    }
    return false;
}

bool NameValuePairsIterator::Next() {
    // After a malformed piece this stays false for good. The end of the list gives false too, and
    // IsValid() tells the two apart.
    if (!is_valid_ || !values_.Next()) return false;
    const std::string_view pair = values_.Value();
    const size_t equals = pair.find('=');
    name_ = TrimLinearWhitespace(pair.substr(0, equals));
    // The first equals sign counts even within quotes, so "="b=c gets a lone quote as its name and
    // is refused.
    is_valid_ = equals != pair.npos && !name_.empty() && std::none_of(name_.begin(), name_.end(), IsQuoteChar);
    if (!is_valid_) return false;
    value_ = TrimLinearWhitespace(pair.substr(equals + 1));
    is_quoted_ = IsInQuotes(value_);
    if (!is_quoted_ && !value_.empty() && IsQuoteChar(value_.front())) value_.remove_prefix(1);  // nobody closed it
    return true;
}

bool HeaderLinesIterator::Next() {
    while (lines_.Next()) {
        const std::string_view line = lines_.Token();
        const size_t colon = line.find(':');
        // The colon is tested first: an empty line has none, so front() is never read from it.
        if (colon == line.npos || colon == 0 || IsLinearWhitespace(line.front())) continue;
        name_ = TrimLinearWhitespace(line.substr(0, colon));
        value_ = TrimLinearWhitespace(line.substr(colon + 1));
        return true;
    }
    return false;
}

size_t LocateStatusLine(std::string_view bytes) {
    for (size_t i = 0; i + 4 <= bytes.size() && i <= kMostBytesBeforeStatusLine; ++i)
        if (StartsWithText(bytes.substr(i), "http", MatchCase::kIgnoreAscii)) return i;
    return kNotFound;
}

size_t FindHeaderBlockEnd(std::string_view bytes, size_t start) {
    // Each line feed is tried as the end of the last header line, with an empty line right behind
    // it. In "a\r\n\r\nb" the first one is at 2, and 2 + 3 gives 5, the offset of b.
    for (size_t line_end = bytes.find('\n', start); line_end != kNotFound; line_end = bytes.find('\n', line_end + 1)) {
        const std::string_view next_line = bytes.substr(line_end + 1);
        if (next_line.starts_with('\n')) return line_end + 2;
        if (next_line.starts_with("\r\n")) return line_end + 3;
    }
    return kNotFound;
}

/// Zeros end lines in the result, so none may come from outside.
static void AppendWithoutZeros(std::string_view text, std::string& output) {
    if (text.find('\0') == text.npos)
        output += text;
    else
        std::copy_if(text.begin(), text.end(), std::back_inserter(output), [](char c) { return c != '\0'; });
}

std::string NormalizeHeaderBlock(std::string_view bytes) {
    if (const size_t begin = LocateStatusLine(bytes); begin != kNotFound) bytes.remove_prefix(begin);
    const size_t status_line_size = std::min(bytes.find_first_of(kLineEnds), bytes.size());

    std::string block;
    block.reserve(bytes.size() + 2);
    AppendWithoutZeros(bytes.substr(0, status_line_size), block);
    bool can_be_continued = false;
    for (TextTokenizer lines(bytes.substr(status_line_size), kLineEnds); lines.Next();) {
        const std::string_view line = lines.Token();
        const bool is_indented = IsLinearWhitespace(line.front());
        if (is_indented && can_be_continued) {
            // One space replaces the line end and the indentation. can_be_continued stays true, so
            // "A: b", "  c" and "\td" become "A: b c d".
            block += ' ';
            AppendWithoutZeros(TrimPieceCharacters(line, kLinearWhitespace, kTrimLeading), block);
            continue;
        }
        block += '\0';
        AppendWithoutZeros(line, block);
        const size_t colon = line.find(':');
        // Only an unindented line with a name before its colon can be continued. The flag starts
        // as false, so nothing is joined to the status line either.
        can_be_continued = !is_indented && colon != line.npos && colon > 0;
    }
    // The first zero ends the last line and the second ends the block. Empty input gives just
    // these two.
    return block.append(2, '\0');
}

/// The character set as a parameter gives it, perhaps in quotes or with a comment behind it.
static std::string_view CharsetOfParameter(std::string_view value) {
    if (value.empty() || !IsQuoteChar(value.front())) return value.substr(0, value.find_first_of(" \t;("));
    // Escaped characters are stepped over in pairs, which can carry end past the text, so it is
    // clamped below. If the closing quote is missing, the rest of the value is taken.
    size_t end = 1;
    while (end < value.size() && value[end] != value.front()) end += value[end] == '\\' ? 2 : 1;
    return value.substr(1, std::min(end, value.size()) - 1);
}

void ParseMediaType(std::string_view content_type, MediaType& media_type) {
    const std::string_view trimmed = TrimLinearWhitespace(content_type);
    const std::string_view type = trimmed.substr(0, trimmed.find_first_of(" \t;("));

    std::optional<std::string_view> charset;
    const size_t parameters = std::min(trimmed.find(';', type.size()), trimmed.size());
    for (TextTokenizer tokens(trimmed.substr(parameters), ";", "\""); tokens.Next();) {
        const size_t equals = tokens.Token().find('=');
        if (equals == std::string_view::npos) continue;
        const std::string_view name = TrimLinearWhitespace(tokens.Token().substr(0, equals));
        const std::string_view value = TrimLinearWhitespace(tokens.Token().substr(equals + 1));
        if (EqualsIgnoringAsciiCase(name, "charset")) charset = CharsetOfParameter(value);
        if (EqualsIgnoringAsciiCase(name, "boundary")) media_type.boundary = value;
    }

    if (content_type == "*/*" || type.find('/') == type.npos) return;
    const bool is_same_type = EqualsIgnoringAsciiCase(type, media_type.mime_type);
    if (!is_same_type) media_type.mime_type = lowercaseAscii(type);
    // After "text/html; charset=utf-8", a plain "text/html" stops here and keeps utf-8.
    // "text/plain" goes on and empties the character set, which belonged to the other type.
    if (!charset && (is_same_type || !media_type.had_charset)) return;
    media_type.had_charset = true;
    media_type.charset = lowercaseAscii(charset.value_or(""));
}

static bool ParseBytePosition(std::string_view text, int64_t& position) {
    // The digit check keeps signs out, so "0--1" fails on its "-1". An empty text would pass that
    // check, which is why the caller tests for it first.
    return std::all_of(text.begin(), text.end(), IsDecimalDigit) && ParseInt64(text, position);
}

static bool ParseByteRange(std::string_view text, ByteRange& range) {
    const size_t dash = text.find('-');
    if (dash == text.npos) return false;
    const std::string_view first = TrimLinearWhitespace(text.substr(0, dash));
    const std::string_view second = TrimLinearWhitespace(text.substr(dash + 1));
    if (!first.empty() && !ParseBytePosition(first, range.first)) return false;
    // With nothing before the dash the number counts from the end: "-500" sets suffix_length,
    // while "0-499" sets last.
    if (!second.empty() && !ParseBytePosition(second, first.empty() ? range.suffix_length : range.last)) return false;
    return range.IsWellFormed();
}

bool ParseBytesRangeHeader(std::string_view text, std::vector<ByteRange>& ranges) {
    ranges.clear();
    const size_t equals = text.find('=');
    if (equals == text.npos || !EqualsIgnoringAsciiCase(TrimLinearWhitespace(text.substr(0, equals)), "bytes")) return false;
    // Ranges are collected apart from the result, so a bad one behind good ones leaves the
    // caller's list empty.
    std::vector<ByteRange> parsed;
    for (ValuesIterator specs(text.substr(equals + 1)); specs.Next();)
        if (!ParseByteRange(specs.Value(), parsed.emplace_back())) return false;
    ranges = std::move(parsed);
    return !ranges.empty();
}

std::string ByteRange::RangeHeaderValue() const {
    if (HasSuffix()) return "bytes=-" + std::to_string(suffix_length);
    return "bytes=" + std::to_string(first) + "-" + (HasLast() ? std::to_string(last) : "");
}

bool ByteRange::ResolveAgainstSize(int64_t size) {
    // A negative size returns before the range is marked, so it can still be resolved later. Any
    // other attempt uses it up, even one that fails.
    if (size < 0 || std::exchange(is_resolved, true)) return false;
    const bool is_everything = !HasFirst() && !HasLast() && !HasSuffix();
    if (!is_everything && !IsWellFormed()) return false;
    if (HasSuffix() && size == 0) return false;  // nothing has no end
    if (is_everything || HasSuffix()) {
        // A suffix longer than the resource covers all of it: 500 of 100 bytes gives 100 - 100 =
        // 0. For the whole of an empty resource, last becomes -1.
        first = is_everything ? 0 : size - std::min(suffix_length, size);
        last = size - 1;
        return true;
    }
    if (first >= size) return false;
    last = HasLast() ? std::min(last, size - 1) : size - 1;
    return true;
}

bool IsAnyOfIgnoringCase(std::string_view name, std::initializer_list<std::string_view> names) {
    return std::any_of(names.begin(), names.end(), [&](std::string_view one) { return EqualsIgnoringAsciiCase(name, one); });
}

// Values of these headers can contain commas themselves, as the date "Sun, 06 Nov 1994 08:49:00
// GMT" does, so splitting there would tear them apart.
bool IsSingleValueHeader(std::string_view name) {
    return IsAnyOfIgnoringCase(name, {"date", "expires", "last-modified", "location", "retry-after", "set-cookie", "www-authenticate",
                                      "proxy-authenticate", "strict-transport-security"});
}

bool ValidatorsAreStrong(HttpVersion version, std::string_view etag, const std::string& last_modified, const std::string& date) {
    using namespace std::chrono_literals;
    if (version < HttpVersion::k1_1) return false;
    const size_t slash = etag.find('/');
    // Only a W before the slash makes a tag weak. In "a/b" a quote and an a stand there, so it is
    // strong.
    const bool is_weak = slash != etag.npos && EqualsIgnoringAsciiCase(TrimLinearWhitespace(etag.substr(0, slash)), "w");
    if (!etag.empty() && !is_weak) return true;
    // Whoever changed the resource within the same minute may have left its time as it was.
    Time changed, sent;
    // A date that can't be parsed gives false, and a difference of exactly 60 seconds is enough.
    return Time::Parse(last_modified, false, changed) && Time::Parse(date, false, sent) && sent - changed >= 60s;
}

std::vector<int32_t> StatusCodeBuckets() {
    // Entry 0 keeps its zero, and the other 500 take the codes 100 to 599, matching what
    // StatusCodeBucket returns.
    std::vector<int32_t> buckets(501);
    std::iota(buckets.begin() + 1, buckets.end(), 100);
    return buckets;
}

}  // namespace net
