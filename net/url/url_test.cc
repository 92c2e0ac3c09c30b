/*
 * Checks the URL code with googletest, mostly through tables of input and expected text. The
 * parsers are tested directly on raw text, while most other tests build a QURL and compare the
 * text it gives back. That text is empty for an invalid URL, so an empty expectation in a table
 * means that the input must be refused. Each test stands alone and shares nothing but the two
 * small helpers at the top.
 */
#include <gtest/gtest.h>

#include <ctime>

#include "net/url/qurl.h"

namespace net {

static std::string Canonical(std::string_view text) { return QURL::FromText(text).SpecOrEmpty(); }

/// The parts in their order, with "-" for one that is absent.
static std::string Shown(const Parsed& parsed, std::string_view text) {
    // Absent and empty have to look different: "http||-|host" has an empty username and no
    // password. The components are cut out of the given text, which must therefore be the one that
    // was parsed.
    std::string shown;
    for (int part = 0; part < kURLPartCount; ++part) {
        const Component component = parsed[URLPart(part)];
        shown += (part ? "|" : "") + (component.IsPresent() ? std::string(component.In(text)) : "-");
    }
    return shown;
}

// Each row names its parser, since nothing here picks one by scheme. The row with blanks in front
// also checks that offsets count from the start of the untrimmed text: if they didn't, the parts
// shown would be shifted.
TEST(URLParser, FindsTheComponents) {
    struct {
        Parsed (*parse)(std::string_view);
        std::string_view text, parts;  // scheme, user, password, host, port, path, query, ref
    } cases[] = {
        {ParseStandardSchemeURL, "http://user:pa:ss@host:8080/p?q#r", "http|user|pa:ss|host|8080|/p|q|r"},
        {ParseStandardSchemeURL, "http://a@b@c/", "http|a@b|-|c|-|/|-|-"},
        {ParseStandardSchemeURL, "http://@host", "http||-|host|-|-|-|-"},
        {ParseStandardSchemeURL, " \x01http:host\n ", "http|-|-|host|-|-|-|-"},
        {ParseStandardSchemeURL, "http:\\\\host\\p", "http|-|-|host|-|\\p|-|-"},
        {ParseStandardSchemeURL, "http://host:?#", "http|-|-|host||-||"},
        {ParseStandardSchemeURL, "http://:80/", "http|-|-|-|80|/|-|-"},
        {ParseStandardSchemeURL, "http://[::1]:80", "http|-|-|[::1]|80|-|-|-"},
        {ParseStandardSchemeURL, "http://[::1", "http|-|-|[::1|-|-|-|-"},
        {ParseStandardSchemeURL, "http://h#a?b", "http|-|-|h|-|-|-|a?b"},
        {ParseStandardSchemeURL, "", "-|-|-|-|-|-|-|-"},
        {ParseFileSchemeURL, "file://server", "file|-|-|server|-|-|-|-"},
        {ParseFileSchemeURL, "file://server/x?q", "file|-|-|server|-|/x|q|-"},
        {ParseFileSchemeURL, "file:/a", "file|-|-|-|-|/a|-|-"},
        {ParseFileSchemeURL, "file:////a", "file|-|-|-|-|/a|-|-"},
        {ParseFileSchemeURL, "/foo.c:5", "-|-|-|-|-|/foo.c:5|-|-"},
        {ParseFilesystemSchemeURL, "filesystem:http://h/temporary/a/b?x#y", "filesystem|-|-|-|-|/a/b|x|y"},
        {ParseFilesystemSchemeURL, "filesystem:http://h/temporary?x", "filesystem|-|-|-|-||x|-"},
        {ParseMailtoSchemeURL, "mailto:", "mailto|-|-|-|-|-|-|-"},
        {ParseMailtoSchemeURL, "mailto:a@b?subject=x", "mailto|-|-|-|-|a@b|subject=x|-"},
        {ParseOpaqueURL, "data:a?b#c", "data|-|-|-|-|a|b|c"},
    };
    for (auto& c : cases) EXPECT_EQ(Shown(c.parse(c.text), c.text), c.parts) << c.text;

    // The inner components are cut out of the whole text, not out of the part after "filesystem:",
    // so this fails if their offsets aren't moved. The inner URL keeps "/temporary" as its path,
    // and its query has gone to the outer URL.
    constexpr std::string_view nested = "filesystem:http://h:1/temporary/a?x";
    EXPECT_EQ(Shown(*ParseFilesystemSchemeURL(nested).inner, nested), "http|-|-|h|1|/temporary|-|-");
}

// Zeros in front don't count towards the five digits allowed. "123456" fails for its length,
// whereas "65536" has a fitting length and fails for its value.
TEST(URLParser, ReadsPorts) {
    for (auto [text, port] : std::initializer_list<std::pair<const char*, int>>{{"", kPortUnspecified},
                                                                                {"0", 0},
                                                                                {"000080", 80},
                                                                                {"65535", 65535},
                                                                                {"65536", kPortInvalid},
                                                                                {"123456", kPortInvalid},
                                                                                {"8a", kPortInvalid},
                                                                                {"-1", kPortInvalid}})
        EXPECT_EQ(ParsePortNumber(text), port) << text;
}

TEST(URLParser, TellsHowMuchOfTheTextComesBeforeAComponent) {
    const Parsed parsed = ParseStandardSchemeURL("http://h:80?q#r");
    // The ref "r" stands at 14 and is one character long, so the components cover 15. The port's
    // digits are at 9 and 10, the "?" is at 11 and the query at 12.
    EXPECT_EQ(parsed.SpecLength(), 15);
    EXPECT_EQ(parsed.OffsetBefore(kQuery, true), 11);
    EXPECT_EQ(parsed.OffsetBefore(kQuery, false), 12);
    EXPECT_EQ(parsed.OffsetBefore(kPath, false), 11);  // absent: where the query's "?" stands
    // The colon after the scheme counts, though it belongs to no component.
    EXPECT_EQ(ParseStandardSchemeURL("http:").SpecLength(), 5);
}

TEST(URL, BecomesCanonical) {
    constexpr std::pair<const char*, const char*> cases[] = {
        {"HTTP://User@Host:80/a/./b/../c?q r#f g", "http://User@host/a/c?q%20r#f g"},
        {"Http://Host:80", "http://host/"},
        {"ht\ntp:/\\ho\tst\r", "http://host/"},
        {"http://a:@h", "http://a@h/"},
        {"http://:p@h", "http://:p@h/"},
        {"http://a\"b:c/d@h", ""},
        {"http://h:0081/", "http://h:81/"},
        {"http://h:65536/", ""},
        {"http://[::1]:443/", "http://[::1]:443/"},
        {"https://h:443/", "https://h/"},
        {"http:/", ""},
        {"http://user@/", ""},
        {"nothing", ""},
        // Paths.
        {"http://h/a/b/..", "http://h/a/"},
        {"http://h/../a/%2E%2e/b/.b/..b/%2e", "http://h/b/.b/..b/"},
        {"http://h/a b/%41%7e%2f%zz\\x", "http://h/a%20b/A~%2f%zz/x"},
        {"http://h/\xC3\xA9", "http://h/%C3%A9"},
        {"http://h/%00", ""},
        {"http://h/%2%45/%%341", "http://h/%2%45/%%341"},  // unescaping these would make new escapes
        // Query and ref.
        {"http://h/?", "http://h/?"},
        {"http://h/#", "http://h/#"},
        {"http://h?a b'c\xC3\xA9\xFF", "http://h/?a%20b%27c%C3%A9%EF%BF%BD"},
        {"http://h#\x01\xC3\xA9<", "http://h/#%01\xC3\xA9<"},
        // Other schemes.
        {"file:///a/../../b", "file:///b"},
        {"file://Host/x", "file://host/x"},
        {"file:///.//b", "file:///b"},  // two slashes would be read as one
        {"file:", "file:///"},
        {"data:a(b) \x01"
         "c",
         "data:a(b) %01c"},
        {"mailto:a b@c?x#y", "mailto:a b@c?x%23y"},
        {"filesystem:http://H/temporary/x/../y?q", "filesystem:http://h/temporary/y?q"},
        {"filesystem:file:///persistent/x", "filesystem:file:///persistent/x"},
        {"filesystem:file:persistent/x", "filesystem:file:///persistent/x"},
        {"filesystem:http://h/./x", ""},  // no kind of storage
        {"filesystem:filesystem:http://h/a/b", ""},
        {"filesystem:x:y", ""},
        {"1ab:c", ""},
    };
    for (auto [text, canonical] : cases) {
        EXPECT_EQ(Canonical(text), canonical) << text;
        // Canonical text must come out unchanged when it is read again. Refused rows pass this
        // too, because empty text isn't a valid URL and gives empty text.
        EXPECT_EQ(Canonical(canonical), canonical);
    }
}

// The last number of an IPv4 address fills the bytes that are left: in "1.2.65535." it fills two,
// 255.255, and in "0x7f.1" three. A leading 0 means octal, so "0300" is 192, while "08" is no
// number and makes the host a name. In IPv6 the longest run of zeros becomes "::", the first of
// two equally long ones, and a single zero is kept. "[1:2:3:4:5:6:7::8]" has its eight groups
// already, which leaves "::" nothing to stand for.
TEST(URL, WritesHostsInOneForm) {
    constexpr std::pair<const char*, const char*> cases[] = {
        {"Ex%41mple.com", "example.com"},
        {"a b", "a%20b"},
        {"a%2Fb", ""},
        {"a%zb", ""},
        {"%00", ""},
        {"b\xC3\xBC"
         "cher.example",
         "xn--bcher-kva.example"},
        {"B%C3%9Ccher.example", "xn--bcher-kva.example"},
        {"fa\xC3\x9F.example", "fass.example"},
        {"\xEF\xBC\xA1.example", "a.example"},          // wide letters
        {"\xEF\xBC\x85\xEF\xBC\x94\xEF\xBC\x91", "a"},  // a wide "%41"
        {"a\xFF", ""},
        {"0x7f.1", "127.0.0.1"},
        {"0300.0250.0.1", "192.168.0.1"},
        {"1", "0.0.0.1"},
        {"1.2.65535.", "1.2.255.255"},
        {"1.2.3.4.5", "1.2.3.4.5"},
        {"1.2.3.08", "1.2.3.08"},
        {"1.2.3.999", ""},
        {"4294967296", ""},
        {"1..2", "1..2"},
        {"[0:0:0:0:0:0:0:1]", "[::1]"},
        {"[1:0:0:2:0:0:0:3]", "[1:0:0:2::3]"},
        {"[1:0:0:2:0:0:3:4]", "[1::2:0:0:3:4]"},
        {"[1:0:2:0:3:0:4:0]", "[1:0:2:0:3:0:4:0]"},
        {"[FE80::]", "[fe80::]"},
        {"[::ffff:192.168.0.1]", "[::ffff:c0a8:1]"},
        {"[1::2::3]", ""},
        {"[:::1]", ""},
        {"[1:2:3:4:5:6:7::8]", ""},
        {"[1:2:3:4:5:6:7]", ""},
        {"[1:2:3:4:5:6:7:8:]", ""},
        {"[:1:2:3:4:5:6:7:8]", ""},
        {"[12345::]", ""},
        {"[::1%2541]", ""},
        {"[]", ""},
        {"[::1", ""},
    };
    for (auto [host, canonical] : cases) {
        const std::string expected = *canonical ? "http://" + std::string(canonical) + "/" : "";
        EXPECT_EQ(Canonical("http://" + std::string(host) + "/"), expected) << host;
    }
}

TEST(URL, AHostOfNothingButAccentsTakesNoTime) {
    std::string host;
    // U+0323 sorts before U+0301 in canonical order, so each dot below has to pass all the accents
    // in front of it. Moved one place at a time, 100,000 pairs would take about 5 billion steps.
    for (int i = 0; i < 100'000; ++i) host += "\u0301\u0323";  // to be put in order, each among all others
    // std::clock counts processor time, so waiting for other programs should matter little. The
    // limit is meant to tell quadratic work from fast work, not to measure speed.
    const std::clock_t before = std::clock();
    EXPECT_FALSE(QURL::FromText("http://a" + host + "/").IsValid());
    EXPECT_LT(double(std::clock() - before) / CLOCKS_PER_SEC, 4);
}

// An invalid URL still has text to show, but only PossiblyInvalidSpec gives it. In "1ab:c" the
// digit can't begin a scheme, so it is written escaped as "%31".
TEST(URL, StaysReadableWhenItIsNotValid) {
    for (auto [text, shown] : std::initializer_list<std::pair<const char*, const char*>>{{"http://", "http:"},
                                                                                         {"", ""},
                                                                                         {"http://a%2Fb/c", "http://a%2Fb/c"},
                                                                                         {"http://h:x y/", "http://h:x%20y/"},
                                                                                         {"1ab:c", "%31ab:c"}}) {
        const QURL url = QURL::FromText(text);
        EXPECT_FALSE(url.IsValid());
        EXPECT_EQ(url.SpecOrEmpty(), "");
        EXPECT_EQ(url.PossiblyInvalidSpec(), shown);
        // Even an absolute reference, which needs nothing from its base, gives an empty URL when
        // the base is invalid.
        EXPECT_EQ(url.ResolveRelative("http://other/"), QURL());
    }
}

TEST(URL, IsNotValidWhenItsTextDoesNotFit) {
    std::string text;
    CanonicalizerOutput output(text, 12);
    Parsed parsed;
    EXPECT_TRUE(CanonicalizeURL("http://h/123", output, parsed));
    text.clear();
    EXPECT_FALSE(CanonicalizeURL("http://h/1234", output, parsed));
}

TEST(URL, ResolvesReferences) {
    struct {
        const char *base, *reference, *result;
    } cases[] = {
        {"http://h/a/b/c", "d", "http://h/a/b/d"},
        {"http://h/a/b/c", "../d", "http://h/a/d"},
        {"http://h/a/b/c", "../../../../d", "http://h/d"},
        {"http://h/a/b/c", " /d ", "http://h/d"},
        {"http://h/a/b/c", "//u@g:81/x?y", "http://u@g:81/x?y"},
        {"http://u@h/a/b/c?x", "?q", "http://u@h/a/b/c?q"},
        {"http://h/a?x#y", "#z", "http://h/a?x#z"},
        {"http://h/a?x#y", "", "http://h/a?x"},
        {"http://h/a/b/c", "http:d", "http://h/a/b/d"},
        {"http://h/a/b/c", "HTTPS:d", "https://d/"},
        {"http://h/a/b", "a\tb", "http://h/a/ab"},
        {"http://h/a/b", "x y:z", "http://h/a/x%20y:z"},
        {"http://h/a/b", "%00", ""},
        {"data:text", "#x", "data:text#x"},
        {"data:text", "x", ""},
        {"data:text", "http://h/", "http://h/"},
        {"file:///a/b", "//server/x", "file://server/x"},
        {"file:///a/b", "/", "file:///"},
        {"file:///a/b", "c", "file:///a/c"},
        {"file:///b", ".//c", "file:///c"},
        {"app://Host/a/b", "../c", "app://Host/c"},
        {"app:/a/b", "c", "app:/a/c"},
        {"data:x #y", "", "data:x"},  // a space at the end would be gone when it is read again
        {"filesystem:http://h/temporary/a/b", "../c", "filesystem:http://h/temporary/c"},
        {"filesystem:http://h/temporary/a/b", "//other/c", ""},
    };
    for (auto& c : cases)
        EXPECT_EQ(QURL::FromText(c.base).ResolveRelative(c.reference).SpecOrEmpty(), c.result) << c.base << " " << c.reference;
}

TEST(URL, ReplacesItsParts) {
    // The result is canonicalised again, so a replacement can change more than its own part: with
    // the scheme https, port 443 becomes the default and disappears.
    const auto replaced = [](const char* text, const URLReplacements& replacements) {
        return QURL::FromText(text).WithReplacedParts(replacements).SpecOrEmpty();
    };
    EXPECT_EQ(replaced("http://h/p", URLReplacements().Set(kScheme, "https")), "https://h/p");
    EXPECT_EQ(replaced("http://h:443/p", URLReplacements().Set(kScheme, "https").Clear(kPath)), "https://h/");
    EXPECT_EQ(replaced("http://h/p", URLReplacements().Set(kScheme, "file")), "file://h/p");
    EXPECT_EQ(replaced("http://h:81/", URLReplacements().Clear(kPort)), "http://h/");
    // Setting a ref to empty text leaves a "#" at the end; clearing a part removes it along with
    // its separator, as the port above shows.
    EXPECT_EQ(replaced("http://h/?a#b", URLReplacements().Set(kHost, "G").Set(kQuery, "x y").Set(kRef, "")), "http://g/?x%20y#");
    // An http URL needs a host, so clearing it makes the result invalid.
    EXPECT_EQ(replaced("http://h/", URLReplacements().Clear(kHost)), "");
    EXPECT_EQ(replaced("filesystem:http://h/temporary/a", URLReplacements().Set(kPath, "/b")), "filesystem:http://h/temporary/b");
    EXPECT_EQ(replaced("mailto:a", URLReplacements().Set(kPath, "b")), "mailto:b");
}

// For a filesystem URL the origin, the domain and IsSecureSchemeOrInner go by the URL inside,
// whereas IsSecureScheme looks at the outer scheme alone and is false.
TEST(URL, AnswersWhatTheStackAsks) {
    const QURL nested = QURL::FromText("filesystem:https://h:81/temporary/x");
    // The inner URL ends after the first path segment; "/x" belongs to the outer one.
    EXPECT_EQ(nested.InnerURL()->SpecOrEmpty(), "https://h:81/temporary");
    EXPECT_EQ(nested.OriginOnly().SpecOrEmpty(), "https://h:81/");
    EXPECT_TRUE(nested.IsSecureSchemeOrInner());
    EXPECT_FALSE(nested.IsSecureScheme());
    EXPECT_TRUE(nested.MatchesDomain("h"));

    EXPECT_EQ(QURL::FromText("https://h/").PortOrSchemeDefault(), 443);
    EXPECT_EQ(QURL::FromText("http://h:8080/").PortOrSchemeDefault(), 8080);
    EXPECT_EQ(QURL::FromText("mailto:a").PortOrSchemeDefault(), -1);

    // A referrer loses the username, password and ref but keeps the query. A scheme such as ftp
    // gives an empty URL instead.
    EXPECT_EQ(QURL::FromText("http://u:p@h/x?q#f").AsReferrer().SpecOrEmpty(), "http://h/x?q");
    EXPECT_EQ(QURL::FromText("ftp://h/").AsReferrer(), QURL());
    EXPECT_EQ(QURL::FromText("data:x").OriginOnly(), QURL());
    EXPECT_EQ(QURL::FromText("http://u@h/x?q#f").PathAndQuery(), "/x?q");
    EXPECT_EQ(QURL::FromText("http://[::1]/").HostWithoutBrackets(), "::1");
    EXPECT_TRUE(QURL::FromText("http://[::1]/").HostIsIPLiteral());
    EXPECT_FALSE(QURL::FromText("http://h/").HostIsIPLiteral());
}

// A match must begin at a label: "ay.z" ends in "y.z" but isn't in that domain. A dot in front of
// the domain asks for a label before it, so "y.z" doesn't match ".y.z". The final dot of a host is
// ignored, and an empty domain matches nothing here.
TEST(URL, MatchesDomainsLabelByLabel) {
    struct {
        const char *url, *domain;
        bool matches;
    } cases[] = {
        {"http://a.b.y.z./", "y.z", true}, {"http://a.b.y.z./", ".y.z", true}, {"http://a.b.y.z/", "b.y", false},
        {"http://ay.z/", "y.z", false},    {"http://y.z/", "y.z", true},       {"http://y.z/", ".y.z", false},
        {"http://z/", "y.z", false},       {"http://y.z/", "", false},
    };
    for (auto& c : cases) EXPECT_EQ(QURL::FromText(c.url).MatchesDomain(c.domain), c.matches) << c.url << " " << c.domain;
}

TEST(URL, GoesToThePhoneAndIntoCookies) {
    // "|", "[" and "]" stay as they are in a canonical query, so they are escaped only in this
    // conversion.
    EXPECT_EQ(NSURLTextFromQURL(QURL::FromText("http://h/p?a|b[c]")), "http://h/p?a%7Cb%5Bc%5D");
    EXPECT_EQ(NSURLTextFromQURL(QURL()), std::nullopt);
    // The username, port and path are dropped and https becomes http; the file URL below comes
    // back whole.
    EXPECT_EQ(CookieSourceOfURL(QURL::FromText("https://u@h:8443/p")), "http://h/");
    EXPECT_EQ(CookieSourceOfURL(QURL::FromText("file:///a")), "file:///a");
}

}  // namespace net
