/*
 * Runs the keyboard manager against a simulated window, form and text field. The helpers move the
 * focus or post a keyboard frame, then let a second of simulated time pass, because the manager
 * defers its update and animates it; expectations come after that.
 */
#include "ui/kit/core/scroll_view_keyboard_manager.h"

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"
#include "platform/ui/text_field.h"
#include "platform/ui/window.h"
#include "ui/kit/core/keyboard_watcher.h"

namespace dulm {
namespace {

struct KeyboardManager : testing::Test {
    KeyboardManager() {
        window->makeKeyAndVisible();
        window->addSubview(form);
        form->setContentSize({300, 2000});
        form->addSubview(field);
        fue_startHandlingKeyboardEventsWithDelegate(*form);
    }
    void type(bool begins) {
        if (begins)
            field->becomeFirstResponder();
        else
            field->resignFirstResponder();
        world.run(1s);
    }
    void moveKeyboard(double top, double bottom) {
        NSNotificationCenter::defaultCenter().post(UIKeyboardWillChangeFrameNotification, nullptr,
                                                   {{UIKeyboardFrameEndUserInfoKey, toValue(CGRect(0, top, 300, bottom - top))}});
        world.run(1s);
    }

    // Declared first, so it is there before the window and views are made and goes after them. The
    // members below also build on one another in this order.
    SimulatedWorld world;
    const std::shared_ptr<UIWindow> window = make<UIWindow>();
    const double bottom = window->bounds().height, keyboardTop = bottom - UIKeyboard::height();
    const std::shared_ptr<UIScrollView> form = make<UIScrollView>(window->bounds().insetBy({100, 0, 0, 0}));
    // Its y counts from the top of the form, 100 below the window's, so the field starts right at
    // the keyboard's top edge.
    const std::shared_ptr<UITextField> field = make<UITextField>(CGRect(0, keyboardTop - 100, 200, 30));  // just covered
};

TEST_F(KeyboardManager, KeepsTheFieldInSightWhenTheScreenTurns) {
    form->autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleHeight;
    form->setFrame(window->bounds());
    type(true);
    UIScreen::mainScreen().rotate(UIInterfaceOrientationLandscapeLeft);
    world.run(1s);
    EXPECT_EQ(field->accessibilityFrame().maxY(), UIKeyboard::current().frame().y - 10);
}

TEST_F(KeyboardManager, BringsTheFieldIntoSightAndTakesAllBack) {
    type(true);
    EXPECT_EQ(form->contentInset().bottom, 216);
    EXPECT_EQ(field->accessibilityFrame().maxY(), keyboardTop - 10);
    // Grows from 216 to 260. The insets must end at 260, not at the sum of both.
    moveKeyboard(bottom - 260, bottom);
    EXPECT_EQ(form->scrollIndicatorInsets.bottom, 260);
    EXPECT_EQ(field->accessibilityFrame().maxY(), bottom - 270);
    moveKeyboard(100, 316);  // it floats
    EXPECT_EQ(form->contentInset().bottom, 0);
    EXPECT_EQ(form->contentOffset().y, 0);
}

TEST_F(KeyboardManager, LeavesTheUsersScrollingAlone) {
    type(true);
    // Differs from the offset the manager left, so it takes back its inset but not its scrolling.
    form->setContentOffset({0, 500});
    type(false);
    EXPECT_EQ(form->contentInset().bottom, 0);
    EXPECT_EQ(form->contentOffset().y, 500);
}

TEST_F(KeyboardManager, UndoesItsInsetWhenStoppedOrWhenTheScreenLeaves) {
    type(true);
    form->removeFromSuperview();
    world.run(1s);
    EXPECT_EQ(form->contentInset().bottom, 0);

    window->addSubview(form);
    type(true);
    // No time passes before the check: stopping must undo the inset at once.
    fue_stopHandlingKeyboardEvents(*form);
    EXPECT_EQ(form->contentInset().bottom, 0);
}

}  // namespace
}  // namespace dulm
