#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "net/http/http_byte_range.h"
#include "net/http/http_version.h"
#include "net/runtime/strings.h"

// How HTTP/1.x writes things: header blocks, lists of values, quotes, media types, ranges. Results that are views point into what was
// parsed, which must outlive them.

namespace net {

// Blanks here are spaces, tabs and zeros.
constexpr std::string_view kLinearWhitespace{" \t\0", 3};
constexpr bool IsLinearWhitespace(char c) { return c == ' ' || c == '\t' || c == '\0'; }
std::string_view TrimLinearWhitespace(std::string_view text);

constexpr bool IsQuoteChar(char c) { return c == '"' || c == '\''; }
/// The inside of a text that stands in quotes, without the backslashes that escape. Any other text stays as it is.
std::string StripQuotes(std::string_view text);
std::string AddQuotes(std::string_view text);

/// Walks a list such as `gzip, "a, b"`: values without blanks around them, none of them empty. What stands in quotes isn't split.
class ValuesIterator {
public:
    explicit ValuesIterator(std::string_view values, std::string_view delimiter = ",") : tokens_(values, delimiter, "'\"") {}
    bool Next();
    std::string_view Value() const { return value_; }

private:
    TextTokenizer tokens_;
    std::string_view value_;
};

/// Walks `realm="home", stale=true`. It ends at the first piece that isn't a pair, and is then no longer valid.
class NameValuePairsIterator {
public:
    explicit NameValuePairsIterator(std::string_view pairs, std::string_view delimiter = ",") : values_(pairs, delimiter) {}
    bool Next();
    bool IsValid() const { return is_valid_; }
    std::string_view Name() const { return name_; }
    std::string_view RawValue() const { return value_; }  // in its quotes
    std::string Value() const { return is_quoted_ ? StripQuotes(value_) : std::string(value_); }
    bool ValueIsQuoted() const { return is_quoted_; }

private:
    ValuesIterator values_;
    std::string_view name_, value_;
    bool is_valid_ = true, is_quoted_ = false;
};

/// Walks the header lines of a block, passing over what is none. Any of the delimiters ends a line.
class HeaderLinesIterator {
public:
    HeaderLinesIterator(std::string_view lines, std::string_view delimiters) : lines_(lines, delimiters) {}
    bool Next();
    std::string_view Name() const { return name_; }
    std::string_view Value() const { return value_; }

private:
    TextTokenizer lines_;
    std::string_view name_, value_;
};

// What a parser does with the bytes of a response.
constexpr size_t kNotFound = std::string_view::npos;
/// Where "http" begins: some servers send up to four bytes before it.
size_t LocateStatusLine(std::string_view bytes);
/// Where the headers end: after the empty line. A search that goes on with more bytes starts two before where those begin.
size_t FindHeaderBlockEnd(std::string_view bytes, size_t start = 0);
/// The form that HttpResponseHeaders takes: each line ends in a zero, and the last in two. Continued lines are joined.
std::string NormalizeHeaderBlock(std::string_view bytes);

/// What a response says of its body's type.
struct MediaType {
    std::string mime_type, charset;  // in lower case
    bool had_charset = false;
    std::string boundary;  // of a body in several parts, as it stands in the header
};
/// Reads a "Content-Type". Of several such headers, read each in turn into the same record: a later one counts, but doesn't take away
/// the character set of the same type.
void ParseMediaType(std::string_view content_type, MediaType& media_type);

/// Reads "bytes=0-499, -500". False, with nothing in the list, when anything is wrong with it.
bool ParseBytesRangeHeader(std::string_view text, std::vector<ByteRange>& ranges);

bool IsAnyOfIgnoringCase(std::string_view name, std::initializer_list<std::string_view> names);
/// Whether a header is one value even if there are commas in it.
bool IsSingleValueHeader(std::string_view name);

/// Whether the same validators promise the same bytes.
bool ValidatorsAreStrong(HttpVersion version, std::string_view etag, const std::string& last_modified, const std::string& date);

// For histograms of status codes: each has a bucket, and whatever is none goes into the one of 0.
std::vector<int32_t> StatusCodeBuckets();
constexpr int StatusCodeBucket(int code) { return code >= 100 && code < 600 ? code : 0; }

}  // namespace net
