// A user who taps, drags and turns the phone at random, also in the middle of animations, while the widgets come and go.

#include <gtest/gtest.h>

#include "platform/base/text.h"
#include "ui/framework/help/help_popup.h"
#include "ui/framework/help/help_tip.h"
#include "ui/framework/menu/overflow_menu.h"
#include "ui/framework/messages/confirmation_toast.h"
#include "ui/framework/messages/snackbar.h"
#include "ui/framework/progress/activity_overlay_view.h"
#include "ui/framework/progress/progress_bar.h"
#include "ui/framework/testing/framework_world.h"
#include "ui/framework/text/animated_text_view.h"
#include "ui/framework/text/word_collection.h"

namespace dulm {
namespace {

bool oneIn(uint32_t cases) { return randomBelow(cases) == 0; }

// Up to five words, so the result may be empty. Repeated words, words that differ only in case,
// and empty words, which put two spaces in a row, are all possible.
std::string someSentence() {
    const char* words[] = {"the", "The", "rain,", "in", "Zürich", "", "…", "in"};
    std::vector<std::string> sentence(randomBelow(6));
    for (auto& word : sentence) word = words[randomBelow(std::size(words))];
    return join(sentence, " ");
}

struct RestlessUser : FrameworkWorld {
    // Odd seeds use the tablet and even ones the phone, so neighbouring seeds cover both sets of
    // metrics.
    explicit RestlessUser(int seed) : FrameworkWorld(seed % 2 ? UIDevice::Pad : UIDevice::Phone, uint64_t(seed)) {
        screen().addSubview(words->view());
        words->view()->setFrame({0, 100, 300, 40});
        text->setFrame({0, 150, 100, 40});
        for (const char* title : {"Yes", "No"}) menu->addItemWithTitle(title, title, [this] { ++commands; });
    }

    /// Is to be called exactly once.
    Job promised() {
        // The job holds a reference to its own counter. A deque keeps such references valid when
        // more are added at the end, which a vector would not.
        return [&calls = promises.emplace_back(0)] { ++calls; };
    }
    template <class T>
    std::shared_ptr<T> passing(std::shared_ptr<T> widget) {
        // Only a weak reference is kept, so the test can see later whether the widget was released
        // without holding it itself.
        passers.push_back(widget);
        return widget;
    }

    static CGPoint somewhere() {
        const CGRect screen = UIScreen::mainScreen().bounds();
        return {double(randomBelow(uint32_t(screen.width))), double(randomBelow(uint32_t(screen.height)))};
    }
    CGPoint aButton() const {
        const auto button = user.find(oneIn(2) ? "Yes" : "No");
        // Falls back to a random point when no such button is on screen, so the caller need not
        // know whether a menu or snackbar is open.
        return button ? User::middleOf(*button) : somewhere();
    }

    void openMenu() {
        // The count begins anew with each opening, so more than 1 means that one opening has run
        // two commands.
        commands = 0;
        menu->presentFromAnchorPoint({300, 30});
    }
    void showSnackbar() {
        // The exclamation mark keeps the message from being empty when the sentence is.
        const auto snackbar = passing(make<JEUSnackbar>(someSentence() + "!", "Yes", [told = promised()](bool) { told(); }));
        snackbar->showInView(screen(), nullptr, randomBelow(3));
        // A delay of 0 to 2.9 seconds, so that it may also run out while other deeds are going on.
        snackbar->dismissAfterDelay(randomBelow(30) / 10.0, randomBelow(3));
    }
    void showTip() {
        const auto tip = passing(make<JEUHelpTipController>(someSentence(), JEUHelpTipAppearanceDark));
        tip->presentTipFromRect({somewhere(), {20, 20}}, screen(), randomBelow(16), int32_t(randomBelow(3)));
    }
    void spinAndStop() {
        const auto overlay = passing(add<JEUActivityOverlayView>(CGRect(0, 200, 100, 100)));
        overlay->startAnimatingAfterDelay();
        // Up to 599ms, on either side of the overlay's 300ms delay: the stop meets a spinner that
        // has not started as well as one that is turning.
        run(randomBelow(600) * 1ms);
        overlay->stopAnimatingImmediately(oneIn(3), promised());
        // The overlay may leave the screen while its spinner is still winding down, and the
        // promise must be kept even then.
        run(randomBelow(300) * 1ms);
        overlay->removeFromSuperview();
        run(1s);
    }

    void doSomething() {
        // Both fingers go down together, on the same button or on two different ones, to see that
        // a menu still gives one command. A touch that was not accepted comes back null and is
        // skipped.
        const auto twoFingers = [&] {
            for (auto& finger : UITouchScreen::current().down({aButton(), aButton()}))
                if (finger) UITouchScreen::current().up(finger);
        };
        // Each entry is equally likely. Tapping a button stands here twice, so that menus and
        // snackbars are answered more often.
        const Job deeds[] = {[&] { openMenu(); },
                             [&] { showSnackbar(); },
                             [&] { showTip(); },
                             [&] { spinAndStop(); },
                             [&] { passing(make<JEUConfirmationToastController>())->startDisplayWithText(someSentence()); },
                             [&] { JEUHelpPopupView::showPopupInView(screen(), nullptr, someSentence(), someSentence()); },
                             [&] { words->setWords(JEUWord::wordsSeparatedBySpace(someSentence()), oneIn(2), promised()); },
                             [&] { words->removeAllWords(oneIn(2)); },
                             [&] { oneIn(4) ? text->setText(someSentence()) : text->animateToNewText(someSentence(), promised()); },
                             [&] { oneIn(2) ? bar->beginAsymptoticBarProgress() : bar->completeAndHide(); },
                             [&] { user.tap(somewhere()); },
                             [&] { user.tap(aButton()); },
                             [&] { user.tap(aButton()); },
                             twoFingers,
                             [&] { user.drag(aButton(), somewhere(), 100ms); },
                             [&] { UIScreen::mainScreen().rotate(UIInterfaceOrientation(1 + randomBelow(4))); },
                             [&] { UIScreenReader::current().performEscape(); }};
        // The jobs capture locals by reference, so the chosen one has to run before this method
        // returns.
        deeds[randomBelow(std::size(deeds))]();
        // In a quarter of the cases no extra time passes, so the next deed meets the widgets just
        // as this one left them. Otherwise up to 99 or 799ms pass, often ending in the middle of
        // an animation.
        if (!oneIn(4)) run(randomBelow(oneIn(2) ? 100 : 800) * 1ms);
    }

    /// What doesn't go by itself goes at a tap beside it.
    void tapAllAway(int mostLayers) {
        // Outlasts the longest snackbar delay, 2.9s, and a creeping progress bar, which takes 4s
        // and two animations of 0.25s.
        run(5s);
        // Several layers may lie on each other, so the tap is repeated, with a second for each to
        // go.
        for (int layer = 0; layer < mostLayers; ++layer) {
            user.tap(CGPoint{5, 300});
            run(1s);
        }
    }

    const std::shared_ptr<JEUOverflowMenuController> menu = make<JEUOverflowMenuController>();
    const std::shared_ptr<JEUWordCollectionViewController> words = make<JEUWordCollectionViewController>();
    const std::shared_ptr<JEUAnimatedTextView> text = add<JEUAnimatedTextView>(UIFont::systemFontOfSize(10));
    const std::shared_ptr<JEUProgressBar> bar = add<JEUProgressBar>(JEUProgressBarStyleImage);
    std::deque<int> promises;
    std::vector<std::weak_ptr<NSObject>> passers;
    int commands = 0;  // since the menu was last opened
};

TEST(RestlessUser, EveryWidgetAnswersOnceAndLeavesNothingBehind) {
    int chosen = 0;
    // Stops after the first seed that fails, so that its messages are not buried under those of
    // later ones.
    for (int seed = 0; seed < seeds(100) && !HasFailure(); ++seed) {
        RestlessUser world(seed);
        // Counted after the constructor has put in the lasting views, so the comparison below
        // finds only what the deeds have left.
        const size_t viewsBefore = world.screen().subviews().size();
        for (int step = 0; step < 40; ++step) {
            world.doSomething();
            // Checked after each deed, because opening the menu again would wipe out a wrong
            // count.
            ASSERT_LE(world.commands, 1);
        }
        world.tapAllAway(12);
        chosen += world.commands;

        // Compares with as many ones as there are promises: a 0 is a completion that never ran, a
        // 2 one that ran twice.
        EXPECT_EQ(world.promises, std::deque(world.promises.size(), 1));
        // The description is asked for only when the check fails, and then lock() has just found
        // the widget alive.
        for (auto& widget : world.passers) EXPECT_FALSE(widget.lock()) << widget.lock()->description();
        EXPECT_EQ(world.screen().subviews().size(), viewsBefore);
        EXPECT_TRUE(world.window->overlays().empty());
        EXPECT_TRUE(world.bar->isHidden());
        EXPECT_TRUE(UIView::areAnimationsEnabled());
        // Cells of removed words must be gone, and each current word must have its cell, however
        // the animated changes overlapped.
        EXPECT_EQ(world.words->collectionView()->visibleCells().size(), world.words->currentWords().size());
    }
    // Without this the limit of one command would also hold if no tap ever reached the menu.
    EXPECT_GT(chosen, 0);  // the user does hit rows
}

}  // namespace
}  // namespace dulm
