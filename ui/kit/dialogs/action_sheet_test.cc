/*
 * Shows action sheets of several lengths and checks the frames of their rows, the scrolling and
 * the order of the calls. The fixture is the simulated screen itself, and its actions and its
 * delegate write to one shared string. Time passes through world.run, so a test can look at the
 * sheet in the middle of its slide as well as at rest.
 */
#include "ui/kit/dialogs/action_sheet.h"

#include <gtest/gtest.h>

#include "ui/kit/core/testing/screen_world.h"
#include "ui/kit/dialogs/alert_view.h"
#include "ui/kit/dialogs/dialog_resources.h"

namespace dulm {
namespace {

struct SheetListener : FUEActionSheetDelegate {
    // The trailing space separates this call from the next; "gone chosen" means that this overload
    // came before the one with the flag.
    void actionSheetDidDisappear(FUEActionSheet&) override { log += "gone "; }
    void actionSheetDidDisappear(FUEActionSheet&, bool cancel) override { log += cancel ? "cancelled" : "chosen"; }
    std::string log;
};

struct ActionSheet : testing::Test, ScreenWorld {
    std::shared_ptr<FUEActionSheet> sheetWith(int actions) {
        const auto sheet = FUEActionSheet::actionSheet();
        sheet->delegate = listener;
        for (int i = 0; i < actions; ++i)
            sheet->addAction({.title = "Action " + std::to_string(i), .iconImage = dialogPrintImage(), .block = [this] { log += "ran "; }});
        return sheet;
    }
    const std::shared_ptr<SheetListener> listener = std::make_shared<SheetListener>();
    std::string& log = listener->log;
};

TEST_F(ActionSheet, ListsItsActionsAtTheBottomAndTellsAfterTheSlide) {
    const auto sheet = sheetWith(2);
    sheet->show();
    world.run(100ms);
    // The model frame has its final value at once; the presentation layer shows the slide, with
    // the card still reaching below the screen's 568 points.
    EXPECT_GT(sheet->dialogView()->layer()->presentationLayer()->frame().maxY(), 568);
    world.run(1s);
    // Three rows of 56 end at the bottom edge: 568 - 3 * 56 = 400.
    EXPECT_EQ(placeOf("Action 0"), CGRect(0, 400, 320, 56));
    EXPECT_EQ(sheet->dialogView()->buttons()[0]->contentEdgeInsets().top, 16);
    EXPECT_EQ(sheet->dialogView()->buttons()[1]->contentEdgeInsets().top, 8);
    EXPECT_EQ(placeOf("Action 1"), CGRect(0, 456, 320, 56));
    EXPECT_EQ(placeOf("Cancel"), CGRect(0, 512, 320, 56));
    EXPECT_EQ(sheet->dialogView()->buttons()[0]->imageView()->frame().x, 16);
    EXPECT_EQ(sheet->dialogView()->buttons()[0]->titleLabel()->frame().x, 72);
    user.tap("Action 1");
    // The block runs with the tap; the delegate has to wait until the sheet has gone.
    EXPECT_EQ(log, "ran ");
    world.run(1s);
    EXPECT_EQ(log, "ran gone chosen");
}

TEST_F(ActionSheet, OneActionWithoutAnIconTakesAllIconsAway) {
    const auto sheet = sheetWith(1);
    sheet->addTitle("Plain");
    sheet->show();
    for (auto& button : sheet->dialogView()->buttons()) EXPECT_EQ(button->currentImage(), nullptr);
}

TEST_F(ActionSheet, ScrollsWhenItIsTooTall) {
    const auto sheet = sheetWith(20);
    sheet->show();
    world.run(1s);
    // Twenty actions and Cancel need 21 * 56 = 1176 points, so the card stops 20 below the top and
    // keeps 568 - 20 = 548.
    EXPECT_EQ(sheet->dialogView()->frame(), CGRect(0, 20, 320, 548));
    user.rotate(UIInterfaceOrientationLandscapeLeft);
    EXPECT_EQ(sheet->dialogView()->frame(), CGRect(0, 20, 568, 300));
    EXPECT_TRUE(user.tap("Cancel"));
    world.run(1s);
    EXPECT_EQ(log, "gone cancelled");
}

TEST_F(ActionSheet, TellsItsDelegateAlsoWhenItsActionOpensAnAlert) {
    const auto sheet = sheetWith(0);
    // The alert opens while the sheet is still closing, which must not swallow the delegate's
    // calls.
    sheet->addTitleWithDestructiveAction("Erase", [] { FUEAlertView::infoDialog()->show(); });
    sheet->showPointingAtView(root->view(), UIPopoverArrowDirectionAny);
    world.run(1s);
    EXPECT_EQ(user.find("Cancel"), nullptr);
    user.tap("Erase");
    world.run(1s);
    EXPECT_EQ(log, "gone chosen");
    EXPECT_TRUE(user.tap("OK"));
}

TEST_F(ActionSheet, AnOnlyActionLosesTheMarginButKeepsItsOwnInsets) {
    const auto sheet = sheetWith(0);
    sheet->addAction({.title = "Indented", .insets = {2, 30, 0, 0}});
    sheet->show();
    // The action's own insets are added to 8 at top and bottom and 16 at the sides: 2 + 8 = 10 and
    // 30 + 16 = 46.
    EXPECT_EQ(sheet->dialogView()->buttons()[0]->contentEdgeInsets(), (UIEdgeInsets{10, 46, 8, 16}));
}

}  // namespace
}  // namespace dulm
