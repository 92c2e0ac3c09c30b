/*
 * Parses a response's status line and headers into one normalised text and answers questions about
 * it, such as connection reuse, body length and cache freshness. raw_text_ holds the lines, each
 * ended by a zero, with one more zero behind them; parsed_ holds offsets into it, one entry for
 * each value, so the two must change together. Most changes build a new text and send it through
 * ParseRawHeaders again, while AppendHeaderLine extends both in place.
 */
#include "net/http/http_response_headers.h"

#include <algorithm>

#include "net/http/header_logging.h"
#include "net/http/http_text.h"
#include "net/runtime/logging.h"
#include "net/runtime/metrics/histogram_site.h"
#include "net/runtime/numbers.h"
#include "net/runtime/strings.h"
#include "net/url/percent_escape.h"

using namespace std::chrono_literals;

namespace net {

const HistogramSite kResponseCode = HistogramSite::Custom("Net.HttpResponseCode", StatusCodeBuckets());

// The length is given because a view made from the bare literal would stop at the zero and be
// empty.
constexpr std::string_view kLineEnd{"\0", 1};

// Reading.

HttpResponseHeaders::HttpResponseHeaders(std::string_view raw_text) {
    ParseRawHeaders(raw_text);
    // Only this constructor counts the status code; LoadFromPickle parses without counting.
    kResponseCode.Add(StatusCodeBucket(response_code_));
}

bool HttpResponseHeaders::LoadFromPickle(PickleReader& reader, std::shared_ptr<HttpResponseHeaders>& headers) {
    std::string_view text;
    if (!reader.ReadData(text)) return false;
    headers.reset(new HttpResponseHeaders);
    headers->ParseRawHeaders(text);
    return true;
}

void HttpResponseHeaders::ParseRawHeaders(std::string_view input) {
    // Both are emptied before the input is read, so the input must not be a view of raw_text_.
    // RebuildWithout therefore hands over a string of its own.
    parsed_.clear();
    raw_text_.clear();
    raw_text_.reserve(input.size() + 8);  // the status line may get a little longer

    const std::string_view status_line = input.substr(0, input.find('\0'));
    // Without a zero the whole input is the status line, and std::min keeps the start of the rest
    // within bounds.
    const std::string_view lines = input.substr(std::min(status_line.size() + 1, input.size()));
    ReadStatusLine(status_line, !lines.empty() && lines.front() != '\0');
    raw_text_ += '\0';
    const size_t lines_begin = raw_text_.size();
    // The loop below adds zeros until there are two, which AppendHeaderLine counts on. A bare
    // "HTTP/1.1 200 OK" ends as that text and two zeros.
    raw_text_ += lines;
    while (!std::string_view(raw_text_).ends_with(std::string_view("\0\0", 2))) raw_text_ += '\0';
    StoreHeaderLines(lines_begin);
}

void HttpResponseHeaders::StoreHeaderLines(size_t begin) {
    for (HeaderLinesIterator headers(std::string_view(raw_text_).substr(begin), kLineEnd); headers.Next();)
        StoreHeaderLine(headers.Name(), headers.Value());
}

/// Only one digit counts on each side of the dot.
static HttpVersion ParseHttpVersion(std::string_view line) {
    if (!StartsWithText(line, "http/", MatchCase::kIgnoreAscii)) return HttpVersion::kUnknown;
    const size_t dot = line.find('.', 5);
    if (dot == line.npos || dot + 1 == line.size() || !IsDecimalDigit(line[5]) || !IsDecimalDigit(line[dot + 1]))
        return HttpVersion::kUnknown;
    // The major number is in the high half and the minor in the low one, so versions compare as
    // numbers: 1.1 gives 65537, 2.0 gives 131072.
    return HttpVersion(uint32_t(line[5] - '0') << 16 | uint32_t(line[dot + 1] - '0'));
}

static const char* HttpVersionText(HttpVersion version) {
    return version == HttpVersion::k0_9 ? "HTTP/0.9" : version == HttpVersion::k1_0 ? "HTTP/1.0" : "HTTP/1.1";
}

/// Whatever is missing is taken to be well.
void HttpResponseHeaders::ReadStatusLine(std::string_view line, bool has_headers) {
    parsed_version_ = ParseHttpVersion(line);
    // 0.9 is kept only for a response without headers. Anything else is clamped, so 2.0 becomes
    // 1.1, and 0.9 with headers becomes 1.0.
    if (parsed_version_ == HttpVersion::k0_9 && !has_headers)
        http_version_ = HttpVersion::k0_9;
    else
        http_version_ = std::clamp(parsed_version_, HttpVersion::k1_0, HttpVersion::k1_1);
    raw_text_ += HttpVersionText(http_version_);

    constexpr std::string_view space = " ";
    const std::string_view rest = TrimPieceCharacters(line.substr(std::min(line.find(' '), line.size())), space);
    const std::string_view code = rest.substr(0, size_t(std::find_if_not(rest.begin(), rest.end(), IsDecimalDigit) - rest.begin()));
    if (code.empty()) {
        response_code_ = 200;
        raw_text_ += " 200 OK";
        return;
    }
    ParseInt32(code, response_code_);
    const std::string_view reason = TrimPieceCharacters(rest.substr(code.size()), space);
    // The line is written anew with single spaces and a reason: "HTTP/1.1 404" becomes "HTTP/1.1
    // 404 OK".
    raw_text_.append(" ").append(code).append(" ").append(reason.empty() ? "OK" : reason);
}

void HttpResponseHeaders::StoreHeaderLine(std::string_view name, std::string_view value) {
    // Turns a place in raw_text_ into an offset, which stays good when the string reallocates.
    // Name and value must therefore be views into raw_text_.
    const auto position = [this](const char* place) { return uint32_t(place - raw_text_.data()); };
    const auto store = [&](std::string_view name, std::string_view value) {
        const uint32_t name_begin = position(name.data()), value_begin = position(value.data());
        parsed_.push_back({name_begin, name_begin + uint32_t(name.size()), value_begin, value_begin + uint32_t(value.size())});
    };
    // A header that takes a single value keeps its commas. A date such as "Thu, 01 Jan 1970
    // 00:00:00 GMT" would otherwise be cut, and HeaderTime would get only "Thu".
    const bool is_list = value.find(',') != value.npos && !IsSingleValueHeader(name);
    if (!is_list) return store(name, value);
    // After the first value the name shrinks to nothing but still points into raw_text_, so its
    // offset stays valid. "Cache-Control: private, max-age=60" gives two entries, the second
    // without a name.
    for (ValuesIterator values(value); values.Next(); name = name.substr(0, 0)) store(name, values.Value());
}

// Looking things up.

size_t HttpResponseHeaders::FindHeaderIndex(size_t from, std::string_view name) const {
    while (from < parsed_.size() && (parsed_[from].IsContinuation() || !EqualsIgnoringAsciiCase(NameOf(parsed_[from]), name))) ++from;
    return from;
}

size_t HttpResponseHeaders::EndOfLine(size_t index) const {
    do ++index;
    while (index < parsed_.size() && parsed_[index].IsContinuation());
    return index;
}

const HttpResponseHeaders::ParsedHeader* HttpResponseHeaders::NextHeader(size_t& iterator, std::string_view name) const {
    // The iterator is the index after the last entry returned. A continuation there belongs to the
    // line just found and is returned without a look at the name, so a walk must start at 0 and
    // keep to one name. With "Vary: a, b" at entries 0 and 1, the calls return 0, then 1, then
    // search from 2.
    const bool goes_on = iterator > 0 && iterator < parsed_.size() && parsed_[iterator].IsContinuation();
    const size_t index = goes_on ? iterator : FindHeaderIndex(iterator, name);
    if (index >= parsed_.size()) return nullptr;
    iterator = index + 1;
    return &parsed_[index];
}

bool HttpResponseHeaders::NextHeaderValue(size_t& iterator, std::string_view name, std::string& value) const {
    const ParsedHeader* header = NextHeader(iterator, name);
    value = header ? ValueOf(*header) : std::string_view();
    return header;
}

bool HttpResponseHeaders::NextHeaderLine(size_t& iterator, std::string& name, std::string& value) const {
    if (iterator >= parsed_.size()) return false;
    const size_t end = EndOfLine(iterator);
    name = NameOf(parsed_[iterator]);
    // Taken in one piece from the first value to the end of the last, which keeps the line's own
    // commas and spaces.
    value = Piece(parsed_[iterator].value_begin, parsed_[end - 1].value_end);
    iterator = end;
    return true;
}

bool HttpResponseHeaders::CombinedHeaderValue(std::string_view name, std::string& value) const {
    value.clear();
    bool found = false;
    for (size_t i = FindHeaderIndex(0, name); i < parsed_.size(); i = FindHeaderIndex(i + 1, name)) {
        if (!value.empty()) value += ", ";
        value += Piece(parsed_[i].value_begin, parsed_[EndOfLine(i) - 1].value_end);
        // Kept apart from the text, because a header with an empty value is there all the same.
        found = true;
    }
    return found;
}

bool HttpResponseHeaders::HasHeaderNamed(std::string_view name) const { return FindHeaderIndex(0, name) < parsed_.size(); }

bool HttpResponseHeaders::HasHeaderWithValue(std::string_view name, std::string_view value) const {
    size_t iterator = 0;
    // Each value of a list is compared whole: "no-cache" is found in "private, no-cache", but not
    // in "no-cache="set-cookie"".
    while (const ParsedHeader* header = NextHeader(iterator, name))
        if (EqualsIgnoringAsciiCase(ValueOf(*header), value)) return true;
    return false;
}

bool HttpResponseHeaders::HeaderTime(std::string_view name, Time& time) const {
    std::string value;
    return FirstHeaderValue(name, value) && Time::Parse(value, false, time);
}

/// As much of the text as is a number; without one, it is 0.
static Duration LenientSeconds(std::string_view text) {
    int64_t seconds = 0;
    ParseInt64(text, seconds);
    return seconds == INT64_MAX ? Duration::Max() : Duration(1s) * seconds;
}

bool HttpResponseHeaders::HeaderAge(Duration& age) const {
    std::string value;
    if (!FirstHeaderValue("Age", value)) return false;
    age = LenientSeconds(value);
    return true;
}

bool HttpResponseHeaders::CacheControlSeconds(std::string_view directive, Duration& duration) const {
    size_t iterator = 0;
    while (const ParsedHeader* header = NextHeader(iterator, "cache-control")) {
        const std::string_view value = ValueOf(*header);
        // The equals sign must stand right behind the directive, with at least one character after
        // it: in "max-age=60" it is at index 7, while "max-age=" is passed over. The size test
        // comes first to keep the index in range.
        if (value.size() < directive.size() + 2 || value[directive.size()] != '=') continue;
        if (!StartsWithText(value, directive, MatchCase::kIgnoreAscii)) continue;
        duration = LenientSeconds(value.substr(directive.size() + 1));
        return true;
    }
    // The duration is left as it was; ComputeFreshness relies on this for its zero defaults.
    return false;
}

int64_t HttpResponseHeaders::NonNegativeInt64Header(std::string_view name) const {
    std::string value;
    int64_t number = -1;
    // A missing header, a leading plus, a bad number and a negative one all come out as -1, which
    // keeps them apart from a real 0.
    if (!FirstHeaderValue(name, value) || value.starts_with('+') || !ParseInt64(value, number) || number < 0) return -1;
    return number;
}

bool HttpResponseHeaders::ParseContentRange(int64_t& first, int64_t& last, int64_t& length) const {
    first = last = length = -1;
    std::string header;
    if (!FirstHeaderValue("Content-Range", header)) return false;
    const std::string_view text = header;
    const size_t space = text.find(' ');
    if (space == text.npos || !EqualsIgnoringAsciiCase(TrimLinearWhitespace(text.substr(0, space)), "bytes")) return false;
    const size_t slash = text.find('/', space);
    if (slash == text.npos) return false;

    const std::string_view range = TrimLinearWhitespace(text.substr(space, slash - space));
    if (range != "*") {
        const size_t dash = range.find('-');
        if (dash == range.npos) return false;
        if (!ParseInt64(TrimLinearWhitespace(range.substr(0, dash)), first) ||
            !ParseInt64(TrimLinearWhitespace(range.substr(dash + 1)), last)) {
            first = last = -1;
            return false;
        }
        if (first < 0 || last < 0 || first > last) return false;
    }
    const std::string_view size = TrimLinearWhitespace(text.substr(slash + 1));
    if (size == "*") return false;
    if (!ParseInt64(size, length)) {
        length = -1;
        return false;
    }
    return first >= 0 && last < length;
}

bool HttpResponseHeaders::IsRedirect(std::string* location) const {
    constexpr int codes[] = {301, 302, 303, 307, 308};
    std::string value;
    if (std::find(std::begin(codes), std::end(codes), response_code_) == std::end(codes)) return false;
    if (!FirstHeaderValue("location", value) || value.empty()) return false;
    if (location) *location = PercentEscapeNonASCII(value);  // as they are: a query's bytes need not be UTF-8
    return true;
}

bool HttpResponseHeaders::KeepsConnectionAlive() const {
    if (http_version_ < HttpVersion::k1_0) return false;
    for (const std::string_view name : {"connection", "proxy-connection"}) {
        size_t iterator = 0;
        // The first keep-alive or close decides, and Connection is looked through before
        // Proxy-Connection. If neither turns up, 1.1 stays open and 1.0 doesn't.
        while (const ParsedHeader* header = NextHeader(iterator, name)) {
            if (EqualsIgnoringAsciiCase(ValueOf(*header), "keep-alive")) return true;
            if (EqualsIgnoringAsciiCase(ValueOf(*header), "close")) return false;
        }
    }
    return http_version_ > HttpVersion::k1_0;
}

int64_t HttpResponseHeaders::BodyLength(std::string_view method) const {
    const int code = response_code();
    // These have no body whatever their headers say, so this comes before Content-Length is read:
    // a HEAD response may give the length of the body it leaves out.
    if (code / 100 == 1 || code == 204 || code == 205 || code == 304 || method == "HEAD") return 0;
    // Chunked encoding wins over Content-Length; -1 means that the length isn't known beforehand.
    return UsesChunkedEncoding() ? -1 : ContentLengthValue();
}

bool HttpResponseHeaders::UsesChunkedEncoding() const {
    return http_version_ >= HttpVersion::k1_1 && HasHeaderWithValue("Transfer-Encoding", "chunked");
}

bool HttpResponseHeaders::ValidatorsAreStrong() const {
    std::string etag, last_modified, date;
    FirstHeaderValue("etag", etag);
    FirstHeaderValue("Last-Modified", last_modified);
    FirstHeaderValue("Date", date);
    return net::ValidatorsAreStrong(http_version_, etag, last_modified, date);
}

// Caching.

HttpResponseHeaders::FreshnessWindow HttpResponseHeaders::ComputeFreshness(Time response_time) const {
    if (HasHeaderWithValue("cache-control", "no-cache") || HasHeaderWithValue("cache-control", "no-store") ||
        HasHeaderWithValue("pragma", "no-cache") || HasHeaderWithValue("vary", "*"))
        return {};
    FreshnessWindow window;
    const bool must_revalidate = HasHeaderWithValue("cache-control", "must-revalidate");
    if (!must_revalidate) CacheControlSeconds("stale-while-revalidate", window.staleness);
    // The order of the tests is the precedence: max-age, then Expires, then a guess from
    // Last-Modified, then the status code. The staleness read above stays in the window.
    if (CacheControlSeconds("max-age", window.freshness)) return window;

    Time date = response_time, expires, last_modified;
    // Expires is measured from the response's own Date; without that header, the response time
    // stands in.
    HeaderDate(date);
    if (HasHeaderNamed("expires")) {  // with what is no date, such as the common "0", it has expired
        if (HeaderExpires(expires)) window.freshness = std::max(expires - date, Duration());
        return window;
    }
    const bool may_be_guessed = response_code_ == 200 || response_code_ == 203 || response_code_ == 206;
    if (may_be_guessed && !must_revalidate && HeaderLastModified(last_modified) && last_modified <= date) {
        // Last changed 10 days before its date, a response counts as fresh for 1 day.
        window.freshness = (date - last_modified) / 10;  // what hasn't changed for long won't change soon
        return window;
    }
    if (response_code_ == 300 || response_code_ == 301 || response_code_ == 308 || response_code_ == 410) return {Duration::Max(), {}};
    return window;
}

Duration HttpResponseHeaders::ComputeCurrentAge(Time request_time, Time response_time, Time current_time) const {
    Time date = response_time;
    Duration age;
    HeaderDate(date);
    HeaderAge(age);
    // The larger of the age by the clocks, not below zero, and the Age header. With Date at 100,
    // Age 3, a request at 102, a response at 105 and now 165, this is 5, and the total is 5 + 3 +
    // 60 = 68 seconds.
    const Duration received_age = std::max({response_time - date, Duration(), age});
    const Duration total = received_age + (response_time - request_time) + (current_time - response_time);
    return total < Duration() ? Duration::Max() : total;  // a clock that was ahead can't tell
}

HttpResponseHeaders::ValidationNeed HttpResponseHeaders::ValidationNeeded(Time request_time, Time response_time, Time current_time) const {
    const auto [freshness, staleness] = ComputeFreshness(response_time);
    if (freshness == Duration() && staleness == Duration()) return ValidationNeed::kSynchronous;
    const Duration age = ComputeCurrentAge(request_time, response_time, current_time);
    // With freshness 60 and staleness 30, an age of 50 needs no validation, 70 an asynchronous one
    // and 90 a synchronous one, as the bounds themselves are excluded.
    if (freshness > age) return ValidationNeed::kNone;
    return freshness + staleness > age ? ValidationNeed::kAsynchronous : ValidationNeed::kSynchronous;
}

// Rewriting and storing.

void HttpResponseHeaders::AppendLinesWithout(const HeaderNameSet& names, std::string& text) const {
    // Goes by whole lines, so a list is kept or dropped together. The names must be in lower case,
    // and the text must already hold an ended status line.
    for (size_t i = 0, end; i < parsed_.size(); i = end) {
        end = EndOfLine(i);
        if (!names.contains(lowercaseAscii(NameOf(parsed_[i]))))
            text.append(Piece(parsed_[i].name_begin, parsed_[end - 1].value_end)) += '\0';
    }
    text += '\0';
}

void HttpResponseHeaders::RebuildWithout(std::string new_text, const HeaderNameSet& names_to_remove) {
    // The old lines must be copied before ParseRawHeaders clears them. Header lines already in
    // new_text come before the kept ones.
    AppendLinesWithout(names_to_remove, new_text);
    ParseRawHeaders(new_text);
}

/// A zero would end the line. Only texts of our own come here.
static std::string EndedLine(std::string_view line) {
    Check(line.find('\0') == line.npos, "str.find('\\0') == std::string::npos");
    return std::string(line) + '\0';
}

void HttpResponseHeaders::DropHeader(std::string_view name) { RebuildWithout(EndedLine(StatusLine()), {lowercaseAscii(name)}); }

void HttpResponseHeaders::SetStatusLine(std::string_view line) { RebuildWithout(EndedLine(line), {}); }

void HttpResponseHeaders::AppendHeaderLine(std::string_view line) {
    // Takes off the closing zero, so that the new line starts right behind the last one's own; two
    // zeros are then appended again. Earlier entries stay valid, since they are offsets.
    raw_text_.pop_back();
    const size_t begin = raw_text_.size();
    raw_text_.append(EndedLine(line)) += '\0';
    StoreHeaderLines(begin);
}

/// What describes the body, the connection or this one exchange stays as it was stored.
static bool MayBeUpdated(std::string_view name) {
    if (IsAnyOfIgnoringCase(name, {"connection", "proxy-connection", "keep-alive", "www-authenticate", "proxy-authenticate", "trailer",
                                   "transfer-encoding", "upgrade", "etag", "x-frame-options", "x-xss-protection"}))
        return false;
    constexpr std::string_view prefixes[] = {"content-", "x-content-", "x-webkit-"};
    return std::none_of(std::begin(prefixes), std::end(prefixes),
                        [&](std::string_view prefix) { return StartsWithText(name, prefix, MatchCase::kIgnoreAscii); });
}

void HttpResponseHeaders::MergeValidationResponse(const HttpResponseHeaders& new_headers) {
    // The stored status line stays, so a 304 doesn't replace a 200. New lines go in even when a
    // name repeats, as with several Set-Cookie lines; the set only removes stored lines of those
    // names.
    std::string new_text = EndedLine(StatusLine());
    HeaderNameSet updated;
    for (size_t i = 0, end; i < new_headers.parsed_.size(); i = end) {
        end = new_headers.EndOfLine(i);
        const ParsedHeader& header = new_headers.parsed_[i];
        if (!MayBeUpdated(new_headers.NameOf(header))) continue;
        new_text += EndedLine(new_headers.Piece(header.name_begin, new_headers.parsed_[end - 1].value_end));
        updated.insert(lowercaseAscii(new_headers.NameOf(header)));
    }
    RebuildWithout(std::move(new_text), updated);
}

void HttpResponseHeaders::ApplyByteRange(const ByteRange& range, int64_t resource_size, bool set_status_line) {
    // The old length and range are removed first, or they would stand beside the ones appended
    // below.
    RebuildWithout(EndedLine(set_status_line ? "HTTP/1.1 206 Partial Content" : StatusLine()), {"content-length", "content-range"});
    AppendHeaderLine("Content-Range: bytes " + std::to_string(range.first) + "-" + std::to_string(range.last) + "/" +
                     std::to_string(resource_size));
    // Both ends are inclusive: 0 to 99 gives a length of 100.
    AppendHeaderLine("Content-Length: " + std::to_string(range.last - range.first + 1));
}

/// Those that `Cache-Control: no-cache="set-cookie, x-secret"` names.
HttpResponseHeaders::HeaderNameSet HttpResponseHeaders::CollectNoCacheFieldNames() const {
    constexpr std::string_view prefix = "no-cache=\"";
    HeaderNameSet names;
    size_t iterator = 0;
    while (const ParsedHeader* header = NextHeader(iterator, "cache-control")) {
        std::string_view value = ValueOf(*header);
        // The size test keeps the opening quote from passing as the closing one as well. In
        // no-cache="a" there are 12 characters, and 12 - 10 - 1 leaves 1, the a.
        if (value.size() <= prefix.size() || !value.starts_with(prefix) || value.back() != '"') continue;
        value = value.substr(prefix.size(), value.size() - prefix.size() - 1);
        for (TextTokenizer fields(value, ","); fields.Next();)
            if (const std::string_view field = TrimLinearWhitespace(fields.Token()); !field.empty()) names.insert(lowercaseAscii(field));
    }
    return names;
}

void HttpResponseHeaders::SaveToPickle(Pickle& pickle, int32_t options) const {
    // kPersistRaw is compared as a whole and writes the text unchanged; other values are read bit
    // by bit, and the names they leave out add up.
    if (options == kPersistRaw) return pickle.WriteString(raw_text_);
    static constexpr std::pair<int32_t, std::string_view> left_out[] = {
        {kPersistSansCookies, "set-cookie,set-cookie2"},
        {kPersistSansChallenges, "www-authenticate,proxy-authenticate"},
        {kPersistSansHopByHop, "connection,proxy-connection,keep-alive,trailer,transfer-encoding,upgrade"},
        {kPersistSansRanges, "content-range"},
        {kPersistSansSecurityState, "strict-transport-security,public-key-pins"},
    };
    HeaderNameSet names;
    if (options & kPersistSansNonCacheable) names = CollectNoCacheFieldNames();
    // The tokens go in as they stand, so the table must be in lower case for AppendLinesWithout to
    // match.
    for (const auto& [option, its_names] : left_out)
        if (options & option)
            for (TextTokenizer tokens(its_names, ","); tokens.Next();) names.emplace(tokens.Token());
    std::string text = EndedLine(StatusLine());
    AppendLinesWithout(names, text);
    pickle.WriteString(text);
}

DictValue HttpResponseHeaders::DescribeForNetLog(NetLogDetailLevel detail_level) const {
    ArrayValue lines{StatusLine()};
    std::string name, value;
    // Stripping gets the name and value as they are; escaping comes after it.
    for (size_t iterator = 0; NextHeaderLine(iterator, name, value);)
        lines.push_back(PercentEscapeNonASCII(name) + ": " +
                        PercentEscapeNonASCII(StripSensitiveHeaderValueForLog(detail_level, name, value)));
    DictValue parameters;
    parameters.Set("headers", std::move(lines));
    return parameters;
}

}  // namespace net
