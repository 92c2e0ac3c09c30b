/*
 * Runs a one-line text field on top of an editor that holds text and caret. What the user changes,
 * by typing or with the clear button, ends in one place that sends the control event and then
 * posts the notification. Gaining and losing the keyboard follow one order: ask the delegate,
 * change the responder, switch the editor, tell the delegate, send the event. Layout places the
 * side views, gives the text the room between them, and slides it until the caret shows.
 */
#include "platform/ui/text_field.h"

#include "platform/system/notification_center.h"
#include "platform/ui/marks.h"

namespace dulm {

constexpr double clearButtonWidth = 28;

UITextField::UITextField(const CGRect& frame, std::shared_ptr<CALayer> layer) : UITextInput(frame, std::move(layer), true) {
    // The field gives the placeholder as its own value when it is empty, so the label must not be
    // read out as well.
    placeholderLabel_->setIsAccessibilityElement(false);
    insertSubview(placeholderLabel_, 0);
    clearButton_->setImage(imageOfMark(UIMark::Clear), UIControlStateNormal);
    clearButton_->setAccessibilityLabel("Clear text");
    editor().shouldChange = [this](NSRange range, const std::string& with) {
        return answers()->textFieldShouldChangeCharacters(*this, range, with);
    };
    editor().didChange = [this] { userDidChangeText(); };
}

void UITextField::didMake() {
    UITextInput::didMake();
    clearButton_->addTarget({this, &UITextField::clear}, UIControlEventTouchUpInside);
}

void UITextField::setAttributedPlaceholder(const NSAttributedString& placeholder) {
    placeholder_ = placeholder;
    setNeedsLayout();
    invalidateIntrinsicContentSize();
}

// Editing

void UITextField::userDidChangeText() {
    sendActionsForControlEvents(UIControlEventEditingChanged);
    NSNotificationCenter::defaultCenter().post(UITextFieldTextDidChangeNotification, strong(this));
}

void UITextField::clear() {
    if (!answers()->textFieldShouldClear(*this)) return;
    editor().setText({});
    // The editor doesn't report a text that is set from code, but here the user did it, so it is
    // reported by hand.
    userDidChangeText();
    becomeFirstResponder();
}

void UITextField::insertText(const std::string& text) {
    // Only a line break on its own is the Return key; a longer text that contains one goes on to
    // the editor.
    if (text != "\n") return UITextInput::insertText(text);
    if (enablesReturnKeyAutomatically && !hasText()) return;
    const auto alive = strong(this);
    // Return ends editing only if the delegate agrees and some target listens for this event;
    // otherwise the keyboard stays.
    if (!answers()->textFieldShouldReturn(*this) || !(allControlEvents() & UIControlEventEditingDidEndOnExit)) return;
    sendActionsForControlEvents(UIControlEventEditingDidEndOnExit);
    resignFirstResponder();
}

bool UITextField::becomeFirstResponder() {
    if (isFirstResponder()) return true;
    // The delegate or a target may let go of the last reference to the field during these calls.
    const auto alive = strong(this);
    if (!answers()->textFieldShouldBeginEditing(*this) || !UIControl::becomeFirstResponder()) return false;
    editor().setEditing(true);
    answers()->textFieldDidBeginEditing(*this);
    sendActionsForControlEvents(UIControlEventEditingDidBegin);
    return true;
}

bool UITextField::resignFirstResponder() {
    if (!isFirstResponder()) return true;
    const auto alive = strong(this);
    if ((!mustResign() && !answers()->textFieldShouldEndEditing(*this)) || !UIControl::resignFirstResponder()) return false;
    editor().setEditing(false);
    answers()->textFieldDidEndEditing(*this);
    sendActionsForControlEvents(UIControlEventEditingDidEnd);
    return true;
}

void UITextField::touchesEnded(const UITouches& touches, const UIEvent& event) {
    // Read before UIControl handles the touch, since that ends the tracking.
    const bool tapped = isTracking() && pointInside(touches.front()->locationInView(this), &event);
    UIControl::touchesEnded(touches, event);
    if (!tapped) return;
    editor().placeCaretNear(touches.front()->locationInView(&editor()));  // first: a long text slides to its caret
    becomeFirstResponder();
}

// Layout

void UITextField::setSide(Side& place, Side side) {
    if (place.view == side.view && place.mode == side.mode) return;
    // Once the place is overwritten, nothing here knows the old view, so it has to go now. A mere
    // change of mode leaves the view to the next layout.
    if (place.view && place.view != side.view) place.view->removeFromSuperview();
    place = std::move(side);
    setNeedsLayout();
}

bool UITextField::shows(const Side& side) const {
    // The clear button's side is told by its address, so callers must pass the member itself and
    // not a copy. It gives way only to a right view that really shows.
    if (!side.view || (&side == &clear_ && (!hasText() || shows(right_)))) return false;
    return side.mode == UITextFieldViewModeAlways ||
           side.mode == (isEditing() ? UITextFieldViewModeWhileEditing : UITextFieldViewModeUnlessEditing);
}

static CGRect fieldSideRect(const CGRect& bounds, CGSize size, bool right) {
    // A view 20 high in a field of 40 starts at 10; halves are rounded to whole points.
    return {{right ? bounds.maxX() - size.width : bounds.x, bounds.y + std::round((bounds.height - size.height) / 2)}, size};
}

CGRect UITextField::leftViewRectForBounds(const CGRect& bounds) const {
    return left_.view ? fieldSideRect(bounds, left_.view->bounds().size(), false) : CGRect();
}

CGRect UITextField::rightViewRectForBounds(const CGRect& bounds) const {
    return right_.view ? fieldSideRect(bounds, right_.view->bounds().size(), true) : CGRect();
}

CGRect UITextField::clearButtonRectForBounds(const CGRect& bounds) const {
    return fieldSideRect(bounds, {clearButtonWidth, bounds.height}, true);
}

CGRect UITextField::textRectForBounds(const CGRect& bounds) const {
    // In 100 points, a left view of 20 and the clear button leave the text 20 to 72. Sides that
    // overlap leave a width of 0, never a negative one.
    const double left = shows(left_) ? leftViewRectForBounds(bounds).maxX() : bounds.x;
    double right = bounds.maxX();
    if (shows(right_)) right = rightViewRectForBounds(bounds).x;
    if (shows(clear_)) right = clearButtonRectForBounds(bounds).x;
    return {left, bounds.y, std::max(right - left, 0.0), bounds.height};
}

void UITextField::layOutSide(const Side& side, const CGRect& frame) {
    if (!side.view) return;
    if (!shows(side)) return side.view->removeFromSuperview();
    if (side.view->superviewOrNull() != this) addSubview(side.view);
    side.view->setFrame(frame);
}

NSAttributedString UITextField::shownPlaceholder() const {
    NSAttributedString shown = placeholder_;
    // Font and colour are filled in only where they are missing, while the paragraph style is
    // replaced throughout.
    shown.changeAttributes({0, SIZE_MAX}, [&](TextAttributes& look) {
        if (!look.font) look.font = font();
        if (!look.foregroundColor) look.foregroundColor = UIColor::colorWithWhite(0.7);
        look.paragraphStyle = NSParagraphStyle{.alignment = textAlignment(), .lineBreakMode = NSLineBreakByTruncatingTail};
    });
    return shown;
}

void UITextField::layOutText() {
    CGRect place = isEditing() ? editingRectForBounds(bounds()) : textRectForBounds(bounds());
    const CGSize text = editor().sizeThatFits({});
    const double spare = place.height - text.height;
    // A line of 12 in a field of 40 leaves 28 to spare, so centred text moves down by 14.
    if (contentVerticalAlignment() == UIControlContentVerticalAlignmentCenter) place.y += std::round(spare / 2);
    if (contentVerticalAlignment() == UIControlContentVerticalAlignmentBottom) place.y += spare;
    place.height = text.height;
    placeholderLabel_->setFrame(place);
    placeholderLabel_->setAttributedText(shownPlaceholder());
    placeholderLabel_->setHidden(hasText());
    editor().setFrame(place);

    const CGRect caret = editor().caretRect();
    // Slides no further than the caret needs. With 52 points to show, a caret that ends at 100
    // gives a slide of 48; moving it back to 60 changes nothing, and at 30 the slide becomes 30.
    const double showingCaret = std::min(std::max(editor().bounds().x, caret.maxX() - place.width), caret.x);
    // Stops at the end of the text, so that deleting leaves no gap there. While not editing, the
    // text shows from its start.
    const double slid = isEditing() ? std::clamp(std::ceil(showingCaret), 0.0, std::max(text.width - place.width, 0.0)) : 0;
    performWithoutAnimation([&] { editor().setBounds({{slid, 0}, place.size()}); });
}

void UITextField::layoutSubviews() {
    layOutSide(left_, leftViewRectForBounds(bounds()));
    layOutSide(right_, rightViewRectForBounds(bounds()));
    layOutSide(clear_, clearButtonRectForBounds(bounds()));
    layOutText();
}

CGSize UITextField::sizeThatFits(CGSize) const {
    CGSize size = editor().sizeThatFits({});
    // The placeholder counts only while it shows, rounded up so that a fraction of a point doesn't
    // cut it short. The clear button adds no width.
    if (!hasText()) size.width = std::max(size.width, std::ceil(TextLayout(shownPlaceholder()).size().width));
    for (const Side* side : {&left_, &right_})
        if (shows(*side)) size = {size.width + side->view->bounds().width, std::max(size.height, side->view->bounds().height)};
    return size;
}

/// A secret isn't read out.
std::optional<std::string> UITextField::accessibilityValue() const {
    if (auto own = UIControl::accessibilityValue()) return own;
    return hasText() ? editor().shownText() : placeholder();
}

}  // namespace dulm
