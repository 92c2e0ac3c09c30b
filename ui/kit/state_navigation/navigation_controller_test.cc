/*
 * Checks the navigation controller from outside: which views it holds and where, what its delegate
 * and its screens are told, and in which order. `Diary` turns the delegate's calls into one line
 * of text, and the `StateNavigation` fixture connects it to the controller of a `StackWorld`.
 * After an animated change a test calls `settle()` before it looks at the end state, or `run()` to
 * look at the middle. The last test lets a `RestlessCaller` make random requests from a seed, and
 * compares the controller with the caller's own account of the stack.
 */
#include <gtest/gtest.h>

#include <random>
#include <regex>

#include "ui/kit/state_navigation/testing/stack_world.h"

namespace dulm {
namespace {

using Screens = FUEUINavigationController::Screens;
using Views = std::vector<std::shared_ptr<UIView>>;

/// Writes "didPop B*" for an animated pop of B.
struct Diary : FUEUINavigationControllerDelegate {
    void write(const std::string& what, const UIViewController* screen, bool animated) {
        const std::string line = what + " " + (screen ? screen->title() : "nothing") + (animated ? "*" : "");
        lines += (lines.empty() ? "" : ", ") + line;
        // The cue must match the whole entry, so "willPop C" is not set off by "willPop C*". The
        // job is swapped for an empty one before it runs, so it runs once even if it causes the
        // same entry again.
        if (line == cue) std::exchange(onCue, [] {})();
    }
    void navigationControllerPrepareViewController(Navigation&, UIViewController& s, bool a) override { write("prepare", &s, a); }
    void navigationControllerWillPushViewController(Navigation&, UIViewController& s, bool a) override { write("willPush", &s, a); }
    void navigationControllerDidPushViewController(Navigation&, UIViewController& s, bool a) override { write("didPush", &s, a); }
    void navigationControllerWillPopViewController(Navigation&, UIViewController& s, bool a) override { write("willPop", &s, a); }
    void navigationControllerDidPopViewController(Navigation&, UIViewController& s, bool a) override { write("didPop", &s, a); }
    // The screen is a pointer in the two show calls because the stack may have become empty, which
    // is written as "nothing".
    void navigationControllerWillShowViewController(Navigation&, UIViewController* s, bool a) override { write("willShow", s, a); }
    void navigationControllerDidShowViewController(Navigation&, UIViewController* s, bool a) override { write("didShow", s, a); }
    void navigationControllerDidPopToRootViewControllerAnimated(Navigation&, bool a) override { write("atRoot", nullptr, a); }
    // Hands over the entries and starts afresh, so each expectation covers just what happened
    // since the last one.
    std::string take() { return std::exchange(lines, ""); }

    std::string lines, cue;
    Job onCue;
};

struct StateNavigation : testing::Test, StackWorld {
    StateNavigation() { navigation->delegate = diary; }
    // Pushes one screen for each letter, the last on top, then shows the window and throws away
    // what the diary heard meanwhile.
    void show(const std::string& names) {
        for (const char name : names) push({name});
        StackWorld::show();
        diary->take();
    }
    const std::shared_ptr<Diary> diary = std::make_shared<Diary>();
};

TEST_F(StateNavigation, APushAndTheBackButtonAreToldInOrder) {
    show("A");
    EXPECT_FALSE(user.find("Back"));
    const auto b = make<StackScreen>("B");
    // The block given with a push is kept until that screen is popped: "block B" turns up only
    // after the tap below.
    navigation->pushViewController(b, true, [&](UIViewController& popped) { diary->write("block", &popped, false); });
    EXPECT_EQ(diary->take(), "prepare B*, willPush B*, willShow B*");
    // Touches are off while the transition runs.
    EXPECT_FALSE(navigation->view()->isUserInteractionEnabled());
    settle();
    EXPECT_EQ(diary->take(), "didShow B*, didPush B*");
    // The window is 568 high and the header takes 80, which leaves 488.
    EXPECT_EQ(b->view()->frame(), CGRect(0, 80, 320, 488));
    EXPECT_EQ(fue_navigationController(*b), navigation);

    ASSERT_TRUE(user.tap("FUEUINavigationBackButtonAutomationIdentifier"));
    EXPECT_EQ(stack(), "A");
    EXPECT_EQ(b->parentViewController(), navigation) << "while it shows";
    settle();
    EXPECT_EQ(diary->take(), "willPop B*, block B, willShow A*, didShow A*, didPop B*");
    EXPECT_EQ(b->parentViewController(), nullptr);
    // One full round: the appearance began and ended, then the disappearance began and ended. A
    // screen that is still showing stops at "([".
    EXPECT_EQ(b->appearances, "([])");
}

TEST_F(StateNavigation, BeforeItsViewIsLoadedOnlyTheStackChanges) {
    const auto a = push("A"), b = push("B"), c = push("C");
    diary->take();
    navigation->popViewControllerAnimated(true);
    // The pop was asked for with animation, but with no view there is nothing to animate, so it
    // ends at once and without a star.
    EXPECT_EQ(diary->take(), "willPop C*, didPop C");
    EXPECT_EQ(c->parentViewController(), nullptr);
    navigation->setHeaderViewHidden(true, true);
    EXPECT_FALSE(navigation->isViewLoaded());

    StackWorld::show();
    // "didPush" waits until the stack is shown. A is reported too, though B covers it and its view
    // is never loaded.
    EXPECT_EQ(diary->take(), "willShow B, didPush A, didShow B, didPush B");
    EXPECT_FALSE(a->isViewLoaded());
    EXPECT_FALSE(a->isMovingToParentViewController());
    EXPECT_EQ(navigation->view()->subviews(), Views{b->view()});
    // The wish to hide the header was made before there was one, and still counts: the content
    // fills the window.
    EXPECT_EQ(b->view()->frame(), window->bounds());
}

TEST_F(StateNavigation, SeveralPopsAreOneTransitionAndEachIsReportedOnce) {
    show("ABCD");
    const Screens all = navigation->viewControllers();
    // The popped screens come back from the top down.
    EXPECT_EQ(navigation->popToRootViewControllerAnimated(true), (Screens{all[3], all[2], all[1]}));
    settle();
    // One animation leads from D straight to A. Of the three "didPop" entries only the last, for
    // B, has the star and closes the transition.
    EXPECT_EQ(diary->take(), "willPop D*, willPop C*, willPop B*, willShow A*, didPop D, didPop C, atRoot nothing*, didShow A*, didPop B*");
    EXPECT_EQ(navigation->childViewControllers(), Screens{all[0]});
    // B was covered from the start and is passed over on the way down, so its view was never
    // needed.
    EXPECT_FALSE(all[1]->isViewLoaded());

    // Popping to the root when already there, or to a screen that has left the stack, returns
    // nothing and tells the delegate nothing.
    EXPECT_TRUE(navigation->popToRootViewControllerAnimated(true).empty());
    EXPECT_TRUE(navigation->popToViewController(*all[2], true).empty());
    EXPECT_EQ(diary->take(), "");
}

TEST_F(StateNavigation, ABlockChoosesWhatIsPoppedButNeverTheRoot) {
    show("ABCD");
    // The block is asked from the top down until it says no: D goes, C stops it, and B stays
    // although the block would have let it go.
    navigation->popViewControllersWithBlock([](UIViewController& screen) { return screen.title() != "C"; }, false);
    EXPECT_EQ(stack(), "ABC");
    navigation->popViewControllersWithBlock([](UIViewController&) { return true; }, false);
    EXPECT_EQ(stack(), "A");
}

TEST_F(StateNavigation, AReplacementGoesBackOnlyToAScreenFromFurtherDown) {
    show("AB");
    const auto a = navigation->viewControllers()[0], b = navigation->topController();
    const auto comesFromX = [&](const Screens& screens) {
        navigation->setViewControllers(screens, true);
        run(100ms);
        // The layer's own frame is already at its destination, so the place in the middle of the
        // animation has to be read from the presentation layer. Left of 0 means that the screen
        // comes in as if going back.
        const double x = screens.back()->view()->layer()->presentationLayer()->frame().x;
        settle();
        return x;
    };
    // A was below B, so this goes back although A ends up on top. The next stack ends in a new
    // screen and goes forward. In the last one B was further down again, so it goes back.
    EXPECT_LT(comesFromX({b, a}), 0);
    EXPECT_GT(comesFromX({b, make<StackScreen>("C")}), 0);
    EXPECT_LT(comesFromX({b}), 0);
    EXPECT_FALSE(user.find("Back")) << "the root has lost the button that it had further up";
}

TEST_F(StateNavigation, AScreenThatStaysThroughAReplacementKeepsItsTitleViewInSight) {
    show("A");
    const auto title = make<UIView>(CGRect(0, 0, 50, 20));
    navigation->topController()->navigationItem()->titleView = title;
    navigation->setViewControllers(navigation->viewControllers(), true);
    // Looks in the middle of the transition, because a view has just one superview and could be
    // missing from the visible header at that moment only.
    run(100ms);
    EXPECT_TRUE(title->window() && !title->isHidden());
}

TEST_F(StateNavigation, TheStackMayBecomeEmptyAndFillAgain) {
    show("A");
    // Unlike the pops to the root or by a block, a single pop may take the last screen.
    const auto a = navigation->popViewControllerAnimated(true);
    settle();
    EXPECT_EQ(diary->take(), "willPop A*, willShow nothing*, didShow nothing*, didPop A*");
    EXPECT_TRUE(navigation->view()->subviews().empty());
    EXPECT_EQ(navigation->popViewControllerAnimated(true), nullptr);
    EXPECT_EQ(push("B")->appearances, "([");
    EXPECT_TRUE(user.find("B"));
}

TEST_F(StateNavigation, WhoeverIsToldMayChangeTheStack) {
    show("A");
    // No cue has a star, as the pops below are not animated.
    for (const std::string cue : {"willPop C", "willShow A", "didPop C", "didShow A", "didPop B"}) {
        navigation->setViewControllers({make<StackScreen>("A"), make<StackScreen>("B"), make<StackScreen>("C")}, false);
        diary->cue = cue;
        diary->onCue = [&] { navigation->pushViewController(make<StackScreen>("X"), true); };
        // Both pops form one transition, so A is shown next and B never is.
        navigation->transitionWithBlock([&] {
            navigation->popViewControllerAnimated(false);
            navigation->popViewControllerAnimated(false);
        });
        settle();
        diary->cue = "";
        // At "willPop C" the push comes between the two pops, so the second pop takes X and leaves
        // AB. The other cues come after both pops, and X lands on A.
        EXPECT_EQ(stack(), cue == "willPop C" ? "AB" : "AX") << cue;
        // Whatever the moment, no view of a passed screen may be left, and the header lies above
        // the content.
        EXPECT_EQ(navigation->view()->subviews(), (Views{navigation->topController()->view(), header()})) << cue;
        EXPECT_EQ(navigation->childViewControllers(), navigation->viewControllers()) << cue;
    }
}

TEST_F(StateNavigation, AScreenThatPushesAsItIsPresentedHearsThatItHasGone) {
    StackWorld::show();
    for (const bool animated : {false, true}) {
        const auto first = make<StackScreen>("A"), second = make<StackScreen>("B");
        const auto presented = make<FUEUINavigationController>(first);
        first->onNotice = [&] {
            // Pushes just once, when the first mark has been written: the appearance has begun but
            // not ended.
            if (first->appearances == "(") presented->pushViewController(second, animated);
        };
        navigation->presentViewController(presented, true);
        settle();
        // The appearance of the first screen never ends, yet the screen must hear both halves of
        // its disappearance. The second gets a complete appearance.
        EXPECT_EQ(first->appearances, "(])");
        EXPECT_EQ(second->appearances, "([");
        navigation->dismissViewControllerAnimated(false);
    }
}

TEST_F(StateNavigation, WhatAScreenDoesNotBringStaysFromBelow) {
    const auto a = push("A");
    const auto transient = push("T", [](auto& screen) { screen.isTransient = true; });
    StackWorld::show();
    // T is transient and leaves the header to the screen below it, so the title is A's.
    EXPECT_EQ(header()->titleLabel()->text(), "A") << "though A has never shown";

    const auto bar = push("F", [](auto& screen) {
        screen.bringsView = false;
        screen.hasFooter = true;
    });
    // F brings just a footer, so the content is still T's. The order is content, footer, header,
    // from back to front.
    EXPECT_EQ(navigation->view()->subviews(), (Views{transient->view(), bar->footer, header()}));
    // 568 less 80 for the header and 44 for the footer is 444.
    EXPECT_EQ(transient->view()->frame(), CGRect(0, 80, 320, 444));
    EXPECT_EQ(transient->appearances, "([");

    ASSERT_TRUE(user.rotate(UIInterfaceOrientationLandscapeLeft));
    // Turned, the window is 320 high and the header 58: 320 - 58 - 44 = 218, and the footer starts
    // at 320 - 44 = 276.
    EXPECT_EQ(transient->view()->frame(), CGRect(0, 58, 568, 218));
    EXPECT_EQ(bar->footer->frame(), CGRect(0, 276, 568, 44));
    // Both screens contribute something visible, so both hear of the turn, but once each.
    EXPECT_EQ(bar->rotations, 1);
    EXPECT_EQ(transient->rotations, 1);
    EXPECT_FALSE(bar->isViewLoaded());
}

TEST_F(StateNavigation, TheContentMeetsTheHeaderAfterATurnOutOfSight) {
    show("A");
    // The presented controller covers the stack during the turn, so the new frames have to be
    // right once it is gone: 320 - 58 = 262.
    navigation->presentViewController(make<UIViewController>(), false);
    ASSERT_TRUE(user.rotate(UIInterfaceOrientationLandscapeLeft));
    navigation->dismissViewControllerAnimated(false);
    settle();
    EXPECT_EQ(navigation->topController()->view()->frame(), CGRect(0, 58, 568, 262));
}

TEST_F(StateNavigation, HeaderAndFooterHideAndTheViewportFollows) {
    StackWorld::show();
    const auto a = push("A", [](auto& screen) { screen.extends = screen.hasFooter = true; });
    // The viewport ends above the footer, 80 + 444 = 524, while the largest viewport counts the
    // footer's 44 as free.
    EXPECT_EQ(navigation->viewport(), CGRect(0, 80, 320, 444));
    EXPECT_EQ(navigation->maxViewport(), CGRect(0, 80, 320, 488));
    int completions = 0;
    // Two changes follow each other without a pause. Each calls its completion, even the one that
    // is overtaken.
    for (const bool hidden : {false, true, false}) navigation->setHeaderViewHidden(hidden, true, [&](bool) { ++completions; });
    settle();
    EXPECT_EQ(completions, 2) << "the first changed nothing";
    EXPECT_EQ(header()->superview(), navigation->view()) << "the later call wins";

    a->viewports.clear();
    navigation->setFooterViewHidden(true, false);
    // Exactly one notice, with the final viewport. The list was cleared first so that earlier ones
    // don't count.
    EXPECT_EQ(a->viewports, std::vector{CGRect(0, 80, 320, 488)});
    EXPECT_EQ(a->footer->superview(), nullptr);

    push("B");
    // A is not on top, so only its state takes note, and B keeps its header. The pop below then
    // brings A back with neither header nor footer.
    navigation->setHeaderViewHidden(true, *a, true);
    EXPECT_FALSE(navigation->headerViewHidden());
    navigation->popViewControllerAnimated(true);
    settle();
    EXPECT_EQ(navigation->view()->subviews(), Views{a->view()});
    EXPECT_EQ(navigation->viewport(), window->bounds());
}

TEST_F(StateNavigation, AnOverlayLeavesWithItsScreenUnlessItWantsToStay) {
    struct Staying : UIView, FUEUINavigationOverlayView {
        bool shouldBePreservedBetweenViewController(UIViewController&, UIViewController&) const override { return true; }
    };
    show("A");
    const auto plain = make<UIView>();
    const auto staying = make<Staying>();
    // The second rectangle is the content's area, and the overlay sits in its top left corner: at
    // 80 below the default header, at 50 below B's.
    const auto inCorner = [](const CGRect&, const CGRect& content) { return CGRect(content.origin(), {10, 10}); };
    navigation->addOverlayView(plain, inCorner);
    navigation->addOverlayView(staying, inCorner);
    EXPECT_EQ(plain->frame().y, 80);

    push("B", [](auto& screen) { screen.headerType = FUEUINavigationHeaderViewTypeCustom; });
    EXPECT_FALSE(plain->window());
    EXPECT_TRUE(staying->window());
    EXPECT_EQ(staying->frame().y, 50);
    navigation->popViewControllerAnimated(true);
    settle();
    // The overlay went out of sight with A's state and returns with it, fully opaque again.
    EXPECT_TRUE(plain->window());
    EXPECT_EQ(plain->alpha(), 1);
    navigation->removeOverlayView(plain);
    EXPECT_FALSE(plain->window());
}

TEST_F(StateNavigation, AScreenThatIsPassedOverLeavesNothingBehind) {
    show("A");
    // B is pushed and covered within one transition, so it never shows. Its overlay and the hiding
    // of its header must not reach C.
    navigation->transitionWithBlock([&] {
        navigation->pushViewController(make<StackScreen>("B"), true);
        navigation->addOverlayView(make<UIView>(), nullptr);
        for (const bool hidden : {true, false}) navigation->setHeaderViewHidden(hidden, false);
        navigation->pushViewController(make<StackScreen>("C"), true);
    });
    settle();
    EXPECT_EQ(navigation->view()->subviews(), (Views{navigation->topController()->view(), header()}));
}

TEST_F(StateNavigation, StatusBarOrientationsAndSizeComeFromTheScreens) {
    show("A");
    push("B", [](auto& screen) {
        screen.statusBar = UIStatusBarStyleLightContent;
        screen.orientations = UIInterfaceOrientationMaskPortrait;
        screen.hasFooter = true;
        screen.setPreferredContentSize({200, 100});
    });
    EXPECT_EQ(UIScreen::mainScreen().statusBarStyle(), UIStatusBarStyleLightContent);
    // 100 from the screen, 80 for the header and 44 for the footer. The width stays as asked for.
    EXPECT_EQ(navigation->preferredContentSize(), (CGSize{200, 224}));
    push("C");
    EXPECT_EQ(UIScreen::mainScreen().statusBarStyle(), UIStatusBarStyleDefault);
    // C would allow the turn, but B below it allows portrait only, and all screens on the stack
    // have a say.
    EXPECT_FALSE(user.rotate(UIInterfaceOrientationLandscapeLeft));
    // Now B and D have no orientation in common, so the top screen decides, and the push itself
    // turns the interface: the header is 568 wide.
    push("D", [](auto& screen) { screen.orientations = UIInterfaceOrientationMaskLandscape; });
    EXPECT_EQ(navigation->supportedInterfaceOrientations(), UIInterfaceOrientationMaskLandscape);
    EXPECT_EQ(header()->frame(), CGRect(0, 0, 568, 58));
}

TEST(StateNavigationLife, ItMayGoInTheMiddleOfATransition) {
    StackWorld world;
    auto navigation = make<FUEUINavigationController>(make<StackScreen>("A"));
    world.window->setRootViewController(navigation);
    for (const char* name : {"B", "C"}) navigation->pushViewController(make<StackScreen>(name), true);
    // Weak, so that the test doesn't keep alive what it wants to see go.
    const std::weak_ptr<UIViewController> top = navigation->topController();
    world.run(100ms);
    // Together with the new root this drops the owners while animations are still running. Their
    // callbacks must not keep the screens alive.
    navigation = nullptr;
    world.window->setRootViewController(make<UIViewController>());
    world.settle();
    EXPECT_TRUE(top.expired());
}

/// Asks for anything at any time, and keeps its own account of the stack.
class RestlessCaller {
public:
    RestlessCaller(StackWorld& world, int seed) : world_(world), navigation_(*world.navigation), random_(unsigned(seed)) {}

    // Screens that live longer still hold the notice handler with its `this`. At 0 the handler
    // returns before it uses it.
    ~RestlessCaller() { *noticesUntilPush_ = 0; }

    // Out of twelve equal chances, three push, two pop, and one each goes to the rest. `stack` is
    // changed before the controller is called, because a screen may push from within that call,
    // and this push has to come on top in both.
    void act() {
        const bool animated = pick(4) > 0;
        switch (pick(12)) {
            case 0:
            case 1:
            case 2:
                return push(animated);
            case 3:
            case 4:
                // Popping an empty stack is allowed and changes nothing on either side.
                if (!stack.empty()) stack.pop_back();
                navigation_.popViewControllerAnimated(animated);
                return;
            case 5:
                // Keeps the lowest one to three screens, and never makes the stack longer.
                stack.resize(std::min(stack.size(), pick(3) + 1));
                if (!stack.empty()) navigation_.popToViewController(*stack.back(), animated);
                return;
            case 6:
                stack.clear();
                // Up to three screens, none of them twice. None at all empties the stack.
                for (size_t count = pick(4); count > 0; --count) stack.push_back(anyScreenBeside(stack));
                return navigation_.setViewControllers(stack, animated);
            case 7:
                return navigation_.transitionWithBlock([&] {
                    // Up to two more actions in one transition, which may themselves open another.
                    for (size_t count = pick(3); count > 0; --count) act();
                });
            case 8:
                return navigation_.setHeaderViewHidden(pick(2), animated);
            case 9:
                return setCovered(!isCovered_, animated);
            // One of the next one to six notices, whichever screen gets it, will push another
            // screen from within.
            case 10:
                *noticesUntilPush_ = 1 + pick(6);
                return;
            default:
                UIScreen::mainScreen().rotate(UIInterfaceOrientation(1 + pick(4)));
        }
    }
    void setCovered(bool covered, bool animated) {
        // Does nothing if it is already so, which lets the test uncover at the end of a round
        // without asking.
        if (std::exchange(isCovered_, covered) == covered) return;
        if (covered)
            navigation_.presentViewController(make<UIViewController>(), animated);
        else
            navigation_.dismissViewControllerAnimated(animated);
    }
    // From nothing to 498 ms, and often nothing, so the next action may fall on the start, the
    // middle or the end of an animation.
    void wait() { world_.run(pick(3) * pick(250) * 1ms); }

    // `stack` is what the controller should hold, and `screens` has every screen made so far, for
    // use again and for the final checks.
    Screens stack;
    std::vector<std::shared_ptr<StackScreen>> screens;

private:
    void push(bool animated) {
        // A copy and not a reference, as a push from within the next call may move the elements of
        // `stack`.
        const auto screen = stack.emplace_back(anyScreenBeside(stack));
        navigation_.pushViewController(screen, animated);
    }
    // From 0 to `count` - 1, so `count` must not be 0. The same seed gives the same run.
    size_t pick(size_t count) { return random_() % count; }
    FUEUIViewController::TransitionType anyType() { return pick(2) ? std::nullopt : std::optional(FUEUINavigationTransitionType(pick(6))); }
    std::shared_ptr<UIViewController> anyScreenBeside(const Screens& taken) {
        // Only the first twelve screens can be used again, and only if not taken. With three made
        // so far, nine of the twelve numbers give a new one.
        if (const size_t old = pick(12); old < screens.size() && std::count(taken.begin(), taken.end(), screens[old]) == 0)
            return screens[old];
        // The title is the screen's number, so no two headers have the same text.
        const auto screen = screens.emplace_back(make<StackScreen>(std::to_string(screens.size())));
        screen->bringsView = pick(8) > 0;
        screen->isTransient = pick(8) == 0;
        screen->extends = pick(4) == 0;
        screen->floats = pick(6) == 0;
        screen->hasFooter = pick(3) == 0;
        if (pick(3) == 0) screen->headerType = FUEUINavigationHeaderViewType(pick(3));
        screen->viewMoves = anyType();
        screen->headerMoves = anyType();
        screen->footerMoves = anyType();
        if (pick(3) == 0) screen->navigationItem()->titleView = make<UIView>(CGRect(0, 0, 50, 20));
        screen->onNotice = [this, left = noticesUntilPush_] {
            // All screens count down together. The one that reaches 0 pushes, and the counter then
            // rests at 0 until it is set again.
            if (*left > 0 && --*left == 0) push(pick(2));
        };
        return screen;
    }

    StackWorld& world_;
    FUEUINavigationController& navigation_;
    std::mt19937 random_;
    const std::shared_ptr<size_t> noticesUntilPush_ = std::make_shared<size_t>(0);  // the screens outlive this
    bool isCovered_ = false;
};

void expectOnlyTheTopStateToShow(FUEUINavigationController& navigation) {
    std::map<std::shared_ptr<UIView>, CGRect> places;
    if (const auto state = navigation.topState()) {
        places[state->view()] = state->frameForView();
        places[state->footerView()] = state->frameForFooterView();
        if (!state->isHeaderViewHidden()) places[state->headerView()] = state->frameForHeaderView();
        // A state without a view or a footer has put its frame under the null key.
        places.erase(nullptr);
    }
    // The same number, and each view among the expected ones, means that nothing is missing and
    // nothing is left over.
    ASSERT_EQ(navigation.view()->subviews().size(), places.size());
    for (const auto& view : navigation.view()->subviews()) {
        ASSERT_TRUE(places.contains(view)) << view->description();
        EXPECT_NEAR(view->frame().x, places[view].x, 1e-3);
        EXPECT_NEAR(view->frame().y, places[view].y, 1e-3);
        EXPECT_NEAR(view->frame().width, places[view].width, 1e-3);
        EXPECT_NEAR(view->frame().height, places[view].height, 1e-3);
        // An animation that was cut short could leave its alpha or transform behind.
        EXPECT_EQ(view->alpha(), 1);
        EXPECT_EQ(view->transform(), CGAffineTransform());
    }
    EXPECT_TRUE(navigation.view()->isUserInteractionEnabled());

    const auto header = std::dynamic_pointer_cast<FUEUINavigationHeaderView>(navigation.headerView());
    // What follows holds for the default header only. Of a custom one just the place is checked.
    if (!header || navigation.headerViewHidden()) return;
    // The header may come from a screen below the top one, so title and buttons are compared with
    // the screen that brought it.
    const auto owner = navigation.topState()->headerControllerWrapper->viewController();
    EXPECT_EQ(header->titleLabel()->text(), owner->title());
    const auto titleView = owner->navigationItem()->titleView.get();
    const UIView& title = titleView ? *titleView : *header->titleLabel();
    EXPECT_TRUE(title.alpha() == 1 && !title.isHidden() && title.isDescendantOfView(header.get())) << title.description();
    EXPECT_EQ(header->backgroundView()->isHidden(), header->showsHorizontalMargins());
    EXPECT_EQ(header->interfaceOrientation(), UIScreen::mainScreen().orientation());
    EXPECT_EQ(header->leftBarButtons().empty(), owner == navigation.viewControllers().front()) << "the back button";
}

// "gone" takes whole rounds such as "([])" or "(])", and also no mark at all. "there" wants an
// appearance that has ended after them, such as "([" or, after a change of mind, "(]([".
TEST(StateNavigationLife, WhateverIsAskedForAtWhateverTimeItEndsInOrder) {
    const std::string whole = R"((\(\[?\](\(\[?\])*\))*)";  // a presentation over it may take an appearance back
    const std::regex gone(whole), there(whole + R"(\((\[?\]\()*\[)");
    for (int seed = 0; seed < seeds(200) && !HasFailure(); ++seed) {
        StackWorld world(seed);
        FUEUINavigationController& navigation = *world.navigation;
        RestlessCaller caller(world, seed);
        world.show();
        for (int round = 0; round < 4; ++round) {
            for (int step = 0; step < 6; ++step) {
                caller.act();
                // Asked at once, without waiting: the stack changes with the call, and only the
                // views follow later.
                ASSERT_EQ(navigation.viewControllers(), caller.stack);
                caller.wait();
            }
            // The checks below need the stack in sight, so a covering controller has to go first.
            caller.setCovered(false, true);
            world.settle();
            expectOnlyTheTopStateToShow(navigation);
            for (const auto& screen : caller.screens) {
                // The one that shows is the screen whose view is used, which need not be the top
                // one.
                const bool shows = navigation.topState() && navigation.topState()->contentController() == screen;
                EXPECT_TRUE(std::regex_match(screen->appearances, shows ? there : gone)) << screen->appearances;
                EXPECT_EQ(screen->parentViewController() != nullptr, navigation.isOnStack(*screen));
                EXPECT_FALSE(screen->isMovingToParentViewController() || screen->isMovingFromParentViewController());
                EXPECT_EQ(screen->unansweredPushes, 0);
                EXPECT_EQ(screen->unansweredPops, 0);
            }
        }
        const std::vector<std::weak_ptr<StackScreen>> watched(caller.screens.begin(), caller.screens.end());
        // Now only the screens on the stack may have an owner. Any more alive would mean that a
        // finished transition still holds one.
        caller.screens.clear();
        const auto alive = std::count_if(watched.begin(), watched.end(), [](const auto& screen) { return !screen.expired(); });
        EXPECT_EQ(size_t(alive), caller.stack.size());
    }
}

}  // namespace
}  // namespace dulm
