#pragma once
#include "platform/dispatch/testing/world.h"
#include "platform/ui/testing/user.h"
#include "platform/ui/view_controller.h"
#include "ui/kit/core/overlay_window.h"
#include "ui/kit/core/registration.h"
#include "ui/kit/core/testing/right_to_left.h"

namespace dulm {

/// A phone or a tablet that shows an empty screen, and its user: the ground for what the kit puts on it.
struct ScreenWorld {
    explicit ScreenWorld(UIDevice::Idiom idiom = UIDevice::Phone, uint64_t seed = 1, bool rightToLeft = false) : world(seed) {
        UIDevice& device = UIDevice::current();
        device.idiom = idiom;
        device.screenWidth = idiom == UIDevice::Pad ? 768 : 320;
        device.screenHeight = idiom == UIDevice::Pad ? 1024 : 568;
        if (rightToLeft) readFromRightToLeft();
        registerKitClasses();
        window = make<FUEOverlayWindow>();
        window->setRootViewController(root);
        window->makeKeyAndVisible();
    }

    /// Of the view with that name, on the screen.
    CGRect placeOf(const std::string& name) const { return user.find(name) ? user.find(name)->accessibilityFrame() : CGRect(); }

    SimulatedWorld world;
    const std::shared_ptr<UIViewController> root = make<UIViewController>();
    std::shared_ptr<FUEOverlayWindow> window;
    User user;
};

inline void PrintTo(const CGRect& rect, std::ostream* out) {
    *out << rect.x << ", " << rect.y << ", " << rect.width << " x " << rect.height;
}

}  // namespace dulm
