#pragma once
#include "platform/ui/navigation/navigation_controller.h"
#include "ui/kit/navigation/transitions/transitioning.h"

namespace dulm {

/// What the delegate of a `FUENavigationController` may say beyond the system's questions. The context is what was given with the
/// push or the pop. Null leaves it to the transition controller.
class FUENavigationControllerDelegate : public UINavigationControllerDelegate {
public:
    virtual UITransitionAnimator navigationControllerAnimationControllerForOperationContext(UINavigationController&,
                                                                                            UINavigationControllerOperation,
                                                                                            const Value& /*operationContext*/,
                                                                                            UIViewController& /*from*/,
                                                                                            UIViewController& /*to*/) {
        return nullptr;
    }
    /// Asked for every change, also without animation and while the stack is or gets empty.
    virtual UITransitionAnimator navigationControllerHeaderAnimationControllerForOperation(UINavigationController&,
                                                                                           UINavigationControllerOperation,
                                                                                           const Value& /*operationContext*/,
                                                                                           UIViewController* /*from*/,
                                                                                           UIViewController* /*to*/) {
        return nullptr;
    }
};

class FUETransitionControllerState;

/// Chooses how the screens and headers of a `FUENavigationController` move: by the first provider that has an animator, else by the
/// horizontal slide. The screen that shows gets the pop gestures of the transition that has brought it. Main thread.
class FUETransitionController : public NSObject, public FUENavigationControllerDelegate {
public:
    using Provider = std::function<UITransitionAnimator(UINavigationController&, UIViewController& from, UIViewController& to,
                                                        UINavigationControllerOperation, const Value& operationContext)>;
    ~FUETransitionController() override;
    void registerAnimatedTransitioningProvider(Provider provider) { providers_.push_back(std::move(provider)); }
    static unsigned componentOptionsForTransition(const UITransitionAnimator& animator);

    UITransitionAnimator navigationControllerAnimationControllerForOperationContext(UINavigationController& navigation,
                                                                                    UINavigationControllerOperation operation,
                                                                                    const Value& operationContext, UIViewController& from,
                                                                                    UIViewController& to) override;
    UITransitionAnimator navigationControllerHeaderAnimationControllerForOperation(UINavigationController&,
                                                                                   UINavigationControllerOperation operation, const Value&,
                                                                                   UIViewController*, UIViewController*) override;
    UITransitionInteractor navigationControllerInteractionControllerForAnimationController(UINavigationController&,
                                                                                           const UITransitionAnimator& animator) override;
    void navigationControllerDidShowViewController(UINavigationController& navigation, UIViewController& shown, bool) override;
    void transitionWasCancelled() { animatedTransition_ = nullptr; }

private:
    std::vector<Provider> providers_;
    UITransitionAnimator animatedTransition_;  // of the change that is going on
    std::shared_ptr<FUETransitionControllerState> currentState_;
};

}  // namespace dulm
