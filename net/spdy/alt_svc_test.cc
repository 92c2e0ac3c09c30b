/*
 * Checks that the text of alternative services survives a trip through ParseAltSvcValue and
 * SerializeAltSvcValue. The first table parses good texts, compares the entries and writes them
 * out again; the second holds texts the parser must refuse. No state is shared between rows.
 */
#include "net/spdy/alt_svc.h"

#include <gtest/gtest.h>

namespace net {
namespace {

TEST(AltSvc, ReadsAndWritesAlternatives) {
    struct Case {
        std::string text;
        std::vector<AltSvcEntry> entries;
        std::string written;  // when it differs
    };
    // The rows with a third string pin what writing normalizes: hex digits come out in upper case,
    // parameters at their default are left out, and a probability of .5 becomes 0.50.
    for (const Case& c : std::vector<Case>{
             {"", {}, ""},
             {R"(h2=":443")", {{"h2", "", 443}}, ""},
             {R"(h2=":443",quic="a.b:80"; ma=3600; p=0.25)", {{"h2", "", 443}, {"quic", "a.b", 80, 3600, 0.25}}, ""},
             {"h2=\":443\" , ,\tquic=\":80\"", {{"h2", "", 443}, {"quic", "", 80}}, R"(h2=":443",quic=":80")"},
             {R"(h2=":443" ;MA = 4294967295 ; x=y;)", {{"h2", "", 443, 4294967295}}, R"(h2=":443"; ma=4294967295)"},
             {R"(a%3Db%c3=":1")", {{"a=b\xC3", "", 1}}, R"(a%3Db%C3=":1")"},
             {R"(h2="\a\"\\\::1")", {{"h2", "a\"\\:", 1}}, R"(h2="a\"\\::1")"},
             {R"(h2=":1"; p=1.0)", {{"h2", "", 1}}, R"(h2=":1")"},
             {R"(h2=":1"; p=.5)", {{"h2", "", 1, 86400, 0.5}}, R"(h2=":1"; p=0.50)"},
         }) {
        std::vector<AltSvcEntry> entries;
        EXPECT_TRUE(ParseAltSvcValue(c.text, &entries)) << c.text;
        EXPECT_EQ(entries, c.entries) << c.text;
        // With no `written` the input itself is expected back, byte for byte.
        EXPECT_EQ(SerializeAltSvcValue(entries), c.written.empty() ? c.text : c.written);
    }
}

TEST(AltSvc, RefusesWhatIsMalformed) {
    // The limits are met from just outside: ports 0 and 65536, and an `ma` of 0 or 4294967296, one
    // more than uint32_t holds. In the last row a good first alternative does not save the bad
    // second one.
    for (const char* text : {"clear",
                             "=\":1\"",
                             "h2=",
                             "h2",
                             "%zz=\":1\"",
                             "%4=\":1\"",
                             "h2=:1",
                             "h2=\":1",
                             "h2=\"\"",
                             "h2=\"a\"",
                             "h2=\":0\"",
                             "h2=\":65536\"",
                             "h2=\":+1\"",
                             "h2=\":-1\"",
                             "h2=\"[::1]:443\"",
                             "h2=\":1\\",
                             "h2=\":1\" ma=1",
                             "h2=\":1\"; ma",
                             "h2=\":1\"; ma=",
                             "h2=\":1\"; ma=0",
                             "h2=\":1\"; ma=4294967296",
                             "h2=\":1\"; p=2",
                             "h2=\":1\"; p=1.5",
                             "h2=\":1\"; p=.",
                             "h2=\":1\"; p=0.5x",
                             "h2=\":1\", clear"}) {
        std::vector<AltSvcEntry> entries;
        EXPECT_FALSE(ParseAltSvcValue(text, &entries)) << text;
    }
}

}  // namespace
}  // namespace net
