/*
 * Pins down the text, number and Unicode helpers, mostly through tables of input and expected
 * result. Many cases sit right at a limit or feed broken input, because the helpers report failure
 * by their return value and still leave a defined output. Where that output matters, the tests
 * check both.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "net/runtime/numbers.h"
#include "net/runtime/strings.h"
#include "net/runtime/unicode.h"

namespace net {

TEST(Strings, CompareWithoutRegardToAsciiCase) {
    EXPECT_EQ(CompareIgnoringAsciiCase("aB", "Ab"), 0);
    // Equal as far as the shorter one goes, so the shorter comes first.
    EXPECT_EQ(CompareIgnoringAsciiCase("a", "Ab"), -1);
    EXPECT_EQ(CompareIgnoringAsciiCase("B", "ab"), 1);
    EXPECT_TRUE(EqualsLowercaseLiteral("POST", "post"));
    EXPECT_FALSE(EqualsLowercaseLiteral("POST", "Post"));
    EXPECT_TRUE(StartsWithText("Text/html", "text/", MatchCase::kIgnoreAscii));
    EXPECT_FALSE(StartsWithText("Text/html", "text/"));
    // A suffix longer than the text must simply fail to match.
    EXPECT_FALSE(EndsWithText("b", "ab"));
    EXPECT_FALSE(IsAsciiText("abc\x80"));
    EXPECT_FALSE(IsAsciiText(u"abcdefgh\u0080"));
}

TEST(Strings, TrimAndTellWhere) {
    struct {
        const char* text;
        TrimPositions asked, trimmed;
        const char* left;
    } cases[] = {{" a b\t", kTrimAll, kTrimAll, "a b"},
                 {" a ", kTrimLeading, kTrimLeading, "a "},
                 {"a ", kTrimAll, kTrimTrailing, "a"},
                 {"   ", kTrimAll, kTrimAll, ""},
                 {"", kTrimAll, kTrimNone, ""}};
    for (auto& c : cases) {
        std::string text = c.text;
        // The same string is input and output, which proves that the result is copied before the
        // input is overwritten.
        EXPECT_EQ(TrimAsciiWhitespace(text, c.asked, text), c.trimmed);
        EXPECT_EQ(text, c.left);
    }
}

TEST(Strings, Split) {
    using Pieces = std::vector<std::string>;
    const auto keep = SplitWhitespace::kKeep;
    EXPECT_EQ(SplitTextIntoPieces("a, b ,c", ","), (Pieces{"a", "b", "c"}));
    EXPECT_EQ(SplitTextIntoPieces("a, b ,c", ",", keep), (Pieces{"a", " b ", "c"}));
    // Three delimiters make four pieces, and the blank between the last two is trimmed to an empty
    // one. With kNonEmpty in the next case only "a" remains, since emptiness is judged after
    // trimming.
    EXPECT_EQ(SplitTextIntoPieces(",a, ,", ","), (Pieces{"", "a", "", ""}));
    EXPECT_EQ(SplitTextIntoPieces(",a, ,", ",", SplitWhitespace::kTrim, SplitResult::kNonEmpty), (Pieces{"a"}));
    // The delimiters are a set: ";" and " " each split on their own.
    EXPECT_EQ(SplitTextIntoPieces("a;b c", "; ", keep), (Pieces{"a", "b", "c"}));
    EXPECT_EQ(SplitTextIntoPieces("", ","), Pieces());
    EXPECT_EQ(SplitTextIntoStrings("  ", ','), Pieces());
    EXPECT_EQ(SplitTextIntoStrings(" , ", ','), (Pieces{"", ""}));

    Pieces tokens;
    for (TextTokenizer tokenizer(";;a;b,;", ";,"); tokenizer.Next();) tokens.emplace_back(tokenizer.Token());
    EXPECT_EQ(tokens, (Pieces{"a", "b"}));

    tokens.clear();
    constexpr auto every_delimiter = TextTokenizer::Delimiters::kReturn;
    // The text reads a=="=\"=";"b. The escaped quote doesn't close the quoted part, so the "="
    // signs in there don't split. The last quote is never closed and takes the rest, its own
    // character included.
    for (TextTokenizer tokenizer("a==\"=\\\"=\";\"b", "=;", "\"", every_delimiter); tokenizer.Next();)
        tokens.emplace_back(tokenizer.Token());
    EXPECT_EQ(tokens, (Pieces{"a", "=", "=", "\"=\\\"=\"", ";", "\"b"}));
}

TEST(Strings, ReplaceFromAnOffsetOn) {
    std::string text = "aaxaaaxa";
    // The search starts at offset 1, so the "aa" at the very front isn't seen whole and stays.
    // Further on "aaa" becomes "ba": matches are taken from the left and don't overlap.
    ReplaceAllAfterOffset(text, 1, "aa", "b");
    EXPECT_EQ(text, "aaxbaxa");
    ReplaceAllAfterOffset(text, 99, "a", "b");
    EXPECT_EQ(text, "aaxbaxa");
}

TEST(Strings, MatchWildcards) {
    // "*" and "?" may both match nothing, so "*?" fits the empty text. The two bytes C3 A9 are one
    // character to "?", and a backslash at the end of a pattern matches a backslash.
    struct {
        const char *text, *pattern;
        bool matches;
    } cases[] = {
        {"www.example.com", "*.example.com", true},
        {"example.com", "*.example.com", false},
        {"abc", "a?c", true},
        {"ac", "a?c", true},
        {"abbc", "a?c", false},
        {"", "*?", true},
        {"", "", true},
        {"a", "", false},
        {"a*c", "a\\*c", true},
        {"abc", "a\\*c", false},
        {"abc", "*b*", true},
        {"\xC3\xA9", "?", true},
        {"h:80", "h:8*", true},
        {"a\\", "a\\", true},
    };
    for (auto& c : cases) EXPECT_EQ(MatchWildcardPattern(c.text, c.pattern), c.matches) << c.text << " " << c.pattern;
    // A hostile pattern takes no longer than any other.
    std::string pattern;
    // 1001 pattern characters against 1001 flags make about a million steps. A matcher that
    // backtracks over 500 stars would not finish in reasonable time.
    for (int i = 0; i < 500; ++i) pattern += "*a";
    EXPECT_FALSE(MatchWildcardPattern(std::string(1000, 'a'), pattern + "b"));
}

TEST(Strings, HashAsStoredFilesDo) {
    EXPECT_EQ(SuperFastHash(""), 0u);
    // The published algorithm, run by hand for one byte: it counts as a signed number.
    const auto one_byte = [](int32_t byte) {
        // The 1 is the length, which the hash starts from. For -128 the sum is 0xFFFFFF81; an
        // unsigned byte would give 129 and another hash.
        uint32_t hash = 1 + uint32_t(byte);
        hash ^= hash << 10, hash += hash >> 1;
        hash ^= hash << 3, hash += hash >> 5, hash ^= hash << 4, hash += hash >> 17, hash ^= hash << 25, hash += hash >> 6;
        return hash;
    };
    EXPECT_EQ(SuperFastHash("a"), one_byte('a'));
    EXPECT_EQ(SuperFastHash("\x80"), one_byte(-128));
}

// Puts value and success into one string, so a table can state both. " and more" means that the
// parser returned false.
template <class T>
static std::string Parsed(bool (*parse)(std::string_view, T&), std::string_view text) {
    // Starts at 7, so that a parser which leaves its output alone can be told from one that writes
    // 0.
    T value = 7;
    const bool whole = parse(text, value);
    return std::to_string(value) + (whole ? "" : " and more");
}

// Parsers keep what they could read and return false if the text isn't a number from end to end.
// "12a" gives 12, a leading blank is skipped but still counts as failure, and values out of range
// stop at the nearest limit.
TEST(Numbers, AreParsedAsFarAsTheyGo) {
    for (auto [text, result] : std::initializer_list<std::pair<const char*, const char*>>{{"42", "42"},
                                                                                          {"+42", "42"},
                                                                                          {"-2147483648", "-2147483648"},
                                                                                          {" 42", "42 and more"},
                                                                                          {"42 ", "42 and more"},
                                                                                          {"12a", "12 and more"},
                                                                                          {"-", "0 and more"},
                                                                                          {"", "0 and more"},
                                                                                          {"2147483648", "2147483647 and more"},
                                                                                          {"-2147483649", "-2147483648 and more"}})
        EXPECT_EQ(Parsed(ParseInt32, text), result) << text;
    EXPECT_EQ(Parsed(ParseUInt64, "-1"), "7 and more");  // untouched
    EXPECT_EQ(Parsed(ParseUInt64, "18446744073709551615"), "18446744073709551615");
    EXPECT_EQ(Parsed(ParseUInt64, "18446744073709551616"), "18446744073709551615 and more");
    EXPECT_EQ(Parsed(HexStringToInt32, "0x7FFFffff"), "2147483647");
    EXPECT_EQ(Parsed(HexStringToInt32, "-80000000"), "-2147483648");
    // 80000000 is 2147483648, one more than a signed 32-bit number holds; with a minus sign, as in
    // the case before, it just fits.
    EXPECT_EQ(Parsed(HexStringToInt32, "80000000"), "2147483647 and more");
    EXPECT_EQ(Parsed(HexStringToInt32, "0x"), "0 and more");
    EXPECT_EQ(Parsed(HexStringToUInt32, "ffffffff"), "4294967295");
}

TEST(Numbers, WriteDoublesWithTheFewestDigits) {
    // The zero before the point is dropped. Exponents depend on the digits as well as the size:
    // 1000000 becomes 1e+06 while 1234567 and 1200000 stay plain, and 12000000 becomes 1.2e+07.
    constexpr std::pair<double, const char*> cases[] = {
        {0.5, ".5"},
        {0.1, ".1"},
        {0.0001, ".0001"},
        {0.00001, "1e-05"},
        {1e-7, "1e-07"},
        {100000, "100000"},
        {1000000, "1e+06"},
        {1234567, "1234567"},
        {12e5, "1200000"},
        {12e6, "1.2e+07"},
        {123.25, "123.25"},
        {1.5e300, "1.5e+300"},
        {-0.0, "-0"},
        {0, "0"},
        {1e21, "1e+21"},
        {5e-324, "5e-324"},
        {1.0 / 3, ".3333333333333333"},
        {-INFINITY, "-Infinity"},
    };
    for (auto [number, text] : cases) {
        EXPECT_EQ(FormatDouble(number), text);
        double again;
        // The text must read back as the same number. 5e-324 is subnormal: its value comes back
        // exact, but the parser returns false for it.
        EXPECT_EQ(ParseDouble(text, again), number != 5e-324);
        EXPECT_EQ(again, number);
    }
    // NaN is unequal to itself, so it can't go through the comparison in the loop.
    EXPECT_EQ(FormatDouble(NAN), "NaN");
}

TEST(Numbers, ReadDoubles) {
    // Numbers out of range return false but still give the closest value: infinity for 1e400, 0
    // for 1e-400, and the subnormal itself for 1e-310. Hexadecimal notation isn't read; parsing
    // stops after the 0.
    struct {
        const char* text;
        double number;
        bool whole;
    } cases[] = {{"1.5", 1.5, true},   {".5", .5, true},          {"5.", 5, true},     {"iNf", INFINITY, true}, {"1e400", INFINITY, false},
                 {"1e-400", 0, false}, {"1e-310", 1e-310, false}, {" 1", 1, false},    {"1 ", 1, false},        {"1e", 1, false},
                 {"", 0, false},       {".", 0, false},           {"0x1p3", 0, false}, {"-0x1p3", 0, false}};
    for (auto& c : cases) {
        double number = 7;
        EXPECT_EQ(ParseDouble(c.text, number), c.whole) << c.text;
        EXPECT_EQ(number, c.number) << c.text;
    }
    double number;
    // \000 is one zero byte, followed by the digit 2. The length 3 is given because the
    // constructor would otherwise stop at that byte.
    EXPECT_FALSE(ParseDouble(std::string("1\0002", 3), number));
}

TEST(Numbers, ShowSizesToPeople) {
    // Units step by 1024, so 1536 is 1.5 kB. 100 kB goes without a decimal while 1.0 MB keeps its
    // zero. 2^60 is shown as 1024 PB, not in a larger unit.
    constexpr std::pair<int64_t, const char16_t*> cases[] = {{0, u"0 B"},         {1023, u"1023 B"},    {1536, u"1.5 kB"},
                                                             {102400, u"100 kB"}, {1048576, u"1.0 MB"}, {int64_t(1) << 60, u"1024 PB"}};
    for (auto [bytes, text] : cases) EXPECT_EQ(FormatByteSize(bytes), text);
    EXPECT_EQ(EncodeHexUpper("\x01\xAB"), "01AB");
}

TEST(Unicode, ConvertersReplaceWhatIsNotValid) {
    std::u16string units;
    std::string bytes;
    // These four bytes are U+1F600, which takes a surrogate pair in UTF-16, so the round trip
    // covers characters of more than one unit.
    EXPECT_TRUE(ConvertUTF8ToUTF16String("a\xF0\x9F\x98\x80", units));
    EXPECT_EQ(units, u"a\U0001F600");
    EXPECT_TRUE(ConvertUTF16ToUTF8String(units, bytes));
    EXPECT_EQ(bytes, "a\xF0\x9F\x98\x80");
    // C3 announces a second byte that doesn't come. The call returns false but still writes the
    // replacement character.
    EXPECT_FALSE(ConvertUTF8ToUTF16String("\xC3", units));
    EXPECT_EQ(units, u"\uFFFD");
    EXPECT_FALSE(ConvertUTF8ToUTF16String("\xED\xA0\x80z", units));  // a surrogate, encoded
    // Looks at the end only, which leaves open how many replacement characters the three bad bytes
    // become. The "z" after them must survive.
    EXPECT_EQ(units.substr(units.size() - 2), u"\uFFFDz");
    // A low surrogate without its partner; the expected bytes EF BF BD are U+FFFD in UTF-8.
    EXPECT_FALSE(ConvertUTF16ToUTF8String(std::u16string(1, char16_t(0xDC00)), bytes));
    EXPECT_EQ(bytes, "\xEF\xBF\xBD");
    // 0x110000 is the first value beyond Unicode's last code point, 0x10FFFF.
    EXPECT_FALSE(ConvertWideToUTF16String(U"\x110000", units));
}

TEST(Unicode, DecodesNamedCharacterSets) {
    std::string text;
    EXPECT_TRUE(ConvertFromCodepageToUTF8("caf\xE9", "iso-8859-1", text));
    EXPECT_EQ(text, "caf\xC3\xA9");
    // An "e" followed by the combining accent U+0301 comes out as the single character U+00E9, the
    // same bytes as above.
    EXPECT_TRUE(ConvertFromCodepageToUTF8("cafe\xCC\x81", "utf-8", text));  // composed
    EXPECT_EQ(text, "caf\xC3\xA9");
    // In UTF-8 a lone E9 begins a sequence of three bytes. Here bad input empties the output
    // instead of leaving a replacement character.
    EXPECT_FALSE(ConvertFromCodepageToUTF8("caf\xE9", "utf-8", text));
    EXPECT_EQ(text, "");
    EXPECT_FALSE(ConvertFromCodepageToUTF8("a", "no-such-set", text));
    EXPECT_TRUE(InitializeICU());
}

}  // namespace net
