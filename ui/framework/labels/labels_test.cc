/*
 * Checks the labels by their visible results: the row where ink begins, the frames that
 * constraints produce, the font size after layout and the answers given to a screen reader. The
 * expected numbers depend on the measures of the system font, so a change of font or of rounding
 * shows up here first. Fades and layout passes are driven by running the simulated world.
 */
#include <gtest/gtest.h>

#include "ui/framework/additions/screenshot.h"
#include "ui/framework/labels/content_reading_view.h"
#include "ui/framework/labels/label.h"
#include "ui/framework/labels/layout_label.h"
#include "ui/framework/layout/constraints.h"
#include "ui/framework/testing/framework_world.h"

namespace dulm {
namespace {

// The index of the first pixel that isn't zero, divided by the width, gives its row. If nothing is
// drawn, the search ends behind the last pixel and the result is the height of the bitmap.
int firstInkedRow(UIView& view) {
    const auto bitmap = screenshot(view)->bitmap();
    return int(std::find_if(bitmap->pixels.begin(), bitmap->pixels.end(), std::identity()) - bitmap->pixels.begin()) / bitmap->width;
}

TEST(Label, DrawsItsTextAtTheTopTheMiddleOrTheBottom) {
    SimulatedWorld world;
    const auto label = make<JEULabel>(CGRect(0, 0, 100, 120));
    label->setText("Hello");
    // The free height is about 100, so the middle adds 50 to the top row and the bottom adds 100.
    // The number 3 is outside the range and leaves the label at the bottom.
    for (const auto& [alignment, row] : {std::pair(0, 4), {1, 54}, {2, 104}, {3, 104}}) {
        label->setVerticalAlignment(alignment);
        EXPECT_NEAR(firstInkedRow(*label), row, 3) << alignment;
    }
}

TEST(Label, FadesOnlyIntoAnotherText) {
    FrameworkWorld world;
    const auto label = world.add<JEULabel>(CGRect(0, 0, 100, 20));
    label->setText("One");
    label->crossfadeTextChanges = true;
    label->setText("One");
    EXPECT_TRUE(label->subviews().empty());
    label->setText("Two");
    // The one subview is the picture of the old text, which goes away when the fade ends.
    EXPECT_EQ(label->subviews().size(), 1u);
    // Longer than the default fade of 0.3 seconds.
    world.run(1s);
    EXPECT_TRUE(label->subviews().empty());
    EXPECT_EQ(label->alpha(), 1);
}

TEST(LayoutLabel, ConstraintsFollowItsMarginsAndItsCapitals) {
    FrameworkWorld world;
    const auto label = make<JEULayoutLabel>();
    addConstrainedSubviews(world.screen(), {label});
    addEquations(world.screen(), {"label.top = super.top + 100", "label.left = super.left"}, {{"label", label}});
    const auto origin = [&] {
        world.screen().layoutIfNeeded();
        return label->frame().origin();
    };
    label->setFont(UIFont::systemFontOfSize(10));
    label->setLeftMargin(8);
    // The left margin of 8 doesn't count yet, because the label has no text.
    EXPECT_EQ(origin(), (CGPoint{0, 100}));
    label->setText("Hello");
    EXPECT_EQ(origin(), (CGPoint{8, 100}));
    label->setAlignToTop(true);
    // The frame rises by 3 so that the capitals, and not the line's box, start at 100.
    EXPECT_EQ(origin(), (CGPoint{8, 97}));
}

TEST(ResizeableLabel, ShrinksPointByPointAndThenWraps) {
    FrameworkWorld world;
    const auto label = JEUResizeableMultilineLabel::multilineLabelWithWidth(100, 0);
    label->setText("aaaaa aaaaa");  // 6.3 times its size
    label->setAdjustsFontSizeToFitWidth(true);
    label->setMinimumScaleFactor(0.5);
    // At 17 points the text is 107.1 wide. For 90 it shrinks to 14 (88.2); for 55 the steps go
    // from 9 (56.7) to 8 (50.4). For 40 even the smallest size, 8.5 (53.55), is too wide, so it is
    // used and the text wraps. The last 200 shows that the font grows back.
    for (const auto& [width, size] : {std::pair(200.0, 17.0), {90, 14}, {55, 8}, {40, 8.5}, {200, 17}}) {
        label->setFrame({0, 0, width, 50});
        label->layoutIfNeeded();
        EXPECT_EQ(label->font().pointSize(), size) << width;
    }
    EXPECT_GT(label->sizeThatFits({40, 0}).height, 20);
}

TEST(ResizeableLabel, ANewTextGetsItsOwnSize) {
    FrameworkWorld world;
    const auto label = world.add<JEUResizeableMultilineLabel>(CGRect(0, 0, 90, 50));
    label->setAdjustsFontSizeToFitWidth(true);
    label->setMinimumScaleFactor(0.5);
    // The short text at the end must return to 17, not keep the 14 of the text before it.
    for (const auto& [text, size] : {std::pair("a", 17), {"aaaaa aaaaa", 14}, {"a", 17}}) {
        label->setText(text);
        world.run(1s);
        EXPECT_EQ(label->font().pointSize(), size) << text;
    }
}

TEST(ContentReadingView, ReadsItsLabelsAsLines) {
    FrameworkWorld world;
    const auto page = world.add<JEUContentReadingView>(CGRect(0, 100, 300, 300));
    const auto first = make<UILabel>(CGRect(0, 0, 100, 20)), second = make<UILabel>(CGRect(0, 30, 100, 20));
    first->setText("One");
    second->setText("Two");
    for (auto& label : {first, second}) page->addSubview(label);
    page->setLabelViews({first, make<UIView>(), second});
    EXPECT_EQ(page->accessibilityPageContent(), "One\nTwo");
    EXPECT_EQ(page->accessibilityLineNumberForPoint({5, 35}), 1u);
    // The labels cover 0 to 20 and 30 to 50, so 25 falls into the gap.
    EXPECT_FALSE(page->accessibilityLineNumberForPoint({5, 25}));
    EXPECT_EQ(page->accessibilityFrameForLineNumber(2), CGRect());
    // In screen coordinates, so the page's own offset of 100 is included.
    EXPECT_EQ(page->accessibilityFrame(), CGRect(-10, 90, 120, 70));
}

}  // namespace
}  // namespace dulm
