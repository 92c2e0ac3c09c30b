// Where people read from the right, every dialog is the mirror image of what it is elsewhere.

#include <gtest/gtest.h>

#include "ui/kit/core/kit_functions.h"
#include "ui/kit/core/testing/screen_world.h"
#include "ui/kit/dialogs/action_sheet_controller.h"
#include "ui/kit/dialogs/alert_view.h"
#include "ui/kit/dialogs/messages/hud_manager.h"
#include "ui/kit/dialogs/popovers/popover_action_sheet.h"

namespace dulm {
namespace {

// The length of `yes` is all that sets the two alert cases apart.
void ask(const std::string& yes) {
    const auto alert = FUEAlertView::confirmationDialogWithAction({}, yes);
    alert->setTitle("Unpair?");
    alert->setSubtitle("It has to be paired again.");
    alert->setAttributedText(NSAttributedString("Terms apply"));
    alert->setCheckboxText("Erase it");
    alert->show();
}

void offer(const std::shared_ptr<FUEActionSheet>& sheet) {
    sheet->addMessage("The picture");
    sheet->addAction({.title = "Print", .iconImage = dialogPrintImage()});
    sheet->show();
}

void present() {
    const auto sheet = make<FUEActionSheetController>("The picture");
    sheet->addAction({.title = "Print", .iconImage = dialogPrintImage()});
    sheet->present();
}

void tell() {
    const auto message = FUEHUDMessage::messageWithText("Removed");
    message->actions = {{"Undo"}, {"Keep"}};
    FUEHUDManager::showMessage(message);
}

/// Of the letters of every label and of every picture: the middle, from the left of the screen.
void gatherMiddles(UIView& view, std::vector<double>& middles) {
    // A hidden view is left out together with all that is under it.
    if (view.isHidden()) return;
    const CGRect place = view.convertRectToView(view.bounds(), nullptr);
    if (const auto* label = dynamic_cast<UILabel*>(&view); label && !label->text().empty()) {
        // A label can be wider than its letters, so the middle of its frame says little about
        // where they stand. Letters 100 wide in a label from 20 to 300 have their middle at 70 if
        // set left, and at 250 if set right, which is 320 - 70.
        const double half = label->textRectForBounds(label->bounds(), label->numberOfLines()).width / 2;
        const NSTextAlignment side = label->textAlignment();
        middles.push_back(side == NSTextAlignmentLeft    ? place.x + half
                          : side == NSTextAlignmentRight ? place.maxX() - half
                                                         : place.center().x);
    }
    if (const auto* picture = dynamic_cast<UIImageView*>(&view); picture && picture->image()) middles.push_back(place.center().x);
    view.setNeedsLayout();  // mirroring twice would undo it
    view.layoutIfNeeded();
    // The subviews are measured after the second layout, so a view that flips its children anew
    // each time is caught.
    for (auto& subview : view.subviews()) gatherMiddles(*subview, middles);
}

// Each call has a screen of its own, made before the dialog, so the dialog is built under the
// wanted direction and nothing stays for the next call. All windows are searched, as a dialog may
// bring its own.
std::vector<double> middlesOf(const Job& show, bool rightToLeft) {
    ScreenWorld phone(UIDevice::Phone, 1, rightToLeft);
    show();
    phone.world.run(1s);
    std::vector<double> middles;
    for (auto& window : UIScreen::mainScreen().windows()) gatherMiddles(*window, middles);
    return middles;
}

TEST(RightToLeft, EveryDialogIsMirrored) {
    const Job cases[] = {[] { ask("Yes"); },
                         [] { ask("Yes, forget this old watch"); },
                         [] { offer(FUEActionSheet::actionSheet()); },
                         [] { offer(make<FUEPopoverActionSheet>()); },
                         present,
                         tell};
    for (auto& show : cases) {
        SCOPED_TRACE(&show - cases);
        const auto usual = middlesOf(show, false), mirrored = middlesOf(show, true);
        // Too few finds would let an empty dialog pass. Both size checks end the test on failure,
        // so the loop below cannot read past the shorter list.
        ASSERT_GE(usual.size(), 3u);
        ASSERT_EQ(mirrored.size(), usual.size());
        // Views are paired by index, which relies on the same order of subviews in both
        // directions. On a screen 320 wide, 70 has to become 250. Something centred at 160 is its
        // own mirror image, so only what stands off the centre tells the two apart.
        for (size_t i = 0; i < usual.size(); ++i) EXPECT_NEAR(mirrored[i], 320 - usual[i], 1.5) << "view " << i;
    }
}

}  // namespace
}  // namespace dulm
