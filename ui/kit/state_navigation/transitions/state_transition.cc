/*
 * Sees one push or pop through to its end: the children are settled, the controller hears which
 * screen went or came, and after that the transition is declared complete. The controller is held
 * weakly and locked again for each step, so once it has gone the steps do nothing. Transitions
 * that wait form a linked list, each holding the one after it.
 */
#include "ui/kit/state_navigation/transitions/state_transition.h"

#include "platform/base/format.h"
#include "ui/kit/core/kit_functions.h"
#include "ui/kit/state_navigation/navigation_controller.h"

namespace dulm {

// The parameters have been moved from when `reportedState_` is set, so it reads the members, which
// are declared and thus initialized before it.
FUEUINavigationStateTransition::FUEUINavigationStateTransition(State current, State next, bool isPush,
                                                               FUEUINavigationController& navigation)
    : currentState_(std::move(current)),
      nextState_(std::move(next)),
      isPush_(isPush),
      navigationController_(weak(&navigation)),
      reportedState_(isPush ? nextState_ : currentState_),
      preCompositeWasPush_(isPush) {}

void FUEUINavigationStateTransition::standForLastStep(const FUEUINavigationStateTransition& step) {
    // Takes what the step reports, not its states, so a step that itself stands for others passes
    // on their last one.
    preCompositeWasPush_ = step.preCompositeWasPush_;
    reportedState_ = step.reportedState_;
}

void FUEUINavigationStateTransition::setNextTransition(Transition transition, bool animated) {
    // Hands the newcomer down to the end of the chain; the flag is stored with the transition just
    // before it.
    if (nextTransition_) return nextTransition_->setNextTransition(std::move(transition), animated);
    nextTransition_ = std::move(transition);
    nextTransitionIsAnimated_ = animated;
}

bool FUEUINavigationStateTransition::involves(const UIViewController& screen) const {
    for (const auto& state : {currentState_, nextState_}) {
        if (!state) continue;
        for (const auto& wrapper : {state->initiatingControllerWrapper, state->viewControllerWrapper, state->headerControllerWrapper})
            if (wrapper && wrapper->viewController().get() == &screen) return true;
    }
    return false;
}

void FUEUINavigationStateTransition::updateControllerHierarchy() {
    const auto navigation = navigationController();
    if (!navigation) return;
    // A screen that has left the stack in the meantime must not be told that it has a parent.
    if (const auto came = nextState_ ? nextState_->initiatingController() : nullptr; came && navigation->isOnStack(*came))
        came->didMoveToParentViewController(navigation.get());
    navigation->removePoppedChildren(this);
}

void FUEUINavigationStateTransition::notifyControllerDelegateOfPushPopAnimated(bool animated) {
    const auto navigation = navigationController();
    if (!navigation || !reportedState_) return;
    if (preCompositeWasPush_)
        navigation->didPushController(reportedState_->initiatingController(), animated);
    else
        navigation->didPopController(reportedState_->initiatingController(), animated);
}

void FUEUINavigationStateTransition::finish(bool animated) {
    // The calls below may drop the last other reference to this transition, and it is still used
    // after them.
    const auto alive = strong(this);
    updateControllerHierarchy();
    notifyControllerDelegateOfPushPopAnimated(animated);
    if (const auto navigation = navigationController()) navigation->transitionHasCompleted(*this);
}

std::string FUEUINavigationStateTransition::description() const {
    return format("<%@: %p> {\n  currentState: %@,\n  nextState: %@,\n  isPush: %@,\n}", isa(), this,
                  FUEMultilineDescription(currentState_), FUEMultilineDescription(nextState_), isPush_ ? "YES" : "NO");
}

}  // namespace dulm
