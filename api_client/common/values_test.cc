/*
 * Checks the values that both clients are built on: date-times, numbers and bytes in JSON texts,
 * URLs, versions and URI templates. Most tests walk through a table of inputs and expected
 * results, and name the input when a case fails. The date-time tests give both clients the same
 * text or moment and point out where they differ. Tests that use time zones keep a simulated world
 * alive while they run.
 */
#include <gtest/gtest.h>

#include "api_client/common/json_values.h"
#include "api_client/jsonrpc/date_time.h"
#include "api_client/jsonrpc/utilities.h"
#include "api_client/rest/date_time.h"
#include "api_client/rest/uri_template.h"
#include "api_client/testing/api_world.h"

namespace dulm {
namespace {

constexpr double january2 = 1420156800;  // 2015, 00:00 UTC
// 1420156800 + 36000 + 1200 + 30 = 1420194030.
constexpr double at102030 = january2 + 10 * 3600 + 20 * 60 + 30;

TEST(DateTimes, ReadAndWriteBackInEachClientsWay) {
    // The moment is the clock's time minus the offset: at -08:00 it lies 28800 s later, and .250
    // makes that 28800.25. At +05 it is 18000 s earlier, and .5 makes that -17999.5. A date alone
    // stands for noon.
    const struct {
        const char *text, *rpc, *rest;
        double since1970;
    } cases[] = {
        {"2015-01-02T10:20:30.250-08:00", "2015-01-02T10:20:30.250-08:00", "2015-01-02T10:20:30.250-08:00", at102030 + 28800.25},
        {"2015-01-02T10:20:30.5+05", "2015-01-02T10:20:30.500+05:00", "2015-01-02T10:20:30.500+05:00", at102030 - 17999.5},
        {"2015-01-02t10:20:30.000z", "2015-01-02T10:20:30Z", "2015-01-02T10:20:30Z", at102030},
        {"2015-01-02 10:20:30", "2015-01-02T10:20:30Z", "2015-01-02T10:20:30Z", at102030},
        {"2015-01-02T10:20:30+00:00", "2015-01-02T10:20:30+00:00", "2015-01-02T10:20:30+00:00", at102030},
        {"2015-01-02", "2015-01-02", "2015-01-02", january2 + 12 * 3600},
        {"2015-01-02T10:20", "2015-01-02T10:20:00Z", "2015-01-02T10:20:00Z", at102030 - 30},
        {"2015-01-01T23:59:59.9995Z", "2015-01-02T00:00:00Z", "2015-01-02T00:00:00Z", january2},
    };
    for (auto& one : cases) {
        SCOPED_TRACE(one.text);
        const auto rpc = PWXDateTime::dateTimeWithRFC3339String(one.text);
        const auto rest = PWXDDateTime::dateTimeWithRFC3339String(one.text);
        EXPECT_EQ(rpc.RFC3339String(), one.rpc);
        EXPECT_EQ(rest.RFC3339String(), one.rest);
        // Doubles can be compared exactly here: the fractions are 0, .25 and .5, which have exact
        // binary forms.
        EXPECT_EQ(rpc.date().since1970(), one.since1970);
        EXPECT_EQ(rest.date().since1970(), one.since1970);
    }
}

TEST(DateTimes, OnlyTheOlderClientKeepsLocalFieldsAndAnUnknownOffset) {
    SimulatedWorld world;
    EXPECT_EQ(PWXDateTime::dateTimeWithRFC3339String("2015-01-02T10:20:30-08:00").dateComponents().hour, 10);
    // 10:20 at -08:00 is 18:20 in UTC, and this client gives its components in UTC.
    EXPECT_EQ(PWXDDateTime::dateTimeWithRFC3339String("2015-01-02T10:20:30-08:00").dateComponents().hour, 18);
    EXPECT_EQ(PWXDDateTime::dateTimeWithRFC3339String("2015-01-02T10:20:30-00:00").stringValue(), "2015-01-02T10:20:30+00:00");
    const auto unknown = PWXDateTime::dateTimeWithRFC3339String("2015-01-02T10:20:30-00:00");
    EXPECT_EQ(unknown.stringValue(), "2015-01-02T10:20:30-00:00");
    // "-00:00" says that the offset is unknown, so the clock's time is taken as one in the default
    // zone. The offset is asked for at the resulting moment, as it may change with the season.
    EXPECT_EQ(unknown.date().since1970(), at102030 - NSTimeZone::defaultTimeZone().secondsFromGMT(unknown.date()));
    // The same moment, but unequal, since the offsets differ.
    EXPECT_NE(PWXDDateTime::dateTimeWithRFC3339String("2015-01-02T10:00:00Z"),
              PWXDDateTime::dateTimeWithRFC3339String("2015-01-02T11:00:00+01:00"));
}

TEST(DateTimes, FromAMoment) {
    SimulatedWorld world;
    const auto zurich = NSTimeZone::timeZoneWithName("Europe/Zurich");
    const Date moment = Date::since1970(at102030);
    EXPECT_EQ(PWXDateTime::dateTimeWithDate(moment, zurich).stringValue(), "2015-01-02T11:20:30+01:00");
    EXPECT_EQ(PWXDateTime::dateTimeWithDate(moment, NSTimeZone::timeZoneWithName("Universal")).stringValue(), "2015-01-02T10:20:30Z");
    // The missing day counts as 1, and the offset is that of summer time in July, not the +01:00
    // of the case in January.
    EXPECT_EQ(PWXDateTime::dateTimeWithDateComponents({.year = 2015, .month = 7, .hour = 9}, zurich).stringValue(),
              "2015-07-01T09:00:00+02:00");
    // 00:30 UTC on 25 October 2015, when Zurich's clocks show 02:30 for the first time; an hour
    // later they show it again. The fields alone can't tell the two apart, so the date-time has to
    // remember which one it was.
    const Date inTheHourThatComesTwice = Date::since1970(1445733000);
    EXPECT_EQ(PWXDateTime::dateTimeWithDate(inTheHourThatComesTwice, zurich).date(), inTheHourThatComesTwice);
    auto moved = PWXDateTime::dateTimeWithRFC3339String("2015-07-01T09:00:00Z");
    // Changes the zone and keeps what the clock shows: it is still 09:00, and the moment moves by
    // two hours.
    moved.setTimeZone(zurich);
    EXPECT_EQ(moved.stringValue(), "2015-07-01T09:00:00+02:00");

    EXPECT_EQ(PWXDDateTime::dateTimeWithDate(moment + 0.9996).stringValue(), "2015-01-02T10:20:31Z");
    // A quarter second before 1970 belongs to the last second of 1969, with 750 ms and not with
    // -250.
    EXPECT_EQ(PWXDDateTime::dateTimeWithDate(Date::since1970(-0.25)).stringValue(), "1969-12-31T23:59:59.750Z");
    // The offset is in minutes: -690 is 11 hours and 30 minutes back, which leads into the day
    // before.
    EXPECT_EQ(PWXDDateTime::dateTimeWithDate(moment, -690).stringValue(), "2015-01-01T22:50:30-11:30");
    EXPECT_EQ(PWXDDateTime::dateTimeForAllDayWithDate(moment + 0.5), PWXDDateTime::dateTimeWithRFC3339String("2015-01-02"));
}

TEST(JSONValues, NumbersInTexts) {
    // Without a "." a text turns into a number in any case, if need be 0 as for "none". With one
    // it has to be a number to its end, or it stays a text.
    const std::pair<Value, Value> cases[] = {
        {"-12", -12}, {"12px", 12},   {"1.25", 1.25},     {"18446744073709551615", UINT64_MAX},
        {"none", 0},  {"a.b", "a.b"}, {"1.2.3", "1.2.3"}, {Array(), Array()},
    };
    for (auto& [given, expected] : cases) EXPECT_EQ(NumberFromJSONString(given), expected) << given.description();
}

TEST(JSONValues, WebSafeBase64) {
    // The bytes fb ff bf split into the digits 62, 63, 62, 63, which are the two characters that
    // differ from plain Base64.
    const std::pair<std::string, const char*> both[] = {{"", ""}, {"\xff", "_w=="}, {"ab", "YWI="}, {"\xfb\xff\xbf", "-_-_"}};
    for (auto& [bytes, text] : both) {
        EXPECT_EQ(WebSafeBase64StringFromData(Data(bytes)), text);
        EXPECT_EQ(DataFromWebSafeBase64String(text), Data(bytes));
    }
    // None of the four is in the alphabet, so they count as 0 and give three zero bytes.
    EXPECT_EQ(DataFromWebSafeBase64String("+/ \n"), Data(std::string(3, 0)));
    EXPECT_EQ(DataFromWebSafeBase64String("===="), Data());
    // The first two have the wrong length. "ää" has four bytes in UTF-8, so it passes that check
    // and fails for not being ASCII.
    for (const char* text : {"YWJjZ", "YWI", "ää"}) EXPECT_FALSE(DataFromWebSafeBase64String(text)) << text;
}

// New parameters go behind those the URL has, sorted ignoring case, with "+" for a space; the
// general encoding below leaves spaces alone.
TEST(RPCUtilities, URLsAndVersions) {
    EXPECT_EQ(PWXUtilities::URLWithString("https://a.test/?x=1", {{"b", "1&2+3"}, {"C", "é"}, {"a", "x y"}}).absoluteString(),
              "https://a.test/?x=1&a=x+y&b=1%262%2B3&C=%C3%A9");
    EXPECT_EQ(PWXUtilities::stringByPercentEncodingUTF8ForString("5% é\n"), "5%25 %C3%A9%0A");
    // Parts are compared as numbers, so 2 comes before 10. Missing parts count as 0, and the fifth
    // part of "1.2.0.0.7" makes no difference.
    EXPECT_TRUE(PWXUtilities::compareVersion("1.2", "1.10") < 0);
    EXPECT_TRUE(PWXUtilities::compareVersion("1.2", "1.2.0.0.7") == 0);
    EXPECT_TRUE(PWXUtilities::compareVersion("0.0.1", "") > 0);
}

const char* const templateValues = R"({"empty": "", "b": "x", "ids": [1, 2], "none": [], "path": "a/b c", "segments": ["a", "b"],
    "m": {"k": "v", "e": ""}, "yes": true, "real": 100.0, "nested": [[1]], "counts": {"a": 1}, "null": null})";

TEST(URITemplate, Expands) {
    // "+" repeats the name for each element, while "*" drops it. An empty array counts as
    // undefined, so its default applies, and a default given once holds for later uses of the
    // name. An expression that isn't closed runs to the end of the text: "a{b" gives "ax".
    const std::pair<const char*, const char*> cases[] = {
        {"{?empty,b,missing}", "?empty&b=x"},
        {"{?ids+}", "?ids=1&ids=2"},
        {"{?ids}", "?ids=1,2"},
        {"{?ids*}", "?1&2"},
        {"a{?none+}", "a"},
        {"{/segments*}", "/a/b"},
        {"{.segments+}", ".segments.a.segments.b"},
        {"{+path}", "a/b%20c"},
        {"{path}", "a%2Fb%20c"},
        {"{;m}", ";e,k,v"},
        {"{?m+}", "?m.e&m.k=v"},
        {"{/m*}", "/e//k/v"},
        {"{yes,real}", "true,100"},
        {"{x=d%65f}-{x}-{none=n}", "def-def-n"},
        {"{}{,}{?}}", "{}{,}{?}}"},
        {"a{b", "ax"},
        {"a{", "a"},
        {"a{,", "a{,"},
        {"{#b}{&b}", ""},
        {"{missing:3}{b:}", "x"},
    };
    for (auto& [text, expected] : cases) EXPECT_EQ(PWXDURITemplate::expandTemplate(text, parsedJSON(templateValues)), expected) << text;
}

// A null value raises, while a name that isn't there expands to nothing. A length such as ":3"
// raises for `b`, which has a value, but not for a missing name.
TEST(URITemplate, RaisesAtWhatItDoesNotSupport) {
    for (const char* text : {"{|b}", "{b:3}", "{nested}", "{counts}", "{null}", "{%ff}"})
        EXPECT_THROW(PWXDURITemplate::expandTemplate(text, parsedJSON(templateValues)), NSException) << text;
}

}  // namespace
}  // namespace dulm
