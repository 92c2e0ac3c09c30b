/*
 * Opens an overflow menu in a simulated world, taps and drags on it, and checks its frame and the
 * commands that run. The fixture gives the menu three rows and a screen as its delegate. Both the
 * commands and the delegate call append to one string, so a single comparison covers what happened
 * and in which order.
 */
#include "ui/framework/menu/overflow_menu.h"

#include <gtest/gtest.h>

#include "ui/framework/testing/framework_world.h"

namespace dulm {
namespace {

struct Screen : NSObject, JEUOverflowMenuControllerDelegate {
    std::string heard;
    void choose(JEUOverflowMenuItem& item) { heard += item.title + " "; }
    void overflowMenuControllerWillDismissMenu(JEUOverflowMenuController&, const std::optional<std::string>& action) override {
        heard += "closed:" + action.value_or("-");
    }
};

struct OverflowMenu : testing::Test {
    FrameworkWorld world;
    const std::shared_ptr<Screen> screen = make<Screen>();
    const std::shared_ptr<JEUOverflowMenuController> menu = make<JEUOverflowMenuController>();

    OverflowMenu() {
        menu->delegate = screen;
        menu->addItemWithTitle("Pair", "pair", {screen.get(), &Screen::choose});
        menu->addItemWithTitle("Help", "help", [this] { screen->heard += "block "; });
        // The temporary screen is gone once this statement ends, which leaves an action without a
        // target and without a block to replace it.
        menu->addItemWithTitle("Orphan", "orphan", {make<Screen>().get(), &Screen::choose});
    }
    void open(int64_t position = JEUOverflowMenuController::TopRight) {
        screen->heard.clear();
        menu->presentFromAnchorPoint({300, 30}, position);
        world.run(1s);
    }
    bool isOpen() const { return menu->view()->window() != nullptr; }
};

TEST_F(OverflowMenu, IsWideBeforeItIsLong) {
    menu->presentFromAnchorPoint({300, 30});
    world.run(210ms);
    const CGRect shown = menu->menuClipView()->layer()->presentationLayer()->frame();
    // The left edge is already in its final place, 300 - 260 = 40, while the height is still short
    // of the final 160.
    EXPECT_EQ(shown.x, 40);
    EXPECT_NEAR(shown.y, 30, 1e-6);
    EXPECT_LT(shown.height, 150);
    EXPECT_EQ(menu->menuClipView()->frame(), CGRect(40, 30, 260, 160));
    open(JEUOverflowMenuController::TopLeft);
    EXPECT_EQ(menu->menuClipView()->frame().x, 300);
}

TEST_F(OverflowMenu, RunsACommandOnceItsInkHasSpread) {
    for (const auto& [row, heard] : {std::pair("pair", "Pair closed:pair"), {"help", "block closed:help"}, {"orphan", "closed:orphan"}}) {
        open();
        ASSERT_TRUE(world.user.tap(row));
        EXPECT_EQ(screen->heard, "");
        world.run(1s);
        EXPECT_EQ(screen->heard, heard);
        EXPECT_FALSE(isOpen());
    }
}

TEST_F(OverflowMenu, AFingerThatLeavesRunsNothingAndATapBesideItCloses) {
    open();
    // The drag ends at x = 350, to the right of the menu, which spans 40 to 300.
    world.user.drag({100, 60}, {350, 60});
    world.run(1s);
    EXPECT_TRUE(isOpen());
    world.user.tap(CGPoint{100, 500});
    world.run(1s);
    EXPECT_EQ(screen->heard, "closed:-");
    EXPECT_FALSE(isOpen());
}

TEST_F(OverflowMenu, MayBeOpenedWhileItCloses) {
    open();
    menu->dismiss();
    open();
    EXPECT_TRUE(world.user.tap("help"));
}

TEST_F(OverflowMenu, OfTwoQuickTapsOnlyOneRunsItsCommand) {
    for (const char* second : {"pair", "help"}) {
        open();
        // Both taps come before world.run. The first one's command closes the menu to the second,
        // whether that hits the same row or another.
        ASSERT_TRUE(world.user.tap("pair") && world.user.tap(second));
        world.run(1s);
        EXPECT_EQ(screen->heard, "Pair closed:pair");
    }
}

TEST_F(OverflowMenu, IsNotKeptWhereItCannotShow) {
    const auto other = make<UIWindow>();
    other->makeKeyAndVisible();
    open();
    // The one reference left is the fixture's own.
    EXPECT_EQ(menu.use_count(), 1);
}

}  // namespace
}  // namespace dulm
