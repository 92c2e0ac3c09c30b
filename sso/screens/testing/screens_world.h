#pragma once
#include "platform/ui/testing/user.h"
#include "platform/ui/view_controller.h"
#include "sso/testing/sso_world.h"
#include "ui/kit/core/overlay_window.h"
#include "ui/kit/core/registration.h"

namespace dulm {

/// A phone with services, an empty screen and a user before it.
template <class World>
struct WithScreens : World {
    using World::launchAgain, World::phone, World::run;
    WithScreens() { showWindow(); }
    ~WithScreens() { dropScreens(); }
    void relaunch() {
        dropScreens();
        World::relaunch();
        showWindow();
    }
    /// The system ends the program without a word, and the user opens it again.
    void killAndRelaunch() {
        phone->kill();
        dropScreens();
        launchAgain();
        showWindow();
    }
    void showWindow() {
        registerKitClasses();
        root = make<UIViewController>();
        window = make<FUEOverlayWindow>();
        window->setRootViewController(root);
        window->makeKeyAndVisible();
    }
    void dropScreens() {
        root = nullptr;
        window = nullptr;
    }
    void setOffline(bool offline) {
        if (offline) return this->network->failOn("http", NSURLErrorNotConnectedToInternet);
        this->network->on("http", [this](const ServerRequest& request) { return this->services.answer(request); });
    }
    /// Waits until a finger can reach it.
    bool tap(const std::string& name) {
        for (int tries = 0; tries < 20; ++tries) {
            if (user.tap(name)) return true;
            phone->run(500ms);
        }
        return false;
    }
    /// Of the way through the sign-in pages; more steps than there are go on to the end.
    void goThroughPages(size_t steps, const services::User& person = services::sampleUser()) {
        for (const auto& step : signInSteps(person.email)) {
            if (steps-- == 0 || !tap(step.tap)) return;
            run(500ms);
            if (!step.type.empty()) user.type(step.type);
        }
    }

    std::shared_ptr<UIViewController> root;
    std::shared_ptr<FUEOverlayWindow> window;
    User user;
};

/// With the sign-in library.
using SSOScreensWorld = WithScreens<SSOWorld>;

}  // namespace dulm
