/*
 * Checks how view controllers load, come, go, turn and show others over themselves, by writing
 * down each call they get and comparing the list with the expected one. Most tests use a fixture
 * that puts one recording controller into a visible window; the test then asks for something and
 * lets simulated time pass. Nothing animated ends until the world runs, so a comparison before a
 * run sees the start of a transition and one after it sees the end. Reading the list empties it,
 * so a comparison covers just what happened since the last reading.
 */
#include "platform/ui/view_controller.h"
#include "platform/ui/controls/activity_indicator_view.h"

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"
#include "platform/system/notification_center.h"
#include "platform/ui/presentation/alert_controller.h"
#include "platform/ui/presentation/alert_view.h"
#include "platform/ui/presentation/presentation_controller.h"
#include "platform/ui/presentation/transition_runner.h"
#include "platform/ui/testing/user.h"
#include "platform/ui/text_field.h"

namespace dulm {

using Calls = std::vector<std::string>;

// Writes what it is told into a list shared with the other controllers of the test, so that the
// order between controllers can be checked, too. The list is held by reference and has to outlive
// the controller. An animated call gets " slowly" at its end, which makes "other comes" and "other
// comes slowly" different entries.
struct Screen : UIViewController {
    Screen(std::string name, Calls& calls) : name(std::move(name)), calls(calls) {}
    void note(const std::string& call, bool animated) { calls.push_back(name + " " + call + (animated ? " slowly" : "")); }
    void viewDidLoad() override { calls.push_back(name + " loads"); }
    void viewWillAppear(bool animated) override { note("comes", animated); }
    void viewDidAppear(bool animated) override { note("is there", animated); }
    void viewWillDisappear(bool animated) override { note("goes", animated); }
    void viewDidDisappear(bool animated) override { note("is gone", animated); }
    void viewWillTransitionToSize(CGSize size, UIViewControllerTransitionCoordinator& coordinator) override {
        calls.push_back(name + " gets " + std::to_string(int(size.width)));
        // The block to animate is empty; just the completion counts here. So "has turned" is noted
        // when the transition is over, not when the new size is announced.
        coordinator.animateAlongsideTransition({}, [this](auto&) { calls.push_back(name + " has turned"); });
    }
    unsigned supportedInterfaceOrientations() const override { return orientations; }
    bool prefersStatusBarHidden() const override { return hidesStatusBar; }
    std::string name;
    Calls& calls;
    unsigned orientations = UIInterfaceOrientationMaskAll;
    bool hidesStatusBar = false;
};

// Starts with the root's view on the screen, so the list already holds the root's first three
// calls when a test begins. Tests that don't care for these throw them away with `told()`.
struct Controllers : testing::Test {
    Controllers() {
        window->setRootViewController(root);
        window->makeKeyAndVisible();
    }
    // Hands out the list and leaves an empty one behind, so no call is compared twice.
    Calls told() { return std::exchange(calls, {}); }
    // The order of the members matters: the world is made before the window and the controllers
    // and goes after them, and `calls` exists before the two screens that take a reference to it.
    SimulatedWorld world;
    Calls calls;
    std::shared_ptr<UIWindow> window = make<UIWindow>();
    std::shared_ptr<Screen> root = make<Screen>("root", calls), other = make<Screen>("other", calls);
};

TEST_F(Controllers, LoadOnceAndComeWithTheirView) {
    EXPECT_EQ(told(), (Calls{"root loads", "root comes", "root is there"}));
    // Becoming a child neither loads the view nor brings it on the screen; its view joining one
    // that is in a window does both.
    root->addChildViewController(other);
    EXPECT_EQ(told(), Calls());
    root->view()->addSubview(other->view());
    EXPECT_EQ(told(), (Calls{"other loads", "other comes", "other is there"}));
    window->setHidden(true);
    EXPECT_EQ(other->parentViewController(), root);
    other->removeFromParentViewController();
    EXPECT_EQ(other->parentViewController(), nullptr);
}

TEST_F(Controllers, ShowOthersOverThemselves) {
    told();
    other->hidesStatusBar = true;
    root->presentViewController(other, true, [&] { calls.push_back("presented"); });
    // All this is told within the call to present: the view is loaded first, then the covered
    // controller goes before the new one comes. The "is gone" and "is there" calls need time to
    // pass.
    EXPECT_EQ(told(), (Calls{"other loads", "root goes slowly", "other comes slowly"}));
    bool along = false;
    // The coordinator exists because the root is in the middle of a transition. The block runs
    // before the call returns, so `along` can be checked without running the world.
    EXPECT_TRUE(root->transitionCoordinator()->animateAlongsideTransition([&](auto&) { along = true; }));
    EXPECT_TRUE(along);
    other->dismissViewControllerAnimated(true, [&] { calls.push_back("dismissed"); });  // waits for the end of the first
    // Long enough for the first transition to end and the waiting dismissal to begin, but not for
    // that to end. The completion "presented" comes before the first call of the dismissal.
    world.run(401ms);
    EXPECT_EQ(told(), (Calls{"root is gone slowly", "other is there slowly", "presented", "other goes slowly", "root comes slowly"}));
    // While `other` is still on its way out, it keeps deciding on the status bar; the root gets
    // its say at the end of the second run.
    EXPECT_TRUE(UIScreen::mainScreen().isStatusBarHidden());
    world.run(401ms);
    EXPECT_EQ(told(), (Calls{"other is gone slowly", "root is there slowly", "dismissed"}));
    EXPECT_FALSE(UIScreen::mainScreen().isStatusBarHidden());
    EXPECT_EQ(root->presentedViewController(), nullptr);
    EXPECT_EQ(root->view()->window(), window);
}

TEST_F(Controllers, OverAnotherDecideOnTheStatusBarWhereTheyWantTo) {
    other->hidesStatusBar = true;
    // With this style the root's view stays in place, so the flag alone decides whether `other` is
    // asked about the status bar. Nothing is animated, so each step can be checked without letting
    // time pass.
    other->setModalPresentationStyle(UIModalPresentationCustom);
    for (const bool wantsTo : {false, true}) {
        other->modalPresentationCapturesStatusBarAppearance = wantsTo;
        root->presentViewController(other, false);
        EXPECT_EQ(UIScreen::mainScreen().isStatusBarHidden(), wantsTo);
        other->dismissViewControllerAnimated(false);
        EXPECT_FALSE(UIScreen::mainScreen().isStatusBarHidden());
    }
}

TEST_F(Controllers, MayComeInTheirOwnWay) {
    // Puts the view into the container but doesn't complete the transition by itself. It keeps the
    // context instead, so that the test chooses when the transition ends and whether it was
    // completed.
    struct Animator : UIViewControllerAnimatedTransitioning, UIViewControllerTransitioningDelegate, std::enable_shared_from_this<Animator> {
        explicit Animator(Calls& calls) : calls(calls) {}
        UITransitionAnimator animationControllerForPresentedController(UIViewController&, UIViewController&, UIViewController&) override {
            return shared_from_this();
        }
        double transitionDuration(UIViewControllerContextTransitioning&) override { return 1; }
        void animateTransition(const std::shared_ptr<UIViewControllerContextTransitioning>& now) override {
            context = now;
            context->containerView()->addSubview(context->viewForKey(UITransitionContextToKey));
        }
        void animationEnded(bool completed) override { calls.push_back(completed ? "ended" : "called off"); }
        Calls& calls;
        std::shared_ptr<UIViewControllerContextTransitioning> context;
    };
    // The controller holds its delegate weakly, so this variable has to keep the animator alive
    // through both presentations.
    const auto animator = std::make_shared<Animator>(calls);
    other->transitioningDelegate = animator;
    other->setModalPresentationStyle(UIModalPresentationCustom);
    root->presentViewController(other, true);
    told();
    animator->context->completeTransition(false);
    // Since `other` had been told that it comes, calling off takes it through both calls of
    // leaving. The root hears nothing, because with the custom style it never left the screen.
    EXPECT_EQ(told(), (Calls{"other goes slowly", "other is gone slowly", "called off"}));
    EXPECT_EQ(other->view()->window(), nullptr);
    root->presentViewController(other, true);
    told();
    animator->context->completeTransition(true);
    // Completing a second time must change nothing: "is there" and "ended" are expected once each.
    animator->context->completeTransition(true);
    EXPECT_EQ(told(), (Calls{"other is there slowly", "ended"}));
    EXPECT_NE(root->view()->window(), nullptr);  // still to be seen behind it
    // The animator owns the context through a shared pointer; letting go of it here rules out that
    // the two keep each other alive.
    animator->context = nullptr;
}

// One object is both the delegate that chooses the animation and the interactor that drives it, so
// a test moves the transition through the same pointer that it set as delegate.
struct LedByFinger : UIPercentDrivenInteractiveTransition, UIViewControllerTransitioningDelegate {
    /// Between the right edge and the middle.
    static UITransitionAnimator sliding(UITransitionContextKey key, double from, double to) {
        // The frame has the size of the phone's screen, 375 by 667, so an x of 400 lies wholly
        // beyond the right edge and 0 covers the screen.
        const auto move = [key](auto& context, double x) { context.viewForKey(key)->setFrame({x, 0, 375, 667}); };
        const auto before = [=](auto& context) {
            context.containerView()->addSubview(context.viewForKey(key));
            move(context, from);
        };
        // The blocks run after `sliding` has returned, so they capture `move`, `from`, `to` and
        // `key` by value.
        return std::make_shared<BlockAnimator>(1, 0, before, [=](auto& context) { move(context, to); });
    }
    UITransitionAnimator animationControllerForPresentedController(UIViewController&, UIViewController&, UIViewController&) override {
        return sliding(UITransitionContextToKey, 400, 0);
    }
    UITransitionAnimator animationControllerForDismissedController(UIViewController&) override {
        return sliding(UITransitionContextFromKey, 0, 400);
    }
    UITransitionInteractor interactionControllerForPresentation(const UITransitionAnimator&) override { return strong(this); }
    UITransitionInteractor interactionControllerForDismissal(const UITransitionAnimator&) override { return strong(this); }
};

TEST_F(Controllers, ComeAndGoAfterAFinger) {
    const auto finger = make<LedByFinger>();
    other->transitioningDelegate = finger;
    // Loads the view beforehand. The first round empties the list before it presents, so "other
    // loads" doesn't get into its expected calls.
    other->view();
    const struct {
        bool presents, finishes;
        Calls calls;
    } steps[] = {
        {true, false, {"root goes", "other comes", "other goes", "root comes", "other is gone", "root is there"}},
        {true, true, {"root goes", "other comes", "root is gone", "other is there"}},
        {false, false, {"other goes", "root comes", "root goes", "other comes", "root is gone", "other is there"}},
        {false, true, {"other goes", "root comes", "other is gone", "root is there"}},
    };
    // Each step starts from what the one before left behind, so their order counts: the first is
    // called off and leaves the root, the second presents, the third fails to dismiss, and the
    // fourth succeeds. The binding copies the step, as `expected` is changed below.
    for (auto [presents, finishes, expected] : steps) {
        told();
        if (presents)
            root->presentViewController(other, true);
        else
            root->dismissViewControllerAnimated(true);
        finger->updateInteractiveTransition(0.25);
        // The animation would take one second, but the finger has stopped at a quarter, and there
        // it has to stay however much time passes.
        world.run(5s);
        // A quarter of the way from 400 to 0 is 300 when presenting, and from 0 to 400 it is 100
        // when dismissing.
        EXPECT_NEAR(other->view()->layer()->presentationLayer()->frame().x, presents ? 300 : 100, 0.1);
        if (finishes)
            finger->finishInteractiveTransition();
        else
            finger->cancelInteractiveTransition();
        world.run(1s);
        for (auto& call : expected) call += " slowly";
        EXPECT_EQ(told(), expected);
        // A finished presentation and a dismissal that was called off both leave `other` in front;
        // the remaining two cases leave the root.
        const auto front = presents == finishes ? other : root;
        EXPECT_EQ(front->view()->layer()->presentationLayer()->frame(), window->bounds());
        EXPECT_EQ(window->hitTest({9, 99}, nullptr), front->view());
        // One subview means that the covered view is out of the window and that nothing of the
        // transition stays behind to catch touches.
        EXPECT_EQ(window->subviews().size(), 1u);
        EXPECT_EQ(root->presentedViewController() == other, front == other);
    }
}

TEST_F(Controllers, NeverShowTheEndOfATransitionThatIsCalledOff) {
    const auto finger = make<LedByFinger>();
    other->transitioningDelegate = finger;
    root->presentViewController(other, true);
    finger->updateInteractiveTransition(0.25);
    finger->cancelInteractiveTransition();
    // Starts where the view starts, beyond the right edge. The finger brought it to 400 - 0.25 *
    // 400 = 300, and from there it may only go back to the right, so a smaller value would mean
    // that a frame showed it nearer to its end position. The limit of 299 leaves room for
    // rounding.
    double leftmost = 400;
    // Looks at the position with each frame for one second and then stops itself. Checking after
    // the run alone would miss a single wrong frame. The view counts only while it is in a window.
    make<CADisplayLink>([&, until = CACurrentMediaTime() + 1](CADisplayLink& link) {
        if (other->view()->window()) leftmost = std::min(leftmost, other->view()->layer()->presentationLayer()->frame().x);
        if (link.timestamp() > until) link.invalidate();
    })->start();
    world.run(2s);
    EXPECT_GT(leftmost, 299);
    EXPECT_EQ(root->presentedViewController(), nullptr);
}

TEST_F(Controllers, MayPresentOrLeaveWhileTheyLoad) {
    // Calls `act` from `viewDidLoad` without checking it, so it has to be set before anything asks
    // for the view.
    struct Hasty : UIViewController {
        void viewDidLoad() override { act(); }
        Job act;
    };
    const auto asking = make<Hasty>(), leaving = make<Hasty>();
    // Captured by reference, as a copy of the pointer inside its own `act` would make the
    // controller keep itself alive.
    asking->act = [&] { asking->presentViewController(other, true); };
    // The dismissal is asked for while the presentation of this same controller is just being set
    // up. It has to take effect all the same, leaving nothing but the root's view.
    leaving->act = [&] { leaving->dismissViewControllerAnimated(true); };
    root->presentViewController(leaving, true);
    world.run(1s);
    EXPECT_EQ(window->subviews(), std::vector{root->view()});
    root->presentViewController(asking, true);
    world.run(1s);
    EXPECT_EQ(asking->presentedViewController(), other);
}

TEST_F(Controllers, DoNotComeBackOnTheWayOut) {
    const auto third = make<Screen>("third", calls);
    root->presentViewController(other, false);
    other->presentViewController(third, false);
    told();
    root->dismissViewControllerAnimated(true);
    world.run(1s);
    // Nothing is said of `other`: it was gone when `third` covered it, and it must not come back
    // for a moment while the whole chain is closed. The animation belongs to the root's return,
    // and `third` is told without one.
    EXPECT_EQ(told(), (Calls{"third goes", "third is gone", "root comes slowly", "root is there slowly"}));
}

TEST_F(Controllers, TakeWhatTheyPresentAlongWhenTheWindowGetsAnotherRoot) {
    const auto finger = make<LedByFinger>();
    const auto third = make<Screen>("third", calls), next = make<Screen>("next", calls);
    root->presentViewController(other, false);
    told();
    window->setHidden(true);
    window->setHidden(false);
    // Hiding a window and showing it again tells its controllers nothing.
    EXPECT_EQ(told(), Calls());
    third->transitioningDelegate = finger;
    // Led by a finger that never moves or lets go, this presentation is still under way when the
    // root is replaced.
    other->presentViewController(third, true);
    window->setRootViewController(next);
    world.run(2s);
    EXPECT_EQ(window->subviews(), std::vector{next->view()});
    EXPECT_EQ(root->presentedViewController(), nullptr);
    // The count compares whole entries, so this is the call without " slowly", and it has to come
    // exactly once although a transition was cut off. The touch after it must find a view, so
    // nothing left over may block the screen.
    EXPECT_EQ(std::count(calls.begin(), calls.end(), "third is gone"), 1);
    EXPECT_NE(UITouchScreen::current().down(CGPoint{9, 99}), nullptr);
}

TEST_F(Controllers, OfTheKeyWindowDecideOnStatusBarAndOrientation) {
    User().rotate(UIInterfaceOrientationLandscapeLeft);
    other->hidesStatusBar = true;
    // The phone has been turned already, but the window that becomes key has a root that allows
    // only portrait, so its view is 375 wide and not 667.
    other->orientations = UIInterfaceOrientationMaskPortrait;
    const auto above = make<UIWindow>();
    above->setRootViewController(other);
    above->makeKeyAndVisible();
    EXPECT_TRUE(UIScreen::mainScreen().isStatusBarHidden());
    EXPECT_EQ(other->view()->frame().width, 375);
    // With the upper window hidden, the fixture's root decides again: it shows the status bar and
    // allows landscape, so its view is 667 wide.
    above->setHidden(true);
    EXPECT_FALSE(UIScreen::mainScreen().isStatusBarHidden());
    EXPECT_EQ(root->view()->frame().width, 667);
}

TEST_F(Controllers, AskInFrontOfNoKeyboard) {
    const auto field = make<UITextField>(CGRect(0, 50, 200, 30));
    root->view()->addSubview(field);
    // The field is being edited when the sheet comes, and the sheet's button must still be
    // reachable by a tap.
    field->becomeFirstResponder();
    const auto sheet = make<UIAlertController>("Sure?", "", UIAlertControllerStyleActionSheet);
    sheet->addAction({"No", UIAlertActionStyleCancel, {}});
    root->presentViewController(sheet, true);
    world.run(1s);
    EXPECT_TRUE(User().tap("No"));
    world.run(1s);
    EXPECT_EQ(root->presentedViewController(), nullptr);
}

TEST_F(Controllers, TurnWithThePhone) {
    told();
    User user;
    EXPECT_TRUE(user.rotate(UIInterfaceOrientationLandscapeLeft));
    // The width announced is the new one. The completion belongs to the same turn and has been
    // told by the time `rotate` returns.
    EXPECT_EQ(told(), (Calls{"root gets 667", "root has turned"}));
    EXPECT_EQ(root->view()->frame(), CGRect(0, 0, 667, 375));
    root->orientations = UIInterfaceOrientationMaskLandscape;
    // `rotate` tells whether the screen followed the phone. With portrait not allowed it stays as
    // it is, and so does the view.
    EXPECT_FALSE(user.rotate(UIInterfaceOrientationPortrait));
    EXPECT_EQ(root->view()->frame().width, 667);
}

TEST_F(Controllers, CloseOnlyWhatWasAskedForHoweverOften) {
    const auto third = make<Screen>("third", calls), fourth = make<Screen>("fourth", calls);
    root->presentViewController(other, true);
    other->presentViewController(third, true);  // waits
    world.run(1s);
    int completions = 0;
    // The second call comes while `third` is already leaving. It must not close `other` in its
    // place, yet its completion has to be called as well.
    for (int i = 0; i < 2; ++i) third->dismissViewControllerAnimated(true, [&] { ++completions; });
    EXPECT_TRUE(third->isBeingDismissed());
    // Can't begin before `third` has gone, as `other` still presents that one.
    other->presentViewController(fourth, true);  // waits, too
    world.run(2s);
    EXPECT_EQ(completions, 2);
    EXPECT_EQ(root->presentedViewController(), other);
    EXPECT_EQ(other->presentedViewController(), fourth);
    // Asked of the root, this closes `other` together with `fourth` above it.
    root->dismissViewControllerAnimated(true);
    world.run(1s);
    EXPECT_EQ(window->subviews(), std::vector{root->view()});
}

// Runs short scripts of presenting and dismissing and checks which controller is left. In "A aBa",
// A comes and rests, is asked to go, B is asked for, and the last "a" is meant for A, which is
// leaving already, so B stays.
TEST_F(Controllers, ComeAndGoInTheOrderOfTheCalls) {
    // "A": the root presents it; "a": it dismisses itself; "-": the root dismisses; " ": all comes to rest.
    const std::pair<std::string, std::string> cases[] = {{"A-B", "B"},  {"AaA", "A"},   {"A-B-", ""},     {"AaBb", ""},  {"A -Bb", ""},
                                                         {"A -B-", ""}, {"A aBa", "B"}, {"AaBbAaB", "B"}, {"A-B-A-", ""}};
    for (const bool animated : {true, false})
        for (auto& [steps, left] : cases) {
            const std::map<int, std::shared_ptr<Screen>> screens{{'A', make<Screen>("A", calls)}, {'B', make<Screen>("B", calls)}};
            int open = 0;
            for (size_t i = 0; i < steps.size(); ++i) {
                const char step = steps[i];
                // Even in the round without animation, the first step and those after a rest are
                // animated. Otherwise each would be over at once, and the steps behind it would
                // find no transition to wait for. In "A-B", A moves, while "-" and "B" are asked
                // for without animation.
                const bool moves = animated || i == 0 || steps[i - 1] == ' ';
                // Counted before the call, since a completion may run inside it. Zero at the end
                // means that as many completions ran as steps were asked for, including those of
                // steps that had nothing left to do.
                open += step != ' ';
                if (step == ' ')
                    world.run(1s);
                else if (std::isupper(step))
                    root->presentViewController(screens.at(step), moves, [&] { --open; });
                else
                    (step == '-' ? root : screens.at(std::toupper(step)))->dismissViewControllerAnimated(moves, [&] { --open; });
            }
            world.run(5s);
            EXPECT_EQ(root->presentedViewController(), left.empty() ? nullptr : screens.at(left[0])) << steps;
            EXPECT_EQ(open, 0) << steps;
            // The root is used again for the next script, which has to start with nothing over it.
            root->dismissViewControllerAnimated(false);
        }
}

TEST_F(Controllers, HearThatTheyAreThereThoughCoveredForAMomentOnTheWay) {
    const auto next = make<Screen>("next", calls);
    root->addChildViewController(other);
    root->addChildViewController(next);
    root->view()->addSubview(other->view());
    root->transitionFromViewController(other, next, 1, 0, [&] { next->view()->setAlpha(0.5); });
    root->presentViewController(make<UIViewController>(), false);
    // The root is covered now while its children are still changing places. What was told up to
    // here doesn't matter, only what comes when the root is uncovered.
    told();
    root->dismissViewControllerAnimated(false);
    world.run(2s);
    // `next` comes along with the root, but is there only when its own transition ends, and that
    // one is animated. `other` was on its way out and isn't told that it comes back.
    EXPECT_EQ(told(), (Calls{"root comes", "next comes", "root is there", "next is there slowly"}));
}

TEST_F(Controllers, TurnInOrderAlsoWhenCoveredOrInsideAnother) {
    // Notes the interface orientation that holds at the moment of each call, which shows on which
    // side of the change the call comes.
    struct Child : UIViewController {
        explicit Child(Calls& calls) : calls(calls) {}
        void willRotateToInterfaceOrientation(UIInterfaceOrientation, double) override { note("will"); }
        void willAnimateRotationToInterfaceOrientation(UIInterfaceOrientation, double) override {
            note("animate");
            view()->addSubview(spinner);
            spinner->startAnimating();  // as a row does that is laid out anew
        }
        void didRotateFromInterfaceOrientation(UIInterfaceOrientation) override { note("did"); }
        void note(const std::string& call) { calls.push_back(call + " " + std::to_string(interfaceOrientation())); }
        const std::shared_ptr<UIActivityIndicatorView> spinner = make<UIActivityIndicatorView>(UIActivityIndicatorViewStyleGray);
        Calls& calls;
    };
    // A list of its own, so that the calls of the root and `other` don't mix with those of the
    // child.
    Calls order;
    const auto child = make<Child>(order);
    root->addChildViewController(child);
    root->view()->addSubview(child->view());
    root->presentViewController(other, false);
    for (auto name : {UIApplicationWillChangeStatusBarOrientationNotification, UIApplicationWillChangeStatusBarFrameNotification,
                      UIApplicationDidChangeStatusBarOrientationNotification})
        NSNotificationCenter::defaultCenter().addObserver(child.get(), name, nullptr, [&](auto&) { child->note("notice"); });
    User().rotate(UIInterfaceOrientationLandscapeLeft);
    // 1 is portrait and 4 is landscape left. The two notices that announce the change still see
    // the old orientation, while the animation and the last notice see the new one. The child
    // hears it all through the root, although `other` covers them.
    EXPECT_EQ(order, (Calls{"will 1", "notice 1", "notice 1", "animate 4", "notice 4", "did 4"}));
    EXPECT_EQ(other->view()->frame().width, 667);
    other->dismissViewControllerAnimated(false);
    // Covered during the turn, the root must have the new size when it shows again.
    EXPECT_EQ(root->view()->frame(), CGRect(0, 0, 667, 375));

    other->orientations = UIInterfaceOrientationMaskPortrait;
    root->presentViewController(other, false);
    // Presenting a controller that allows only portrait turns the screen back, though the phone
    // hasn't moved.
    EXPECT_EQ(other->view()->frame().width, 375);
}

TEST_F(Controllers, ChangeOneChildForAnother) {
    const auto next = make<Screen>("next", calls);
    root->addChildViewController(other);
    root->addChildViewController(next);
    root->view()->addSubview(other->view());
    told();
    root->transitionFromViewController(
        other, next, 0.3, 0, [&] { calls.push_back("block"); }, [&](bool) { calls.push_back("done"); });
    world.run(1s);
    // The view of `next` is loaded before anybody is told anything, and the completion comes after
    // both children have heard the end.
    EXPECT_EQ(told(), (Calls{"next loads", "other goes slowly", "next comes slowly", "block", "other is gone slowly",
                             "next is there slowly", "done"}));
    EXPECT_EQ(root->view()->subviews(), std::vector{next->view()});
}

TEST_F(Controllers, ASheetShowsLongAnswersWhole) {
    User user;
    const auto sheet = make<UIAlertController>("", "", UIAlertControllerStyleActionSheet);
    // The two answers differ only in their last word, so cutting the text short would lose just
    // what tells them apart.
    const std::string question = "What was the name of the street in which you lived when you were ", ends[] = {"a child?", "a student?"};
    for (const std::string& end : ends) sheet->addAction({question + end});
    // Far more rows than a screen can hold, so the long ones can't stay whole by having the space
    // to themselves.
    for (int i = 0; i < 5000; ++i) sheet->addAction({std::to_string(i)});
    root->presentViewController(sheet, true);
    world.run(1s);
    for (const std::string& end : ends) {
        const auto label = std::dynamic_pointer_cast<UILabel>(user.find(question + end));
        ASSERT_TRUE(label);
        // Zero stands for any height: what the text needs at the label's width has to fit into the
        // height that the label got. The next check asks the same of its number of lines.
        EXPECT_LE(label->sizeThatFits({label->bounds().width, 0}).height, label->bounds().height);
        EXPECT_TRUE(TextLayout(label->attributedText(), label->bounds().width, label->numberOfLines()).isComplete());
    }
}

TEST_F(Controllers, AlertsAreAnsweredOnceTheyHaveGone) {
    User user;
    for (const auto style : {UIAlertControllerStyleAlert, UIAlertControllerStyleActionSheet}) {
        told();
        const auto alert = make<UIAlertController>("Sure?", "", style);
        // The handler looks whether the root still presents something, and so notes "too early" if
        // it is called before the alert has gone.
        alert->addAction({"No", UIAlertActionStyleCancel, [&] { calls.push_back(root->presentedViewController() ? "too early" : "no"); }});
        root->presentViewController(alert, true);
        world.run(1s);
        user.tap(CGPoint{5, 100});  // closes only the sheet
        world.run(1s);
        // The sheet was closed by the tap beside it, so only the alert still has a button to find.
        EXPECT_EQ(user.tap("No"), style == UIAlertControllerStyleAlert);
        world.run(1s);
        // The tap beside the sheet counts as its cancel action, so both styles give one answer.
        // The root is told nothing, as its view stays behind them.
        EXPECT_EQ(told(), Calls{"no"});
    }

    struct Asker : UIAlertViewDelegate {
        void alertViewClickedButtonAtIndex(UIAlertView&, size_t index) override { answer = index; }
        std::optional<size_t> answer;
    };
    const auto asker = std::make_shared<Asker>();
    make<UIAlertView>("Update", "", asker, "Not now", Calls{"Upgrade"})->show();
    world.run(1s);
    EXPECT_EQ(UIScreenReader::current().elements().size(), 3u);
    EXPECT_TRUE(user.tap("Upgrade"));
    world.run(1s);
    // The cancel button has index 0, so the first of the other buttons has 1.
    EXPECT_EQ(asker->answer, 1u);
    EXPECT_EQ(UIScreen::mainScreen().windows(), std::vector{window});
}

/// Whatever is asked for and whenever: in the end exactly those are told to be there that show, and the screen takes touches.
TEST(ControllersAtRandom, SettleInOneChain) {
    // Each round does 30 random steps, waits until all is settled, and then compares what the
    // controllers were told with what the window shows.
    for (int seed = 0; seed < seeds(100); ++seed) {
        Calls calls;
        SimulatedWorld world(seed);
        // Presenting from a controller in the middle of the chain may be refused, and that is no
        // failure here.
        world.allowComplaint("can't present");
        const auto window = make<UIWindow>();
        std::vector<std::shared_ptr<Screen>> screens;
        const auto another = [&] {
            // Keeps each controller to the end, so that those closed long ago are checked, too,
            // and takes the name from the position. The result is a copy of the pointer, as a
            // reference into the vector wouldn't survive its growing.
            const auto screen = screens.emplace_back(make<Screen>(std::to_string(screens.size()), calls));
            screen->setModalPresentationStyle(randomBelow(3) ? UIModalPresentationFullScreen : UIModalPresentationCustom);
            return screen;
        };
        // Follows the controllers from the root to the one in front. It is built anew at each
        // step, since the steps change it.
        const auto chain = [&] {
            std::vector<std::shared_ptr<UIViewController>> all;
            for (auto one = window->rootViewController(); one; one = one->presentedViewController()) all.push_back(one);
            return all;
        };
        window->setRootViewController(another());
        window->makeKeyAndVisible();
        for (int step = 0; step < 30; ++step) {
            const auto all = chain();
            const bool animated = randomBelow(3);
            const uint32_t what = randomBelow(12);
            const auto any = all[randomBelow(uint32_t(all.size()))];
            // Of the values 0 to 11, six present: 1 to 5 from the front, and 0 from anywhere in
            // the chain, where something may be presented already. Four dismiss, one turns the
            // screen, and one replaces the root.
            if (what < 6) (what ? all.back() : any)->presentViewController(another(), animated);
            if (what >= 6 && what < 10) any->dismissViewControllerAnimated(animated);
            if (what == 10) UIScreen::mainScreen().rotate(animated ? UIInterfaceOrientationLandscapeLeft : UIInterfaceOrientationPortrait);
            if (what == 11) window->setRootViewController(another());
            // One step in three follows without a pause; the others let 0 to 600 ms pass, so that
            // the next step falls at different points of a running transition.
            if (randomBelow(3)) world.run(randomBelow(5) * 150ms);
        }
        world.run(30s);
        for (auto& screen : screens) {
            const auto times = [&](const char* what) {
                // Matches the beginning of an entry, so calls with and without " slowly" both
                // count. The space that begins `what` keeps "1" from matching the calls of "10".
                return std::count_if(calls.begin(), calls.end(), [&](auto& call) { return call.starts_with(screen->name + what); });
            };
            // `isViewLoaded` is asked first because `view()` would load a view that was never
            // needed.
            const bool shows = screen->isViewLoaded() && screen->view()->window();
            // A controller that shows has been told once more that it is there than that it is
            // gone; for the others the two are equal.
            ASSERT_EQ(times(" is there") - times(" is gone"), shows) << screen->name;
            ASSERT_TRUE(!shows || screen->view()->frame() == window->bounds()) << screen->name;
        }
        ASSERT_EQ(window->hitTest({9, 99}, nullptr), chain().back()->view());
        ASSERT_NE(UITouchScreen::current().down(CGPoint{9, 99}), nullptr);
    }
}

TEST(Tablet, ShowsFormSheetsAndPopoversAsPanels) {
    SimulatedWorld world;
    // The size is set before the window is made. The fixture isn't used here because it would have
    // made its window already.
    UIDevice::current().screenWidth = 768;
    UIDevice::current().screenHeight = 1024;
    const auto window = make<UIWindow>();
    const auto root = make<UIViewController>(), form = make<UIViewController>(), popover = make<UIViewController>();
    window->setRootViewController(root);
    window->makeKeyAndVisible();
    form->setModalPresentationStyle(UIModalPresentationFormSheet);
    root->presentViewController(form, true);
    world.run(1s);
    // In the middle of the screen: (768 - 540) / 2 = 114 and (1024 - 620) / 2 = 202.
    EXPECT_EQ(form->view()->frame(), CGRect(114, 202, 540, 620));
    EXPECT_EQ(root->view()->window(), window);
    EXPECT_EQ(root->traitCollection().horizontalSizeClass, UIUserInterfaceSizeClassRegular);
    // The panel is narrow even though the screen is wide, so the traits depend on where a
    // controller is shown.
    EXPECT_EQ(form->traitCollection().horizontalSizeClass, UIUserInterfaceSizeClassCompact);

    popover->setModalPresentationStyle(UIModalPresentationPopover);
    popover->popoverPresentationController()->sourceView = form->view();
    popover->popoverPresentationController()->sourceRect = {260, 600, 20, 20};
    form->presentViewController(popover, false);
    // In the window the anchor begins at (114 + 260, 202 + 600) = (374, 802), with its middle at x
    // = 384, so a width of 320 starts at 224. Below, 822 + 480 would pass the screen's end at
    // 1024, so it goes above: 312 + 480 = 792, which leaves 10 to the anchor.
    EXPECT_EQ(popover->view()->frame(), CGRect(224, 312, 320, 480));  // no room below
}

}  // namespace dulm
