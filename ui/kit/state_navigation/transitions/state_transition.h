#pragma once
#include "ui/kit/state_navigation/state.h"

namespace dulm {

class FUEUINavigationStateTransitionDelegate {
public:
    virtual ~FUEUINavigationStateTransitionDelegate() = default;
    virtual void transitionHasCompleted(FUEUINavigationStateTransition& transition) = 0;
};

/// Takes a `FUEUINavigationController` from one state to the next, once. A subclass moves the views. Main thread.
class FUEUINavigationStateTransition : public NSObject {
public:
    using State = std::shared_ptr<FUEUINavigationState>;
    using Transition = std::shared_ptr<FUEUINavigationStateTransition>;
    /// There is no current state before the first push, and no next one after the last pop.
    FUEUINavigationStateTransition(State current, State next, bool isPush, FUEUINavigationController& navigationController);

    const State& currentState() const { return currentState_; }
    const State& nextState() const { return nextState_; }
    bool isPush() const { return isPush_; }

    /// When the views have moved, it calls `finish`.
    virtual void performTransitionAnimated(bool animated) = 0;
    /// The screen that came is told that it is a child now; the one that was popped is one no more.
    virtual void updateControllerHierarchy();
    virtual void notifyControllerDelegateOfPushPopAnimated(bool animated);

    /// One that stands for several steps reports the push or the pop of the last of them.
    void standForLastStep(const FUEUINavigationStateTransition& step);
    bool preCompositeWasPush() const { return preCompositeWasPush_; }

    // What waits for this one. The chain grows at its end.
    void setNextTransition(Transition transition, bool animated);
    const Transition& nextTransition() const { return nextTransition_; }
    bool nextTransitionIsAnimated() const { return nextTransitionIsAnimated_; }

    bool involves(const UIViewController& screen) const;
    std::string description() const override;

protected:
    std::shared_ptr<FUEUINavigationController> navigationController() const { return navigationController_.lock(); }
    void finish(bool animated);  // settles the children, sends the notices, and lets the next transition begin

private:
    const State currentState_, nextState_;
    const bool isPush_;
    const std::weak_ptr<FUEUINavigationController> navigationController_;
    State reportedState_;  // whose screen was pushed or popped
    bool preCompositeWasPush_;
    Transition nextTransition_;
    bool nextTransitionIsAnimated_ = false;
};

template <class T>
FUEUITransitionClass FUEUITransitionClassOf() {
    return [](auto current, auto next, bool isPush, auto& navigation) { return make<T>(current, next, isPush, navigation); };
}

}  // namespace dulm
