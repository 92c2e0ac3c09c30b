/*
 * Runs help popups and help tips in a simulated world with taps, rotation and a clock moved on by
 * hand. The popup test follows two popups and counts what their delegates hear. The tip tests
 * compare the bubble's place with worked-out frames, then check the refusal to show and the ways
 * in which a tip ends.
 */
#include <gtest/gtest.h>

#include "foundation/logging/testing/recorded_log.h"
#include "platform/ui/button.h"
#include "ui/framework/help/help_popup.h"
#include "ui/framework/help/help_tip.h"
#include "ui/framework/testing/framework_world.h"

namespace dulm {
namespace {

TEST(HelpPopup, OnlyTheLastOneShowsAndTellsOfItsEnd) {
    struct Counter : JEUHelpPopupViewDelegate {
        int hidden = 0;
        void helpPopupViewDidHide(JEUHelpPopupView&) override { ++hidden; }
    };
    FrameworkWorld world;
    const auto first = std::make_shared<Counter>(), second = std::make_shared<Counter>();
    JEUHelpPopupView::showPopupInView(world.screen(), nullptr, "First", "More", first);
    // Leaves a hide pending on the first popup, which the second then replaces. When its time
    // comes, it must neither remove the second nor tell the first delegate.
    JEUHelpPopupView::hidePopupAfterDelay(0.5);
    JEUHelpPopupView::showPopupInView(world.screen(), searchImage("arrow-tip.png"), "Second", "", second);
    world.run(2s);
    ASSERT_TRUE(JEUHelpPopupView::isPopupVisible());
    // Top margin, picture, spacing, title and bottom margin add up to 99; the empty body adds
    // nothing.
    EXPECT_EQ(JEUHelpPopupView::currentPopup()->innerView->frame(), CGRect(48, 274, 280, 25 + 10 + 10 + 20 + 34));

    // Both taps lie left of the bubble, which starts at 48, and still count. The second comes
    // while the popup is fading, and must not lead to a second call to the delegate.
    world.user.tap(CGPoint{10, 100});
    world.user.tap(CGPoint{10, 100});
    world.run(1s);
    EXPECT_FALSE(JEUHelpPopupView::isPopupVisible());
    EXPECT_EQ(std::pair(first->hidden, second->hidden), std::pair(0, 1));
}

// "Tap here" takes 72 by 20 points: a bubble of 108 by 57, or 119 by 46 beside its target.
TEST(HelpTip, TakesTheFirstSideWithRoom) {
    constexpr unsigned any = UIPopoverArrowDirectionAny;
    // The targets move towards the edges. At x = 200 the bubble is centred, 200 - 54 = 146. At 40
    // centring would give -14, and it is held at 0. At 22 it may hang over by 4, and at 15 it
    // moves beside the target, from 25, centred on it at 100 - 23 = 77.
    const struct {
        CGPoint middle;  // of a target of 20 by 20
        unsigned permitted;
        CGRect bubble;
    } cases[] = {{{200, 100}, any, {146, 110, 108, 57}},
                 {{200, 640}, any, {146, 573, 108, 57}},
                 {{40, 100}, any, {0, 110, 108, 57}},
                 {{22, 100}, any, {-4, 110, 108, 57}},
                 {{335, 100}, any, {267, 110, 108, 57}},
                 {{353, 100}, any, {271, 110, 108, 57}},
                 {{15, 100}, any, {25, 77, 119, 46}},
                 {{360, 100}, any, {231, 77, 119, 46}},
                 {{200, 100}, UIPopoverArrowDirectionRight, {71, 77, 119, 46}}};
    FrameworkWorld world;
    const auto tip = make<JEUHelpTipController>("Tap here", JEUHelpTipAppearanceDark);
    for (auto& one : cases) {
        tip->presentTipFromRect({one.middle.x - 10, one.middle.y - 10, 20, 20}, world.screen(), one.permitted, JEUHelpTipTransitionNone);
        const CGRect frame = tip->view()->frame();
        EXPECT_EQ(frame, one.bubble) << frame.x << " " << frame.y << " " << frame.width;
        const CGPoint arrow = tip->pointView->accessibilityFrame().center();
        // A height of 57 marks a bubble above or below its target, where the arrow must match
        // across; beside the target it must match in height. This holds even where the bubble is
        // off centre.
        EXPECT_NEAR(frame.height == 57 ? arrow.x - one.middle.x : arrow.y - one.middle.y, 0, 0.5);
    }
}

TEST(HelpTip, DoesNotShowWhereItDoesNotFit) {
    FrameworkWorld world;
    const auto log = RecordedLog::install();
    // An arrow pointing down puts the bubble above the target, which starts at 0 and so leaves
    // none of the 57 points needed.
    make<JEUHelpTipController>("Tap here", JEUHelpTipAppearanceDark)
        ->presentTipFromRect({100, 0, 20, 20}, world.screen(), UIPopoverArrowDirectionDown, 0);
    EXPECT_TRUE(world.screen().subviews().empty());
    EXPECT_EQ(log->lines(), std::vector<std::string>{"E Tried to present help tip, but could not fit tip on-screen."});
}

TEST(HelpTip, StaysUntilATouchBesideItsHoleOrATurn) {
    FrameworkWorld world;
    const auto button = world.add<UIButton>(CGRect(100, 100, 44, 44));
    int taps = 0;
    button->addTarget({button.get(), [&] { ++taps; }}, UIControlEventTouchUpInside);
    // Returns only a weak pointer. The strong one ends with the call, so the checks below show
    // whether the tip stays alive by itself while it is up.
    const auto show = [&]() -> std::weak_ptr<NSObject> {
        const auto tip = make<JEUHelpTipController>("Tap here", JEUHelpTipAppearanceLight);
        tip->presentTipFromRect(button->bounds(), *button, UIPopoverArrowDirectionAny, JEUHelpTipTransitionSlide);
        tip->setHoleAtRect(button->bounds(), button);
        return tip;
    };
    auto tip = show();
    // This tap goes through the hole: the button gets it, and the tip stays.
    world.user.tap(*button);
    world.run(1s);
    EXPECT_EQ(taps, 1);
    EXPECT_FALSE(tip.expired());
    world.user.tap(CGPoint{300, 500});
    world.run(1s);
    EXPECT_TRUE(tip.expired());

    tip = show();
    // Checked without moving the clock on: a turn has to end the tip at once, and leave just the
    // button on the screen.
    world.user.rotate(UIInterfaceOrientationLandscapeLeft);
    EXPECT_TRUE(tip.expired());
    EXPECT_EQ(world.screen().subviews().size(), 1u);
}

}  // namespace
}  // namespace dulm
