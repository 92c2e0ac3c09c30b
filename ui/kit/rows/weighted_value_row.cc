/*
 * Puts the title on the left and the detail, as a value, on the right, and shares the width
 * between them by weights. `calculateMaxWidths` splits by weight, and `calculateTextWidths` may
 * then pass width that one text doesn't need to the other. Both the height and the layout go
 * through these, so that a text is measured at the width it is shown with. The layout of the base
 * class runs first, and the label frames it sets are then replaced.
 */
#include "ui/kit/rows/weighted_value_row.h"

namespace dulm {

constexpr double minimumWeightedRowHeight = 44;

ContentViewClass FUEWeightedValueContentViewObject::contentViewClass() const { return ContentViewClass::of<FUEWeightedValueContentView>(); }

void FUEWeightedValueContentView::didMake() {
    FUETextContentView::didMake();
    // Has to follow the base call, which creates the label.
    detailTextLabel()->setTextAlignment(NSTextAlignmentRight);
}

double FUEWeightedValueContentView::leftTextWeightFromObject(const NSObject& object) const {
    const auto* weighted = dynamic_cast<const FUEWeightedValueContentViewObject*>(&object);
    // A negative weight means the class's; 0 is a real weight and gives the title no share.
    return weighted && weighted->leftTextWeight >= 0 ? weighted->leftTextWeight : leftTextWeight();
}

double FUEWeightedValueContentView::rightTextWeightFromObject(const NSObject& object) const {
    const auto* weighted = dynamic_cast<const FUEWeightedValueContentViewObject*>(&object);
    return weighted && weighted->rightTextWeight >= 0 ? weighted->rightTextWeight : rightTextWeight();
}

MeasuredText FUEWeightedValueContentView::measureTitle(const NSObject& object, double width) const {
    return measureText(textFromObject(object), textRulesFromObject(object), width);
}

MeasuredText FUEWeightedValueContentView::measureValue(const NSObject& object, double width) const {
    return measureText(detailTextFromObject(object), detailTextRulesFromObject(object), width);
}

FUEWeightedValueContentView::Widths FUEWeightedValueContentView::calculateMaxWidths(const NSObject& object, double width) const {
    const double left = leftTextWeightFromObject(object), total = left + rightTextWeightFromObject(object);
    // Guards the division below against weights that add up to nothing.
    if (total <= 0) return {};
    const double leftWidth = std::floor(left / total * width);
    // The right side gets the rest, so rounding loses nothing: weights 1 and 3 at a width of 250
    // give 62 and 188.
    return {leftWidth, width - leftWidth};
}

/// A text that is too long for one line is measured in several, which may all be narrower than the line that shows.
static bool leavesRoom(const MeasuredText& text, double width) {
    // The second test fails when lines are cut off. One line of 20.3 fits into its rounded 21, but
    // three lines measure 60.9 against the 21 of the single line that shows.
    return text.finalSize.width < width && text.finalSize.height <= text.wholeHeight();
}

FUEWeightedValueContentView::Widths FUEWeightedValueContentView::calculateTextWidths(const NSObject& object, double width) const {
    Widths widths = calculateMaxWidths(object, width);
    if (viewToExpandIfNecessary() == ExpandDetailText) {
        const MeasuredText title = measureTitle(object, widths.left);
        const double needed = std::ceil(title.finalSize.width);
        // With 150 for each side and a title 80.4 wide, the title keeps 81 and the value gets 219.
        // A title that doesn't leave room keeps the share of its weight.
        if (leavesRoom(title, widths.left)) widths = {needed, width - needed};
    } else if (viewToExpandIfNecessary() == ExpandText) {
        const MeasuredText value = measureValue(object, widths.right);
        const double needed = std::ceil(value.finalSize.width);
        if (leavesRoom(value, widths.right)) widths = {width - needed, needed};
    }
    return {std::floor(widths.left), std::floor(widths.right)};
}

std::optional<double> FUEWeightedValueContentView::heightForObject(const NSObject& object, double width) const {
    const UIEdgeInsets around = paddingFromObject(object), insets = textInsetsFromObject(object);
    const Widths widths = calculateTextWidths(object, width - around.left - around.right - insets.left - insets.right);
    // The texts stand side by side, so the higher one counts, not their sum.
    const double height = std::max(measureTitle(object, widths.left).wholeHeight(), measureValue(object, widths.right).wholeHeight());
    // With both texts empty the row vanishes, padding and minimum height included.
    if (height <= 0) return 0;
    // The minimum holds for the whole row: a text of 20 with 11 above and below makes 42, which
    // becomes 44.
    return std::max(around.top + insets.top + height + insets.bottom + around.bottom, minimumWeightedRowHeight);
}

void FUEWeightedValueContentView::layoutSubviews() {
    FUETextContentView::layoutSubviews();
    const CGRect area = boundsForText();
    const auto place = [&](UILabel& label, const MeasuredText& text, double x, double width) {
        // The base layout fitted the font to the full width of the text area; here it is fitted
        // again to the narrower column.
        if (text.actualFont) label.setFont(*text.actualFont);
        label.setFrame({x, area.y + std::floor((area.height - text.wholeHeight()) / 2), width, text.wholeHeight()});
    };
    const Widths widths = calculateTextWidths(shownObject(), area.width);
    place(*textLabel(), measureTitle(shownObject(), widths.left), area.x, widths.left);
    // Placed from the right edge, so that a fraction lost to rounding ends up between the columns
    // and the value stays flush.
    place(*detailTextLabel(), measureValue(shownObject(), widths.right), area.maxX() - widths.right, widths.right);
    mirrorIfExactly<FUEWeightedValueContentView>();
}

bool FUEWeightedValueContentView::speaksAllLabels() const {
    const auto weighted = objectAs<FUEWeightedValueContentViewObject>();
    return !weighted || weighted->accessibilityLabelIsAllLabels;
}

std::optional<std::string> FUEWeightedValueContentView::accessibilityLabel() const {
    // Either the label speaks for the whole row, or it is the title alone and the value is given
    // separately as the accessibility value. In the second case, the object's own label and value
    // aren't asked.
    return speaksAllLabels() ? FUETextContentView::accessibilityLabel() : textLabel()->text();
}

std::optional<std::string> FUEWeightedValueContentView::accessibilityValue() const {
    return speaksAllLabels() ? FUETextContentView::accessibilityValue() : detailTextLabel()->text();
}

}  // namespace dulm
