#include "net/url/percent_escape.h"

#include <gtest/gtest.h>

#include "net/url/url_credentials.h"

namespace net {

TEST(URLCredentials, AreUnescaped) {
    std::u16string username, password;
    ExtractCredentialsFromURL(QURL::FromText("http://j%C3%BC%20n:p%40s%00@a.test/"), username, password);
    EXPECT_EQ(username, u"jü n");
    EXPECT_EQ(password, u"p@s%00");
    ExtractCredentialsFromURL(QURL::FromText("http://a.test/"), username, password);
    EXPECT_EQ(username + password, u"");
}

TEST(PercentEscape, EscapesWhatThePlaceNeeds) {
    EXPECT_EQ(PercentEscapeForPath("a b:c?%"), "a%20b%3Ac%3F%25");
    EXPECT_EQ(PercentEscapeForURL("a b:c?%41%4"), "a%20b:c?%41%254");
    EXPECT_EQ(PercentEscapeNonASCII("a%\xC3\xA9"), "a%%C3%A9");
}

TEST(PercentEscape, UnescapesByItsRules) {
    struct {
        const char* text;
        uint32_t rules;
        const char* result;
    } cases[] = {
        {"%41%2F%2e%20%2B", 1, "A%2F%2e%20%2B"},
        {"%41%2F%2e%20%2B", 1 | 2, "A%2F%2e %2B"},
        {"%41%2F%2e%20%2B", 1 | 4, "A/.%20+"},
        {"%41", 0, "%41"},
        {"a+b%41%2B", 16, "a bA%2B"},
        {"%01%7f", 8, "\x01%7f"},
        {"%e2%80%ae%41", 1 | 2 | 4, "%e2%80%aeA"},  // would turn the direction of what follows
        {"%E2%80%AE", 1 | 8, "\xE2\x80\xAE"},
        {"%F0%9F%94%92", 1, "%F0%9F%94%92"},  // would look like a lock
        {"%F0%9F%94%91", 1, "\xF0\x9F\x94\x91"},
        {"%4%x1%", 1 | 4, "%4%x1%"},
    };
    for (auto& c : cases) EXPECT_EQ(UnescapeURLComponentWithRules(c.text, c.rules), c.result) << c.text << " " << c.rules;
}

TEST(PercentEscape, DecodesOnlyWhatIsUTF8) {
    EXPECT_EQ(UnescapeStringWithRules("%C3%A9", 1), u"\u00E9");
    EXPECT_EQ(UnescapeStringWithRules("%C3", 1), u"%C3");
}

TEST(PercentEscape, TellsWhereTextMoved) {
    OffsetAdjustments adjustments;
    UnescapeURLComponentWithAdjustments("a%41b", 1, &adjustments);
    EXPECT_EQ(adjustments, (OffsetAdjustments{{1, 3, 1}}));
    // "%C3%A9" is one character in the end; what comes before and after keeps its own change.
    UnescapeAndDecodeWithAdjustments("%41x%C3%A9y%42", 1, &adjustments);
    EXPECT_EQ(adjustments, (OffsetAdjustments{{0, 3, 1}, {4, 6, 1}, {11, 3, 1}}));
}

}  // namespace net
