/*
 * Draws ink as circles of a fixed 20-point radius that grow by transform animation, above a
 * background layer that fades in and out. A spread appends a ripple to ripples_ and either
 * evaporate call takes the front one, so presses and releases pair up first in, first out. The
 * background fades in with the first ripple in the list and out when the last is taken. A released
 * ripple leaves the list at once, but its layer stays on screen until its fade completes.
 * BWLInkView passes its calls on to this layer.
 */
#include "ui/kit/core/ink_view.h"

#include "ui/kit/core/animation_curve.h"

namespace dulm {

constexpr double radiusOfRipple = 20;  // unscaled
constexpr double scaleInFinger = 0.2F;
constexpr double secondsPerPoint = 0.003, spreadDurationWithoutLimit = 1.1;
constexpr double keyframesPerSecond = 60, deceleration = 80;

/// Changes that are animated by hand, or not at all.
static void atOnce(const std::function<void()>& changes) { BWLAnimation::applyPropertiesWithoutAnimation(changes); }

// Scales first and moves afterwards, so dx and dy stay in unscaled points: a scale of 0.2 with dx
// 30 moves by 30, not 6.
static CGAffineTransform scaledAndMoved(double scale, double dx, double dy) {
    return CGAffineTransform::scaling(scale, scale).then(CGAffineTransform::translation(dx, dy));
}

BWLInkLayer::BWLInkLayer() {
    setMasksToBounds(true);
    setBackgroundColor(UIColor::clearColor());
    backgroundFadeLayer_->setBackgroundColor(inkColor_);
    backgroundFadeLayer_->setOpacity(0);
    addSublayer(backgroundFadeLayer_);
}

// Recolours ripples still in the list. Those already released keep the colour they had, since they
// are no longer in ripples_.
void BWLInkLayer::setInkColor(const std::optional<UIColor>& color) {
    inkColor_ = color ? *color : BWLColorGroup::whiteColors()->buttonInkColor();
    backgroundFadeLayer_->setBackgroundColor(inkColor_);
    for (auto& ripple : ripples_) ripple->setFillColor(inkColor_);
}

// The diagonal is the farthest any corner can be from a touch inside the bounds, so a circle of
// that radius covers the layer wherever it starts.
double BWLInkLayer::rippleRadius() const {
    const double diagonal = std::hypot(bounds().width, bounds().height);
    return maxRippleRadius > 0 ? std::min(diagonal, maxRippleRadius) : diagonal;
}

// With a limit, the time follows the size: a radius of 150 takes 0.45 seconds. Without one it is
// fixed, however large the layer.
double BWLInkLayer::spreadDuration() const { return maxRippleRadius > 0 ? rippleRadius() * secondsPerPoint : spreadDurationWithoutLimit; }

std::shared_ptr<CAShapeLayer> BWLInkLayer::rippleLayer() const {
    auto ripple = make<CAShapeLayer>();
    const CGRect box(0, 0, 2 * radiusOfRipple, 2 * radiusOfRipple);
    ripple->setBounds(box);
    ripple->setPath(UIBezierPath::bezierPathWithOvalInRect(box));
    ripple->setFillColor(inkColor_);
    return ripple;
}

/// Fast at first, then slower and slower.
CAKeyframeAnimation BWLInkLayer::inkSpreadAnimation(double toScale, CGPoint fromCenter, CGPoint toCenter) const {
    CAKeyframeAnimation animation("transform");
    animation.duration = spreadDuration();
    // The drift uses the same eased part as the scale, so both arrive together.
    const double dx = gravitatesInk ? toCenter.x - fromCenter.x : 0, dy = gravitatesInk ? toCenter.y - fromCenter.y : 0;
    auto add = [&](double time, double part) {
        animation.values.push_back(scaledAndMoved(part * toScale, part * dx, part * dy));
        animation.keyTimes.push_back(time);
    };
    // A duration of 0.3231 seconds gives 20 steps. Empty bounds under a radius limit give a
    // duration of 0 and no steps, so nothing is divided by zero and just the end keyframe remains.
    // Linear expansion needs only the start and the end.
    const int steps = usesLinearExpansion ? 1 : int(std::ceil(animation.duration * keyframesPerSecond));
    for (int i = 0; i < steps; ++i) add(double(i) / steps, 1 - std::pow(deceleration, -double(i) / steps));
    // The curve itself would stop short, at 1 - 1/80 = 0.9875, so the full size is added as a
    // keyframe of its own.
    add(1, 1);
    return animation;
}

void BWLInkLayer::spreadFromPoint(CGPoint point, Completion completion) {
    const auto above = superlayer();
    std::shared_ptr<CAShapeLayer> shape;
    if (masksToBounds() && above && above->shadowPath()) {  // a round button has round ink
        shape = make<CAShapeLayer>();
        shape->setPath(above->shadowPath());
        shape->setFillColor(UIColor::whiteColor());
    }
    // Set on every spread, even when null, so that a mask from an earlier spread goes once the
    // shadow path or the clipping is gone.
    setMask(shape);

    const auto ripple = rippleLayer();
    const CGPoint center = customInkCenter.value_or(bounds().center());
    const auto spread = inkSpreadAnimation(rippleRadius() / radiusOfRipple, point, center);
    // The ripple gets its final transform before it is animated. When the animation ends and is
    // removed, the ripple stays at full size instead of snapping back to 20 points.
    atOnce([&] {
        ripple->setPosition(point);
        ripple->setTransform(std::get<CGAffineTransform>(spread.values.back()));
        addSublayer(ripple);
    });
    ripples_.push_back(ripple);
    // Counted after the push, so 1 means that no other ripple was held and the background has to
    // come in.
    if (ripples_.size() == 1) fadeBackground(1, spreadDuration());

    CATransaction::begin();
    // The block has to be set before the animation is added, or it would not wait for it. It holds
    // the layer weakly, so a running spread doesn't keep the layer alive.
    CATransaction::setCompletionBlock([weak = weak(this), completion = std::move(completion)] {
        if (auto alive = weak.lock()) alive->dropStartTime_.reset();
        if (completion) completion();
    });
    ripple->addAnimation(spread, "RippleSpread");
    CATransaction::commit();
    dropStartTime_ = CACurrentMediaTime();
}

// Both ways of release go through here, which keeps the background in step with the list. Null
// when no ripple is held.
std::shared_ptr<CAShapeLayer> BWLInkLayer::takeOldestRipple() {
    if (ripples_.empty()) return nullptr;
    const auto ripple = ripples_.front();
    ripples_.erase(ripples_.begin());
    if (ripples_.empty()) fadeBackground(0, evaporateDuration());
    return ripple;
}

void BWLInkLayer::evaporateWithCompletion(Completion completion) {
    const auto ripple = takeOldestRipple();
    if (!ripple) return;
    // No start time means that the spread has finished. Otherwise more than half of it must have
    // passed: over 0.165 seconds for a spread of 0.33.
    const bool hasNearlySpread = !dropStartTime_ || CACurrentMediaTime() - *dropStartTime_ > spreadDuration() / 2;
    std::optional<CGAffineTransform> further;
    if (shouldFillBackgroundOnSpread && hasNearlySpread) further = scaledAndMoved(2 * rippleRadius() / radiusOfRipple, 0, 0);
    fadeRipple(ripple, "RippleSpreadFurther", further, std::move(completion));
}

void BWLInkLayer::evaporateToPoint(CGPoint point, Completion completion) {
    const auto ripple = takeOldestRipple();
    if (!ripple) return;
    // The position is still where the touch began, because growth and drift live in the transform.
    // The way to the finger is therefore measured from there.
    const CGPoint from = ripple->position();
    fadeRipple(ripple, "RippleCondense", scaledAndMoved(scaleInFinger, point.x - from.x, point.y - from.y), std::move(completion));
}

// Both animations share the transaction's duration and curve, so the completion runs once, after
// the two have ended. Without a transform the ripple fades at the size it has.
void BWLInkLayer::fadeRipple(const std::shared_ptr<CAShapeLayer>& ripple, const char* transformKey,
                             const std::optional<CGAffineTransform>& transform, Completion completion) {
    CATransaction::begin();
    CATransaction::setAnimationDuration(evaporateDuration());
    CATransaction::setAnimationTimingFunction(BWLAnimationCurve::linear());
    CATransaction::setCompletionBlock([weak = std::weak_ptr(ripple), completion = std::move(completion)] {
        if (const auto faded = weak.lock()) faded->removeFromSuperlayer();
        if (completion) completion();
    });
    CABasicAnimation fade("opacity");
    fade.toValue = 0.0;
    fue_addAndCommitAnimation(*ripple, fade, "RippleFadeOut");
    if (transform) {
        CABasicAnimation move("transform");
        move.toValue = *transform;
        fue_addAndCommitAnimation(*ripple, move, transformKey);
    }
    CATransaction::commit();
}

void BWLInkLayer::fadeBackground(double toOpacity, double duration) {
    if (!shouldFillBackgroundOnSpread) return;
    CABasicAnimation fade("opacity");
    // Fading in names its start, so the colour comes up from clear.
    if (toOpacity > 0) fade.fromValue = 0.0;
    fade.toValue = toOpacity;
    fade.duration = duration;
    fade.timingFunction = BWLAnimationCurve::linear();
    fue_addAndCommitAnimation(*backgroundFadeLayer_, fade, "BackgroundFade");
}

// Ends because each call takes one ripple off the list. The layers themselves still fade out
// afterwards.
void BWLInkLayer::reset() {
    while (!ripples_.empty()) evaporateWithCompletion();
}

void BWLInkLayer::layoutSublayers() {
    CALayer::layoutSublayers();
    // Resizing would otherwise animate the background layer implicitly, and it would trail behind
    // the view's new bounds.
    atOnce([&] {
        backgroundFadeLayer_->setBounds(bounds());
        backgroundFadeLayer_->setPosition(bounds().center());
    });
}

// Handing a BWLInkLayer to UIView is what makes the static_cast in inkLayer() valid.
BWLInkView::BWLInkView(const CGRect& frame, const std::optional<UIColor>& inkColor) : UIView(frame, make<BWLInkLayer>()) {
    setUserInteractionEnabled(false);
    autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleHeight;
    setInkColor(inkColor);
}

}  // namespace dulm
