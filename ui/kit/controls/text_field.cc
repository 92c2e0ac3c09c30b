/*
 * Gives a text field an underline that grows thicker and takes the group's colour while the field
 * is edited. Focus changes and a new colour group only ask for layout; layoutSubviews then reads
 * the editing state and sets the line's place, thickness and colour together.
 */
#include "ui/kit/controls/text_field.h"

#include "ui/kit/core/typography.h"

namespace dulm {

constexpr double textFieldPadding = 16;  // above and below the text

void FUEUnderlineView::showUnder(const CGRect& text, bool editing, const BWLColorGroup& group) {
    setFrame({text.x, text.maxY() + distanceFromText, text.width, editing ? 2.0 : 1.0});
    setBackgroundColor(editing ? group.regularColor() : UIColor::colorWithWhite(0, 0.12));
}

FUETextField::FUETextField(const CGRect& frame) : UITextField(frame) {
    UITextField::setFont(FUETypography::textFieldFont());
    UITextField::setTextColor(UIColor::colorWithWhite(0, FUETypography::subheadFontOpacity()));
    setColorGroup(nullptr);
    addSubview(underline_);
}

void FUETextField::setColorGroup(BWLColorGroupRef group) {
    colorGroup_ = group ? std::move(group) : BWLColorGroup::quembaBlueColors();
    setTintColor(colorGroup_->regularColor());
    setNeedsLayout();
}

bool FUETextField::becomeFirstResponder() {
    setNeedsLayout();
    return UITextField::becomeFirstResponder();
}

bool FUETextField::resignFirstResponder() {
    setNeedsLayout();
    return UITextField::resignFirstResponder();
}

CGSize FUETextField::sizeThatFits(CGSize size) const {
    return {UITextField::sizeThatFits(size).width, std::ceil(font().lineHeight()) + 2 * textFieldPadding};
}

void FUETextField::layoutSubviews() {
    UITextField::layoutSubviews();
    const double textBottom = std::floor((bounds().height + font().lineHeight()) / 2);
    // Leaves room for the line at its thickest, 2, so that it stays inside the bounds. At height
    // 52 and line height 20 the text ends at 36, below the limit of 42, and the line starts at 44.
    const double lowest = bounds().height - FUEUnderlineView::distanceFromText - 2;
    underline_->showUnder({0, 0, bounds().width, std::min(textBottom, lowest)}, isEditing(), *colorGroup_);
}

}  // namespace dulm
