/*
 * Lets one text view stand for both the placeholder and the user's text of a row object. The flag
 * placeholderHidden_ tells which of the two is on screen, and what is typed is written back to the
 * row. Updates and changes of focus both go through setPlaceholderHidden, which picks string and
 * colour together.
 */
#include "feedback/screens/older/text_input_row.h"

namespace dulm {

constexpr int textInputLines = 5;
constexpr UIEdgeInsets textInputMargin{.top = 3, .left = 6, .bottom = 3, .right = 6};

ContentViewClass FKTextInputContentViewObject::contentViewClass() const { return ContentViewClass::of<FKTextInputContentView>(); }

void FKTextInputContentView::didMake() {
    FUEBaseContentView::didMake();
    textView->setDelegate(weak(this));
    addSubview(textView);
}

std::optional<double> FKTextInputContentView::heightForObject(const NSObject& object, double) const {
    const auto* row = dynamic_cast<const FKTextInputContentViewObject*>(&object);
    if (!row) return std::nullopt;
    // The line height is rounded up before it is multiplied: a height of 14.3 counts as 15, so
    // five lines and the two margins of 3 make 81.
    return textInputLines * std::ceil(row->textFont.lineHeight()) + textInputMargin.top + textInputMargin.bottom;
}

void FKTextInputContentView::layoutSubviews() {
    FUEBaseContentView::layoutSubviews();
    textView->setFrame(bounds().insetBy(textInputMargin));
}

void FKTextInputContentView::updateViewWithObject(const std::shared_ptr<NSObject>& object) {
    FUEBaseContentView::updateViewWithObject(object);
    const auto row = objectAs<FKTextInputContentViewObject>();
    if (!row) return;
    textView->setFont(row->textFont);
    // A view being edited shows the row's text even when that is empty, so an update does not put
    // the placeholder under the caret.
    setPlaceholderHidden(!row->text.empty() || textView->isFirstResponder());
}

void FKTextInputContentView::prepareForReuse() {
    endEditing(true);
    FUEBaseContentView::prepareForReuse();
}

void FKTextInputContentView::setPlaceholderHidden(bool hidden) {
    placeholderHidden_ = hidden;
    const auto row = objectAs<FKTextInputContentViewObject>();
    if (!row) return;
    const std::string& shown = hidden ? row->text : row->placeholder;
    if (shown != textView->text()) textView->setText(shown);  // else the caret stays where the finger has put it
    textView->setTextColor(hidden ? row->textColorWhileEditing : row->textColor);
}

void FKTextInputContentView::textViewDidChange(UITextView&) {
    // While the placeholder is on screen the view's content is not the user's, so the row gets an
    // empty text.
    if (const auto row = objectAs<FKTextInputContentViewObject>()) row->text = placeholderHidden_ ? textView->text() : "";
}

}  // namespace dulm
