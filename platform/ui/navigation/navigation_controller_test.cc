/*
 * Drives a navigation controller in a simulated world and checks what it shows and whom it tells.
 * The pages and the listener append a line to one shared list for each callback, so the order
 * between page and delegate calls can be compared as a whole. A test puts pages on the screen with
 * show(), acts by code, touch or escape gesture, and lets time pass with world.run(). told() hands
 * over the list and empties it, so a later comparison sees just what came after.
 */
#include "platform/ui/navigation/navigation_controller.h"

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"
#include "platform/storage/file_manager.h"
#include "platform/ui/restoration.h"
#include "platform/ui/scroll_view.h"
#include "platform/ui/testing/user.h"

namespace dulm {
namespace {

using Calls = std::vector<std::string>;
using Stack = UINavigationController::Controllers;

// A page that writes down its appearance calls under its title. The two jobs let a test act from
// inside a callback, where a change of the stack is hardest to handle.
struct Page : UIViewController {
    Page(const std::string& name, Calls& calls) : calls(calls) {
        restorationIdentifier = name;
        navigationItem()->title = name;
    }
    // The scroll view exists before the view is loaded, so a test can reach it without loading the
    // page.
    void loadView() override { setView(scroll); }
    void viewDidLoad() override {
        // Noted at load time, because a page that is stacked later would look the same afterwards.
        wasStackedAtLoad = navigationController() != nullptr;
        if (atLoad) atLoad();
    }
    void viewWillAppear(bool) override {
        calls.push_back(title() + " comes");
        // The job is taken out before it runs, so a page that comes a second time doesn't repeat
        // it.
        if (atComing) std::exchange(atComing, nullptr)();
    }
    void viewDidAppear(bool) override { calls.push_back(title() + " is there"); }
    // "leaves" means that the page is going off the stack, "goes" that it is just covered or
    // otherwise hidden.
    void viewWillDisappear(bool) override { calls.push_back(title() + (isMovingFromParentViewController() ? " leaves" : " goes")); }
    void viewDidDisappear(bool) override { calls.push_back(title() + " is gone"); }
    void encodeRestorableStateWithCoder(NSKeyedArchiver& coder) override { coder.encodeObject(note, "note"); }
    void decodeRestorableStateWithCoder(NSKeyedUnarchiver& coder) override { note = coder.decodeObject("note").string(); }
    Calls& calls;
    std::string note;
    Job atLoad, atComing;
    bool wasStackedAtLoad = false;
    std::shared_ptr<UIScrollView> scroll = make<UIScrollView>();
};

// The delegate, which is also the animator when animates is set. With animates off it answers no
// animator and writes nothing down about being asked.
struct Listener : NSObject, UINavigationControllerDelegate, UIViewControllerAnimatedTransitioning {
    explicit Listener(Calls& calls) : calls(calls) {}
    void navigationControllerWillShowViewController(UINavigationController&, UIViewController& page, bool) override {
        calls.push_back("will show " + page.title());
    }
    void navigationControllerDidShowViewController(UINavigationController&, UIViewController& page, bool) override {
        calls.push_back("did show " + page.title());
    }
    UITransitionAnimator navigationControllerAnimationControllerForOperation(UINavigationController&,
                                                                             UINavigationControllerOperation operation, UIViewController&,
                                                                             UIViewController&) override {
        if (!animates) return nullptr;
        calls.push_back("animator for " + std::to_string(operation));
        return strong(this);
    }
    double transitionDuration(UIViewControllerContextTransitioning&) override { return 0.3; }
    void animateTransition(const UITransitionContext& context) override {
        calls.push_back("animate");
        // Ends the transition as late as transitionDuration promises: 0.3 s is 300 ms. The job
        // holds its own copy of the context, as the call has returned by then.
        mainQueue()->after(300ms, [context] { context->completeTransition(true); });
    }
    void animationEnded(bool) override { calls.push_back("ended"); }
    Calls& calls;
    bool animates = false;
};

struct Navigation : testing::Test {
    Navigation() { navigation->setDelegate(listener); }
    // The short run lets queued work happen. What the pages say meanwhile stays in the list, so a
    // test that compares later calls has to empty it first.
    void show(Stack stack) {
        navigation->setViewControllers(std::move(stack));
        window->setRootViewController(navigation);
        window->makeKeyAndVisible();
        world.run(1ms);
    }
    Calls told() { return std::exchange(calls, {}); }
    // Declared before the pages and the listener, which keep references to it: members go in
    // reverse order, so the list is still there when the fixture lets go of them.
    Calls calls;
    SimulatedWorld world;
    User user;
    std::shared_ptr<Page> a = make<Page>("a", calls), b = make<Page>("b", calls), c = make<Page>("c", calls);
    std::shared_ptr<Listener> listener = make<Listener>(calls);
    std::shared_ptr<UINavigationController> navigation = make<UINavigationController>();
    std::shared_ptr<UIWindow> window = make<UIWindow>();
};

// Without a window even an animated push starts no transition and loads no view. Once shown, just
// the top page is loaded and told; the page below waits.
TEST_F(Navigation, LoadsAndTellsNothingUntilItAppears) {
    navigation->pushViewController(a, true);
    navigation->pushViewController(b, true);
    world.run(1s);
    EXPECT_EQ(navigation->transitionCoordinator(), nullptr);
    EXPECT_EQ(b->navigationController(), navigation);
    EXPECT_FALSE(b->isViewLoaded());
    show({a, b});
    EXPECT_EQ(told(), (Calls{"will show b", "b comes", "did show b", "b is there"}));
    EXPECT_FALSE(a->isViewLoaded());
}

// Loading a pushes b, and the coming of b pushes c, so the stack changes twice while the first
// page is still being shown. Only c may end up in the window.
TEST_F(Navigation, ShowsWhatItsFirstPagesPushWhileTheyCome) {
    a->atLoad = [&] { navigation->pushViewController(b, false); };
    b->atComing = [&] { navigation->pushViewController(c, false); };
    show({a});
    EXPECT_EQ(a->view()->window(), nullptr);
    EXPECT_EQ(b->view()->window(), nullptr);
    EXPECT_EQ(c->view()->window(), window);
    // Counted one by one, as the list also holds calls of the pages that were passed over, such as
    // "b comes".
    for (const char* call : {"will show c", "c comes", "did show c", "c is there"})
        EXPECT_EQ(std::count(calls.begin(), calls.end(), call), 1) << call;
}

// The push falls into the running presentation. Both could give a reason to report b, but the
// delegate must hear of it once.
TEST_F(Navigation, TellsOnceOfAPushThatComesWhileItIsPresented) {
    window->setRootViewController(c);
    window->makeKeyAndVisible();
    navigation->pushViewController(a, false);
    c->presentViewController(navigation, true);
    navigation->pushViewController(b, false);
    world.run(1s);
    EXPECT_EQ(std::count(calls.begin(), calls.end(), "did show b"), 1);
}

// The finger has begun to drag b away from the edge when the controller is replaced. The touch
// must not stay bound to it: the next finger has to be accepted.
TEST_F(Navigation, GivesTheTouchesBackWhenItGoesUnderAFinger) {
    show({a, b});
    auto& screen = UITouchScreen::current();
    const auto finger = screen.down(CGPoint{5, 300});
    screen.move(finger, {80, 300});
    world.run(1s);
    // The fixture's own pointer goes first, so that it doesn't keep the controller alive when the
    // window changes its root.
    navigation = nullptr;
    window->setRootViewController(c);
    screen.up(finger);
    world.run(1s);
    const auto next = screen.down(CGPoint{99, 300});
    EXPECT_NE(next, nullptr);
    screen.up(next);
}

// The push asks for the animator and changes the stack before it returns, but the pages hear
// nothing until the world runs. That leaves time to add animations to the coordinator.
TEST_F(Navigation, AsksInsideTheCallAndRunsAfterIt) {
    show({a});
    told();
    listener->animates = true;
    navigation->pushViewController(b, true);
    // 1 is UINavigationControllerOperationPush.
    EXPECT_EQ(told(), Calls{"animator for 1"});
    EXPECT_EQ(navigation->viewControllers(), (Stack{a, b}));
    // Added after the push has returned, yet still in time: "along" follows right after "animate",
    // and "complete" comes after the delegate's "did show b".
    a->transitionCoordinator()->animateAlongsideTransition([&](auto&) { calls.push_back("along"); },
                                                           [&](auto&) { calls.push_back("complete"); });
    world.run(1s);
    EXPECT_EQ(told(), (Calls{"a goes", "b comes", "will show b", "animate", "along", "a is gone", "b is there", "ended", "did show b",
                             "complete"}));
    EXPECT_EQ(b->view()->window(), window);
    EXPECT_EQ(a->view()->window(), nullptr);
}

// A controller that isn't on the stack pops nothing. Popping to the root answers the pages in
// stack order, and the root itself can't be popped, so the next pop answers null although the
// first is still moving.
TEST_F(Navigation, PopsAnswerWhatLeft) {
    show({a, b, c});
    EXPECT_EQ(navigation->popToViewController(make<UIViewController>(), true), Stack());
    EXPECT_EQ(navigation->popToRootViewControllerAnimated(true), (Stack{b, c}));
    EXPECT_EQ(navigation->popViewControllerAnimated(true), nullptr);
    world.run(1s);
    EXPECT_EQ(navigation->childViewControllers(), Stack{a});
    EXPECT_EQ(navigation->transitionCoordinator(), nullptr);
}

// Pushes and pops at random, often in the middle of a transition, then checks that the stack, the
// window and the calls agree.
TEST_F(Navigation, EndsWithTheTopOnTheScreenWhateverComesBetween) {
    show({a});
    uint32_t dice = 1;
    // Starts from a fixed seed, so a failure comes back in the next run. The product wraps at 32
    // bits, and the division keeps the upper 16. The first roll is 1015568748 / 65536 = 15496,
    // which is even, so step 0 tries to pop the root.
    const auto roll = [&](uint32_t sides) { return (dice = dice * 1664525 + 1013904223) / 65536 % sides; };
    std::vector<std::shared_ptr<Page>> pages{a};
    for (int step = 0; step < 300; ++step) {
        if (roll(2)) {
            // The list keeps popped pages alive, so they can be checked as well.
            navigation->pushViewController(pages.emplace_back(make<Page>(std::to_string(step), calls)), roll(2));
        } else {
            navigation->popViewControllerAnimated(roll(2));
        }
        // Waits 0, 130, 260 or 390 ms, or not at all, so that the next step may meet a transition
        // at different points.
        if (roll(2)) world.run(roll(4) * 130ms);
        // Steps 0, 10, 20 and so on go further: they wait until things are at rest and check.
        if (step % 10) continue;
        world.run(1s);
        ASSERT_EQ(navigation->childViewControllers().size(), navigation->viewControllers().size());
        for (auto& page : pages) {
            const bool isTop = page == navigation->topViewController();
            // Asks whether the view is loaded first, as asking for the view would load it.
            ASSERT_EQ(page->isViewLoaded() && page->view()->window(), isTop) << step;
            const auto times = [&](const char* what) { return std::count(calls.begin(), calls.end(), page->title() + what); };
            // Each page must have appeared once more than it disappeared if it is on top, and
            // equally often if not. A missing or doubled call upsets the difference.
            ASSERT_EQ(times(" is there") - times(" is gone"), isTop) << step;
        }
    }
}

// The stack is already popped while the finger is down, and is put back when the finger lets go
// too early. A second part shows which drags count as going back.
TEST_F(Navigation, FollowsAFingerFromTheEdge) {
    show({a, b});
    told();
    auto& screen = UITouchScreen::current();
    const auto finger = screen.down(CGPoint{5, 300});
    for (double x : {30, 60, 80}) {
        screen.move(finger, {x, 300});
        world.run(1s);
    }
    EXPECT_EQ(navigation->viewControllers(), Stack{a});
    // The page follows the finger's way, not its place: from 5 to 80 is 75.
    EXPECT_NEAR(b->view()->layer()->presentationLayer()->frame().x, 75, 0.1);
    screen.up(finger);
    world.run(1s);
    EXPECT_EQ(navigation->viewControllers(), (Stack{a, b}));
    // The pages hear of the way there and of the way back, so each "comes" or "goes" still has its
    // partner. The delegate isn't told that b did show again.
    EXPECT_EQ(told(), (Calls{"b leaves", "a comes", "will show a", "a goes", "b comes", "a is gone", "b is there"}));
    EXPECT_EQ(b->view()->frame().x, 0);
    EXPECT_EQ(navigation->navigationBar()->topItem(), b->navigationItem());
    EXPECT_FALSE(b->isMovingFromParentViewController());

    b->scroll->setContentSize({2000, 2000});  // it would take the finger, if it didn't have to wait
    // Neither of these goes back: the first starts away from the edge, the second runs down along
    // it.
    user.drag({100, 300}, {350, 300});
    user.drag({5, 300}, {5, 100});
    EXPECT_EQ(navigation->viewControllers(), (Stack{a, b}));
    world.run(3s);
    user.drag({5, 300}, {250, 300}, 200ms, 200ms);
    world.run(1s);
    EXPECT_EQ(navigation->childViewControllers(), Stack{a});
}

// The second tap falls into the running transition and must not pop another page: b is on top
// afterwards, not a. At the root the escape gesture answers false, as there is nothing to go back
// to.
TEST_F(Navigation, LeadsBackByButtonAndByEscape) {
    show({a, b, c});
    EXPECT_TRUE(user.tap("Back"));
    user.tap(CGPoint{25, 42});  // while it moves
    world.run(1s);
    EXPECT_EQ(navigation->topViewController(), b);
    b->setTitle("new");
    EXPECT_NE(user.find("new"), nullptr);
    EXPECT_TRUE(UIScreenReader::current().performEscape());
    world.run(1s);
    EXPECT_FALSE(UIScreenReader::current().performEscape());
}

// The title changes between touch and release. The bar has to show it without replacing the
// pressed button, or the release would go nowhere.
TEST_F(Navigation, ANewTitleTakesNoButtonFromUnderAFinger) {
    show({a, b});
    const auto touch = UITouchScreen::current().down(User::middleOf(*user.find("Back")));
    b->setTitle("new");
    world.run(50ms);
    EXPECT_NE(user.find("new"), nullptr);
    UITouchScreen::current().up(touch);
    world.run(1s);
    EXPECT_EQ(navigation->topViewController(), a);
}

TEST_F(Navigation, MakesRoomForItsBar) {
    show({a});
    // Answers where the view begins and how far its content is inset. The run lets the layout
    // happen first.
    const auto room = [&] {
        world.run(1ms);
        return std::pair(int(a->view()->frame().y), int(a->scroll->contentInset().top));
    };
    // A translucent bar covers the view, so the content is inset by 64. An opaque one pushes the
    // view down by 64 instead. With the bar hidden the status bar's 20 remain, so the bar itself
    // takes 44.
    EXPECT_EQ(room(), std::pair(0, 64));
    EXPECT_EQ(a->topLayoutGuideLength(), 64);
    navigation->navigationBar()->translucent = false;
    EXPECT_EQ(room(), std::pair(64, 0));
    navigation->setNavigationBarHidden(true);
    EXPECT_EQ(room(), std::pair(0, 20));
    EXPECT_EQ(navigation->navigationBar()->alpha(), 0) << "it lies above the view, and the view may slide down";
    UIScreen::mainScreen().setStatusBarHidden(true);
    EXPECT_EQ(room(), std::pair(0, 0));
}

// Saves a stack with a presented page, starts anew and compares. Then it checks two cases that
// must not restore: another account, and a file that can't be read.
TEST_F(Navigation, ComesBackAsItWasLeft) {
    struct Application : UIStateRestorationDelegate {
        bool applicationShouldSaveApplicationState(NSKeyedArchiver& coder) override {
            coder.encodeObject(account, "account");
            return true;
        }
        bool applicationShouldRestoreApplicationState(NSKeyedUnarchiver& coder) override {
            return coder.decodeObject("account").string() == account;
        }
        std::string account = "first";
    };
    const auto application = std::make_shared<Application>();
    auto& restoration = UIStateRestoration::current();
    // The last part of the path is the page's identifier, which Page also uses as its title.
    restoration.setClass("Page", [&](auto& path, auto&) { return make<Page>(path.back(), calls); });
    // Stands for a new start of the application: new window, new controller, new first page. Just
    // the application object stays, and with it the account.
    const auto launch = [&] {
        window->setHidden(true);
        window = make<UIWindow>();
        navigation = make<UINavigationController>(make<Page>("a", calls));
        navigation->restorationIdentifier = "root";
        window->setRootViewController(navigation);
        return restoration.start(application, window);
    };
    EXPECT_FALSE(launch());
    b->restorationClass = c->restorationClass = "Page";
    b->note = "half written";
    navigation->pushViewController(b, false);
    // This page has no identifier, so it isn't restored: three pages are left, two come back.
    navigation->pushViewController(make<UIViewController>(), false);
    window->makeKeyAndVisible();
    navigation->presentViewController(c, false);
    UIApplication::sharedApplication().enterBackground();

    ASSERT_TRUE(launch());
    ASSERT_EQ(navigation->viewControllers().size(), 2u);
    EXPECT_EQ(dynamic_cast<Page&>(*navigation->topViewController()).note, "half written");
    // A restored page must already be on the stack when its view loads, as one that was pushed
    // would be.
    EXPECT_TRUE(dynamic_cast<Page&>(*navigation->topViewController()).wasStackedAtLoad);
    EXPECT_EQ(navigation->visibleViewController()->title(), "c");
    EXPECT_TRUE(restoration.save());
    application->account = "second";
    EXPECT_FALSE(launch());
    auto& files = NSFileManager::defaultManager();
    EXPECT_TRUE(files.write(Data(std::string("spoilt")), files.libraryFolder() + "/Saved Application State/screens.archive"));
    EXPECT_FALSE(launch());
}

}  // namespace
}  // namespace dulm
