/*
 * Checks which part of a header's value is replaced by a byte count for the log, and which values
 * pass as they are.
 */
#include <gtest/gtest.h>

#include "net/http/header_logging.h"

namespace net {
namespace {

TEST(HeaderLogging, HidesSecretsUnlessTheyAreAskedFor) {
    // In the first "Location" case the secret runs to the last @ before the path: "me:p@ss" makes
    // 7 bytes, and the @ after the slash doesn't count.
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
        {"Location", "https://me:p@ss@a.test/@b", "https://[7 bytes were stripped]@a.test/@b"},
        {"Location", "/a@b", "/a@b"},
    };
    for (const auto& [name, value, shown] : cases) {
        EXPECT_EQ(StripSensitiveHeaderValueForLog(NetLogDetailLevel::Default(), name, value), shown);
        // At this level the same values have to come back unchanged.
        EXPECT_EQ(StripSensitiveHeaderValueForLog({1}, name, value), value);
    }
}

}  // namespace
}  // namespace net
