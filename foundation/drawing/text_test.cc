/*
 * Pins down how HTML becomes plain or attributed text, together with entity escaping, text
 * measuring and a few string helpers. The tests on HTMLText share a typesetter with made-up fonts,
 * so that font lookups and widths are the same on each run. Its helpers text() and look() convert
 * a snippet and return the characters or the attributes at one place.
 */
#include <gtest/gtest.h>

#include "foundation/categories/html_entities.h"
#include "foundation/categories/text_additions.h"
#include "foundation/drawing/html_text.h"
#include "foundation/drawing/text_size.h"
#include "platform/dispatch/testing/world.h"
#include "platform/graphics/testing/fixed_typesetter.h"

namespace dulm {
namespace {

TEST(HTMLEntities, BothWays) {
    EXPECT_EQ(bvk_stringByEscapingForHTML("<a & \"é\">"), "&lt;a &amp; &quot;é&quot;&gt;");
    // The emoji lies beyond 16 bits and is written as its two UTF-16 surrogates, 55357 and 56832,
    // while é has an entity name.
    EXPECT_EQ(bvk_stringByEscapingForAsciiHTML("é中😀"), "&eacute;&#20013;&#55357;&#56832;");
    struct Case {
        const char *html, *text;
    };
    // Text is unescaped once, so "&amp;lt;" ends as "&lt;" and not as "<". Names depend on case,
    // the x of a hexadecimal number doesn't, and whatever can't be read as an entity stays as
    // written.
    const Case cases[] = {{"&amp;lt;", "&lt;"},
                          {"&#65;&#x41;&#X41;", "AAA"},
                          {"&#0;&#65535;", "&#0;&#65535;"},
                          {"&AMP;", "&AMP;"},
                          {"&thetasym;", "ϑ"},
                          {"&#00000065;", "&#00000065;"},
                          {"&&lt;", "&<"},
                          {"&lt", "&lt"},
                          {"&#55357;&#56832;", "😀"},
                          {"&#6x;&#x;", "&#6x;&#x;"},
                          {"a&nbsp;b", "a\u00a0b"},
                          {"é;&", "é;&"}};
    for (auto& one : cases) EXPECT_EQ(bvk_stringByUnescapingFromHTML(one.html), one.text) << one.html;
}

// The family Kit has a regular and a bold italic font but no plain italic one, which lets Styles
// test both a lookup that succeeds and one that falls back to the system font. The world is a
// member, so it exists before the constructor's body installs the typesetter.
struct HTMLText : testing::Test {
    HTMLText() {
        auto fonts = make<FixedTypesetter>();
        fonts->add("Kit", "Kit");
        fonts->add("Kit-BoldItalic", "Kit", 3);
        Typesetter::use(fonts);
        font = UIFont::fontWithName("Kit", 10);
    }
    SimulatedWorld world;
    std::optional<UIFont> font;

    std::string text(std::string_view html) { return attributedStringFromHTMLString(html, font).string(); }
    /// How the part of the converted text looks.
    TextAttributes look(std::string_view html, std::string_view part, const std::optional<UIFont>& bold = {}) {
        // The part must occur in the converted text, and its first occurrence counts; choose a
        // letter that appears nowhere earlier in the snippet.
        const auto converted = attributedStringFromHTMLString(html, font, bold);
        return converted.attributesAtIndex(converted.string().find(part));
    }
};

TEST_F(HTMLText, BlanksAndLineBreaks) {
    struct Case {
        const char *html, *text;
    };
    // A closed paragraph gives two line breaks, but none are left at the end of the text. Runs of
    // spaces and tabs shrink to one space, also across tags, whereas a newline in the source
    // vanishes without leaving one.
    const Case cases[] = {{"<p>a</p><p>b</p>", "a\n\nb"},      {"a  \t b", "a b"},   {"a\nb", "ab"}, {" a <b> b</b> <br/> c", "a b \nc"},
                          {"<div x='1'>a</div>", "a"},         {"a < b > c", "a c"}, {"a<br", "a"},  {"", ""},
                          {"1 &lt; 2&nbsp;&nbsp;x", "1 < 2 x"}};
    for (auto& one : cases) EXPECT_EQ(text(one.html), one.text) << one.html;
}

TEST_F(HTMLText, Styles) {
    const UIFont bold = UIFont::boldSystemFontOfSize(20);
    // The inner closing tag ends only the inner level, so y is still bold and z, after the outer
    // one, is not.
    EXPECT_EQ(look("<B><b>x</b>y</b>z", "y", bold).font, bold);
    EXPECT_EQ(look("<B><b>x</b>y</b>z", "z", bold).font, font);
    EXPECT_EQ(look("<small><strong>x</strong></small>", "x", bold).font, bold) << "at its own size";
    EXPECT_EQ(look("<small>x</small>", "x").font, font->fontWithSize(8));
    EXPECT_EQ(look("<b><i>x", "x").font, UIFont::fontWithName("Kit-BoldItalic", 10));
    EXPECT_EQ(look("<i>x", "x").font, UIFont::systemFontOfSize(10)) << "the family has no italic font";
    EXPECT_TRUE(look("<u>x", "x").underline);
}

TEST_F(HTMLText, LinksAndColors) {
    const TextAttributes link = look("a <a class=\"c\" href=\"http://b.example/%20\">b</a> c", "b");
    EXPECT_EQ(link.link, "http://b.example/%20");
    EXPECT_TRUE(link.underline);
    EXPECT_EQ(look("a <a href=\"x\">b</a> c", "c").link, "");
    // None of these makes a link: a value like "x?a=1", the attribute in capitals, a percent sign
    // without two hexadecimal digits, an empty value, and href on another tag than a.
    for (const char* none : {"<a href=\"x?a=1\">b", "<a HREF=\"x\">b", "<a href=\"%zz\">b", "<a href=>b", "<font href=\"x\">b"})
        EXPECT_EQ(look(none, "b").link, "") << none;
    const UIColor red = UIColor::colorWithRed(1, 0, 0), green = UIColor::colorWithRed(0, 1, 0);
    // The inner colour wins while its tag is open, and closing it brings back the outer one.
    EXPECT_EQ(look("<font color=\"ff0000\"><font color='0f0'>x</font>y", "x").foregroundColor, green);
    EXPECT_EQ(look("<font color=\"ff0000\"><font color='0f0'>x</font>y", "y").foregroundColor, red);
    EXPECT_FALSE(look("<font color=\"#ff0000\">x", "x").foregroundColor);

    const auto text = attributedStringWithBoldAttributedText("a<b>b</b>", red, UIFont::boldSystemFontOfSize(9), green, font);
    EXPECT_EQ(text.attributesAtIndex(0).foregroundColor, green);
    EXPECT_EQ(text.attributesAtIndex(1).foregroundColor, red);
}

TEST_F(HTMLText, TagsThatAreNeverClosedCostNoMoreThanOthers) {
    std::string html;
    // The open tags pile up to 50000 levels, so work that grows with the depth at each tag would
    // make this test very slow.
    for (int i = 0; i < 50000; ++i) html += "<font color='ff0000'>x";
    EXPECT_EQ(text(html).size(), 50000u);
}

TEST(StripHTML, LongMailsToo) {
    EXPECT_EQ(stringByStrippingHTMLTags("a<b>c</b> > d < e"), "ac > d < e");
    EXPECT_EQ(rangeOfFirstHTMLTag("a<b>"), (NSRange{1, 3}));
    EXPECT_FALSE(rangeOfFirstHTMLTag("a>b<").found());
    // Tags must go before entities are unescaped; the other way round, the "<b>" that was meant as
    // text would be stripped too.
    EXPECT_EQ(stringByStrippingAndUnescapingSimpleHTML("<i>&lt;b&gt;</i>"), "<b>");
    std::string mail;
    for (int i = 0; i < 200000; ++i) mail += "<p>a";
    EXPECT_EQ(stringByStrippingHTMLTags(mail), std::string(200000, 'a'));
}

TEST_F(HTMLText, Additions) {
    EXPECT_EQ(readableURLString("https://www.example.com/"), "example.com");
    EXPECT_EQ(readableURLString("http://example.com/?"), "example.com");
    EXPECT_EQ(componentsSeparatedByWhitespaceAndSeparator(" a , ,b\n", ","), (std::vector<std::string>{"a", "", "b"}));
    // The length is given because the text holds a zero byte, where a plain literal would end; é
    // counts as two of the 7 bytes.
    EXPECT_EQ(stringByEscapingJavaScript(std::string_view("'\"\\\0\né", 7)), R"(\'\"\\\0\né)");
    EXPECT_EQ(jeu_sizeWithFont("aaai", *font), (CGSize{21, 12}));
    // Each word is 18 wide, so only one fits within 20. Three lines would be needed, and the limit
    // of two gives a height of 24.
    EXPECT_EQ(jeu_sizeWithFont("aaa aaa aaa", *font, 20, 2), (CGSize{18, 24}));
    EXPECT_EQ(jeu_numberOfLinesWithFont("aaa aaa aaa", font->fontWithSize(9.9), 20), 3u);
}

}  // namespace
}  // namespace dulm
