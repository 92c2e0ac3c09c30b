/*
 * Converts an icon's place between a view and the key window's root view, and swaps two screens in
 * a single step. The transition is reported as complete before the method returns.
 */
#include "voice/screens/transition.h"

#include "platform/ui/view_controller.h"
#include "platform/ui/window.h"

namespace dulm {

static const UIView* rootViewOfKeyWindow() {
    const auto window = UIScreen::mainScreen().keyWindow();
    return window && window->rootViewController() ? window->rootViewController()->view().get() : nullptr;
}

PNTVoiceIconLocation PNTVoiceIconLocation::locationFromView(const UIView& view, CGPoint iconCenter, double iconScale) {
    return {view.convertPointToView(iconCenter, rootViewOfKeyWindow()), iconScale};
}

CGPoint PNTVoiceIconLocation::iconCenterInView(const UIView& view) const {
    return view.convertPointFromView(iconCenter, rootViewOfKeyWindow());
}

void PNTAnimationController::animateTransition(const UITransitionContext& context) {
    toController_ = context->viewControllerForKey(UITransitionContextToKey);
    fromController_ = context->viewControllerForKey(UITransitionContextFromKey);
    // An empty final frame gives no place to go to, so that view keeps the frame it has.
    for (const auto& controller : {fromController_, toController_}) {
        const CGRect place = context->finalFrameForViewController(*controller);
        if (!place.isEmpty()) controller->view()->setFrame(place);
    }
    // Laying out after the frame is set lets subviews be measured in their final places.
    toController_->view()->layoutIfNeeded();
    // The new view is added last and so lies on top.
    context->containerView()->addSubview(fromController_->view());
    context->containerView()->addSubview(toController_->view());
    context->completeTransition(true);
}

}  // namespace dulm
