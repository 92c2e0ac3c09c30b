/*
 * Runs the popovers on a simulated pad and checks frames, drawn arrows and what the delegates
 * hear. The fixture offers a button near the top right as a target, a menu of two titles and a
 * content controller of fixed size. Animations are brought to their end by running the simulated
 * clock for a second. Arrows are looked for in the rendered pixels, so placing and drawing are
 * tested together.
 */
#include <gtest/gtest.h>

#include "platform/system/bundle.h"
#include "platform/ui/presentation/presentation_controller.h"
#include "ui/kit/core/kit_functions.h"
#include "ui/kit/core/testing/screen_world.h"
#include "ui/kit/dialogs/alert_view.h"
#include "ui/kit/dialogs/modal_window_controller.h"
#include "ui/kit/dialogs/popovers/popover_action_sheet.h"
#include "ui/kit/dialogs/popovers/popover_background_view.h"
#include "ui/kit/dialogs/popovers/popover_view_controller.h"

namespace dulm {
namespace {

constexpr unsigned up = UIPopoverArrowDirectionUp, down = UIPopoverArrowDirectionDown, left = UIPopoverArrowDirectionLeft,
                   right = UIPopoverArrowDirectionRight, any = UIPopoverArrowDirectionAny;

// Both kinds of delegate write to one log, a word and a space for each event, so one comparison
// covers the order and the number of calls.
struct PopoverListener : FUEActionSheetDelegate, FUEPopoverViewControllerDelegate {
    void actionSheetDidDisappear(FUEActionSheet&) override { log += "gone "; }
    void actionSheetDidDisappear(FUEActionSheet&, bool cancel) override { log += cancel ? "cancelled " : "chosen "; }
    void popoverViewControllerDidCancel(FUEPopoverViewController&) override { log += "cancel "; }
    std::string log;
};

struct Popover : testing::Test, ScreenWorld {
    Popover() : ScreenWorld(UIDevice::Pad) {
        // Keeps its distance from the right edge, so turning the screen moves the button and the
        // popover has to follow.
        button->autoresizingMask = UIViewAutoresizingFlexibleLeftMargin;
        root->view()->addSubview(button);
    }
    std::shared_ptr<FUEPopoverActionSheet> menu() {
        const auto sheet = make<FUEPopoverActionSheet>();
        sheet->addTitle("First");
        sheet->addTitle("Second");
        sheet->delegate = listener;
        return sheet;
    }
    std::shared_ptr<UIViewController> content() {
        const auto controller = make<UIViewController>();
        controller->setPreferredContentSize({174, 74});  // in a bubble: 200 by 100
        return controller;
    }
    const std::shared_ptr<UIView> button = make<UIView>(CGRect(600, 40, 40, 40));
    const std::shared_ptr<PopoverListener> listener = std::make_shared<PopoverListener>();
};

/// Of the pixels on the outer three points of a side: the middle of those that are drawn; none when none is.
std::optional<double> middleOfArrow(UIView& view, unsigned direction) {
    const auto picture = view.layer()->picture();
    const Bitmap& bitmap = *picture->bitmap();
    const bool isUpright = direction & (up | down);
    // One line of pixels, 3 points in from the side, where the arrow is expected to show and the
    // rest of the bubble isn't. At scale 2 that is row 6 for the top and height - 7 for the
    // bottom.
    const int inset = int(3 * picture->scale()),
              line = direction & (up | left) ? inset : (isUpright ? bitmap.height : bitmap.width) - 1 - inset;
    double sum = 0, count = 0;
    for (int along = 0; along < (isUpright ? bitmap.width : bitmap.height); ++along)
        if (isUpright ? bitmap.at(along, line) : bitmap.at(line, along)) {
            // Counts from the middle of each pixel: 60 to 63 average 62, which is 31 points at
            // scale 2.
            sum += along + 0.5;
            ++count;
        }
    return count ? std::optional(sum / count / picture->scale()) : std::nullopt;
}

TEST_F(Popover, TakesTheFirstDirectionThatFitsAndDrawsItsArrowAtTheTarget) {
    // The room is 768 by 1024 less 7 points on each side. In the third case down would start at 60
    // + 10 - 100 = -30, above the room, so right is next: x is 380 + 10 - 200 = 190 and y is 70 -
    // 50 = 20.
    const struct {
        CGRect target;
        unsigned permitted, direction;
        CGPoint origin;
    } cases[] = {
        {{380, 500, 40, 20}, any, down, {301, 410}},  {{380, 500, 40, 20}, left | up, up, {301, 510}},
        {{380, 60, 40, 20}, any, right, {190, 20}},   {{380, 10, 40, 20}, down | up, up, {301, 20}},
        {{20, 60, 20, 20}, any, left, {30, 20}},    // up would need a shift of 76
        {{28, 500, 20, 20}, down, down, {7, 410}},  // shifted by 68, as far as it goes
        {{27, 500, 20, 20}, down, 0, {37, 510}},      {{700, 500, 20, 20}, down, down, {561, 410}},
        {{380, 970, 20, 20}, left, left, {390, 917}}, {{750, 1000, 20, 20}, 0, 0, {561, 917}},
    };
    for (auto& one : cases) {
        SCOPED_TRACE(&one - cases);
        const auto bubble = make<FUEPopoverView>(CGRect(), make<UIView>(CGRect(0, 0, 174, 74)));
        root->view()->addSubview(bubble);
        bubble->pointAtRect(one.target, one.permitted);
        EXPECT_EQ(bubble->arrowDirection(), one.direction);
        EXPECT_EQ(bubble->frame(), CGRect(one.origin, {200, 100}));
        // The arrow must show on its own side and on no other, and nowhere when the direction is
        // 0.
        for (const unsigned side : {up, down, left, right}) EXPECT_EQ(middleOfArrow(*bubble, side).has_value(), side == one.direction);
        if (!one.direction) continue;
        const CGPoint spot = bubble->convertPointFromView(one.target.center(), root->view().get());
        // Arrows that point up or down sit one point to the right of the target's middle, as
        // placeWithArrow adds 1 there. A missing arrow turns into -1 and fails the check.
        EXPECT_NEAR(middleOfArrow(*bubble, one.direction).value_or(-1), one.direction & (up | down) ? spot.x + 1 : spot.y, 0.5);
    }
}

TEST_F(Popover, GetsItsOutlineAsSoonAsItsPicturesCanBeRead) {
    const auto showsOnlyItsArrowAtTheEdges = [&] {
        const auto bubble = make<FUEPopoverView>(CGRect(), make<UIView>(CGRect(0, 0, 174, 74)));
        root->view()->addSubview(bubble);
        bubble->pointAtRect({380, 500, 40, 20}, down);
        return middleOfArrow(*bubble, down) && !middleOfArrow(*bubble, up);
    };
    std::string& resources = NSBundle::mainBundle().resourcePath;
    // The old path is kept and put back below, both for the second check and for the tests that
    // follow.
    const std::string path = std::exchange(resources, "/none");
    EXPECT_FALSE(showsOnlyItsArrowAtTheEdges());
    resources = path;
    EXPECT_TRUE(showsOnlyItsArrowAtTheEdges());
}

TEST_F(Popover, AMenuMeetsItsCornerFromTheStartAndAfterTurning) {
    for (const bool alternative : {false, true}) {
        KitSwitches::shared().usesAlternativeDialogAnimations = alternative;
        const auto sheet = menu();
        // The button lies right of and above the screen's middle, so automatic means the top right
        // corner here.
        sheet->showAnchoredAtView(button, {}, FUEPopoverAnchorCornerAutomatic);
        // Read before the clock runs, so the right edges must meet from the start in both kinds of
        // animation.
        EXPECT_EQ(sheet->popoverView()->frame().maxX(), button->frame().maxX());
        world.run(1s);
        EXPECT_EQ(sheet->popoverView()->frame().y, 40);
        EXPECT_EQ(FUEModalWindowController::sharedController().modalViewController()->dimmingBackgroundView()->alpha(), 0);
        // The first pass turns to landscape and the second back to portrait, so the screen really
        // turns in each.
        user.rotate(alternative ? UIInterfaceOrientationPortrait : UIInterfaceOrientationLandscapeLeft);
        world.run(1s);
        EXPECT_EQ(placeOf("Second").maxX(), button->frame().maxX());
        EXPECT_TRUE(user.tap("Second"));
        world.run(1s);
        EXPECT_EQ(std::exchange(listener->log, ""), "chosen gone ");
    }
}

TEST_F(Popover, AMenuOutlastsAnAlertButMayGoWhenTheScreenTurns) {
    const auto sheet = menu();
    sheet->shouldDismissOnRotate = true;
    // The rectangle is in the button's coordinates. Its lower edge lies at 40 + 10 = 50 on the
    // screen, and the 10 points of overlap put the menu's top at 40.
    sheet->showPointingAtView(button, CGRect(0, 0, 10, 10), up);
    world.run(1s);
    const CGRect place = placeOf("First");
    EXPECT_EQ(place.y, 40);
    // An alert that comes and goes over the menu must leave it open and in its place.
    const auto alert = FUEAlertView::infoDialog();
    alert->show();
    alert->dismiss();
    world.run(1s);
    EXPECT_EQ(placeOf("First"), place);
    user.rotate(UIInterfaceOrientationLandscapeLeft);
    // Nothing was chosen, so going because of the turn counts as a cancel, reported before the
    // disappearance.
    EXPECT_EQ(listener->log, "cancelled gone ");
}

TEST_F(Popover, AControllerPointsAtItsSourceAndOnlyReportsATapBesideIt) {
    const auto popover = make<FUEPopoverViewController>(content());
    popover->sourceView = button;
    popover->permittedArrowDirections = up;
    popover->delegate = listener;
    // The same controller is presented twice. The second time there is no animation, so
    // viewDidAppear has to install the popover instead of the animator.
    for (const bool animated : {true, false}) {
        root->presentViewController(popover, animated);
        world.run(1s);
        user.rotate(animated ? UIInterfaceOrientationLandscapeLeft : UIInterfaceOrientationPortrait);
        // Up, with a width of 200: x is the button's middle + 1 - 100, and y is its lower edge,
        // 80, less the overlap of 10.
        EXPECT_EQ(popover->view()->frame(), CGRect(button->center().x - 99, 70, 200, 100));
        user.tap(*popover->view());
        // The tap before it, on the popover itself, must add nothing to the log; this one adds a
        // single cancel and leaves the controller presented.
        user.tap(CGPoint{100, 500});
        EXPECT_EQ(std::exchange(listener->log, ""), "cancel ");
        EXPECT_EQ(root->presentedViewController(), popover);
        root->dismissViewControllerAnimated(true);
        world.run(1s);
    }
}

TEST_F(Popover, TheShimBracketsTransitionsAndRemovesThePresenterOnlyAfterAWholeOne) {
    struct Presentation : FUEPresentationController {
        explicit Presentation(std::string& log) : FUEPresentationController({}, {}), log(log) {}
        bool shouldRemovePresentersView() const override { return true; }
        void presentationTransitionWillBegin() override { log += "coming "; }
        void presentationTransitionDidEnd(bool completed) override { log += completed ? "there " : "stopped "; }
        void dismissalTransitionWillBegin() override { log += "going "; }
        void dismissalTransitionDidEnd(bool) override { log += "gone "; }
        std::string& log;
    };
    struct Animator : FUEViewControllerAnimatedTransitioning {
        // Hands out a new presentation for each request, all writing to the animator's log, so the
        // log spans both attempts and the dismissal.
        std::shared_ptr<FUEPresentationController> presentationControllerForPresentingViewController(UIViewController&) override {
            return make<Presentation>(log);
        }
        double transitionDuration(UIViewControllerContextTransitioning&) override { return 0; }
        void animateTransition(const UITransitionContext& context) override { context->completeTransition(completes); }
        std::string log;
        // False at first, so the first transition ends as not completed and the presenter's view
        // must stay in its window.
        bool completes = false;
    };
    const auto presented = content();
    const auto animator = std::make_shared<Animator>();
    const auto shim = make<FUEPresentationAnimationShim>(presented, animator);
    root->presentViewController(presented, true);
    EXPECT_NE(root->view()->window(), nullptr);
    animator->completes = true;
    root->presentViewController(presented, true);
    // After a completed transition the presenter's view is gone from the window, as
    // shouldRemovePresentersView asks.
    EXPECT_EQ(root->view()->window(), nullptr);
    root->dismissViewControllerAnimated(true);
    EXPECT_EQ(animator->log, "coming stopped coming there going gone ");
}

TEST_F(Popover, TheSystemsPopoverCanWearTheBubble) {
    const auto presented = content();
    const auto background = make<FUEUIPopoverBackgroundView>();
    // Centred at 720, a bubble 200 wide would reach 820 on a screen 768 wide. The system has to
    // shift it, so the arrow's offset isn't 0 and drawRect must take it into account.
    button->setFrame({700, 40, 40, 40});
    presented->setModalPresentationStyle(UIModalPresentationPopover);
    presented->popoverPresentationController()->sourceView = button;
    presented->popoverPresentationController()->sourceRect = button->bounds();
    presented->popoverPresentationController()->backgroundView = background;
    root->presentViewController(presented, true);
    world.run(1s);
    // The background extends 13 points beyond the content on each side, the same insets that make
    // 200 by 100 of 174 by 74.
    EXPECT_EQ(background->frame(), presented->view()->frame().insetBy({-13, -13, -13, -13}));
    EXPECT_NEAR(background->frame().x + middleOfArrow(*background, up).value_or(0), 720, 0.5);
}

}  // namespace
}  // namespace dulm
