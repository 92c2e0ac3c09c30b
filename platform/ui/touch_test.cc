/*
 * Tests how touches reach controls, gesture recognizers, scroll views, a toolbar and text fields.
 * Each test plays fingers through User or directly through UITouchScreen, and lets simulated time
 * pass with world.run(). Handlers write what they hear into the shared list calls, which is then
 * compared in order. The fixtures build on Touches, which owns the world, the window and that
 * list; tests that look at one step alone clear the list in between.
 */
#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"
#include "platform/system/notification_center.h"
#include "platform/ui/button.h"
#include "platform/ui/scroll_view.h"
#include "platform/ui/second_tap.h"
#include "platform/ui/segmented_control.h"
#include "platform/ui/testing/user.h"
#include "platform/ui/text_field.h"
#include "platform/ui/toolbar.h"

namespace dulm {

using Calls = std::vector<std::string>;

// The order of the members matters: world is made first and destroyed last, so the window and its
// views never outlive it. Derived fixtures put their views into this window with add().
struct Touches : testing::Test {
    Touches() { window->makeKeyAndVisible(); }
    template <class V, class... A>
    std::shared_ptr<V> add(const CGRect& frame, A... arguments) {
        auto view = make<V>(frame, arguments...);
        window->addSubview(view);
        return view;
    }
    SimulatedWorld world;
    std::shared_ptr<UIWindow> window = make<UIWindow>();
    User user;
    Calls calls;
};

// Writes down each control event. It refers to the fixture's list and must not outlive it; the tag
// and the number of touches in the text show that sender and event arrive too.
struct Target : NSObject {
    explicit Target(Calls& calls) : calls(calls) {}
    void down() { calls.push_back("down"); }
    void inside(UIControl& sender, const UIEvent& event) {
        calls.push_back("up inside " + std::to_string(sender.tag) + " with " + std::to_string(event.allTouches.size()));
    }
    void outside() { calls.push_back("up outside"); }
    void exit() { calls.push_back("exit"); }
    void enter() { calls.push_back("enter"); }
    void cancel() { calls.push_back("cancel"); }
    Calls& calls;
};

struct Controls : Touches {
    Controls() {
        button->tag = 7;
        // The same target and method twice for one event must still give a single "down", as the
        // tests below expect.
        for (int twice = 0; twice < 2; ++twice) button->addTarget({target.get(), &Target::down}, UIControlEventTouchDown);
        button->addTarget({target.get(), &Target::inside}, UIControlEventTouchUpInside);
        button->addTarget({target.get(), &Target::outside}, UIControlEventTouchUpOutside);
        button->addTarget({target.get(), &Target::exit}, UIControlEventTouchDragExit);
        button->addTarget({target.get(), &Target::enter}, UIControlEventTouchDragEnter);
        button->addTarget({target.get(), &Target::cancel}, UIControlEventTouchCancel);
    }
    std::shared_ptr<UIButton> button = add<UIButton>(CGRect(100, 100, 100, 50));
    std::shared_ptr<Target> target = make<Target>(calls);
};

TEST_F(Controls, SayWhatWasDoneWithThem) {
    user.tap(*button);
    EXPECT_EQ(calls, (Calls{"down", "up inside 7 with 1"}));
    calls.clear();
    // The button reaches from y 100 to 150, so 200 lies 50 points below it: far enough to count as
    // outside.
    user.drag({150, 120}, {150, 200});
    EXPECT_EQ(calls, (Calls{"down", "exit", "up outside"}));
    calls.clear();
    const auto touch = UITouchScreen::current().down(CGPoint{150, 120});
    EXPECT_TRUE(button->isHighlighted());
    // Going out and coming in again while the finger is down gives "exit" and "enter". The cancel
    // at the end gives "cancel" and neither of the "up" events.
    UITouchScreen::current().move(touch, {150, 300});
    EXPECT_FALSE(button->isHighlighted());
    UITouchScreen::current().move(touch, {150, 110});
    UITouchScreen::current().cancel(touch);
    EXPECT_EQ(calls, (Calls{"down", "exit", "enter", "cancel"}));
}

TEST_F(Controls, ForgetTargetsThatAreGoneOrTakenBack) {
    // UIControlEventAllEvents takes the method back from whatever events it was added for; the
    // other methods of the same target stay.
    button->removeTarget({target.get(), &Target::down}, UIControlEventAllEvents);
    user.tap(*button);
    EXPECT_EQ(calls, Calls{"up inside 7 with 1"});
    // The button was given a plain pointer and doesn't keep the target alive. The next tap must
    // find it gone and call nothing, so the count stays at 1.
    target = nullptr;
    user.tap(*button);
    EXPECT_EQ(calls.size(), 1);
}

TEST_F(Controls, LetTouchesThroughWhileDisabled) {
    auto tap = make<UITapGestureRecognizer>();
    tap->addTarget({window.get(), [&] { calls.push_back("tap around"); }});
    window->addGestureRecognizer(tap);
    user.tap(*button);  // the button's own, not the window's
    EXPECT_EQ(calls, (Calls{"down", "up inside 7 with 1"}));
    // The disabled button no longer claims the tap, and the recognizer on the window around it
    // gets its turn.
    button->setEnabled(false);
    user.tap(*button);
    EXPECT_EQ(calls.back(), "tap around");
}

TEST_F(Controls, HearNothingOfASecondTapOnWhatFadesAwayOverThem) {
    // Lies over the whole window, button included, and stays there after fading.
    const auto cover = add<UIView>(window->bounds());
    UIView::animateWithDuration(0.3, [&] { cover->setAlpha(0); });
    // 100 ms into the 300 ms of the animation the tap reaches neither the cover's fading view nor
    // the button below.
    world.run(100ms);
    user.tap(User::middleOf(*button));
    EXPECT_EQ(calls, Calls());
    // The 300 ms are over. The cover is still in the window, but with an alpha of 0 it lets the
    // tap through.
    world.run(200ms);
    user.tap(User::middleOf(*button));
    EXPECT_EQ(calls, (Calls{"down", "up inside 7 with 1"}));
}

TEST_F(Controls, HearNothingOfTheSameTapTwiceWhenTheyHaveJustComeThere) {
    constexpr CGPoint place{150, 120};
    const struct {
        CGPoint second;
        Duration later;
        bool counts;
    } cases[] = {{place, 600ms, false}, {{130, 110}, 600ms, false}, {{185, 120}, 0ms, true}, {place, 700ms, true}};
    for (const auto& c : cases) {
        // This tap may itself fall into the wait that the case before has left. That does no harm:
        // an ignored tap leaves the remembered place alone, so it is this one either way.
        user.tap(place);
        calls.clear();
        ignoreSecondTap();
        world.run(c.later);
        user.tap(c.second);
        EXPECT_EQ(!calls.empty(), c.counts) << c.second.x << " " << seconds(c.later);
    }
}

TEST_F(Controls, HearNothingOfASecondTapByAFingerThatSlips) {
    const auto scrolling = add<UIScrollView>(CGRect(0, 0, 320, 400));
    scrolling->setContentSize({320, 4000});
    // Moves the button out of the window into the scroll view. Both start at the window's corner,
    // so its place on the screen stays the same.
    scrolling->addSubview(button);
    // Both ways are longer than the 10 points of a tap, so the touch does begin: 15 sideways,
    // still on the button, and 40 upwards, which scrolls. In neither case may the button be
    // pressed.
    for (const CGPoint to : {CGPoint{165, 120}, CGPoint{150, 80}}) {
        user.tap(CGPoint{150, 120});
        calls.clear();
        ignoreSecondTap();
        user.drag({150, 120}, to);
        EXPECT_EQ(std::count(calls.begin(), calls.end(), "up inside 7 with 1"), 0) << to.x;
    }
    EXPECT_GT(scrolling->contentOffset().y, 0) << "but it scrolls";
}

TEST_F(Controls, HearNothingOfASecondTapThatABusyPhoneHearsOfLate) {
    user.tap(*button);
    calls.clear();
    ignoreSecondTap();
    auto& screen = UITouchScreen::current();
    // Due after 500 ms, while second taps are still ignored.
    mainQueue()->after(500ms, [&] { screen.up(screen.down(User::middleOf(*button))); });
    // Blocks the main thread for 1 s, so the tap runs after the 700 ms have passed on the clock.
    // It is still ignored, because the queue runs the block due at 500 ms before the one at 700 ms
    // that ends the wait.
    Semaphore().wait(1s);
    world.run(1s);
    EXPECT_EQ(calls, Calls());
    // Shows that the wait does end once the queue has caught up.
    user.tap(*button);
    EXPECT_FALSE(calls.empty());
}

TEST_F(Controls, HearNothingOfASecondTapOnAKeyThatHasGone) {
    const auto field = add<UITextField>(CGRect(0, 0, 320, 40));
    user.tap(*field);
    world.run(1s);
    const CGPoint key = UIKeyboard::current().frame().center();
    // Puts the button where the keyboard is, so that it lies under the finger as soon as the
    // keyboard has gone.
    button->setFrame(UIKeyboard::current().frame());
    user.tap(key);
    // The first tap went to the keyboard: it typed something and didn't press the button.
    EXPECT_NE(field->text(), "");
    field->resignFirstResponder();
    ignoreSecondTap();
    world.run(500ms);
    user.tap(key);
    EXPECT_EQ(calls, Calls());
}

TEST_F(Controls, MayLoseTheirWindowInsideTheirAction) {
    // Empties the fixture's pointer, and gone is cleared before the tap, so that the window alone
    // owns the button. The action captures it weakly, since a strong capture would have the button
    // keep itself alive.
    auto gone = std::exchange(button, nullptr);
    gone->addTarget({target.get(), [weak = weak(gone.get())] { weak.lock()->removeFromSuperview(); }}, UIControlEventTouchUpInside);
    const CGPoint middle = User::middleOf(*gone);
    const auto weak = dulm::weak(gone.get());
    gone = nullptr;
    user.tap(middle);
    // The button lived through its own action, and afterwards neither the touch nor the screen
    // holds on to it.
    EXPECT_TRUE(weak.expired());
}

// A bare view that logs the four touch calls, so that a test can see whether a recognizer let them
// through.
struct Touched : UIView {
    Touched(const CGRect& frame, Calls* calls) : UIView(frame), calls(calls) {}
    void touchesBegan(const UITouches&, const UIEvent&) override { calls->push_back("began"); }
    void touchesMoved(const UITouches&, const UIEvent&) override { calls->push_back("moved"); }
    void touchesEnded(const UITouches&, const UIEvent&) override { calls->push_back("ended"); }
    void touchesCancelled(const UITouches&, const UIEvent&) override { calls->push_back("cancelled"); }
    Calls* calls;
};

struct Gestures : Touches {
    template <class R>
    std::shared_ptr<R> recognise(UIView& on, std::string name) {
        auto recognizer = make<R>();
        // Captured weakly, or the recognizer would own itself through its own target. The lock
        // succeeds because it is the recognizer that calls.
        recognizer->addTarget({window.get(), [this, name, weak = weak(recognizer.get())] {
                                   // Indexed by state(), so the order must be that of the
                                   // recognizer's states, 0 for possible to 5 for failed.
                                   static const char* states[] = {"possible", "began", "changed", "ended", "cancelled", "failed"};
                                   calls.push_back(name + " " + states[weak.lock()->state()]);
                               }});
        on.addGestureRecognizer(recognizer);
        return recognizer;
    }
    std::shared_ptr<Touched> view = add<Touched>(CGRect(0, 0, 200, 200), &calls);
};

TEST_F(Gestures, TakeTheTouchFromTheView) {
    auto tap = recognise<UITapGestureRecognizer>(*view, "tap");
    user.tap(*view);
    // On lifting, the recognizer hears first and takes the touch, so the view gets "cancelled" in
    // place of "ended".
    EXPECT_EQ(calls, (Calls{"began", "tap ended", "cancelled"}));
    calls.clear();
    tap->cancelsTouchesInView = false;
    user.tap(*view);
    EXPECT_EQ(calls, (Calls{"began", "tap ended", "ended"}));
}

TEST_F(Gestures, GiveWayToTheFirstUnlessTheyGoTogether) {
    struct Together : UIGestureRecognizerDelegate {
        bool gestureRecognizerShouldRecognizeSimultaneouslyWith(UIGestureRecognizer&, UIGestureRecognizer&) override { return true; }
    };
    // Both recognizers get the same finger, the view's own ahead of the window's.
    auto inner = recognise<UIPanGestureRecognizer>(*view, "inner"), outer = recognise<UIPanGestureRecognizer>(*window, "outer");
    auto drag = [&] {
        calls.clear();
        user.drag({50, 50}, {90, 50}, 33ms);
        // The view's own calls are of no interest here.
        std::erase_if(calls, [](auto& call) { return !call.starts_with("inner") && !call.starts_with("outer"); });
        return calls;
    };
    EXPECT_EQ(drag(), (Calls{"inner began", "inner ended"}));
    // Needs a variable of its own: the recognizer holds its delegate weakly, and a temporary would
    // be gone before the drag. The consent of the outer one's delegate is enough for both to go
    // on.
    const auto together = std::make_shared<Together>();
    outer->delegate = together;
    EXPECT_EQ(drag(), (Calls{"inner began", "outer began", "inner ended", "outer ended"}));
}

TEST_F(Gestures, TellWatchersFirstAndAlsoOfAFailure) {
    auto inner = recognise<UIPanGestureRecognizer>(*view, "inner"), outer = recognise<UIPanGestureRecognizer>(*window, "outer");
    inner->watchState(window.get(), [&](auto, auto now) { calls.push_back("inner is " + std::to_string(now)); });
    outer->watchState(window.get(), [&](auto, auto now) { calls.push_back("outer is " + std::to_string(now)); });
    user.drag({50, 50}, {90, 50}, 33ms);
    // Besides the view's calls this drops the states ending in 0, the return to possible.
    std::erase_if(calls, [](auto& call) { return (!call.starts_with("inner") && !call.starts_with("outer")) || call.ends_with("0"); });
    // The outer one fails (5) before the inner one begins (1), and each watcher comes before the
    // target's action. A failure calls no action, so only the watcher tells of it.
    EXPECT_EQ(calls, (Calls{"outer is 5", "inner is 1", "inner began", "inner is 3", "inner ended"}));
}

TEST_F(Gestures, WaitForOthersToFail) {
    auto once = recognise<UITapGestureRecognizer>(*view, "once"), twice = recognise<UITapGestureRecognizer>(*view, "twice");
    twice->numberOfTapsRequired = 2;
    once->requireGestureRecognizerToFail(twice);
    auto taps = [&] {
        // Keeps "once ended" and "twice ended", but not the plain "ended" of the view.
        std::erase_if(calls, [](auto& call) { return !call.ends_with("ce ended"); });
        return std::exchange(calls, {});
    };
    user.tap(*view);
    // One tap has been made, but once must wait as long as twice could still succeed; 500 ms later
    // twice has failed and once is reported.
    EXPECT_EQ(taps(), Calls());
    world.run(500ms);
    EXPECT_EQ(taps(), Calls{"once ended"});
    user.tap(*view);
    user.tap(*view);
    EXPECT_EQ(taps(), Calls{"twice ended"});
    // once must not turn up late after a double tap.
    world.run(1s);
    EXPECT_EQ(taps(), Calls());
}

TEST_F(Gestures, AreCancelledWhenSwitchedOff) {
    auto press = recognise<UILongPressGestureRecognizer>(*view, "press");
    const auto touch = UITouchScreen::current().down(CGPoint{50, 50});
    // One millisecond short of the half second that a long press takes here; the next one begins
    // it and takes the touch from the view.
    world.run(499ms);
    EXPECT_EQ(calls, Calls{"began"});
    world.run(1ms);
    EXPECT_EQ(calls, (Calls{"began", "press began", "cancelled"}));
    // Switching off reports the cancelling at once. Switching on again doesn't bring back the
    // finger that is still down, so lifting it adds nothing.
    press->setEnabled(false);
    press->setEnabled(true);
    UITouchScreen::current().up(touch);
    EXPECT_EQ(calls, (Calls{"began", "press began", "cancelled", "press cancelled"}));
    calls.clear();
    // A fresh touch is recognized as before.
    user.press({50, 50}, 600ms);
    EXPECT_EQ(calls.back(), "press ended");
}

TEST_F(Gestures, ToldThatMovementIsFastAndFar) {
    auto pan = recognise<UIPanGestureRecognizer>(*view, "pan");
    CGPoint moved, velocity;
    pan->addTarget({window.get(), [&] { moved = pan->translationInView(view.get()), velocity = pan->velocityInView(view.get()); }});
    user.drag({50, 50}, {110, 50}, 100ms);
    EXPECT_NEAR(moved.x, 60, 1e-9);
    // 60 points in 100 ms are 600 points a second.
    EXPECT_NEAR(velocity.x, 600, 1);
    // The same way, but with 500 ms more passed to drag(): the speed at the end must then be 0.
    user.drag({50, 50}, {110, 50}, 100ms, 500ms);
    EXPECT_EQ(velocity.x, 0);
}

struct Scrolling : Touches, UIScrollViewDelegate {
    Scrolling() {
        scroll->setContentSize({300, 2000});
        // This pointer shares ownership with window but points to the fixture, so it is valid as
        // long as the window lives and won't delete the fixture.
        scroll->setDelegate(std::shared_ptr<UIScrollViewDelegate>(window, this));
    }
    void scrollViewWillBeginDragging(UIScrollView&) override { calls.push_back("begins"); }
    void scrollViewWillEndDragging(UIScrollView&, CGPoint, CGPoint& target) override {
        // target is passed by reference: what is written here is where the scroll view comes to
        // rest.
        if (wanted) target.y = *wanted;
    }
    void scrollViewDidEndDragging(UIScrollView&, bool glides) override { calls.push_back(glides ? "glides" : "stops"); }
    void scrollViewDidEndDecelerating(UIScrollView&) override { calls.push_back("rests"); }
    std::shared_ptr<UIScrollView> scroll = add<UIScrollView>(CGRect(0, 0, 300, 500));
    std::optional<double> wanted;
};

TEST_F(Scrolling, FollowsTheFingerAndGlidesOn) {
    user.drag({100, 400}, {100, 200}, 200ms, 300ms);
    EXPECT_NEAR(scroll->contentOffset().y, 200, 20);  // it takes a little way until the finger is known to scroll
    EXPECT_EQ(calls, (Calls{"begins", "stops"}));
    calls.clear();
    const double before = scroll->contentOffset().y;
    user.drag({100, 400}, {100, 300}, 100ms);
    EXPECT_TRUE(scroll->isDecelerating());
    world.run(5s);
    // The finger accounts for about 100 of these points; the rest is the gliding.
    EXPECT_GT(scroll->contentOffset().y, before + 300);
    EXPECT_EQ(calls, (Calls{"begins", "glides", "rests"}));
    // Sets it gliding the other way, and the tap then stops it: a second later the offset is still
    // exactly what it was before the tap.
    user.drag({100, 300}, {100, 400}, 100ms);
    world.run(50ms);
    const double held = scroll->contentOffset().y;
    user.tap(CGPoint{100, 300});
    world.run(1s);
    EXPECT_EQ(scroll->contentOffset().y, held);
    wanted = 1234;
    user.drag({100, 400}, {100, 300}, 100ms);
    world.run(5s);
    EXPECT_EQ(scroll->contentOffset().y, 1234);
}

TEST_F(Scrolling, OrdinaryTimersWaitForTheFinger) {
    std::string seen;
    // Falls due in the middle of the drag but must not run before the finger is up, so it finds
    // the scroll view no longer dragging.
    RunLoop::current().after(250ms, [&] { seen += scroll->isDragging() ? "while" : "after"; });
    user.drag({100, 400}, {100, 200}, 200ms, 300ms);
    world.run(10ms);
    EXPECT_EQ(seen, "after");
}

TEST_F(Scrolling, ComesBackFromBeyondTheEdge) {
    const auto touch = UITouchScreen::current().down(CGPoint{100, 100});
    UITouchScreen::current().move(touch, {100, 120});
    UITouchScreen::current().move(touch, {100, 220});
    // Half of the 100 points of the second move: beyond the edge the content follows at half the
    // finger's way. The first 20 points don't show.
    EXPECT_EQ(scroll->contentOffset().y, -50);
    UITouchScreen::current().up(touch);
    world.run(1s);
    EXPECT_EQ(scroll->contentOffset().y, 0);
}

TEST_F(Scrolling, ShowsNoVoidBelowItsContentWhenItGrows) {
    scroll->setContentOffset({0, 1500});
    scroll->setFrame({0, 0, 300, 700});
    // 2000 points of content in a height of 700 allow an offset of 1300 at most. The 1500 set
    // before was the limit for a height of 500.
    EXPECT_EQ(scroll->contentOffset().y, 1300);
}

TEST_F(Scrolling, TellsOfEveryOffset) {
    std::vector<double> seen;
    scroll->watchContentOffset(window.get(), [&](auto&, auto& now) { seen.push_back(now.y); });
    scroll->setContentOffset({0, 10});
    // Moving the bounds is another way to scroll and is told as well. Setting 20 once more changes
    // nothing and isn't told.
    scroll->setBounds({0, 20, 300, 500});
    scroll->setContentOffset({0, 20});
    EXPECT_EQ(seen, (std::vector<double>{10, 20}));
    scroll->setContentOffset({0, 0});
    scroll->setContentInset({64, 0, 0, 0});
    // At the top, the new inset takes the offset along, to 0 - 64.
    EXPECT_EQ(scroll->contentOffset().y, -64);
    scroll->setContentOffset({0, 100}, true);
    // Animated, the offset hasn't moved yet right after the call; it gets there as time runs.
    EXPECT_EQ(scroll->contentOffset().y, -64);
    world.run(1s);
    EXPECT_EQ(scroll->contentOffset().y, 100);
}

TEST_F(Touches, ChooseASegmentAndSayItOnce) {
    auto control = make<UISegmentedControl>(std::vector<std::string>{"Day", "Week", "Month"});
    window->addSubview(control);
    control->setFrame({0, 0, 300, 30});
    control->addTarget({window.get(), [&] { calls.push_back(std::to_string(control->selectedSegmentIndex())); }},
                       UIControlEventValueChanged);
    control->setSelectedSegmentIndex(0);  // by code: nobody is told
    // Three segments in 300 points are 100 wide each, so x 150 is segment 1 and 250 is segment 2.
    // The second tap at 150 chooses nothing new and isn't told.
    for (double x : {150, 150, 250}) user.tap(CGPoint{x, 15});
    EXPECT_EQ(calls, (Calls{"1", "2"}));
    control->removeSegmentAtIndex(0);
    // Month stays selected and moves from index 2 to 1. When it is removed itself, nothing is
    // selected.
    EXPECT_EQ(control->selectedSegmentIndex(), 1);
    control->removeSegmentAtIndex(1);
    EXPECT_EQ(control->selectedSegmentIndex(), UISegmentedControl::none);
}

TEST_F(Touches, ReachTheItemsOfABarAsTheyAreNow) {
    auto bar = add<UIToolbar>(CGRect(0, 600, 375, 44));
    auto item = make<UIBarButtonItem>(std::string("Send"), UIBarButtonItemStylePlain);
    bar->setItems({make<UIBarButtonItem>(std::string("Cancel"), UIBarButtonItemStylePlain), item});
    // Set after the bar has made its button, which works because the button asks its item for the
    // action at each press.
    item->action = {window.get(), [&] { calls.push_back("sent"); }};
    EXPECT_TRUE(user.tap("Send"));
    item->title = "Send again";
    EXPECT_TRUE(user.tap("Send again"));
    item->enabled = false;
    // The button follows enabled too: this tap adds no third "sent".
    user.tap("Send again");
    EXPECT_EQ(calls, (Calls{"sent", "sent"}));
}

TEST_F(Touches, TypingGoesToTheFieldThatWasTapped) {
    struct Short : UITextFieldDelegate {
        bool textFieldShouldChangeCharacters(UITextField& field, NSRange range, const std::string& text) override {
            // The length after the change, in bytes of UTF-8: what is there, less what is
            // replaced, plus what comes in. At most 6 are let through.
            return field.text().size() - range.length + text.size() <= 6;
        }
    };
    auto name = add<UITextField>(CGRect(0, 0, 200, 30)), secret = add<UITextField>(CGRect(0, 50, 200, 30));
    for (const char* change : {UIKeyboardWillShowNotification, UIKeyboardWillHideNotification})
        NSNotificationCenter::defaultCenter().addObserver(window.get(), change, nullptr, [this](auto& told) {
            const auto frame = fromValue<CGRect>(told.userInfo.at(UIKeyboardFrameEndUserInfoKey));
            calls.push_back(told.name + " " + std::to_string(int(frame.y)));
        });
    // No field has been tapped yet, so there is nobody to type to.
    EXPECT_FALSE(user.type("nobody"));
    user.tap(*name);
    const auto limit = std::make_shared<Short>();
    name->delegate = limit;
    EXPECT_TRUE(user.type("Zoë\b\bx, 123"));
    // The two backspaces take the whole ë and the o, which leaves "Z". Then "x, 12" makes it 6
    // bytes long, and the 3 would be the seventh and is refused.
    EXPECT_EQ(name->text(), "Zx, 12");
    user.tap(*secret);
    secret->setSecureTextEntry(true);
    user.type("öä");
    EXPECT_EQ(secret->text(), "öä");
    // One dot for each character, though "öä" takes four bytes.
    EXPECT_EQ(secret->accessibilityValue(), "••");
    EXPECT_EQ(name->text(), "Zx, 12");
    secret->removeFromSuperview();
    EXPECT_EQ(UIResponder::firstResponder(), nullptr);
    // Going from one field to the other neither hides the keyboard nor shows it again, so each
    // notification comes once. Removing the focused field hides it: its top goes from 451 to 667.
    EXPECT_EQ(calls, (Calls{"UIKeyboardWillShowNotification 451", "UIKeyboardWillHideNotification 667"}));
}

}  // namespace dulm
