/*
 * Checks, with letters of fixed width, that the lines of a wrapped and truncated text know which
 * stretch of it they came from and where its indices lie on them.
 */
#include "platform/graphics/text_layout.h"

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"
#include "platform/graphics/testing/fixed_typesetter.h"

namespace dulm {

TEST(TextLines, KnowWhereTheyComeFrom) {
    SimulatedWorld world;
    Typesetter::use(make<FixedTypesetter>());
    const NSParagraphStyle style{.lineBreakMode = NSLineBreakByTruncatingTail, .minimumLineHeight = 15};
    const NSAttributedString text("one two\nthree\n\nand some more", {.font = UIFont::systemFontOfSize(10), .paragraphStyle = style});
    // The token at size 20 is 12 wide. "and" takes 18, together 30 of 31; one more blank would
    // make it 33.
    const TextLayout layout(text, 31, 5, NSAttributedString(">", {.font = UIFont::systemFontOfSize(20)}));
    std::vector<std::string> sources;
    for (auto& line : layout.lines()) sources.emplace_back(line.range.in(text.string()));
    EXPECT_EQ(sources, (std::vector<std::string>{"one ", "two\n", "three\n", "\n", "and"}));
    EXPECT_EQ(layout.lines().back().text.string(), "and>");

    const TextLayout::Line& line = layout.lines()[1];
    // Ascent and descent make 12, so the minimum height of 15 leaves 3.
    EXPECT_EQ(std::tuple(line.ascent, line.descent, line.leading()), std::tuple(10, 2, 3));
    for (auto [index, offset] : {std::pair(0, 0), {4, 0}, {6, 12}, {8, 18}, {20, 18}})
        EXPECT_NEAR(line.offsetForIndex(size_t(index)), offset, 1e-9) << index;
}

}  // namespace dulm
