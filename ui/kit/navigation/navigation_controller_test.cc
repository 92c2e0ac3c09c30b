/*
 * Drives the navigation controller with simulated touches and time, and compares what is stacked,
 * shown and announced with what should come of it. A test builds a world, shows a root, starts
 * changes and lets time pass with run() or settle(), since a change that waits reaches the stack
 * only after the one before it has ended. ShowListener records what a delegate is told, and
 * expectTopAloneInItsPlace() checks the state of rest that transitions must lead back to.
 * RandomUse mixes requests, swipes, rotations and covers by seed, and keeps a model of the stack
 * that each round is compared with.
 */
#include <gtest/gtest.h>

#include <random>
#include <regex>

#include "platform/system/bundle.h"
#include "platform/text/region.h"
#include "platform/ui/presentation/transition_runner.h"
#include "ui/kit/header/header_view_controller.h"
#include "ui/kit/navigation/testing/navigation_world.h"
#include "ui/kit/navigation/transitions/horizontal_slide.h"

namespace dulm {
namespace {

using Calls = std::vector<std::string>;
using Stack = UINavigationController::Controllers;

// Records the announcements as "will x" and "did x" in the order they come. The controller takes
// its delegate as a weak pointer, so a test has to hold the listener itself.
struct ShowListener : NSObject, FUENavigationControllerDelegate {
    void navigationControllerWillShowViewController(UINavigationController&, UIViewController& screen, bool) override {
        calls.push_back("will " + screen.title());
    }
    void navigationControllerDidShowViewController(UINavigationController&, UIViewController& screen, bool) override {
        calls.push_back("did " + screen.title());
    }
    UITransitionAnimator navigationControllerHeaderAnimationControllerForOperation(UINavigationController&,
                                                                                   UINavigationControllerOperation operation,
                                                                                   const Value& context, UIViewController*,
                                                                                   UIViewController*) override {
        operations.push_back(operation);
        lastContext = context;
        // Null leaves the choice of the header animator to the controller, so listening doesn't
        // change how the headers move.
        return nullptr;
    }
    Calls calls;
    std::vector<int> operations;
    Value lastContext;
};

/// Moves the screens only, so that the headers cross-fade.
UITransitionAnimator fadingAnimator() {
    // Runs ahead of the animation: the new screen must be in the container and transparent first,
    // or there would be nothing to fade in from.
    const auto before = [](auto& context) {
        context.containerView()->addSubview(context.viewForKey(UITransitionContextToKey));
        context.viewForKey(UITransitionContextToKey)->setAlpha(0);
    };
    return std::make_shared<BlockAnimator>(0.3, 0, before,
                                           [](auto& context) { context.viewForKey(UITransitionContextToKey)->setAlpha(1); });
}

// Call it when nothing moves any more. A kit header lies beside the screen's view and above it, in
// a parent that holds just these two; a flexible header lies inside the screen's view, which then
// has its parent to itself.
void expectTopAloneInItsPlace(NavigationWorld& world) {
    const auto view = world.navigation->topViewController()->view();
    UIView& header = *world.navigation->headerViewForViewController(*world.navigation->topViewController());
    ASSERT_TRUE(view->window());
    if (auto* made = dynamic_cast<FUENavigationHeaderView*>(&header)) {
        // A failed ASSERT leaves this helper but not the test that called it, which goes on.
        ASSERT_EQ(world.headersOnScreen(), std::vector{made});
        EXPECT_EQ(view->superview()->subviews(), (std::vector<std::shared_ptr<UIView>>{view, strong(&header)}));
    } else {
        EXPECT_TRUE(world.headersOnScreen().empty());
        EXPECT_EQ(view->superview()->subviews(), std::vector{view});
        ASSERT_EQ(header.superview(), view);
    }
    EXPECT_EQ(world.navigation->view()->subviews().size(), 2U) << "the screens, and the system's bar";
    // A null target converts to window coordinates, so an offset or a transform that a transition
    // left on any parent would show here.
    EXPECT_EQ(view->convertRectToView(view->bounds(), nullptr), world.window->bounds());
    EXPECT_EQ(header.convertRectToView(header.bounds(), nullptr), CGRect(0, 0, world.window->bounds().width, 76));
}

TEST(KitNavigation, TheBackArrowPopsAndARootHasNone) {
    NavigationWorld world;
    const auto root = make<TestScreen>("a");
    world.show(root);
    const std::string back = *FUEResources::sharedInstance().accessibilityNavigateBackString();
    EXPECT_FALSE(world.user.find(back));
    const auto second = world.push("b");
    world.push("c");
    ASSERT_TRUE(world.user.tap(back));
    world.settle();
    EXPECT_EQ(world.stack(), "ab");
    expectTopAloneInItsPlace(world);

    // Set on a screen that is already showing, with no time passing before the check: the header
    // must follow its navigation item at once.
    second->navigationItem()->hidesBackButton = true;
    EXPECT_FALSE(world.user.find(back));
    second->navigationItem()->hidesBackButton = false;
    // The screen that had an arrow as second becomes the root. Its arrow must go, and neither a
    // pop nor the escape gesture may find anything to do.
    world.navigation->setViewControllers({second});
    world.settle();
    EXPECT_FALSE(world.user.find(back));
    EXPECT_FALSE(world.navigation->popViewControllerAnimated(true));
    EXPECT_FALSE(world.navigation->accessibilityPerformEscape());
    expectTopAloneInItsPlace(world);
}

TEST(KitNavigation, RequestsWaitTheirTurnAlsoBehindOneThatChangesNothing) {
    NavigationWorld world;
    world.show(make<TestScreen>("a"));
    const auto listener = make<ShowListener>();
    world.navigation->setDelegate(listener);
    EXPECT_EQ(world.navigation->delegate(), world.navigation);
    world.navigation->pushViewController(make<TestScreen>("b"), true);
    // The push of b is on its way, so this pop waits and answers null, although there will be a
    // screen to pop.
    EXPECT_FALSE(world.navigation->popViewControllerAnimated(true));
    // When its turn comes the stack is just "a", and it changes nothing. The queue has to move on
    // all the same, or the push of c behind it would never run: "ab", "a", "a", "ac".
    world.navigation->popViewControllerAnimated(true);
    world.navigation->pushViewController(make<TestScreen>("c"), false, "why");
    EXPECT_EQ(world.stack(), "ab");
    world.settle();
    EXPECT_EQ(world.stack(), "ac");
    EXPECT_EQ(listener->calls, (Calls{"will b", "did b", "will a", "did a", "will c", "did c"}));
    // The context has waited in the queue together with its push, and the header animator is asked
    // for although that push isn't animated.
    EXPECT_EQ(listener->lastContext, Value("why"));
}

TEST(KitNavigation, AReplacementNamesItsOperationAndIsShownOnce) {
    NavigationWorld world;
    const auto a = make<TestScreen>("a"), b = make<TestScreen>("b"), c = make<TestScreen>("c");
    world.show(a);
    const auto listener = make<ShowListener>();
    world.navigation->setDelegate(listener);
    // Starting from "a": {b, a} keeps the top, so the operation is none (0); {a, b} brings up b,
    // which was stacked before, so it is a pop (2); {c} brings up a new screen, so it is a push
    // (1). The first one is announced too, although a stays on top.
    for (const Stack& stack : {Stack{b, a}, Stack{a, b}, Stack{c}}) {
        world.navigation->setViewControllers(stack, true);
        world.settle();
        expectTopAloneInItsPlace(world);
    }
    EXPECT_EQ(listener->operations, (std::vector{0, 2, 1}));
    EXPECT_EQ(listener->calls, (Calls{"will a", "did a", "will b", "did b", "will c", "did c"}));

    // An empty stack is allowed. It must take its header away with it, and the next push has no
    // screen to come from.
    world.navigation->setViewControllers({});
    EXPECT_TRUE(world.headersOnScreen().empty());
    world.push("d");
    expectTopAloneInItsPlace(world);
}

TEST(KitNavigation, AScreenThatIsStackedAlreadyChangesNothing) {
    NavigationWorld world;
    const auto root = make<TestScreen>("a");
    world.show(root);
    world.expectComplaint("one controller twice");
    world.navigation->pushViewController(root, true);
    EXPECT_TRUE(world.navigation->popToViewController(make<TestScreen>("x"), true).empty());
    // A refused request must not leave a change open, because everything asked for later would
    // then wait behind it without end.
    EXPECT_FALSE(world.navigation->shouldQueueTransition());
    expectTopAloneInItsPlace(world);
}

TEST(KitNavigation, TheSlideIsHalfwayUnderAFingerThatIsHalfway) {
    NavigationWorld world;
    const auto root = make<TestScreen>("a");
    world.show(root);
    const auto top = world.push("b");
    const double width = world.window->bounds().width;
    auto& screen = UITouchScreen::current();
    // The finger stays down for the whole check. The first move, to 20, starts the swipe, and the
    // second takes it to half the width.
    const auto finger = screen.down({0, 300});
    for (const double x : {20.0, width / 2}) {
        screen.move(finger, {x, 300});
        world.run(500ms);
    }
    // The top view's parent is what slides, and that one's parent holds all that takes part, from
    // back to front: the lower screen, its header, a layer that is 0.35 opaque at halfway, then
    // the upper screen and its header.
    const auto layers = top->view()->superview()->superview()->subviews();
    ASSERT_EQ(layers.size(), 5U);
    EXPECT_EQ(layers[0], root->view()->superview());
    EXPECT_EQ(layers[1], world.navigation->headerViewForViewController(*root)->superview());
    EXPECT_NEAR(layers[2]->layer()->presentationLayer()->opacity(), 0.35, 1e-6);
    // The presentation layer tells what is on the screen at this moment; the model layer may hold
    // the final value already.
    for (const size_t sliding : {3, 4}) EXPECT_NEAR(layers[sliding]->layer()->presentationLayer()->transform().tx, width / 2, 1e-3);

    // Waits behind the swipe. As the swipe is cancelled, the push is dropped with it, and the
    // stack stays "ab".
    world.navigation->pushViewController(make<TestScreen>("dropped"), true);
    screen.cancel(finger);
    world.settle();
    EXPECT_EQ(world.stack(), "ab");
    expectTopAloneInItsPlace(world);
}

TEST(KitNavigation, ASwipeEndsBySpeedOrElseByProgress) {
    struct Case {
        double part, speed;
        bool pops;
    };
    // With little speed the progress decides: 0.4 pops and 0.2 doesn't. A quick move overrules it:
    // 150 forward pops at 0.1, and 400 backward stays at 0.8. At 200 backward the progress still
    // decides.
    for (const Case& one :
         {Case{0.4, 50, true}, Case{0.2, 50, false}, Case{0.1, 150, true}, Case{0.8, -400, false}, Case{0.8, -200, true}}) {
        NavigationWorld world;
        world.show(make<TestScreen>("a"));
        world.push("b");
        auto& screen = UITouchScreen::current();
        const auto finger = screen.down({0, 300});
        const double end = one.part * world.window->bounds().width;
        screen.move(finger, {12, 300});
        for (int stepsLeft = 10; stepsLeft >= 0; --stepsLeft) {
            world.run(10ms);
            // Eleven moves, 10 ms apart, come to the end at an even speed in points per second. At
            // 150 they start 15 points before the end and gain 1.5 each time; at -400 they start
            // 40 points beyond it and come back by 4.
            screen.move(finger, {end - one.speed * 0.01 * stepsLeft, 300});
        }
        screen.up(finger);
        world.settle();
        EXPECT_EQ(world.stack(), one.pops ? "a" : "ab") << one.part << " " << one.speed;
    }
}

TEST(KitNavigation, TheSwipeOutlivesAPresentationButNotAHiddenBackButton) {
    NavigationWorld world;
    world.show(make<TestScreen>("a"));
    const auto top = world.push("b");
    top->presentViewController(make<UIViewController>(), true);
    world.settle();
    top->dismissViewControllerAnimated(true);
    world.settle();
    // The refused swipe comes first and on the same screen, so it also shows that a refusal
    // doesn't spoil the swipe after it.
    for (const bool hides : {true, false}) {
        top->navigationItem()->hidesBackButton = hides;
        world.user.drag({0, 300}, {300, 300});
        world.settle();
        EXPECT_EQ(world.stack(), hides ? "ab" : "a");
    }
    EXPECT_EQ(world.navigation->view()->gestureRecognizers().size(), 1U);  // the system's, switched off
}

TEST(KitNavigation, HeadersCrossFadeBesideAnAnimatorThatMovesOnlyScreens) {
    NavigationWorld world;
    world.show(make<TestScreen>("a"));
    // Answers for a push alone, with an animator that knows nothing of headers, so the controller
    // has to move the headers itself.
    world.navigation->transitionController()->registerAnimatedTransitioningProvider([](auto&, auto&, auto&, auto operation, auto&) {
        return operation == UINavigationControllerOperationPush ? fadingAnimator() : nullptr;
    });
    world.navigation->pushViewController(make<TestScreen>("b"), true);
    // Half of the animator's 0.3 seconds, where the old header and the new one are both half
    // visible.
    world.run(150ms);
    ASSERT_EQ(world.headersOnScreen().size(), 2U);
    for (auto* header : world.headersOnScreen()) EXPECT_NEAR(header->superview()->layer()->presentationLayer()->opacity(), 0.5, 0.01);
    world.settle();
    expectTopAloneInItsPlace(world);
}

TEST(KitNavigation, AFormSheetLeavesNoRoomForTheStatusBarOnlyOnATablet) {
    for (const bool isTablet : {false, true}) {
        NavigationWorld world;
        if (isTablet) UIDevice::current().idiom = UIDevice::Pad;
        const auto below = make<TestScreen>("a"), sheet = make<TestScreen>("b");
        world.show(below);
        const auto presented = make<FUENavigationController>(sheet);
        presented->setModalPresentationStyle(UIModalPresentationFormSheet);
        below->presentViewController(presented, true);
        world.settle();
        const CGRect header = presented->headerViewForViewController(*sheet)->frame();
        EXPECT_EQ(header, CGRect(0, 0, presented->view()->bounds().width, isTablet ? 64 : 76));
        // The inset equals the header's height and the offset is its negative, so the content at
        // rest starts right below the header.
        EXPECT_EQ(sheet->scroll->contentInset().top, header.height);
        EXPECT_EQ(sheet->scroll->contentOffset().y, -header.height);
    }
}

TEST(KitNavigation, AScreenWithAFlexibleHeaderKeepsThatOneIfAskedTo) {
    NavigationWorld world;
    world.show(make<TestScreen>("a"));
    world.navigation->shouldSpecialCaseFUEHeaderViewController = true;
    const auto content = make<TestScreen>("b");
    const auto button = make<UIButton>();
    fue_headerConfig(*content).floatingActionButton = button;
    fue_headerConfig(*content).backgroundColor = UIColor::blackColor();
    const auto first = FUEHeaderViewControllerForContent(content), second = FUEHeaderViewControllerForContent(make<TestScreen>("c"));
    // The flexible header must be back in its own screen's view, above the content and below the
    // button, with no kit header anywhere. The status bar is light because the header's background
    // is black.
    const auto expectFirstIsWhole = [&] {
        world.settle();
        EXPECT_TRUE(world.headersOnScreen().empty());
        EXPECT_EQ(first->view()->subviews(), (std::vector<std::shared_ptr<UIView>>{content->view(), first->headerView(), button}));
        EXPECT_EQ(first->headerView()->frame(), CGRect(0, 0, world.window->bounds().width, 76));
        EXPECT_EQ(UIScreen::mainScreen().statusBarStyle(), UIStatusBarStyleLightContent);
    };
    world.navigation->pushViewController(first, true);
    expectFirstIsWhole();
    world.user.drag({0, 300}, {60, 300}, 200ms, 200ms);  // a swipe back that is given up
    expectFirstIsWhole();
    EXPECT_TRUE(world.user.canReach("Back"));
    // The pop is asked for right after the push and waits for it, also without animation, since
    // the controller is visible. Each pass takes the flexible header through a push and a pop,
    // beside a screen with such a header and beside one without.
    for (const bool animated : {true, false})
        for (const auto& next : Stack{second, make<TestScreen>("d")}) {
            world.navigation->pushViewController(next, animated);
            world.navigation->popViewControllerAnimated(animated);
            expectFirstIsWhole();
            EXPECT_EQ(second->headerView()->superview(), second->view());
        }
    // Replaces the stack with a screen that is on it already. It is wrapped anew, and its header
    // must come through that as well.
    world.navigation->setViewControllers({first});
    expectFirstIsWhole();
}

TEST(KitNavigation, FromRightToLeftAllIsMirrored) {
    NavigationWorld world;
    KitSwitches::shared().supportsRightToLeft = true;
    NSBundle::mainBundle().localizations = {"en", "ar"};
    currentRegion() = Region{.languages = {"ar"}};
    UIDevice::current().systemVersion = "9.0";
    world.show(make<TestScreen>("a"));
    const auto top = make<TestScreen>("b");
    world.navigation->pushViewController(top, true);
    world.run(150ms);
    // From right to left a pushed screen comes in from the left, so on its way its offset is
    // negative.
    EXPECT_LT(top->view()->superview()->layer()->presentationLayer()->transform().tx, 0);
    world.settle();
    const double width = world.window->bounds().width;
    // Laying out twice must give the same result; a layout that mirrored the frames it found would
    // turn them back on the second pass.
    for (int pass = 0; pass < 2; ++pass) {
        world.header().layoutSubviews();
        EXPECT_EQ(world.header().leftBarViews().front()->frame().maxX(), width);
        EXPECT_EQ(world.header().titleLabel()->textAlignment(), NSTextAlignmentRight);
    }
    // The first drag goes from the left edge to the right and must do nothing; the second goes
    // from the right edge to the left and pops.
    for (const double edge : {0.0, width - 1}) {
        world.user.drag({edge, 300}, {width - edge, 300});
        world.settle();
        EXPECT_EQ(world.stack(), edge == 0 ? "ab" : "a");
    }
}

TEST(KitNavigation, ASwipeThatIsCoveredEndsAllTheSame) {
    for (const bool animated : {true, false}) {
        NavigationWorld world;
        world.show(make<TestScreen>("a"));
        world.push("b");
        auto& screen = UITouchScreen::current();
        const auto finger = screen.down({0, 300});
        screen.move(finger, {20, 300});
        world.run(100ms);
        // The presentation comes while the finger is still down, and the finger moves and lifts
        // only afterwards. The swipe must end without its help, or the change would stay open.
        world.navigation->presentViewController(make<UIViewController>(), animated);
        world.settle();
        screen.move(finger, {30, 300});
        world.settle();
        screen.up(finger);
        world.navigation->dismissViewControllerAnimated(animated);
        world.settle();
        EXPECT_EQ(world.stack(), "ab");
        EXPECT_FALSE(world.navigation->shouldQueueTransition());
        expectTopAloneInItsPlace(world);
    }
}

TEST(KitNavigation, MayGoInTheMiddleOfATransition) {
    NavigationWorld world;
    world.show(make<TestScreen>("a"));
    world.navigation->pushViewController(make<TestScreen>("b"), true);
    world.navigation->pushViewController(make<TestScreen>("c"), true);
    // This is b, as c still waits. Both a running transition and a waiting request exist when the
    // controller goes, and neither may keep b alive.
    const std::weak_ptr<UIViewController> pushed = world.navigation->topViewController();
    world.run(100ms);
    world.window->setRootViewController(nullptr);
    world.navigation = nullptr;
    world.settle();
    EXPECT_TRUE(pushed.expired());
}

/// Asks for things at random moments, and keeps its own account of what the stack must become.
class RandomUse : public NavigationWorld {
public:
    // One seed feeds both the world and the dice, so a failing run can be repeated.
    explicit RandomUse(int seed) : NavigationWorld(seed), dice_(unsigned(seed)) {
        expected_ = {newScreen()};
        // Starts without a root, because the switch for flexible headers has to be on before the
        // first screen is wrapped, and that screen may bring one.
        show(nullptr);
        navigation->shouldSpecialCaseFUEHeaderViewController = true;
        navigation->setViewControllers(expected_);
        navigation->setDelegate(listener_);
        navigation->transitionController()->registerAnimatedTransitioningProvider([this](auto&, auto&, auto&, auto, auto& context) {
            // A swipe gets null, and so do four in five of the other changes; the rest get the
            // fading animator.
            const bool isSwipe = context == Value(FUETransitionGestureHorizontalSlide::operationContext);
            return isSwipe || roll(5) ? nullptr : fadingAnimator();
        });
    }

    // Screens can still be told things while the world is torn down. With the counter at zero
    // their callbacks return before they touch this object.
    ~RandomUse() { *noticesUntilRequest_ = 0; }

    void step() {
        switch (roll(11)) {
            case 0:
                turn();
                break;
            case 1:
                toggleCover(roll(4));
                break;
            // Arms the counter: one of the next six notices that screens get will make a request
            // from inside the callback.
            case 2:
                *noticesUntilRequest_ = 1 + roll(6);
                break;
            case 3:
            case 4:
                swipe();
                break;
            default:
                request();
        }
        // In one step of three no time passes at all, so that requests pile up; otherwise it is up
        // to 349 ms, which may end in the middle of a transition.
        run(std::chrono::milliseconds(roll(3) ? roll(350) : 0));
    }

    void check() {
        // The cover has to go first, since the checks below need the top screen in the window.
        if (isCovered_) toggleCover(true);
        run(20s);
        ASSERT_EQ(navigation->viewControllers(), expected_);
        EXPECT_FALSE(navigation->shouldQueueTransition());
        expectTopAloneInItsPlace(*this);
        if (const auto header = navigation->kitHeaderViewForViewController(*expected_.back())) {
            EXPECT_EQ(header->titleLabel()->text(), expected_.back()->title());
            EXPECT_EQ(header->leftBarViews().size(), expected_.size() > 1 ? 1U : 0U);
        }
        for (auto& [weakStacked, weakScreen] : everMade_) {
            const auto stacked = weakStacked.lock();
            const auto screen = weakScreen.lock();
            // A screen must be alive exactly if it is stacked, and stacked once. One that is gone
            // locks to null, which the model never holds, so its count is 0.
            ASSERT_EQ(screen != nullptr, std::count(expected_.begin(), expected_.end(), stacked) == 1);
            if (!screen) continue;
            // An appearance or a disappearance may be taken back, but nothing is heard twice.
            static const std::regex inOrder(R"((\(\[?\](\(\[?\])*\))*(\((\[?\]\()*\[)?)");
            // The pattern takes "([])" and also "(]([", where a disappearance is taken back, but
            // not "((". An empty record passes too: a screen can be stacked and never shown.
            EXPECT_TRUE(std::regex_match(screen->heard, inOrder)) << screen->heard;
            // At rest the top screen, and no other, has a record that ends in "[".
            EXPECT_EQ(screen->heard.ends_with("["), stacked == expected_.back()) << screen->heard;
            if (stacked != screen) continue;
            // An inset of 0 is right only for a screen that was never shown.
            const double inset = screen->scroll->contentInset().top;
            EXPECT_TRUE(inset == 76 || (inset == 0 && screen->heard.empty())) << inset;
        }
        // Counts up for "will" and down for "did", by title. The sum may stay above zero, because
        // a change that is taken back is announced and never completed, but no "did" may come
        // without its "will".
        std::map<std::string, int> announced;
        for (auto& call : listener_->calls) {
            const std::string title = call.substr(call.find(' '));
            EXPECT_GE(announced[title] += call.starts_with("will") ? 1 : -1, 0) << call;
        }
    }

private:
    // Gives 0 to sides - 1; sides must not be 0. So !roll(4) is true once in four times, and
    // roll(4) three times in four.
    size_t roll(size_t sides) { return dice_() % sides; }
    /// Some bring a flexible header, and any may ask for something when it is told something.
    std::shared_ptr<UIViewController> newScreen() {
        // The running number makes each title unique, which the count of the announcements by
        // title relies on.
        const auto screen = make<TestScreen>(std::to_string(everMade_.size()));
        std::shared_ptr<UIViewController> stacked = screen;
        if (!roll(4)) stacked = FUEHeaderViewControllerForContent(screen);
        stacked->setTitle(screen->title());
        screen->onNotice = [this, left = noticesUntilRequest_] {
            // The counter is at zero before the request is made, so notices that the request
            // itself causes don't ask again.
            if (*left > 0 && --*left == 0) request();
        };
        everMade_.emplace_back(stacked, screen);
        return stacked;
    }
    // The model is changed before the controller is called in each kind of request. The call may
    // notify a screen that makes a request of its own, and that one must find the model as this
    // one leaves it.
    void request() {
        const bool animated = roll(4);
        const size_t kind = roll(6);
        if (kind == 0) return replace(animated);
        if (kind == 1) {
            // Never goes below one, as a pop at the root changes nothing.
            expected_.resize(std::max<size_t>(expected_.size() - 1, 1));
            navigation->popViewControllerAnimated(animated);
        } else if (kind == 2) {
            // Keeps between one screen and all of them, so it also asks for a pop to the screen
            // that is on top already.
            expected_.resize(1 + roll(expected_.size()));
            if (const auto top = expected_.back(); expected_.size() > 1)
                navigation->popToViewController(top, animated);
            else
                navigation->popToRootViewControllerAnimated(animated);
        } else {
            // A copy, not a reference: a request made during the push may make the vector grow and
            // move its elements.
            const auto screen = expected_.emplace_back(newScreen());
            navigation->pushViewController(screen, animated);
        }
    }
    void replace(bool animated) {
        std::erase_if(expected_, [&](auto&) { return roll(3) == 0; });
        // An empty list always gets a new screen, which the roll in the next line needs. For
        // example, {a, b, c} without b, with d put in at 1 and the first swapped with the last,
        // becomes {c, d, a}.
        if (expected_.empty() || roll(2)) expected_.insert(expected_.begin() + ptrdiff_t(roll(expected_.size() + 1)), newScreen());
        std::swap(expected_[roll(expected_.size())], expected_.back());
        navigation->setViewControllers(expected_, animated);
    }
    void turn() { UIScreen::mainScreen().rotate(roll(2) ? UIInterfaceOrientationPortrait : UIInterfaceOrientationLandscapeLeft); }
    void toggleCover(bool animated) {
        isCovered_ = !isCovered_;
        if (isCovered_)
            navigation->presentViewController(make<UIViewController>(), animated);
        else
            navigation->dismissViewControllerAnimated(animated);
    }
    /// Whether it has begun shows in the stack; how it ends is up to the finger.
    void swipe() {
        *noticesUntilRequest_ = 0;
        // The counter has just been disarmed: a request from a callback during the swipe might be
        // dropped with it, and the model would not know.
        auto& screen = UITouchScreen::current();
        const auto finger = screen.down({1, 200});
        if (!finger) return;
        const size_t before = navigation->viewControllers().size();
        screen.move(finger, {20, 200});
        // A swipe that begins takes the top screen off the stack within the move itself, so a
        // shorter stack is the sign of it.
        const bool hasBegun = navigation->viewControllers().size() < before;
        const bool goesFar = roll(2);
        run(std::chrono::milliseconds(roll(2) * 50));
        screen.move(finger, {goesFar ? 300.0 : 30.0, 200});
        if (!roll(4)) turn();
        // The finger rests before it lifts, so that distance rather than speed decides how the
        // swipe ends.
        run(500ms);
        screen.up(finger);
        if (hasBegun && goesFar) expected_.pop_back();
        if (hasBegun && !goesFar) runUntil([&] { return !navigation->shouldQueueTransition(); });  // it would drop what waits
        swipesBegun += hasBegun;
    }

    std::mt19937 dice_;
    // Holds its screens strongly and everMade_ holds them weakly, so a dropped screen that still
    // lives at the check is held by something else.
    Stack expected_;
    std::vector<std::pair<std::weak_ptr<UIViewController>, std::weak_ptr<TestScreen>>> everMade_;
    const std::shared_ptr<size_t> noticesUntilRequest_ = std::make_shared<size_t>(0);  // the screens outlive this
    const std::shared_ptr<ShowListener> listener_ = make<ShowListener>();
    bool isCovered_ = false;

public:
    int swipesBegun = 0;
};

TEST(KitNavigation, KeepsItsPromisesWhateverComesDuringTransitions) {
    int swipes = 0;
    // Stops at the first failure, so the seed that failed is the last one run. The five rounds
    // share one world, and each goes on from the state that the last check left.
    for (int seed = 0; seed < seeds(100) && !HasFailure(); ++seed) {
        RandomUse use(seed);
        for (int round = 0; round < 5 && !HasFailure(); ++round) {
            for (int i = 0; i < 6; ++i) use.step();
            use.check();
        }
        swipes += use.swipesBegun;
    }
    // Makes sure that swipes really began, as the run could otherwise pass without trying them.
    // With few seeds there may be too few to tell.
    if (seeds(100) >= 50) { EXPECT_GT(swipes, 10); }
}

}  // namespace
}  // namespace dulm
