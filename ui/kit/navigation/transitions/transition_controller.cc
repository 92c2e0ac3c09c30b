/*
 * Picks the animators for a navigation change and keeps pop gestures attached to the screen that
 * shows. The screen animator is chosen first and remembered, because the header question and the
 * final didShow both depend on it. The interaction question goes to the gestures of the current
 * screen, and the first one that has begun leads the change. Once a new screen shows, the old
 * recognisers go and the remembered transition supplies the next ones.
 */
#include "ui/kit/navigation/transitions/transition_controller.h"

#include "ui/kit/navigation/navigation_controller.h"
#include "ui/kit/navigation/transitions/header_crossfade.h"
#include "ui/kit/navigation/transitions/horizontal_slide.h"

namespace dulm {

/// The gestures of the screen that shows.
class FUETransitionControllerState {
public:
    explicit FUETransitionControllerState(UIViewController& screen) : screen_(weak(&screen)) {}
    bool belongsTo(const UIViewController& screen) const { return screen_.lock().get() == &screen; }

    void addPopRecognizersFromTransition(FUETransition& transition, UINavigationController& navigation) {
        // The old recognisers must go first, as the next line overwrites the list through which
        // they are found.
        removePopRecognizers();
        popGesturesOfTransition_ = transition.interactivePopTransitionGestures();
        for (auto& gesture : popGesturesOfTransition_)
            if (const auto recognizer = gesture->gestureRecognizer(); !screen()->addPopGestureRecognizer(recognizer, *gesture))
                navigation.view()->addGestureRecognizer(recognizer);
        // These are remembered only so that they can lead a pop; removePopRecognizers leaves them
        // alone, since the screen installs them itself.
        popGesturesOfScreen_ = screen()->interactivePopTransitionGesturesForTransition(transition);
        for (auto& gesture : allPopGestures())
            gesture->navigationController = std::dynamic_pointer_cast<FUENavigationController>(strong(&navigation));
    }

    void removePopRecognizers() {
        for (auto& gesture : std::exchange(popGesturesOfTransition_, {})) {
            const auto recognizer = gesture->gestureRecognizer();
            if (screen()->removePopGestureRecognizer(recognizer, *gesture)) continue;
            recognizer->delegate = {};
            if (const auto view = recognizer->view()) view->removeGestureRecognizer(recognizer);
        }
    }

    UITransitionInteractor interactionControllerForAnimationController(const UITransitionAnimator& animator) const {
        const auto transition = std::dynamic_pointer_cast<FUETransition>(animator);
        // On a push the current screen is the one being left, and the push gestures are gathered
        // afresh for this transition. Everything else, including an animator that is no
        // FUETransition, goes to the pop gestures.
        for (auto& gesture : transition && transition->isPush() ? pushGesturesForTransition(*transition) : allPopGestures())
            if (gesture->shouldBeginInteractiveTransition()) return gesture->interactionControllerForAnimationController(animator);
        return nullptr;
    }

private:
    static FUETransitionGestures joined(FUETransitionGestures first, const FUETransitionGestures& second) {
        first.insert(first.end(), second.begin(), second.end());
        return first;
    }
    std::shared_ptr<FUETransitioning> screen() const { return orStandardAnswers<FUETransitioning>(screen_.lock()); }
    FUETransitionGestures allPopGestures() const { return joined(popGesturesOfTransition_, popGesturesOfScreen_); }
    FUETransitionGestures pushGesturesForTransition(FUETransition& transition) const {
        return joined(transition.interactivePushTransitionGestures(), screen()->interactivePushTransitionGesturesForTransition(transition));
    }

    // Weak, so that the gestures don't keep a popped screen alive.
    const std::weak_ptr<UIViewController> screen_;
    FUETransitionGestures popGesturesOfTransition_, popGesturesOfScreen_;
};

FUETransitionController::~FUETransitionController() {
    if (currentState_) currentState_->removePopRecognizers();
}

unsigned FUETransitionController::componentOptionsForTransition(const UITransitionAnimator& animator) {
    const auto transition = std::dynamic_pointer_cast<FUETransition>(animator);
    // A null animator, or one of another kind, counts as moving the screens only.
    return transition ? transition->supportedTransitionComponents() : FUETransitionComponentView;
}

UITransitionAnimator FUETransitionController::navigationControllerAnimationControllerForOperationContext(
    UINavigationController& navigation, UINavigationControllerOperation operation, const Value& operationContext, UIViewController& from,
    UIViewController& to) {
    // Loops over a copy, because a provider that registers another one would otherwise invalidate
    // the iteration.
    for (auto& provider : std::vector(providers_))
        if (auto animator = provider(navigation, from, to, operation, operationContext)) return animatedTransition_ = animator;
    return animatedTransition_ = make<FUETransitionHorizontalSlide>(operation);
}

UITransitionAnimator FUETransitionController::navigationControllerHeaderAnimationControllerForOperation(
    UINavigationController&, UINavigationControllerOperation operation, const Value&, UIViewController*, UIViewController*) {
    // Reads the animator remembered for this change, so the screen question has to come before
    // this one. A transition that covers view and header gets null here and moves the header
    // itself.
    if (componentOptionsForTransition(animatedTransition_) & FUETransitionComponentHeader) return nullptr;
    return make<FUETransitionHeaderCrossfade>(operation);
}

UITransitionInteractor FUETransitionController::navigationControllerInteractionControllerForAnimationController(
    UINavigationController&, const UITransitionAnimator& animator) {
    return currentState_ ? currentState_->interactionControllerForAnimationController(animator) : nullptr;
}

/// A screen that only shows again, as after a presentation over it, keeps its gestures.
void FUETransitionController::navigationControllerDidShowViewController(UINavigationController& navigation, UIViewController& shown, bool) {
    // Cleared whatever follows, so that a later show without animation can't install the gestures
    // of an old transition.
    const auto transition = std::dynamic_pointer_cast<FUETransition>(std::exchange(animatedTransition_, nullptr));
    if (!currentState_ || !currentState_->belongsTo(shown)) {
        if (currentState_) currentState_->removePopRecognizers();
        currentState_ = std::make_shared<FUETransitionControllerState>(shown);
    }
    // At the root there is nothing to pop: going from a to b leaves two screens and b gets
    // gestures, going back leaves one and a gets none.
    if (transition && navigation.viewControllers().size() > 1) currentState_->addPopRecognizersFromTransition(*transition, navigation);
}

}  // namespace dulm
