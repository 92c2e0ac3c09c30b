#include "platform/ui/view_controller.h"

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"
#include "platform/ui/testing/user.h"

namespace dulm {

using Calls = std::vector<std::string>;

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
        coordinator.animateAlongsideTransition({}, [this](auto&) { calls.push_back(name + " has turned"); });
    }
    unsigned supportedInterfaceOrientations() const override { return orientations; }
    bool prefersStatusBarHidden() const override { return hidesStatusBar; }
    std::string name;
    Calls& calls;
    unsigned orientations = UIInterfaceOrientationMaskAll;
    bool hidesStatusBar = false;
};

struct Controllers : testing::Test {
    Controllers() {
        window->setRootViewController(root);
        window->makeKeyAndVisible();
    }
    Calls told() { return std::exchange(calls, {}); }
    SimulatedWorld world;
    Calls calls;
    std::shared_ptr<UIWindow> window = make<UIWindow>();
    std::shared_ptr<Screen> root = make<Screen>("root", calls), other = make<Screen>("other", calls);
};

TEST_F(Controllers, LoadOnceAndComeWithTheirView) {
    EXPECT_EQ(told(), (Calls{"root loads", "root comes", "root is there"}));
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
    EXPECT_EQ(told(), (Calls{"other loads", "root goes slowly", "other comes slowly"}));
    bool along = false;
    EXPECT_TRUE(root->transitionCoordinator()->animateAlongsideTransition([&](auto&) { along = true; }));
    EXPECT_TRUE(along);
    other->dismissViewControllerAnimated(true, [&] { calls.push_back("dismissed"); });  // waits for the end of the first
    world.run(401ms);
    EXPECT_EQ(told(), (Calls{"root is gone slowly", "other is there slowly", "presented", "other goes slowly", "root comes slowly"}));
    EXPECT_TRUE(UIScreen::mainScreen().isStatusBarHidden());
    world.run(401ms);
    EXPECT_EQ(told(), (Calls{"other is gone slowly", "root is there slowly", "dismissed"}));
    EXPECT_FALSE(UIScreen::mainScreen().isStatusBarHidden());
    EXPECT_EQ(root->presentedViewController(), nullptr);
    EXPECT_EQ(root->view()->window(), window);
}

TEST_F(Controllers, MayComeInTheirOwnWay) {
    struct Animator : UIViewControllerAnimatedTransitioning, UIViewControllerTransitioningDelegate, std::enable_shared_from_this<Animator> {
        explicit Animator(Calls& calls) : calls(calls) {}
        std::shared_ptr<UIViewControllerAnimatedTransitioning> animationControllerForPresentedController(UIViewController&,
                                                                                                         UIViewController&) override {
            return shared_from_this();
        }
        double transitionDuration(UIViewControllerContextTransitioning&) override { return 1; }
        void animateTransition(const std::shared_ptr<UIViewControllerContextTransitioning>& now) override {
            context = now;
            context->containerView->addSubview(context->toView);
        }
        void animationEnded(bool completed) override { calls.push_back(completed ? "ended" : "called off"); }
        Calls& calls;
        std::shared_ptr<UIViewControllerContextTransitioning> context;
    };
    const auto animator = std::make_shared<Animator>(calls);
    other->transitioningDelegate = animator;
    other->modalPresentationStyle = UIModalPresentationCustom;
    root->presentViewController(other, true);
    told();
    animator->context->completeTransition(false);
    EXPECT_EQ(told(), (Calls{"other goes slowly", "other is gone slowly", "called off"}));
    EXPECT_EQ(other->view()->window(), nullptr);
    root->presentViewController(other, true);
    told();
    animator->context->completeTransition(true);
    animator->context->completeTransition(true);
    EXPECT_EQ(told(), (Calls{"other is there slowly", "ended"}));
    EXPECT_NE(root->view()->window(), nullptr);  // still to be seen behind it
    animator->context = nullptr;
}

TEST_F(Controllers, TurnWithThePhone) {
    told();
    User user;
    EXPECT_TRUE(user.rotate(UIInterfaceOrientationLandscapeLeft));
    EXPECT_EQ(told(), (Calls{"root gets 667", "root has turned"}));
    EXPECT_EQ(root->view()->frame(), CGRect(0, 0, 667, 375));
    root->orientations = UIInterfaceOrientationMaskLandscape;
    EXPECT_FALSE(user.rotate(UIInterfaceOrientationPortrait));
    EXPECT_EQ(root->view()->frame().width, 667);
}

}  // namespace dulm
