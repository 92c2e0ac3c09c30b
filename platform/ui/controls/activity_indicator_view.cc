/*
 * Draws the wheel once as a picture and then only turns it, by an animation on the layer of
 * wheel_. Whether it spins is read from the presence of that animation, so no flag has to be kept
 * in step.
 */
#include "platform/ui/controls/activity_indicator_view.h"

#include "platform/system/device.h"

namespace dulm {

constexpr int spinnerSpokes = 12;

static CGRect frameOfSpinner(UIActivityIndicatorViewStyle style) {
    const double side = style == UIActivityIndicatorViewStyleWhiteLarge ? 37 : 20;
    return {0, 0, side, side};
}

UIActivityIndicatorView::UIActivityIndicatorView(UIActivityIndicatorViewStyle style)
    : UIView(frameOfSpinner(style)), wheel_(make<UIView>(bounds())) {
    UIView::setUserInteractionEnabled(false);
    UIView::setHidden(true);
    setIsAccessibilityElement(true);
    UIView::setAccessibilityLabel("In progress");
    setColor(UIColor::colorWithWhite(style == UIActivityIndicatorViewStyleGray ? 0.4 : 1));
    addSubview(wheel_);
}

void UIActivityIndicatorView::setColor(const UIColor& color) {
    // A wheel of 20 points has the radius 10 and spokes 2 wide and 5 long.
    const double radius = wheel_->bounds().width / 2, thickness = radius / 5;
    CGContext context(wheel_->bounds().size(), UIDevice::current().screenScale);
    context.translate(radius, radius);
    const auto spoke = UIBezierPath::bezierPathWithRoundedRect({-thickness / 2, -radius, thickness, radius / 2}, thickness / 2);
    for (int i = 1; i <= spinnerSpokes; ++i) {
        context.rotate(2 * M_PI / spinnerSpokes);
        // The turns add up to 30 degrees a spoke, and the spokes grow stronger on the way: the
        // third has 0.4 of the colour's alpha, the twelfth all of it.
        context.fill(spoke, color.colorWithAlphaComponent(color.alpha() * (0.2 + 0.8 * i / spinnerSpokes)));
    }
    wheel_->layer()->setContents(context.image());
}

void UIActivityIndicatorView::startAnimating() {
    if (isAnimating()) return;
    CAKeyframeAnimation spin("transform.rotation.z");
    // Twelve jumps from 0 to 330 degrees; 360 would show the same as 0. Each lands spokes on
    // spokes, so only the brightness seems to wander.
    for (int i = 0; i < spinnerSpokes; ++i) spin.values.push_back(2 * M_PI * i / spinnerSpokes);
    spin.calculationMode = kCAAnimationDiscrete;
    spin.timingFunction = CAMediaTimingFunction::linear();
    spin.duration = 1;
    spin.repeatCount = CAAnimation::forever;
    // isAnimating() and stopAnimating() find it by this key.
    wheel_->layer()->addAnimation(spin, "spin");
    setHidden(false);
}

void UIActivityIndicatorView::stopAnimating() {
    wheel_->layer()->removeAnimationForKey("spin");
    setHidden(true);
}

}  // namespace dulm
