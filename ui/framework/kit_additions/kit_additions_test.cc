/*
 * Drives the dialog, the sheets and the slider row through a simulated user, and checks both what
 * is on the screen and what the callbacks were told. Each case builds its own FrameworkWorld, and
 * runs it for a second where something has to appear or go away.
 */
#include <gtest/gtest.h>

#include "ui/framework/kit_additions/debug_slider_row.h"
#include "ui/framework/kit_additions/shortcuts.h"
#include "ui/framework/kit_additions/text_input_dialog.h"
#include "ui/framework/testing/framework_world.h"

namespace dulm {
namespace {

TEST(TextInputDialog, GoAndReturnRunTheActionOnceAndCancelDoesNot) {
    for (const std::string way : {"Rename", "\n", "Cancel"}) {
        FrameworkWorld world;
        std::vector<std::string> names;
        std::shared_ptr<JEUTextInputDialog> dialog;
        // The action captures the variable by reference and reads it when it runs, after the
        // assignment is done.
        dialog = JEUTextInputDialog::textInputDialogWithAction([&] { names.push_back(dialog->currentInput()); }, "Rename", "Name", "My ");
        dialog->show();
        world.run(1s);
        ASSERT_TRUE(world.user.type("watch"));
        ASSERT_TRUE(way == "\n" ? world.user.type(way) : world.user.tap(way));
        world.run(1s);
        // One entry for the button and for the return key, none for Cancel. The typed text follows
        // the initial "My ".
        EXPECT_EQ(names, std::vector<std::string>(way == "Cancel" ? 0 : 1, "My watch"));
        EXPECT_FALSE(dialog->window());
        EXPECT_FALSE(UIKeyboard::current().isVisible());
    }
}

TEST(DeviceAwareSheet, HasACancelButtonOnlyOnAPhone) {
    for (const auto idiom : {UIDevice::Phone, UIDevice::Pad}) {
        FrameworkWorld world(idiom);
        const auto sheet = jeu_deviceAwareActionSheet();
        bool copied = false;
        sheet->addTitle("Copy", [&] { copied = true; });
        deviceAwareShowPointingAtView(*sheet, world.add<UIView>(CGRect(100, 100, 40, 40)), UIPopoverArrowDirectionAny);
        world.run(1s);
        EXPECT_EQ(world.user.find("Cancel") != nullptr, idiom == UIDevice::Phone);
        EXPECT_TRUE(world.user.tap("Copy"));
        world.run(1s);
        EXPECT_TRUE(copied);
    }
}

TEST(DebugSliderRow, SnapsWholeNumbersAndLeavesItsObjectAlone) {
    using Row = JEUDebugSliderContentViewObject;
    FrameworkWorld world;
    const auto view = world.add<JEUDebugSliderContentView>(CGRect(0, 100, 320, 60));
    // The value 0.2 lies below the minimum on purpose: the slider takes 0.5, which rounds to the 1
    // expected below, while the row keeps 0.2.
    const auto row = make<Row>("Rate", Row::WholeNumber, 0.2, 0.5, 9.7);
    double told = 0;
    row->setAccessibilityIdentifier("rate");
    row->sliderBlock = [&](Row&, double value) { told = value; };
    view->updateViewWithObject(row);
    view->layoutIfNeeded();
    EXPECT_EQ(view->detailTextLabel()->text(), "1");
    EXPECT_EQ(world.user.find("rate_slider")->frame(), CGRect(179, 14, 128, 31));

    // Ends beyond the slider's right edge, so it reaches the maximum of 9.7, and the largest whole
    // number in range is 9.
    world.user.drag({198, 130}, {320, 130});
    EXPECT_EQ(told, 9);
    EXPECT_EQ(row->value, 0.2);

    // The same view takes a row of the other type, which must drop the snapping.
    view->updateViewWithObject(make<Row>("Pi", Row::OneDecimal, 3.14159, 0, 4));
    EXPECT_EQ(view->detailTextLabel()->text(), "3.1");
}

}  // namespace
}  // namespace dulm
