/*
 * Checks the translation between HTTP messages and header blocks with tables of cases, and the
 * conversion of priorities with single values. Blocks and responses are flattened into text, so a
 * row holds its whole expected result, and a header that is lost, added or renamed shows up as a
 * difference.
 */
#include "net/spdy/session/http_messages.h"

#include <gtest/gtest.h>

#include "net/http/testing/http_world.h"
#include "net/spdy/testing/frame_text.h"

namespace net {
namespace {

TEST(SpdyHttpMessages, ARequestBecomesABlockOfEachVersion) {
    const struct {
        std::string method, url;
        SpdyMajorVersion version;
        bool direct;
        std::string block;
    } cases[] = {
        {"GET", "https://u:p@a:81/b?c#d", HTTP2, true, ":authority: a:81\n:method: GET\n:path: /b?c\n:scheme: https\nx: 1%002\n"},
        {"CONNECT", "https://a", HTTP2, true, ":authority: a:443\n:method: CONNECT\nx: 1%002\n"},
        {"GET", "http://a/", SPDY3, true, ":host: a\n:method: GET\n:path: /\n:scheme: http\n:version: HTTP/1.1\nx: 1%002\n"},
        {"GET", "http://u:p@a/b#c", SPDY2, false, "host: a\nmethod: GET\nscheme: http\nurl: http://a/b\nversion: HTTP/1.1\nx: 1%002\n"},
        {"GET", "http://a/b", SPDY2, true, "host: a\nmethod: GET\nscheme: http\nurl: /b\nversion: HTTP/1.1\nx: 1%002\n"},
    };
    // Of these headers just X may reach the block, in lowercase. The others describe the
    // connection or pose as a field of the protocol, and "evil" would show in the text if one came
    // through.
    HttpRequestHeaders headers;
    // The first element names the pair type, from which the braces after it take theirs.
    for (const auto& [name, value] : {std::pair("X", "1"),
                                      {"HOST", "evil"},
                                      {"Connection", "close"},
                                      {"Keep-Alive", "5"},
                                      {"Upgrade", "h3"},
                                      {"TE", "x"},
                                      {":path", "evil"}})
        headers.PutHeader(name, value);
    for (const auto& one : cases) {
        SpdyHeaderBlock block;
        BuildSpdyHeaderBlockFromRequest(GetRequest(one.url, one.method), headers, one.version, one.direct, block);
        // Joins the "1" from the request's own X, which the expected text shows as 1%002, with %00
        // for the NUL.
        AppendSpdyHeaderValue("x", "2", block);
        EXPECT_EQ(TextFromHeaderBlock(block), one.block);
    }
}

TEST(SpdyHttpMessages, ABlockBecomesAResponse) {
    // The length is given because the literal contains NULs, at which a plain conversion would
    // stop. The eighth character is the closing NUL, hence the third, empty set-cookie line.
    const std::string cookies("a=1\0b=2\0", 8);
    // The last two rows must fail: SPDY3 without a version, and HTTP2 with a status that lacks its
    // colon.
    const struct {
        SpdyMajorVersion version;
        SpdyHeaderBlock block;
        std::string lines;  // or none
    } cases[] = {
        {HTTP2, {{":status", "200"}, {"set-cookie", cookies}}, "HTTP/1.1 200 OK|status:200|set-cookie:a=1|set-cookie:b=2|set-cookie:|"},
        {SPDY3, {{":status", "404 No"}, {":version", "HTTP/1.0"}}, "HTTP/1.0 404 No|status:404 No|version:HTTP/1.0|"},
        {SPDY2, {{"status", "200"}, {"version", "HTTP/1.1"}}, "HTTP/1.1 200 OK|status:200|version:HTTP/1.1|"},
        {SPDY3, {{":status", "200"}}, ""},
        {HTTP2, {{"status", "200"}}, ""},
    };
    for (const auto& one : cases) {
        HttpResponseInfo response;
        EXPECT_EQ(BuildResponseFromSpdyHeaders(one.block, one.version, response), !one.lines.empty());
        if (one.lines.empty()) {
            // A refused block must leave the response as it was, without headers.
            EXPECT_FALSE(response.headers);
            continue;
        }
        std::string lines = std::string(response.headers->StatusLine()) + "|", name, value;
        for (size_t i = 0; response.headers->NextHeaderLine(i, name, value);) lines += name + ":" + value + "|";
        EXPECT_EQ(lines, one.lines);
    }
}

TEST(SpdyHttpMessages, PrioritiesRunTheOtherWay) {
    EXPECT_EQ(SpdyPriorityFromPriorityLevel(HIGHEST), 0);
    // HIGHEST is two levels above LOW, hence 2. The 255 below lies outside the range of levels and
    // falls back to IDLE instead of wrapping around.
    EXPECT_EQ(SpdyPriorityFromPriorityLevel(LOW), 2);
    EXPECT_EQ(PriorityLevelFromSpdyPriority(1), MEDIUM);
    EXPECT_EQ(PriorityLevelFromSpdyPriority(255), IDLE);
}

}  // namespace
}  // namespace net
