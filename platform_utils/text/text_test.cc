/*
 * Checks distance texts, plural and ordinal forms and the character tests against fixed
 * expectations, many of them at the borders where a rule changes its answer. The tests of
 * distances and quantities first set up a simulated world. Those that need translations then write
 * a strings table into a temporary folder, which has to happen before the first lookup that relies
 * on it.
 */
#include <gtest/gtest.h>

#include "platform/base/format.h"
#include "platform/base/text.h"
#include "platform/dispatch/testing/world.h"
#include "platform/system/bundle.h"
#include "platform/text/region.h"
#include "platform_utils/text/distance_formatter.h"
#include "platform_utils/text/localized_quantities.h"
#include "platform_utils/text/string_helpers.h"

namespace dulm {
namespace {

// Makes a temporary folder the main bundle's resource path and writes the table there, under a
// path relative to it. A failed ASSERT leaves only this function; the test that called it goes on.
void useStringsTable(const std::string& path, const std::string& text) {
    auto& files = NSFileManager::defaultManager();
    const std::string root = NSBundle::mainBundle().resourcePath = files.temporaryFolder();
    ASSERT_TRUE(files.makeFolder(parentOfPath(pathAppending(root, path))));
    ASSERT_TRUE(files.write(Data(text), pathAppending(root, path)));
}

TEST(DistanceFormatter, ChoosesUnitAndNumber) {
    SimulatedWorld world;
    // 0.94 and 0.96 lie on either side of being written as 1. 99.9 is cut to 99, as rounding it up
    // would reach the threshold of 100 and change the unit. 5000 miles are about 8,046,720 metres:
    // just below, the number is still told, rounded to "5,000", and just above, the ceiling takes
    // its place.
    const std::tuple<const char*, double, const char*> cases[] = {
        {"en_AU", 0.5, "0.5 meters"},
        {"en_AU", 0.94, "0.9 meters"},
        {"en_AU", 0.96, "1 meter"},
        {"en_AU", 57.8, "57 meters"},
        {"en_AU", 99.9, "99 meters"},
        {"en_AU", 100, "0.1 kilometers"},
        {"en_AU", 1234, "1 kilometer"},
        {"en_AU", 1600, "2 kilometers"},
        {"de_DE", 4'999'000, "4.999 kilometers"},
        {"de_DE", 300, "0,3 kilometers"},
        {"en_AU", 5'000'000, "> 5000 kilometers"},
        {"en_US", 100, "328 feet"},
        {"en_US", 0.3048, "1 foot"},
        {"en_GB", 160, "0.1 miles"},
        {"en_US", 8'046'700, "5,000 miles"},
        {"en_US", 8'046'800, "> 5000 miles"},
    };
    for (auto [locale, meters, text] : cases) EXPECT_EQ(make<VRNDistanceFormatter>(NSLocale(locale))->formatMetersAsString(meters), text);
}

TEST(DistanceFormatter, RoundsInStepsAndUpIntoTheLargeUnit) {
    SimulatedWorld world;
    // The flag overrides the system that the locale would choose; the locale still decides how
    // numbers are written.
    const auto formatter = make<VRNDistanceFormatter>(NSLocale("en_US"), true);
    formatter->abbreviateUnitLabels = true;
    formatter->metersFineRoundingGranularity = 5;
    formatter->feetRoundingGranularity = 10;
    EXPECT_EQ(formatter->formatMetersAsString(97), "95 m");
    // 98 is rounded to 100, which is the threshold, and so changes to kilometres, while 97 above
    // goes down to 95.
    EXPECT_EQ(formatter->formatMetersAsString(98), "0.1 km");
    formatter->metersCoarseRoundingThreshold = 50;
    formatter->metersCoarseRoundingGranularity = 20;
    // From 50 on the step is 20, so 71 goes up to 80; the fine step of 5 would give 70.
    EXPECT_EQ(formatter->formatMetersAsString(71), "80 m");
    formatter->metric = false;
    formatter->suppressWhitespace = true;
    // 150 metres are about 492 feet and round to 490. The 151.5 below are about 497, round to the
    // threshold of 500 and are told in miles.
    EXPECT_EQ(formatter->formatMetersAsString(150), "490ft");
    EXPECT_EQ(formatter->formatMetersAsString(151.5), "0.1mi");
}

TEST(DistanceFormatter, TellsWhereTheNumberStandsInATranslation) {
    SimulatedWorld world;
    // The table holds only this one key, so the text beyond the ceiling further down comes from
    // the formatter's built-in pattern.
    useStringsTable("VRNGeoResources.bundle/en.lproj/VRNGeo.strings", R"("METERS_PLURAL" = "≈ %@ metres";)");
    const auto formatter = make<VRNDistanceFormatter>(NSLocale("en_AU"));
    NSRange range;
    const std::string text = formatter->formatMetersAsString(57, &range);
    EXPECT_EQ(text, "≈ 57 metres");
    EXPECT_EQ(range.in(text), "57");
    formatter->formatMetersAsString(1e9, &range);
    // In "> 5000 kilometers" the number starts behind two characters and has four digits.
    EXPECT_EQ(range, (NSRange{2, 4}));
}

TEST(LocalizedQuantities, FollowTheRulesOfTheLanguage) {
    SimulatedWorld world;
    // "Z" has no plain ".other" and "ONLY" has nothing else, for the fallbacks at the end.
    std::string table = R"("Z.zero" = "none"; "Z.otherOrd" = "th"; "ONLY.other" = "any";)";
    // The text of each form is its own name, so a lookup shows which form was chosen.
    for (const char* form : {"one", "two", "few", "many", "other"}) table += format(R"("K.%1$@" = "%1$@"; "K.%1$@Ord" = "%1$@";)", form);
    useStringsTable("en.lproj/Localizable.strings", table);
    // 4294967297 is 2^32 + 1 and 4294967301 is 2^32 + 5: cut to 32 bits they would be 1 and 5 and
    // get other forms than expected. "no" isn't in the list of languages, which has "nb", so even
    // 1 gets "other".
    const std::tuple<const char*, bool, const char*> cases[] = {
        {"pt_BR", false, "0=other 1=one 2=other 4294967297=other"},
        {"ru_RU", false, "0=many 21=one 22=few 25=many 111=many 112=many 4294967301=one"},
        {"ar_EG", false, "2=two 100=other 102=other 103=few 110=few 111=many"},
        {"pl_PL", false, "1=one 21=many 22=few 12=many"},
        {"ro_RO", false, "0=few 1=one 101=few 119=few 120=other 100=other"},
        {"sk_SK", false, "1=one 4=few 5=other 22=other"},
        {"lt_LT", false, "11=other 21=one 29=few 30=other"},
        {"lv_LV", false, "10=other 11=other 21=one"},
        {"sl_SI", false, "101=one 102=two 104=few 105=other"},
        {"ja_JP", false, "1=other"},
        {"no_NO", false, "1=other"},
        {"en_US", true, "0=other 1=one 22=two 103=few 12=other 113=other 4=other"},
        {"it_IT", true, "1=other 11=many 800=many"},
        {"ca_ES", true, "3=one 4=few 5=other"},
        {"gu_IN", true, "3=two 5=other 6=many"},
        {"sv_SE", true, "22=one 12=other"},
        {"bn_IN", true, "5=one 6=many 10=one 11=other"},
        {"de_DE", true, "1=other"},
    };
    for (auto [locale, isOrdinal, expectations] : cases) {
        currentRegion() = Region{.locale = locale};
        for (auto& expected : split(expectations, " ")) {
            // Reads the number in front of "="; the pair is then put together again and compared
            // as a whole, so a failure shows the number too.
            const auto number = uint64_t(integerFromText(expected));
            const std::string form = isOrdinal ? vrn_localizedOrdinalStringForKey("K", number) : localizedQuantityStringForKey("K", number);
            EXPECT_EQ(std::to_string(number) + "=" + form, expected) << locale;
        }
    }
    // The locale is still the German one of the last case. The four lookups give the zero form,
    // the ordinal's "other" since zero has no form there, "other" in place of a missing "one", and
    // the key itself when neither exists.
    EXPECT_EQ(localizedQuantityStringForKey("Z", 0), "none");
    EXPECT_EQ(vrn_localizedOrdinalStringForKey("Z", 0), "th");
    EXPECT_EQ(localizedQuantityStringForKey("ONLY", 1), "any");
    EXPECT_EQ(localizedQuantityStringForKey("Z", 1), "Z");
}

TEST(StringHelpers, KnowAllScripts) {
    EXPECT_TRUE(isAlphanumeric("") && isAlphanumeric("äbc123"));
    EXPECT_FALSE(isAlphanumeric("ab-c"));
    // U+2003 is a space outside ASCII.
    EXPECT_FALSE(hasNonWhitespace(" \u2003\n"));
}

}  // namespace
}  // namespace dulm
