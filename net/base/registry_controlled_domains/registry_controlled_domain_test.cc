/*
 * Runs hosts through the two functions that canonicalize. The expectations rest on rules in the
 * built table, such as those for co.uk, *.ck and uk.com, and change with it.
 */
#include "net/base/registry_controlled_domains/registry_controlled_domain.h"

#include <gtest/gtest.h>

namespace net {

using enum UnlistedSuffixFilter;
// Both filter enums have a kInclude and a kExclude, so only one can be brought in with using enum;
// these names stand for the other.
constexpr auto kWithPrivate = PrivateRegistryFilter::kInclude, kPublicOnly = PrivateRegistryFilter::kExclude;

TEST(RegistrableDomain, IsTheRegistryAndOneLabel) {
    // A case without a filter leaves private registries out, which is why "a.b.uk.com" appears
    // twice.
    struct {
        const char *host, *domain;
        PrivateRegistryFilter filter = kPublicOnly;
    } cases[] = {
        {"WWW.Example.com", "example.com"},
        {"a.b.example.co.uk", "example.co.uk"},
        {"a.example.com.", "example.com."},
        {"co.uk", ""},
        {"com", ""},
        {"localhost", ""},
        {"...", ""},
        {"example.com..", ""},
        {"a.b.zz", "b.zz"},      // listed nowhere
        {"a.b.c.ck", "b.c.ck"},  // *.ck
        {"c.ck", ""},
        {"a.www.ck", "www.ck"},  // but for this one
        {"a.b.uk.com", "uk.com"},
        {"a.b.uk.com", "b.uk.com", kWithPrivate},
        {"b\xC3\xBC"
         "cher.\xE9\xA6\x99\xE6\xB8\xAF",
         "xn--bcher-kva.xn--j6w193g"},
        {"127.0.0.1", ""},
        {"[::1]", ""},
        {"a%2Fb.com", ""},
    };
    for (auto& c : cases) EXPECT_EQ(GetRegistrableDomainOfHost(c.host, c.filter), c.domain) << c.host;
}

TEST(RegistryLength, CountsToTheEndOfTheHost) {
    // Five characters of "co.uk" and the dot at the end.
    EXPECT_EQ(RegistrySuffixLengthOfHost("a.example.co.uk.", kExclude, kPublicOnly), 6u);
    EXPECT_EQ(RegistrySuffixLengthOfHost("a.zz", kInclude, kPublicOnly), 2u);
    EXPECT_EQ(RegistrySuffixLengthOfHost("a.zz", kExclude, kPublicOnly), 0u);
    // As a name, its last label "4" would count as 1.
    EXPECT_EQ(RegistrySuffixLengthOfHost("1.2.3.4", kInclude, kPublicOnly), 0u);
    // What is no host gives kInvalidHost, apart from the 0 of a host without a registry.
    EXPECT_EQ(RegistrySuffixLengthOfHost("", kInclude, kPublicOnly), kInvalidHost);
    EXPECT_EQ(RegistrySuffixLengthOfHost("%", kInclude, kPublicOnly), kInvalidHost);
}

}  // namespace net
