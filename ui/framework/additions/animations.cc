/*
 * Stops and restarts layer clocks, runs components through keyframes and ties blocks to the start
 * and end of layer animations. Pausing leaves the stopped time in the layer's timing and resuming
 * reads it there, so the two work as a pair. The blocks travel in a delegate set on a copy of the
 * animation.
 */
#include "ui/framework/additions/animations.h"

#include "platform_utils/views/snapshot_animation_component.h"

namespace dulm {

void jeu_pauseAnimation(UIView& view) {
    CALayer& layer = *view.layer();
    // At speed 0 the layer's time is timeOffset alone. Pausing again changes nothing, since
    // currentTime then returns that offset.
    layer.setTiming({.beginTime = layer.timing().beginTime, .timeOffset = layer.currentTime(), .speed = 0});
}

void jeu_resumeAnimation(UIView& view) {
    // In one step: on a clock that ran on for a moment, the animations would be over.
    CALayer& layer = *view.layer();
    const double outerTime = layer.superlayer() ? layer.superlayer()->currentTime() : CACurrentMediaTime();
    // Paused at 12 and resumed when the outer clock shows 20, the layer begins at 8 and reads 12
    // again.
    layer.setTiming({.beginTime = outerTime - layer.timing().timeOffset});
}

void jeu_resetAnimation(UIView& view) {
    view.layer()->setTiming({});
    view.layer()->removeAllAnimations();
}

void jeu_performWithoutAnimation(const Job& changes) { VRNViewSnapshotAnimationComponent::performWithoutAnimation(changes); }

void animateKeyframesForComponent(VRNComponentAnimating& component, double duration, double delay, unsigned options,
                                  const std::function<void(double)>& progressBlock, UIView::Completion completion) {
    // 0.25 seconds give 15 steps, with progress from 1/15 to exactly 1. A duration of 0 gives
    // none, and the component is not updated at all.
    const double steps = std::ceil(duration * 60);
    const auto addSteps = [&] {
        for (double step = 0; step < steps; ++step) {
            const double progress = (step + 1) / steps;
            UIView::addKeyframe(step / steps, 1 / steps, [&] { component.updateProgress(progress); });
            if (progressBlock) progressBlock(progress);
        }
    };
    UIView::animateKeyframesWithDuration(duration, delay, options, addSteps, std::move(completion));
}

void JEUAnimationDelegate::animationDidStart(const CAAnimation&) {
    if (startBlock_) startBlock_(layer_.lock());
}

void JEUAnimationDelegate::animationDidStop(const CAAnimation&, bool finished) {
    if (completionBlock) completionBlock(layer_.lock(), finished);
}

void addAnimation(CALayer& layer, const CAAnimation& animation, const std::string& key, JEUAnimationDelegate::Start startBlock,
                  JEUAnimationDelegate::Completion completion) {
    const auto followed = animation.copy();
    // The layer keeps the animation, and that its delegate, so a strong layer here would close a
    // cycle.
    followed->delegate = make<JEUAnimationDelegate>(weak(&layer), std::move(startBlock), std::move(completion));
    layer.addAnimation(*followed, key);
}

CAMediaTimingFunction functionWithAnimationCurve(unsigned curve) {
    switch (curve) {
        case UIViewAnimationCurveEaseInOut:
            return CAMediaTimingFunction::easeInEaseOut();
        case UIViewAnimationCurveEaseIn:
            return CAMediaTimingFunction::easeIn();
        case UIViewAnimationCurveEaseOut:
            return CAMediaTimingFunction::easeOut();
        default:
            return CAMediaTimingFunction::linear();
    }
}

void JEUPopIn::addTo(CALayer& layer, JEUAnimationDelegate::Completion completion) const {
    CAKeyframeAnimation animation("transform.scale");
    animation.values = {fromScale, peakScale, 1.0, 1.0};
    animation.keyTimes = {0, peakTime, 0.9, 1};
    animation.calculationMode = kCAAnimationCubic;
    animation.duration = duration;
    layer.addAnimation(animation);

    // The layer holds its own copy by now, so the object can be reused. Only the fade carries the
    // completion, which is thus called once for both.
    animation.keyPath = "opacity";
    animation.values = {0.0, 0.9, 1.0, 1.0};
    addAnimation(layer, animation, "", std::move(completion));
}

}  // namespace dulm
