/*
 * These tests show messages in a simulated 375 by 667 window and step time with world.run, so that
 * what is on screen can be checked at chosen moments. They check where the bar and the bubble lie,
 * who keeps them alive, and how long a confirmation stays, also when a second follows the first.
 */
#include "ui/framework/messages/toast.h"

#include <gtest/gtest.h>

#include "ui/framework/messages/confirmation_toast.h"
#include "ui/framework/testing/framework_world.h"

namespace dulm {
namespace {

TEST(Toast, LiesAtTheBottomAndLetsTouchesThrough) {
    FrameworkWorld world;
    auto toast = make<BXEToast>("Connected");
    toast->showAnimated(true);
    world.run(1s);
    const auto bar = toast->toastView();
    // The bar keeps 10 points from the sides and the bottom: 375 - 2 * 10 = 355 wide, and 613 + 44
    // = 657 of 667.
    EXPECT_EQ(bar->frame(), CGRect(10, 613, 355, 44));
    EXPECT_EQ(world.window->hitTest(bar->center(), nullptr).get(), &world.screen());
    toast->dismissAnimated(false);
    EXPECT_FALSE(toast->isVisible());
    toast->showAnimated(false);
    EXPECT_EQ(toast->toastView(), bar);
    // The local bar still holds the view, so this shows that releasing the toast takes the view
    // out of the window.
    toast = nullptr;
    EXPECT_FALSE(bar->window());
}

TEST(ToastView, WrapsItsTextBelowThePicture) {
    FrameworkWorld world;
    const auto toast =
        make<JEUToastView>("The assistant is not available in the country where you are", make<UIView>(CGRect(0, 0, 40, 40)), 230);
    // 230 points of text at most, and a margin of 30 on each side.
    EXPECT_LE(toast->frame().width, 290);
    EXPECT_EQ(toast->topView->frame().y, 17);
    EXPECT_EQ(toast->messageLabel->frame().y, 17 + 40 + 24);
    EXPECT_EQ(toast->sizeThatFits({1, 1}), toast->frame().size());
}

TEST(ConfirmationToast, ComesAndGoesByItself) {
    FrameworkWorld world;
    auto controller = make<JEUConfirmationToastController>();
    controller->startDisplayWithText("Saved");
    const auto toast = controller->toast();
    // The exchange gives up the test's own hold on the controller, which must still take the toast
    // away by itself.
    const std::weak_ptr<NSObject> released = std::exchange(controller, nullptr);
    world.run(1250ms);
    EXPECT_TRUE(toast->window());
    EXPECT_NEAR(toast->center().x, 375 / 2.0 - 20, 0.5);
    EXPECT_NEAR(toast->center().y, 667 / 2.0 - 20, 0.5);
    world.run(100ms);
    EXPECT_FALSE(toast->window());
    EXPECT_TRUE(released.expired());
}

TEST(ConfirmationToast, ASecondOneHasItsFullTime) {
    FrameworkWorld world;
    const auto controller = make<JEUConfirmationToastController>();
    for (const Duration between : {100ms, 800ms}) {
        controller->startDisplayWithText("First");
        const auto first = controller->toast();
        world.run(between);
        controller->startDisplayWithText("Second");
        EXPECT_FALSE(first->window());
        // With 100ms before it, this ends 1350ms after the first text, when the first toast's time
        // would be over. The second must not go with it.
        world.run(1250ms);
        EXPECT_TRUE(controller->toast()->window());
    }
}

}  // namespace
}  // namespace dulm
