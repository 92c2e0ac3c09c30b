/*
 * Slides the upper screen and its header sideways by a transform, while a black view between the
 * two screens fades in or out. Push and pop share one function and differ in which end state comes
 * first. The gesture starts a pop when the finger begins, receives the animator of that pop when
 * asked for an interactor, passes it the finger's progress, and at the end finishes or cancels it.
 */
#include "ui/kit/navigation/transitions/horizontal_slide.h"

#include "ui/kit/navigation/navigation_controller.h"

namespace dulm {

constexpr double slideShadowAlpha = 0.7;
constexpr double swipeFinishesFromSpeed = 100, swipeCancelsBelowSpeed = -300;  // points a second, away from the edge
constexpr double swipeFinishesFromPercent = 0.3;

static bool slidesFromTheLeft() { return FUEIsRunningiOS9OrLater() && FUEIsRTLLayout(); }

FUETransitionGestures FUETransitionHorizontalSlide::interactivePopTransitionGestures() {
    return {make<FUETransitionGestureHorizontalSlide>()};
}

void FUETransitionHorizontalSlide::prepareTransition() {
    // Has to come first: it makes the wrappers that are ordered and moved below.
    FUETransition::prepareTransition();
    UIView& container = *containerView();
    // The header goes to the back first and the view after it, so the view ends up behind its
    // header. With the shadow, the order from back to front is lower view, lower header, shadow,
    // upper view, upper header.
    for (const auto& wrapper : {stationary().wrapperHeaderView, stationary().wrapperView})
        if (wrapper) container.sendSubviewToBack(wrapper);
    shadowView_->setFrame(container.bounds());
    shadowView_->autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleHeight;
    shadowView_->setBackgroundColor(UIColor::blackColor());
    container.insertSubviewBelow(shadowView_, sliding().wrapperView.get());
    // The start of the run: a pop begins with the upper screen in place, a push with it outside.
    // performTransition sets the opposite.
    showUpperScreen(isPop());
}

void FUETransitionHorizontalSlide::showUpperScreen(bool shown) {
    // In a container 320 wide the upper screen waits at 320, or at -320 where it comes from the
    // left.
    const double offscreen = containerView()->bounds().width * (slidesFromTheLeft() ? -1 : 1);
    for (const auto& wrapper : {sliding().wrapperHeaderView, sliding().wrapperView})
        if (wrapper) wrapper->setTransform(CGAffineTransform::translation(shown ? 0 : offscreen, 0));
    shadowView_->setAlpha(shown ? slideShadowAlpha : 0);
}

void FUETransitionHorizontalSlide::transitionDidComplete(bool completed) {
    // The base knows nothing of the shadow, so it has to be taken out here.
    shadowView_->removeFromSuperview();
    FUETransition::transitionDidComplete(completed);
}

// The swipe

void FUETransitionGestureHorizontalSlide::didMake() {
    NSObject::didMake();
    // The edge is the one from which the upper screen slid in, seen from the lower one's side: the
    // finger pushes it back the way it came.
    recognizer_->edges = slidesFromTheLeft() ? UIRectEdgeRight : UIRectEdgeLeft;
    recognizer_->delegate = weak(this);
    recognizer_->addTarget({this, &FUETransitionGestureHorizontalSlide::handleEdgePan});
}

/// Not during a transition: its pop would wait for the end of that, and then run without the finger.
bool FUETransitionGestureHorizontalSlide::gestureRecognizerShouldBegin(UIGestureRecognizer&) {
    const auto navigation = navigationController.lock();
    if (!navigation) return true;
    // With fewer than two screens there is nothing to pop.
    if (navigation->shouldQueueTransition() || navigation->viewControllers().size() < 2) return false;
    return !navigation->topViewController()->navigationItem()->hidesBackButton;
}

// Makes the pan of a scroll view wait until the swipe has failed; otherwise the content could
// scroll and take the finger away.
bool FUETransitionGestureHorizontalSlide::gestureRecognizerShouldBeRequiredToFailBy(UIGestureRecognizer&, UIGestureRecognizer& other) {
    return dynamic_cast<UIPanGestureRecognizer*>(&other) && std::dynamic_pointer_cast<UIScrollView>(other.view());
}

UITransitionInteractor FUETransitionGestureHorizontalSlide::interactionControllerForAnimationController(
    const UITransitionAnimator& animator) {
    // Another kind of animator gives null, so its pop runs without the finger, and slide_ stays
    // empty.
    const auto slide = std::dynamic_pointer_cast<FUETransitionHorizontalSlide>(animator);
    if (slide) slide_ = slide;
    return slide;
}

void FUETransitionGestureHorizontalSlide::handleEdgePan() {
    const UIGestureRecognizerState state = recognizer_->state();
    if (state == UIGestureRecognizerStateBegan) {
        // The recognizer is still in its began state during this call, which is what
        // shouldBeginInteractiveTransition looks for.
        if (const auto navigation = navigationController.lock()) navigation->popViewControllerAnimated(true, operationContext);
    } else if (state == UIGestureRecognizerStateChanged && slide_) {
        const auto view = recognizer_->view();
        const double way = std::abs(recognizer_->translationInView(view.get()).x);
        // A way of 80 in a view 320 wide gives 0.25. The lower bound of 1 avoids a division by
        // zero, the upper one keeps progress from passing the end.
        slide_->updateInteractiveTransition(std::min(way / std::max(view->bounds().width, 1.0), 1.0));
    } else if (const auto slide = std::exchange(slide_, nullptr)) {
        // A recognizer that was cancelled or failed cancels the pop, however far the finger had
        // come.
        if (state == UIGestureRecognizerStateEnded && shouldFinish(slide->percentComplete()))
            slide->finishInteractiveTransition();
        else
            slide->cancelInteractiveTransition();
    }
}

bool FUETransitionGestureHorizontalSlide::shouldFinish(double percent) const {
    const double rightwards = recognizer_->velocityInView(recognizer_->view().get()).x;
    // From the right edge the finger moves left, so the sign is turned to make speed positive away
    // from the edge.
    const double speed = recognizer_->edges == UIRectEdgeRight ? -rightwards : rightwards;
    // A flick at 150 finishes even at 5 percent. At rest, 35 percent finishes and 20 percent
    // cancels. Moving back at -400 cancels even at 90 percent.
    return speed >= swipeFinishesFromSpeed || (speed >= swipeCancelsBelowSpeed && percent >= swipeFinishesFromPercent);
}

}  // namespace dulm
