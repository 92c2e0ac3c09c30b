// A user who taps, drags, types and turns the phone at random, also in the middle of animations, while dialogs of every kind come and go.

#include <gtest/gtest.h>

#include "platform/dispatch/run_loop.h"
#include "platform/ui/text_field.h"
#include "ui/kit/core/kit_functions.h"
#include "ui/kit/core/testing/screen_world.h"
#include "ui/kit/dialogs/action_sheet_controller.h"
#include "ui/kit/dialogs/alert_view.h"
#include "ui/kit/dialogs/messages/hud_manager.h"
#include "ui/kit/dialogs/popovers/popover_action_sheet.h"

namespace dulm {
namespace {

/// What became of one dialog.
struct Fate : FUEAlertViewDelegate, FUEActionSheetDelegate, FUEActionSheetControllerDelegate {
    using FUEActionSheetControllerDelegate::actionSheetDidDisappear;
    using FUEActionSheetDelegate::actionSheetDidDisappear;
    void alertViewDidDisappear(FUEAlertView&) override { ++closings; }
    void actionSheetDidDisappear(FUEActionSheet&) override { ++closings; }
    void actionSheetDidDisappear(FUEActionSheetController&) override { ++closings; }
    std::string kind;
    std::weak_ptr<NSObject> dialog;
    Job close;  // as its owner would
    int closings = 0, actions = 0;
};

// Counts the view itself and, by recursion, all that lies under it: a window with one subview that
// has two of its own gives 4.
size_t numberOfViews(const UIView& view) {
    size_t count = 1;
    for (auto& subview : view.subviews()) count += numberOfViews(*subview);
    return count;
}

// True in one of `cases` calls on average: for 3, the draw is 0, 1 or 2 and only 0 counts.
bool oneIn(uint32_t cases) { return randomBelow(cases) == 0; }

// The seed picks the setting: odd ones get a tablet, even ones a phone, and every fifth the
// alternative animations. Seeds 0 and 5 thus try those animations on both devices. The shared
// switch is written in both cases, so no value is carried over from the run before.
struct RestlessUser : ScreenWorld {
    explicit RestlessUser(int seed) : ScreenWorld(seed % 2 ? UIDevice::Pad : UIDevice::Phone, uint64_t(seed)) {
        KitSwitches::shared().usesAlternativeDialogAnimations = seed % 5 == 0;
        root->view()->addSubview(field);
    }

    // The list owns each `Fate` and never drops one before the run ends, so jobs may refer to it
    // plainly even when the list grows. The dialog is held weakly, or following it would itself
    // keep it from going away.
    template <class Dialog>
    std::shared_ptr<Fate> follow(const std::shared_ptr<Dialog>& dialog) {
        const auto fate = fates.emplace_back(std::make_shared<Fate>());
        fate->kind = dialog->isa().name();
        fate->dialog = dialog;
        return fate;
    }

    // Counts the answer, and in one of four cases opens an alert while the first dialog is still
    // dealing with its button. That adds to `fates`, also while `closeAll` walks through it.
    Job actionOf(Fate& fate) {
        return [this, &fate] {
            ++fate.actions;
            if (oneIn(4)) openAlert();
        };
    }

    template <class Modal>
    void fill(const std::shared_ptr<Modal>& modal) {
        const auto fate = follow(modal);
        // The job takes a plain reference under `weakly`, not a shared pointer, so it does not
        // keep the dialog alive.
        fate->close = weakly(modal.get(), [&view = *modal] { view.dismiss(); });
        modal->delegate = fate;
        modal->shouldDismissOnBackgroundTap = !oneIn(3);
        // With `held` set, the dialog owns an action that owns the dialog. That ring has to be
        // broken by the closing, or the dialog never expires.
        modal->addTitle("Yes", [held = actionsHoldTheirDialog ? modal : nullptr, action = actionOf(*fate)] { action(); });
        // A third of the dialogs get 0 to 11 further buttons. `aButton` does not look for their
        // title, so only a random touch hits them.
        for (uint32_t more = oneIn(3) ? randomBelow(12) : 0; more > 0; --more) modal->addTitle("More", actionOf(*fate));
        modal->addTitleWithCancelAction("No", actionOf(*fate));
    }

    void openAlert() {
        const auto alert = FUEAlertView::dialog();
        const auto input = make<UITextField>(CGRect(0, 0, 200, 30));
        alert->setTitle("Question");
        alert->setCustomContentView(input);
        alert->allowsTextInput = true;
        alert->shouldPreserveKeyboard = oneIn(3);
        fill(alert);
        alert->show();
        // Focus comes after `show`, so in half of the cases the keyboard is asked for while the
        // alert may still be moving in.
        if (oneIn(2)) input->becomeFirstResponder();
    }

    void openActionSheet() {
        const auto popover = make<FUEPopoverActionSheet>();
        popover->shouldDismissOnRotate = oneIn(2);
        const std::shared_ptr<FUEActionSheet> sheet = oneIn(2) ? popover : FUEActionSheet::actionSheet();
        fill(sheet);
        sheet->showPointingAtView(field, randomBelow(16));
    }

    void presentChoices() {
        const auto sheet = make<FUEActionSheetController>("Choices");
        const auto fate = follow(sheet);
        fate->close = weakly(sheet.get(), [&choices = *sheet] { choices.dismiss(); });
        sheet->delegate = fate;
        sheet->sourceView = field;
        sheet->anchorCorner = FUEPopoverAnchorCorner(randomBelow(6));
        // There are 1 to 12 actions, and since `i` counts down to 1, the last is a "Yes": three of
        // them read Yes, No, Yes.
        for (uint32_t i = randomBelow(12) + 1; i > 0; --i)
            sheet->addAction({.title = i % 2 ? "Yes" : "No", .handler = [action = actionOf(*fate)](auto&) { action(); }});
        sheet->presentFromViewController(*root, !oneIn(4));
    }

    void showMessage() {
        const auto message = FUEHUDMessage::messageWithText("Done");
        const auto fate = follow(message);
        fate->close = [] { FUEHUDManager::dismissAndCallCompletionBlocksWithCategory({}); };
        // A message reports its end through this handler instead of a delegate, and it is counted
        // in the same place.
        message->completionHandler = [&fate = *fate](bool) { ++fate.closings; };
        message->actions = {{"Yes", actionOf(*fate)}};
        if (oneIn(2)) message->category = std::to_string(randomBelow(3));
        FUEHUDManager::showMessage(message);
    }

    // Gives whole points within the screen, 0 to 319 for a width of 320. The bounds are read at
    // each call, not kept from before a rotation.
    static CGPoint somewhere() {
        const CGRect screen = UIScreen::mainScreen().bounds();
        return {double(randomBelow(uint32_t(screen.width))), double(randomBelow(uint32_t(screen.height)))};
    }

    // Falls back to a random point if no such button is found, so the caller has something to
    // touch either way.
    CGPoint aButton() const {
        const auto button = user.find(oneIn(2) ? "Yes" : "No");
        return button ? User::middleOf(*button) : somewhere();
    }

    void doSomething() {
        const auto twoFingers = [&] {
            for (auto& finger : UITouchScreen::current().down({aButton(), oneIn(2) ? aButton() : somewhere()}))
                if (finger) UITouchScreen::current().up(finger);
        };
        // `fates` keeps the dialogs that are already gone, so this may also ask one to close for a
        // second time.
        const auto closeOne = [&] {
            if (!fates.empty()) Job(fates[randomBelow(uint32_t(fates.size()))]->close)();
        };
        // One of these 14 is drawn with equal chance. The tap on a button stands here twice and so
        // comes up in 2 of 14 draws.
        const Job deeds[] = {[&] { openAlert(); },
                             [&] { openActionSheet(); },
                             [&] {
                                 // A controller presents one other at a time, so nothing is tried
                                 // while the root is still busy with one.
                                 if (!root->presentedViewController()) presentChoices();
                             },
                             [&] { showMessage(); },
                             [&] { user.tap(somewhere()); },
                             [&] { user.tap(aButton()); },
                             [&] { user.tap(aButton()); },
                             twoFingers,
                             [&] { user.drag(aButton(), somewhere(), 100ms); },
                             [&] { field->becomeFirstResponder(); },
                             [&] { user.type("a"); },
                             [&] { UIScreen::mainScreen().rotate(UIInterfaceOrientation(1 + randomBelow(4))); },
                             [&] { UIScreenReader::current().performEscape(); },
                             closeOne};
        deeds[randomBelow(std::size(deeds))]();
        // The pause is up to 99 ms or up to 799 ms, so the next deed often falls into an animation
        // that is still running.
        world.run(randomBelow(oneIn(2) ? 100 : 800) * 1ms);
    }

    void closeAll() {
        for (size_t i = 0; i < fates.size(); ++i) {  // an action that is still to run may open another
            Job(fates[i]->close)();
            // Time passes only after the last dialog known so far. If an action opens a fourth
            // during the wait for the third, the size grows and the loop goes on to close that one
            // and wait again.
            if (i + 1 == fates.size()) world.run(2s);
        }
    }

    /// How often the main thread is woken in an hour.
    int wakingsInAnHour() {
        int waits = 0;
        const auto observer = make<NSObject>();
        RunLoop::current().observe(RunLoop::BeforeWaiting, observer.get(), [&] { ++waits; });
        world.run(1h);
        // An idle loop goes to sleep once for the whole hour, and that wait is no waking: 1 - 1 =
        // 0. A timer that fired every minute would give about 60.
        return waits - 1;
    }

    const std::shared_ptr<UITextField> field = make<UITextField>(CGRect(100, 100, 100, 30));
    std::vector<std::shared_ptr<Fate>> fates;
    bool actionsHoldTheirDialog = true;  // as callers do; only the closing undoes that
};

TEST(RestlessUser, EveryDialogClosesOnceAndLeavesNothingBehind) {
    int answered = 0;
    for (int seed = 0; seed < seeds(200) && !HasFailure(); ++seed) {
        RestlessUser run(seed);
        // Taken after the constructor has added the field, so the field is part of both counts.
        const size_t viewsBefore = numberOfViews(*run.window);
        for (int step = 0; step < 40; ++step) run.doSomething();
        // The field outlives the dialogs, so their closing need not take the keyboard from it, and
        // the check for a hidden keyboard would fail.
        run.field->resignFirstResponder();
        run.closeAll();

        for (auto& fate : run.fates) {
            // 0 would mean that the owner was never told, 2 that it was told twice. Actions may
            // stay at 0, as a dialog can close unanswered.
            EXPECT_EQ(fate->closings, 1) << fate->kind;
            EXPECT_LE(fate->actions, 1) << fate->kind;
            EXPECT_TRUE(fate->dialog.expired()) << fate->kind;
            answered += fate->actions;
        }
        EXPECT_TRUE(run.window->isKeyWindow());
        EXPECT_FALSE(run.window->accessibilityElementsHidden);
        EXPECT_EQ(UIScreen::mainScreen().windows().size(), 1u);
        EXPECT_EQ(numberOfViews(*run.window), viewsBefore);
        EXPECT_FALSE(UITouchScreen::current().ignoresNewTouches());
        EXPECT_FALSE(UIKeyboard::current().isVisible());
        EXPECT_EQ(run.wakingsInAnHour(), 0);
    }
    // Guards against a run in which hardly a button is hit and the checks above prove little:
    // there must be more than one answer per seed on average.
    EXPECT_GT(answered, seeds(200));  // the user does hit buttons
}

// For the address checker, which looks for what is left over.
TEST(RestlessUser, TheApplicationMayEndAtAnyMoment) {
    for (int seed = 0; seed < seeds(40); ++seed) {
        RestlessUser run(seed);
        // No dialog is closed here, so nothing would break the ring between a dialog and its
        // actions, and the checker would report it as a leak.
        run.actionsHoldTheirDialog = false;
        for (int step = 0; step < 8; ++step) run.doSomething();
    }
}

}  // namespace
}  // namespace dulm
