#pragma once
#include <cstdint>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "net/base/log/net_log.h"
#include "net/http/http_byte_range.h"
#include "net/http/http_version.h"
#include "net/runtime/pickle.h"
#include "net/runtime/time.h"

namespace net {

/// The head of a response: what every layer asks about it, and how long a cache may use it. It is given as text whose lines end in zeros,
/// as `NormalizeHeaderBlock` makes it; anything at all can be parsed. Names and values are compared ignoring case.
///
/// Layers share it as a `std::shared_ptr`. Whoever rewrites it does so before it hands it on; from then on it is only read, on any thread.
class HttpResponseHeaders {
public:
    /// Which headers stay out of what is stored: any of these bits, or -1 for the text exactly as it is held.
    enum PersistOptions : int32_t {
        kPersistRaw = -1,
        kPersistAll = 0,
        kPersistSansCookies = 1,
        kPersistSansChallenges = 2,
        kPersistSansHopByHop = 4,
        kPersistSansNonCacheable = 8,  // those that the response itself forbids to store
        kPersistSansRanges = 16,
        kPersistSansSecurityState = 32,
        kPersistSansTransient = 63,
    };

    explicit HttpResponseHeaders(std::string_view raw_text);
    /// False, and nothing changes, when the record has no text there.
    static bool LoadFromPickle(PickleReader& reader, std::shared_ptr<HttpResponseHeaders>& headers);
    void SaveToPickle(Pickle& pickle, int32_t options) const;

    int response_code() const { return response_code_; }
    HttpVersion http_version() const { return http_version_; }                          // 0.9, 1.0 or 1.1: how to treat it
    HttpVersion parsed_version() const { return parsed_version_; }                      // as the server wrote it
    const std::string& raw_text() const { return raw_text_; }                           // each line ends in a zero, and the last in two
    std::string_view StatusLine() const { return std::string_view(raw_text_.data()); }  // "HTTP/1.1 200 OK"

    /// The values of a header one by one, split at commas where the header is a list. The iterator starts at 0. At the end it is false,
    /// and the value empty.
    bool NextHeaderValue(size_t& iterator, std::string_view name, std::string& value) const;
    bool FirstHeaderValue(std::string_view name, std::string& value) const {
        size_t iterator = 0;
        return NextHeaderValue(iterator, name, value);
    }
    /// All header lines as they came. The iterator starts at 0.
    bool NextHeaderLine(size_t& iterator, std::string& name, std::string& value) const;
    bool CombinedHeaderValue(std::string_view name, std::string& value) const;  // all lines of the name, joined by ", "
    bool HasHeaderNamed(std::string_view name) const;
    bool HasHeaderWithValue(std::string_view name, std::string_view value) const;  // as one of its single values

    // False, or -1, for what is absent or can't be read.
    bool HeaderTime(std::string_view name, Time& time) const;
    bool HeaderDate(Time& time) const { return HeaderTime("Date", time); }
    bool HeaderExpires(Time& time) const { return HeaderTime("Expires", time); }
    bool HeaderLastModified(Time& time) const { return HeaderTime("Last-Modified", time); }
    bool HeaderAge(Duration& age) const;
    bool CacheControlSeconds(std::string_view directive, Duration& duration) const;
    int64_t NonNegativeInt64Header(std::string_view name) const;
    int64_t ContentLengthValue() const { return NonNegativeInt64Header("content-length"); }
    int64_t BodyLength(std::string_view method) const;  // of the answer to such a request; -1: only its end will tell
    /// True when it names a part of a resource of known length. What could be read is set even if not: a range that can't be satisfied
    /// comes with the length alone.
    bool ParseContentRange(int64_t& first, int64_t& last, int64_t& length) const;

    /// A redirection with a place to go to.
    bool IsRedirect(std::string* location) const;
    bool KeepsConnectionAlive() const;
    bool UsesChunkedEncoding() const;
    bool ValidatorsAreStrong() const;  // so that parts of the resource from several responses fit together

    struct FreshnessWindow {
        Duration freshness;
        Duration staleness;  // for how long it may then be used while it is validated
    };
    enum class ValidationNeed { kNone, kAsynchronous, kSynchronous };
    FreshnessWindow ComputeFreshness(Time response_time) const;
    Duration ComputeCurrentAge(Time request_time, Time response_time, Time current_time) const;
    ValidationNeed ValidationNeeded(Time request_time, Time response_time, Time current_time) const;

    // Rewriting.
    void MergeValidationResponse(const HttpResponseHeaders& new_headers);  // of a 304 or 206, into what is stored
    void DropHeader(std::string_view name);
    void AppendHeaderLine(std::string_view line);  // "Name: value"
    void SetStatusLine(std::string_view line);
    /// Makes it the answer with a part of the resource.
    void ApplyByteRange(const ByteRange& range, int64_t resource_size, bool set_status_line);

    /// For the event log, without secrets that its observer may not see.
    DictValue DescribeForNetLog(NetLogDetailLevel detail_level) const;

private:
    HttpResponseHeaders() = default;

    // Positions in the raw text. One without a name goes on with the values of the line before.
    struct ParsedHeader {
        uint32_t name_begin, name_end, value_begin, value_end;
        bool IsContinuation() const { return name_begin == name_end; }
    };
    using HeaderNameSet = std::set<std::string, std::less<>>;  // in lower case

    void ParseRawHeaders(std::string_view input);
    void ReadStatusLine(std::string_view line, bool has_headers);
    void StoreHeaderLines(size_t begin);  // those that stand there in the raw text
    void StoreHeaderLine(std::string_view name, std::string_view value);
    void RebuildWithout(std::string new_text, const HeaderNameSet& names_to_remove);
    void AppendLinesWithout(const HeaderNameSet& names, std::string& text) const;
    HeaderNameSet CollectNoCacheFieldNames() const;

    std::string_view Piece(uint32_t begin, uint32_t end) const { return std::string_view(raw_text_).substr(begin, end - begin); }
    std::string_view NameOf(const ParsedHeader& header) const { return Piece(header.name_begin, header.name_end); }
    std::string_view ValueOf(const ParsedHeader& header) const { return Piece(header.value_begin, header.value_end); }
    size_t FindHeaderIndex(size_t from, std::string_view name) const;  // the number of headers where there is none
    size_t EndOfLine(size_t index) const;                              // the index after its continuations
    /// Null at the end. For those who needn't keep the value.
    const ParsedHeader* NextHeader(size_t& iterator, std::string_view name) const;

    std::vector<ParsedHeader> parsed_;
    std::string raw_text_;
    int response_code_ = -1;
    HttpVersion http_version_ = HttpVersion::kUnknown, parsed_version_ = HttpVersion::kUnknown;
};

}  // namespace net
