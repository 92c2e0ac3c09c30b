/*
 * Tries controls, views and layers together on a simulated screen. The fixture puts up a white
 * window, the user's fingers and the world's clock drive it, and the tests look at values, counted
 * calls or single pixels. Time passes only in the simulation, so durations and frame counts can be
 * checked closely.
 */
#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"
#include "platform/ui/controls/activity_indicator_view.h"
#include "platform/ui/controls/slider.h"
#include "platform/ui/controls/switch.h"
#include "platform/ui/display_link.h"
#include "platform/ui/gradient_layer.h"
#include "platform/ui/scroll_view.h"
#include "platform/ui/testing/user.h"
#include "platform/ui/text_field.h"

namespace dulm {
namespace {

struct OnScreen : testing::Test {
    OnScreen() {
        window->setBackgroundColor(UIColor::whiteColor());
        window->makeKeyAndVisible();
    }
    template <class T, class... A>
    std::shared_ptr<T> add(A... arguments) {
        const auto view = make<T>(arguments...);
        window->addSubview(view);
        return view;
    }
    // Takes points, while the picture has two pixels to the point: (20, 20) reads the pixel (40,
    // 40).
    uint32_t colorAt(int x, int y) { return screen.picture()->bitmap()->at(2 * x, 2 * y); }
    // Stands first, so it is there before the user and the window are made and goes after them.
    SimulatedWorld world;
    User user;
    UIScreen& screen = UIScreen::mainScreen();
    std::shared_ptr<UIWindow> window = make<UIWindow>();
};

TEST_F(OnScreen, SwitchAndSliderTellOnlyOfFingers) {
    int changes = 0;
    const auto toggle = add<UISwitch>(CGRect(0, 100, 0, 0));
    const auto slider = add<UISlider>(CGRect(0, 200, 127, 0));
    toggle->addTarget({window.get(), [&] { ++changes; }}, UIControlEventValueChanged);
    slider->addTarget({window.get(), [&] { ++changes; }}, UIControlEventValueChanged);
    toggle->setOn(true);
    slider->setMaximumValue(10);
    // Beyond the maximum, so it is held at 10. Like the other values set by code it must not count
    // as a change.
    slider->setValue(11);
    slider->continuous = false;
    user.drag({10, 215}, {50, 215});  // not on the thumb
    EXPECT_EQ(std::pair(changes, int(slider->value())), std::pair(0, 10));
    // The thumb stands at the right end. 60 points back take 6 from 10, as its way is 100 points
    // long.
    user.drag({115, 215}, {55, 215});
    user.tap(*toggle);
    EXPECT_NEAR(slider->value(), 4, 1e-9);
    EXPECT_FALSE(toggle->isOn());
    // One for the whole drag, since continuous is off, and one for the tap.
    EXPECT_EQ(changes, 2);
}

TEST_F(OnScreen, ASliderInAScrollViewFollowsAFingerThatDoesNotWait) {
    const auto scroll = add<UIScrollView>(CGRect(0, 0, 300, 300));
    scroll->setContentSize({300, 900});
    const auto slider = make<UISlider>(CGRect(0, 200, 127, 0));
    scroll->addSubview(slider);
    // 60 of 100 points give 0.6. The slider has to get the drag although the scroll view around it
    // could take it.
    user.drag({15, 215}, {75, 215}, 100ms);
    EXPECT_NEAR(slider->value(), 0.6, 1e-9);
    // The thumb is now further right, so this drag belongs to the scroll view.
    user.drag({10, 215}, {10, 115}, 100ms);  // beside the thumb
    EXPECT_GT(scroll->contentOffset().y, 0);
}

TEST_F(OnScreen, ViewsTakeNoTouchesWhileTheyMove) {
    const auto toggle = add<UISwitch>(CGRect(0, 100, 0, 0));
    // The first tap must be lost and leave the switch off, or the second round couldn't expect it
    // on.
    for (const unsigned options : {0u, unsigned(UIViewAnimationOptionAllowUserInteraction)}) {
        UIView::animateWithDuration(1, 0, options, [&] { toggle->setFrame(toggle->frame().movedBy(10, 0)); });
        user.tap(toggle->center());
        EXPECT_EQ(toggle->isOn(), options != 0);
    }
}

TEST_F(OnScreen, FramesMindTheScale) {
    const auto outer = add<UIView>(CGRect(0, 0, 200, 200)), view = make<UIView>(CGRect(0, 0, 100, 100));
    outer->addSubview(view);
    view->setTransform(CGAffineTransform::scaling(0.5, -0.5));
    view->layer()->setAnchorPoint({0, 0});
    // The scale halves and mirrors, so the bounds must be 40 / 0.5 = 80 by 30 / 0.5 = 60, without
    // a negative height.
    view->setFrame({10, 20, 40, 30});
    EXPECT_EQ(view->frame(), CGRect(10, 20, 40, 30));
    view->autoresizingMask = UIViewAutoresizingFlexibleLeftMargin;
    // The left margin alone can stretch and takes all 100 points: 10 + 100 = 110.
    outer->setFrame({0, 0, 300, 200});
    EXPECT_EQ(view->bounds(), CGRect(0, 0, 80, 60));
    EXPECT_EQ(view->frame().x, 110);
}

TEST_F(OnScreen, KeyboardShowsAndKeepsItsTouches) {
    // Lies at the height of the upper keys tapped below, and would turn on if a touch went through
    // the keyboard.
    const auto beneath = add<UISwitch>(CGRect(0, 460, 0, 0));
    const auto field = add<UITextField>(CGRect(0, 100, 200, 30));
    field->becomeFirstResponder();
    world.run(1s);
    EXPECT_NE(colorAt(1, 660), 0xffffffff);
    // The first key types nothing but makes the next letter a capital, hence "Qw" from three taps.
    for (const CGPoint key : {CGPoint{20, 585}, {20, 475}, {55, 475}}) user.tap(key);
    EXPECT_EQ(field->text(), "Qw");
    EXPECT_FALSE(beneath->isOn());
    field->resignFirstResponder();
    world.run(1s);
    EXPECT_EQ(colorAt(1, 660), 0xffffffff);
}

TEST_F(OnScreen, SaysWhenSomethingChangedAndRestsAfterwards) {
    int frames = 0;
    const auto link = make<CADisplayLink>([&](CADisplayLink& self) {
        ++frames;
        screen.draw();
        // Every frame stops the link again, so only whenChanged() can bring another. The count
        // thus shows how often the screen asked to be drawn.
        self.setPaused(true);
    });
    link->start();
    screen.whenChanged(window.get(), [&] { link->setPaused(false); });
    const auto framesInASecond = [&] {
        frames = 0;
        world.run(1s);
        return frames;
    };
    // The one frame is that of the start; after it nothing changes.
    EXPECT_EQ(framesInASecond(), 1);
    const auto spinner = add<UIActivityIndicatorView>();
    spinner->startAnimating();
    EXPECT_NEAR(framesInASecond(), 60, 1);
    spinner->stopAnimating();
    CABasicAnimation stays("opacity");
    // The animation stays on the layer after its end, and yet must not keep the screen drawing:
    // some 16 frames while it runs, then none.
    stays.removedOnCompletion = false;
    window->layer()->addAnimation(stays);
    EXPECT_NEAR(framesInASecond(), 16, 1);
    EXPECT_EQ(framesInASecond(), 0);
    link->invalidate();
}

TEST_F(OnScreen, WhatChangesInsideAFadingViewShows) {
    const auto outer = add<UIView>(CGRect(0, 0, 100, 100)), inner = make<UIView>(CGRect(10, 10, 50, 50));
    outer->addSubview(inner);
    UIView::animateWithDuration(1, 0, UIViewAnimationOptionCurveLinear, [&] { outer->setAlpha(0); });
    world.run(500ms);
    for (const double blue : {0, 1, 0}) {
        inner->setBackgroundColor(UIColor::colorWithRed(0, 0, blue));
        // Halfway the view is half transparent over white: black gives 127.5 and full blue 255 in
        // the lowest byte. The second look must find the same when nothing has changed since the
        // first.
        for (int again = 0; again < 2; ++again) EXPECT_NEAR(colorAt(20, 20) & 255, 127.5 + 127.5 * blue, 1.5);
    }
}

TEST_F(OnScreen, TheUserSaysWhenAButtonSlippedFromUnderTheFinger) {
    const auto button = add<UIControl>(CGRect(0, 100, 100, 40));
    int taps = 0;
    button->setAccessibilityIdentifier("button");
    button->addTarget({button.get(), [&] { ++taps; }}, UIControlEventTouchUpInside);
    // Falls into the middle of the first tap, so the finger lifts where the button no longer is.
    // The second tap finds it at its new place.
    mainQueue()->after(20ms, [&] { button->setFrame({0, 300, 100, 40}); });
    EXPECT_FALSE(user.tap("button"));
    EXPECT_TRUE(user.tap("button"));
    EXPECT_EQ(taps, 1);
}

TEST_F(OnScreen, AGradientMasks) {
    const auto view = add<UIView>(CGRect(0, 0, 100, 200));
    const auto gradient = make<CAGradientLayer>();
    gradient->setFrame({0, 0, 100, 100});
    gradient->setColors({UIColor::blackColor(), UIColor::clearColor()});
    view->setBackgroundColor(UIColor::blackColor());
    view->layer()->setMask(gradient);
    // The mask lets the black view through fully at the top and by half at 50, over white. At 150
    // the gradient has ended, and what lies outside the mask isn't drawn.
    for (auto [y, lightness] : {std::pair(0, 0), {50, 128}, {150, 255}}) EXPECT_NEAR(colorAt(50, y) & 255, lightness, 2) << y;
}

}  // namespace
}  // namespace dulm
