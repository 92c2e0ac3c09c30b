/*
 * Pins down how the text classes treat awkward input: scanning, regular expressions, comparing and
 * searching, Unicode rules, character sets, translation tables and bytes in an unknown encoding.
 * Literals go in and the results are compared, through a table where many inputs share one check.
 * Two tests touch state beyond themselves: the one for refused patterns swaps the complaint
 * listener, and the one for the user's language sets up bundle, files and region in a simulated
 * world.
 */
#include <gtest/gtest.h>

#include "platform/base/text.h"
#include "platform/dispatch/testing/world.h"
#include "platform/system/bundle.h"
#include "platform/text/foreign_text.h"
#include "platform/text/region.h"
#include "platform/text/regular_expression.h"
#include "platform/text/scanner.h"
#include "platform/text/strings_table.h"
#include "platform/text/unicode.h"

namespace dulm {
namespace {

TEST(Scanner, ReadsPieceByPieceAndStaysWhereItFails) {
    // A failed read must leave the scanner where it stood, so that the next call can try the same
    // place in another way: scanInt fails at the comma, then scanString takes it.
    NSScanner scanner("  RGB( 255 ,-7.5e1x, 0x1F) é rest");
    EXPECT_TRUE(scanner.scanString("rgb("));
    EXPECT_EQ(scanner.scanInt(), 255);
    EXPECT_FALSE(scanner.scanInt());
    EXPECT_TRUE(scanner.scanString(","));
    // The exponent belongs to the number, -7.5e1 being -75, and the x behind it is left for the
    // next reads.
    EXPECT_EQ(scanner.scanDouble(), -75);
    EXPECT_FALSE(scanner.scanDouble());
    EXPECT_EQ(scanner.scanUpToString(","), "x");
    EXPECT_FALSE(scanner.scanUpToString(","));  // it stands there
    EXPECT_TRUE(scanner.scanString(","));
    EXPECT_EQ(scanner.scanHexInt(), 0x1fu);
    EXPECT_EQ(scanner.scanUpToString("É"), ") ");
    scanner.setCaseSensitive(true);
    EXPECT_FALSE(scanner.scanString("É"));
    EXPECT_EQ(scanner.scanCharactersFromSet(NSCharacterSet::letterCharacterSet()), "é");
    EXPECT_EQ(scanner.scanUpToString("none"), "rest");
    EXPECT_TRUE(scanner.isAtEnd());
}

TEST(ForeignText, ADamagedLetterSpoilsNoOther) {
    // Bytes that aren't UTF-8 are taken one by one: 0xfc is ü, and 0x92 is the curly apostrophe of
    // Windows-1252, not a control character of Latin-1.
    EXPECT_EQ(textFromUtf8OrLatin1("Z\xfcrich, O\x92Neill\x92s caf\xe9"), "Zürich, O’Neill’s café");
    // 0xe6 0x9d begins a three-byte letter that the comma cuts short, so each of the two becomes a
    // character of its own, while 東京 stays whole.
    EXPECT_EQ(textFromUtf8OrLatin1("Zürich, 東京 \xe6\x9d, caf\xe9"), "Zürich, 東京 æ\u009d, café");
}

TEST(Scanner, Numbers) {
    struct Case {
        const char* text;
        std::optional<int> integer;
        std::optional<double> real;
    };
    // An integer ends at the point or the exponent, so "1e999" gives 1 beside infinity. One that
    // is too large stops at INT_MAX. An exponent without digits is ignored, so "2e" is 2, and the
    // word "inf" is no number.
    const Case cases[] = {{"12.5", 12, 12.5}, {"+.5", {}, 0.5}, {"inf", {}, {}},        {"-", {}, {}},
                          {"", {}, {}},       {"5.", 5, 5},     {"1e999", 1, INFINITY}, {"99999999999", INT_MAX, 99999999999.0},
                          {"-.5", {}, -0.5},  {"2e", 2, 2}};
    for (auto& one : cases) {
        EXPECT_EQ(NSScanner(one.text).scanInt(), one.integer) << one.text;
        EXPECT_EQ(NSScanner(one.text).scanDouble(), one.real) << one.text;
    }
    EXPECT_EQ(NSScanner("0x").scanHexInt(), 0u);
    EXPECT_EQ(NSScanner("fffffffff").scanHexInt(), UINT32_MAX);
}

TEST(RegularExpression, TwelveHourPattern) {
    // An h or K counts when an even number of quotes follows it up to the end, which puts it
    // outside quoted text. In "HH 'h'" one quote follows the h, so nothing matches.
    const NSRegularExpression twelveHours(R"([hK](?=(?:(?:[^']*+'){2})*+[^']*+\z))");
    EXPECT_EQ(twelveHours.numberOfMatchesInString("HH 'h'"), 0u);
    EXPECT_EQ(twelveHours.numberOfMatchesInString("h:mm a"), 1u);
}

TEST(RegularExpression, PlacesAreBytes) {
    const std::string text = "zürich über";
    const auto match = *NSRegularExpression("(x)?(Ü\\w+)", NSRegularExpressionCaseInsensitive).firstMatchInString(text);
    // Ranges count bytes: ü takes two, so this match begins at byte 1 and is 6 long.
    EXPECT_EQ(match.range().in(text), "ürich");
    EXPECT_FALSE(match.ranges[1].found());
    EXPECT_EQ(match.ranges[2], match.range());
    EXPECT_EQ(NSRegularExpression("").numberOfMatchesInString(std::string_view()), 1u);
}

TEST(RegularExpression, Replaces) {
    auto replaced = [](const char* pattern, const char* text, const char* with) {
        return NSRegularExpression(pattern).stringByReplacingMatchesInString(text, with);
    };
    // In the second match group 2 takes no part and gives nothing, so "a" becomes "a^".
    EXPECT_EQ(replaced("(a)(b)?", "ab-a", "$1^$2"), "a^b-a^");
    // With one group, $12 is read as $1 and a 2. The escaped dollar and the one before a blank
    // stay, and $9, which has no group, vanishes.
    EXPECT_EQ(replaced("(a)", "a", R"(\$1 $12 $0 $ $9)"), "$1 a2 a $ ");
    EXPECT_EQ(replaced("\\s+", "a \u00a0\n b", " "), "a b");
}

TEST(RegularExpression, RefusesAndGivesUp) {
    const auto wrong = NSRegularExpression::regularExpressionWithPattern("(");
    ASSERT_FALSE(wrong);
    EXPECT_EQ(wrong.error().code(), 2048);
    setComplaintListener([](const std::string&) {});
    // The two plus signs can share out a hundred letters in 2 to the 99 ways, and without a b each
    // of them fails, so the search has to give up and report no match.
    EXPECT_FALSE(NSRegularExpression("(a+)+b").firstMatchInString(std::string(100, 'a')));
    setComplaintListener(nullptr);
}

TEST(Compare, Flags) {
    struct Case {
        const char *a, *b;
        unsigned options;
        int order;
    };
    // Without options the codes decide: a is 0x61 and B is 0x42, so "a" comes later. Ignoring
    // accents alone leaves "Resume" against "resume", where the capital has the lower code.
    const Case cases[] = {
        {"a", "B", 0, 1},
        {"a", "B", kCFCompareCaseInsensitive, -1},
        {"STRASSE", "straße", kCFCompareCaseInsensitive, 0},
        {"\u00e9", "e\u0301", 0, 1},
        {"\u00e9", "e\u0301", kCFCompareNonliteral, 0},
        {"Résumé", "resume", kCFCompareDiacriticInsensitive, -1},
        {"Résumé", "resume", kCFCompareDiacriticInsensitive | kCFCompareCaseInsensitive, 0},
        {"กี", "กา", kCFCompareDiacriticInsensitive, 1},  // vowels aren't accents
        {"file10", "file9", 0, -1},
        {"file10", "file9", kCFCompareNumerically, 1},
        {"file010", "file10", kCFCompareNumerically, 0},
        {"a1", "a", kCFCompareNumerically, 1},
        {"ＡＢ", "AB", kCFCompareWidthInsensitive, 0},
        {"z", "ä", 0, -1},
        {"z", "ä", kCFCompareLocalized, 1},
        {"a10", "A9", kCFCompareLocalized | kCFCompareNumerically | kCFCompareCaseInsensitive, 1},
        {"A", "á", kCFCompareLocalized | kCFCompareDiacriticInsensitive, 1},
    };
    for (auto& one : cases) {
        EXPECT_EQ(compare(one.a, one.b, one.options), one.order) << one.a << " " << one.b << " " << one.options;
        EXPECT_EQ(compare(one.b, one.a, one.options), -one.order) << one.b << " " << one.a << " " << one.options;
    }
    // Swedish puts ä behind z, so the sign is the opposite of the one in the table.
    EXPECT_EQ(compare("z", "ä", kCFCompareLocalized, NSLocale("sv")), -1);
}

TEST(Compare, SearchKeepsCharactersWhole) {
    const std::string text = "xe\u0301 Straße";
    EXPECT_EQ(rangeOfString(text, "e"), (NSRange{1, 1}));
    // With marks joined to their letter, the e at byte 1 is no match by itself, and the search
    // goes on to the last letter, at byte 11.
    EXPECT_FALSE(rangeOfString(text, "e", kCFCompareNonliteral, 0).location == 1);
    EXPECT_EQ(rangeOfString(text, "\u00e9", kCFCompareNonliteral), (NSRange{1, 3}));
    EXPECT_EQ(rangeOfString(text, "E", kCFCompareCaseInsensitive | kCFCompareDiacriticInsensitive), (NSRange{1, 3}));
    // ß folds to "ss" in one step, so the range covers its two bytes.
    EXPECT_EQ(rangeOfString(text, "SS", kCFCompareCaseInsensitive).in(text), "ß");
    EXPECT_FALSE(rangeOfString(text, "S", kCFCompareAnchored).found());
    EXPECT_TRUE(rangeOfString(text, "S", kCFCompareAnchored, 5).found());
    EXPECT_FALSE(rangeOfString(text, "").found());
}

TEST(Unicode, FormsAndCase) {
    EXPECT_EQ(normalizedToFormC("e\u0301"), "\u00e9");
    EXPECT_EQ(normalizedToFormD("\u00e9"), "e\u0301");
    EXPECT_EQ(uppercase("iß"), "ISS");
    EXPECT_EQ(uppercase("i", NSLocale("tr_TR")), "İ");
    // Σ at the end of a word becomes ς, so the result depends on a letter's neighbours.
    EXPECT_EQ(lowercase("ΟΔΟΣ"), "οδος");
}

TEST(Unicode, ComposedCharacters) {
    const std::string text = "ae\u0301👨‍👩‍👧🇨🇭\r\nb";
    std::vector<std::string_view> characters;
    for (NSRange next = composedCharacterAt(text, 0); next.found(); next = composedCharacterAt(text, next.end()))
        characters.push_back(next.in(text));
    EXPECT_EQ(characters, (std::vector<std::string_view>{"a", "e\u0301", "👨‍👩‍👧", "🇨🇭", "\r\n", "b"}));
}

TEST(CharacterSet, TrimsAndSplits) {
    EXPECT_EQ(trim("\u00a0\n é \u2003", NSCharacterSet::whitespaceAndNewlineCharacterSet()), "é");
    EXPECT_EQ(trim(" \n", NSCharacterSet::whitespaceAndNewlineCharacterSet()), "");
    // Two separators side by side enclose an empty piece, which is kept.
    EXPECT_EQ(split("a,b;;c", NSCharacterSet(",;")), (std::vector<std::string>{"a", "b", "", "c"}));
    EXPECT_EQ(join(split("+41 (0)79-١٢", NSCharacterSet::alphanumericCharacterSet().invertedSet()), ""), "41079١٢");
}

TEST(StringsTable, ReadsAndAnswers) {
    const auto table = stringsTableFromText(R"(/* a comment; with "signs" */
"HR" = "%d \"hr\"\n";  // another
BARE_KEY = "x";
"EMPTY" = "";)");
    ASSERT_TRUE(table);
    EXPECT_EQ(localizedString(*table, "HR"), "%d \"hr\"\n");
    EXPECT_EQ(localizedString(*table, "BARE_KEY"), "x");
    // An empty translation counts as found and beats the default; a missing key gives the default,
    // or the key itself without one.
    EXPECT_EQ(localizedString(*table, "EMPTY", "default"), "");
    EXPECT_EQ(localizedString(*table, "NONE", "default"), "default");
    EXPECT_EQ(localizedString(*table, "NONE"), "NONE");
    for (const char* wrong : {"\"a\" = \"b\"", "\"a\" \"b\";", "\"a", "/* open", "\"a\"=\"b\\"})
        EXPECT_FALSE(stringsTableFromText(wrong)) << wrong;
}

TEST(StringsTable, OfTheProgramInTheUsersLanguage) {
    SimulatedWorld world;
    NSBundle& bundle = NSBundle::mainBundle();
    bundle.localizations = {"en", "de"};
    auto& files = NSFileManager::defaultManager();
    bundle.resourcePath = files.homeFolder();
    const std::string german = bundle.resourcePath + "/de.lproj/Vey.strings";
    ASSERT_TRUE(files.makeFolder(german));  // which can't be read
    EXPECT_EQ(localizedStringForKey("HR", "%d hr", "Vey"), "%d hr");
    // The bundle has no Turkish, so the second choice, de-CH, decides and is served by "de".
    currentRegion() = Region{.languages = {"tr", "de-CH"}};
    world.expectComplaint("Vey.strings");
    EXPECT_EQ(localizedStringForKey("HR", "%d hr", "Vey"), "%d hr");
    ASSERT_TRUE(files.remove(german));
    // The failed reading must not be remembered: with the region unchanged, the next lookup has to
    // read the new file.
    ASSERT_TRUE(files.write(Data(R"("HR" = "%d Std.";)"), german));
    EXPECT_EQ(localizedStringForKey("HR", "%d hr", "Vey"), "%d Std.");
    EXPECT_EQ(localizedStringForKey("NONE", "", "Vey"), "NONE");
    EXPECT_EQ(localizedStringForKey("HR"), "HR");
}

// The library has names for the first three, and no letters.
TEST(ForeignText, LinesAreTheSameHoweverTheFileComes) {
    std::string littleFirst = "\xff\xfe", bigFirst = "\xfe\xff";
    for (const char16_t unit :
         std::u16string(u"N:\u010a\U0001f600\u0a00\r\n ller\r\nend")) {  // three with bytes of line ends or half a letter
        littleFirst += {char(unit), char(unit >> 8)};
        bigFirst += {char(unit >> 8), char(unit)};
    }
    const std::string name = "N:\u010a\U0001f600\u0a00";
    for (const std::string& file :
         {name + "\r\n ller\r\nend", "\xef\xbb\xbf" + name + "\n\tller\nend\n", name + "\r\r\n ller\r\r\nend", littleFirst, bigFirst})
        for (const size_t atOnce : {4, 10, 1000}) {
            // Pieces of 4 bytes part \r from \n in the first file, whose name takes 11 bytes.
            // Pieces of 10 part the two halves of the emoji in the UTF-16 files, behind the mark
            // and three characters.
            ForeignLines lines([&, at = size_t(0)]() mutable { return Data(file).subdata(std::exchange(at, at + atOnce), atOnce); });
            std::string first, second, none;
            // appendFolded joins a line that begins with a blank and drops that blank. It refuses
            // "end" without using it up, so the last append still gets it.
            EXPECT_TRUE(lines.append(first) && lines.appendFolded(first) && !lines.appendFolded(first) && lines.append(second));
            EXPECT_EQ(first + "|" + second, name + "ller|end") << atOnce;
            EXPECT_FALSE(lines.append(none) || lines.appendFolded(none));
        }
}

TEST(ForeignText, AnEndlessLineIsCut) {
    size_t read = 0;
    // Forty pieces of 1 MiB and one more x make a line of 41,943,041 letters; the empty piece
    // marks the end of the input.
    ForeignLines lines([&] { return Data(++read <= 40 ? std::string(1 << 20, 'x') : read == 41 ? "x\nnext" : ""); });
    std::string endless, next;
    EXPECT_TRUE(lines.append(endless) && lines.append(next));
    EXPECT_EQ(endless.size(), ForeignLines::longest);
    // What was cut off is skipped up to the line end and not given out as further lines.
    EXPECT_EQ(next, "next");
}

TEST(ForeignText, LetterSetThatCannotBeReadIsIgnored) {
    const std::string endless = replaceAll(std::string(100'000, 'x'), "x", "x-");
    for (const std::string& name : {std::string("iso-8859-16"), std::string("MacThai"), std::string("x-mac-thai"), endless}) {
        EXPECT_EQ(textFromWeb("Café", name), "Café");
        EXPECT_EQ(textForWeb("Café", name), "Café");
    }
}

}  // namespace
}  // namespace dulm
