/*
 * Shows a row object as a title with an editable field beside it, and writes what is typed back
 * into that object. An update copies the row's settings into the field; editing events carry the
 * text the other way through keepText, so a later update shows what the user typed. Measuring and
 * layout both hold the title to half of the width.
 */
#include "ui/kit/controls/text_field_row.h"

namespace dulm {

constexpr double gapBeforeField = 10;

ContentViewClass FUETextFieldContentViewObject::contentViewClass() const { return ContentViewClass::of<FUETextFieldContentView>(); }

void FUETextFieldContentView::didMake() {
    FUETextContentView::didMake();
    textLabel()->setIsAccessibilityElement(false);
    textField_->returnKeyType = UIReturnKeyDone;
    // Typing sends the first event; the second brings the row up to date once more when editing
    // ends.
    textField_->addTarget({this, &FUETextFieldContentView::keepText}, UIControlEventEditingChanged | UIControlEventEditingDidEnd);
    addSubview(textField_);
}

void FUETextFieldContentView::updateViewWithObject(const std::shared_ptr<NSObject>& object) {
    FUETextContentView::updateViewWithObject(object);
    const auto row = objectAs<FUETextFieldContentViewObject>();
    if (!row) return;
    const auto& resources = FUEResources::sharedInstance();
    textField_->setFont(detailTextFontFromObject(*row));
    textField_->setTextColor(row->textFieldEnabled ? resources.editableTextColor() : resources.lightTextColor());
    // Without a title the field starts at the left of the text area, so its text aligns naturally;
    // beside a title it sits against the far edge.
    textField_->setTextAlignment(row->title.empty() ? NSTextAlignmentNatural : NSTextAlignmentRight);
    textField_->setText(row->text);
    textField_->setPlaceholder(row->placeholder);
    textField_->setEnabled(row->textFieldEnabled);
    textField_->setAccessibilityLabel(accessibilityLabel());
    textField_->keyboardType = row->keyboardType;
    textField_->tag = row->elementID;
    textField_->delegate = row->textFieldDelegate;
}

void FUETextFieldContentView::keepText() {
    if (const auto row = objectAs<FUETextFieldContentViewObject>()) row->text = textField_->text();
}

void FUETextFieldContentView::prepareForReuse() {
    endEditing(true);  // while the field still has its row's tag and delegate
    textField_->delegate.reset();
    FUETextContentView::prepareForReuse();
}

double FUETextFieldContentView::textHeightForObject(const NSObject& object, double width) const {
    // The title wraps at half the width here because layoutSubviews caps it there too. The field's
    // single line sets the least height.
    return std::max(FUETextContentView::textHeightForObject(object, width / 2), std::ceil(detailTextFontFromObject(object).lineHeight()));
}

void FUETextFieldContentView::layoutSubviews() {
    FUETextContentView::layoutSubviews();
    const CGRect area = boundsForText();
    // In an area 300 wide, a title of 200 is cut to 150; the field then starts 160 in and keeps
    // 140. Without title and detail the width is 0, and the field takes the whole area with no
    // gap.
    const double titleWidth =
        std::min(std::max(textLabel()->sizeThatFits({}).width, detailTextLabel()->sizeThatFits({}).width), std::floor(area.width / 2));
    for (const auto& label : {textLabel(), detailTextLabel()})
        label->setFrame({area.x, label->frame().y, titleWidth, label->frame().height});
    const double x = titleWidth > 0 ? area.x + titleWidth + gapBeforeField : area.x;
    textField_->setFrame({x, 0, area.maxX() - x, bounds().height});
    mirrorIfExactly<FUETextFieldContentView>();
}

}  // namespace dulm
