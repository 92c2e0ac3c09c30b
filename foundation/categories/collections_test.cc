/*
 * Tests the helpers for collections, for text from bytes, for downloads with a time limit and for
 * facts about the locale. The download test runs in simulated time, so its waits can be checked to
 * the exact second. It and the locale test build a SimulatedWorld before they call anything.
 */
#include "foundation/categories/collections.h"

#include <gtest/gtest.h>

#include "foundation/categories/data_text.h"
#include "foundation/categories/locale_facts.h"
#include "platform/dispatch/testing/world.h"
#include "platform/text/region.h"

namespace dulm {
namespace {

TEST(Collections, ChangeOneThing) {
    const std::vector<int> list{1, 2, 1, 3};
    EXPECT_EQ(arrayByRemovingObjectAtIndex(list, 1), (std::vector{1, 1, 3}));
    // Index 4 is one past the end: the range is clipped to nothing and the list comes back whole.
    EXPECT_EQ(arrayByRemovingObjectAtIndex(list, 4), list);
    EXPECT_EQ(arrayByRemovingObjectsInRange(list, {1, 2}), (std::vector{1, 3}));
    // The length is clipped to the two elements left from index 2 on, so `notFound` as a length
    // takes the rest.
    EXPECT_EQ(arrayByRemovingObjectsInRange(list, {2, NSRange::notFound}), (std::vector{1, 2}));
    EXPECT_EQ(arrayByRemovingObject(list, 1), (std::vector{2, 3}));
    struct Named : NSObject {
        explicit Named(int n) : name(n) {}
        bool isEqual(const NSObject& other) const override { return dynamic_cast<const Named&>(other).name == name; }
        int name;
    };
    // Three separate objects, and a fourth to name what goes: both with name 1 are removed, so
    // `isEqual` decides and not the address.
    EXPECT_EQ(arrayByRemovingObject(std::vector{make<Named>(1), make<Named>(2), make<Named>(1)}, make<Named>(1)).size(), 1);
    EXPECT_EQ(dictionaryByAddingEntriesFromDictionary({{"a", 1}, {"b", 1}}, {{"b", 2}, {"c", 2}}),
              (Dictionary{{"a", 1}, {"b", 2}, {"c", 2}}));
    auto join = [](int previous, int current) { return std::vector<std::pair<int, int>>{{previous, current}}; };
    EXPECT_EQ(constraintsJoiningComponentsUsingBlock(std::vector{1, 2, 3}, join), (std::vector<std::pair<int, int>>{{1, 2}, {2, 3}}));
    EXPECT_TRUE(constraintsJoiningComponentsUsingBlock(std::vector{1}, join).empty());
}

TEST(Collections, TypedReadsRefuseOtherKinds) {
    const Dictionary dictionary{{"number", 5}, {"text", "5"}, {"list", Array{1}}};
    EXPECT_EQ(stringForKey(dictionary, "text"), "5");
    EXPECT_EQ(stringForKey(dictionary, "number"), std::nullopt);
    EXPECT_EQ(numberForKey(dictionary, "number"), Number(5));
    EXPECT_EQ(numberForKey(dictionary, "text"), std::nullopt);
    EXPECT_EQ(arrayForKey(dictionary, "list"), Array{1});
    EXPECT_EQ(dictionaryForKey(dictionary, "missing"), std::nullopt);
}

TEST(Collections, FindTheWayDownATree) {
    auto node = [](const char* name, Array children = {}) { return Dictionary{{"name", name}, {"children", children}}; };
    // Two nodes are called d, at 0-1-0 and at 1, and the 5 stands before e, so one tree shows both
    // the order and the stop.
    const Array tree{node("a", {node("b"), node("c", {node("d")})}), node("d"), 5, node("e")};
    auto find = [&](const char* name) { return findIndexPathWithValue(tree, name, "name", "children"); };
    EXPECT_EQ(find("d"), (NSIndexPath{{0, 1, 0}})) << "children come before later siblings";
    EXPECT_EQ(find("e"), std::nullopt) << "the search ends at what is no dictionary";
    EXPECT_EQ(findIndexPathWithValue({}, "a", "name", "children"), std::nullopt);
    EXPECT_EQ(appendIndexPath({{1, 2}}, {{3}}), (NSIndexPath{{1, 2, 3}}));
}

TEST(DataText, ReadsSimpleEncodings) {
    // The byte 0xE9 is é in Latin-1, lies beyond ASCII, and in UTF-8 opens a sequence that the
    // data doesn't finish.
    const Data data("a\xe9", 2);
    EXPECT_EQ(bxr_stringWithEncoding(data, NSISOLatin1StringEncoding), "aé");
    EXPECT_EQ(bxr_stringWithEncoding(data, NSASCIIStringEncoding), std::nullopt);
    EXPECT_EQ(jeu_UTF8StringValue(data), std::nullopt);
}

TEST(DataText, WaitsForADownloadAsLongAsItMay) {
    for (int seed = 0; seed < 20; ++seed) {
        SimulatedWorld world(seed);
        // Must hold for every seed, so a reader set in one round may not survive into the next
        // world.
        EXPECT_EQ(jeu_dataWithContentsOfURL("http://quemba.test/", 1s), std::nullopt) << "nobody loads URLs";
        shared<URLContents>().read = [](auto& url) -> std::optional<Data> {
            // Nobody signals this semaphore, so each read takes the full 2 seconds of simulated
            // time.
            Semaphore().wait(2s);
            if (url.empty()) return std::nullopt;
            return Data(url);
        };
        const Duration start = world.engine.now();
        EXPECT_EQ(jeu_dataWithContentsOfURL("a", 1s), std::nullopt);
        EXPECT_EQ(world.engine.now() - start, 1s);
        EXPECT_EQ(jeu_dataWithContentsOfURL("a", 3s), Data(std::string("a")));
        // The second call starts at 1s and its read takes 2s. It ends at 3s only if it needn't
        // wait for the first read, which goes on until 2s.
        EXPECT_EQ(world.engine.now() - start, 3s);
        EXPECT_EQ(jeu_dataWithContentsOfURL("", 9s), std::nullopt);
        // From 3s on the read takes its 2s and fails; the limit of 9s isn't used up.
        EXPECT_EQ(world.engine.now() - start, 5s) << "a failure is known at once";
    }
}

TEST(LocaleFacts, FollowTheUsersRegion) {
    SimulatedWorld world;
    struct Case {
        const char* locale;
        bool twelveHours;
    };
    for (auto& [locale, twelveHours] : {Case{"en_US", true}, {"de_DE", false}, {"fr_CA", false}, {"ko_KR", true}, {"ja_JP", false}})
        EXPECT_EQ(bxr_usesTwelveHourClockFormat(NSLocale(locale)), twelveHours) << locale;
    EXPECT_FALSE(bxr_isLocationReportingEnabled(NSLocale("ko_KR")));
    EXPECT_TRUE(bxr_isLocationReportingEnabled(NSLocale("en")));
    EXPECT_TRUE(bxr_isCountryCodeUSA(NSLocale("en_US")));

    for (auto& [language, delimited] : std::map<std::string, bool>{{"en", true}, {"zh-Hant-TW", false}, {"th", false}, {"zh", true}}) {
        // English stands second and is delimited, so a false answer shows that the first language
        // decides.
        currentRegion() = Region{.languages = {language, "en"}};
        EXPECT_EQ(bxr_preferredLanguage(), language);
        EXPECT_EQ(bxr_preferredLanguageIsSpaceDelimited(), delimited) << language;
    }
}

}  // namespace
}  // namespace dulm
