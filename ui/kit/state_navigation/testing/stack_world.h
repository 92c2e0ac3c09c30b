/*
 * Lets tests drive a real navigation controller on a simulated phone. A test sets the fields of a
 * `StackScreen`, which then gives them as its answers, and reads from other fields what the screen
 * was told. `StackWorld` prepares the device and the window. `show` puts the controller on the
 * screen, and `push` adds a shaped screen, and both let time run so that transitions can end
 * before the test looks.
 */
#pragma once
#include "platform/dispatch/testing/world.h"
#include "platform/ui/testing/user.h"
#include "ui/kit/core/registration.h"
#include "ui/kit/state_navigation/navigation_controller.h"

namespace dulm {

/// A screen that answers what it is given, and writes down what it hears.
struct StackScreen : UIViewController, FUEUIViewController {
    // The name becomes the title, from which `stack` builds its text, so one letter for each
    // screen reads best.
    explicit StackScreen(const std::string& name) { setTitle(name); }

    bool hasView() const override { return bringsView; }
    bool isTransientController() const override { return isTransient; }
    bool extendsToTopEdge() const override { return extends; }
    std::optional<UIStatusBarStyle> statusBarStyle() const override { return statusBar; }
    unsigned supportedInterfaceOrientations() const override { return orientations; }
    std::optional<FUEUINavigationHeaderViewType> headerViewType() const override { return headerType; }
    bool headerViewShowsHorizontalMargins() const override { return floats; }
    // The height is fixed at 50, against 44 for the footer, so the two can be told apart in a
    // viewport.
    void loadHeaderViewWithBounds(const CGRect& bounds) override { ownHeader = make<UIView>(CGRect(0, 0, bounds.width, 50)); }
    View headerView() const override { return ownHeader; }
    bool loadsFooterView() const override { return hasFooter; }
    void loadFooterViewWithBounds(const CGRect& bounds) override { footer = make<UIView>(CGRect(0, 0, bounds.width, 44)); }
    View footerView() const override { return footer; }
    TransitionType transitionTypeForView() const override { return viewMoves; }
    TransitionType transitionTypeForHeader() const override { return headerMoves; }
    TransitionType transitionTypeForFooter() const override { return footerMoves; }
    FUEUITransitionClass transitionClass() const override { return ownTransition; }

    void viewWillAppear(bool) override { hear("("); }
    void viewDidAppear(bool) override { hear("["); }
    void viewWillDisappear(bool) override { hear("]"); }
    void viewDidDisappear(bool) override { hear(")"); }
    // Goes through `hear` so that `onNotice` runs at loading too.
    void viewDidLoad() override { hear(""); }
    void hear(const char* notice) {
        // Written down before the hook runs, so a test that acts inside `onNotice` already finds
        // the notice in `appearances`.
        appearances += notice;
        if (onNotice) onNotice();
    }
    // Up on "will" and down on "did", so the count is 1 during a push and back at 0 after it.
    // Anything else at rest means that a call came without its partner.
    void controllerWillPush(bool) override { ++unansweredPushes; }
    void controllerDidPush(bool) override { --unansweredPushes; }
    void controllerWillPop(bool) override { ++unansweredPops; }
    void controllerDidPop(bool) override { --unansweredPops; }
    void viewportDidChangeAnimated(bool, const CGRect&, const CGRect& to) override { viewports.push_back(to); }
    void didRotateFromInterfaceOrientation(UIInterfaceOrientation) override { ++rotations; }

    bool bringsView = true, isTransient = false, extends = false, floats = false, hasFooter = false;
    std::optional<UIStatusBarStyle> statusBar;
    unsigned orientations = UIInterfaceOrientationMaskAll;
    std::optional<FUEUINavigationHeaderViewType> headerType;
    TransitionType viewMoves, headerMoves, footerMoves;
    FUEUITransitionClass ownTransition;
    View ownHeader, footer;

    std::string appearances;  // "([])" for a whole one
    Job onNotice;
    int unansweredPushes = 0, unansweredPops = 0, rotations = 0;
    std::vector<CGRect> viewports;
};

/// A phone of 320 by 568 points, whose window is filled by a `FUEUINavigationController`.
struct StackWorld : SimulatedWorld {
    explicit StackWorld(int seed = 0, UIDevice::Idiom idiom = UIDevice::Phone) : SimulatedWorld(seed) {
        UIDevice::current().idiom = idiom;
        UIDevice::current().screenWidth = 320;
        UIDevice::current().screenHeight = 568;
        registerKitClasses();
        window = make<UIWindow>();
        window->makeKeyAndVisible();
    }
    void show() {
        // Kept out of the constructor so that a test can fill or change the stack before it first
        // appears.
        window->setRootViewController(navigation);
        settle();
    }
    std::shared_ptr<StackScreen> push(const std::string& name, const std::function<void(StackScreen&)>& shape = {}) {
        const auto screen = make<StackScreen>(name);
        // Shaped before it is pushed, since the controller may ask for its answers as soon as it
        // gets the screen.
        if (shape) shape(*screen);
        navigation->pushViewController(screen, true);
        settle();
        return screen;
    }
    // Ten seconds are 25 times the standard duration of 0.4. A test with a transition longer than
    // that must run on by itself.
    void settle() { run(10s); }

    std::string stack() const {
        std::string titles;
        // Goes from the bottom up: pushing "A" and then "B" gives "AB".
        for (const auto& screen : navigation->viewControllers()) titles += screen->title();
        return titles;
    }
    std::shared_ptr<FUEUINavigationHeaderView> header() const {
        // Null also when the header is of another kind, such as the plain view in `ownHeader`.
        return std::dynamic_pointer_cast<FUEUINavigationHeaderView>(navigation->headerView());
    }

    std::shared_ptr<UIWindow> window;
    // Made before the constructor's body runs, hence before the device is set up there. It enters
    // the window in `show`.
    const std::shared_ptr<FUEUINavigationController> navigation = make<FUEUINavigationController>();
    User user;
};

}  // namespace dulm
