#pragma once
#include "platform/base/index.h"
#include "platform/ui/control.h"
#include "platform/ui/label.h"

namespace dulm {

class UITextField;

class UITextFieldDelegate {
public:
    virtual ~UITextFieldDelegate() = default;
    virtual bool textFieldShouldBeginEditing(UITextField&) { return true; }
    virtual void textFieldDidBeginEditing(UITextField&) {}
    virtual bool textFieldShouldEndEditing(UITextField&) { return true; }
    virtual void textFieldDidEndEditing(UITextField&) {}
    /// Bytes of the text, and what is to take their place.
    virtual bool textFieldShouldChangeCharacters(UITextField&, NSRange /*range*/, const std::string& /*replacement*/) { return true; }
    virtual bool textFieldShouldReturn(UITextField&) { return true; }
};

/// One line of text that the user can change. A tap makes it the first responder.
class UITextField : public UIControl, public UIKeyInput {
public:
    explicit UITextField(const CGRect& frame = {}, std::shared_ptr<CALayer> layer = make<CALayer>());

    std::weak_ptr<UITextFieldDelegate> delegate;
    const std::string& text() const { return text_; }
    virtual void setText(const std::string& text);
    const std::string& placeholder() const { return placeholder_; }
    void setPlaceholder(const std::string& placeholder);
    bool isSecureTextEntry() const { return secure_; }
    void setSecureTextEntry(bool secure);
    const UIFont& font() const { return label_->font(); }
    virtual void setFont(const UIFont& font) { label_->setFont(font); }
    const UIColor& textColor() const { return textColor_; }
    virtual void setTextColor(const UIColor& color);
    NSTextAlignment textAlignment() const { return label_->textAlignment(); }
    virtual void setTextAlignment(NSTextAlignment alignment) { label_->setTextAlignment(alignment); }
    virtual CGRect textRectForBounds(const CGRect& bounds) const { return bounds; }
    bool isEditing() const { return isFirstResponder(); }

    void insertText(const std::string& text) override;
    void deleteBackward() override;
    bool hasText() const override { return !text_.empty(); }

    bool canBecomeFirstResponder() const override { return isEnabled(); }
    bool becomeFirstResponder() override;
    bool resignFirstResponder() override;
    void touchesEnded(const UITouches& touches, const UIEvent& event) override;
    void layoutSubviews() override;
    CGSize sizeThatFits(CGSize size) const override;
    CGSize intrinsicContentSize() const override { return sizeThatFits({}); }
    std::optional<std::string> accessibilityValue() const override;

private:
    void replace(NSRange range, const std::string& with);
    void show();
    std::string text_, placeholder_;
    bool secure_ = false;
    UIColor textColor_ = UIColor::blackColor();
    const std::shared_ptr<UILabel> label_ = make<UILabel>();
    const std::shared_ptr<CALayer> caret_ = make<CALayer>();
};

}  // namespace dulm
