/*
 * Gives a text field and a text view the same text interface on top of one UITextEditor. The text
 * setters go straight to the editor without asking shouldChange, and are virtual, so a concrete
 * class can add its own work. Keys arrive through UIKeyInput and may be refused by shouldChange;
 * menu actions pass canPerformAction first. A long press takes the focus, selects a word and opens
 * the shared menu on it.
 */
#pragma once
#include "platform/ui/gesture_recognizer.h"
#include "platform/ui/keyboard.h"
#include "platform/ui/text/edit_menu.h"
#include "platform/ui/text/text_editor.h"

namespace dulm {

enum UIKeyboardType {
    UIKeyboardTypeDefault,
    UIKeyboardTypeASCIICapable,
    UIKeyboardTypeNumbersAndPunctuation,
    UIKeyboardTypeURL,
    UIKeyboardTypeNumberPad,
    UIKeyboardTypePhonePad,
    UIKeyboardTypeNamePhonePad,
    UIKeyboardTypeEmailAddress,
    UIKeyboardTypeDecimalPad
};
enum UIReturnKeyType {
    UIReturnKeyDefault = 0,
    UIReturnKeyGo = 1,
    UIReturnKeyJoin = 3,
    UIReturnKeyNext = 4,
    UIReturnKeySearch = 6,
    UIReturnKeySend = 7,
    UIReturnKeyDone = 9
};
enum UITextAutocapitalizationType {
    UITextAutocapitalizationTypeNone,
    UITextAutocapitalizationTypeWords,
    UITextAutocapitalizationTypeSentences,
    UITextAutocapitalizationTypeAllCharacters
};
enum UITextAutocorrectionType { UITextAutocorrectionTypeDefault, UITextAutocorrectionTypeNo, UITextAutocorrectionTypeYes };
enum UITextSpellCheckingType { UITextSpellCheckingTypeDefault, UITextSpellCheckingTypeNo, UITextSpellCheckingTypeYes };
enum UIKeyboardAppearance { UIKeyboardAppearanceDefault, UIKeyboardAppearanceDark, UIKeyboardAppearanceLight };

/// Wishes for the keyboard. What is typed arrives as it is, whatever they are.
struct UITextInputTraits {
    UIKeyboardType keyboardType = UIKeyboardTypeDefault;
    UIReturnKeyType returnKeyType = UIReturnKeyDefault;
    UITextAutocapitalizationType autocapitalizationType = UITextAutocapitalizationTypeSentences;
    UITextAutocorrectionType autocorrectionType = UITextAutocorrectionTypeDefault;
    UITextSpellCheckingType spellCheckingType = UITextSpellCheckingTypeDefault;
    UIKeyboardAppearance keyboardAppearance = UIKeyboardAppearanceDefault;
    bool enablesReturnKeyAutomatically = false;  // a text field without a text doesn't take the return key
};

/// What a text field (a control) and a text view (a scroll view) have in common: an editor, and the ways to it from code, from the
/// keyboard and from the edit menu, which a long press opens.
template <class Base>
class UITextInput : public Base, public UIKeyInput, public UITextInputTraits {
public:
    const std::string& text() const { return editor_->text().string(); }
    virtual void setText(const std::string& text) { editor_->setText(NSAttributedString(text)); }  // nobody is told
    const NSAttributedString& attributedText() const { return editor_->text(); }
    virtual void setAttributedText(const NSAttributedString& text) { editor_->setText(text); }
    // The look starts with font, colour and paragraph style in place, and the getters rely on
    // that: a change may replace them but mustn't empty them.
    const UIFont& font() const { return *editor_->look().font; }
    virtual void setFont(const UIFont& font) {
        // Goes to the look and to the whole text, so fonts within an attributed text are replaced
        // too.
        editor_->changeLook([&](TextAttributes& look) { look.font = font; });
    }
    const UIColor& textColor() const { return *editor_->look().foregroundColor; }
    virtual void setTextColor(const UIColor& color) {
        editor_->changeLook([&](TextAttributes& look) { look.foregroundColor = color; });
    }
    NSTextAlignment textAlignment() const { return editor_->look().paragraphStyle->alignment; }
    virtual void setTextAlignment(NSTextAlignment alignment) {
        // changeLook lends a style to runs without one, so the access through the arrow holds for
        // them as well.
        editor_->changeLook([&](TextAttributes& look) { look.paragraphStyle->alignment = alignment; });
    }
    NSRange selectedRange() const { return editor_->selection(); }
    void setSelectedRange(NSRange range) { editor_->setSelection(range); }
    // The editor scrolls by its bounds, so the caret has to be converted before it means something
    // to the owner.
    CGRect caretRect() const { return editor_->convertRectToView(editor_->caretRect(), this); }

    std::shared_ptr<UIView> inputAccessoryView() const override { return accessory_; }
    void setInputAccessoryView(std::shared_ptr<UIView> view) {
        // Lasts to the end of the method; without a name it would end before the view is
        // exchanged.
        const UIKeyboard::Pause pause;
        accessory_ = std::move(view);
    }
    // With a selection the new text takes its place. A refusal by shouldChange goes unreported
    // here.
    void insertText(const std::string& text) override { editor_->replace(editor_->selection(), text); }
    void deleteBackward() override { editor_->deleteCharacter(false); }
    bool hasText() const override { return !text().empty(); }
    void pressKey(UIEditKey key) override { editor_->press(key); }

    // Without a wish for the keyboard the text counts as not editable, which leaves Copy and
    // Select All.
    bool canPerformAction(UIEditAction action) const override { return editor_->canPerform(action, wantsKeyboard()); }
    void cut(NSObject*) override { perform(UIEditAction::Cut); }
    void copy(NSObject*) override { perform(UIEditAction::Copy); }
    void paste(NSObject*) override { perform(UIEditAction::Paste); }
    void selectAll(NSObject*) override { perform(UIEditAction::SelectAll); }

protected:
    UITextInput(const CGRect& frame, std::shared_ptr<CALayer> layer, bool hasOneLine)
        : Base(frame, std::move(layer)), editor_(make<UITextEditor>(hasOneLine)) {
        this->setIsAccessibilityElement(true);
        UIView::addSubview(editor_);
    }
    void didMake() override {
        Base::didMake();
        const auto press = make<UILongPressGestureRecognizer>();
        press->addTarget({this, &UITextInput::pressed});
        this->addGestureRecognizer(press);
    }
    UITextEditor& editor() const { return *editor_; }

private:
    void perform(UIEditAction action) {
        // Asks again because cut, copy, paste and selectAll can be called from code too, without a
        // menu that has checked; a cut or copy in a secure text then does nothing.
        if (canPerformAction(action)) editor_->perform(action);
    }
    void pressed(UIGestureRecognizer& press) {
        // Focus comes first: setEditing reduces the selection to a caret and hides the menu, so
        // after the steps below it would undo them. Without focus nothing is selected.
        if (press.state() != UIGestureRecognizerStateBegan || !this->becomeFirstResponder()) return;
        editor_->selectWordNear(press.locationInView(editor_.get()));
        auto& menu = UIMenuController::sharedMenuController();
        // Cuts the target to the part of the selection that is scrolled into view.
        menu.setTargetRect(editor_->selectionRect().intersection(editor_->bounds()), editor_);
        menu.setMenuVisible(true, true);
    }

    const std::shared_ptr<UITextEditor> editor_;
    std::shared_ptr<UIView> accessory_;
};

}  // namespace dulm
