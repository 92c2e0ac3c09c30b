/*
 * Joins a tap to a stored block, and lays two such buttons out in a bar. didMake() registers the
 * tap handler; the block is looked up at tap time, so it can be replaced or left empty.
 */
#include "ui/framework/buttons/block_button.h"

#include "ui/framework/layout/constraints.h"

namespace dulm {

std::shared_ptr<BXRButton> BXRButton::flatButton() {
    const auto button = make<BXRButton>();
    button->shouldRaiseOnTouch = false;
    button->setBackgroundColor(std::nullopt);
    return button;
}

void BXRButton::didMake() {
    BWLButton::didMake();
    addTarget({this, &BXRButton::didTapButton}, UIControlEventTouchUpInside);
}

void BXRButton::didTapButton() {
    if (const Job block = tapEventBlock_) block();  // a copy: it may set another
}

BXRButtonBarView::BXRButtonBarView() {
    setTranslatesAutoresizingMaskIntoConstraints(false);
    addConstrainedSubviews(*this, {leftButton, rightButton});
    // Equal widths share what the gap leaves: a bar of 208 with a gap of 8 gives 100 each.
    bxr_addConstraintsWithVisualFormatStrings(
        *this, {"H:|-0-[_leftButton(==_rightButton)]-[_rightButton]-0-|", "V:|-0-[_leftButton]-0-|", "V:|-0-[_rightButton]-0-|"},
        {{"_leftButton", leftButton}, {"_rightButton", rightButton}});
}

}  // namespace dulm
