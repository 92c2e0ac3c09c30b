/*
 * Turns a finger's place on the track into a value and back. Tracking calls setValue(), which
 * clamps and only asks for layout; layoutSubviews() then places the thumb from fraction(). Events
 * are sent from the tracking methods alone, so setting a value from code stays silent.
 */
#include "platform/ui/controls/slider.h"

#include "platform/base/format.h"
#include "platform/ui/controls/thumb.h"
#include "platform/ui/gesture_recognizer.h"

namespace dulm {

UISlider::UISlider(const CGRect& frame) : UIControl({frame.origin(), {frame.width, thumbControlHeight}}), thumb_(makeControlThumb()) {
    setIsAccessibilityElement(true);
    setAccessibilityTraits(UIAccessibilityTraitAdjustable);
    track_->setBackgroundColor(UIColor::colorWithWhite(0.72));
    for (auto& part : {track_, filled_, thumb_}) {
        part->setUserInteractionEnabled(false);
        addSubview(part);
    }
}

void UISlider::setValue(double value) {
    // Clamping NaN would give NaN again and carry it into the frames, so it becomes the minimum.
    value_ = std::isnan(value) ? minimum_ : std::clamp(value, minimum_, maximum_);
    setNeedsLayout();
}

void UISlider::setMinimumValue(double minimum) {
    minimum_ = minimum;
    // With a range of 0 to 1, a minimum of 5 gives 5 to 5; std::clamp needs ends in order.
    maximum_ = std::max(maximum_, minimum);
    setValue(value_);
}

void UISlider::setMaximumValue(double maximum) {
    maximum_ = maximum;
    minimum_ = std::min(minimum_, maximum);
    setValue(value_);
}

bool UISlider::beginTrackingWithTouch(const UITouch& touch, const UIEvent&) {
    constexpr double slack = 10;
    grip_ = touch.locationInView(this).x - thumb_->frame().x;
    return grip_ >= -slack && grip_ <= controlThumbSide + slack;
}

bool UISlider::continueTrackingWithTouch(const UITouch& touch, const UIEvent& event) {
    // At least 1, so that a slider no wider than its thumb doesn't divide by zero.
    const double before = value_, way = std::max(bounds().width - controlThumbSide, 1.0);
    // Width 127 leaves a way of 100: a finger at 60 that gripped the thumb at 10 gives the middle
    // of the range.
    setValue(minimum_ + (maximum_ - minimum_) * (touch.locationInView(this).x - grip_) / way);
    // Compared after clamping, so dragging on beyond an end sends nothing.
    if (continuous && value_ != before) sendActionsForControlEvents(UIControlEventValueChanged, &event);
    return true;
}

void UISlider::endTrackingWithTouch(const UITouch&, const UIEvent& event) {
    if (!continuous) sendActionsForControlEvents(UIControlEventValueChanged, &event);
}

/// A finger that holds the thumb scrolls nothing.
bool UISlider::gestureRecognizerShouldBegin(UIGestureRecognizer& recognizer) {
    if (isTracking() && dynamic_cast<UIPanGestureRecognizer*>(&recognizer)) return false;
    return UIControl::gestureRecognizerShouldBegin(recognizer);
}

void UISlider::layoutSubviews() {
    const double middle = bounds().height / 2, x = controlThumbSide / 2 + fraction() * (bounds().width - controlThumbSide);
    track_->setFrame({0, std::round(middle) - 1, bounds().width, 2});
    filled_->setFrame({0, std::round(middle) - 1, x, 2});
    filled_->setBackgroundColor(isEnabled() ? tintColor() : UIColor::colorWithWhite(0.6));
    thumb_->setCenter({x, middle});
}

CGSize UISlider::sizeThatFits(CGSize size) const { return {size.width, thumbControlHeight}; }

std::optional<std::string> UISlider::accessibilityValue() const {
    return UIControl::accessibilityValue().value_or(format("%.0f%%", fraction() * 100));
}

}  // namespace dulm
