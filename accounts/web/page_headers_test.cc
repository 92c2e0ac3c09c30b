#include "accounts/web/page_headers.h"

#include <gtest/gtest.h>

namespace dulm {
namespace {

TEST(PageHeaders, OnlyTheMakersMachinesAreHeard) {
    struct Case {
        const char* url;
        bool isHeard;
    };
    const HTTPHeaderFields fields{{"x-page-sign-in", "realm=1&args=continue%3D%2Fhome"}, {"Quemba-Accounts-SignOut", "1"}};
    for (const Case& c : {Case{"https://quemba.test/", true},
                          {"HTTPS://Help.Quemba.test/a", true},
                          {"http://www.quemba.test/", false},
                          {"https://evilquemba.test/", false},
                          {"https://quemba.test.evil.test/", false}}) {
        const NSHTTPURLResponse response(NSURL::fromString(c.url), 200, "HTTP/1.1", fields);
        EXPECT_EQ(autoLoginArgs(response), c.isHeard ? std::optional<std::string>("continue=/home") : std::nullopt) << c.url;
        EXPECT_EQ(isSignOutResponse(response), c.isHeard) << c.url;
    }
    EXPECT_FALSE(autoLoginArgs({NSURL::fromString("https://quemba.test/"), 200, "HTTP/1.1", {{"X-Page-Sign-In", "realm=1"}}}));
}

}  // namespace
}  // namespace dulm
