/*
 * Checks the spinner and the sprite animation view against a simulated clock, which the tests move
 * on by exact amounts. The spinner tests pick times in the middle of a cycle or just before and
 * after a wind-down's end, and count the delegate's calls. The sprite tests read the frame on show
 * from the presentation layer and look at pixels of tinted sheets.
 */
#include "ui/kit/core/activity_indicator.h"

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"
#include "platform/graphics/context.h"
#include "platform/ui/window.h"
#include "ui/kit/core/sprited_animation_view.h"

namespace dulm {
namespace {

struct Spinner : testing::Test, BWLActivityIndicatorDelegate {
    Spinner() {
        window->makeKeyAndVisible();
        // The pointer leads to this fixture but shares ownership with the spinner. The spinner's
        // weak reference can thus be locked for as long as the spinner lives, though no shared
        // pointer owns the fixture.
        spinner->delegate = std::shared_ptr<BWLActivityIndicatorDelegate>(spinner, this);
    }
    void loadingAnimationFinished(BWLActivityIndicator&) override { ++finished; }
    UIColor color() const { return *spinner->strokeLayer()->strokeColor(); }
    bool turns() const { return spinner->strokeLayer()->isAnimating(); }
    void startInWindow() {
        window->addSubview(spinner);
        world.run(10ms);
        spinner->startAnimating();
    }

    // Declared first, so the clock is there before the window and the spinner are made and goes
    // only after them.
    SimulatedWorld world;
    const std::shared_ptr<UIWindow> window = make<UIWindow>();
    const std::shared_ptr<BWLActivityIndicator> spinner = make<BWLActivityIndicator>(CGRect(0, 0, 24, 24));
    int finished = 0;
};

TEST_F(Spinner, TurnsThroughFiveCyclesAndFourColors) {
    startInWindow();
    // A second start must change nothing; the counts below would be off if it began another chain.
    spinner->startAnimating();
    const UIColor colors[] = {BWLColorGroup::quembaBlueColors()->regularColor(), BWLColorGroup::quembaRedColors()->regularColor(),
                              BWLColorGroup::quembaYellowColors()->regularColor(), BWLColorGroup::quembaGreenColors()->regularColor()};
    world.run(333ms);
    const auto stroke = std::static_pointer_cast<CAShapeLayer>(spinner->strokeLayer()->presentationLayer());
    // A quarter into the cycle only the head has moved; the tail waits until 667 ms.
    EXPECT_EQ(stroke->strokeStart(), 0);
    EXPECT_GT(stroke->strokeEnd(), 0.3);
    world.run(333ms);  // in the middle of a cycle from now on
    // Twelve rounds take the four colours through three times and the count past its wrap twice:
    // round 5 expects the second colour and count 0. A step of 1334 ms is under 1 ms longer than a
    // cycle, so the checks stay near the middle.
    for (int cycle = 0; cycle < 12; ++cycle) {
        EXPECT_EQ(color(), colors[cycle % 4]) << cycle;
        EXPECT_EQ(spinner->cycleCount(), cycle % 5);
        world.run(1334ms);
    }
}

TEST_F(Spinner, WindsDownBeforeItTells) {
    // Stopping a spinner that never started must not reach the delegate, or the count of 0 below
    // would fail.
    spinner->stopAnimating();
    startInWindow();
    world.run(500ms);
    spinner->stopAnimating();
    // The second stop must not start a second wind-down. The checks at 90 and 110 ms lie on either
    // side of its 100 ms.
    spinner->stopAnimating();
    world.run(90ms);
    EXPECT_EQ(finished, 0);
    world.run(20ms);
    EXPECT_EQ(finished, 1);
    EXPECT_FALSE(turns());

    spinner->startAnimating();
    world.run(10ms);
    spinner->stopAnimating();
    world.run(50ms);
    spinner->startAnimating();  // changed its mind
    EXPECT_EQ(spinner->strokeLayer()->lineWidth(), 2);
    world.run(50ms);
    spinner->stopAnimating();  // and again: only this one counts
    // Counted from the stop that was taken back, this is 170 ms: its own end at 100 has passed
    // unheard, and the later stop, made at 100, is due at 200.
    world.run(70ms);
    EXPECT_EQ(finished, 1);
    world.run(100ms);
    EXPECT_EQ(finished, 2);
    spinner->startAnimating();
    spinner->stopAnimatingImmediately();
    // The immediate stop tells the delegate before it returns, and the second that follows must
    // bring no further call.
    EXPECT_EQ(finished, 3);
    world.run(1s);
    EXPECT_EQ(finished, 3);
}

TEST_F(Spinner, TurnsOnlyInAWindow) {
    spinner->startAnimating();
    EXPECT_FALSE(turns());
    window->addSubview(spinner);
    EXPECT_TRUE(turns());
    // Long enough to be in the second cycle, so the count of 0 below shows that coming back to a
    // window starts over.
    world.run(2s);
    spinner->removeFromSuperview();
    EXPECT_FALSE(turns());
    EXPECT_TRUE(spinner->isAnimating());
    window->addSubview(spinner);
    EXPECT_TRUE(turns());
    EXPECT_EQ(spinner->cycleCount(), 0);

    spinner->stopAnimating();
    // Leaving the window drops the wind-down together with its message to the delegate.
    spinner->removeFromSuperview();  // while it winds down
    world.run(1s);
    EXPECT_EQ(finished, 0);
}

TEST_F(Spinner, Looks) {
    spinner->setSpinnerRadius(4);
    EXPECT_EQ(spinner->spinnerRadius(), 8);
    spinner->setSpinnerRadius(100);
    EXPECT_EQ(spinner->spinnerRadius(), 72);
    spinner->setStrokeColorGroup(BWLColorGroup::quembaGreenColors());
    startInWindow();
    world.run(5s);
    EXPECT_EQ(color(), BWLColorGroup::quembaGreenColors()->regularColor());
    EXPECT_TRUE(spinner->trackLayer()->isHidden());
    EXPECT_EQ(spinner->trackLayer()->strokeColor(), color().colorWithAlphaComponent(0.3));
    // Going back to four colours starts at the first one, whatever was shown before.
    spinner->setStrokeColorGroup(nullptr);
    EXPECT_EQ(color(), BWLColorGroup::quembaBlueColors()->regularColor());
}

struct Sprites : testing::Test {
    static std::shared_ptr<UIImage> sheet(double width, double height) {
        CGContext context({width, height}, 1);
        context.fill(CGRect(0, 0, width, height), UIColor::blackColor());
        return context.image();
    }
    // The contents rectangle gives the offset as a fraction of the sheet: 0.5 of 20 frames is
    // frame 10.
    double shownFrame() const { return view->spriteLayer()->presentationLayer()->contentsRect().y * double(view->numberOfFrames()); }
    SimulatedWorld world;
    const std::shared_ptr<NRVSpritedAnimationView> view = make<NRVSpritedAnimationView>(sheet(24, 480));
};

TEST_F(Sprites, PlayOnceAndRestOnTheLastFrame) {
    EXPECT_EQ(view->numberOfFrames(), 20);
    bool done = false;
    view->startAnimatingWithCompletion([&] { done = true; });
    // The times fit 20 frames of a sixtieth of a second: 175 ms is ten and a half frames, and the
    // end comes at about 333 ms, between the next two checks.
    world.run(175ms);
    EXPECT_NEAR(shownFrame(), 10, 1e-5);
    world.run(150ms);
    EXPECT_FALSE(done);
    world.run(10ms);
    EXPECT_TRUE(done);
    EXPECT_NEAR(shownFrame(), 19, 1e-5);
    // A new sheet goes back to the first frame and does not play by itself.
    view->setSpriteSheetImage(sheet(24, 240));
    EXPECT_FALSE(view->isAnimating());
    EXPECT_EQ(shownFrame(), 0);
}

TEST_F(Sprites, PlayUntilStopped) {
    view->animationRepeatCount = 0;
    bool done = false;
    view->startAnimatingWithCompletion([&] { done = true; });
    world.run(10s);
    EXPECT_TRUE(view->isAnimating());
    EXPECT_FALSE(done);
    // With a repeat count of 0 the completion waits for stop, which calls it before returning.
    view->stop();
    EXPECT_TRUE(done);
}

TEST_F(Sprites, TintFromTheOriginal) {
    const auto half = UIColor::colorWithRed(1, 0, 0, 0.5);
    // The same pixel is expected in each round. A half transparent tint laid over its own earlier
    // result would fade further each time.
    for (int i = 0; i < 3; ++i) {
        view->setTintColor(UIColor::colorWithRed(0, 0, 1));
        view->setTintColor(half);
        EXPECT_EQ(view->spriteSheetImage()->bitmap()->at(0, 0), 0x80800000U);
    }
    view->setTintColor(std::nullopt);
    EXPECT_EQ(view->spriteSheetImage()->bitmap()->at(0, 0), 0xff000000U);
}

TEST_F(Sprites, ASheetWithoutAWholeFrameShowsNothing) {
    view->setSpriteSheetImage(sheet(24, 10));
    bool done = false;
    view->startAnimatingWithCompletion([&] { done = true; });
    // With no whole frame to play, the completion is called at once, so a caller waiting for it is
    // not left hanging.
    EXPECT_TRUE(done);
    EXPECT_FALSE(view->isAnimating());
    // Nothing is expected of these calls except that they return without a sheet to work on.
    view->setSpriteSheetImage(nullptr);
    view->setTintColor(UIColor::blackColor());
}

}  // namespace
}  // namespace dulm
