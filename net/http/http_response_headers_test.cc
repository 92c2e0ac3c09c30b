/*
 * Tests the parsing, listing, storing, merging and rewriting of response heads, and the answers on
 * freshness, age, connection and ranges that come from them. The tests write heads as text with
 * bars in place of zeros; small helpers turn the bars into zeros before parsing and back again for
 * comparison. Many tests walk a table of inputs with the expected results beside them, so a new
 * case is mostly a new row. Nothing is shared between the tests.
 */
#include "net/http/http_response_headers.h"

#include <gtest/gtest.h>

#include <algorithm>

using namespace std::chrono_literals;

namespace net {
namespace {

using Need = HttpResponseHeaders::ValidationNeed;

/// From text whose lines end in "|".
HttpResponseHeaders Head(std::string text) {
    // A bar can't stand in a value here, since it becomes the end of a line. The string keeps its
    // length, so the zeros inside don't cut it short on the way to the parser.
    std::replace(text.begin(), text.end(), '|', '\0');
    return HttpResponseHeaders(text);
}
// The reason phrase stays "OK" whatever the code, as with 301 or 404 below. The two bars at the
// end close the last line and then the head.
HttpResponseHeaders HeadWith(const std::string& headers, int code = 200) {
    return Head("HTTP/1.1 " + std::to_string(code) + " OK|" + headers + "||");
}
// Undoes what `Head` does, so the two zeros that end a raw text show as "||".
std::string Shown(std::string_view text) {
    std::string shown(text);
    std::replace(shown.begin(), shown.end(), '\0', '|');
    return shown;
}
// Gives the text that `SaveToPickle` writes with these options, read back as one string from the
// start of the record.
std::string Stored(const HttpResponseHeaders& headers, int32_t options) {
    Pickle pickle;
    headers.SaveToPickle(pickle, options);
    PickleReader reader(pickle);
    std::string text;
    reader.ReadString(text);
    return Shown(text);
}

// Each row holds the input, the raw text kept, the code and the parsed version. The version has
// its major part in the upper 16 bits, so 1.1 is 0x10001 and 2.0 is 0x20000. The kept line may
// differ from it: 2.0 is held as "HTTP/1.1", and 0.9 followed by a header line as "HTTP/1.0",
// while the parsed version stays 9. A code too large for an int becomes INT32_MAX, though its
// digits stay in the text.
TEST(HttpResponseHeaders, AnyStatusLineHasAMeaning) {
    const std::tuple<const char*, const char*, int, uint32_t> cases[] = {
        {"HTTP/1.1 404", "HTTP/1.1 404 OK||", 404, 0x10001},
        {"http/1.1   206   Partial  Content  ", "HTTP/1.1 206 Partial  Content||", 206, 0x10001},
        {"HTTP/1.1", "HTTP/1.1 200 OK||", 200, 0x10001},
        {"HTTP/1.1 OK", "HTTP/1.1 200 OK||", 200, 0x10001},
        {"HTTP/0.9", "HTTP/0.9 200 OK||", 200, 9},
        {"HTTP/0.9 200 OK|a: b", "HTTP/1.0 200 OK|a: b||", 200, 9},
        {"HTTP/2.0 204 x||", "HTTP/1.1 204 x||", 204, 0x20000},
        {"HTTP/1.10 204 x||", "HTTP/1.1 204 x||", 204, 0x10001},
        {"ICY 200 Fine", "HTTP/1.0 200 Fine||", 200, 0},
        {"HTTP/1 200", "HTTP/1.0 200 OK||", 200, 0},
        {"HTTP/1.1 99999999999 x", "HTTP/1.1 99999999999 x||", INT32_MAX, 0x10001},
        {"", "HTTP/1.0 200 OK||", 200, 0},
    };
    for (const auto& [text, held, code, version] : cases) {
        const HttpResponseHeaders headers = Head(text);
        EXPECT_EQ(Shown(headers.raw_text()), held);
        EXPECT_EQ(headers.response_code(), code) << text;
        EXPECT_EQ(uint32_t(headers.parsed_version()), version) << text;
    }
}

// "no colon", the line that starts with a space and the one without a name are all dropped, so
// they appear in no listing below. "X:" stays, with an empty value.
TEST(HttpResponseHeaders, AListComesValueByValueAndWholeInItsLine) {
    const HttpResponseHeaders headers =
        HeadWith("Cache-Control: private , max-age=60|Set-Cookie: a=b, c=d|X:|no colon| y: 1|: 2|cache-control: x");
    std::string name, value, all;
    // The iterator carries the position over from one line to the next, so the values of both
    // Cache-Control lines come out in one loop, in the order of the text.
    for (size_t i = 0; headers.NextHeaderValue(i, "cache-control", value);) all += value + ";";
    EXPECT_EQ(all, "private;max-age=60;x;");
    EXPECT_EQ(value, "");
    // A cookie line isn't split at its comma, because commas occur inside cookies, for example in
    // their dates.
    EXPECT_TRUE(headers.FirstHeaderValue("set-cookie", value) && value == "a=b, c=d");
    EXPECT_TRUE(headers.CombinedHeaderValue("CACHE-CONTROL", value) && value == "private , max-age=60, x");
    EXPECT_TRUE(headers.HasHeaderWithValue("cache-control", "MAX-AGE=60"));
    // The whole single value is compared, so the name of a directive without its "=60" doesn't
    // match.
    EXPECT_FALSE(headers.HasHeaderWithValue("cache-control", "max-age"));
    EXPECT_TRUE(headers.HasHeaderNamed("x") && !headers.HasHeaderNamed("y") && !headers.CombinedHeaderValue("y", value));

    all.clear();
    for (size_t i = 0; headers.NextHeaderLine(i, name, value);) all += name + "=" + value + ";";
    EXPECT_EQ(all, "Cache-Control=private , max-age=60;Set-Cookie=a=b, c=d;X=;cache-control=x;");
    // The cookie "a=b, c=d" is replaced by its length, 8 bytes, at the default level of detail,
    // while the other values are shown in full.
    EXPECT_EQ(*headers.DescribeForNetLog(NetLogDetailLevel::Default()).Find("headers"),
              (ArrayValue{"HTTP/1.1 200 OK", "Cache-Control: private , max-age=60", "Set-Cookie: [8 bytes were stripped]",
                          "X: ", "cache-control: x"}));
}

TEST(HttpResponseHeaders, StoresOnlyWhatMayBeStored) {
    // The quoted list after no-cache names two headers in mixed case, and both must be found
    // whatever their case. One of them, set-cookie3, goes with the non-cacheable ones and not with
    // the cookies option.
    const HttpResponseHeaders headers = HeadWith(
        "Cache-Control: no-cache=\"X-Secret, Set-COOKIE3\"|X-Secret: 1|set-cookie3: a|Set-Cookie: b|WWW-Authenticate: c|Upgrade: d|"
        "CONTENT-RANGE: bytes 0-1/2|Public-Key-Pins: e|broken|Etag: f");
    const std::pair<int32_t, const char*> cases[] = {
        {HttpResponseHeaders::kPersistSansNonCacheable, "X-Secret: 1|set-cookie3: a|"},
        {HttpResponseHeaders::kPersistSansCookies, "Set-Cookie: b|"},
        {HttpResponseHeaders::kPersistSansChallenges, "WWW-Authenticate: c|"},
        {HttpResponseHeaders::kPersistSansHopByHop, "Upgrade: d|"},
        {HttpResponseHeaders::kPersistSansRanges, "CONTENT-RANGE: bytes 0-1/2|"},
        {HttpResponseHeaders::kPersistSansSecurityState, "Public-Key-Pins: e|"},
    };
    const std::string all = Stored(headers, HttpResponseHeaders::kPersistAll);
    // A line without a colon is lost at parsing, so it is missing even when no option leaves
    // anything out.
    EXPECT_EQ(all.find("broken"), all.npos);
    for (const auto& [option, missing] : cases) {
        std::string expected = all;
        // The expected text is the full one with just the run of this row cut out, so an option
        // that removes a line too many fails as well. If the run weren't in the full text, `erase`
        // would throw.
        EXPECT_EQ(Stored(headers, option), expected.erase(expected.find(missing), strlen(missing)));
    }
    // 63 is the sum 1+2+4+8+16+32, all options together. Cache-Control itself remains, because
    // later decisions about freshness need it.
    EXPECT_EQ(Stored(headers, 63), "HTTP/1.1 200 OK|Cache-Control: no-cache=\"X-Secret, Set-COOKIE3\"|Etag: f||");
    // -1 has all bits set, yet it must leave nothing out, so it has to be told apart before single
    // bits are tested.
    EXPECT_EQ(Stored(headers, -1), Shown(headers.raw_text()));
}

// The one new Cache-control line takes the place of both old ones and comes first, followed by the
// old lines that are kept. The stored status line, Etag and Content-Length survive: the 0 in the
// 304 speaks of an answer without a body and not of the 5 bytes stored. X-Webkit-A and connection
// aren't taken over.
TEST(HttpResponseHeaders, AValidationReplacesWhatItMay) {
    HttpResponseHeaders stored = HeadWith("Cache-Control: max-age=1|Etag: old|Content-Length: 5|Date: then|cache-control: private");
    stored.MergeValidationResponse(
        Head("HTTP/1.1 304 Not Modified|ETag: new|Content-Length: 0|X-Webkit-A: b|Cache-control: max-age=2, public|connection: close||"));
    EXPECT_EQ(Shown(stored.raw_text()), "HTTP/1.1 200 OK|Cache-control: max-age=2, public|Etag: old|Content-Length: 5|Date: then||");
}

TEST(HttpResponseHeaders, CanBeRewritten) {
    HttpResponseHeaders headers = HeadWith("A: 1, 2|Content-Length: 100|b: 3|a: 4");
    headers.DropHeader("A");
    // Dropping "A" took the line "a: 4" too. The range counts both of its ends, so 10 to 19 makes
    // a Content-Length of 19 - 10 + 1 = 10, which replaces the old 100 instead of standing beside
    // it.
    headers.ApplyByteRange(ByteRange::Bounded(10, 19), 100, true);
    EXPECT_EQ(Shown(headers.raw_text()), "HTTP/1.1 206 Partial Content|b: 3|Content-Range: bytes 10-19/100|Content-Length: 10||");
    EXPECT_EQ(headers.ContentLengthValue(), 10);
    // The length 9 is given because the literal would otherwise end at its zero. Such a line would
    // become two headers, so appending it ends the process. That happens in a child process, and
    // `headers` stays usable here.
    EXPECT_DEATH(headers.AppendHeaderLine(std::string("a: b\0c: d", 9)), "std::string::npos");

    // A head without any zeros gets its ending at parsing, and the new line goes in before the
    // final zero.
    HttpResponseHeaders bare = Head("HTTP/1.1 200 OK");
    bare.AppendHeaderLine("A: b");
    EXPECT_EQ(Shown(bare.raw_text()), "HTTP/1.1 200 OK|A: b||");
}

// Last-Modified lies ten days before Date, and a tenth of those 240 hours gives the 24h. This
// estimate is used for the 200 but not for the 404, and must-revalidate rules it out. An Expires
// that can't be read, such as "0" or "-1", counts as already past and doesn't fall back to the
// estimate. 9223372036854775 seconds fit an int64, but not once they are turned into microseconds,
// so the result is the maximum.
TEST(HttpResponseHeaders, TellsForHowLongItIsFresh) {
    const std::string date = "Date: Sun, 06 Nov 1994 08:00:00 GMT|", ten_days_before = "Last-Modified: Thu, 27 Oct 1994 08:00:00 GMT|";
    const std::string hour_before = "Expires: Sun, 06 Nov 1994 07:00:00 GMT|", hour_after = "Expires: Sun, 06 Nov 1994 09:00:00 GMT|";
    const std::tuple<int, std::string, Duration, Duration> cases[] = {
        {200, "Cache-Control: max-age=10, stale-while-revalidate=5", 10s, 5s},
        {200, "Cache-Control: max-age=10, stale-while-revalidate=5, must-revalidate", 10s, 0s},
        {200, "Cache-Control: max-age=10, no-store", 0s, 0s},
        {200, "Cache-Control: max-age=10|Vary: *", 0s, 0s},
        {200, "Cache-Control: MAX-AGE=10abc", 10s, 0s},
        {200, "Cache-Control: max-age=abc", 0s, 0s},
        {200, "Cache-Control: max-age=9223372036854775807", Duration::Max(), 0s},
        {200, "Cache-Control: max-age=9223372036854775", Duration::Max(), 0s},
        {200, date + hour_after + ten_days_before, 1h, 0s},
        {200, date + hour_before + ten_days_before, 0s, 0s},
        {200, date + "Expires: 0|" + ten_days_before, 0s, 0s},
        {301, "Expires: -1", 0s, 0s},
        {200, date + ten_days_before, 24h, 0s},
        {200, date + ten_days_before + "Cache-Control: must-revalidate", 0s, 0s},
        {404, date + ten_days_before, 0s, 0s},
        {301, "", Duration::Max(), 0s},
        {302, "", 0s, 0s},
    };
    for (const auto& [code, headers, freshness, staleness] : cases) {
        // The response time is far from the dates in the headers. An Expires one hour after Date
        // gives 1h only because it is measured from Date.
        const auto window = HeadWith(headers, code).ComputeFreshness(Time::UnixEpoch());
        EXPECT_EQ(window.freshness, freshness) << headers;
        EXPECT_EQ(window.staleness, staleness) << headers;
    }
}

TEST(HttpResponseHeaders, AgesOnTheWayAndInTheCache) {
    Time date;
    ASSERT_TRUE(Time::Parse("Sun, 06 Nov 1994 08:00:00 GMT", false, date));
    const HttpResponseHeaders headers =
        HeadWith("Date: Sun, 06 Nov 1994 08:00:00 GMT|Age: 30|Cache-Control: max-age=100,stale-while-revalidate=50");
    const Time request = date + 10s, response = date + 12s;
    // The response came 12s after Date, but Age says 30s, and the larger counts. With 2s for the
    // exchange and 5s in the cache that makes 37s. Without Age, the next line has 12s + 2s = 14s.
    EXPECT_EQ(headers.ComputeCurrentAge(request, response, response + 5s), 37s);
    EXPECT_EQ(HeadWith("Date: Sun, 06 Nov 1994 08:00:00 GMT").ComputeCurrentAge(request, response, response), 14s);
    // A current time before the response would make the time in the cache negative and the
    // response look fresh for too long, so it must be validated first.
    EXPECT_EQ(HeadWith("Cache-Control: max-age=100").ValidationNeeded(request, response, response - 24h), Need::kSynchronous)
        << "the clock was ahead";
    // The age on arrival is 30s + 2s = 32s. After 67s it is 99s, still below max-age=100; after
    // 68s it is 100s and stale. The further 50s end at 150s, reached after 118s. Both limits are
    // exclusive.
    const std::pair<Duration, Need> cases[] = {
        {67s, Need::kNone}, {68s, Need::kAsynchronous}, {117s, Need::kAsynchronous}, {118s, Need::kSynchronous}};
    for (const auto& [later, need] : cases) EXPECT_EQ(headers.ValidationNeeded(request, response, response + later), need);
    EXPECT_EQ(HeadWith("").ValidationNeeded(request, response, request - 1h), Need::kSynchronous);
}

// 1.1 stays open unless told otherwise, older versions close unless told otherwise. "close"
// decides even with keep-alive after it, and Connection outweighs Proxy-Connection even though it
// comes later in the text.
TEST(HttpResponseHeaders, KnowsWhetherTheConnectionStays) {
    const std::pair<const char*, bool> cases[] = {
        {"HTTP/1.1 200 OK||", true},
        {"HTTP/1.0 200 OK||", false},
        {"HTTP/0.9", false},
        {"HTTP/1.0 200 OK|Connection: x, Keep-Alive||", true},
        {"HTTP/1.1 200 OK|Connection: close, keep-alive||", false},
        {"HTTP/1.1 200 OK|Proxy-Connection: close|Connection: keep-alive||", true},
    };
    for (const auto& [text, stays] : cases) EXPECT_EQ(Head(text).KeepsConnectionAlive(), stays) << text;
    EXPECT_TRUE(HeadWith("Transfer-Encoding: gzip, Chunked").UsesChunkedEncoding());
    // Chunks came with HTTP/1.1, so the header is ignored in a 1.0 response.
    EXPECT_FALSE(Head("HTTP/1.0 200 OK|Transfer-Encoding: chunked||").UsesChunkedEncoding());
}

TEST(HttpResponseHeaders, ReadsLengthsAndRangesStrictly) {
    // Digits alone are accepted: a sign, a trailing letter, an empty value or a number beyond
    // int64 each give -1.
    const std::pair<const char*, int64_t> lengths[] = {{"7", 7},   {"", -1},   {"+7", -1},
                                                       {"-7", -1}, {"7a", -1}, {"99999999999999999999", -1}};
    for (const auto& [text, length] : lengths)
        EXPECT_EQ(HeadWith(std::string("Content-Length: ") + text).ContentLengthValue(), length) << text;

    // Positions count from zero and the last one is included, so "0-99/99" fails: position 99
    // needs a length of at least 100. In "9-1/10" the ends are in the wrong order, and the length
    // is no longer read.
    const std::tuple<const char*, bool, int64_t, int64_t, int64_t> ranges[] = {
        {"bytes 0-99/100", true, 0, 99, 100}, {"Bytes  5 - 6 / 7", true, 5, 6, 7}, {"bytes 0-99/99", false, 0, 99, 99},
        {"bytes 0-99/*", false, 0, 99, -1},   {"bytes 9-1/10", false, 9, 1, -1},   {"bytes */100", false, -1, -1, 100},
        {"bytes 0-x/10", false, -1, -1, -1},  {"lines 0-1/2", false, -1, -1, -1},  {"bytes=0-1/2", false, -1, -1, -1},
        {"bytes 0-1/2x", false, 0, 1, -1},    {"bytes 0-1", false, -1, -1, -1},
    };
    for (const auto& [text, is_valid, first, last, length] : ranges) {
        // These start without a value, so the comparison below relies on `ParseContentRange`
        // writing all three even when it returns false, with -1 for what it couldn't read.
        int64_t f, l, s;
        EXPECT_EQ(HeadWith(std::string("Content-Range: ") + text).ParseContentRange(f, l, s), is_valid) << text;
        EXPECT_EQ(std::tuple(f, l, s), std::tuple(first, last, length)) << text;
    }
}

}  // namespace
}  // namespace net
