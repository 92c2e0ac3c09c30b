#include "platform_utils/views/styled_text.h"

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"
#include "platform/graphics/testing/fixed_typesetter.h"

namespace dulm {
namespace {

TEST(StyledText, ReadsTagsAndForgivesTheRest) {
    SimulatedWorld world;
    const UIFont base = UIFont::systemFontOfSize(10);
    const std::pair<const char*, const char*> cases[] = {
        {"Hello <b>big</b> <EM>world</EM>", "[Hello ]b[big][ ]i[world]"},
        {"<b><i>x</i></b>", "b[x]"},
        {"a < b &amp; <x>c", "[a < b &amp; c]"},
        {"a <> b", "[a ]"},
        {"a <", "[a ]"},
        {"a <b", "[a <b]"},
        {"<ol><li>one</li><li>two</li></ol><ol><li>again</ol>", "[ 1. one\n 2. two\n 1. again]"},
        {"<ul><li>x</li></ul>y", "[ • x\ny]"},
        {"<p>a</p><p>b</p>", "[a\nb]"},
        {"<b>a</b><div>b", "b[a][\nb]"},
        {"a<br/>b<BR>c<br />d", "[a\nb\ncd]"},
        {"</b>bold?<b>x</b>", "[bold?x]"},
        {"</ul><li>x", "[\n • x]"},
        {"", ""},
    };
    for (auto [html, expected] : cases) {
        std::string runs;
        for (auto& run : VRNAttributedStringParser::decomposeRichText(html, base)) {
            if (run.font != base) runs += run.font == UIFont::boldSystemFontOfSize(10) ? "b" : "i";
            runs += "[" + run.text + "]";
        }
        EXPECT_EQ(runs, expected) << html;
    }
}

TEST(StyledText, DrawsItsPiecesSideBySideWhileThereIsRoom) {
    SimulatedWorld world;
    Typesetter::use(make<FixedTypesetter>());
    const auto text = VRNAttributedString::attributedStringWithHTML("aaaaa <b>bbbbb</b>ccccc", UIFont::systemFontOfSize(10));
    CGContext context({200, 20});
    EXPECT_EQ(text->drawInRect(context, {5, 2, 200, 15}), CGRect(5, 2, 93, 15));
    EXPECT_EQ(text->drawInRect(context, {5, 2, 70, 15}).width, 63);
    EXPECT_LE(text->drawInRect(context, {5, 2, 50, 15}).width, 50);
    EXPECT_EQ(text->sizeWithFont(UIFont::systemFontOfSize(20)), (CGSize{186, 24}));
}

}  // namespace
}  // namespace dulm
