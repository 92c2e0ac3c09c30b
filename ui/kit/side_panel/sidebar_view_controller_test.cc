/*
 * Tests the sidebar on a simulated screen, by tapping what a user would see and comparing the
 * marked row, the selected object and what the delegate heard. One test follows the selection
 * through taps and calls, the other compares the layout of the two looks. Both start from the same
 * two rows.
 */
#include "ui/kit/side_panel/sidebar_view_controller.h"

#include <gtest/gtest.h>

#include "ui/kit/core/testing/screen_world.h"

namespace dulm {
namespace {

// Writes down what it is told as one string, so that a single comparison checks the calls, their
// order and their number.
struct Host : NSObject, FUESidebarViewControllerDelegate {
    void sidebarViewControllerDidSelectCellObject(FUESidebarViewController&, const std::shared_ptr<FUESidebarCellObject>& row) override {
        heard += row->title + ";";
    }
    void didTapSettingsInSidebarViewController(FUESidebarViewController&) override { heard += "settings;"; }
    std::string heard;
};

struct Sidebar : testing::Test, ScreenWorld {
    void show(FUESidebarAppearance appearance) {
        sidebar = make<FUESidebarViewController>(appearance);
        // Home has the tag 7, Mail the default 0. Rows and selection are set before the view is
        // loaded and the title after it, so both orders are covered.
        sidebar->setCellObjects({make<FUESidebarCellObject>("Home", nullptr, nullptr, 7), make<FUEAtticSidebarCellObject>("Mail")});
        sidebar->setSelectedObject(sidebar->cellObjects()[1]);
        window->setRootViewController(sidebar);
        sidebar->setTitle("My watch");
        world.run(1s);
    }
    std::optional<size_t> markedRow() {
        const auto path = sidebar->tableView()->indexPathForSelectedRow();
        return path ? std::optional(path->row()) : std::nullopt;
    }
    std::shared_ptr<FUESidebarViewController> sidebar;
};

TEST_F(Sidebar, MarksARowForItsHost) {
    show(FUESidebarAppearanceDark);
    EXPECT_TRUE(user.find("My watch"));
    EXPECT_EQ(markedRow(), 1u);  // chosen before the view was loaded
    EXPECT_TRUE(user.tap("Home"));
    EXPECT_EQ(sidebar->selectedObject(), sidebar->cellObjects()[1]);  // there is nobody who would follow

    // The controller holds its delegate weakly, so this local has to keep it alive until the test
    // ends.
    const auto host = make<Host>();
    sidebar->delegate = host;
    EXPECT_TRUE(user.tap("Mail"));
    EXPECT_TRUE(user.tap("Home"));
    EXPECT_TRUE(user.tap("Settings"));
    EXPECT_EQ(host->heard, "Mail;Home;settings;");
    EXPECT_EQ(sidebar->selectedObject(), sidebar->cellObjects()[0]);
    EXPECT_EQ(markedRow(), 0u);

    // No row has the tag 8, so both the object and the mark have to go.
    sidebar->selectItemWithTag(8, false);
    EXPECT_EQ(sidebar->selectedObject(), nullptr);
    EXPECT_EQ(markedRow(), std::nullopt);
    sidebar->selectItemWithTag(7, false);
    EXPECT_EQ(markedRow(), 0u);
}

TEST_F(Sidebar, KeepsItsTitleOnlyWhenItIsDark) {
    const struct {
        FUESidebarAppearance appearance;
        CGRect table;
        bool hasSettings;
    } looks[] = {{FUESidebarAppearanceDark, {0, 60, 320, 568 - 60 - 46}, true}, {FUESidebarAppearanceAttic, {0, 0, 320, 568}, false}};
    for (const auto& look : looks) {
        // Makes a new sidebar for each look. The dark table is 462 high; the light one fills the
        // screen, with the header inside it as the table's own.
        show(look.appearance);
        EXPECT_EQ(sidebar->tableView()->frame(), look.table);
        EXPECT_EQ(user.find("Settings") != nullptr, look.hasSettings);
        EXPECT_EQ(sidebar->tableView()->tableHeaderView() != nullptr, !look.hasSettings);
    }
}

}  // namespace
}  // namespace dulm
