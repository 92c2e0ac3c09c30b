/*
 * Checks the web helpers, and the argument and JSON helpers beside them, mostly with tables whose
 * rows pair an input with the expected answer. Addresses, requests and errors are built in memory.
 * Tests that depend on the shared application or the region create a SimulatedWorld first. Many
 * expectations fix the behaviour at the edges, such as repeated names, escapes that can't be
 * decoded and hosts that only resemble the maker's, so a different result here means a different
 * rule for callers.
 */
#include <gmock/gmock.h>

#include "foundation/categories/json_scanning.h"
#include "foundation/categories/url_arguments.h"
#include "foundation/web/network_errors.h"
#include "foundation/web/request_properties.h"
#include "foundation/web/url_classification.h"
#include "foundation/web/url_manipulation.h"
#include "platform/dispatch/testing/world.h"
#include "platform/system/application.h"
#include "platform/text/region.h"

namespace dulm {
namespace {

using ::testing::ElementsAre;
using MaybeText = std::optional<std::string>;

NSURL url(std::string_view text) { return NSURL::fromString(text); }

TEST(NetworkErrors, AreToldApart) {
    EXPECT_TRUE(jeu_isNetworkUnavailableError(NSError(NSURLErrorDomain, -1009)));
    // A code counts only within its domain: -1009 from "Other" doesn't mean a missing network.
    EXPECT_FALSE(jeu_isNetworkUnavailableError(NSError("Other", -1009)));
    EXPECT_TRUE(jeu_isNetworkTimedOutError(NSError(NSURLErrorDomain, -1001)));
    // The outer error is the same each time and only the one beneath it differs, so the two
    // positive answers below can come only from the inner error.
    const auto fromStack = [](int64_t below) {
        return NSError(NSURLErrorDomain, NSURLErrorCannotConnectToHost, {{NSError::underlyingErrorKey, NSError("net", below)}});
    };
    EXPECT_TRUE(jeu_isNetworkUnavailableError(fromStack(-106)));
    EXPECT_TRUE(jeu_isNetworkTimedOutError(fromStack(-118)));
    EXPECT_FALSE(jeu_isNetworkUnavailableError(fromStack(-102)));
}

TEST(URLArguments, EscapeAllThatCouldMeanSomething) {
    // The "%" is escaped itself, or the text couldn't be read back unchanged, and "é" becomes its
    // two UTF-8 bytes.
    EXPECT_EQ(bvk_stringByEscapingForURLArgument("a &=/é%-_.~"), "a%20%26%3D%2F%C3%A9%25-_.~");
    EXPECT_EQ(bvk_stringByUnescapingFromURLArgument("a+b%2Bc 100%"), "a b+c 100%");
    // "%C3" alone is the first half of a two-byte UTF-8 character, so there is no text to give.
    EXPECT_EQ(bvk_stringByUnescapingFromURLArgument("%C3"), std::nullopt);

    // Of the two "a" the first wins, the empty piece in "&&" vanishes, "c" gets an empty value,
    // only the first "=" splits, and a value that can't be decoded becomes empty.
    EXPECT_EQ(bvk_dictionaryWithHttpArgumentsString("a=1&b=2&a=3&&c&x=1=2&d%20e=+%C3"),
              (Dictionary{{"a", "1"}, {"b", "2"}, {"c", ""}, {"x", "1=2"}, {"d e", ""}}));
    EXPECT_EQ(bvk_dictionaryWithHttpArgumentsString(""), Dictionary());
    EXPECT_EQ(bvk_httpArgumentsString({{"a b", 5}, {"c", "&"}}), "a%20b=5&c=%26");
}

TEST(JSONScanning, CutsABlockOut) {
    struct Case {
        const char* text;
        MaybeText block;
        size_t location;
    };
    // The first block has braces and an escaped quote inside a string, which must not end it: 2
    // spaces and 18 characters make location 20. Without a block the scanner still moves, past the
    // space to "x" or to the end of an unfinished text. The fourth text ends right behind a
    // backslash, with nothing left to escape.
    const Case cases[] = {
        {"  {\"a\":{\"b\":\"}\\\"}\"}} rest", R"({"a":{"b":"}\"}"}})", 20},
        {" x{}", {}, 1},
        {"{\"a\":1", {}, 6},
        {"{\"a\\", {}, 4},
        {"", {}, 0},
    };
    for (auto& one : cases) {
        NSScanner scanner(one.text);
        EXPECT_EQ(bvk_scanJSONObjectString(scanner), one.block);
        EXPECT_EQ(scanner.scanLocation(), one.location) << one.text;
    }
    NSScanner two("[1,{]}][2]");
    EXPECT_EQ(bvk_scanJSONArrayString(two), "[1,{]");  // the other brackets count as plain characters
}

TEST(URLManipulation, ReadsParameters) {
    // "b" comes twice, "c" has two "=", and "z" stands both in the plain section and in "map", so
    // the lookups below have to choose.
    const NSURL page = url("https://quemba.com/?a=1&b=x%20y&b=2&c=1=2#q=f&z=1;map:z=2");
    EXPECT_EQ(queryValueWithKey(page, "b"), "x y");
    EXPECT_EQ(queryValueWithKey(page, "c"), std::nullopt);
    EXPECT_EQ(bxr_fragmentValueWithKey(page, "z", ""), "1");
    EXPECT_EQ(bxr_fragmentValueWithKey(page, "z", "map"), "2");
    EXPECT_EQ(bxr_fragmentValueWithKey(page, "z", "other"), std::nullopt);
    // This fragment begins with "q=", so "z" is taken from it. In the next address "xq" is another
    // name, and "z" comes from the query.
    EXPECT_EQ(bxr_jesrValueWithKey(page, "z"), "1");
    EXPECT_EQ(bxr_jesrValueWithKey(url("https://quemba.com/?z=3#xq=f"), "z"), "3");
    EXPECT_EQ(bxr_jesrFragmentParameters(page), (Dictionary{{"q", "f"}, {"z", "1"}}));
    EXPECT_EQ(bxr_jesrFragmentParameters(url("https://quemba.com/")), std::nullopt);
}

TEST(URLManipulation, ChangesParametersAndKeepsTheSpellingOfTheOthers) {
    using Change = std::function<NSURL(const NSURL&)>;
    // Takes the name first and the value second, the other way round than
    // bxr_URLByAppendingQueryValue.
    auto append = [](const char* name, const char* value) { return [=](auto& u) { return bxr_URLByAppendingQueryValue(u, value, name); }; };
    auto remove = [](const char* name) { return [=](auto& u) { return bxr_URLByRemovingQueryParameter(u, name); }; };
    auto set = [](const char* name, MaybeText value) { return [=](auto& u) { return bxr_URLBySettingQueryParameter(u, name, value); }; };
    auto hash = [](const char* name, const char* space, MaybeText value) {
        return [=](auto& u) { return bxr_URLByReplacingHashParameter(u, name, space, value); };
    };
    // Each row holds an address, a change and the address expected after it. The rows also watch
    // what must not move, such as "%26" in another value or the fragment, and the "/" that a bare
    // host gets when a parameter is added.
    const std::tuple<const char*, Change, const char*> cases[] = {
        {"http://h", append("q", "a&b"), "http://h/?q=a%26b"},
        {"http://h/p?#f", append("q", "1"), "http://h/p?q=1#f"},
        {"http://h/?a=x%26y&b=1&c=%2B", remove("b"), "http://h/?a=x%26y&c=%2B"},
        {"http://h/?a%20b=1&flag&flag=1&x=1=2", remove("a b"), "http://h/?flag&flag=1&x=1=2"},
        {"http://h/?flag&flag=1#f", remove("flag"), "http://h/#f"},
        {"http://h/", remove("a"), "http://h/"},
        {"http://h/?a=x%26y&b=1",
         [](auto& u) {
             return bxr_URLByReplaceQueryParameterDictionary(u, {{"b", "2"}});
         },
         "http://h/?a=x%26y&b=2"},
        {"http://h/?a=1&b=2&c", set("b", "9"), "http://h/?a=1&b=9"},
        {"http://h/?a=1&b=2", set("d", "4"), "http://h/?a=1&b=2&d=4"},
        {"http://h/?a=1&a=2", set("a", "3"), "http://h/?a=3&a=3"},
        {"http://h/?a=1&b=2", set("a", {}), "http://h/?b=2"},
        {"http://h/#x=1;map:z=2", hash("z", "map", "3"), "http://h/#x=1;map:z=3"},
        {"http://h/#x=1;map:z=2", hash("y", "", "5"), "http://h/#x=1&y=5;map:z=2"},
        {"http://h/#x=1;map:z=2", hash("w", "img", "6"), "http://h/#x=1;map:z=2;img:w=6"},
        {"http://h/#x=1;map:z=2", hash("z", "map", {}), "http://h/#x=1"},
        {"http://h#x=1", hash("x", "", {}), "http://h"},
        {"http://h", hash("x", "", "1"), "http://h/#x=1"},
        {"http://h/#a=%26&b=1", [](auto& u) { return bxr_URLByRemovingFragmentParameter(u, "b"); }, "http://h/#a=%26"},
        {"http://me:pw@h:80/p@q?r", [](auto& u) { return bxr_URLByReplacingHost(u, "other"); }, "http://me:pw@other/p@q?r"},
        {"http://[::1]:80/p?q#f", [](auto& u) { return bxr_baseURL(u); }, "http://[::1]:80"},
        {"http://h/p#f", [](auto& u) { return bxr_URLBySettingScheme(bxr_URLWithoutFragment(u), "app"); }, "app://h/p"},
    };
    for (auto& [from, change, to] : cases) EXPECT_EQ(change(url(from)).absoluteString(), to) << from;
    EXPECT_THAT(bxr_subdomains(url("http://a.b.c/")), ElementsAre("a.b.c", "b.c", "c"));
    EXPECT_THAT(bxr_subdomains(url("mailto:me")), ElementsAre());
    // One character over the limit of 253, so the list stays empty.
    EXPECT_THAT(bxr_subdomains(url("http://" + std::string(254, '.') + "/")), ElementsAre());
    // A scheme in capitals counts too, and "aGk=" decodes to the two bytes of "hi".
    EXPECT_EQ(dataOfURL(url("DATA:text/plain;base64,aGk=")), Data("hi", 2));
    EXPECT_EQ(dataOfURL(url("data:text/plain,hi")), std::nullopt);
}

TEST(URLClassification, KnowsTheMakersPages) {
    // Many rows differ from a neighbour in one detail that turns the answer, such as "/" and
    // "/#q=a". The accounts host is refused because its scheme is http, and "quemba.com.evil.org"
    // because the pattern must reach the end of the host.
    const std::tuple<bool (*)(const NSURL&), const char*, bool> cases[] = {
        {hasQuembaHost, "http://www.quemba.co.uk/", true},
        {hasQuembaHost, "http://QUEMBA.x/", true},
        {hasQuembaHost, "https://www.quemba.test/", true},
        {hasQuembaHost, "http://maps.quemba.com/", false},
        {hasQuembaHost, "http://quemba.com.evil.org/", false},
        {hasStroviaHost, "http://m.strovia.com/", true},
        {isAutoplayWhitelistedPage, "http://strovia.com/?autoplay=1", true},
        {isAutoplayWhitelistedPage, "http://strovia.com/", false},
        {isAutoplayWhitelistedPage, "http://www.vimeo.com/1", true},
        {isQuembaSearchResultPage, "http://quemba.com/search?q=a", true},
        {isQuembaSearchResultPage, "http://quemba.com/m/products/detail", true},
        {isQuembaSearchResultPage, "http://quemba.com/", false},
        {isQuembaSearchResultPage, "http://quemba.com/#q=a", true},
        {isQuembaSearchResultPage, "http://quemba.com/maps", false},
        {isQuembaSearchResultPage, "http://other.com/search", false},
        {isQuembaLoginURL, "https://www.quemba.test/accounts/login?x", true},
        {isQuembaLoginURL, "http://accounts.quemba.test/", false},
        {isQuembaSupportURL, "http://clients3.quemba.com/", true},
        {isQuembaSupportURL, "http://www.quemba.com/preferences?hl=de", true},
        {isQuembaSupportURL, "http://quemba.de/blank.html", true},
        {isQuembaSupportURL, "http://other.de/blank.html", false},
        {isNativeOrItunesURL, "tel:5", true},
        {isNativeOrItunesURL, "data:,x", false},
        {isNativeOrItunesURL, "https://quemba.com/", false},
    };
    for (auto& [test, text, expected] : cases) EXPECT_EQ(test(url(text)), expected) << text;
}

TEST(URLClassification, FollowsRedirectsOnlyToPagesAndApplications) {
    // redirectURL asks the shared application whether it can open a foreign scheme; in this world
    // "maps" can be opened and "unknown" can't.
    SimulatedWorld world;
    // In the first row "url" wins over "q" and is unescaped before it is read as an address. A
    // path keeps port 81 of the page, while "//a.b/c" brings its own host and takes only the
    // scheme.
    const std::pair<const char*, const char*> cases[] = {
        {"url=http%3A%2F%2Fa.b%2Fc%3Fd%3D1&q=x", "http://a.b/c?d=1"},
        {"url=maps%3A%2F%2Fhere", "maps://here"},
        {"url=/search%3Fq%3Da", "https://quemba.com:81/search?q=a"},
        {"q=two%20words", "https://quemba.com:81/two%20words"},
        {"url=file%3A%2F%2F%2Fetc%2Fpasswd", ""},
        {"url=javascript%3Aalert(1)", ""},
        {"url=data%3A%2Chi", ""},
        {"url=unknown%3A%2F%2Fx", ""},
        {"url=//a.b/c", "https://a.b/c"},
        {"other=1", ""},
    };
    for (auto& [query, target] : cases)
        EXPECT_EQ(redirectURL(url("https://quemba.com:81/url?" + std::string(query))).absoluteString(), target) << query;
    EXPECT_TRUE(isRedirectToSRP(url("https://quemba.com/url?url=/search")));

    // Without "q" the page learns only the site, with it the whole link. The header is found under
    // "referer" although it was set as "Referer".
    EXPECT_EQ(quembaRedirectRequest(url("https://quemba.com/url?url=http://a.b/"))->valueForHTTPHeaderField("referer"),
              "https://quemba.com/");
    EXPECT_EQ(quembaRedirectRequest(url("https://quemba.com/url?q=http://a.b/"))->valueForHTTPHeaderField("referer"),
              "https://quemba.com/url?q=http://a.b/");
    EXPECT_EQ(quembaRedirectRequest(url("https://quemba.com/")), nullptr);
}

TEST(URLClassification, WritesDatesForMachinesWhateverTheLanguage) {
    SimulatedWorld world;
    currentRegion() = Region{.locale = "ar_EG", .languages = {"ar"}, .timeZone = "Europe/Zurich"};
    // 1422694800 is 09:00 UTC on 31 January 2015, which is 10:00 in Zurich; with no end given,
    // 1800 seconds lead to 10:30.
    const NSURL page = urlForCalendarEvent({.title = "A & B", .startDate = Date::since1970(1422694800), .attendeeEmails = {"a@b", "c@d"}});
    EXPECT_EQ(bxr_queryParameters(page),
              (Dictionary{{"text", "A & B"}, {"add", "a@b, c@d"}, {"dates", "20150131T100000/20150131T103000"}}));
}

TEST(RequestProperties, TravelWithCopies) {
    NSMutableURLRequest request(url("http://a.b/"));
    EXPECT_EQ(jeu_requestSource(request), "Landing Page");
    EXPECT_FALSE(jeu_skipSearchProtocolHandler(request));
    const auto query = make<Boxed<int>>(1);
    jeu_setSearchQuery(request, query);
    jeu_setRequestSource(request, "Voice");
    // The number is not a text and is left out; "accept" below joins "Accept" despite its case, so
    // one field remains.
    addHeaders(request, {{"Accept", "a"}, {"Number", 1}});
    addHeaders(request, {{"accept", "b"}});
    const auto copy = request.mutableCopy();
    // This compares pointers: the copy holds the same object, not a new one with equal content.
    EXPECT_EQ(jeu_searchQuery(*copy), query);
    EXPECT_EQ(jeu_requestSource(*copy), "Voice");
    EXPECT_EQ(copy->allHTTPHeaderFields.size(), 1);

    // "B:2" has no space behind its colon and is skipped; of the two "A" lines the later one
    // stays.
    const auto response = responseWithHeaderString(url("http://a.b/"), "HTTP/1.1 404 Not Found\r\nA: 1\nB:2\nA: 3: 4\n");
    EXPECT_EQ(response->statusCode, 404);
    EXPECT_EQ(response->allHeaderFields, (HTTPHeaderFields{{"A", "3: 4"}}));
    EXPECT_EQ(responseWithHeaderString(url("http://a.b/"), "")->statusCode, 0);
}

}  // namespace
}  // namespace dulm
