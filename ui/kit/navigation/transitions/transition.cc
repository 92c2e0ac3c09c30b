/*
 * Carries one transition from its context to the final cleanup. The context is unpacked into a
 * source and a destination side, the start is prepared without animation, and the changes then run
 * animated, at once, or under a finger. Completing the context leads to animationEnded, which
 * unwraps the views, removes the side that lost, tells the participants and clears the fields. The
 * sides, the context and the view states are valid between those two points, and a null context
 * means that no run is under way.
 */
#include "ui/kit/navigation/transitions/transition.h"

#include "ui/kit/navigation/navigation_controller.h"

namespace dulm {

// One run

void FUETransition::animateTransition(const UITransitionContext& context) {
    // Without animation the run completes inside this call, and whoever holds the animator may let
    // it go then.
    const auto alive = strong(this);
    setConveniencePropertiesFromContext(context);
    internalPrepareTransition();
    const auto changes = [&] {
        performTransition();
        performTransitioningViewsTransition();
        notifyTransitioningViewsPerformTransition();
    };
    // Holds the context weakly, so a late call after it has gone does nothing. Whether the run was
    // cancelled is asked at that moment, since the finger may decide long after this is set up.
    const auto complete = [weakContext = std::weak_ptr(context)](bool = true) {
        if (const auto running = weakContext.lock()) running->completeTransition(!running->transitionWasCancelled());
    };
    // The end state is applied directly, and the context completes before this method returns.
    if (!context->isAnimated()) {
        UIView::performWithoutAnimation(changes);
        return complete();
    }
    const double duration = transitionDuration(*context);
    const bool isInteractive = context->isInteractive();
    // Gives the duration and timing to layer animations that are added inside it too. With a
    // finger the timing is linear, so that the views keep pace with it.
    CATransaction::begin();
    CATransaction::setAnimationDuration(duration);
    if (isInteractive)
        CATransaction::setAnimationTimingFunction(CAMediaTimingFunction::linear());
    else
        CATransaction::setCompletionBlock(complete);
    UIView::animateKeyframesWithDuration(duration, 0, 0, changes, isInteractive ? UIView::Completion(complete) : nullptr);
    CATransaction::commit();
}

void FUETransition::animationEnded(bool completed) {
    const auto alive = strong(this);
    // When another transition leads this one, the end belongs to it, and the cleanup below happens
    // there.
    if (const auto leader = std::dynamic_pointer_cast<FUETransition>(associatedInteractiveTransition))
        return leader->animationEnded(completed);
    if (!context_) return;  // cut short before it began
    transitionDidComplete(completed);
    // The container may have changed its size since the preparation, for instance when the phone
    // was turned.
    layoutDestinationHeaderView();
    reparentOrRemoveIncomingTransitioningViews(completed);
    notifySide(source_, &FUETransitioning::transitionDidRemoveTransitioningView);
    notifySide(destination_, &FUETransitioning::transitionDidAddTransitioningView);
    notifyTransitioningViewsTransitionDidComplete(completed);
    notifyParticipants(&FUETransitioning::didEndTransition);
    // Last, because the notices above still read the sides and the view states.
    clearConvenienceProperties();
}

void FUETransition::setConveniencePropertiesFromContext(const UITransitionContext& context) {
    context_ = context;
    containerView_ = context->containerView();
    source_ = {.controller = context->viewControllerForKey(UITransitionContextFromKey)};
    destination_ = {.controller = context->viewControllerForKey(UITransitionContextToKey)};
    // The destination is asked first; the source helps out when the destination is missing or
    // stands in no navigation controller.
    auto navigation = destination_.controller ? FUENavigationController::around(*destination_.controller) : nullptr;
    if (!navigation && source_.controller) navigation = FUENavigationController::around(*source_.controller);
    navigationController_ = navigation;

    for (Side* side : {&source_, &destination_}) {
        // The screen's own style goes before that of the navigation controller.
        if (side->controller) side->style = fue_customization(*side->controller)->navigationStyle();
        if (!side->style && navigation) side->style = navigation->navigationStyle();
    }
    if (isViewTransition()) {
        source_.view = context->viewForKey(UITransitionContextFromKey);
        destination_.view = context->viewForKey(UITransitionContextToKey);
    }
    // Headers are filled in only with a navigation controller, so a side with a header has had the
    // fallback style above.
    if (!isHeaderTransition() || !navigation) return;
    if (source_.controller) source_.headerView = navigation->outgoingHeaderViewForViewController(*source_.controller);
    if (destination_.controller) destination_.headerView = navigation->headerViewForViewController(*destination_.controller);
}

// Lets go of the screens and views, which the sides hold strongly, and leaves context_ null for
// animationEnded and duration.
void FUETransition::clearConvenienceProperties() {
    context_ = nullptr;
    navigationController_ = {};
    containerView_ = nullptr;
    source_ = destination_ = {};
    states_.clear();
}

void FUETransition::internalPrepareTransition() {
    // The starting positions must take effect at once, even if the caller is inside an animation.
    // The destination is framed and laid out by prepareTransition before the states of the
    // travelling views are loaded.
    UIView::performWithoutAnimation([&] {
        notifyParticipants(&FUETransitioning::willBeginTransition);
        prepareTransition();
        loadTransitioningViewStates();
        reparentOutgoingTransitioningViews();
        prepareTransitioningViews();
        notifyTransitioningViewsPrepareTransition();
        notifySide(destination_, &FUETransitioning::transitionWillAddTransitioningView);
        notifySide(source_, &FUETransitioning::transitionWillRemoveTransitioningView);
    });
}

FUETransition::Participants FUETransition::participantsOf(const Side& side) {
    Participants participants{std::dynamic_pointer_cast<FUETransitioning>(side.controller),
                              std::dynamic_pointer_cast<FUETransitioning>(side.headerView)};
    // The casts give null for a missing screen or header, and for one that doesn't take part;
    // those drop out here.
    std::erase(participants, nullptr);
    return participants;
}

// The source side hears it first. Both sides are given the destination's controller, which may be
// null.
void FUETransition::notifyParticipants(void (FUETransitioning::*notice)(FUETransition&, UIViewController*)) {
    for (const Side* side : {&source_, &destination_})
        for (auto& participant : participantsOf(*side)) (participant.get()->*notice)(*this, destination_.controller.get());
}

// The views

void FUETransition::prepareTransition() {
    if (const auto& view = destination_.view) {
        view->setFrame(destinationViewFinalFrame());
        view->layoutIfNeeded();
    }
    layoutDestinationHeaderView();
    // The view goes in before the header, so the header lies over it. With wrappers, both move on
    // into those.
    for (const auto& view : {destination_.view, destination_.headerView})
        if (view) containerView_->addSubview(view);
    if (useWrapperViews) wrapTransitionViews();
}

void FUETransition::transitionDidComplete(bool completed) {
    // Before the removal, so that the views are out of their wrappers when the losing side goes:
    // the source after a completed run, the destination after a cancelled one.
    if (useWrapperViews) unwrapTransitionViews();
    const Side& lost = completed ? source_ : destination_;
    for (const auto& view : {lost.headerView, lost.view})
        if (view) view->removeFromSuperview();
}

CGRect FUETransition::destinationViewFinalFrame() const {
    const CGRect frame = context_->finalFrameForViewController(*destination_.controller);
    // A context that names no final frame gives an empty one; the view then fills the container.
    return frame.isEmpty() ? containerView_->bounds() : frame;
}

/// A header that has shown before keeps the height to which it has shrunk.
CGRect FUETransition::destinationHeaderFrontFinalBounds() const {
    const CGRect own = destination_.headerView->bounds();
    // In a container 320 wide, a header of 300 by 64 becomes 320 by 64. An empty one takes the
    // maximum height of its style.
    return {own.x, own.y, containerView_->bounds().width, own.isEmpty() ? destination_.style->computedHeaderMaximumHeight() : own.height};
}

void FUETransition::layoutDestinationHeaderView() {
    const auto& header = destination_.headerView;
    if (!header) return;
    const CGRect bounds = destinationHeaderFrontFinalBounds();
    // Has to be read before the new bounds are set, as they would hide that the header was empty.
    // A new header with bounds 120 high from 0 gets its middle at 60; one that was laid out before
    // keeps its own.
    const double middle = header->bounds().isEmpty() ? bounds.center().y : header->center().y;  // a flexible one may have gone up
    header->setBounds(bounds);
    header->setCenter({bounds.center().x, middle});
    header->layoutIfNeeded();
}

/// The wrappers stretch with the container, for the phone may be turned meanwhile.
void FUETransition::wrapTransitionViews() {
    // Each wrapper is added on top, so two separate loops put both headers above both views.
    for (Side* side : {&source_, &destination_})
        side->wrapperView = wrapperViewWithView(side->view, UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleHeight);
    for (Side* side : {&source_, &destination_})
        side->wrapperHeaderView = wrapperViewWithView(side->headerView, UIViewAutoresizingFlexibleWidth);
}

// The order matters: the navigation controller gets to take the headers back while they are still
// wrapped. The last step then leaves a header alone if it has moved elsewhere, and just removes
// its wrapper.
void FUETransition::unwrapTransitionViews() {
    for (Side* side : {&source_, &destination_}) unwrapView(side->view, side->wrapperView);
    if (const auto navigation = navigationController(); navigation && isHeaderTransition())
        for (const Side* side : {&source_, &destination_})
            if (side->controller) navigation->reparentHeaderForViewControllerIfNeeded(*side->controller);
    for (Side* side : {&source_, &destination_}) unwrapView(side->headerView, side->wrapperHeaderView);
}

/// The wrapper has the container's coordinates inside, so the view keeps its frame, and its owner may go on changing that.
std::shared_ptr<UIView> FUETransition::wrapperViewWithView(const std::shared_ptr<UIView>& view, unsigned autoresizingMask) {
    if (!view) return nullptr;
    const CGSize size = view->bounds().size();
    // Worked out from center and bounds, because a frame is not reliable under a transform. A view
    // of 100 by 40 with its center at (70, 50) gives an origin of (20, 30). The wrapper's bounds
    // start there too, so (70, 50) inside it is the same point as in the container.
    const CGRect place({view->center().x - size.width / 2, view->center().y - size.height / 2}, size);
    auto wrapper = make<UIView>(place);
    wrapper->setBounds(place);
    wrapper->autoresizingMask = autoresizingMask;
    containerView_->addSubview(wrapper);
    wrapper->addSubview(view);
    return wrapper;
}

void FUETransition::unwrapView(const std::shared_ptr<UIView>& view, std::shared_ptr<UIView>& wrapper) {
    if (!wrapper) return;
    // Put directly above its wrapper, the view keeps its place among the others. One that has
    // already been moved to another parent stays there.
    if (view->superview() == wrapper) containerView_->insertSubviewAbove(view, wrapper.get());
    std::exchange(wrapper, nullptr)->removeFromSuperview();
}

// Led by a finger

using PercentDriven = UIPercentDrivenInteractiveTransition;

void FUETransition::startInteractiveTransition(const UITransitionContext& context) {
    setConveniencePropertiesFromContext(context);
    // The percent-driven base goes on to start the animation, which does the preparation. Without
    // it the preparation is done here, and the subclass moves the views itself.
    if (usePercentDrivenInteractiveTransition)
        PercentDriven::startInteractiveTransition(context);
    else
        internalPrepareTransition();
}

// Does nothing when a subclass leads the run, and neither do finish and cancel: it has to override
// them to react.
void FUETransition::updateInteractiveTransition(double percentComplete) {
    if (usePercentDrivenInteractiveTransition) PercentDriven::updateInteractiveTransition(percentComplete);
}

void FUETransition::finishInteractiveTransition() {
    if (usePercentDrivenInteractiveTransition) PercentDriven::finishInteractiveTransition();
}

void FUETransition::cancelInteractiveTransition() {
    if (usePercentDrivenInteractiveTransition) PercentDriven::cancelInteractiveTransition();
}

double FUETransition::duration() const {
    if (usePercentDrivenInteractiveTransition) return PercentDriven::duration();
    // The cast is needed because transitionDuration isn't const. Outside a run there is no context
    // to ask, so the standard 0.3 seconds are given.
    return context_ ? const_cast<FUETransition*>(this)->transitionDuration(*context_) : standardDuration;
}

// Fixed values when the percent-driven base isn't used: a subclass that leads the run overrides
// these to report its real progress and speed.
double FUETransition::percentComplete() const { return usePercentDrivenInteractiveTransition ? PercentDriven::percentComplete() : 0; }
double FUETransition::completionSpeed() const { return usePercentDrivenInteractiveTransition ? PercentDriven::completionSpeed() : 1; }

}  // namespace dulm
