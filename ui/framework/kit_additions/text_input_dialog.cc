/*
 * Builds an alert around a text field and makes sure that the return key runs the action at most
 * once. The button and the return key each have their own copy of the action; the dialog's copy is
 * emptied when it is used or when the dialog is dismissed.
 */
#include "ui/framework/kit_additions/text_input_dialog.h"

#include "ui/framework/base/colors.h"
#include "ui/framework/base/font_provider.h"

namespace dulm {

std::shared_ptr<JEUTextInputDialog> JEUTextInputDialog::textInputDialogWithAction(Job action, const std::string& goButtonTitle,
                                                                                  const std::string& title,
                                                                                  const std::string& initialText) {
    const auto dialog = make<JEUTextInputDialog>();
    // Copies the action for the button, so it has to come before the move below.
    dialog->addTitle(goButtonTitle, action);
    dialog->addCancelButtonWithAction();
    dialog->setTitle(title);
    dialog->action = std::move(action);
    dialog->allowsTextInput = true;

    FUETextField& field = *dialog->inputField;
    field.setFont(JEUFontProvider::searchFontOfSize(14));
    field.setTextColor(jeu_blackColorWithAlpha(0.54));
    field.setColorGroup(BWLColorGroup::colorGroupFromTargetColor(field.textColor()));
    field.setText(initialText);
    field.delegate = dialog;
    dialog->setCustomContentView(dialog->inputField);
    return dialog;
}

void JEUTextInputDialog::show() {
    FUEAlertView::show();
    // A field can take the keyboard only once it is in a window, hence after the alert is shown.
    inputField->becomeFirstResponder();
}

void JEUTextInputDialog::dismissWithCancelAction(bool cancel) {
    // The action may hold the last reference to the dialog, and clearing it would destroy the
    // dialog halfway through.
    const auto alive = strong(this);
    action = nullptr;
    FUEAlertView::dismissWithCancelAction(cancel);
}

bool JEUTextInputDialog::textFieldShouldReturn(UITextField&) {
    const auto alive = strong(this);
    // Taken out before it runs, so a second return finds nothing. It runs before the dismissal,
    // while the text can still be read.
    if (const Job go = std::exchange(action, nullptr)) go();
    dismiss();
    return true;
}

}  // namespace dulm
