/*
 * Checks the layout's answers with a typesetter of fixed letter widths, so that each position can
 * be worked out by hand, and the drawing by counting pixels of one colour.
 */
#include "ui/kit/core/text_frame.h"

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"
#include "platform/graphics/testing/fixed_typesetter.h"

namespace dulm {
namespace {

struct TextFrame : testing::Test {
    SimulatedWorld world;
    const std::shared_ptr<PNTTextFrame> frame = make<PNTTextFrame>();
    TextFrame() {
        Typesetter::use(make<FixedTypesetter>());
        frame->font = UIFont::systemFontOfSize(10);  // a letter is 6 wide, a blank 3, a line 12 high
    }
};

TEST_F(TextFrame, KnowsItsLinesAndWords) {
    EXPECT_EQ(frame->heightWithMaximumLineCount(0), 0);
    // "aa  bb " is 12 + 6 + 12 + 3 = 33 wide, and "cccc" would pass 40. With 2 of extra spacing
    // the baselines are at 10, 24 and 38, so the second line ends at 26 and the third at 40, below
    // the rectangle.
    frame->setFrameForText("aa  bb cccc dddd", {0, 0, 40, 30});
    ASSERT_EQ(frame->lineCount(), 2u);  // the third doesn't fit
    EXPECT_EQ(frame->stringForLineIndex(1), "cccc ");
    EXPECT_EQ(frame->heightWithMaximumLineCount(1), 12);
    EXPECT_EQ(frame->heightWithMaximumLineCount(9), 26);
    EXPECT_EQ(frame->wordOrigins(), (std::vector<CGPoint>{{0, 0.5}, {18, 0.5}, {0, 14.5}}));
    EXPECT_EQ(frame->textPositionOfFrameWithGlyphAtIndex(7).lineNumber, 0);
    EXPECT_EQ(frame->textPositionOfFrameWithGlyphAtIndex(9), (PNTTextPosition{1, 12}));
    EXPECT_EQ(frame->textPositionOfFrameWithGlyphAtIndex(99), PNTTextPosition());

    // Without a layout, the answers are still about the text before.
    frame->setText("x");
    EXPECT_EQ(frame->stringForLineIndex(1), "cccc ");
    // The spacing becomes 20 - 12 = 8, which puts the baselines 20 apart.
    frame->lineHeight = 20;
    frame->setFrameForText("a\nb", {0, 0, 40, 100});
    EXPECT_EQ(frame->getLineOrigins(), (std::vector<CGPoint>{{0, 10}, {0, 30}}));
}

TEST(TextFrameDrawing, TheLastLineEndsInABlackEllipsis) {
    SimulatedWorld world;
    const auto frame = make<PNTTextFrame>();
    frame->font = UIFont::systemFontOfSize(40);
    frame->setText("one two three four five six");
    // The range reaches past the end and so colours the whole text red; any black pixel then comes
    // from the ellipsis.
    frame->setFontColor(UIColor::colorWithRed(1, 0, 0), {0, 99});
    frame->layoutTextInBounds({0, 0, 200, 300});
    const auto drawn = [&](size_t lines, uint32_t color) {
        CGContext context({200, 300});
        frame->numberOfLines = lines;
        frame->drawRectInCurrentBounds(context);
        const auto pixels = context.image()->bitmap()->pixels;
        return std::count(pixels.begin(), pixels.end(), color);
    };
    EXPECT_EQ(drawn(0, 0xff000000), 0);
    EXPECT_GT(drawn(1, 0xff000000), 0);
    EXPECT_LT(drawn(1, 0xffff0000), drawn(2, 0xffff0000));
}

}  // namespace
}  // namespace dulm
