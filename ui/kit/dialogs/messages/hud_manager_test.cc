/*
 * Runs the message queue in a simulated screen with a simulated clock and checks what shows, for
 * how long and in which order the handlers run. Most tests queue messages through MessageWorld,
 * let time pass and compare the text on show and a log written by the completion handlers. Others
 * check frames, screen reader output and the hooks for subclasses.
 */
#include "ui/kit/dialogs/messages/hud_manager.h"

#include <gtest/gtest.h>

#include "platform/system/notification_center.h"
#include "platform/ui/text_field.h"
#include "ui/kit/core/testing/screen_world.h"
#include "ui/kit/dialogs/alert_view.h"
#include "ui/kit/dialogs/messages/hud_overlay_view.h"

namespace dulm {
namespace {

// Collects the outcome in log: "a. " if message a went by itself, "a! " if the user ended it. The
// handlers keep a pointer to this object, so it must outlive them.
struct MessageWorld : ScreenWorld {
    using ScreenWorld::ScreenWorld;
    FUEHUDMessage::Ref message(const std::string& text, std::optional<std::string> category = {}) {
        const auto message = FUEHUDMessage::messageWithText(text);
        message->category = std::move(category);
        message->completionHandler = [this, text](bool byUser) { log += text + (byUser ? "! " : ". "); };
        return message;
    }
    void show(const FUEHUDMessage::Ref& message) {
        FUEHUDManager::showMessage(message);
        // Half a second lets the queued call run and one message give way to the next.
        world.run(500ms);
    }
    std::shared_ptr<FUEHUDMessageView> view() const {
        // The cast is unchecked: the first overlay in the window has to be a FUEHUDOverlayView.
        return window->overlays().empty() ? nullptr : static_cast<FUEHUDOverlayView&>(*window->overlays()[0]).HUDView();
    }
    std::string showing() const { return view() ? view()->message()->text : ""; }
    std::string log;
};

struct HUD : testing::Test, MessageWorld {};

TEST_F(HUD, ShowsOneAfterTheOtherForTheirTime) {
    const auto first = message("a", "A"), second = message("b", "B");
    // More than the limit of 10 seconds, to which it is cut. The last check, 10.3 seconds after b
    // was seen, would fail otherwise.
    second->setDuration(25);
    Process::current().global->async([&] {
        FUEHUDManager::showMessage(first);
        // Must have no effect, as the manager took its copy in the call before.
        first->text = "changed";
        FUEHUDManager::showMessage(second);
    });
    // Past the 4 seconds of a message, yet a still shows, since its time starts after the slide.
    world.run(4100ms);
    EXPECT_EQ(showing() + log, "a");
    world.run(300ms);
    EXPECT_EQ(showing(), "b");
    world.run(10300ms);
    EXPECT_EQ(log, "a. b. ");
    EXPECT_TRUE(window->overlays().empty());
}

TEST_F(HUD, ReplacesAndDropsByCategory) {
    for (auto& one : {message("a", "A"), message("b", "B"), message("c", "C"), message("b2", "B")}) show(one);
    // b2 has replaced b in the queue, while a still shows because no other message has its
    // category.
    EXPECT_EQ(showing() + " " + log, "a b. ");
    show(message("a2", "A"));
    // a2 ends a but goes to the back of the queue, behind c and b2, so c is next.
    EXPECT_EQ(showing(), "c");
    FUEHUDManager::dismissAndCallCompletionBlocksWithCategory("B");
    // Without a category it clears the rest: first c, which shows, then a2, which waits. b2 went
    // in the call before.
    show(message("any"));
    EXPECT_EQ(showing(), "any");
    EXPECT_EQ(log, "b. a. b2. c. a2. ");
}

TEST_F(HUD, HoldsMessagesBackUntilTheLastTokenIsHandedIn) {
    const auto one = FUEHUDManager::suspendMessagesWithCategory("A"), other = FUEHUDManager::suspendMessagesWithCategory("A");
    const auto all = FUEHUDManager::suspendAllMessages();
    show(message("a", "A"));
    show(message("b", "B"));
    EXPECT_EQ(showing(), "");
    // Handing in the same token twice doesn't make up for the other one: A stays held back, and b
    // overtakes a.
    for (auto& token : {all, one, one}) FUEHUDManager::resumeMessagesWithToken(token);
    world.run(10s);
    EXPECT_EQ(showing() + log, "b. ");
    FUEHUDManager::resumeMessagesWithToken(other);
    world.run(1s);
    EXPECT_EQ(showing(), "a");
}

TEST_F(HUD, RunsTheActionAndThenTheCompletionOnce) {
    const auto offer = message("Removed");
    offer->actions = {{"Undo", [&] { log += "undo "; }}, {"Keep", [&] { log += "keep "; }}};
    show(offer);
    const CGRect strip = view()->frame(), undo = placeOf("Undo"), keep = placeOf("FUEHUDMessageButtonPrefix_1");
    EXPECT_EQ(strip.width, 320);
    EXPECT_EQ(placeOf("Removed").x, 24);
    EXPECT_EQ(placeOf("Removed").maxX() + 8, undo.x);
    // The second button starts 5 points after the first and ends 24 before the edge: if Undo ended
    // at 200, Keep would reach from 205 to 296, 91 wide.
    EXPECT_EQ(keep, CGRect(undo.maxX() + 5, strip.y, 320 - 24 - undo.maxX() - 5, strip.height));
    // A tap outside the strip must not dismiss the message, or Undo would be missing from the log.
    user.tap(CGPoint{160, 100});
    user.tap(undo.center());
    // Comes while the message is already on its way out, so neither this action nor a second
    // completion may run.
    user.tap(keep.center());
    world.run(10s);
    EXPECT_EQ(log, "undo Removed! ");
}

TEST_F(HUD, WaitsForABlindUserWhenThereIsSomethingToChoose) {
    UIScreenReader::current().isRunning = true;
    const auto offer = message("offer");
    offer->actions = {{"Undo"}};
    show(offer);
    // Far beyond the usual 4 seconds: with a button to choose, the message stays while the screen
    // reader runs.
    world.run(1min);
    EXPECT_EQ(UIScreenReader::current().elements().size(), 2u);
    // Escape counts as an answer by the user, hence "offer! " in the log.
    EXPECT_TRUE(UIScreenReader::current().performEscape());
    const auto notice = message("notice");
    notice->accessibilityLabel = "Spoken";
    // Has no buttons, so it is announced by its label instead of its text and leaves when its time
    // is up.
    show(notice);
    EXPECT_EQ(UIScreenReader::current().events.back().argument, Value("Spoken"));
    world.run(5s);
    EXPECT_EQ(log, "offer! notice. ");
}

TEST_F(HUD, StaysAboveKeyboardAndToolbarAndSaysWhere) {
    std::vector<Value> changes;
    NSNotificationCenter::defaultCenter().addObserver(root.get(), FUEOverlayDidChangeNotification, nullptr,
                                                      [&](auto& news) { changes.push_back(news.userInfo); });
    const auto field = make<UITextField>();
    root->view()->addSubview(field);
    field->becomeFirstResponder();
    FUEHUDManager::setBottomOffset(50);
    show(message("a"));
    field->resignFirstResponder();
    user.rotate(UIInterfaceOrientationLandscapeLeft);
    world.run(5s);
    std::vector<double> bottoms;
    for (auto& change : changes) bottoms.push_back(fromValue<CGRect>(change["frame"]).maxY());
    // In order: above the keyboard, above the offset once the keyboard has gone, the same in
    // landscape, and 0 after the message has left. The keyboard and the offset aren't added up:
    // the first is 352, not 302. The check is an ASSERT because the lines below index into
    // changes.
    ASSERT_EQ(bottoms, (std::vector<double>{568 - 216, 568 - 50, 320 - 50, 0}));
    EXPECT_TRUE(changes[0]["curve"].isNull() && changes[1]["timingFunction"].isNull());
    EXPECT_EQ(changes[1]["duration"], Value(UIKeyboard::animationDuration));
}

TEST_F(HUD, LeavesItsWindowAlsoWhileAnotherIsKey) {
    show(message("a"));
    // The alert comes up over the message, which must still be taken out of the window it was
    // shown in.
    FUEAlertView::infoDialog()->show();
    world.run(5s);
    EXPECT_TRUE(window->overlayView()->isHidden());
}

TEST_F(HUD, OutlivesTheScreenOverWhichItCame) {
    // With the overlay window hidden and a plain one in front, the manager has to fall back on the
    // application's window.
    window->setHidden(true);
    const auto plain = make<UIWindow>();
    plain->setRootViewController(make<UIViewController>());
    plain->makeKeyAndVisible();
    const auto screen = make<UIViewController>();
    plain->rootViewController()->presentViewController(screen, true);
    world.run(1s);
    show(message("a"));
    screen->dismissViewControllerAnimated(true);
    // By now the presented screen has closed, but the message's 4 seconds aren't over; 3 seconds
    // later they are.
    world.run(2s);
    EXPECT_TRUE(user.find("a"));
    world.run(3s);
    EXPECT_FALSE(user.find("a"));
}

TEST_F(HUD, ASubclassMayStackItsButtons) {
    struct View : FUEHUDMessageViewDefault {
        using FUEHUDMessageViewDefault::FUEHUDMessageViewDefault;
        bool usesVerticalButtonLayout() const override { return true; }
    };
    struct Stacked : FUEHUDMessage {
        // Needed because the manager shows a copy: with the inherited copy() that would be a plain
        // FUEHUDMessage with the standard view.
        Ref copy() const override { return withPropertiesCopiedTo(make<Stacked>()); }
        std::shared_ptr<FUEHUDMessageView> makeView(DismissHandler handler) override { return make<View>(strong(this), handler); }
    };
    const auto stacked = make<Stacked>();
    stacked->text = "Choose";
    stacked->actions = {{"One"}, {"Two"}};
    show(stacked);
    // The last button ends at the bottom edge, 520 + 48 = 568. The one above ends at 519.5, which
    // leaves half a point between them.
    EXPECT_EQ(placeOf("Two"), CGRect(0, 520, 320, 48));
    EXPECT_EQ(placeOf("One"), CGRect(0, 471.5, 320, 48));
}

TEST_F(HUD, AnOverlayOfOnesOwnMayFadeItsMessageIn) {
    struct Fading : FUEHUDOverlayView {
        bool shouldUseFadeAnimationForShow() const override { return true; }
    };
    const auto overlay = make<Fading>();
    window->activateOverlay(overlay, UIWindowLevelNormal);
    // Goes to the overlay directly, without the manager, so there is no timer and no queue.
    overlay->showHUDView(message("a")->makeView([](bool, auto*) {}), true, [&] { log += "shown"; });
    world.run(50ms);
    // The presentation layer has the values of the running animation: partly opaque, but already
    // at its final place, so it fades and doesn't slide.
    const auto shown = view()->layer()->presentationLayer();
    EXPECT_TRUE(shown->opacity() > 0 && shown->opacity() < 1 && log.empty());
    EXPECT_EQ(shown->frame().maxY(), 568);
    world.run(200ms);
    EXPECT_EQ(log, "shown");
}

TEST(HUDOnATablet, IsAsWideAsItsTextWithinLimits) {
    // A world of its own, since the fixture has the default device.
    MessageWorld tablet(UIDevice::Pad);
    tablet.show(tablet.message("Short"));
    EXPECT_LT(tablet.view()->frame().width, 120);
    EXPECT_NEAR(tablet.view()->center().x, 384, 0.5);
    std::string text;
    for (int i = 0; i < 100; ++i) text += "Very long ";
    tablet.show(tablet.message(text));
    // The long text reaches the limits: 100 points are left free on both sides of the 768, and 944
    // + 80 ends at the bottom, 1024.
    EXPECT_EQ(tablet.view()->frame(), CGRect(100, 944, 568, 80));
}

}  // namespace
}  // namespace dulm
