/*
 * Taps and hit-tests the buttons on a simulated screen, with a fresh FrameworkWorld for each test.
 * Results are read back from the views: images, colours, frames and the view that a point hits.
 */
#include <gtest/gtest.h>

#include "ui/framework/base/colors.h"
#include "ui/framework/buttons/block_button.h"
#include "ui/framework/buttons/button.h"
#include "ui/framework/buttons/checkbox.h"
#include "ui/framework/buttons/touch_views.h"
#include "ui/framework/buttons/underlined_link.h"
#include "ui/framework/layout/constraints.h"
#include "ui/framework/testing/framework_world.h"

namespace dulm {
namespace {

TEST(Checkbox, EveryTapTurnsItOver) {
    FrameworkWorld world;
    const auto box = world.add<BXECheckbox>();
    box->setFrame({50, 50, 44, 44});
    // Images compare by pointer, so the checks here rest on the loader giving the same object for
    // the same name.
    const auto unchecked = box->currentImage();
    world.user.tap(*box);
    EXPECT_TRUE(box->isChecked());
    EXPECT_TRUE(box->currentImage() && box->currentImage() != unchecked);
    world.user.tap(*box);
    EXPECT_FALSE(box->isChecked());
    EXPECT_EQ(box->currentImage(), unchecked);
}

TEST(ReferenceButton, FallsBackToTheNormalState) {
    FrameworkWorld world;
    const auto button = world.add<JEUButton>();
    // Must come before the names, because a reference takes over the loader when it is set.
    button->loader = tessalineBundleLoader();
    button->setImageName("cntr_checkbox_default.png", UIControlStateNormal);
    button->setImageName("cntr_checkbox_checked.png", UIControlStateSelected);
    button->setBackgroundColor(jeu_linkColor(), UIControlStateNormal);
    // A colour for a state isn't applied until a state setter runs.
    EXPECT_FALSE(button->backgroundColor());

    // Highlighted has no entries of its own, so both picture and colour come from the normal
    // state.
    button->setHighlighted(true);
    EXPECT_EQ(button->imageView()->image(), tessalineImageNamed("cntr_checkbox_default.png"));
    EXPECT_EQ(button->backgroundColor(), jeu_linkColor());
    button->setHighlighted(false);
    button->setSelected(true);
    EXPECT_EQ(button->imageView()->image(), tessalineImageNamed("cntr_checkbox_checked.png"));
}

TEST(ButtonBar, HasTwoEqualButtonsThatRunTheirLastBlock) {
    FrameworkWorld world;
    const auto bar = world.add<BXRButtonBarView>();
    addEquations(world.screen(), {"bar.center = super.center", "bar.width = 208", "bar.height = 40"}, {{"bar", bar}});
    world.screen().layoutIfNeeded();
    // 208 less the gap of 8 leaves 100 for each button, so the right one starts at 100 + 8 = 108.
    EXPECT_EQ(bar->rightButton->frame(), CGRect(108, 0, 100, 40));

    std::string ran;
    bar->leftButton->setTapEventBlock([&] { ran += "a"; });
    // Replaces the first block; the right button has none, and its tap adds nothing.
    bar->leftButton->setTapEventBlock([&] { ran += "b"; });
    world.user.tap(*bar->leftButton);
    world.user.tap(*bar->rightButton);
    EXPECT_EQ(ran, "b");
}

TEST(TouchViews, SendTouchesWhereTheyBelong) {
    FrameworkWorld world;
    const CGRect frame(0, 0, 100, 100);
    const auto small = BWLButton::flatButton();
    small->setFrame({40, 40, 20, 20});
    const auto at = [&](double xy) { return world.screen().hitTest({xy, xy}, nullptr).get(); };

    const auto ignoring = world.add<JEUTouchIgnoringView>(frame);
    ignoring->addSubview(small);
    // The small button covers 40 to 60 both ways: 5 misses it, 50 hits it.
    EXPECT_EQ(at(5), &world.screen());
    EXPECT_EQ(at(50), small.get());

    const auto forwarding = world.add<BXETouchForwardingView>(frame);
    // Moves the button out of the previous container, which is then empty and lets touches
    // through.
    forwarding->addSubview(small);
    EXPECT_EQ(at(5), small.get());
    forwarding->setHidden(true);
    EXPECT_EQ(at(5), &world.screen());

    const auto wrapper = world.add<JEUBirreloButtonWrapper>(frame);
    wrapper->setButton(small);
    EXPECT_EQ(at(5), small.get());
    small->setHidden(true);
    EXPECT_EQ(at(5), wrapper.get());
}

TEST(UnderlinedLink, ChangesColourUnderAFinger) {
    FrameworkWorld world;
    const auto link = world.add<JEUUnderlinedLink>(CGRect(50, 50, 0, 0));
    link->label->setText("Terms");
    link->setLinkColor(jeu_linkColor());
    link->setHighlightedLinkColor(jeu_standardBlue());
    link->sizeToFit();
    link->layoutIfNeeded();
    // The line lies below a text 21 high and is one pixel thick, half a point here.
    EXPECT_EQ(link->underline->frame(), CGRect(0, 21, 51, 0.5));

    std::optional<UIColor> pressed;
    // The colour is caught during the touch, since the highlight is gone again once the tap ends.
    link->addTarget({link.get(), [&] { pressed = link->underline->backgroundColor(); }}, UIControlEventTouchDown);
    EXPECT_TRUE(world.user.tap("Terms"));
    EXPECT_EQ(pressed, jeu_standardBlue());
    EXPECT_EQ(link->underline->backgroundColor(), jeu_linkColor());
}

}  // namespace
}  // namespace dulm
