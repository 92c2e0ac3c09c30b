/*
 * Opens the kit's alerts and its action sheet from a sheet of buttons, one method for each dialog.
 * Most of their actions are made by answer(), which puts a word into the page's title, so that the
 * title tells which action ran; Rename puts in the text that was typed. Cancel buttons get no
 * action and leave the title alone. The scenes tap the buttons by the titles given in
 * viewDidLoad(), so the two have to agree.
 */
#include "platform/base/format.h"
#include "platform/ui/text_field.h"
#include "simulator/gallery/pages.h"
#include "simulator/gallery/sheet.h"
#include "ui/kit/dialogs/action_sheet.h"
#include "ui/kit/dialogs/alert_view.h"
#include "ui/kit/dialogs/dialog_resources.h"
#include "ui/kit/table_model/cell_objects.h"

namespace dulm::gallery {

namespace {

// Takes all the width it is offered and a fixed height of 32, so its size doesn't follow the text
// that is typed.
struct WideField : UITextField {
    CGSize sizeThatFits(CGSize room) const override { return {room.width, 32}; }
};

/// The kit's alerts and its action sheet. The last answer becomes the title.
class DialogsPage : public Sheet {
    void viewDidLoad() override {
        heading("Alerts");
        addButton("Confirm", [this] { confirm(); });
        addButton("Error", [this] { retry(); });
        addButton("Terms", [this] { showTerms(); });
        addButton("Rename", [this] { rename(); });
        addButton("Choose", [this] { choose(); });
        heading("From the bottom");
        addButton("Actions", [this] { offerActions(); });
    }

    // Makes the job now and sets the title when it is run. A dialog holds on to its actions, so
    // the page goes through weakly and isn't kept alive by a dialog that is still open.
    Job answer(const std::string& title) {
        return weakly(this, [this, title] { setTitle(title); });
    }

    void confirm() {
        const auto alert = FUEAlertView::confirmationDialogWithAction(answer("Unpaired"), "Unpair");
        alert->setTitle("Unpair this watch?");
        alert->setSubtitle("It has to be paired again before it shows anything.");
        alert->setCheckboxText("Erase it, too");
        alert->show();
    }

    void retry() {
        const auto alert = FUEAlertView::errorDialog(false);
        alert->setIcon(dialogErrorImage());
        alert->setTitle("No connection");
        alert->setSubtitle("The watch doesn't answer.");
        alert->addTitle("Look for the watch again", answer("Looking"));
        alert->addCancelButtonWithAction();
        alert->show();
    }

    void showTerms() {
        std::string terms = "Read the whole terms, or go on here.";
        // The clauses are added behind the first sentence and make the text long, while the place
        // of the link in that sentence stays the same.
        for (int clause = 1; clause <= 14; ++clause) terms += format("\n\n%d. A watch tells the time as well as it can.", clause);
        const auto alert = FUEAlertView::infoDialog();
        alert->setTitle("Terms");
        alert->titleLabel()->setTextColor(UIColor::whiteColor());
        alert->setHeaderBackgroundColor(BWLColorGroup::quembaBlueColors()->regularColor());
        alert->setAttributedText(NSAttributedString(terms, {.font = dialogSubtitleFont()}));
        // Offset and length within terms: "Read the " takes 9 characters and "whole terms" is 11
        // long. The numbers are fixed, so a change to the start of the sentence has to change them
        // as well. The text is set first, as the range refers to it.
        alert->applyLink("terms", {9, 11});
        alert->setAttributedTextLinkDidTapBlock([follow = answer("Followed")](auto&) { follow(); });
        alert->show();
    }

    void rename() {
        const auto field = make<WideField>();
        field->setText("My watch");
        // The action shares the field and reads its text when Save is tapped, so the title gets
        // what was typed and not the "My watch" it started with.
        const auto alert = FUEAlertView::confirmationDialogWithAction(weakly(this, [this, field] { setTitle(field->text()); }), "Save");
        alert->setTitle("Name of the watch");
        alert->setCustomContentView(field);
        alert->allowsTextInput = true;
        alert->show();
        // Comes after show(), since a field can take the keyboard only once it is in a window.
        field->becomeFirstResponder();
    }

    void choose() {
        const auto alert = FUEAlertView::dialog();
        alert->setTitle("Vibrate");
        // The rows come from the page's own choices_, so each opening shows the same model. No
        // answer() is attached here, and the page's title stays as it was.
        alert->setCustomContentView(alert->tableViewWithModel(choices_, nullptr));
        alert->setCustomContentViewInsets({0, 9, 0, 9});  // the rows have margins of their own
        alert->dialogView()->shouldDrawButtonDividers = true;
        alert->addCancelButtonWithAction();
        alert->show();
    }

    void offerActions() {
        const auto sheet = FUEActionSheet::actionSheet();
        sheet->addMessage("A picture for the watch face");
        sheet->addAction({.title = "Take a photo", .iconImage = dialogAddPhotoIconImage(), .block = answer("Taken")});
        sheet->addAction({.title = "Choose one of the photos that are on this phone already",
                          .iconImage = dialogAddFromLibraryIconImage(),
                          .block = answer("Chosen")});
        sheet->addTitleWithDestructiveAction("Remove", answer("Removed"));
        sheet->show();
    }

    // Made once with the page and not in choose(), which may run many times.
    const std::shared_ptr<TableViewModel> choices_ = make<TableViewModel>(
        TableViewModel::List{make<TitleCellObject>("Always"), make<TitleCellObject>("For calls"), make<TitleCellObject>("Never")});
};

}  // namespace

Page dialogsPage() { return make<DialogsPage>(); }

Scenes dialogsScenes() {
    return {tapping({"Confirm"}), tapping({"Error"}), tapping({"Terms"}), tapping({"Rename"}), tapping({"Choose"}), tapping({"Actions"})};
}

}  // namespace dulm::gallery
