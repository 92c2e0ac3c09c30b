/*
 * Checks the numbers of the creeping run and when the bar hides, with a bar 100 points wide. The
 * waits are chosen around the 225ms between steps, the 250ms animations and the 4s lifetime.
 */
#include "ui/framework/progress/progress_bar.h"

#include <gtest/gtest.h>

#include "ui/framework/testing/framework_world.h"

namespace dulm {
namespace {

struct ProgressBar : testing::Test {
    FrameworkWorld world;
    const std::shared_ptr<JEUProgressBar> bar = world.add<JEUProgressBar>(JEUProgressBarStyleImage);
    ProgressBar() { bar->setFrame({0, 0, 100, 2}); }
};

TEST_F(ProgressBar, CreepsEverSlowerUntilItsTimeIsUp) {
    bar->beginAsymptoticBarProgress();
    for (const double expected : {0.2, 0.36, 0.488, 0.5904, 0.67232, 0.737856, 0.7902848, 0.83222784, 0.8456496}) {
        EXPECT_NEAR(bar->progress(), expected, 1e-6);
        // Just over the 225ms between steps, so each wait lets one step happen.
        world.run(226ms);
    }
    // Now 4034ms have passed: the lifetime is over and the full width is set, but growing and
    // fading take until about 4.5s.
    world.run(2s);
    EXPECT_EQ(bar->barView()->frame().width, 103);
    EXPECT_FALSE(bar->isHidden());
    world.run(600ms);
    EXPECT_TRUE(bar->isHidden());
}

TEST_F(ProgressBar, HidesOnlyWhenItIsAnimatedToTheVeryEnd) {
    bar->progressStart = 0.3;
    bar->resetAndShow();
    bar->setProgress(0.1);
    EXPECT_EQ(bar->progress(), 0.3);
    bar->setProgress(0.999);
    // The animated call stopped short of 1 and this one is not animated, so neither starts the
    // fade.
    bar->setAbsoluteProgress(1);
    world.run(1s);
    EXPECT_FALSE(bar->isHidden());
}

TEST_F(ProgressBar, TheEndOfOneRunDoesNotHideTheNext) {
    // After 100ms the finished bar is still growing, after 400ms it is fading. The next run must
    // survive both endings.
    for (const Duration between : {100ms, 400ms}) {
        bar->completeAndHide();
        world.run(between);
        bar->beginAsymptoticBarProgress();
        world.run(1s);
        EXPECT_FALSE(bar->isHidden());
    }
}

}  // namespace
}  // namespace dulm
