/*
 * Runs the header container in a simulated world with a window, a clock and a user, and checks
 * what can be seen or touched: frames, insets, hit tests, accessibility and the status bar. A
 * fixture is made anew for each test and holds one content inside one container. Tests change the
 * content's configuration or scroll offset, before or after showing it, and let a simulated second
 * pass where transitions or queued work must finish. The content reports its scrolling to the
 * header and notes the height it hears back, so both directions are covered.
 */
#include "ui/kit/header/header_view_controller.h"

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"
#include "platform/ui/navigation/navigation_controller.h"
#include "platform/ui/restoration.h"
#include "platform/ui/testing/user.h"
#include "ui/kit/core/resources.h"
#include "ui/kit/core/testing/right_to_left.h"

namespace dulm {
namespace {

/// Does what content is asked to do.
struct Content : UIViewController, UIScrollViewDelegate, FUEFlexibleHeaderLayoutObserver {
    // One name serves as title and as restoration identifier, so a test can find the screen by its
    // text and restoration can build it again from the last part of its path.
    explicit Content(const std::string& name) { navigationItem()->title = restorationIdentifier = name; }
    // The scroll view is the screen's whole view, which is why hit tests below expect it and not
    // some parent.
    void loadView() override { setView(scroll); }
    void viewDidLoad() override {
        scroll->setContentSize({100, 3000});
        // Weak, because the content owns the scroll view and a strong reference back would keep
        // both alive for good.
        scroll->setDelegate(weak(this));
        config().trackingScrollView = scroll;
    }
    void scrollViewDidScroll(UIScrollView&) override {
        // The check is needed: one test shows this content without a container, and then there is
        // no header.
        if (const auto header = fue_flexibleHeader(*this)) header->trackingScrollViewDidScroll();
    }
    void flexibleHeaderDidChangeLayout(NRVFlexibleHeaderView& header) override { heightHeard = header.frame().height; }
    FUEHeaderConfiguration& config() { return fue_headerConfig(*this); }
    const std::shared_ptr<UIScrollView> scroll = make<UIScrollView>();
    double heightHeard = 0;
};

struct HeaderContainer : testing::Test {
    void show(const std::shared_ptr<UIViewController>& root) {
        window->setRootViewController(root);
        window->makeKeyAndVisible();
        world.run(1s);
    }
    // Hides the navigation controller's own bar, since the screens bring their headers with them,
    // and sets the stack before it is shown, so nothing is pushed with an animation.
    std::shared_ptr<UINavigationController> showInStack(const UINavigationController::Controllers& stack) {
        const auto navigation = make<UINavigationController>();
        navigation->setNavigationBarHidden(true);
        navigation->setViewControllers(stack);
        show(navigation);
        return navigation;
    }
    // Stays first: members are made in this order and destroyed in reverse, so the world is there
    // before the window and the controllers and outlives them. `container` and `width` likewise
    // need the members above them.
    SimulatedWorld world;
    User user;
    std::shared_ptr<UIWindow> window = make<UIWindow>();
    const std::shared_ptr<Content> content = make<Content>("First");
    const std::shared_ptr<FUEHeaderViewController> container = FUEHeaderViewControllerForContent(content);
    const double width = window->bounds().width;
    // The accessibility label by which the simulated user finds the back button.
    const std::string back = *FUEResources::sharedInstance().accessibilityNavigateBackString();
};

TEST_F(HeaderContainer, TheHeaderAndItsButtonFollowConfigurationAndScrolling) {
    const auto button = BWLButton::floatingButton();
    content->config().maximumHeight = 200;
    show(container);
    // Set after showing, unlike the height, so that a late change is covered as well.
    content->config().floatingActionButton = button;
    EXPECT_EQ(button->center(), (CGPoint{width - 28 - 16, 200}));
    // At offset -120 the content's top lies 120 below the window's, so the header shrinks from 200
    // to 120, and button and content must both learn of it.
    content->scroll->setContentOffset({0, -120});
    EXPECT_EQ(button->center().y, 120);
    EXPECT_EQ(content->heightHeard, 120);
    // The point lies inside the header, which is still 120 high, but on none of its controls, so
    // the touch has to fall through to the content.
    EXPECT_EQ(window->hitTest({100, 50}, nullptr), content->scroll);
    EXPECT_EQ(UIScreenReader::current().events.back().argument, Value("First"));
    EXPECT_EQ(UIScreenReader::current().elements(), (UIAccessibility::Elements{user.find("First"), button}));

    UIScreen& screen = UIScreen::mainScreen();
    EXPECT_EQ(screen.statusBarStyle(), UIStatusBarStyleDefault);
    content->config().backgroundColor = UIColor::blackColor();
    EXPECT_EQ(screen.statusBarStyle(), UIStatusBarStyleLightContent);
    // The background is still black here; an explicit style must win over the one derived from it.
    content->config().statusBarStyle = UIStatusBarStyleDefault;
    EXPECT_EQ(screen.statusBarStyle(), UIStatusBarStyleDefault);
}

TEST_F(HeaderContainer, ContentBelowTheHeaderCannotMoveIt) {
    content->config().headerViewInFrontOfContent = false;
    // Asks for shifting on purpose: with the header beside the content instead of over it, the
    // container has to turn this into no shifting and track no scroll view.
    content->config().behavior = NRVFlexibleHeaderShiftOffscreen;
    show(container);
    EXPECT_EQ(container->headerView()->shiftBehavior(), NRVFlexibleHeaderShiftNone);
    EXPECT_FALSE(container->headerView()->trackingScrollView());
    EXPECT_EQ(content->view()->frame(), window->bounds().insetBy({76, 0, 0, 0}));
}

TEST_F(HeaderContainer, NewContentLeavesNothingOfTheOld) {
    const auto own = make<UIView>(), picture = make<UIView>();
    // The header starts with a content view of its own. The list of subviews below shows that
    // `own` has replaced it and not joined it.
    EXPECT_TRUE(container->headerView()->contentView()->superview());
    content->config().contentView = own;
    content->config().contentViews = {picture};
    content->config().maximumHeight = 200;
    show(container);
    // From back to front: content view, content views, navigation view.
    EXPECT_EQ(container->headerView()->subviews(), (FUEHeaderConfiguration::Views{own, picture, container->headerNavigationView()}));
    EXPECT_EQ(own->frame(), CGRect(0, 0, width, 200));

    const auto next = make<Content>("Second");
    // Copying from a controller that has no configuration must not create an empty one on the
    // other.
    FUECopyHeaderConfiguration(*make<UIViewController>(), *next);
    EXPECT_FALSE(fue_hasHeaderConfig(*next));
    // The height of 200 goes along, but the views don't: at the end neither `own` nor `picture`
    // has a superview.
    FUECopyHeaderConfiguration(*content, *next);
    container->setContentViewController(next);
    // The old content speaks up after the swap. The header must stay at 200, not go to 300, and
    // show "Second"; the second that passes gives queued changes their chance to do harm.
    content->config().maximumHeight = 300;
    content->setTitle("Gone");
    world.run(1s);
    EXPECT_FALSE(fue_flexibleHeader(*content) || own->superview() || picture->superview() || content->view()->superview());
    EXPECT_EQ(content->scroll->contentInset().top, 0);
    // The new content starts with its top edge right at the header's bottom.
    EXPECT_EQ(next->scroll->contentOffset().y, -200);
    EXPECT_EQ(container->headerView()->frame(), CGRect(0, 0, width, 200));
    EXPECT_TRUE(user.find("Second"));
}

TEST_F(HeaderContainer, ContentStartsAtTheSamePlaceUnderEachNewHeaderAndAtTheTopWithoutOne) {
    const auto& scroll = content->scroll;
    show(container);
    // Grows, then shrinks. Room made for the header before must be replaced and not added to: the
    // second pass has to give 200, not 300.
    for (const double height : {100.0, 200.0, 120.0}) {  // the first takes it from a header that is still there
        content->config().maximumHeight = height;
        show(FUEHeaderViewControllerForContent(content));
        EXPECT_EQ(scroll->contentInset().top, height);
        EXPECT_EQ(scroll->contentOffset().y, -height);
        EXPECT_EQ(scroll->scrollIndicatorInsets.top, height);
    }
    // Without a container the room has to be given back, or the content would start below an empty
    // strip.
    show(content);
    EXPECT_EQ(scroll->contentInset().top, 0);
    EXPECT_EQ(scroll->scrollIndicatorInsets.top, 0);
}

TEST_F(HeaderContainer, ContentThatComesBackHasItsRoomFromTheHeaderAboveIt) {
    show(container);
    {
        const auto other = make<FUEHeaderViewController>(nullptr);
        container->setContentViewController(nullptr);
        other->setContentViewController(content);
        show(other);
        other->setContentViewController(nullptr);
        // The content is back in the first container while `other` is still the window's root.
        // From here its insets must follow the first header, not the one it has just left.
        container->setContentViewController(content);
    }
    content->config().maximumHeight = 200;
    show(container);
    EXPECT_EQ(content->scroll->contentInset().top, 200);
    EXPECT_EQ(content->scroll->contentOffset().y, -200);
    // Rotation causes a new layout, which must neither add the inset again nor lose it.
    user.rotate(UIInterfaceOrientationLandscapeLeft);
    EXPECT_EQ(content->scroll->contentInset().top, 200);
}

TEST_F(HeaderContainer, AHeaderThatHasLeftComesBackWhenItsScrollViewGoes) {
    content->config().behavior = NRVFlexibleHeaderShiftOffscreenHidingStatusBar;
    const auto next = make<Content>("Second");
    // The second content wants the same behavior, so a header that returns does so because its
    // scroll view changed and not because hiding was switched off.
    FUECopyHeaderConfiguration(*content, *next);
    show(container);
    // Three ways to lose the tracked scroll view: content without one, content with another, and
    // the same content giving it up. The last must stay last, because `viewDidLoad` sets the
    // tracking once and no later pass could hide the header again.
    const Job changes[] = {[&] { container->setContentViewController(make<UIViewController>()); },
                           [&] { container->setContentViewController(next); },
                           [&] { content->config().trackingScrollView = std::weak_ptr<UIScrollView>(); }};
    for (const Job& change : changes) {
        container->setContentViewController(content);
        // Goes in steps, since the header shifts with the movement from one offset to the next.
        for (const double y : {0, 500, 1000}) content->scroll->setContentOffset({0, y});
        // Ends the test here if the header didn't leave, as its return would then prove nothing.
        ASSERT_TRUE(container->headerView()->isHidden());
        change();
        world.run(1s);
        // `change` refers into the array, so the difference of addresses is the index of the
        // change that failed.
        EXPECT_FALSE(container->headerView()->isHidden() || UIScreen::mainScreen().isStatusBarHidden()) << &change - changes;
        EXPECT_EQ(container->headerView()->frame(), CGRect(0, 0, width, 76)) << &change - changes;
    }
}

TEST_F(HeaderContainer, FromRightToLeftTheButtonLeavesTheTitleAlone) {
    readFromRightToLeft();
    const auto button = BWLButton::floatingButton();
    content->config().floatingActionButton = button;
    show(container);
    // Read from right to left, the title stands at the right and the button at the left, so the
    // title's left edge must lie beyond the button's right edge.
    EXPECT_GT(user.find("First")->accessibilityFrame().x, button->accessibilityFrame().maxX());
}

TEST_F(HeaderContainer, TheButtonStaysOverAHeaderThatATransitionBorrows) {
    const auto button = BWLButton::floatingButton();
    content->config().floatingActionButton = button;
    show(container);
    const CGPoint place = User::middleOf(*button);
    // Does what a transition does: takes the header out of the container's view and into the
    // window. The button must neither move nor lose its touches meanwhile.
    window->addSubview(container->headerView());
    EXPECT_EQ(User::middleOf(*button), place);
    EXPECT_EQ(window->hitTest({place.x, place.y - 10}, nullptr), button);
    container->view()->addSubview(container->headerView());
    EXPECT_EQ(User::middleOf(*button), place);
    // The button straddles the header's bottom edge: 10 above its middle lies over the header, 10
    // below over the content. Both halves have to answer once the header is back.
    for (const double y : {place.y - 10, place.y + 10}) EXPECT_EQ(window->hitTest({place.x, y}, nullptr), button);
}

TEST_F(HeaderContainer, TheBackButtonPopsOrAsksTheDelegateAndARootHasNone) {
    struct Asked : FUEHeaderViewControllerDelegate {
        void headerViewControllerDidTapBackButton(FUEHeaderViewController&, UIBarButtonItem&) override { ++times; }
        int times = 0;
    };
    const auto lowest = FUEHeaderViewControllerForContent(make<Content>("Lowest")),
               top = FUEHeaderViewControllerForContent(make<Content>("Top"));
    const auto navigation = showInStack({lowest, container, top});
    auto asked = std::make_shared<Asked>();
    top->delegate = asked;
    ASSERT_TRUE(user.tap(back));
    // Reads the count and drops the last strong reference in one go. The container's weak delegate
    // is then empty, so the next tap pops.
    EXPECT_EQ(std::exchange(asked, nullptr)->times, 1);
    ASSERT_TRUE(user.tap(back));
    world.run(1s);
    EXPECT_EQ(navigation->topViewController(), container);

    // Set on the content, not on the container; the screen above must still find it and show it as
    // its back button.
    content->navigationItem()->backBarButtonItem = make<UIBarButtonItem>("To the first", UIBarButtonItemStylePlain);
    // Makes the container the root, so that after the pop below there is nothing to go back to.
    navigation->setViewControllers({container, top});
    world.run(1s);
    EXPECT_TRUE(user.find("To the first"));
    navigation->popViewControllerAnimated(false);
    world.run(1s);
    EXPECT_FALSE(user.find(back));
}

TEST_F(HeaderContainer, AScreenCanPutItsHeaderTogetherItself) {
    struct Handmade : UIViewController, FUEHeaderNavigationParentViewController {
        // The header is joined to the screen at creation, but its view can go in only when the
        // screen's own view has loaded, hence the two steps.
        void didMake() override { FUEHeaderNavigationView::addToParent(*this); }
        void viewDidLoad() override { headerViewController->addFlexibleHeaderViewToParentViewControllerView(); }
    };
    const auto screen = make<Handmade>();
    screen->setTitle("Handmade");
    const auto navigation = showInStack({container, screen});
    EXPECT_EQ(screen->headerViewController->view()->frame(), CGRect(0, 0, width, 76));
    EXPECT_EQ(screen->headerNavigationView->navigationBar()->title(), "Handmade");
    // Going back must work without the container too, as this screen uses just the header's parts.
    ASSERT_TRUE(user.tap(back));
    EXPECT_EQ(navigation->topViewController(), container);
}

TEST_F(HeaderContainer, ComesBackWithItsContent) {
    struct Application : UIStateRestorationDelegate {
        bool applicationShouldSaveApplicationState(NSKeyedArchiver&) override { return true; }
        bool applicationShouldRestoreApplicationState(NSKeyedUnarchiver&) override { return true; }
    };
    const auto application = std::make_shared<Application>();
    auto& restoration = UIStateRestoration::current();
    restoration.setClass("Content", [](auto& path, auto&) { return make<Content>(path.back()); });
    // Made empty on purpose: the content can come back only by decoding.
    restoration.setClass("Container", [](auto&, auto&) { return make<FUEHeaderViewController>(); });
    content->restorationClass = "Content";
    container->restorationClass = container->restorationIdentifier = "Container";
    // Differs from the default of true, so a value that got lost would be noticed.
    container->setShowsBackButton(false);
    show(container);
    restoration.start(application, window);
    ASSERT_TRUE(restoration.save());

    // A new window stands in for a new launch; nothing in it comes from the old one.
    window->setHidden(true);
    window = make<UIWindow>();
    ASSERT_TRUE(restoration.start(application, window));
    const auto restored = std::static_pointer_cast<FUEHeaderViewController>(window->rootViewController());
    // Proves that the "First" found below is a new object, not the fixture's content.
    EXPECT_NE(restored->contentViewController(), content);
    EXPECT_TRUE(user.find("First"));
    EXPECT_FALSE(restored->showsBackButton());
}

}  // namespace
}  // namespace dulm
