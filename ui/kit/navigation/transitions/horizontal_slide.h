#pragma once
#include "ui/kit/navigation/transitions/transition.h"

namespace dulm {

/// The standard push and pop: the upper screen slides in from the side with its header, or out again, and the lower one lies in its
/// shadow. The screen that it brings can be swiped away. Main thread.
class FUETransitionHorizontalSlide : public FUETransition {
public:
    explicit FUETransitionHorizontalSlide(UINavigationControllerOperation operation)
        : FUETransition(FUETransitionComponentView | FUETransitionComponentHeader, operation) {}
    FUETransitionGestures interactivePopTransitionGestures() override;

protected:
    void prepareTransition() override;
    void performTransition() override { showUpperScreen(!isPop()); }
    void transitionDidComplete(bool completed) override;
    bool shouldFilterTransitioningViewKey(const std::string&) override { return true; }

private:
    const Side& sliding() const { return isPop() ? source() : destination(); }
    const Side& stationary() const { return isPop() ? destination() : source(); }
    void showUpperScreen(bool shown);
    const std::shared_ptr<UIView> shadowView_ = make<UIView>();
};

/// Pops after a finger that comes from the edge of the screen.
class FUETransitionGestureHorizontalSlide : public NSObject, public FUETransitionGesture {
public:
    static constexpr const char* operationContext = "transitionGestureHorizontalSlideOperationContext";  // of its pops

    bool shouldBeginInteractiveTransition() override { return recognizer_->state() == UIGestureRecognizerStateBegan; }
    UITransitionInteractor interactionControllerForAnimationController(const UITransitionAnimator& animator) override;
    std::shared_ptr<UIGestureRecognizer> gestureRecognizer() override { return recognizer_; }
    bool gestureRecognizerShouldBegin(UIGestureRecognizer&) override;
    bool gestureRecognizerShouldBeRequiredToFailBy(UIGestureRecognizer&, UIGestureRecognizer& other) override;

protected:
    void didMake() override;

private:
    void handleEdgePan();
    bool shouldFinish(double percent) const;
    const std::shared_ptr<UIScreenEdgePanGestureRecognizer> recognizer_ = make<UIScreenEdgePanGestureRecognizer>();
    std::shared_ptr<FUETransitionHorizontalSlide> slide_;  // while the finger leads it
};

}  // namespace dulm
