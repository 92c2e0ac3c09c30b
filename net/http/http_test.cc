/*
 * Checks three small pieces of HTTP code: what of a header's value reaches a log, which texts
 * count as the size of a chunk, and whether a redirect-only stream hands on its timing.
 */
#include <gtest/gtest.h>

#include "net/http/chunk_size.h"
#include "net/http/header_logging.h"
#include "net/http/redirect_only_http_stream.h"

namespace net {
namespace {

TEST(HeaderLogging, HidesSecretsUnlessTheyAreAskedFor) {
    // Secrets give way to their byte count, while the name of a scheme and the blanks around its
    // token stay: " Negotiate \tabcd " loses just four bytes. A scheme without a token is shown in
    // full.
    const std::tuple<const char*, const char*, const char*> cases[] = {
        {"Cookie", "a=b;c=d", "[7 bytes were stripped]"},
        {"SET-COOKIE2", "a", "[1 bytes were stripped]"},
        {"Proxy-Authorization", "Basic abc", "[9 bytes were stripped]"},
        {"Authorization", "", ""},
        {"WWW-Authenticate", " Negotiate \tabcd ", " Negotiate \t[4 bytes were stripped] "},
        {"WWW-Authenticate", "BASIC realm=a", "BASIC realm=a"},
        {"WWW-Authenticate", "NTLM", "NTLM"},
        {"Proxy-Authenticate", "NTLM , Negotiate", "NTLM , Negotiate"},
        {"Cookies", "a=b", "a=b"},
    };
    for (const auto& [name, value, shown] : cases) {
        EXPECT_EQ(StripSensitiveHeaderValueForLog(NetLogDetailLevel::Default(), name, value), shown);
        EXPECT_EQ(StripSensitiveHeaderValueForLog({1}, name, value), value);
    }
}

TEST(ChunkSize, IsHexadecimalDigitsAndNothingElse) {
    // An expected -1 means refusal. Spaces may follow the digits but not precede them, and
    // 80000000 is one more than an int32_t can hold.
    const std::pair<const char*, int32_t> cases[] = {
        {"2a", 42},       {"2A   ", 42}, {"000000002a", 42}, {"7fffffff", INT32_MAX},
        {"80000000", -1}, {"", -1},      {"  ", -1},         {" 2a", -1},
        {"+2a", -1},      {"-0", -1},    {"0x2a", -1},       {"2a\t", -1},
        {"2a;b", -1},
    };
    for (const auto& [text, expected] : cases) {
        int32_t size = -1;
        EXPECT_EQ(ParseChunkSize(text, size), expected != -1) << text;
        EXPECT_EQ(size, expected) << text;
    }
}

TEST(RedirectOnlyHttpStream, TellsTheTimingThatItWasGiven) {
    LoadTimingInfo timing;
    // Without a timing the answer has to be false, so that an empty record isn't taken for a
    // measured one.
    EXPECT_FALSE(RedirectOnlyHttpStream(std::nullopt).GetLoadTimingInfo(timing));
    EXPECT_TRUE(RedirectOnlyHttpStream(LoadTimingInfo{.socket_log_id = 7}).GetLoadTimingInfo(timing));
    EXPECT_EQ(timing.socket_log_id, 7u);
}

}  // namespace
}  // namespace net
