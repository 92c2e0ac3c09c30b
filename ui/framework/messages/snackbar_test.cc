/*
 * Runs snackbars in a simulated world and checks where they sit, what onDismiss is told and how
 * long they live. Checks made before world.run see a closing animation that has not ended yet.
 */
#include "ui/framework/messages/snackbar.h"

#include <gtest/gtest.h>

#include "ui/framework/testing/framework_world.h"

namespace dulm {
namespace {

// The first two cases give 667 - 48 = 619, where the footer is hidden, and 600 - 80 = 520 above a
// visible one. On the tablet a strip 568 wide is centred in 768, so x is 100.
TEST(Snackbar, SitsAboveFooterAndReference) {
    const std::string twoLines = "The watch has been away for a long time, and knows nothing of the last two weeks or more";
    const struct {
        UIDevice::Idiom idiom;
        std::string message;
        bool hasFooter, hasReference;
        CGRect frame;
    } cases[] = {{UIDevice::Phone, "Saved", false, false, {0, 619, 375, 48}},
                 {UIDevice::Phone, twoLines, true, false, {0, 520, 375, 80}},
                 {UIDevice::Phone, "Saved", true, true, {0, 440, 375, 48}},
                 {UIDevice::Pad, twoLines, true, true, {100, 496, 568, 80}}};
    for (auto& one : cases) {
        FrameworkWorld world(one.idiom);
        const auto footer = world.add<UIView>(CGRect(0, 600, 375, 40)), reference = world.add<UIView>(CGRect(40, 500, 20, 20));
        footer->setHidden(!one.hasFooter);
        const auto snackbar = make<JEUSnackbar>(one.message);
        if (one.hasReference) snackbar->setReferenceView(reference);
        snackbar->showInView(world.screen(), footer, JEUSnackbarAnimationSlide);
        world.run(1s);
        EXPECT_EQ(snackbar->view()->frame(), one.frame) << one.frame.y;
        const auto arrow = snackbar->view()->arrowView;
        // The reference view's middle is at 40 + 10 = 50. On the tablet that is left of the strip,
        // which starts at 100, so the arrow is hidden.
        EXPECT_EQ(!arrow->isHidden() && arrow->center().x == 50, one.hasReference && one.idiom == UIDevice::Phone);
    }
}

TEST(Snackbar, TellsHowItWasDismissed) {
    FrameworkWorld world;
    std::vector<bool> taps;
    // Only a weak pointer leaves this block, so the container and the delayed dismissal are what
    // keep the snackbar.
    const std::weak_ptr<JEUSnackbar> snackbar = [&] {
        const auto made = make<JEUSnackbar>("Deleted", "Undo", [&](bool tapped) { taps.push_back(tapped); });
        made->showInView(world.screen(), nullptr, JEUSnackbarAnimationNone);
        made->dismissAfterDelay(3, JEUSnackbarAnimationSlide);
        return made;
    }();
    const auto kept = snackbar.lock();
    ASSERT_TRUE(kept && world.user.tap("Undo"));
    EXPECT_TRUE(taps.empty());
    // Also passes the 3 second delay, whose call finds nothing visible and adds no second entry.
    world.run(5s);
    EXPECT_EQ(taps, std::vector{true});

    kept->showInView(world.screen(), nullptr, JEUSnackbarAnimationNone);
    world.user.rotate(UIInterfaceOrientationLandscapeLeft);
    // The landscape container is 375 high: 375 - 48 = 327.
    EXPECT_EQ(kept->view()->frame(), CGRect(0, 327, 667, 48));
    EXPECT_EQ(kept->view()->alpha(), 1);
    kept->dismiss();
    EXPECT_EQ(taps, (std::vector{true, false}));
}

TEST(Snackbar, ATapAtTheLastMomentIsAllThatIsTold) {
    FrameworkWorld world;
    std::vector<bool> taps;
    const auto snackbar = make<JEUSnackbar>("Deleted", "Undo", [&](bool tapped) { taps.push_back(tapped); });
    snackbar->showInView(world.screen(), nullptr, JEUSnackbarAnimationNone);
    snackbar->dismissAfterDelay(0.2, JEUSnackbarAnimationNone);
    ASSERT_TRUE(world.user.tap("Undo"));
    // The delayed dismissal, at 0.2 seconds, cuts the 0.333 second fade short. It brings no tap
    // itself, but the earlier one is still noted.
    world.run(1s);
    snackbar->dismiss();
    EXPECT_EQ(taps, std::vector{true});
}

TEST(Snackbar, GoesWithItsScreen) {
    FrameworkWorld world;
    auto screen = make<UIView>(world.screen().bounds());
    auto snackbar = make<JEUSnackbar>("Saved");
    snackbar->showInView(*screen, nullptr, JEUSnackbarAnimationNone);
    const std::weak_ptr<JEUSnackbar> known = std::exchange(snackbar, nullptr);
    EXPECT_FALSE(known.expired());
    // Drops the view that held the last reference to the snackbar.
    screen = nullptr;
    world.run(1s);
    EXPECT_TRUE(known.expired());
}

}  // namespace
}  // namespace dulm
