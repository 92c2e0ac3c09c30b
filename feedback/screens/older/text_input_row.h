#pragma once
#include "platform/ui/text/text_view.h"
#include "ui/kit/rows/cards/card_cell.h"
#include "ui/kit/rows/content_view.h"

namespace dulm {

/// The row in which the user writes, five lines high. Main thread.
class FKTextInputContentViewObject : public NSObject, public FUEContentViewObject, public CellObject {
public:
    std::string placeholder;
    std::string text;  // follows what is typed
    UIFont textFont = UIFont::systemFontOfSize(12);
    UIColor textColor = UIColor::blackColor();  // of the placeholder
    UIColor textColorWhileEditing = UIColor::blackColor();

    ContentViewClass contentViewClass() const override;
    CellClass cellClass() const override { return CellClass::of<FUECardTableViewCell>(); }
};

/// Its text view shows the placeholder as if it were text, until the user begins to write.
class FKTextInputContentView : public FUEBaseContentView, public UITextViewDelegate, public UIKeyInput {
public:
    using FUEBaseContentView::FUEBaseContentView;
    const std::shared_ptr<UITextView> textView = make<UITextView>();

    void updateViewWithObject(const std::shared_ptr<NSObject>& object) override;
    void prepareForReuse() override;
    std::optional<double> heightForObject(const NSObject& object, double width) const override;
    void layoutSubviews() override;

    // To a screen reader it is its text view.
    bool isAccessibilityElement() const override { return true; }
    std::optional<std::string> accessibilityLabel() const override { return textView->text(); }
    std::optional<std::string> accessibilityHint() const override { return textView->accessibilityHint(); }
    uint64_t accessibilityTraits() const override { return textView->accessibilityTraits(); }
    double accessibilitySpeechPitch() const { return placeholderHidden_ ? 1 : 0.75; }  // a placeholder is read in a lower voice
    bool accessibilityActivate() { return textView->becomeFirstResponder(); }
    void insertText(const std::string& text) override { textView->insertText(text); }
    void deleteBackward() override { textView->deleteBackward(); }
    bool hasText() const override { return textView->hasText(); }

protected:
    void didMake() override;

private:
    void setPlaceholderHidden(bool hidden);
    void textViewDidBeginEditing(UITextView&) override { setPlaceholderHidden(true); }
    void textViewDidEndEditing(UITextView&) override { setPlaceholderHidden(textView->hasText()); }
    void textViewDidChange(UITextView&) override;

    bool placeholderHidden_ = false;
};

}  // namespace dulm
