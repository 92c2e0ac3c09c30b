/*
 * Follows the overlay through delayed starts, both kinds of stop and the loss of its screen,
 * counting how often the completion runs. The steps of a test build on each other, so the expected
 * count grows from one to the next.
 */
#include "ui/framework/progress/activity_overlay_view.h"

#include <gtest/gtest.h>

#include "ui/framework/testing/framework_world.h"

namespace dulm {
namespace {

struct ActivityOverlay : testing::Test {
    FrameworkWorld world;
    const std::shared_ptr<JEUActivityOverlayView> overlay = world.add<JEUActivityOverlayView>(CGRect(0, 0, 300, 300));
    int completions = 0;
    void stop(bool immediately) {
        overlay->stopAnimatingImmediately(immediately, [this] { ++completions; });
    }
};

TEST_F(ActivityOverlay, CompletesWhenTheSpinnerHasGone) {
    overlay->startAnimatingAfterDelay();
    world.run(200ms);
    // 200ms is short of the 300ms delay: no spinner has started, so the completion runs inside the
    // call. The second that follows proves that the timer was cancelled.
    stop(false);
    EXPECT_EQ(completions, 1);
    world.run(1s);
    EXPECT_FALSE(overlay->activityIndicator->isAnimating());

    overlay->startAnimatingAfterDelay();
    world.run(1s);
    stop(false);
    EXPECT_EQ(completions, 1);
    world.run(5s);
    EXPECT_EQ(completions, 2);

    overlay->startAnimating();
    stop(true);
    EXPECT_EQ(completions, 3);
}

TEST_F(ActivityOverlay, CompletesThoughItsScreenGoesWhileTheSpinnerDoes) {
    overlay->startAnimating();
    world.run(1s);
    stop(false);
    // Long enough for the spinner to be winding down, but not to have finished.
    world.run(20ms);
    overlay->removeFromSuperview();
    world.run(5s);
    EXPECT_EQ(completions, 1);
}

TEST_F(ActivityOverlay, ANewTextReplacesTheLayout) {
    for (const std::string text : {"", "Signing in", ""}) {
        overlay->setText(text);
        overlay->layoutIfNeeded();
        // The spinner is 24 high, and a text adds 5 points of padding.
        EXPECT_EQ(overlay->label->frame().y, text.empty() ? 24 : 29);
        EXPECT_EQ(overlay->constraints().size(), 10u);
    }
}

}  // namespace
}  // namespace dulm
