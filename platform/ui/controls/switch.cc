/*
 * A switch of fixed size whose look follows from on_ in layoutSubviews(). A finger lifted inside
 * flips it through setOn() and then sends the event, so targets already read the new state.
 */
#include "platform/ui/controls/switch.h"

#include "platform/ui/controls/thumb.h"

namespace dulm {

constexpr CGSize switchSize{51, thumbControlHeight};
constexpr double switchingDuration = 0.2;

UISwitch::UISwitch(const CGRect& frame) : UIControl({frame.origin(), switchSize}), thumb_(makeControlThumb()) {
    setIsAccessibilityElement(true);
    setAccessibilityTraits(UIAccessibilityTraitButton);
    track_->setFrame(bounds());
    track_->setUserInteractionEnabled(false);
    track_->layer()->setCornerRadius(switchSize.height / 2);
    addSubview(track_);
    addSubview(thumb_);
}

void UISwitch::setOn(bool on, bool animated) {
    on_ = on;
    setNeedsLayout();
    // Laying out inside the block is what animates the colour and the thumb; the pass asked for
    // above would come outside it.
    if (animated) animateWithDuration(switchingDuration, 0, UIViewAnimationOptionBeginFromCurrentState, [&] { layoutSubviews(); });
}

void UISwitch::endTrackingWithTouch(const UITouch&, const UIEvent& event) {
    if (!isTouchInside()) return;
    setOn(!on_, true);
    sendActionsForControlEvents(UIControlEventValueChanged, &event);
}

void UISwitch::layoutSubviews() {
    const double radius = switchSize.height / 2;
    track_->setBackgroundColor(on_ ? UIColor::colorWithRed(0.3, 0.8, 0.4) : UIColor::colorWithWhite(0.86));
    track_->setAlpha(isEnabled() ? 1 : 0.5);
    // The radius is 15.5, so the thumb's middle goes from 15.5 to 35.5.
    thumb_->setCenter({on_ ? switchSize.width - radius : radius, radius});
}

CGSize UISwitch::sizeThatFits(CGSize) const { return switchSize; }

}  // namespace dulm
