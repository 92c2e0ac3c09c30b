#pragma once
#include "ui/kit/controls/text_field.h"
#include "ui/kit/dialogs/alert_view.h"

namespace dulm {

/// Takes the width that it is offered, and at least 100 points.
class FUECustomTextField : public FUETextField {
public:
    static constexpr double leastWidth = 100;
    using FUETextField::FUETextField;
    CGSize sizeThatFits(CGSize size) const override { return {std::max(size.width, leastWidth), FUETextField::sizeThatFits(size).height}; }
};

/// An alert that asks for a line of text. Its go button and the return key both run the action. Main thread.
class JEUTextInputDialog : public FUEAlertView, public UITextFieldDelegate {
public:
    static std::shared_ptr<JEUTextInputDialog> textInputDialogWithAction(Job action, const std::string& goButtonTitle,
                                                                         const std::string& title, const std::string& initialText);
    Job action;  // dropped when the dialog is dismissed, so it may hold the dialog to ask for the text

    const std::shared_ptr<FUETextField> inputField = make<FUECustomTextField>(CGRect(0, 0, FUECustomTextField::leastWidth, 48));
    const std::string& currentInput() const { return inputField->text(); }

    void setSecureTextEntry(bool secure) { inputField->setSecureTextEntry(secure); }
    void setAutocapitalizationType(UITextAutocapitalizationType type) { inputField->autocapitalizationType = type; }
    void setAutocorrectionType(UITextAutocorrectionType type) { inputField->autocorrectionType = type; }
    void setSpellCheckingType(UITextSpellCheckingType type) { inputField->spellCheckingType = type; }
    void setKeyboardType(UIKeyboardType type) { inputField->keyboardType = type; }
    void setKeyboardAppearance(UIKeyboardAppearance appearance) { inputField->keyboardAppearance = appearance; }
    void setReturnKeyType(UIReturnKeyType type) { inputField->returnKeyType = type; }
    void setEnablesReturnKeyAutomatically(bool enables) { inputField->enablesReturnKeyAutomatically = enables; }

    void show() override;
    void dismissWithCancelAction(bool cancel) override;
    bool textFieldShouldReturn(UITextField&) override;
};

}  // namespace dulm
