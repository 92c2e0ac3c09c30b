/*
 * Flips the checked flag on a tap inside and shows it by swapping the picture. Taps and callers
 * both go through setChecked(), which fetches a picture only when the value changes.
 */
#include "ui/framework/buttons/checkbox.h"

#include "ui/framework/base/pictures.h"

namespace dulm {

void BXECheckbox::didMake() {
    UIButton::didMake();
    addTarget({this, &BXECheckbox::toggle}, UIControlEventTouchUpInside);
}

void BXECheckbox::setChecked(bool checked) {
    if (std::exchange(checked_, checked) != checked) updateImage();
}

void BXECheckbox::updateImage() {
    setImage(tessalineImageNamed(checked_ ? "cntr_checkbox_checked.png" : "cntr_checkbox_default.png"), UIControlStateNormal);
    imageView()->setContentMode(UIViewContentModeScaleAspectFit);
}

uint64_t BXECheckbox::accessibilityTraits() const {
    // Lets a screen reader announce a checked box as selected.
    return UIButton::accessibilityTraits() | (checked_ ? UIAccessibilityTraitSelected : UIAccessibilityTraitNone);
}

}  // namespace dulm
