/*
 * Each factory wraps a component with a function that turns the progress it is given into the
 * progress it passes on. Because the result is a component too, wrappers can be nested: the outer
 * function is applied first, and its result goes to the inner one.
 */
#include "ui/framework/progress/progress_modifier.h"

#include "ui/framework/base/geometry.h"

namespace dulm {

using ProgressModifier = JEUAnimationProgressModifier;

ProgressModifier::Ref ProgressModifier::stagedComponentWithComponent(Component component, double delay, double duration) {
    return make<ProgressModifier>(std::move(component), [=](double x) -> double {
        if (x < delay) return 0;
        // With a duration of 0 one of the two tests always applies, so nothing is divided by 0.
        return x >= delay + duration ? 1 : (x - delay) / duration;
    });
}

ProgressModifier::Ref ProgressModifier::slicedComponentWithComponent(Component component, double fromProgress, double toProgress) {
    // Not clamped: from 0.5 to 1, a progress of 1.5 gives 1.25.
    return make<ProgressModifier>(std::move(component), [=](double x) { return JEULerp(fromProgress, toProgress, x); });
}

static double easedProgress(double x, unsigned curve) {
    switch (curve) {
        case UIViewAnimationCurveEaseInOut:
            // Two cubic halves that meet at 0.5: 0.25 gives 0.5³ / 2 = 0.0625.
            return x < 0.5 ? std::pow(2 * x, 3) / 2 : (std::pow(2 * x - 2, 3) + 2) / 2;
        case UIViewAnimationCurveEaseIn:
            return std::pow(x, 3);
        case UIViewAnimationCurveEaseOut:
            return std::pow(x - 1, 3) + 1;
        default:
            return x;
    }
}

ProgressModifier::Ref ProgressModifier::easedComponentWithComponent(Component component, unsigned animationCurve) {
    // Clamped first, since the cubic in-and-out curve would turn 1.2 into 1.032.
    return make<ProgressModifier>(std::move(component), [=](double x) { return easedProgress(JEUClamp(x, 0, 1), animationCurve); });
}

}  // namespace dulm
