/*
 * Lets a long text be edited, or just read and its links tapped, inside a scroll view. The editor
 * holds text and caret: it asks before the user changes anything, and afterwards the delegate is
 * told, the text laid out and the caret scrolled into sight, in that order. Layout keeps the
 * editor at the height of the view and moves it with the scroll position. Both responder methods
 * go by the editable flag, so editing has to end before the flag changes.
 */
#include "platform/ui/text/text_view.h"

#include "platform/system/application.h"

namespace dulm {

UITextView::UITextView(const CGRect& frame, std::shared_ptr<CALayer> layer) : UITextInput(frame, std::move(layer), false) {
    UIView::setBackgroundColor(UIColor::whiteColor());
    UITextInput::setFont(UIFont::systemFontOfSize(12));
    editor().shouldChange = [this](NSRange range, const std::string& with) {
        return editable_ && answers()->textViewShouldChangeText(*this, range, with);
    };
    // Scrolling comes last because it needs the new content size, and layout follows the delegate,
    // which may have changed the text again.
    editor().didChange = [this] {
        answers()->textViewDidChange(*this);
        layOutText();
        reveal(editor().caretRect());
    };
}

void UITextView::setEditable(bool editable) {
    // Ends editing while the old flag still holds, so that a text turning read-only still tells
    // its delegate of the end.
    if (editable != editable_) endEditing(true);
    editable_ = editable;
}

void UITextView::setTextContainerInset(const UIEdgeInsets& inset) {
    textInset_ = inset;
    setNeedsLayout();
    invalidateIntrinsicContentSize();
}

bool UITextView::becomeFirstResponder() {
    if (isFirstResponder()) return true;
    const auto alive = strong(this);
    if ((editable_ && !answers()->textViewShouldBeginEditing(*this)) || !UITextInput::becomeFirstResponder()) return false;
    editor().setEditing(editable_);
    if (editable_) answers()->textViewDidBeginEditing(*this);
    return true;
}

bool UITextView::resignFirstResponder() {
    if (!isFirstResponder()) return true;
    const auto alive = strong(this);
    if ((editable_ && !mustResign() && !answers()->textViewShouldEndEditing(*this)) || !UITextInput::resignFirstResponder()) return false;
    editor().setEditing(false);
    if (editable_) answers()->textViewDidEndEditing(*this);
    return true;
}

void UITextView::touchesEnded(const UITouches& touches, const UIEvent& event) {
    if (wasStoppedByFinger() || !pointInside(touches.front()->locationInView(this), &event)) return;
    // Read before the view becomes first responder, as that runs delegate code which may move the
    // text under the finger.
    const CGPoint point = touches.front()->locationInView(&editor());
    if (editable_) {
        if (becomeFirstResponder()) editor().placeCaretNear(point);
        return;
    }
    resignFirstResponder();
    const auto link = editor().geometry().linkNear(point);
    if (link && answers()->textViewShouldInteractWithURL(*this, link->url, link->range))
        UIApplication::sharedApplication().openURL(link->url);
}

void UITextView::pressKey(UIEditKey key) {
    UITextInput::pressKey(key);
    reveal(editor().caretRect());
}

/// The editor is only as high as the view, and goes along with it: a long text is never drawn as a whole.
void UITextView::layOutText() {
    const double width = std::max(bounds().width - contentInset().left - contentInset().right, 0.0);
    const double textWidth = std::max(width - textInset_.left - textInset_.right, 0.0);
    const auto follow = [&] {
        // Scrolled by 28 with a top inset of 8, the frame starts at 28 and the bounds at 20, so
        // what is 20 down in the text sits 28 down in the content.
        editor().setFrame({textInset_.left, bounds().y, textWidth, bounds().height});
        editor().setBounds({0, bounds().y - textInset_.top, textWidth, bounds().height});
    };
    performWithoutAnimation(follow);
    setContentSize({width, sizeThatFits({width, 0}).height});
    if (contentOffset().x != -contentInset().left)
        setContentOffset({-contentInset().left, contentOffset().y});  // it never scrolls sideways
    // Once more, in case the new size or offset has moved the bounds.
    performWithoutAnimation(follow);
}

void UITextView::layoutSubviews() {
    layOutText();
    UIScrollView::layoutSubviews();
}

/// What doesn't scroll lies in something that does.
void UITextView::reveal(const CGRect& rectInText) {
    const CGRect place = rectInText.movedBy(textInset_.left, textInset_.top);
    // Stops at the nearest view that can scroll, beginning with this one; if there is none,
    // nothing moves.
    for (auto* view = static_cast<UIView*>(this); view; view = view->superviewOrNull())
        if (auto* scroll = dynamic_cast<UIScrollView*>(view); scroll && scroll->scrollEnabled)
            return scroll->scrollRectToVisible(convertRectToView(place, scroll), false);
}

CGSize UITextView::sizeThatFits(CGSize size) const {
    const double beside = textInset_.left + textInset_.right;
    // A width of 100 leaves 90 for the text; two lines of 12 then make 24 + 16 = 40 high. The
    // height passed in is ignored.
    const CGSize text = editor().sizeThatFits({std::max(size.width - beside, 0.0), 0});
    return {text.width + beside, text.height + textInset_.top + textInset_.bottom};
}

CGSize UITextView::intrinsicContentSize() const { return scrollEnabled ? UIView::intrinsicContentSize() : sizeThatFits({}); }

}  // namespace dulm
