#include "net/base/ip_pattern.h"

#include <gtest/gtest.h>

namespace net {
namespace {

bool Matches(const IPPattern& pattern, std::string_view text) {
    IPAddressNumber address;
    return ParseIPLiteral(text, address) && pattern.Match(address);
}

TEST(IPPattern, MatchesEachComponent) {
    const struct {
        const char* pattern;
        std::vector<const char*> inside, outside;
    } cases[] = {
        {"10.1.*.[1-10,20]", {"10.1.255.20", "10.1.0.1", "10.1.0.10"}, {"10.1.0.0", "10.1.0.11", "10.2.0.5", "a01:1:0:5::"}},
        {"2001:db8:*:*:*:*:*:[0-ff]", {"2001:db8:ffff::ff"}, {"2001:db8::100", "120:db8::1", "32.1.13.184"}},
        {" 1 . 2.[ -5 , 7- ].[9-3,4]", {"1.2.5.4", "1.2.7.4"}, {"1.2.4.4", "1.2.8.4", "1.2.5.5"}},
    };
    for (const auto& one : cases) {
        IPPattern pattern;
        ASSERT_TRUE(pattern.ParsePattern(one.pattern)) << one.pattern;
        for (const char* address : one.inside) EXPECT_TRUE(Matches(pattern, address)) << address;
        for (const char* address : one.outside) EXPECT_FALSE(Matches(pattern, address)) << address;
    }
}

TEST(IPPattern, WhatIsMalformedMatchesNothing) {
    for (const char* text : {"", "1.2.3", "1.2.3.4.5", "1.2.3.256", "1.2.3.a", "1.2.[].4", "1.2.[3.4", "1.2.3.[1-2-3]", "1.2.3.[4,]",
                             "1.2.3.[1 -4]", "1.2.3.[1- 4]", "::1", "1:2:3:4:5:6:7:10000"}) {
        IPPattern pattern;
        pattern.ParsePattern("*.*.*.*");
        EXPECT_FALSE(pattern.ParsePattern(text)) << text;
        EXPECT_FALSE(Matches(pattern, "1.2.3.4")) << text;
    }
}

}  // namespace
}  // namespace net
