#pragma once
#include "platform/dispatch/testing/world.h"
#include "platform/ui/testing/user.h"
#include "ui/kit/core/registration.h"
#include "ui/kit/navigation/navigation_controller.h"

namespace dulm {

/// A screen with a long scroll view, which counts its appearances and answers what it is given.
struct TestScreen : UIViewController, FUENavigationCustomization {
    explicit TestScreen(const std::string& name, FUENavigationStyleRef style = nullptr) : style(std::move(style)) {
        navigationItem()->title = name;
        scroll->setContentSize({100, 3000});
    }
    void loadView() override { setView(scroll); }
    void viewDidLoad() override { hear(""); }
    void viewWillAppear(bool) override { hear("("); }
    void viewDidAppear(bool) override { hear("["); }
    void viewWillDisappear(bool) override { hear("]"); }
    void viewDidDisappear(bool) override { hear(")"); }
    void hear(const char* notice) {
        heard += notice;
        if (onNotice) onNotice();
    }
    FUENavigationStyleRef navigationStyle() override { return style; }
    std::optional<std::vector<std::shared_ptr<UIScrollView>>> navigationSecondaryScrollViews() override { return secondaries; }
    std::shared_ptr<UIView> navigationCustomHeaderBackgroundView() override { return background; }
    std::shared_ptr<UIView> navigationBannerView() override { return banner; }

    const std::shared_ptr<UIScrollView> scroll = make<UIScrollView>(UIScreen::mainScreen().bounds());
    FUENavigationStyleRef style;
    std::vector<std::shared_ptr<UIScrollView>> secondaries;
    std::shared_ptr<UIView> background, banner;
    std::string heard;  // "([])" for one whole appearance
    Job onNotice;
};

/// A phone whose window is filled by a navigation controller of the kit.
struct NavigationWorld : SimulatedWorld {
    explicit NavigationWorld(int seed = 0) : SimulatedWorld(seed) {
        registerKitClasses();
        window->makeKeyAndVisible();
    }
    void show(const std::shared_ptr<UIViewController>& root, FUENavigationStyleRef style = nullptr) {
        navigation = make<FUENavigationController>(root, std::move(style));
        window->setRootViewController(navigation);
        settle();
    }
    std::shared_ptr<TestScreen> push(const std::string& name) {
        auto screen = make<TestScreen>(name);
        navigation->pushViewController(screen, true);
        settle();
        return screen;
    }
    void settle() { run(2s); }

    std::string stack() const {
        std::string titles;
        for (auto& screen : navigation->viewControllers()) titles += screen->title();
        return titles;
    }
    FUENavigationHeaderView& header() const { return *navigation->kitHeaderViewForViewController(*navigation->topViewController()); }
    std::vector<FUENavigationHeaderView*> headersOnScreen() const {
        std::vector<FUENavigationHeaderView*> headers;
        const std::function<void(UIView&)> look = [&](UIView& view) {
            if (auto* one = dynamic_cast<FUENavigationHeaderView*>(&view)) headers.push_back(one);
            for (auto& subview : view.subviews()) look(*subview);
        };
        look(*window);
        return headers;
    }

    const std::shared_ptr<UIWindow> window = make<UIWindow>();
    std::shared_ptr<FUENavigationController> navigation;
    User user;
};

}  // namespace dulm
