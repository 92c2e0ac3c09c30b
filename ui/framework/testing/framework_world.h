#pragma once
#include "platform/dispatch/testing/world.h"
#include "platform/graphics/testing/fixed_typesetter.h"
#include "platform/ui/testing/user.h"
#include "platform/ui/view_controller.h"
#include "ui/framework/base/window.h"

namespace dulm {

/// A phone that shows the application's window with an empty screen, and a user in front of it. Texts are measured by a table.
struct FrameworkWorld : SimulatedWorld {
    explicit FrameworkWorld(UIDevice::Idiom idiom = UIDevice::Phone, uint64_t seed = 0) : SimulatedWorld(seed) {
        UIDevice& device = UIDevice::current();
        device.idiom = idiom;
        if (idiom == UIDevice::Pad) {
            device.screenWidth = 768;
            device.screenHeight = 1024;
        }
        Typesetter::use(make<FixedTypesetter>());
        window = make<JEUWindow>();
        window->setRootViewController(make<UIViewController>());
        window->makeKeyAndVisible();
    }

    UIViewController& controller() const { return *window->rootViewController(); }
    UIView& screen() const { return *controller().view(); }
    template <class T, class... A>
    std::shared_ptr<T> add(A&&... arguments) {
        const auto view = make<T>(std::forward<A>(arguments)...);
        screen().addSubview(view);
        return view;
    }

    std::shared_ptr<JEUWindow> window;
    User user;
};

}  // namespace dulm
