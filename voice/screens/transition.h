#pragma once
#include "platform/ui/transition.h"

namespace dulm {

/// Where a microphone icon lies on the screen, whichever view asks. Main thread.
struct PNTVoiceIconLocation {
    CGPoint iconCenter;  // in the view of the key window's root controller
    double iconScale = 1;

    static PNTVoiceIconLocation locationFromView(const UIView& view, CGPoint iconCenter, double iconScale);
    CGPoint iconCenterInView(const UIView& view) const;
};

/// Puts the next screen into its place at once, so that the two can animate what they share themselves.
class PNTAnimationController : public NSObject, public UIViewControllerAnimatedTransitioning {
public:
    const std::shared_ptr<UIViewController>& toController() const { return toController_; }
    const std::shared_ptr<UIViewController>& fromController() const { return fromController_; }
    double transitionDuration(UIViewControllerContextTransitioning&) override { return 0; }
    void animateTransition(const UITransitionContext& context) override;

private:
    std::shared_ptr<UIViewController> toController_, fromController_;
};

}  // namespace dulm
