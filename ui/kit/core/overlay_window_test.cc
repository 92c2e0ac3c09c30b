#include "ui/kit/core/overlay_window.h"

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"

namespace dulm {
namespace {

TEST(OverlayWindow, KeepsOverlaysInFrontAndInOrder) {
    SimulatedWorld world;
    const auto window = make<FUEOverlayWindow>();
    window->makeKeyAndVisible();
    const auto toast = make<UIView>(), menu = make<UIView>(), message = make<UIView>(), screen = make<UIView>(window->bounds());
    toast->accessibilityViewIsModal = true;
    window->activateOverlay(toast, UIWindowLevelStatusBar);
    window->activateOverlay(menu, UIWindowLevelNormal);
    window->activateOverlay(message, UIWindowLevelNormal);
    window->addSubview(screen);
    window->deactivateOverlay(screen);
    EXPECT_EQ(window->overlays(), (std::vector{menu, message, toast}));
    EXPECT_EQ(window->hitTest({5, 5}, nullptr), toast);
    EXPECT_TRUE(window->overlayView()->accessibilityViewIsModal);

    toast->removeFromSuperview();
    window->activateOverlay(window->overlays().front(), UIWindowLevelAlert);
    EXPECT_EQ(window->overlays(), (std::vector{message, menu}));
    EXPECT_FALSE(window->overlayView()->accessibilityViewIsModal);

    window->deactivateOverlay(menu);
    message->setUserInteractionEnabled(false);
    EXPECT_EQ(window->hitTest({5, 5}, nullptr), screen);
    window->deactivateOverlay(message);
    EXPECT_TRUE(window->overlayView()->isHidden());
}

}  // namespace
}  // namespace dulm
