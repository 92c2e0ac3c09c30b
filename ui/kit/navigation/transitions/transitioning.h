#pragma once
#include "platform/ui/gesture_recognizer.h"
#include "platform/ui/view_controller.h"

// How screens, headers and their views take part in a `FUETransition`. Main thread.
//
// A view can glide from one screen to the next: both sides name it by the same key, the side that leaves lends it, and a copy
// of it moves to where the other side says.

namespace dulm {

class FUENavigationController;
class FUETransition;

/// Starts a push or a pop, and leads it after the finger.
class FUETransitionGesture : public UIGestureRecognizerDelegate {
public:
    virtual bool shouldBeginInteractiveTransition() = 0;  // it has just begun, so the change is its own
    virtual UITransitionInteractor interactionControllerForAnimationController(const UITransitionAnimator& animator) = 0;
    virtual std::shared_ptr<UIGestureRecognizer> gestureRecognizer() = 0;
    std::weak_ptr<FUENavigationController> navigationController;
};
using FUETransitionGestures = std::vector<std::shared_ptr<FUETransitionGesture>>;

/// Where a copy ends.
struct FUETransitioningViewLayout {
    std::shared_ptr<UIView> superview;
    CGRect bounds;
    CGPoint center;               // in that superview
    CGAffineTransform transform;  // only for a transition that applies it itself
};

/// A view that can be lent.
class FUETransitioningViewCopying {
public:
    virtual ~FUETransitioningViewCopying() = default;
    virtual std::shared_ptr<UIView> transitioningCopy() = 0;  // with its looks and its frame
    virtual void transitionDidStartForCopiedTransitioningView(FUETransition&, UIView& /*copy*/) {}
    virtual void transitionDidCompleteForCopiedTransitioningView(FUETransition&, bool /*completed*/, UIView& /*copy*/) {}
};

/// A copy that wants to know how its journey goes.
class FUETransitioningView {
public:
    virtual ~FUETransitioningView() = default;
    virtual std::optional<std::string> transitioningViewKey() const { return {}; }
    virtual void prepareTransition(FUETransition&) {}
    virtual void performTransition(FUETransition&) {}  // inside the animation
    virtual void transitionDidComplete(FUETransition&, bool /*completed*/) {}
};

/// The least of such copies: it says in the log that it moves.
class FUEDefaultTransitioningView : public UIView, public FUETransitioningView {
public:
    using UIView::UIView;
    void performTransition(FUETransition&) override;
};

struct FUETransitioningViewState {
    std::string key;
    std::shared_ptr<UIView> originalView, transitioningView;
    FUETransitioningViewLayout destinationLayout;
};

/// A screen or a header that takes part. Where a screen and its header name the same key, the header's counts.
class FUETransitioning {
public:
    using Keys = std::vector<std::string>;
    virtual ~FUETransitioning() = default;
    virtual void willBeginTransition(FUETransition&, UIViewController* /*to*/) {}
    virtual void didEndTransition(FUETransition&, UIViewController* /*to*/) {}

    // The side that leaves
    virtual Keys outgoingTransitioningViewKeysForTransition(FUETransition&) { return {}; }
    /// A `FUETransitioningViewCopying`; any other view stays where it is.
    virtual std::shared_ptr<UIView> outgoingTransitioningViewForKey(const std::string& /*key*/, FUETransition&) { return nullptr; }
    virtual void transitionWillRemoveTransitioningView(FUETransition&, UIView& /*copy*/, const std::string& /*key*/) {}
    virtual void transitionDidRemoveTransitioningView(FUETransition&, UIView& /*copy*/, const std::string& /*key*/) {}

    // The side that comes
    virtual Keys incomingTransitioningViewKeysForTransition(FUETransition&) { return {}; }
    virtual std::optional<FUETransitioningViewLayout> incomingTransitioningViewLayoutForKey(const std::string& /*key*/, FUETransition&,
                                                                                            UIView& /*copy*/,
                                                                                            const CGRect& /*containerBounds*/) {
        return {};
    }
    virtual void transitionWillAddTransitioningView(FUETransition&, UIView& /*copy*/, const std::string& /*key*/) {}
    virtual void transitionDidAddTransitioningView(FUETransition&, UIView& /*copy*/, const std::string& /*key*/) {}
    /// Whether the copy stays where it has arrived.
    virtual bool transitionShouldReparentTransitioningView(FUETransition&, UIView& /*copy*/, const std::string& /*key*/) { return false; }

    // Gestures of a screen. False leaves it to the navigation controller, which takes its own view.
    virtual bool addPopGestureRecognizer(const std::shared_ptr<UIGestureRecognizer>&, FUETransitionGesture&) { return false; }
    virtual bool removePopGestureRecognizer(const std::shared_ptr<UIGestureRecognizer>&, FUETransitionGesture&) { return false; }
    // More of them, whose recognisers the screen installs itself.
    virtual FUETransitionGestures interactivePushTransitionGesturesForTransition(FUETransition&) { return {}; }
    virtual FUETransitionGestures interactivePopTransitionGesturesForTransition(FUETransition&) { return {}; }
};

}  // namespace dulm
