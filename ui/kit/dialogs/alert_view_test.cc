/*
 * Shows alerts on a simulated screen, answers them by taps, escape, notifications or direct calls,
 * and checks frames, focus, windows and the log. The fixture gives most tests the same question;
 * its action and its delegate write to one list, so the order of the calls can be compared.
 * shown() presents an alert and lets its entrance finish, after which a test may check the state
 * at once or run the clock through the fade. Several tests look at the window as well, because the
 * alerts live in a modal window that takes the key status from the one below.
 */
#include "ui/kit/dialogs/alert_view.h"

#include <gtest/gtest.h>

#include "foundation/logging/error_dialog.h"
#include "platform/system/notification_center.h"
#include "platform/ui/text_field.h"
#include "ui/kit/core/testing/screen_world.h"
#include "ui/kit/dialogs/modal_window_controller.h"
#include "ui/kit/table_model/cell_objects.h"

namespace dulm {
namespace {

using Log = std::vector<std::string>;

struct AlertListener : FUEAlertViewDelegate {
    void alertViewDidDisappear(FUEAlertView& alert, bool cancel) override {
        // Takes the title from the alert, so the alert must still be intact when its delegate is
        // told.
        log.push_back(alert.title() + (cancel ? " cancelled" : " closed"));
    }
    Log log;
};

struct Alert : testing::Test, ScreenWorld {
    FUEAlertView::Ref question(const std::string& title = "Unpair?", const std::string& yes = "Yes") {
        const auto alert = FUEAlertView::confirmationDialogWithAction([this] { log.push_back("action"); }, yes);
        alert->setTitle(title);
        alert->delegate = listener;
        return alert;
    }
    FUEAlertView::Ref shown(const FUEAlertView::Ref& alert) {
        alert->show();
        // Longer than the spring of half a second, so the frames are read at rest.
        world.run(1s);
        return alert;
    }
    const std::shared_ptr<AlertListener> listener = std::make_shared<AlertListener>();
    // An alias into the listener, which therefore has to be declared first.
    Log& log = listener->log;
    FUEModalWindowController& modals = FUEModalWindowController::sharedController();
};

TEST_F(Alert, TellsHowItWasClosedBeforeItFades) {
    const struct {
        Job deed;
        Log told;
    } cases[] = {
        {[&] { user.tap("Yes"); }, {"action", "Unpair? closed"}},
        {[&] { user.tap(FUEDialogViewCancelButtonAutomationIdentifier); }, {"Unpair? cancelled"}},
        {[&] {
             user.tap(CGPoint{5, 40});
         },
         {"Unpair? cancelled"}},
        {[&] { UIScreenReader::current().performEscape(); }, {"Unpair? cancelled"}},
        {[&] { NSNotificationCenter::defaultCenter().post(UIApplicationDidEnterBackgroundNotification); }, {"Unpair? cancelled"}},
    };
    for (auto& one : cases) {
        // The test keeps only a weak reference, so the modal stack has to hold the alert while it
        // shows and let it go after the fade.
        const std::weak_ptr<FUEAlertView> alert = shown(question());
        // Neither way of closing is relied on as a default; the third and the last case need these
        // two settings.
        alert.lock()->shouldDismissOnBackgroundTap = true;
        alert.lock()->setShouldDismissOnApplicationBackground(true);
        // A tap on the card isn't a tap on the background. If it closed the alert, the log would
        // already hold an entry before the deed.
        user.tap("Unpair?");
        EXPECT_TRUE(window->accessibilityElementsHidden);
        one.deed();
        // The clock hasn't moved since the deed, so these entries were made before the fade. The
        // exchange also empties the log for the next case.
        EXPECT_EQ(std::exchange(log, {}), one.told);
        // The window below gets its key status back at once, while the modal window stays until
        // the fade ends.
        EXPECT_TRUE(window->isKeyWindow());
        EXPECT_NE(modals.window(), nullptr);
        world.run(1s);
        EXPECT_TRUE(alert.expired());
        EXPECT_EQ(modals.window(), nullptr);
        EXPECT_FALSE(window->accessibilityElementsHidden);
    }
}

TEST_F(Alert, TakesOnlyTheFirstAnswer) {
    const auto alert = shown(question());
    // Without shouldDismissOnBackgroundTap this tap must do nothing.
    user.tap(CGPoint{5, 40});
    EXPECT_TRUE(alert->isShown());
    alert->dismissWithCancelAction(true);
    // Sends the events straight to the buttons of an alert that is already closing; "action" must
    // not appear in the log.
    for (auto& button : alert->dialogView()->buttons()) button->sendActionsForControlEvents(UIControlEventTouchUpInside);

    const auto next = shown(question("Next"));
    // Neither another dismissal nor another show() of the old alert may disturb the one that has
    // come since.
    alert->dismiss();
    alert->show();
    EXPECT_EQ(log, Log{"Unpair? cancelled"});
    EXPECT_EQ(modals.modalViewStack(), FUEModalViews{next});
    EXPECT_TRUE(modals.window()->isKeyWindow());
}

TEST_F(Alert, PutsButtonsInARowWhileTheyFit) {
    const auto alert = shown(question());
    const CGRect card = alert->dialogView()->frame();
    EXPECT_EQ(card.width, 288);
    // The button ends 16 from the card's right edge and 8 from its bottom. The card spans 16 to
    // 304, so the button starts at 304 - 16 - 64 = 224.
    EXPECT_EQ(placeOf("Yes"), CGRect(card.maxX() - 16 - 64, card.maxY() - 8 - 36, 64, 36));
    EXPECT_EQ(placeOf("Cancel").maxX(), placeOf("Yes").x);
    alert->dismiss();

    const std::string yes = "Yes, forget this old watch";
    shown(question("Unpair?", yes));
    // The long title doesn't fit beside Cancel in 288 points, so Cancel goes below it, aligned on
    // the right. In landscape the card is 416 wide and the row comes back.
    EXPECT_EQ(placeOf("Cancel").y, placeOf(yes).maxY());
    EXPECT_EQ(placeOf("Cancel").maxX(), placeOf(yes).maxX());
    user.rotate(UIInterfaceOrientationLandscapeLeft);
    EXPECT_EQ(modals.modalViewStack().back()->dialogView()->frame().width, 416);
    EXPECT_EQ(placeOf("Cancel").maxX(), placeOf(yes).x);
}

TEST_F(Alert, KeepsTheOrderOfTwoCancelButtons) {
    const auto alert = question();
    alert->addTitleWithCancelAction("Never");
    const auto before = shown(alert)->dialogView()->buttons();
    // Measuring again must not reorder the buttons; the cancel button added last stays in front.
    alert->dialogView()->sizeThatFits({});
    EXPECT_EQ(alert->dialogView()->buttons(), before);
    EXPECT_EQ(before.front()->accessibilityLabel(), "Never");
}

TEST_F(Alert, ScrollsALongTextUnderItsTitle) {
    // The short title puts the buttons in a row, the long one stacks them, so the scrolling is
    // checked with both layouts.
    for (const std::string yes : {"Yes", "Yes, forget this old watch"}) {
        const auto alert = question("Terms", yes);
        std::string text;
        for (int line = 0; line < 60; ++line) text += "A line\n";
        alert->setSubtitle(text);
        alert->setCheckboxText("Agreed");
        const auto& card = shown(alert)->dialogView();
        // Sixty lines need more than the screen has, so the height is cut to 568 - 2 * 20 = 528,
        // and the card is centred at x = (320 - 288) / 2 = 16.
        EXPECT_EQ(card->frame(), CGRect(16, 20, 288, 528));
        EXPECT_EQ(card->scrollView()->frame().y, card->titleLabel()->frame().maxY() + 8);
        EXPECT_TRUE(user.tap("Agreed"));
        EXPECT_TRUE(alert->checked());
        EXPECT_TRUE(user.tap(yes));
        world.run(1s);
    }
}

TEST_F(Alert, HandsOnATappedLink) {
    const auto alert = question();
    alert->setAttributedText(NSAttributedString("Terms apply"));
    // The range covers the five letters of "Terms", so the tap 10 points from the left edge falls
    // on the link.
    alert->applyLink("https://terms.example", {0, 5});
    alert->setAttributedTextLinkDidTapBlock([&](auto& url) { log.push_back(url); });
    const CGRect text = shown(alert)->dialogView()->attributedTextLabel()->accessibilityFrame();
    user.tap(CGPoint{text.x + 10, text.center().y});
    EXPECT_EQ(log, Log{"https://terms.example"});
}

TEST_F(Alert, StaysAboveAKeyboardThatComesAfterOneThatItClosed) {
    const auto behind = make<UITextField>(), inside = make<UITextField>(CGRect(0, 0, 200, 30));
    root->view()->addSubview(behind);
    behind->becomeFirstResponder();
    const auto alert = question();
    alert->allowsTextInput = true;
    alert->setCustomContentView(inside);
    // The keyboard of the field behind closes as the alert comes, and its height must not count:
    // the card sits in the middle of the full 568 points.
    EXPECT_NEAR(shown(alert)->dialogView()->center().y, 568 / 2, 1);
    EXPECT_FALSE(UIKeyboard::current().isVisible());
    inside->becomeFirstResponder();
    // Now the keyboard belongs to a field inside the alert and takes 216 points, so the centre
    // moves from 284 to 176.
    EXPECT_NEAR(alert->dialogView()->center().y, (568 - 216) / 2, 1);
    alert->dismiss();
    world.run(1s);
    EXPECT_FALSE(UIKeyboard::current().isVisible());

    behind->becomeFirstResponder();
    const auto preserving = question();
    preserving->shouldPreserveKeyboard = true;
    // Here the keyboard was open before and stays, so the card is placed above it from the start,
    // even without allowsTextInput.
    EXPECT_NEAR(shown(preserving)->dialogView()->center().y, (568 - 216) / 2, 1);
    EXPECT_TRUE(behind->isFirstResponder());
}

TEST_F(Alert, StacksAndSaysSo) {
    const auto observer = make<NSObject>();
    const std::pair<const char*, std::string> names[] = {{kFUEModalWindowControllerWillAddModalNotification, "will add "},
                                                         {kFUEModalWindowControllerDidAddModalNotification, "did add "},
                                                         {kFUEModalWindowControllerWillRemoveModalNotification, "will remove "},
                                                         {kFUEModalWindowControllerDidRemoveModalNotification, "did remove "}};
    Log told;
    for (auto& name : names)
        NSNotificationCenter::defaultCenter().addObserver(observer.get(), name.first, nullptr, [&](const NSNotification& news) {
            // The key is present when another alert remains below; then the entry also names that
            // alert, as in "will remove B over A".
            const auto next = Value(news.userInfo)[kFUEModalWindowControllerWillRemoveNextModalKey].object<FUEAlertView>();
            told.push_back(name.second + Value(news.object).object<FUEAlertView>()->title() + (next ? " over " + next->title() : ""));
        });
    const auto lower = shown(question("A")), upper = shown(question("B"));
    upper->dismiss();
    // With another alert below, the upper one leaves its superview at once; the clock hasn't moved
    // since the dismissal.
    EXPECT_EQ(upper->superview(), nullptr);
    EXPECT_TRUE(modals.window()->isKeyWindow());
    // The dimming reaches 40 points beyond the screen on each side: 320 + 80 = 400 and 568 + 80 =
    // 648.
    EXPECT_EQ(modals.modalViewController()->dimmingBackgroundView()->frame(), CGRect(-40, -40, 400, 648));
    lower->dismiss();
    world.run(1s);
    EXPECT_EQ(told, (Log{"will add A", "did add A", "will add B", "did add B", "will remove B over A", "will remove A", "did remove A"}));
}

TEST_F(Alert, NobodyNoticesThatOneBelowGoes) {
    const auto lower = shown(question("A")), upper = shown(question("B"));
    lower->dismiss();
    // Just long enough for an unwanted fade of the upper alert to show in its presentation layer.
    world.run(20ms);
    EXPECT_EQ(upper->dialogView()->layer()->presentationLayer()->opacity(), 1);
    EXPECT_TRUE(user.tap("Yes"));
    EXPECT_EQ(log, (Log{"A closed", "action", "B closed"}));
}

TEST_F(Alert, OneThatComesWhileAnotherFadesGivesTheKeyWindowBack) {
    shown(question())->dismiss();
    // Stops in the middle of the fade, so the next alert meets a modal window that is about to go
    // and has to reuse it.
    world.run(100ms);
    const auto closing = modals.window();
    const auto next = shown(question());
    EXPECT_EQ(modals.window(), closing);
    EXPECT_EQ(modals.modalViewController()->dimmingBackgroundView()->alpha(), 0.5);
    next->dismiss();
    // The window below must become key again, not the modal window that was still there when the
    // second alert came.
    EXPECT_TRUE(window->isKeyWindow());
}

TEST_F(Alert, LeavesTurningAndTheStatusBarToTheScreenBelow) {
    // A screen that allows portrait only and wants a light status bar. Both wishes must still hold
    // with an alert over it, although the device has been turned.
    struct Upright : UIViewController {
        unsigned supportedInterfaceOrientations() const override { return UIInterfaceOrientationMaskPortrait; }
        UIStatusBarStyle preferredStatusBarStyle() const override { return UIStatusBarStyleLightContent; }
    };
    root->presentViewController(make<Upright>(), false);
    user.rotate(UIInterfaceOrientationLandscapeLeft);
    shown(question());
    EXPECT_EQ(UIScreen::mainScreen().orientation(), UIInterfaceOrientationPortrait);
    EXPECT_EQ(UIScreen::mainScreen().statusBarStyle(), UIStatusBarStyleLightContent);
}

TEST_F(Alert, ShowsTheErrorsOfLowerFoldersFromAnyThread) {
    showErrorsInAlertViews();
    // The block captures the test's locals by reference; that works because world.run() below lets
    // it finish before the test ends.
    Process::current().global->async([&] {
        const auto dialog = shared<ErrorDialogs>().errorDialog(true);
        dialog->setTitle("No network");
        dialog->addTitle("Report", [&] { log.push_back("reported"); });
        dialog->show();
    });
    world.run(1s);
    // The title, the acknowledge button asked for with true and the added button must all have
    // made their way to the main thread.
    EXPECT_TRUE(user.find("No network") && user.find("OK") && user.tap("Report"));
    EXPECT_EQ(log, Log{"reported"});
}

TEST_F(Alert, ShowsAListOfChoicesAsItsCustomContent) {
    const auto choices = make<TableViewModel>(TableViewModel::List{make<TitleCellObject>("Always"), make<TitleCellObject>("Never")});
    const auto alert = question();
    // No actions are given, so the alert is the table's delegate and supplies the row heights.
    alert->setCustomContentView(alert->tableViewWithModel(choices, nullptr));
    // Two rows of 44 make 88; the width is the card's 288 less 24 on each side.
    EXPECT_EQ(shown(alert)->customContentView()->bounds(), CGRect(0, 0, 240, 88));
    EXPECT_TRUE(user.tap("Never"));
}

TEST_F(Alert, ATitleThatIsTallerThanTheScreenLeavesRoomForTheButtons) {
    std::string title;
    for (int line = 0; line < 40; ++line) title += "A line\n";
    for (const std::string yes : {"Yes", "Yes, forget this old watch"}) {
        const auto alert = shown(question(title, yes));
        // The title has to give way: its visible end may touch the upper edge of the button but
        // not go past it.
        EXPECT_LE(alert->titleLabel()->accessibilityFrame().maxY(), placeOf(yes).y);
        EXPECT_TRUE(user.tap(yes));
        world.run(1s);
    }
}

TEST_F(Alert, ClosesAlsoWhenItsActionRaises) {
    const auto alert =
        shown(FUEAlertView::confirmationDialogWithAction([] { throw NSException("Fault", "of the owner"); }, "OK", "", false));
    // The exception passes through to the sender, yet the alert must have closed and given the key
    // status back.
    EXPECT_THROW(alert->dialogView()->buttons()[0]->sendActionsForControlEvents(UIControlEventTouchUpInside), NSException);
    EXPECT_TRUE(window->isKeyWindow());
}

TEST_F(Alert, DoesNotBringBackAWindowThatHasGoneMeanwhile) {
    const auto passing = make<UIWindow>();
    passing->makeKeyAndVisible();
    const auto alert = shown(question());
    // The window that was key when the alert came is hidden while the alert shows. The dismissal
    // must not show it again, and the key status goes to the main window instead.
    passing->setHidden(true);
    alert->dismiss();
    EXPECT_TRUE(passing->isHidden());
    EXPECT_FALSE(passing->accessibilityElementsHidden);
    EXPECT_TRUE(window->isKeyWindow());
}

}  // namespace
}  // namespace dulm
