/*
 * Draws a spinning arc as a chain of finite animation cycles, each of which adds the next from its
 * completion block. The owner's wish (animating_) is kept apart from what the layers are doing
 * (animationsAdded_), so leaving a window halts the layers and coming back starts them again. A
 * normal stop thins the line to nothing before the animations go and the delegate is told; an
 * immediate stop skips that step. Starting again during the wind-down cancels it.
 */
#include "ui/kit/core/activity_indicator.h"

#include <numbers>

#include "ui/kit/core/animation_curve.h"

namespace dulm {

using std::numbers::pi;
constexpr double smallestRadius = 8, largestRadius = 72;
constexpr double cycleDuration = 4.0F / 3, halfCycle = 2.0F / 3, windDownDuration = 0.1F;
constexpr double outerTurn = 0.6283185400806344;  // a fifth of a half turn a cycle
constexpr int64_t cycles = 5;                     // after which the arc is where it began
constexpr double longestArc = 0.75, trackAlpha = 0.3;

BWLActivityIndicator::BWLActivityIndicator(const CGRect& frame, std::weak_ptr<BWLActivityIndicatorDelegate> delegate)
    : UIView(frame),
      delegate(std::move(delegate)),
      polyColors_{BWLColorGroup::quembaBlueColors()->regularColor(), BWLColorGroup::quembaRedColors()->regularColor(),
                  BWLColorGroup::quembaYellowColors()->regularColor(), BWLColorGroup::quembaGreenColors()->regularColor()} {
    layer()->addSublayer(trackLayer_);
    layer()->addSublayer(outerRotationLayer_);
    outerRotationLayer_->addSublayer(strokeLayer_);
    for (auto& shape : {strokeLayer_, trackLayer_}) shape->setFillColor(std::nullopt);
    strokeLayer_->setStrokeEnd(0);
    setShowTrack(false);
    setLineWidth(strokeWidth_);
    resetStrokeColor();
}

void BWLActivityIndicator::startAnimating() {
    // A running wind-down still has its animations and a line width on its way to 0. Clearing them
    // here lets actuallyStartAnimating set everything up afresh.
    if (windDown_) removeAnimations();
    if (animating_) return;
    animating_ = true;
    if (window()) actuallyStartAnimating();
}

void BWLActivityIndicator::stopAnimating() {
    if (!std::exchange(animating_, false)) return;
    animateOut();
}

void BWLActivityIndicator::stopAnimatingImmediately() {
    // During a wind-down animating_ is already false, so this returns and the wind-down goes on to
    // tell the delegate itself.
    if (!std::exchange(animating_, false)) return;
    actuallyStopAnimating();
    if (const auto told = delegate.lock()) told->loadingAnimationFinished(*this);
}

void BWLActivityIndicator::willMoveToWindow(UIWindow* window) {
    // animating_ stays as it is when the window goes, which is how the next window knows to start
    // the arc again.
    if (!window)
        actuallyStopAnimating();
    else if (animating_)
        actuallyStartAnimating();
}

// The looks

void BWLActivityIndicator::setSpinnerRadius(double radius) {
    spinnerRadius_ = std::clamp(radius, smallestRadius, largestRadius);
    updateStrokePath();
}

void BWLActivityIndicator::setStrokeWidth(double width) {
    strokeWidth_ = width;
    setLineWidth(width);
    updateStrokePath();
}

// Changes the layers but not strokeWidth_, so the wind-down can shrink the line to 0 and the next
// start can still restore the chosen width.
void BWLActivityIndicator::setLineWidth(double width) {
    for (auto& shape : {strokeLayer_, trackLayer_}) shape->setLineWidth(width);
}

void BWLActivityIndicator::setStrokeColorGroup(BWLColorGroupRef group) {
    strokeColorGroup_ = std::move(group);
    resetStrokeColor();
}

void BWLActivityIndicator::setStrokeColor(const UIColor& color) {
    strokeLayer_->setStrokeColor(color);
    trackLayer_->setStrokeColor(color.colorWithAlphaComponent(trackAlpha));
}

void BWLActivityIndicator::resetStrokeColor() {
    // Four-colour spinning begins again at the first colour whenever the group changes or the arc
    // starts.
    polychromeColor_ = 0;
    if (strokeColorGroup_)
        setStrokeColor(strokeColorGroup_->regularColor());
    else
        updatePolychromeStrokeColor();
}

void BWLActivityIndicator::updatePolychromeStrokeColor() { setStrokeColor(polyColors_[polychromeColor_]); }

void BWLActivityIndicator::layoutSubviews() {
    // Layers animate changes to their bounds, position and path by themselves; without this the
    // arc would drift to its new place after a resize.
    BWLAnimation::applyPropertiesWithoutAnimation([&] {
        outerRotationLayer_->setBounds(bounds());
        outerRotationLayer_->setPosition({frame().width / 2, frame().height / 2});
        strokeLayer_->setBounds(outerRotationLayer_->bounds());
        strokeLayer_->setPosition(outerRotationLayer_->position());
        updateStrokePath();
    });
}

void BWLActivityIndicator::updateStrokePath() {
    UIBezierPath circle;
    // The path runs through the middle of the line, so half of the width comes off to keep the
    // outer edge at the radius: 12 with a width of 2 gives 11. It goes clockwise from the top. The
    // centre is the stroke layer's position, which layoutSubviews must therefore set first.
    circle.addArc(strokeLayer_->position(), spinnerRadius_ - strokeLayer_->lineWidth() / 2, -pi / 2, 3 * pi / 2, true);
    for (auto& shape : {strokeLayer_, trackLayer_}) shape->setPath(circle);
}

/// The shortest arc is as long as the line is wide.
double BWLActivityIndicator::minStrokeDifference() const { return strokeWidth_ / (spinnerRadius_ * 2 * pi); }

// The turning

void BWLActivityIndicator::actuallyStartAnimating() {
    // Both startAnimating and willMoveToWindow lead here; the flag keeps a second call from
    // resetting an arc that already spins.
    if (std::exchange(animationsAdded_, true)) return;
    cycleCount_ = cycleStart;
    BWLAnimation::applyPropertiesWithoutAnimation([&] {
        strokeLayer_->setStrokeStart(0);
        strokeLayer_->setStrokeEnd(0.001);
        setLineWidth(strokeWidth_);
        resetStrokeColor();
        updateStrokePath();
    });
    addStrokeRotationCycle();
}

/// The head of the arc runs ahead, then its tail catches up; meanwhile all of it turns.
void BWLActivityIndicator::addStrokeRotationCycle() {
    // One chain at a time: if an earlier cycle's completion is still due, it will add the next
    // cycle itself.
    if (cycleInProgress_) return;
    CATransaction::begin();
    CATransaction::setCompletionBlock(weakly(this, [this] { strokeRotationCycleFinished(); }));
    auto animate = [](CALayer& layer, const char* key, double from, double to, double duration) {
        CABasicAnimation animation(key);
        animation.fromValue = from;
        animation.toValue = to;
        animation.duration = duration;
        animation.fillMode = kCAFillModeForwards;
        animation.removedOnCompletion = false;
        // The comparison is exact because the callers pass this very constant. Filling both ways
        // lets strokeStart show its first value, 0, while it waits for its delayed start.
        if (duration == halfCycle) {
            animation.timingFunction = BWLAnimationCurve::birreloEaseInOut();
            animation.fillMode = kCAFillModeBoth;
        }
        // The tail sets off when the head arrives, so each moves during its own half of the cycle.
        if (std::string_view(key) == "strokeStart") animation.beginTime = layer.currentTime() + halfCycle;
        layer.addAnimation(animation, key);
    };
    // The cycles join without a jump. Cycle 0 ends turned by 3/2 pi with the arc starting 0.75 of
    // the circle along, another 3/2 pi, which makes 3 pi; cycle 1 starts at pi, the same
    // direction. After five cycles the inner turns add up to 5 pi and the outer ones to pi, six
    // half turns in all, so the count can go back to 0.
    const double count = double(cycleCount_), shortest = minStrokeDifference();
    animate(*outerRotationLayer_, "transform.rotation.z", count * outerTurn, (count + 1) * outerTurn, cycleDuration);
    animate(*strokeLayer_, "transform.rotation.z", count * pi, count * pi + 3 * pi / 2, cycleDuration);
    animate(*strokeLayer_, "strokeStart", 0, longestArc, halfCycle);
    animate(*strokeLayer_, "strokeEnd", shortest, shortest + longestArc, halfCycle);
    cycleInProgress_ = true;
    CATransaction::commit();
}

void BWLActivityIndicator::strokeRotationCycleFinished() {
    cycleInProgress_ = false;
    // The animations were taken away meanwhile, so the chain ends here. During a wind-down the
    // flag is still set and the arc keeps turning while it thins.
    if (!animationsAdded_) return;
    if (!strokeColorGroup_) {
        polychromeColor_ = (polychromeColor_ + 1) % polyColors_.size();
        updatePolychromeStrokeColor();
    }
    cycleCount_ = (cycleCount_ + 1) % cycles;
    addStrokeRotationCycle();
}

void BWLActivityIndicator::animateOut() {
    // Each wind-down gets its own number, so the block of a cancelled one can tell that it is out
    // of date, even if another has begun since.
    const uint64_t windDown = windDown_ = ++windDowns_;
    CATransaction::begin();
    CATransaction::setAnimationDuration(windDownDuration);
    CATransaction::setCompletionBlock(weakly(this, [this, windDown] {
        if (windDown_ != windDown) return;  // it spins again
        // Clearing the state before telling the delegate lets it call startAnimating from its
        // callback.
        removeAnimations();
        if (const auto told = delegate.lock()) told->loadingAnimationFinished(*this);
    }));
    setLineWidth(0);
    CATransaction::commit();
}

void BWLActivityIndicator::actuallyStopAnimating() {
    if (!animationsAdded_) return;
    removeAnimations();
    BWLAnimation::applyPropertiesWithoutAnimation([&] {
        strokeLayer_->setStrokeStart(0);
        strokeLayer_->setStrokeEnd(0);
    });
}

void BWLActivityIndicator::removeAnimations() {
    // Cleared before the layers drop their animations, so that a cycle's completion that runs from
    // then on adds no new cycle.
    animationsAdded_ = false;
    // Numbers start at 1, so 0 matches no pending block and the cancelled wind-down tells nobody.
    windDown_ = 0;
    strokeLayer_->removeAllAnimations();
    outerRotationLayer_->removeAllAnimations();
    cycleCount_ = 0;
}

}  // namespace dulm
