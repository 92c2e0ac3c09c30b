#pragma once
#include "platform/ui/scroll_view.h"
#include "platform/ui/text/text_input.h"

namespace dulm {

class UITextView;

enum UIDataDetectorTypes : unsigned { UIDataDetectorTypeNone = 0, UIDataDetectorTypeLink = 2 };

class UITextViewDelegate : public virtual UIScrollViewDelegate {
public:
    virtual bool textViewShouldBeginEditing(UITextView&) { return true; }
    virtual void textViewDidBeginEditing(UITextView&) {}
    virtual bool textViewShouldEndEditing(UITextView&) { return true; }
    virtual void textViewDidEndEditing(UITextView&) {}
    virtual bool textViewShouldChangeText(UITextView&, NSRange /*bytes*/, const std::string& /*replacement*/) { return true; }
    virtual void textViewDidChange(UITextView&) {}                                                                 // by the user
    virtual bool textViewShouldInteractWithURL(UITextView&, const std::string& /*url*/, NSRange) { return true; }  // true opens it
};

/// A text of many lines that scrolls. The user can change it; where not, its links can be tapped, and it can still be copied. Its
/// delegate is a `UITextViewDelegate`. Main thread.
class UITextView : public UITextInput<UIScrollView> {
public:
    explicit UITextView(const CGRect& frame = {}, std::shared_ptr<CALayer> layer = make<CALayer>());

    bool isEditable() const { return editable_; }
    void setEditable(bool editable);
    void setDataDetectorTypes(unsigned types) { editor().setDetectsLinks(types & UIDataDetectorTypeLink); }
    const UIEdgeInsets& textContainerInset() const { return textInset_; }  // around the text, inside the content
    void setTextContainerInset(const UIEdgeInsets& inset);
    void setMaximumNumberOfLines(size_t lines) { editor().setMaximumNumberOfLines(lines); }  // 0: as many as it takes

    bool wantsKeyboard() const override { return editable_; }
    bool canBecomeFirstResponder() const override { return true; }
    bool becomeFirstResponder() override;
    bool resignFirstResponder() override;
    void touchesBegan(const UITouches&, const UIEvent&) override {}
    void touchesEnded(const UITouches& touches, const UIEvent& event) override;
    void pressKey(UIEditKey key) override;
    void layoutSubviews() override;
    CGSize sizeThatFits(CGSize size) const override;
    CGSize intrinsicContentSize() const override;  // none while it may scroll
    std::optional<std::string> accessibilityValue() const override { return UIView::accessibilityValue().value_or(text()); }

private:
    std::shared_ptr<UITextViewDelegate> answers() const { return orStandardAnswers<UITextViewDelegate>(delegate()); }
    void layOutText();
    void reveal(const CGRect& rectInText);
    bool editable_ = true;
    UIEdgeInsets textInset_{8, 5, 8, 5};
};

}  // namespace dulm
