/*
 * Checks the choice of language, the filling of places and the tables of the library itself.
 * TextsWorld points the environment to a folder of the test's own and empties the list of
 * localizations; write() then fills both together. The last test uses a plain ReportingWorld
 * instead, to read the library's own tables.
 */
#include "location_reporting/rules/texts.h"

#include "location_reporting/rules/environment.h"
#include "location_reporting/testing/reporting_world.h"
#include "platform/storage/file_manager.h"
#include "platform/system/device.h"
#include "platform/text/region.h"
#include "platform/text/strings_table.h"

namespace dulm {

/// A phone whose library has texts of the test's own.
struct TextsWorld : ReportingWorld {
    TextsWorld() {
        environment.textFolder = files.temporaryFolder() + "/texts";
        environment.textLocalizations.clear();
    }
    void write(const std::string& localization, const std::string& table) {
        const std::string folder = environment.textFolder + "/" + localization + ".lproj";
        ASSERT_TRUE(files.makeFolder(folder));
        ASSERT_TRUE(files.write(Data(table), folder + "/ULRManager.strings"));
        // Lookups try only the listed names, so a folder alone would not be found.
        environment.textLocalizations.insert(localization);
    }
    NSFileManager& files = NSFileManager::defaultManager();
    ULREnvironment& environment = ULREnvironment::environment();
};

TEST(ULRTexts, ComeInTheFirstOfTheUsersLanguagesThatHasThem) {
    TextsWorld world;
    // Each table has its own name as the text of "K", so the answer tells which folder was read.
    for (const char* localization : {"en", "en-US", "en_GB", "zh_Hant", "zh", "pt_PT", "no"})
        world.write(localization, format(R"("K" = "%@"; "Empty" = "";)", localization));
    world.write("en", R"("K" = "en"; "Rare" = "only English"; "Empty" = "full";)");

    const std::pair<std::vector<std::string>, const char*> cases[] = {
        {{"en-US"}, "en"},  // its own folder is called wrongly
        {{"en-GB"}, "en_GB"},
        {{"zh-Hant-TW"}, "zh_Hant"},
        {{"zh-Hans-CN"}, "zh"},
        {{"pt-PT", "en"}, "pt_PT"},
        {{"ja-JP", "zh-Hant-HK", "en"}, "zh_Hant"},
        {{"nb-NO"}, "no"},  // the system's choice: the two understand each other
        {{"ja"}, "en"},
    };
    for (auto& [languages, expected] : cases) {
        currentRegion() = Region{.languages = languages};
        EXPECT_EQ(localizedULRStringForKey("K"), expected) << languages.front();
    }
    // The search passes zh_Hant, zh and en_GB, which lack "Rare" and have "Empty" as "", before it
    // gets to en.
    currentRegion() = Region{.languages = {"zh-Hant-TW", "en-GB"}};
    EXPECT_EQ(localizedULRStringForKey("Rare"), "only English");
    EXPECT_EQ(localizedULRStringForKey("Empty"), "full");
    EXPECT_EQ(localizedULRStringForKey("Unheard of"), "Unheard of");
}

TEST(ULRTexts, ATranslatorsSlipShowsNoMoreThanThat) {
    TextsWorld world;
    // The filling, six characters long, contains a "%@" itself, which must not be filled again. In
    // the third case "100 % at " takes nine characters after "%%" has become one, hence the range
    // {9, 6}.
    const std::tuple<const char*, const char*, std::optional<NSRange>> cases[] = {
        {"See %@.", "See a.b/%@.", NSRange{4, 6}},
        {"%1$@ is it", "a.b/%@ is it", NSRange{0, 6}},
        {"100 %% at %@", "100 % at a.b/%@", NSRange{9, 6}},
        {"%@, then %@", "a.b/%@, then %@", NSRange{0, 6}},
        {"%2$@ %s %n %d %", "%2$@ %s %n %d %", std::nullopt},
        {"No place", "No place", std::nullopt},
    };
    std::string table;
    // The key must differ from its text: filledTextForKey() takes a text equal to the key for a
    // missing one and would leave it unfilled.
    for (auto& [text, shown, range] : cases) table += format("\"Key of %@\" = \"%@\";\n", text, text);
    world.write("en", table);
    for (auto& [text, shown, range] : cases) {
        const auto filled = localizedULRStringForKey(format("Key of %@", text), "a.b/%@");
        EXPECT_EQ(filled.text, shown);
        EXPECT_EQ(filled.filled, range) << text;
    }
    EXPECT_EQ(localizedULRStringForKey("Unheard of %@", "filling").text, "Unheard of %@");
}

TEST(ULRTexts, AreThereInEachLanguageWithRoomForTheSameFillings) {
    ReportingWorld world;
    const auto& environment = ULREnvironment::environment();
    const auto textsIn = [&](const std::string& localization) {
        return stringsTableOfFile(environment.textFolder + "/" + localization + ".lproj/ULRManager.strings");
    };
    // Both "%@" and "%2$@" have one "@", so the count is the number of places as long as the words
    // have none of their own.
    const auto places = [](const std::string& text) { return std::count(text.begin(), text.end(), '@'); };
    for (auto& localization : environment.textLocalizations) {
        const StringsTable texts = textsIn(localization);
        for (auto& [key, english] : textsIn("en")) {
            const std::string text = localizedString(texts, key);
            // An answer equal to the key counts as a missing text.
            EXPECT_NE(text, key) << localization;
            EXPECT_EQ(places(text), places(english)) << localization << ": " << text;
        }
    }
}

}  // namespace dulm
