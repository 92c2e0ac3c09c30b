/*
 * Runs the animated coming and going of one controller through an animator that it holds weakly,
 * with calls to a presentation controller before and after. Once made, the shim is the
 * controller's transitioning delegate. `animateTransition` then fills the state of the running
 * transition and `animationEnded` uses it up, in that order.
 */
#include "ui/kit/dialogs/popovers/presentation_animation_shim.h"

namespace dulm {

void FUEPresentationAnimationShim::didMake() {
    const auto presented = presented_.lock();
    presented->setModalPresentationStyle(UIModalPresentationCustom);
    presented->transitioningDelegate = weak(this);
}

UITransitionAnimator FUEPresentationAnimationShim::animationControllerForPresentedController(UIViewController&, UIViewController&,
                                                                                             UIViewController& source) {
    source_ = weak(&source);
    return animator();
}

double FUEPresentationAnimationShim::transitionDuration(UIViewControllerContextTransitioning& context) {
    const auto controller = animationController_.lock();
    return controller ? controller->transitionDuration(context) : 0;
}

void FUEPresentationAnimationShim::animateTransition(const UITransitionContext& context) {
    const auto controller = animationController_.lock();
    // With no animator left, nothing else would report the end, and the transition would stay
    // open.
    if (!controller) return context->completeTransition(true);
    isPresenting_ = context->viewControllerForKey(UITransitionContextToKey) == presented_.lock();
    // In a dismissal this is the view of the presented controller, but `animationEnded` looks at
    // it only after a presentation.
    presentingView_ = context->viewForKey(UITransitionContextFromKey);
    presentationController_ =
        controller->presentationControllerForPresentingViewController(*context->viewControllerForKey(UITransitionContextFromKey));
    if (presentationController_) {
        presentationController_->setContainerView(context->containerView());
        if (isPresenting_)
            presentationController_->presentationTransitionWillBegin();
        else
            presentationController_->dismissalTransitionWillBegin();
    }
    controller->animateTransition(context);
}

void FUEPresentationAnimationShim::animationEnded(bool completed) {
    if (const auto controller = animationController_.lock()) controller->animationEnded(completed);
    // The member is emptied before the callbacks run, so a presentation controller set by a
    // transition that starts within one is not lost, and a second call finds nothing to end.
    const auto presentation = std::exchange(presentationController_, nullptr);
    if (!presentation) return;
    if (!isPresenting_) return presentation->dismissalTransitionDidEnd(completed);
    presentation->presentationTransitionDidEnd(completed);
    const auto covered = presentingView_.lock();
    if (completed && covered && presentation->shouldRemovePresentersView()) covered->removeFromSuperview();
}

}  // namespace dulm
