/*
 * Shows a text view inside a list row and keeps the row as high as the text. Typing goes into the
 * row object first; then the delegate hears of the change and, if the height differs, of the new
 * size, so that it can have the list lay out again. The text view itself doesn't scroll, so the
 * view afterwards asks the nearest scroll view above it to show the caret. Measuring and layout
 * share the room kept for the underline and have to agree on it.
 */
#include "ui/kit/controls/multiline_text_field_row.h"

namespace dulm {

// Added to the height in textHeightForObject and taken off again in layoutSubviews; if only one of
// them changed, the text would be cut or leave a gap.
constexpr double roomForUnderline = 2 * FUEUnderlineView::distanceFromText;

ContentViewClass FUEMultilineTextFieldContentViewObject::contentViewClass() const {
    return ContentViewClass::of<FUEMultilineTextFieldContentView>();
}

void FUEMultilineTextFieldContentView::didMake() {
    FUETextContentView::didMake();
    placeholderLabel_->setTextColor(UIColor::colorWithWhite(0, FUETypography::defaultHintOpacity()));
    placeholderLabel_->setIsAccessibilityElement(false);
    textView_->scrollEnabled = textView_->scrollsToTop = false;
    // The placeholder lies beneath the text view and has to show through. The text view is added
    // after it and so gets the touches.
    textView_->setBackgroundColor(std::nullopt);
    textView_->setDelegate(weak(this));
    addSubview(placeholderLabel_);
    addSubview(textView_);
    addSubview(underline_);
}

// Callers use the result without a null check, so a missing row or delegate has to yield the
// standard answers. The shared pointer keeps the delegate alive during the call.
std::shared_ptr<FUEMultilineTextFieldDelegate> FUEMultilineTextFieldContentView::listener() const {
    const auto row = objectAs<FUEMultilineTextFieldContentViewObject>();
    return orStandardAnswers<FUEMultilineTextFieldDelegate>(row ? row->textFieldDelegate.lock() : nullptr);
}

BWLColorGroupRef FUEMultilineTextFieldContentView::colorGroup() const {
    const auto row = objectAs<FUEMultilineTextFieldContentViewObject>();
    return row && row->colorGroup ? row->colorGroup : BWLColorGroup::quembaBlueColors();
}

void FUEMultilineTextFieldContentView::updateViewWithObject(const std::shared_ptr<NSObject>& object) {
    // Has to come first: the row is read back through objectAs, and the text colour is taken from
    // the base's label.
    FUETextContentView::updateViewWithObject(object);
    const auto row = objectAs<FUEMultilineTextFieldContentViewObject>();
    if (!row) return;
    textView_->setFont(row->textFieldFont);
    textView_->setTextColor(textLabel()->textColor());
    textView_->setTintColor(colorGroup()->regularColor());
    textView_->setText(row->text);
    textView_->setAccessibilityLabel(accessibilityLabel().value_or(row->placeholder));
    placeholderLabel_->setFont(row->textFieldFont);
    placeholderLabel_->setText(row->placeholder);
    placeholderLabel_->setHidden(!row->text.empty());
}

void FUEMultilineTextFieldContentView::prepareForReuse() {
    endEditing(true);  // while its delegate can still be told
    FUETextContentView::prepareForReuse();
}

double FUEMultilineTextFieldContentView::textHeightForObject(const NSObject& object, double width) const {
    // A text view breaks lines as no label does: an empty last line counts, for the caret stands in it.
    const auto* row = dynamic_cast<const FUEMultilineTextFieldContentViewObject*>(&object);
    // Another kind of object has no text to measure here.
    if (!row) return 0;
    // A view of its own, for the object measured need not be the one shown, and measuring must not
    // disturb what is being typed.
    const auto measuring = make<UITextView>();
    measuring->setTextContainerInset({});
    measuring->setFont(row->textFieldFont);
    measuring->setText(row->text);
    const UIEdgeInsets insets = textInsetsFromObject(object);
    return std::ceil(measuring->sizeThatFits({width - insets.left - insets.right, 0}).height) + roomForUnderline;
}

void FUEMultilineTextFieldContentView::layoutSubviews() {
    FUETextContentView::layoutSubviews();
    const CGRect text = boundsForText().insetBy({.bottom = roomForUnderline});
    // Compared before the frame is set below, which would make the widths equal.
    const bool hasTurned = textView_->frame().width != text.width;
    // It reaches from the row's top to its bottom, so that a finger finds it.
    textView_->setFrame({text.x, 0, text.width, bounds().height});
    // Moves the text down to where it belongs, since the frame now starts at the row's top.
    textView_->setTextContainerInset({.top = text.y});
    placeholderLabel_->setFrame({text.x, text.y, text.width, std::ceil(placeholderLabel_->font().lineHeight())});
    underline_->showUnder(text, textView_->isFirstResponder(), *colorGroup());
    mirrorIfExactly<FUEMultilineTextFieldContentView>();
    // Runs after this layout pass, and not at all if the view is gone by then. A first layout
    // counts as a turn too, but revealCaret does nothing without focus.
    if (hasTurned) mainQueue()->async(weakly(this, [this] { revealCaret(); }));
}

void FUEMultilineTextFieldContentView::textViewDidBeginEditing(UITextView& view) {
    // The underline is drawn by whether the text view has focus, so gaining or losing it needs a
    // new layout.
    setNeedsLayout();
    listener()->textViewDidBeginEditing(view);
}

void FUEMultilineTextFieldContentView::textViewDidEndEditing(UITextView& view) {
    setNeedsLayout();
    listener()->textViewDidEndEditing(view);
}

void FUEMultilineTextFieldContentView::textViewDidChange(UITextView& view) {
    const auto row = objectAs<FUEMultilineTextFieldContentViewObject>();
    if (!row) return;
    const double width = bounds().insetBy(paddingFromObject(*row)).width;
    // Measured while the row still has the old text; after the next line both heights would be the
    // same.
    const double before = textHeightForObject(*row, width);
    row->text = view.text();
    const double after = textHeightForObject(*row, width);
    placeholderLabel_->setHidden(!row->text.empty());

    const auto told = listener();
    told->textViewDidChange(view);
    // Letters within a line end here. With lines as in the tests, a first line break takes the
    // text from 20 to 39 and goes on.
    if (after == before) return;
    told->textFieldContentSizeChanged(view, {view.bounds().width, after - roomForUnderline});
    // Queued after the delegate was told, so that a new layout it asked for can be taken into
    // account.
    mainQueue()->async(weakly(this, [this] { revealCaret(); }));
}

/// The text view doesn't scroll; the list around it has to.
void FUEMultilineTextFieldContentView::revealCaret() {
    if (!textView_->isFirstResponder()) return;
    for (auto above = superview(); above; above = above->superview()) {
        const auto list = std::dynamic_pointer_cast<UIScrollView>(above);
        if (!list) continue;
        // The row's new height has to be in the list's frames before the caret's place is worked
        // out.
        list->layoutIfNeeded();
        return list->scrollRectToVisible(
            textView_->convertRectToView(textView_->caretRect().insetBy({.bottom = -roomForUnderline}), list.get()), true);
    }
}

}  // namespace dulm
