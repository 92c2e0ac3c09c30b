#include "ui/kit/side_panel/panel_view_controller.h"

#include <gtest/gtest.h>

#include "platform/ui/touch_screen.h"
#include "ui/kit/core/testing/screen_world.h"

namespace dulm {
namespace {

using Screen = std::shared_ptr<UIViewController>;

/// Writes down what it hears: "+" for a panel that comes, "-" for one that has gone.
struct Child : UIViewController, FUEPanelViewControllerChild {
    void panelViewControllerWillShowPanelViewController(FUEPanelViewController&, const Screen&) override { heard += '+'; }
    void panelViewControllerDidHidePanelViewController(FUEPanelViewController&, const Screen&) override { heard += '-'; }
    bool prefersStatusBarHidden() const override { return hidesStatusBar; }
    std::string heard;
    bool hidesStatusBar = false;
};

/// The phone is 320 points wide, so the panel takes 264.
struct SidePanel : testing::Test, ScreenWorld {
    explicit SidePanel(bool rightToLeft = false) : ScreenWorld(UIDevice::Phone, 1, rightToLeft) {
        controller = make<FUEPanelViewController>();
        controller->setMainViewController(main);
        controller->setPanelViewController(panel);
        window->setRootViewController(controller);
        controller->attachPanelSlideGestureRecognizerToView(*main->view());
        world.run(1s);
    }
    void open() {
        controller->setPanelHidden(false, true);
        world.run(1s);
    }
    double right() { return panel->view()->frame().maxX(); }
    bool isGone() { return controller->isPanelHidden() && !panel->view()->superview() && !panel->parentViewController(); }

    std::shared_ptr<FUEPanelViewController> controller;
    const std::shared_ptr<Child> main = make<Child>(), panel = make<Child>();
};

TEST_F(SidePanel, LeavesRoomBesideItself) {
    const std::pair<double, double> widths[] = {{320, 264}, {375, 319}, {376, 320}, {768, 320}};
    for (const auto& [room, width] : widths) {
        window->setFrame({0, 0, room, 568});
        controller->setPanelHidden(false, false);
        EXPECT_EQ(right(), width) << room;
        controller->setPanelHidden(true, false);
    }
}

TEST_F(SidePanel, GoesWhereTheFingerLetsItGo) {
    const struct {
        double from, way;
        Duration takes, rests;
        bool opens;
    } drags[] = {
        {10, 155, 1s, 200ms, false},   {10, 162, 1s, 200ms, true},  // 0.6 of its width lies between
        {10, 40, 100ms, 0ms, true},                                 // a fling
        {250, -40, 100ms, 0ms, false}, {10, 500, 1s, 200ms, true}, {250, -100, 1s, 200ms, true}, {250, -110, 1s, 200ms, false},
    };
    for (const auto& drag : drags) {
        const bool wasOpen = drag.way < 0;
        controller->setPanelHidden(!wasOpen, false);
        user.drag({drag.from, 300}, {drag.from + drag.way, 310}, drag.takes, drag.rests);
        world.run(1s);
        EXPECT_EQ(right(), drag.opens ? 264 : 0) << drag.from << " by " << drag.way;
        EXPECT_NE(isGone(), drag.opens);
        EXPECT_NE(UIScreen::mainScreen().isStatusBarHidden(), !drag.opens);
    }
}

TEST_F(SidePanel, FollowsTheFingerWithinItsWidth) {
    auto& fingers = UITouchScreen::current();
    const auto finger = fingers.down({100, 300});
    for (const auto& [x, place] : {std::pair(150.0, 50.0), {40.0, 0.0}, {232.0, 132.0}, {390.0, 264.0}}) {
        world.run(100ms);
        fingers.move(finger, {x, 300});
        EXPECT_EQ(right(), place) << x;
    }
    user.rotate(UIInterfaceOrientationLandscapeRight);
    EXPECT_TRUE(isGone());
    fingers.move(finger, {200, 100});
    fingers.up(finger);
    world.run(1s);
    EXPECT_TRUE(isGone());
    EXPECT_EQ(panel->heard, "+-");
}

TEST_F(SidePanel, ComesFromTheEdgeAlone) {
    controller->detachPanelSlideGestureRecognizerFromView(*main->view());
    controller->attachPanelSlideGestureRecognizerToView(*main->view(), true);
    const struct {
        CGPoint from, to;
        bool opens;
    } drags[] = {{{30, 300}, {230, 300}, false}, {{20, 300}, {120, 450}, false}, {{20, 300}, {230, 320}, true}};
    for (const auto& drag : drags) {
        user.drag(drag.from, drag.to);
        world.run(1s);
        EXPECT_NE(isGone(), drag.opens) << drag.from.x;
    }
}

TEST_F(SidePanel, ClosesBesideItselfAndForAScreenReader) {
    const auto inner = make<Child>();
    main->addChildViewController(inner);
    const std::pair<const char*, std::function<void()>> ways[] = {
        {"tap", [&] { EXPECT_TRUE(user.tap("Close the side panel")); }},
        {"escape", [&] { EXPECT_TRUE(controller->accessibilityPerformEscape()); }},
    };
    for (const auto& [name, close] : ways) {
        open();
        EXPECT_TRUE(main->view()->accessibilityElementsHidden);
        EXPECT_TRUE(UIScreen::mainScreen().isStatusBarHidden());
        close();
        world.run(1s);
        EXPECT_TRUE(isGone()) << name;
        EXPECT_FALSE(main->view()->accessibilityElementsHidden);
        EXPECT_FALSE(UIScreen::mainScreen().isStatusBarHidden());
        EXPECT_FALSE(controller->accessibilityPerformEscape());
    }
    for (const auto& child : {main, panel, inner}) EXPECT_EQ(child->heard, "+-+-");
}

TEST_F(SidePanel, StaysWhenItIsOpenedAgainOnItsWayOut) {
    open();
    controller->setPanelHidden(true, true);
    world.run(100ms);
    open();
    EXPECT_EQ(right(), 264);
    EXPECT_TRUE(UIScreen::mainScreen().isStatusBarHidden());
    EXPECT_EQ(panel->heard, "+");
    controller->setPanelHidden(true, true);
    controller->setPanelHidden(true, true);
    world.run(1s);
    EXPECT_TRUE(isGone());
}

/// Puts another panel in the place of the one of which it hears.
TEST_F(SidePanel, CanBeChangedByWhoeverHearsOfIt) {
    struct Impatient : Child, FUEPanelViewControllerDelegate {
        using Screen = std::shared_ptr<UIViewController>;
        void panelViewControllerDidHidePanelViewController(FUEPanelViewController& controller, const Screen&) override {
            if (!next) return;
            controller.setPanelViewController(next);
            ++changes;
        }
        void panelViewControllerWillCloseChildViewController(FUEPanelViewController& controller, const Screen&, bool, double) override {
            controller.setPanelViewController(next);
            ++changes;
        }
        Screen next;
        int changes = 0;
    };
    for (const bool asDelegate : {false, true}) {
        const auto impatient = make<Impatient>();
        controller->setMainViewController(impatient);
        controller->setPanelViewController(panel);
        open();
        impatient->next = make<Child>();
        if (asDelegate) controller->delegate = weak(impatient.get());
        controller->setPanelHidden(true, true);
        world.run(1s);
        EXPECT_TRUE(isGone());
        EXPECT_EQ(controller->panelViewController(), impatient->next);
        EXPECT_GE(impatient->changes, 1);
    }
}

TEST_F(SidePanel, LeavesNothingBehind) {
    main->hidesStatusBar = true;
    open();
    controller->setPanelViewController(make<Child>());
    EXPECT_FALSE(panel->view()->superview());
    EXPECT_EQ(panel->heard, "+-");
    EXPECT_TRUE(UIScreen::mainScreen().isStatusBarHidden());  // as before

    open();
    const auto next = make<Child>();
    controller->setMainViewController(next);
    EXPECT_TRUE(next->view()->accessibilityElementsHidden);
    EXPECT_FALSE(main->view()->accessibilityElementsHidden);
    controller->setPanelHidden(true, false);
    EXPECT_FALSE(UIScreen::mainScreen().isStatusBarHidden());

    const auto hosts = make<UIView>();
    controller->attachPanelSlideGestureRecognizerToView(*hosts);
    window->setRootViewController(root);
    controller.reset();
    world.run(1s);
    EXPECT_TRUE(hosts->gestureRecognizers().empty());
}

struct MirroredSidePanel : SidePanel {
    MirroredSidePanel() : SidePanel(true) {}
};

TEST_F(MirroredSidePanel, ComesFromTheRight) {
    user.drag({310, 300}, {100, 300});
    world.run(1s);
    EXPECT_EQ(panel->view()->frame().x, 56);
    EXPECT_EQ(placeOf("Close the side panel"), CGRect(0, 0, 56, 568));
    user.drag({100, 300}, {150, 300}, 100ms);
    world.run(1s);
    EXPECT_TRUE(isGone());
}

}  // namespace
}  // namespace dulm
