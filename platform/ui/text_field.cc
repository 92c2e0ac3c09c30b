#include "platform/ui/text_field.h"

#include "platform/text/unicode.h"

namespace dulm {

UITextField::UITextField(const CGRect& frame, std::shared_ptr<CALayer> layer) : UIControl(frame, std::move(layer)) {
    setClipsToBounds(true);
    setIsAccessibilityElement(true);
    label_->setIsAccessibilityElement(false);
    addSubview(label_);
    caret_->setHidden(true);
    this->layer()->addSublayer(caret_);
}

void UITextField::setText(const std::string& text) {
    text_ = text;
    show();
}

void UITextField::setPlaceholder(const std::string& placeholder) {
    placeholder_ = placeholder;
    show();
}

void UITextField::setSecureTextEntry(bool secure) {
    secure_ = secure;
    show();
}

void UITextField::setTextColor(const UIColor& color) {
    textColor_ = color;
    show();
}

void UITextField::show() {
    std::string shown = text_;
    if (secure_) {
        shown.clear();
        for (size_t at = 0; at < text_.size(); at = composedCharacterAt(text_, at).end()) shown += "•";
    }
    label_->setText(text_.empty() ? placeholder_ : shown);
    label_->setTextColor(text_.empty() ? UIColor::colorWithWhite(0.7) : textColor_);
    setNeedsLayout();
}

/// What the user does to the text, if the delegate lets it happen.
void UITextField::replace(NSRange range, const std::string& with) {
    const auto asked = delegate.lock();
    if (asked && !asked->textFieldShouldChangeCharacters(*this, range, with)) return;
    text_.replace(range.location, range.length, with);
    show();
    sendActionsForControlEvents(UIControlEventEditingChanged);
}

void UITextField::insertText(const std::string& text) {
    if (text != "\n") return replace({text_.size(), 0}, text);
    const auto alive = strong(this);
    const auto asked = delegate.lock();
    if (asked && !asked->textFieldShouldReturn(*this)) return;
    if (!(allControlEvents() & UIControlEventEditingDidEndOnExit)) return;
    sendActionsForControlEvents(UIControlEventEditingDidEndOnExit);
    resignFirstResponder();
}

void UITextField::deleteBackward() {
    if (text_.empty()) return;
    size_t last = 0;
    for (size_t at = 0; at < text_.size(); at = composedCharacterAt(text_, at).end()) last = at;
    replace({last, text_.size() - last}, "");
}

bool UITextField::becomeFirstResponder() {
    const auto asked = delegate.lock();
    if (isFirstResponder()) return true;
    if ((asked && !asked->textFieldShouldBeginEditing(*this)) || !UIControl::becomeFirstResponder()) return false;
    caret_->setHidden(false);
    setNeedsLayout();
    if (asked) asked->textFieldDidBeginEditing(*this);
    sendActionsForControlEvents(UIControlEventEditingDidBegin);
    return true;
}

bool UITextField::resignFirstResponder() {
    const auto asked = delegate.lock();
    if (!isFirstResponder()) return true;
    if ((asked && !asked->textFieldShouldEndEditing(*this)) || !UIControl::resignFirstResponder()) return false;
    caret_->setHidden(true);
    if (asked) asked->textFieldDidEndEditing(*this);
    sendActionsForControlEvents(UIControlEventEditingDidEnd);
    return true;
}

void UITextField::touchesEnded(const UITouches& touches, const UIEvent& event) {
    const bool tapped = isTracking() && pointInside(touches.front()->locationInView(this), &event);
    UIControl::touchesEnded(touches, event);
    if (tapped) becomeFirstResponder();
}

void UITextField::layoutSubviews() {
    constexpr double caretWidth = 2;
    const CGRect place = textRectForBounds(bounds());
    label_->setFrame(place);
    const double text = text_.empty() ? 0 : std::min(label_->sizeThatFits({}).width, place.width), free = place.width - text;
    const double before = textAlignment() == NSTextAlignmentCenter ? free / 2 : textAlignment() == NSTextAlignmentRight ? free : 0;
    const double height = std::min(font().lineHeight(), place.height);
    CATransaction::begin();
    CATransaction::setDisableActions(true);
    caret_->setBackgroundColor(tintColor());
    caret_->setFrame(
        {std::min(place.x + before + text, place.maxX() - caretWidth), place.y + (place.height - height) / 2, caretWidth, height});
    CATransaction::commit();
}

CGSize UITextField::sizeThatFits(CGSize) const {
    const CGSize text = label_->sizeThatFits({});
    return {text.width, std::ceil(std::max(text.height, font().lineHeight()))};
}

/// A secret isn't read out.
std::optional<std::string> UITextField::accessibilityValue() const {
    if (auto own = UIControl::accessibilityValue()) return own;
    return label_->text();
}

}  // namespace dulm
