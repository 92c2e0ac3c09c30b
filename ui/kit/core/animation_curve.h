#pragma once
#include "platform/ui/view.h"

namespace dulm {

enum BWLAnimationCurveType : unsigned {
    BWLAnimationCurveTypeEaseInOut,
    BWLAnimationCurveTypeEaseIn,
    BWLAnimationCurveTypeEaseOut,
    BWLAnimationCurveTypeLinear,
    // The kit's own: things start and stop like something that has weight.
    BWLAnimationCurveTypeBirreloEaseInOut,
    BWLAnimationCurveTypeBirreloEaseOut,
    BWLAnimationCurveTypeBirreloEaseIn
};

/// How things move in the kit: how fast on their way, and on which way.
struct BWLAnimationCurve {
    static std::optional<CAMediaTimingFunction> animationTimingFunctionForCurve(unsigned curve);  // none for any other number
    static CAMediaTimingFunction birreloEaseInOut() { return {0.4F, 0, 0.2F, 1}; }
    static CAMediaTimingFunction birreloEaseOut() { return {0, 0, 0.2F, 1}; }
    static CAMediaTimingFunction birreloEaseIn() { return {0.4F, 0, 1, 1}; }
    static CAMediaTimingFunction linear() { return CAMediaTimingFunction::linear(); }

    /// A slight arc, as a hand would draw it.
    static UIBezierPath curvedPathFromPoint(CGPoint point, CGPoint toPoint);
    struct ControlPoints {
        CGPoint first, second;
    };
    static ControlPoints birreloArcFromPoint(CGPoint point, CGPoint toPoint, double minArcAngle, double maxArcAngle);  // in degrees
};

struct BWLAnimation {
    static void applyPropertiesWithoutAnimation(const std::function<void()>& changes);
    /// Gives the layer the values with which the animation ends, so that it keeps them afterwards.
    static void commitAnimation(const CAAnimation& animation, CALayer& toLayerModel);
};
void fue_addAndCommitAnimation(CALayer& layer, const CAAnimation& animation, const std::string& forKey);

// The platform's view animations, on one of the curves above.
using BWLChanges = UIView::Changes;
using BWLCompletion = UIView::Completion;
void bwl_animateWithDuration(double duration, unsigned curve, const BWLChanges& animations, BWLCompletion completion = {});
void bwl_animateWithDuration(double duration, double delay, unsigned curve, unsigned options, const BWLChanges& animations,
                             BWLCompletion completion = {});
void bwl_animateWithDuration(double duration, double delay, unsigned curve, double usingSpringWithDamping, double initialSpringVelocity,
                             unsigned options, const BWLChanges& animations, BWLCompletion completion = {});
void bwl_transitionWithView(const std::shared_ptr<UIView>& view, double duration, unsigned curve, unsigned options,
                            const BWLChanges& animations, BWLCompletion completion = {});
void bwl_transitionFromView(const std::shared_ptr<UIView>& view, const std::shared_ptr<UIView>& toView, double duration, unsigned curve,
                            unsigned options, BWLCompletion completion = {});
void bwl_performSystemAnimation(UISystemAnimation animation, const std::vector<std::shared_ptr<UIView>>& onViews, unsigned curve,
                                unsigned options, const BWLChanges& animations, BWLCompletion completion = {});
void bwl_addKeyframeWithRelativeStartTime(double relativeStartTime, double relativeDuration, unsigned curve, const BWLChanges& animations);

/// A view's animation curve where options are asked for.
inline unsigned FUEAnimationOptionsForCurve(unsigned viewAnimationCurve) { return viewAnimationCurve << 16; }

}  // namespace dulm
