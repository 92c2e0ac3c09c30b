#pragma once
#include "platform/ui/text/text_view.h"
#include "ui/kit/controls/text_field.h"
#include "ui/kit/rows/text_row.h"

namespace dulm {

class FUEMultilineTextFieldDelegate : public UITextViewDelegate {
public:
    /// The text has more or fewer lines now: have the list ask for its heights again.
    virtual void textFieldContentSizeChanged(UITextView& /*textField*/, CGSize /*size*/) {}
};

/// A row that the user writes in, and that is as high as its text. Main thread.
class FUEMultilineTextFieldContentViewObject : public FUETextContentViewObject {
public:
    ContentViewClass contentViewClass() const override;

    std::string text;  // follows what is typed
    std::string placeholder;
    UIFont textFieldFont = FUETypography::textFieldFont();
    BWLColorGroupRef colorGroup;  // of the caret and the line under the text; null: blue
    std::weak_ptr<FUEMultilineTextFieldDelegate> textFieldDelegate;
};

class FUEMultilineTextFieldContentView : public FUETextContentView, public UITextViewDelegate {
public:
    using FUETextContentView::FUETextContentView;
    const std::shared_ptr<UITextView>& textView() const { return textView_; }
    const std::shared_ptr<UILabel>& placeholderLabel() const { return placeholderLabel_; }

    double textHeightForObject(const NSObject& object, double width) const override;
    void updateViewWithObject(const std::shared_ptr<NSObject>& object) override;
    void prepareForReuse() override;
    void layoutSubviews() override;
    bool isAccessibilityElement() const override { return false; }  // its text view is, under the placeholder's name

protected:
    void didMake() override;

private:
    std::shared_ptr<FUEMultilineTextFieldDelegate> listener() const;
    BWLColorGroupRef colorGroup() const;
    void revealCaret();

    bool textViewShouldBeginEditing(UITextView& view) override { return listener()->textViewShouldBeginEditing(view); }
    bool textViewShouldEndEditing(UITextView& view) override { return listener()->textViewShouldEndEditing(view); }
    bool textViewShouldChangeText(UITextView& view, NSRange bytes, const std::string& with) override {
        return listener()->textViewShouldChangeText(view, bytes, with);
    }
    void textViewDidBeginEditing(UITextView& view) override;
    void textViewDidEndEditing(UITextView& view) override;
    void textViewDidChange(UITextView& view) override;

    const std::shared_ptr<UITextView> textView_ = make<UITextView>();
    const std::shared_ptr<UILabel> placeholderLabel_ = make<UILabel>();
    const std::shared_ptr<FUEUnderlineView> underline_ = make<FUEUnderlineView>();
};

}  // namespace dulm
