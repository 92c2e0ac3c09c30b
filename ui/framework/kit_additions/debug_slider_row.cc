/*
 * Shows a row's value as a slider with the number beside it. updateViewWithObject fills the slider
 * from the row object, and a drag arrives in sliderValueChanged; both go through updateSlider,
 * which snaps whole numbers and writes the text. The row object is read but not written, so a new
 * value leaves only through its block.
 */
#include "ui/framework/kit_additions/debug_slider_row.h"

#include "platform/base/format.h"
#include "ui/framework/base/geometry.h"

namespace dulm {

constexpr double sliderShareOfRow = 0.4, sliderRightMargin = 13;

ContentViewClass JEUDebugSliderContentViewObject::contentViewClass() const { return ContentViewClass::of<JEUDebugSliderContentView>(); }

void JEUDebugSliderContentView::didMake() {
    FUETextContentView::didMake();
    slider->addTarget({this, &JEUDebugSliderContentView::sliderValueChanged}, UIControlEventValueChanged);
    addSubview(slider);
}

void JEUDebugSliderContentView::updateViewWithObject(const std::shared_ptr<NSObject>& object) {
    FUETextContentView::updateViewWithObject(object);
    const auto row = objectAs<JEUDebugSliderContentViewObject>();
    if (!row) return;
    // The range goes first because a slider clamps its value to the range it has at that moment,
    // and a reused view still has the previous row's.
    slider->setMinimumValue(row->minimumValue);
    slider->setMaximumValue(row->maximumValue);
    slider->setValue(row->value);
    updateSlider(*row);
    nameForAccessibility(row->accessibilityIdentifier(), row->title);
}

void JEUDebugSliderContentView::prepareForReuse() {
    FUETextContentView::prepareForReuse();
    // Otherwise a view waiting for reuse would still be found under its old row's name.
    nameForAccessibility(std::nullopt, std::nullopt);
}

void JEUDebugSliderContentView::nameForAccessibility(const std::optional<std::string>& identifier,
                                                     const std::optional<std::string>& label) {
    setAccessibilityIdentifier(identifier);
    slider->setAccessibilityIdentifier(identifier ? std::optional(*identifier + "_slider") : std::nullopt);
    slider->setAccessibilityLabel(label);
}

void JEUDebugSliderContentView::sliderValueChanged() {
    const auto row = objectAs<JEUDebugSliderContentViewObject>();
    if (!row) return;
    // Snaps before the block is told, so the block gets the number that is on the screen.
    updateSlider(*row);
    // Calls a copy, so the block may replace the row's sliderBlock while it runs.
    if (const auto block = row->sliderBlock) block(*row, slider->value());
}

void JEUDebugSliderContentView::updateSlider(const JEUDebugSliderContentViewObject& row) {
    if (row.valueType != JEUDebugSliderContentViewObject::WholeNumber) return detailTextLabel()->setText(format("%.1f", slider->value()));
    // The limits are rounded inwards, so that the result is whole and still in range. From 0.5 to
    // 9.7, a slider at its right end rounds to 10 and is brought back to 9.
    slider->setValue(JEUClamp(std::round(slider->value()), std::ceil(slider->minimumValue()), std::floor(slider->maximumValue())));
    detailTextLabel()->setText(format("%ld", int64_t(slider->value())));
}

CGRect JEUDebugSliderContentView::sliderFrame() const {
    // In a row of 320 by 60 with a slider 31 high, the width is 128, the left edge 320 - 128 - 13
    // = 179 and the top floor(14.5) = 14.
    const double width = std::round(float(bounds().width * sliderShareOfRow)), height = slider->bounds().height;
    return {bounds().maxX() - width - sliderRightMargin, std::floor((bounds().height - height) / 2), width, height};
}

CGRect JEUDebugSliderContentView::boundsForText() const {
    return FUETextContentView::boundsForText().insetBy({.right = sliderFrame().width + sliderRightMargin});
}

void JEUDebugSliderContentView::layoutSubviews() {
    FUETextContentView::layoutSubviews();
    slider->setFrame(sliderFrame());
    mirrorIfExactly<JEUDebugSliderContentView>();
}

}  // namespace dulm
