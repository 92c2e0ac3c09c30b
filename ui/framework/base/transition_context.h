/*
 * Wraps a transition's context so that an animator can ask for controllers, views and frames by
 * plain methods. The wrapper adds no state but the context: the accessors ask it anew, and the
 * frame methods first look up the controller and then ask for that controller's frame.
 */
#pragma once
#include "platform/base/format.h"
#include "platform/ui/view_controller.h"

namespace dulm {

/// Spares an animator the keys of its transition's context. Main thread.
class JEUViewControllerContextTransitioningWrapper : public NSObject {
public:
    explicit JEUViewControllerContextTransitioningWrapper(UITransitionContext context) : mainContext(std::move(context)) {}
    static auto wrapperWithContext(UITransitionContext context) {
        return make<JEUViewControllerContextTransitioningWrapper>(std::move(context));
    }
    const UITransitionContext mainContext;

    std::shared_ptr<UIViewController> fromController() const { return mainContext->viewControllerForKey(UITransitionContextFromKey); }
    std::shared_ptr<UIViewController> toController() const { return mainContext->viewControllerForKey(UITransitionContextToKey); }
    /// Whichever of the two is a T; the one that goes, if both are.
    template <class T>
    std::shared_ptr<T> viewControllerForClass() const {
        // The cast gives null both for a missing controller and for one of another class, so
        // either case goes on to the other controller. The result is null if neither is a T.
        const auto from = std::dynamic_pointer_cast<T>(fromController());
        return from ? from : std::dynamic_pointer_cast<T>(toController());
    }

    std::shared_ptr<UIView> containerView() const { return mainContext->containerView(); }
    // The views are asked for by key and not taken from the controllers, so they are whatever the
    // context names for the transition.
    std::shared_ptr<UIView> fromView() const { return mainContext->viewForKey(UITransitionContextFromKey); }
    std::shared_ptr<UIView> toView() const { return mainContext->viewForKey(UITransitionContextToKey); }
    CGRect initialFromViewFrame() const { return initialFrameOf(fromController()); }
    CGRect finalFromViewFrame() const { return finalFrameOf(fromController()); }
    CGRect initialToViewFrame() const { return initialFrameOf(toController()); }
    CGRect finalToViewFrame() const { return finalFrameOf(toController()); }

    std::string description() const override {
        return format("<%@: %p, fromController:%@, toController: %@>", isa(), this, fromController(), toController());
    }

private:
    using Controller = std::shared_ptr<UIViewController>;
    // With no controller for the key there is nothing to dereference, and the frame is a default
    // CGRect.
    CGRect initialFrameOf(const Controller& one) const { return one ? mainContext->initialFrameForViewController(*one) : CGRect(); }
    CGRect finalFrameOf(const Controller& one) const { return one ? mainContext->finalFrameForViewController(*one) : CGRect(); }
};

}  // namespace dulm
