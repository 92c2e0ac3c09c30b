/*
 * Carries a transition from its first notice to its last and makes sure that it ends once. start()
 * tells the controllers and hands over to the animator or the interactor; completeTransition(),
 * called by them or from outside, settles the outcome in a fixed order. The two share plan_, whose
 * parts are taken out as they are used, and completed_, which stops whatever comes late. For a
 * transition led by a finger, the stage's layer clock is stopped and set by percent.
 */
#include "platform/ui/presentation/transition_runner.h"

#include "platform/ui/touch_screen.h"

namespace dulm {

void TransitionRunner::didMake() {
    coordinator_->container_ = plan_.container;
    // Without an animator the coordinator stays unanimated and touches aren't held back.
    if (!plan_.animator) return;
    coordinator_->animated_ = true;
    coordinator_->interactive_ = plan_.interactor != nullptr;
    coordinator_->duration_ = plan_.animator->transitionDuration(*this);
    touchesIgnored_ = UITouchScreen::current().ignoreNewTouches();
}

std::shared_ptr<UIViewController> TransitionRunner::viewControllerForKey(UITransitionContextKey key) const {
    return (key == UITransitionContextFromKey ? plan_.from : plan_.to).controller.lock();
}

TransitionRunner::Side TransitionRunner::sideOf(const UIViewController& controller) const {
    // A controller that is on neither side gets empty frames.
    for (const Side& side : {plan_.from, plan_.to})
        if (side.controller.lock().get() == &controller) return side;
    return {};
}

void TransitionRunner::beginAppearance(const Side& side, bool appears) const {
    const auto controller = side.controller.lock();
    if (controller && side.isTold) controller->beginAppearanceTransition(appears, isAnimated());
}

void TransitionRunner::start() {
    if (std::exchange(started_, true)) return;
    // The callbacks may let go of the last other reference to this runner.
    const auto alive = strong(this);
    if (!containerView()) return completeTransition(true);
    beginAppearance(plan_.from, false);
    if (!completed_) beginAppearance(plan_.to, true);  // whoever is told may cut the transition short
    // A copy, because the call may complete or abandon the transition and so empty plan_. The
    // animator is gone then too, and the next line finds completed_ set.
    if (const Job prepare = plan_.prepare; prepare && !completed_) prepare();
    if (!plan_.animator) return completeTransition(true);
    const auto interactor = plan_.interactor;
    if (!interactor) return animate();
    interactor->startInteractiveTransition(alive);
    coordinator_->run();
}

void TransitionRunner::animate() {
    if (const auto animator = plan_.animator) animator->animateTransition(strong(this));
    coordinator_->run();
}

void TransitionRunner::animateWithClockStopped() {
    if (const auto stage = plan_.stage.lock()) clockStoppedAt_ = stage->layer()->currentTime();
    setClock(0, 0);
    CATransaction::begin();
    CATransaction::setAnimationTimingFunction(CAMediaTimingFunction::linear());  // so that the views stay under the finger
    animate();
    CATransaction::commit();
}

void TransitionRunner::setClock(double percent, double speed) {
    const auto stage = plan_.stage.lock();
    if (!stage || !clockStoppedAt_) return;
    const auto around = stage->layer()->superlayer();
    const double now = around ? around->currentTime() : CACurrentMediaTime();
    stage->layer()->setTiming({now, *clockStoppedAt_ + percent * coordinator_->transitionDuration(), speed});
}

/// Animations don't end at their beginning, and a jump to their end would show.
void TransitionRunner::endAtBeginning() {
    const auto alive = strong(this);
    setClock(0, 1);
    if (const auto stage = plan_.stage.lock(); stage && clockStoppedAt_) stage->layer()->endAnimationsEarly();
}

void TransitionRunner::abandon() {
    completed_ = started_ = true;
    touchesIgnored_ = nullptr;
    // plan_ is already empty when the old one is destroyed, so anything its destruction calls
    // finds nothing left to run.
    std::exchange(plan_, {});
}

void TransitionRunner::cancelInteractiveTransition() {
    coordinator_->cancelled_ = true;
    coordinator_->endInteraction();
}

void TransitionRunner::completeTransition(bool didComplete) {
    if (std::exchange(completed_, true)) return;
    const auto alive = strong(this);
    const auto from = plan_.from.controller.lock(), to = plan_.to.controller.lock();
    // Taken out before anyone is called, which also keeps the animator alive for animationEnded()
    // below.
    const auto animator = std::exchange(plan_.animator, nullptr);  // it may hold this context
    const auto interactor = std::exchange(plan_.interactor, nullptr);
    coordinator_->run();
    coordinator_->cancelled_ = !didComplete;
    coordinator_->endInteraction();
    // Back to normal timing, or the stage would stay frozen.
    if (const auto stage = plan_.stage.lock(); stage && std::exchange(clockStoppedAt_, std::nullopt)) stage->layer()->setTiming({});
    touchesIgnored_ = nullptr;

    if (!didComplete) {
        if (const auto takeBack = std::exchange(plan_.takeBack, nullptr)) takeBack();
        // The sides swap roles: the one that was coming now disappears, the other appears again.
        // The loop below ends them in that order too, the leaving one first.
        beginAppearance(plan_.to, false);
        beginAppearance(plan_.from, true);
    }
    if (const auto arrange = std::exchange(plan_.arrange, nullptr)) arrange(didComplete);
    for (const Side& side : {didComplete ? plan_.from : plan_.to, didComplete ? plan_.to : plan_.from})
        if (const auto controller = side.controller.lock(); controller && side.isTold) controller->endAppearanceTransition();
    UIScreen::mainScreen().updateStatusBar();
    if (animator) animator->animationEnded(didComplete);
    if (const auto conclude = std::exchange(plan_.conclude, nullptr)) conclude(didComplete);
    coordinator_->end();
}

void BlockAnimator::animateTransition(const UITransitionContext& context) {
    // Sets the starting positions without animating them.
    UIView::performWithoutAnimation([&] { before_(*context); });
    UIView::animateWithDuration(
        duration_, 0, options_, [&] { changes_(*context); },
        [context](bool) { context->completeTransition(!context->transitionWasCancelled()); });
}

}  // namespace dulm
