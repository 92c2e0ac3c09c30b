/*
 * Checks the header's measures, its title, its buttons and its shadow, mostly through a navigation
 * controller with real screens. StackWorld supplies the window, the user and the time, and text
 * has fixed widths so that positions can be given as exact numbers. Most tests change a navigation
 * item or the header, let things settle and then look at frames and visibility. The one about
 * moving titles looks in the middle of the animation instead.
 */
#include <gtest/gtest.h>

#include "platform/graphics/testing/fixed_typesetter.h"
#include "ui/kit/state_navigation/header/header_buttons.h"
#include "ui/kit/state_navigation/navigation_resources.h"
#include "ui/kit/state_navigation/testing/stack_world.h"

namespace dulm {
namespace {

using Items = UINavigationItem::Items;

struct StateHeader : testing::Test, StackWorld {
    StateHeader() {
        // Set before anything is shown, so that all titles are measured alike: 0.6 of the font
        // size for a letter, which makes "ABCDE" at 21 points 63 wide.
        Typesetter::use(make<FixedTypesetter>());
        show();
    }
    std::shared_ptr<UIBarButtonItem> arrow() {
        return FUEUINavigationController::backButtonItemWithAction({window.get(), [] {}});
    }
    std::shared_ptr<UIBarButtonItem> text(const std::string& title) {
        return make<UIBarButtonItem>(title, UIBarButtonItemStylePlain, UIAction(window.get(), [this] { ++taps; }));
    }
    int taps = 0;
};

// Only a phone held sideways gets the low bar of 38. Upside down counts as upright, and a pad
// keeps 60 either way.
TEST(StateHeaderSize, ItGoesByDeviceOrientationAndLook) {
    const struct {
        UIDevice::Idiom idiom;
        UIInterfaceOrientation orientation;
        bool floats;
        CGRect container;
    } cases[] = {
        {UIDevice::Phone, UIInterfaceOrientationPortraitUpsideDown, false, {0, 20, 320, 60}},
        {UIDevice::Phone, UIInterfaceOrientationLandscapeLeft, false, {0, 20, 320, 38}},
        {UIDevice::Pad, UIInterfaceOrientationLandscapeLeft, false, {0, 20, 320, 60}},
        {UIDevice::Phone, UIInterfaceOrientationPortrait, true, {10, 30, 300, 40}},
    };
    for (const auto& one : cases) {
        const StackWorld world(0, one.idiom);
        const auto bar = make<FUEUINavigationHeaderView>(world.window->bounds());
        bar->setStatusBarOffset(20);
        bar->setInterfaceOrientation(one.orientation);
        // The bar starts anchored, so for the first three cases this call changes nothing.
        bar->setShowsHorizontalMargins(one.floats, false);
        // The background gets its height only in layout.
        bar->layoutIfNeeded();
        EXPECT_EQ(bar->containerView()->frame(), one.container);
        // The header ends where the container does, so the floating one is 30 + 40 = 70 high.
        EXPECT_EQ(bar->frame().height, one.container.maxY());
        EXPECT_EQ(bar->floatingHeaderView()->isHidden(), !one.floats);
        // A pattern of another height would be repeated or cut off.
        EXPECT_EQ(bar->backgroundView()->backgroundColor()->patternImage()->size().height, bar->backgroundView()->frame().height);
    }
}

TEST_F(StateHeader, TheTitleStandsBetweenTheButtons) {
    const auto screen = push("A");
    // An arrow is 54 wide at the edge and 49 further in. The last title is too long even at 16
    // points and gets the room that is left: 320 - 2 * 54 - 2 * 10 = 192.
    const struct {
        std::string title;
        NSTextAlignment alignment;
        Items left, right;
        double x, width, fontSize;
    } cases[] = {
        {"ABCDE", NSTextAlignmentCenter, {arrow()}, {}, 128, 63, 21},
        {"ABCDE", NSTextAlignmentLeft, {}, {}, 18, 63, 21},
        {"ABCDE", NSTextAlignmentLeft, {arrow(), arrow()}, {}, 54 + 49 + 10, 63, 21},
        {"ABCDE", NSTextAlignmentRight, {}, {}, 18, 63, 21},  // isn't taken
        {"ABCDEABCDE", NSTextAlignmentCenter, {}, {arrow(), arrow()}, 320 - 103 - 126, 126, 21},
        {std::string(60, 'A'), NSTextAlignmentCenter, {arrow()}, {arrow()}, 64, 192, 16},
    };
    for (const auto& one : cases) {
        screen->setTitle(one.title);
        screen->navigationItem()->leftBarButtonItems = one.left;
        screen->navigationItem()->rightBarButtonItems = one.right;
        // The header is the same in all cases and keeps its alignment. The case with the right
        // alignment expects 18 because the one before it set the left, so their order matters.
        header()->setTitleTextAlignment(one.alignment);
        settle();
        EXPECT_EQ(header()->titleLabel()->frame(), CGRect(one.x, 0, one.width, 60)) << &one - cases;
        EXPECT_EQ(header()->titleLabel()->font().pointSize(), one.fontSize) << &one - cases;
    }
}

TEST_F(StateHeader, ButtonsFollowTheirItemsUntilTheScreenIsPopped) {
    push("A");
    const auto screen = push("B");
    // Held here because header() gives another one after the pop.
    const auto bar = header();
    const auto save = text("Save"), old = text("Old");
    const auto own = make<UIBarButtonItem>(make<UIView>(CGRect(0, 0, 20, 20)));
    screen->navigationItem()->rightBarButtonItems = Items{old, own};
    // One item goes, one moves from second to first place and one is new. The change to the
    // dropped item below must not reach a button, and the others must reach the right one.
    screen->navigationItem()->rightBarButtonItems = Items{own, save};
    old->title = "Stale";
    save->title = "Send";
    own->customView = make<UIView>(CGRect(0, 0, 70, 20));
    settle();
    EXPECT_FALSE(user.find("Old") || user.find("Stale"));
    // The new view is wider than the least width of 48 and isn't a button, so the wrapper takes
    // its 70 without insets and stands at 320 - 70 = 250.
    EXPECT_EQ(own->customView.get()->superview()->frame(), CGRect(250, 0, 70, 60));
    EXPECT_EQ(user.find("Send")->frame().maxX(), 250);
    EXPECT_TRUE(user.tap("Send"));
    save->enabled = false;
    EXPECT_FALSE(user.tap("Send"));
    EXPECT_EQ(taps, 1);

    navigation->popViewControllerAnimated(true);
    // The popped screen and its item still change, but the header they had must stay as it was.
    screen->setTitle("Late");
    save->enabled = true;
    EXPECT_EQ(bar->titleLabel()->text(), "B");
    EXPECT_FALSE(dynamic_cast<UIButton&>(*bar->rightBarButtons()[1]).isEnabled());
}

TEST_F(StateHeader, OnlyATitleThatChangesMoves) {
    push("A");
    // The first push brings the same title again, the second a new one.
    for (const auto& [title, moves] : {std::pair("A", false), {"B", true}}) {
        const auto leaving = header()->titleLabel();
        // Both titles are one letter long, so the labels of both headers rest at the same x.
        const double x = leaving->frame().x;
        navigation->pushViewController(make<StackScreen>(title), true);
        // Halfway through, a moving title is 20 from its place and half clear.
        run(200ms);
        const auto coming = header()->titleLabel()->layer()->presentationLayer();
        EXPECT_NEAR(coming->frame().x, moves ? x + 20 : x, 0.1);
        EXPECT_NEAR(coming->opacity(), moves ? 0.5 : 1, 0.01);
        EXPECT_NEAR(leaving->layer()->presentationLayer()->frame().x, moves ? x - 20 : x, 0.1);
        // With equal titles the leaving label is hidden, so that the same text isn't drawn twice.
        EXPECT_EQ(leaving->isHidden(), !moves);
        settle();
        // The leaving header is used again after a pop, so its label must be back as it was.
        EXPECT_TRUE(leaving->frame().x == x && leaving->alpha() == 1 && !leaving->isHidden());
    }
}

TEST_F(StateHeader, TheTitleComesBackWhenATitleViewGoesAfterAHandOver) {
    const auto withTitleView = [](StackScreen& screen) { screen.navigationItem()->titleView = make<UIView>(CGRect(0, 0, 100, 30)); };
    const auto a = push("A", withTitleView), b = push("B", withTitleView);
    // In the middle of 320 by 60: (320 - 100) / 2 = 110 and (60 - 30) / 2 = 15.
    EXPECT_EQ(b->navigationItem()->titleView.get()->frame(), CGRect(110, 15, 100, 30));
    EXPECT_FALSE(user.find("B"));
    // From the top down, so that each screen is the visible one when its title view goes. By then
    // A's header has handed over to B's and back.
    for (const auto& screen : {b, a}) {
        screen->navigationItem()->titleView = nullptr;
        EXPECT_TRUE(user.find(screen->title()));
        navigation->popViewControllerAnimated(true);
        settle();
    }
}

TEST_F(StateHeader, TheShadowShowsOnlyWhenAskedForAndNotWhileItFloats) {
    push("A");
    const auto shadowShows = [&] {
        settle();
        return !header()->bottomShadowView()->isHidden() && header()->bottomShadowView()->alpha() == 1;
    };
    EXPECT_FALSE(shadowShows());
    header()->setBottomShadowHidden(false, true);
    EXPECT_TRUE(shadowShows());
    // The offset of 20 plus the bar's 60, with no shadow offset.
    EXPECT_EQ(header()->bottomShadowView()->frame().y, 80);
    header()->setShowsHorizontalMargins(true, true);
    EXPECT_FALSE(shadowShows());
    // Three turns without a pause. The completions of the first two must not hide what the last
    // one shows.
    for (const bool floats : {false, true, false}) header()->setShowsHorizontalMargins(floats, true);
    EXPECT_TRUE(shadowShows());
    EXPECT_FALSE(header()->backgroundView()->isHidden());
}

TEST_F(StateHeader, ItsPicturesAndTextsAreInTheBundle) {
    EXPECT_EQ(uinavigationBackString(), "Back");
    EXPECT_TRUE(uinavigationImageForFloatingHeader() && uinavigationImageForSmallNavigationBarLandscapeBackground());
    // The state is a set of bits, and 1 is highlighted. Plates exist for the normal state and each
    // one with that bit, so 2, 4 and 6 have none.
    for (unsigned state = 0; state < 8; ++state) {
        EXPECT_EQ(bool(uinavigationImageForNavigationBarBackButtonWithState(state)), state == 0);
        EXPECT_EQ(bool(uinavigationImageForNavigationBarButtonBackgroundWithState(state)), state == 0 || state % 2 == 1);
    }
}

}  // namespace
}  // namespace dulm
