/*
 * Supplies timing curves, curved motion paths and helpers that run view animations on a chosen
 * curve. The path code works out control points for a gentle arc between two points. The view
 * helpers go through onCurve, which wraps the animation call in a transaction carrying the timing
 * function. Another pair of helpers writes an animation's final value into the layer, so that the
 * layer stays there once the animation is removed.
 */
#include "ui/kit/core/animation_curve.h"

#include <numbers>

namespace dulm {

constexpr double tiny = 0x1p-23;                         // a length or tangent below it counts as none
constexpr double quarterCircleArm = 0.5522847771644592;  // of a cubic curve that draws a quarter of a circle of radius 1
constexpr double degree = std::numbers::pi / 180;

std::optional<CAMediaTimingFunction> BWLAnimationCurve::animationTimingFunctionForCurve(unsigned curve) {
    switch (curve) {
        case BWLAnimationCurveTypeEaseInOut:
            return CAMediaTimingFunction::easeInEaseOut();
        case BWLAnimationCurveTypeEaseIn:
            return CAMediaTimingFunction::easeIn();
        case BWLAnimationCurveTypeEaseOut:
            return CAMediaTimingFunction::easeOut();
        case BWLAnimationCurveTypeLinear:
            return linear();
        case BWLAnimationCurveTypeBirreloEaseInOut:
            return birreloEaseInOut();
        case BWLAnimationCurveTypeBirreloEaseOut:
            return birreloEaseOut();
        case BWLAnimationCurveTypeBirreloEaseIn:
            return birreloEaseIn();
        default:
            // onCurve hands this empty value on to the transaction as it is.
            return std::nullopt;
    }
}

UIBezierPath BWLAnimationCurve::curvedPathFromPoint(CGPoint point, CGPoint toPoint) {
    const auto control = birreloArcFromPoint(point, toPoint, 10, 90);
    UIBezierPath path;
    path.moveToPoint(point);
    path.addCurveToPoint(toPoint, control.first, control.second);
    return path;
}

static CGPoint onTheWay(CGPoint from, CGPoint to, double distance) {
    const double length = std::hypot(to.x - from.x, to.y - from.y);
    // Points this close give no direction, and dividing by their distance would blow up.
    if (length < tiny) return from;
    return {from.x + (to.x - from.x) * distance / length, from.y + (to.y - from.y) * distance / length};
}

// From (0,0) to (80,60) the chord is 100 and the angle 36.9 degrees, so the radius is 62.5 and the
// centre (62.5,0). The offset is 37.5, which puts the apex on the centre. The arm is about 37.7,
// giving control points near (37.7,0) and (69.4,23.8): the path leaves along the x axis and bends
// towards the end.
BWLAnimationCurve::ControlPoints BWLAnimationCurve::birreloArcFromPoint(CGPoint point, CGPoint toPoint, double minArcAngle,
                                                                        double maxArcAngle) {
    const CGPoint start = point, end = toPoint;
    // A chord of 0 would be divided by further down.
    if (start == end) return {start, end};
    const double dx = end.x - start.x, dy = end.y - start.y, chord = std::hypot(dx, dy), half = chord / 2;
    const CGPoint middle{(start.x + end.x) / 2, (start.y + end.y) / 2};
    const bool isWide = std::abs(dx) > std::abs(dy), isLevel = dy == 0;

    // The path bows towards the centre of the circle on which it would leave one end along an axis.
    const double angle = std::acos(std::min(std::max(std::abs(dx), std::abs(dy)) / chord, 1.0));
    const double radius = half / std::cos(angle);
    // A wide path gets its centre level with the start and leaves it horizontally; a tall one gets
    // it in line with the end and arrives vertically.
    const CGPoint center = isLevel  ? middle
                           : isWide ? CGPoint{start.x + std::copysign(radius, dx), start.y}
                                    : CGPoint{end.x, end.y - std::copysign(radius, dy)};

    const double arc = std::min(std::max(2 * angle / degree, minArcAngle), maxArcAngle) * degree;
    const double offsetOfArc = half * std::tan(arc / 2), offsetOfCenter = std::hypot(center.x - middle.x, center.y - middle.y);
    double least = 0;
    // The least offset is that of an arc of the minimum angle: for 10 degrees and a chord of 100
    // it is 50 * tan(5 degrees), about 4.4. Paths taller than wide have no such minimum, so an
    // exactly vertical one stays straight.
    if (minArcAngle > 0 && std::abs(dy) <= std::abs(dx)) {
        const double tangent = std::tan(minArcAngle * degree), across = half / tangent;
        least = std::abs(tangent) < tiny ? std::numeric_limits<double>::max() : std::hypot(half, across) - across;
    }
    const double offset = std::max(std::min(offsetOfCenter, offsetOfArc), least);

    // On a level path the centre is the middle itself and gives no direction, so the apex moves
    // towards greater y.
    const CGPoint apex = isLevel ? CGPoint{middle.x, middle.y + offset} : onTheWay(middle, center, offset);
    const double bow = std::atan(std::hypot(apex.x - middle.x, apex.y - middle.y) / half);
    // half / sin(bow) is the radius of the arc that touches both lines to the apex, and 2 * bow is
    // its angle. The quarter circle's arm is scaled by that angle's share of 90 degrees. With no
    // bow the sine would be 0, so the arm is 0 and the control points fall on the ends.
    const double arm = bow == 0 ? 0 : half / std::sin(bow) * quarterCircleArm * (2 * bow / (90 * degree));
    return {onTheWay(start, apex, arm), onTheWay(end, apex, arm)};
}

void BWLAnimation::applyPropertiesWithoutAnimation(const std::function<void()>& changes) {
    CATransaction::begin();
    CATransaction::setDisableActions(true);
    changes();
    CATransaction::commit();
}

void BWLAnimation::commitAnimation(const CAAnimation& animation, CALayer& toLayerModel) {
    if (const auto* group = dynamic_cast<const CAAnimationGroup*>(&animation)) {
        // Groups may hold groups; the values to write are found in the property animations inside
        // them.
        for (auto& one : group->animations) commitAnimation(*one, toLayerModel);
        return;
    }
    const auto* property = dynamic_cast<const CAPropertyAnimation*>(&animation);
    // An additive animation's values are offsets from the layer's own value, so writing one as the
    // final value would misplace the layer.
    if (!property || property->additive) return;
    CAValue last;
    if (const auto* basic = dynamic_cast<const CABasicAnimation*>(property)) last = basic->toValue;
    if (const auto* keyframes = dynamic_cast<const CAKeyframeAnimation*>(property); keyframes && !keyframes->values.empty())
        last = keyframes->values.back();
    if (std::holds_alternative<std::monostate>(last)) return;  // it ends where the layer is
    // Switches off both view animations and implicit layer actions, so the new value is set at
    // once even inside an animation block.
    UIView::performWithoutAnimation(
        [&] { applyPropertiesWithoutAnimation([&] { toLayerModel.setValueForKeyPath(last, property->keyPath); }); });
}

void fue_addAndCommitAnimation(CALayer& layer, const CAAnimation& animation, const std::string& forKey) {
    layer.addAnimation(animation, forKey);
    // The write starts no implicit animation, which under the same key would replace the one just
    // added.
    BWLAnimation::commitAnimation(animation, layer);
}

// The curve applies to animations created while animate runs, so the call that creates them has to
// be made inside it.
static void onCurve(unsigned curve, const std::function<void()>& animate) {
    CATransaction::begin();
    CATransaction::setAnimationTimingFunction(BWLAnimationCurve::animationTimingFunctionForCurve(curve));
    animate();
    CATransaction::commit();
}

/// The view animation's own curve would come on top of the transaction's.
static unsigned linear(unsigned options) { return options | UIViewAnimationOptionCurveLinear; }

void bwl_animateWithDuration(double duration, unsigned curve, const BWLChanges& animations, BWLCompletion completion) {
    onCurve(curve, [&] { UIView::animateWithDuration(duration, animations, std::move(completion)); });
}

void bwl_animateWithDuration(double duration, double delay, unsigned curve, unsigned options, const BWLChanges& animations,
                             BWLCompletion completion) {
    onCurve(curve, [&] { UIView::animateWithDuration(duration, delay, linear(options), animations, std::move(completion)); });
}

void bwl_animateWithDuration(double duration, double delay, unsigned curve, double usingSpringWithDamping, double initialSpringVelocity,
                             unsigned options, const BWLChanges& animations, BWLCompletion completion) {
    onCurve(curve, [&] {
        UIView::animateWithDuration(duration, delay, usingSpringWithDamping, initialSpringVelocity, linear(options), animations,
                                    std::move(completion));
    });
}

void bwl_transitionWithView(const std::shared_ptr<UIView>& view, double duration, unsigned curve, unsigned options,
                            const BWLChanges& animations, BWLCompletion completion) {
    onCurve(curve, [&] { UIView::transitionWithView(view, duration, linear(options), animations, std::move(completion)); });
}

void bwl_transitionFromView(const std::shared_ptr<UIView>& view, const std::shared_ptr<UIView>& toView, double duration, unsigned curve,
                            unsigned options, BWLCompletion completion) {
    onCurve(curve, [&] { UIView::transitionFromView(view, toView, duration, linear(options), std::move(completion)); });
}

void bwl_performSystemAnimation(UISystemAnimation animation, const std::vector<std::shared_ptr<UIView>>& onViews, unsigned curve,
                                unsigned options, const BWLChanges& animations, BWLCompletion completion) {
    onCurve(curve, [&] { UIView::performSystemAnimation(animation, onViews, linear(options), animations, std::move(completion)); });
}

void bwl_addKeyframeWithRelativeStartTime(double relativeStartTime, double relativeDuration, unsigned curve, const BWLChanges& animations) {
    // The curve and the changes are copied into the block, so it does not depend on the caller's
    // arguments. The transaction is opened inside the block to give each keyframe its own curve.
    UIView::addKeyframe(relativeStartTime, relativeDuration, [curve, animations] { onCurve(curve, animations); });
}

}  // namespace dulm
