/*
 * Pins down how the HTTP/1.x text functions treat regular and odd input, largely through tables
 * that pair a text with its expected result. Many checks stream the input into their message, so
 * that a failure shows which row it was. The last test turns to HttpRequestHeaders, its order of
 * names and its log output. The tests share no state and can run in any order.
 */
#include "net/http/http_text.h"

#include <gtest/gtest.h>

#include "net/http/http_request_headers.h"

namespace net {
namespace {

using Strings = std::vector<std::string>;

TEST(HttpText, ListsAreSplitOutsideOfQuotes) {
    // Neither a quote of the other kind nor an escaped one closes a quoted value. When the closing
    // quote is missing, the rest of the list becomes one value, comma included.
    const std::pair<std::string_view, Strings> cases[] = {
        {" gzip ,, deflate\t,", {"gzip", "deflate"}},
        {"a=\"1,2\", 'x,\"', \"\\\",\", b", {"a=\"1,2\"", "'x,\"'", "\"\\\",\"", "b"}},
        {"\"never closed, a", {"\"never closed, a"}},
        {" , ", {}},
    };
    for (const auto& [text, expected] : cases) {
        Strings values;
        for (ValuesIterator iterator(text); iterator.Next();) values.emplace_back(iterator.Value());
        EXPECT_EQ(values, expected) << text;
    }
}

TEST(HttpText, PairsEndAtTheFirstThatIsNone) {
    // The quote before x is never closed, so the comma behind it doesn't split and "empty=" ends
    // up in the value of nonce.
    NameValuePairsIterator pairs("realm = \"a \\\"b\\\", c\", stale=true, nonce='x, empty=");
    Strings found;
    while (pairs.Next()) found.push_back(std::string(pairs.Name()) + "|" + pairs.Value() + (pairs.ValueIsQuoted() ? "|quoted" : ""));
    EXPECT_EQ(found, (Strings{"realm|a \"b\", c|quoted", "stale|true", "nonce|x, empty="}));
    EXPECT_TRUE(pairs.IsValid());
    // These have no equals sign, no name, or a quote in the name. In the last one the first equals
    // sign lies between the quotes, which leaves a lone quote as the name.
    for (const char* text : {"a", "=b", "'a'=b", "\"=\"b=c"}) {
        NameValuePairsIterator malformed(text);
        EXPECT_FALSE(malformed.Next()) << text;
        EXPECT_FALSE(malformed.IsValid()) << text;
    }
}

TEST(HttpText, QuotesComeOffOnlyInPairs) {
    // "a\" begins and ends with a quote, so both come off even though the last is escaped. The
    // backslash then has nothing behind it and goes too.
    const std::pair<const char*, const char*> cases[] = {
        {"\"a\\\"b\\\\\"", "a\"b\\"}, {"'a'", "a"}, {"\"a'", "\"a'"}, {"\"", "\""}, {"\"\"", ""}, {"\"a\\\"", "a"}, {"a", "a"}};
    for (const auto& [text, inside] : cases) EXPECT_EQ(StripQuotes(text), inside) << text;
    EXPECT_EQ(AddQuotes("a\"\\"), "\"a\\\"\\\\\"");
}

TEST(HttpText, AHeadIsFoundAndNormalized) {
    EXPECT_EQ(LocateStatusLine("\r\n\r\nHtTp/1.1"), 4u);
    EXPECT_EQ(LocateStatusLine("12345http/1.1"), kNotFound);
    EXPECT_EQ(LocateStatusLine("htt"), kNotFound);

    // Each number is the offset just behind the empty line. A line holding a space or an extra
    // carriage return isn't empty, so "a\n\r\r\n\n" ends at 6 and "a\n \n" has no end yet.
    const std::pair<std::string_view, size_t> ends[] = {{"a\r\n\r\nb", 5},      {"a\n\nb", 3},      {"a\n\r\nb", 4},
                                                        {"a\r\n\r", kNotFound}, {"a\n\r\r\n\n", 6}, {"a\n \n", kNotFound}};
    for (const auto& [bytes, end] : ends) EXPECT_EQ(FindHeaderBlockEnd(bytes), end) << bytes;

    using namespace std::string_view_literals;
    // The sv suffix keeps the zeros, at which a const char* would end. In the second head nothing
    // is joined, since its indented lines follow the status line, another indented line or a line
    // without a colon.
    const std::pair<std::string_view, std::string_view> heads[] = {
        {"\nHTTP/1.1 200 OK\r\nA: b\r\n  c\r\n\td\r\nE:\0f\r\n\r\n"sv, "HTTP/1.1 200 OK\0A: b c d\0E:f\0\0"sv},
        {"HTTP/1.1 200 OK\n a: b\n c\nno colon\n d\n\n"sv, "HTTP/1.1 200 OK\0 a: b\0 c\0no colon\0 d\0\0"sv},  // nothing to go on with
        {"HTTP/1.1 200 OK"sv, "HTTP/1.1 200 OK\0\0"sv},
        {""sv, "\0\0"sv},
    };
    for (const auto& [bytes, block] : heads) EXPECT_EQ(NormalizeHeaderBlock(bytes), block) << bytes;
}

TEST(HttpText, MediaTypesOfSeveralHeadersAddUp) {
    // In the last row ";charset=b" stands within quotes and belongs to x, so no character set is
    // found.
    const std::tuple<Strings, const char*, const char*, const char*> cases[] = {
        {{"Text/HTML; charset=\"UTF-8\"; charset=ISO-8859-1"}, "text/html", "iso-8859-1", ""},
        {{"text/html; charset=utf-8", "text/html"}, "text/html", "utf-8", ""},
        {{"text/html; charset=utf-8", "text/plain"}, "text/plain", "", ""},
        {{"text/html;charset=utf-8", "*/*", "", "nonsense;charset=a"}, "text/html", "utf-8", ""},
        {{"text/html(a comment); charset='utf-8"}, "text/html", "utf-8", ""},
        {{"text/html; charset = utf-8 (b)"}, "text/html", "utf-8", ""},
        {{"multipart/mixed; x=\";charset=b\"; Boundary=\"a;b\" "}, "multipart/mixed", "", "\"a;b\""},
    };
    for (const auto& [headers, type, charset, boundary] : cases) {
        // One record serves all headers of a row, because the result depends on what earlier ones
        // left in it.
        MediaType parsed;
        for (const std::string& header : headers) ParseMediaType(header, parsed);
        EXPECT_EQ(parsed.mime_type, type) << headers[0];
        EXPECT_EQ(parsed.charset, charset) << headers[0];
        EXPECT_EQ(parsed.boundary, boundary) << headers[0];
    }
}

TEST(HttpText, OneWrongRangeSpoilsTheHeader) {
    std::vector<ByteRange> ranges;
    EXPECT_TRUE(ParseBytesRangeHeader("Bytes = 0-499, -500,7 - ", ranges));
    // A last position of -1 stands for an open end, which is what "7 - " gives.
    EXPECT_EQ(ranges, (std::vector{ByteRange::Bounded(0, 499), ByteRange::Suffix(500), ByteRange::Bounded(7, -1)}));
    EXPECT_EQ(ranges[0].RangeHeaderValue() + ranges[1].RangeHeaderValue() + ranges[2].RangeHeaderValue(), "bytes=0-499bytes=-500bytes=7-");
    // Each text must both fail and leave the list empty: in "bytes=0-1,x-2" the good first range
    // isn't kept.
    for (const char* text : {"bytes=-", "bytes=", "bytes", "lines=0-1", "bytes=0-1,x-2", "bytes=2-1", "bytes=0--1", "bytes=-0", "bytes=5",
                             "bytes=99999999999999999999-"})
        EXPECT_FALSE(ParseBytesRangeHeader(text, ranges) || !ranges.empty()) << text;
}

TEST(HttpText, RangesLieWithinTheResource) {
    const struct {
        ByteRange range;
        bool is_satisfiable;
        int64_t first, last;
    } cases[] = {
        {ByteRange::Suffix(500), true, 0, 99},
        {ByteRange::Suffix(10), true, 90, 99},
        {ByteRange::Bounded(10, 1000), true, 10, 99},
        {ByteRange::Bounded(10, -1), true, 10, 99},
        {{}, true, 0, 99},
        {ByteRange::Bounded(100, -1), false, 100, -1},
    };
    // The row is copied because resolving changes its range. The unsatisfiable one starts at 100,
    // just past the last byte 99, and keeps its positions.
    for (auto [range, is_satisfiable, first, last] : cases) {
        EXPECT_EQ(range.ResolveAgainstSize(100), is_satisfiable);
        EXPECT_EQ(std::pair(range.first, range.last), std::pair(first, last));
        EXPECT_FALSE(range.ResolveAgainstSize(100));  // once is enough
    }
    EXPECT_FALSE(ByteRange::Suffix(5).ResolveAgainstSize(0));
}

TEST(HttpText, WeakValidatorsNeedAMinute) {
    const std::string at_0 = "Sun, 06 Nov 1994 08:49:00 GMT", at_59 = "Sun, 06 Nov 1994 08:49:59 GMT",
                      at_60 = "Sun, 06 Nov 1994 08:50:00 GMT";
    // A slash inside the quotes doesn't make a tag weak, and a strong tag needs no dates.
    EXPECT_TRUE(ValidatorsAreStrong(HttpVersion::k1_1, "\"a/b\"", "", ""));
    EXPECT_FALSE(ValidatorsAreStrong(HttpVersion::k1_0, "\"a\"", at_0, at_60));
    // With a weak tag or none the dates decide: 59 seconds are too few, 60 are enough, and an
    // empty Last-Modified fails.
    for (const char* etag : {"W/\"a\"", "w /\"a\"", ""}) {
        EXPECT_FALSE(ValidatorsAreStrong(HttpVersion::k1_1, etag, at_0, at_59)) << etag;
        EXPECT_TRUE(ValidatorsAreStrong(HttpVersion::k1_1, etag, at_0, at_60)) << etag;
        EXPECT_FALSE(ValidatorsAreStrong(HttpVersion::k1_1, etag, "", at_60)) << etag;
    }
}

TEST(HttpRequestHeaders, ANameStandsOnceAndKeepsItsPlace) {
    HttpRequestHeaders headers, others;
    headers.PutHeader("Range", "bytes=5-");
    headers.PutHeader("Cookie", "secret");
    others.PutHeader("X-Empty", "");
    others.PutHeader("range", "bytes=0-1");
    // "range" replaces the value of "Range" but not its spelling or place, while X-Empty is new
    // and goes to the end.
    headers.AbsorbFrom(others);
    // This call and the next change nothing: the name is already there in another case, and
    // "absent" was never put in.
    headers.PutHeaderIfAbsent("RANGE", "no");
    headers.DropHeader("absent");
    EXPECT_EQ(headers.FormatAsText(), "Range: bytes=0-1\r\nCookie: secret\r\nX-Empty:\r\n\r\n");
    // The log hides the cookie and, unlike the formatted text, keeps a space after the colon of an
    // empty value.
    EXPECT_EQ(*headers.MakeLogParameters("", NetLogDetailLevel::Default()).Find("headers"),
              (ArrayValue{"Range: bytes=0-1", "Cookie: [6 bytes were stripped]", "X-Empty: "}));
    headers.DropHeader("cookie");
    EXPECT_EQ(headers.FormatAsText(), "Range: bytes=0-1\r\nX-Empty:\r\n\r\n");
}

}  // namespace
}  // namespace net
