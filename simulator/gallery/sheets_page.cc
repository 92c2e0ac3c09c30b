/*
 * Shows the kit's action sheets, popovers and messages behind buttons, with a board of four
 * bubbles that are on view from the start. A dialog is built anew at each tap, and choices made in
 * the share sheet, the menu and the offer come back through answer(), which writes them into the
 * page's title. share(), showMenu() and showPanel() find their own button again by its title, and
 * the scenes tap by title too. A title changed in viewDidLoad therefore has to change in those
 * places as well.
 */
#include "platform/ui/navigation/navigation_controller.h"
#include "platform/ui/presentation/presentation_controller.h"
#include "platform/ui/testing/user.h"
#include "simulator/gallery/pages.h"
#include "simulator/gallery/sheet.h"
#include "ui/kit/dialogs/action_sheet_controller.h"
#include "ui/kit/dialogs/messages/hud_manager.h"
#include "ui/kit/dialogs/popovers/popover_action_sheet.h"
#include "ui/kit/dialogs/popovers/popover_background_view.h"

namespace dulm::gallery {

namespace {

/// The kit's bottom sheets, popovers and messages. The last answer becomes the title.
class SheetsPage : public Sheet {
    void viewDidLoad() override {
        heading("Sheets and popovers");
        addButton("Share", [this] { share(); });
        addButton("Menu", [this] { showMenu(); });
        addButton("Panel", [this] { showPanel(); });
        heading("Messages");
        addButton("Notice", [] { FUEHUDManager::showMessage(FUEHUDMessage::messageWithText("The watch face is on its way")); });
        addButton("Offer", [this] { offer(); });
        heading("Bubbles");
        const auto board = make<UIView>(CGRect(0, 0, 288, 170));
        board->setBackgroundColor(UIColor::colorWithWhite(0.9));
        add(board);
        // The board is 288 by 170, so its middle is (144, 85). The four points lie around it, 23
        // above and below and 48 to either side, so that no two bubbles point at the same spot.
        // New board sizes need new points.
        addBubble(*board, "Down", {144, 62}, UIPopoverArrowDirectionDown);
        addBubble(*board, "Up", {144, 108}, UIPopoverArrowDirectionUp);
        addBubble(*board, "Right", {96, 85}, UIPopoverArrowDirectionRight);
        addBubble(*board, "Left", {192, 85}, UIPopoverArrowDirectionLeft);
    }

    static void addBubble(UIView& board, const std::string& text, CGPoint at, unsigned direction) {
        const auto label = make<UILabel>(CGRect(0, 0, 60, 38));
        label->setText(text);
        label->setTextAlignment(NSTextAlignmentCenter);
        const auto bubble = make<FUEPopoverView>(CGRect(), label);
        board.addSubview(bubble);
        bubble->showAtPoint(at, direction);
    }

    // Makes a job that can run long after this call. The title is captured by value, so the
    // caller's string may be gone by then.
    Job answer(const std::string& title) {
        return weakly(this, [this, title] { setTitle(title); });
    }

    void share() {
        const std::pair<const char*, std::shared_ptr<UIImage>> ways[] = {{"Send a message", dialogMessageImage()},
                                                                         {"Copy the link", dialogCopyLinkIconImage()},
                                                                         {"Open in the browser", dialogOpenWebImage()},
                                                                         {"Download", dialogDownloadIconImage()},
                                                                         {"Print", dialogPrintImage()},
                                                                         {"Post", dialogTyrakImage()},
                                                                         {"Comment", dialogSendFeedbackIconImage()},
                                                                         {"Report a problem", dialogReportAProblemIconImage()}};
        const auto sheet = make<FUEActionSheetController>("Share this card");
        // The answer is made while the sheet is filled and copied into the handler. All eight rows
        // give the same title, "Shared", whichever is chosen.
        for (auto& [title, icon] : ways)
            sheet->addAction({.title = title, .iconImage = icon, .handler = [shared = answer("Shared")](auto&) { shared(); }});
        // addButton returns nothing, so the button has to be looked up on the screen to serve as
        // the anchor.
        sheet->sourceView = User().find("Share");
        sheet->presentFromViewController(*this, true);
    }

    void showMenu() {
        const auto menu = make<FUEPopoverActionSheet>();
        // Unlike in share(), a line answers with its own text: choosing "About" titles the page
        // "About".
        for (const char* title : {"Settings", "Help and feedback", "About"}) menu->addTitle(title, answer(title));
        menu->showAnchoredAtView(User().find("Menu"), {}, FUEPopoverAnchorCornerAutomatic);
    }

    void showPanel() {
        const auto page = make<Sheet>();
        page->setTitle("The system's popover");
        // The lambda captures the outer page, not the new sheet, so the dismissal is asked of the
        // controller that presented the panel.
        page->addButton("Close", [this] { dismissViewControllerAnimated(true); });
        const auto panel = make<UINavigationController>(page);
        panel->setPreferredContentSize({240, 120});
        // The style comes before the calls below, because UIKit gives a popover presentation
        // controller only to a controller whose style is popover. Anchor and background are then
        // set before the panel is presented.
        panel->setModalPresentationStyle(UIModalPresentationPopover);
        const auto source = User().find("Panel");
        panel->popoverPresentationController()->sourceView = source;
        // The rectangle is measured in the source view's own coordinates, hence its bounds and not
        // its frame.
        panel->popoverPresentationController()->sourceRect = source->bounds();
        panel->popoverPresentationController()->backgroundView = make<FUEUIPopoverBackgroundView>();
        presentViewController(panel, true);
    }

    void offer() {
        const auto message = FUEHUDMessage::messageWithText("Sunrise was removed from the faces of your watch");
        // Covers the seven letters of "Sunrise" at the start of the text. If the wording above
        // changes, these numbers must follow.
        message->boldRanges = {{0, 7}};
        message->actions = {{"Undo", answer("Undone")}};
        message->setColorGroup(*BWLColorGroup::quembaYellowColors());
        FUEHUDManager::showMessage(message);
    }
};

}  // namespace

Page sheetsPage() { return make<SheetsPage>(); }

Scenes sheetsScenes() {
    // Runs for a second after the tap so that the sheet is up before "Download" is looked up,
    // since the result is dereferenced at once. The finger starts 50 above the middle of that row
    // and goes 100 further up: with the middle at y 500, from 450 to 350.
    const auto pullUp = [](UIViewController& page) {
        tapping({"Share"}).play(page);
        Process::current().run(1s);
        const CGPoint from = User::middleOf(*User().find("Download"));
        User().drag({from.x, from.y - 50}, {from.x, from.y - 150});
    };
    return {tapping({"Share"}), {"Share pulled up", pullUp}, tapping({"Menu"}),
            tapping({"Panel"}), tapping({"Notice"}),         tapping({"Offer"})};
}

}  // namespace dulm::gallery
