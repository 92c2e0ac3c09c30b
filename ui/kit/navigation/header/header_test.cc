/*
 * Drives a header through a simulated window, with navigation items, styles, scrolling, touches
 * and rotation, and checks the frames, insets, shadow and status bar that result. Most
 * expectations build on a header of 76 points, 20 for the status bar and 56 for the bar. A fixed
 * typesetter supplies the text widths that the expected numbers rely on. Where a change takes time
 * to arrive, settle() runs before the check; checks placed ahead of it look at the state in
 * between. The title's growth is tested on the layout object directly, without a window.
 */
#include <gtest/gtest.h>

#include "platform/graphics/testing/fixed_typesetter.h"
#include "ui/kit/core/icon.h"
#include "ui/kit/navigation/header/bar_views.h"
#include "ui/kit/navigation/testing/navigation_world.h"

namespace dulm {
namespace {

using Style = FUENavigationStyle;

// The members depend on their order: item refers into screen, so screen has to be made first.
// Tests may change the style or the item before showScreen, or afterwards to see the header
// follow.
struct NavigationHeader : testing::Test, NavigationWorld {
    NavigationHeader() { Typesetter::use(make<FixedTypesetter>()); }
    void showScreen() { show(screen, style); }
    // Counts from the resting position: under an inset of 76, a delta of 0 is an offset of -76 and
    // a delta of 10 is -66. Negative deltas pull the content down past its top.
    void scrollTo(double delta) { screen->scroll->setContentOffset({0, delta - screen->scroll->contentInset().top}); }
    std::shared_ptr<UIBarButtonItem> textItem(const std::string& title) {
        return make<UIBarButtonItem>(title, UIBarButtonItemStylePlain, UIAction(screen.get(), [this] { ++taps; }));
    }
    const std::shared_ptr<TestScreen> screen = make<TestScreen>("Title");
    UINavigationItem& item = *screen->navigationItem();
    const FUENavigationStyleRef style = Style::defaultStyle();
    const double width = window->bounds().width;
    int taps = 0;
};

TEST_F(NavigationHeader, TintsFollowTheBackgroundUntilTheyAreSetOrCopied) {
    // Copied while the background is still light, which fixes the tints in the copy.
    const Style light = style->copy();
    style->headerBackgroundColor = UIColor::blackColor();
    EXPECT_EQ(style->headerTitleTintColor(), UIColor::whiteColor());
    Style darkened = light;
    darkened.headerBackgroundColor = UIColor::blackColor();
    // The tint stays the dark one for a light background, though the background has turned black
    // since.
    EXPECT_EQ(darkened.headerIconTintColor(), navigationDarkContentColor());
    EXPECT_FALSE(darkened.isEqual(*style));

    Style scaled = style->copy();
    scaled.headerTitleMinimumScaleFactor = 0.5;
    // The scale factor doesn't count when styles are compared.
    EXPECT_TRUE(scaled.isEqual(*style));
    style->statusBarBehavior = Style::StatusBarAbsent;
    // Without the status bar's 20 points, 56 of the 76 remain.
    EXPECT_EQ(style->computedHeaderMaximumHeight(), 56);
    style->bannerVisibility = true;
    EXPECT_EQ(style->computedHeaderMinimumHeight(), 100);
}

TEST_F(NavigationHeader, PlacesItemsFromTheEdgesAndTheTitleBetween) {
    showScreen();
    // With no items the title keeps 16 points from both edges.
    EXPECT_EQ(header().titleLabel()->frame(), CGRect(16, 20, width - 32, 56));
    item.setLeftBarButtonItem(BWLIcon::templateBarButtonItemWithType(BWLIconMenu, {}));
    item.rightBarButtonItems = {textItem("SAVE"), make<UIBarButtonItem>(make<UIView>(CGRect(0, 0, 20, 20)))};
    settle();
    EXPECT_EQ(header().leftBarViews()[0]->frame(), CGRect(0, 20, 52, 56));
    const auto save = std::static_pointer_cast<FUENavigationBarButton>(header().rightBarViews()[0]);
    EXPECT_EQ(save->frame().maxX(), width);
    EXPECT_EQ(save->frame().width, 82);  // 4 × 8.4 + 48, on whole points
    // The button and the title share a baseline; the tolerance allows half a point for rounding.
    EXPECT_NEAR(save->frame().y + save->textBaselineForBounds(save->bounds()), fue_textBaseline(*header().titleLabel()), 0.51);
    // The later item stands further in. Its view is 20 wide and gets the minimum of 36, but keeps
    // its own height.
    EXPECT_EQ(header().rightBarViews()[1]->frame(), CGRect(width - 82 - 36, 20, 36, 20));
    // On the left 52 for the item and 20 beside it; on the right 82 + 36 = 118 for the items and
    // again 20.
    EXPECT_EQ(header().titleLabel()->frame(), CGRect(72, 20, width - 72 - 118 - 20, 56));
    // Elements go from left to right, so the right items come in the reverse of their array order.
    const UIAccessibility::Elements inReadingOrder{header().leftBarViews()[0], header().titleLabel(), header().rightBarViews()[1], save};
    EXPECT_EQ(header().accessibilityElements(), inReadingOrder);

    const CGRect besideShortTitle = save->frame();
    screen->setTitle("A title that needs more room than it has");
    settle();
    // The items take their room before the title does, so a long title must not move them.
    EXPECT_EQ(header().rightBarViews()[0]->frame(), besideShortTitle);
}

TEST_F(NavigationHeader, TheTitleGrowsAsFarAsItFitsAndStandsAtItsTabStops) {
    FUENavigationHeaderLayout layout;
    // The minimum is 76, which leaves 100 points to grow in.
    layout.navigationStyle.headerMaximumHeight = 176;
    layout.navigationStyle.headerTitleBehavior = Style::TitleAtBottom;
    layout.titleLabel = make<UILabel>();
    struct Case {
        size_t letters;
        double height, size;
    };
    // Four letters fit at each size, so the height decides: 20, halfway 27, and no more than 34
    // beyond the maximum. Of 320 points 288 are left for the title, which brings 20 letters down
    // to 24. Forty letters would need less than the minimum font and stop at 20.
    for (const Case& one : {Case{4, 76, 20}, Case{4, 126, 27}, Case{4, 200, 34}, Case{20, 176, 24}, Case{40, 176, 20}}) {
        layout.titleLabel->setText(std::string(one.letters, 'x'));
        layout.evaluateWithBounds({0, 0, 320, one.height});
        EXPECT_NEAR(layout.titleFont.pointSize(), one.size, 0.1);
        // The title stands at the bottom, so its lower edge follows the height whatever the font.
        EXPECT_NEAR(layout.titleFrame.maxY(), one.height, 1e-9);
    }
    using Stop = FUENavigationStyleTabStop;
    // The right stop would end the title at 320 - 300 = 20, left of its start at 72. It is
    // dropped, and the right end stays at 304, which makes 232.
    layout.navigationStyle.headerTitleTabStops = {{Stop::Left, {Stop::HeaderEdge, 72}}, {Stop::Right, {Stop::HeaderEdge, 300}}};
    layout.evaluateWithBounds({0, 0, 320, 76});
    EXPECT_EQ(layout.titleFrame, CGRect(72, 20, 232, 56));  // the right one would cross the left
}

TEST_F(NavigationHeader, FollowsItsItemsAndForgetsThoseThatHaveLeft) {
    const auto first = textItem("One"), second = textItem("Two");
    item.rightBarButtonItems = {first, second};
    showScreen();
    // Changes to an item that is already on show have to reach its button.
    first->title = "Uno";
    first->setAccessibilityValue("new");
    settle();
    ASSERT_TRUE(user.tap("Uno"));
    EXPECT_EQ(taps, 1);
    EXPECT_EQ(user.find("Uno")->accessibilityValue(), "new");
    second->enabled = false;
    EXPECT_FALSE(user.tap("Two"));

    item.setRightBarButtonItem(textItem("Three"), true);
    // This item has left the bar, so its new title must not turn up in the header.
    first->title = "Eins";
    EXPECT_FALSE(user.find("Eins"));
    EXPECT_TRUE(user.tap("Three"));
}

TEST_F(NavigationHeader, ANewTitleTakesNoButtonFromUnderAFinger) {
    const auto own = make<UIView>(CGRect(0, 0, 20, 20)), titleView = make<UIView>();
    item.rightBarButtonItems = {textItem("SAVE"), make<UIBarButtonItem>(own)};
    showScreen();
    const struct {
        std::string title;
        std::shared_ptr<UIView> view;
    } changes[] = {{"Another"}, {""}, {"Title"}, {"Title", titleView}, {"Another", titleView}, {"Another"}, {""}, {"", titleView}, {""}};
    // The steps pass between a text, no title and a title view, including a new text while the
    // view stays.
    for (const auto& change : changes) {
        SCOPED_TRACE(&change - changes);
        taps = 0;
        // The finger goes down before the title changes and up after it. The tap counts only if
        // the button under it survives the change.
        const auto touch = UITouchScreen::current().down(User::middleOf(*user.find("SAVE")));
        screen->setTitle(change.title);
        if (header().titleView() != change.view) item.titleView = change.view;
        settle();
        UITouchScreen::current().up(touch);
        EXPECT_EQ(taps, 1);
        // The item's own view must stay in the header as well.
        EXPECT_TRUE(own->isDescendantOfView(&header()));
        EXPECT_EQ(titleView->isDescendantOfView(&header()), change.view != nullptr);
        const auto& label = header().titleLabel();
        // While a title view is shown, the label is gone or empty, even though the screen has a
        // title.
        EXPECT_EQ(label ? label->text() : "", change.view ? "" : change.title);
    }
}

TEST_F(NavigationHeader, TakesViewsOutOfItemsOnceAndHandsThemToTheNextHeader) {
    showScreen();
    const auto titleView = make<UIView>(), own = make<UIView>(), later = make<UIView>();
    const auto barItem = make<UIBarButtonItem>(own);
    const size_t plain = header().subviews().size();
    item.titleView = titleView;
    item.setRightBarButtonItem(barItem);
    // Two views come in and the title label goes out, which makes one more.
    EXPECT_EQ(header().subviews().size(), plain + 1);
    EXPECT_FALSE(header().titleLabel());
    // The header holds the real view, and the item is left with a sandbag in its place.
    EXPECT_TRUE(std::dynamic_pointer_cast<FUESandbagView>(item.titleView.get()));
    barItem->customView = later;
    EXPECT_FALSE(own->superview());

    // Showing the screen anew has to bring the real views along, although the item holds a sandbag
    // for its title view.
    navigation->setViewControllers({screen});
    settle();
    EXPECT_TRUE(titleView->isDescendantOfView(&header()));
    EXPECT_TRUE(later->isDescendantOfView(&header()));
    item.titleView = nullptr;
    EXPECT_FALSE(titleView->superview());
    // Without a title view the title text comes back.
    EXPECT_TRUE(user.find("Title"));
}

TEST_F(NavigationHeader, MakesRoomOnTopOfTheScreensOwnInsetsHoweverOftenItHides) {
    screen->scroll->setContentInset({10, 0, 0, 0});
    screen->scroll->scrollIndicatorInsets.top = 4;
    showScreen();
    // The first false asks for what is already so and must add nothing. The later rounds would
    // show a share that is added twice or not taken back.
    for (const bool hidden : {false, true, false, true, false}) {
        navigation->setNavigationBarHidden(hidden);
        settle();
        const double share = hidden ? 0 : 76;
        EXPECT_EQ(screen->scroll->contentInset().top, 10 + share);
        // The content stays at its resting position, so the offset moves with the inset.
        EXPECT_EQ(screen->scroll->contentOffset().y, -10 - share);
        EXPECT_EQ(screen->scroll->scrollIndicatorInsets.top, 4 + share);
        EXPECT_EQ(header().frame().maxY(), share);
        EXPECT_EQ(UIScreen::mainScreen().isStatusBarHidden(), hidden);
    }
    const auto independent = make<TestScreen>("Own");
    independent->setAutomaticallyAdjustsScrollViewInsets(false);
    navigation->pushViewController(independent, false);
    settle();
    // A screen that declines automatic insets gets none.
    EXPECT_EQ(independent->scroll->contentInset().top, 0);
}

TEST_F(NavigationHeader, AScreenThatMovesBetweenKindsOfNavigationStartsUnderEachBar) {
    showScreen();
    const auto plain = make<UINavigationController>();
    const auto kit = navigation;
    const auto expectRoom = [&](double room) {
        EXPECT_EQ(screen->scroll->contentInset().top, room);
        EXPECT_EQ(screen->scroll->contentOffset().y, -room);
        EXPECT_EQ(screen->scroll->scrollIndicatorInsets.top, room);
    };
    // The second round would show room left over from the first.
    for (int round = 0; round < 2; ++round) {
        SCOPED_TRACE(round);
        expectRoom(76);
        // The screen leaves one navigation controller before it enters the other.
        kit->setViewControllers({make<TestScreen>("Other")});
        plain->setViewControllers({screen});
        window->setRootViewController(plain);
        settle();
        // 20 for the status bar and 44 for the plain navigation bar.
        expectRoom(64);
        user.rotate(UIInterfaceOrientationLandscapeLeft);
        settle();
        // Rotation may change the bar's height, so the expected room is read from the bar itself.
        expectRoom(plain->navigationBar()->frame().maxY());
        plain->setViewControllers({make<TestScreen>("Other")});
        kit->setViewControllers({screen});
        window->setRootViewController(kit);
        settle();
        expectRoom(kit->kitHeaderViewForViewController(*screen)->frame().maxY());
        user.rotate(UIInterfaceOrientationPortrait);
        settle();
    }
}

TEST_F(NavigationHeader, ShrinksAndLeavesAsFarAsItsStyleAllows) {
    style->headerMaximumHeight = 100;
    struct Case {
        Style::ScrollBehavior behavior;
        std::vector<double> scrolled;
        double top, height;
        bool hasShadow;
    };
    // The maximum is 100 and the minimum 76, so the first 24 points shrink the header and what
    // follows slides it out. After 24 and 54 it has moved up by 30, and its lower edge at 46 just
    // meets the content, hence no shadow. Going back from 500 to 470 returns 30 of the 76 points,
    // to -46; going back to 300 returns them all, but the height stays at 76.
    const Case cases[] = {
        {Style::ScrollFixed, {50}, 0, 100, true},
        {Style::ScrollShrink, {-30}, 0, 100, false},
        {Style::ScrollShrink, {10}, 0, 90, false},
        {Style::ScrollShrink, {500}, 0, 76, true},
        {Style::ScrollShrinkAndHide, {24, 54}, -30, 76, false},
        {Style::ScrollShrinkAndHide, {500}, -76, 76, true},
        {Style::ScrollShrinkAndHide, {500, 470}, -46, 76, true},
        {Style::ScrollShrinkAndHide, {500, 300}, 0, 76, true},
        {Style::ScrollShrinkAndHide, {5000, 4900}, -76, 76, true},  // a bounce beyond the end
    };
    for (const Case& one : cases) {
        SCOPED_TRACE(&one - cases);
        const auto scrolling = make<TestScreen>("Title");
        style->headerScrollBehavior = one.behavior;
        show(scrolling, style);
        // At rest the offset is -100, the negative of the header's full height.
        for (const double delta : one.scrolled) scrolling->scroll->setContentOffset({0, delta - 100});
        EXPECT_EQ(header().frame(), CGRect(0, one.top, width, one.height));
        EXPECT_EQ(header().layer()->shadowOpacity(), one.hasShadow ? 0.4 : 0);
        settle();
        // The status bar goes as soon as part of the header is out, not just when all of it is.
        EXPECT_EQ(UIScreen::mainScreen().isStatusBarHidden(), one.top < 0);
        EXPECT_TRUE(header().layer()->shadowPath());  // a clear layer throws none without
    }
}

TEST_F(NavigationHeader, SnapsToTheNearerEndFromWhereItShows) {
    style->headerScrollBehavior = Style::ScrollShrinkAndHide;
    showScreen();
    for (const double pulled : {25.0, 70.0}) {
        // Far enough down that the header is away before the drag starts.
        scrollTo(pulled * 20);
        settle();
        // The finger travels 10 points more than the header is expected to show.
        user.drag({100, 200}, {100, 210 + pulled}, 500ms, 500ms);
        // Half of 76 is 38: 25 points showing go back out, 70 come in fully.
        const double end = pulled < 38 ? -76 : 0;
        // The frame has its final value at once, while the presentation layer still starts from
        // where the finger left the header.
        EXPECT_EQ(header().frame().y, end);
        EXPECT_NEAR(header().layer()->presentationLayer()->frame().y, pulled - 76, 4);
        // The status bar waits for the animation, even if the header is on its way in.
        EXPECT_TRUE(UIScreen::mainScreen().isStatusBarHidden());
        settle();
        EXPECT_EQ(UIScreen::mainScreen().isStatusBarHidden(), end < 0);
    }
}

TEST_F(NavigationHeader, HidingByItselfStartsHiddenAndGoesByFlingsAndPulls) {
    style->headerScrollBehavior = Style::ScrollAutoHide;
    showScreen();
    EXPECT_TRUE(navigation->isNavigationBarHidden());
    EXPECT_EQ(header().frame().maxY(), 0);
    scrollTo(-20);
    // A pull of 20 past the top shows 20 points of the header.
    EXPECT_EQ(header().frame().maxY(), 20);
    scrollTo(-40);
    settle();
    EXPECT_FALSE(navigation->isNavigationBarHidden());
    // A quick drag up hides the header, and one down brings it back.
    for (const bool upwards : {true, false}) {
        user.drag({100, 300}, {100, upwards ? 100.0 : 340.0}, 100ms);
        // Leaves time for the scrolling to run out after the finger is up.
        run(5s);
        EXPECT_EQ(navigation->isNavigationBarHidden(), upwards);
        EXPECT_EQ(header().frame().maxY(), upwards ? 0 : 76);
    }
}

TEST_F(NavigationHeader, ANewStyleChangesHeightInsetsColoursAndStatusBar) {
    screen->banner = make<UIView>();
    screen->secondaries = {make<UIScrollView>()};
    item.setRightBarButtonItem(textItem("Done"));
    showScreen();
    navigation->setNeedsSecondaryScrollViewsUpdate();
    EXPECT_TRUE(screen->banner->isHidden());

    screen->style = Style::defaultStyle();
    screen->style->headerBackgroundColor = UIColor::blackColor();
    // Goes to 100 with the banner and back to 76 without it, so insets have to shrink as well as
    // grow.
    for (const bool hasBanner : {true, false}) {
        screen->style->bannerVisibility = hasBanner;
        navigation->setNeedsNavigationStyleUpdate();
        settle();
        const double height = hasBanner ? 100 : 76;
        EXPECT_EQ(header().frame(), CGRect(0, 0, width, height));
        EXPECT_EQ(screen->banner->isHidden(), !hasBanner);
        // The secondary scroll view gets the same room and resting offset as the main one.
        for (auto& scroll : {screen->scroll, screen->secondaries[0]}) {
            EXPECT_EQ(scroll->contentInset().top, height);
            EXPECT_EQ(scroll->contentOffset().y, -height);
        }
    }
    EXPECT_EQ(header().titleLabel()->textColor(), UIColor::whiteColor());
    EXPECT_EQ(std::static_pointer_cast<UIButton>(user.find("Done"))->currentTitleColor(), UIColor::whiteColor());
    EXPECT_EQ(UIScreen::mainScreen().statusBarStyle(), UIStatusBarStyleLightContent);
    scrollTo(500);
    // The main view scrolls by 500, but the secondary one moves only from -76 to 0, the height of
    // the header.
    EXPECT_EQ(screen->secondaries[0]->contentOffset().y, 0);
}

TEST_F(NavigationHeader, PassesTouchesOnItsBackgroundUntilContentIsUnderIt) {
    style->headerInteractionBehavior = Style::HeaderPassesTouches;
    item.setRightBarButtonItem(textItem("Done"));
    showScreen();
    // The point lies within the header's 76 points, yet the scroll view behind gets the touch.
    EXPECT_EQ(window->hitTest({100, 50}, nullptr), screen->scroll);
    // Buttons still take their touches.
    EXPECT_TRUE(user.tap("Done"));
    scrollTo(10);
    // After 10 points content lies under the header, and the same point now belongs to it.
    EXPECT_TRUE(window->hitTest({100, 50}, nullptr)->isDescendantOfView(&header()));
}

}  // namespace
}  // namespace dulm
