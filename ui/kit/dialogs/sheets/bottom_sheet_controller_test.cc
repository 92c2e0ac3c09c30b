/*
 * Drives a sheet by touches on a simulated phone of 320 by 568 points and checks its height,
 * scrolling, cancels and dimming. Tests make a sheet, present it and let a second pass, so that
 * animations are over before they measure. The owner counts the cancels and dismisses the sheet
 * unless told not to.
 */
#include "ui/kit/dialogs/sheets/bottom_sheet_controller.h"

#include <gtest/gtest.h>

#include "ui/kit/core/testing/screen_world.h"

namespace dulm {
namespace {

constexpr double middle = 274, top = 548;  // of the 548 points under the status bar

struct SheetOwner : FUEBottomSheetControllerDelegate {
    void bottomSheetControllerDidCancel(FUEBottomSheetController& sheet) override {
        ++cancels;
        if (dismisses) sheet.dismissViewControllerAnimated(true);
    }
    int cancels = 0;
    bool dismisses = true;
};

struct BottomSheet : testing::Test, ScreenWorld {
    // Without a content height the list is made but not shown, and the content is a plain view
    // with nothing to scroll. A height of 0 is another case: a list that is there but still empty.
    void makeSheet(std::optional<double> contentHeight, double preferredHeight = 0) {
        const auto content = make<UIViewController>();
        list = make<UIScrollView>();
        list->setContentSize({320, contentHeight.value_or(0)});
        if (contentHeight) content->setView(list);
        content->setPreferredContentSize({320, preferredHeight});
        sheet = make<FUEBottomSheetController>(content);
        sheet->delegate = owner;
    }
    void present(bool animated = true) {
        root->presentViewController(sheet, animated);
        world.run(1s);
    }
    // Measured from the upper edge of the content to the bottom of the screen: an edge at 294
    // gives 274.
    double height() const { return 568 - sheet->contentView()->accessibilityFrame().y; }
    /// Until it has that height, and lets go.
    void dragTo(double wanted) {
        auto& screen = UITouchScreen::current();
        const double step = wanted > height() ? -1 : 1;
        // An upward drag starts 200 points below the sheet's edge to have room to climb, a
        // downward one just 5 below. At a height of 274 that is 494 or 299.
        CGPoint at{160, 568 - height() + (step < 0 ? 200 : 5)};
        const auto finger = screen.down(at);
        // The sign of `step` lets one condition serve both ways: from 274 up to 296 it is (274 -
        // 296) * -1 = 22, still to go. The limit ends the loop if the sheet does not follow, and
        // the check after it then fails.
        for (int steps = 0; steps < 2000 && (height() - wanted) * step > 0; ++steps) {
            at.y += step;
            screen.move(finger, at);
            world.run(2ms);
        }
        EXPECT_NEAR(height(), wanted, 2);
        screen.up(finger);
        world.run(1s);
    }

    const std::shared_ptr<SheetOwner> owner = std::make_shared<SheetOwner>();
    std::shared_ptr<FUEBottomSheetController> sheet;
    std::shared_ptr<UIScrollView> list;
};

TEST_F(BottomSheet, OpensAsTallAsItsContentAsks) {
    // Unless the preferred height is used, half the screen is the limit: 400 opens at 274, 200 at
    // 200. If it is used, the full height is: 900 opens at 548. With no preferred height, a list
    // of 100 opens at 100, but an empty one at 274.
    const struct {
        std::optional<double> content;
        double preferred;
        bool usesPreferred;
        double height;
    } cases[] = {{2000, 0, false, middle}, {2000, 400, false, middle}, {2000, 400, true, 400}, {2000, 200, false, 200},
                 {100, 0, true, 100},      {2000, 900, true, top},     {{}, 0, false, middle}, {{}, 150, true, 150},
                 {0, 0, false, middle},    {100, 200, false, 200}};
    for (auto& one : cases) {
        makeSheet(one.content, one.preferred);
        sheet->setUsePreferredHeight(one.usesPreferred);
        present();
        EXPECT_EQ(height(), one.height) << "case " << &one - cases;
        EXPECT_EQ(list->contentOffset().y, 0) << "case " << &one - cases;
        root->dismissViewControllerAnimated(false);
    }
    // Dismissal by the owner does not count as a cancel.
    EXPECT_EQ(owner->cancels, 0);
}

TEST_F(BottomSheet, LocksWhereTheDragLeadsIt) {
    // The sheet returns to where it was after 16 points and moves on after 22: from 274, letting
    // go at 290 leads back, at 296 to the top and at 252 out of sight. A long drag from the top is
    // judged by where it ends, so 251 hides the sheet without a stop in the middle.
    const struct {
        std::vector<double> drags;
        double height;
    } cases[] = {{{middle + 16}, middle},      {{middle + 22}, top},    {{middle - 16}, middle},
                 {{middle - 22}, 0},           {{top, top - 16}, top},  {{top, top - 22}, middle},
                 {{top, middle - 16}, middle}, {{top, middle - 23}, 0}, {{1}, 0}};
    // The sheet has to stay up after a cancel, or its final height could not be read.
    owner->dismisses = false;
    for (auto& one : cases) {
        SCOPED_TRACE(&one - cases);
        makeSheet(2000);
        present();
        for (const double to : one.drags) dragTo(to);
        EXPECT_NEAR(height(), one.height, 1);
        // Exactly one cancel if the sheet has gone out of sight, otherwise none. The exchange
        // resets the count for the next case.
        EXPECT_EQ(std::exchange(owner->cancels, 0), one.height == 0);
        root->dismissViewControllerAnimated(false);
    }
}

TEST_F(BottomSheet, OneWhoseListIsStillEmptyDoesNotCollapseUnderTheFinger) {
    makeSheet(0);
    present();
    user.drag({160, 500}, {160, 400});
    world.run(1s);
    EXPECT_EQ(height(), top);
    EXPECT_EQ(owner->cancels, 0);
}

TEST_F(BottomSheet, FollowsTheFingerAndScrollsOnlyAtFullHeight) {
    makeSheet(2000);
    present();
    auto& screen = UITouchScreen::current();
    const auto finger = screen.down({160, 550});
    const auto pullUpTo = [&](double from, double to) {
        for (double y = from; y >= to; y -= 5) screen.move(finger, {160, y});
    };
    pullUpTo(550, 450);
    EXPECT_NEAR(height(), middle + 90, 5);  // the first ten points only make it a drag
    EXPECT_EQ(list->contentOffset().y, 0);
    pullUpTo(450, 50);
    EXPECT_EQ(height(), top);
    // The finger has moved 500 points, 10 of which went into starting the drag. Growing from 274
    // to 548 takes 274 of the other 490, and the list scrolls by the remaining 216.
    EXPECT_NEAR(list->contentOffset().y, 490 - middle, 5);
    screen.up(finger);
}

TEST_F(BottomSheet, FollowsThePreferredSizeAndTheScreen) {
    makeSheet(2000, 200);
    present();
    sheet->contentViewController()->setPreferredContentSize({320, 250});
    EXPECT_EQ(height(), 250);
    user.rotate(UIInterfaceOrientationLandscapeLeft);
    // On its side the screen is 320 high with 300 under the status bar. Half of that is 150, which
    // now limits the preferred 250, so the sheet starts at 170.
    EXPECT_EQ(list->accessibilityFrame(), CGRect(0, 170, 568, 150));
}

TEST_F(BottomSheet, ATapBesideItCancelsOnceHoweverItCame) {
    makeSheet(2000);
    for (const bool animated : {true, false, true}) {
        present(animated);
        // Held here because the sheet gives up its dimming view on disappearing, and the last
        // check still needs it.
        const auto dimming = sheet->dimmingView();
        EXPECT_EQ(dimming->alpha(), 0.5);
        EXPECT_EQ(height(), middle);
        // The sheet's edge is at 294, so 500 is within it and 100 beside it.
        user.tap(CGPoint{160, 500});
        EXPECT_EQ(owner->cancels, 0);
        user.tap(CGPoint{160, 100});
        // Comes while the tap's dismissal is under way, so it must not count as a second cancel.
        sheet->accessibilityPerformEscape();
        world.run(1s);
        EXPECT_EQ(std::exchange(owner->cancels, 0), 1);
        EXPECT_EQ(dimming->superview(), nullptr);
    }
}

TEST_F(BottomSheet, GetsItsDimmingBackFromASheetThatLayOnIt) {
    makeSheet(2000);
    present();
    const auto lower = sheet;
    makeSheet(100);
    sheet->setDimmingView(lower->dimmingView());
    lower->presentViewController(sheet, true);
    // Stops inside the animation: the shared dimming has to be at 0.5 already, not fading in
    // again.
    world.run(100ms);
    EXPECT_EQ(lower->dimmingView()->layer()->presentationLayer()->opacity(), 0.5);
    EXPECT_EQ(lower->dimmingView()->superview(), sheet->view()->superview());
    // Called on the lower sheet, this takes away the one that lies on it, and the lower one stays.
    lower->dismissViewControllerAnimated(true);
    world.run(1s);
    EXPECT_EQ(lower->dimmingView()->superview(), lower->view()->superview());
    EXPECT_EQ(lower->dimmingView()->alpha(), 0.5);
    EXPECT_EQ(lower->dimmingView()->referenceCount(), 1u);
}

}  // namespace
}  // namespace dulm
