/*
 * Moves the navigation controller's view from one state to the next. The constructor settles the
 * two states and the duration, and performTransitionAnimated then runs three stages in a fixed
 * order: prepare, change, complete. Preparing adds the coming views and puts everything at part 0,
 * the changes take it to part 1, and completing tells the screens and removes what has left.
 * Choices made while preparing, such as who swaps the content and who animates the header, are
 * kept in members that the later stages read, so no stage can run alone.
 */
#include "ui/kit/state_navigation/transitions/default_transition.h"

#include "ui/kit/state_navigation/navigation_controller.h"

namespace dulm {

// A missing state is replaced by an empty one on the same container, so the other methods can
// dereference from_ and to_ without asking. Where it matters whether a state is real, they ask
// currentState() and nextState() instead. The duration comes from topState(), which reads from_
// and to_, so those must stay declared before transitionDuration_.
FUEUINavigationDefaultStateTransition::FUEUINavigationDefaultStateTransition(State current, State next, bool isPush,
                                                                             FUEUINavigationController& navigation)
    : FUEUINavigationStateTransition(current, next, isPush, navigation),
      container_(navigation.view()),
      from_(current ? current : make<FUEUINavigationState>(container_)),
      to_(next ? next : make<FUEUINavigationState>(container_)),
      transitionDuration_(FUEUINavigationState::answersOf(topState().viewControllerWrapper)->transitionDuration()) {
    // Both states may hold the same wrapper, so it is pointed at the coming state already here,
    // before anything is performed.
    for (const auto& wrapper : {to_->viewControllerWrapper, to_->headerControllerWrapper, to_->footerControllerWrapper})
        if (wrapper) wrapper->stateDelegate = to_;
}

void FUEUINavigationDefaultStateTransition::performTransitionAnimated(bool animated) {
    // Without animation, finished(true) runs finish() inside this very call. This reference keeps
    // the object alive until the call returns, even if its owner lets go then.
    const auto alive = strong(this);
    const auto navigation = navigationController();
    if (!navigation) return;
    // Comes before preparing, because applyOrientation() reads the screen's orientation there.
    UIScreen::mainScreen().updateOrientation();
    prepareTransitionAnimated(animated);

    // The changes capture plain this, while the completion is bound weakly: it may run long after
    // this call has returned.
    const auto changes = [this] { animateChanges(); };
    const UIView::Completion finished = weakly(this, [this, animated](bool) { didCompleteTransitionAnimated(animated); });
    // Set by bringContentIn() during the preparation, and only if both controllers exist and the
    // move is animated.
    if (platformSwapsContent_) {
        const unsigned options = handingOver_->animationOptionsForTransitionToHeaderView(to_->headerView().get(), isPush());
        navigation->transitionFromViewController(from_->contentController(), to_->contentController(), transitionDuration_, options,
                                                 changes, finished);
    } else if (animated) {
        UIView::animateWithDuration(transitionDuration_, changes, finished);
    } else {
        // Both run at once here: the views jump from part 0 to part 1 and the clean-up follows
        // directly.
        changes();
        finished(true);
    }
}

// ---- Before

void FUEUINavigationDefaultStateTransition::prepareTransitionAnimated(bool animated) {
    // First of all, since the steps below ask the next state for its header, content and overlays.
    to_->loadViews();
    applyOrientation();
    willTransitionAnimated(animated);
    // Worked out once, as the two directions use it at different points: a push here, before the
    // views are set up, and a pop at the very end of the preparation.
    const bool isStatusBarStyleChanging = from_->statusBarStyle() != to_->statusBarStyle();
    if (isStatusBarStyleChanging && isPush()) to_->statusBarStyleDidChange();

    // Must be known before tween(0), which leaves out its own cross-fade of the headers when this
    // is set. If it isn't set, handingOver_ stays the plain object it was created as, so it can be
    // called without a check.
    allowsCustomHeaderTransition_ = headerAnimatesItself();
    if (allowsCustomHeaderTransition_) handingOver_ = orStandardAnswers<FUEUINavigationHeaderViewTransition>(from_->headerView());
    headerContainerView_ = handingOver_->containerViewForTransitionToHeaderView(to_->headerView().get());
    if (headerContainerView_) headerContainerView_->setFrame(from_->headerView()->frame());

    prepareContent();
    if (isViewChanging()) bringContentIn(animated);
    if (onlyViewportChanges())
        fue_answersOf(from_->contentController())->viewportWillChangeAnimated(animated, from_->viewport(), to_->viewport());
    if (currentState() && nextState()) to_->preserveOverlayViewsFromPreviousState(*from_);
    bringInWhatComes();

    // Everything must be in the container and at its start by now, because the animation runs from
    // the values set last.
    tween(0, false);
    handingOver_->willTransitionToHeaderView(to_->headerView().get(), isPush(), transitionDuration_);
    if (isStatusBarStyleChanging && !isPush()) to_->statusBarStyleDidChange();
}

// Runs before the start and once more on completion. The work is skipped only if the state and its
// header both match the screen; a header that isn't a FUEUIView can't be asked, so then the state
// alone decides.
void FUEUINavigationDefaultStateTransition::applyOrientation() {
    const UIInterfaceOrientation orientation = UIScreen::mainScreen().orientation();
    const auto header = std::dynamic_pointer_cast<FUEUIView>(to_->headerView());  // another state that shares it may have turned it
    if (to_->interfaceOrientation() == orientation && (!header || header->interfaceOrientation() == orientation)) return;
    to_->setInterfaceOrientation(orientation);
    to_->adjustFooterFrameForOrientation();
}

// True if the headers hand over to each other instead of being moved by tweenHeaderView(). With
// the custom type, the screen may still name another type for this pair of headers, and no answer
// counts as custom. With a cross-fade, both headers must exist and be of the same class, and the
// lower content must stay below the top edge.
bool FUEUINavigationDefaultStateTransition::headerAnimatesItself() const {
    if (!isHeaderChanging()) return false;
    const View leaving = from_->headerView(), coming = to_->headerView();
    const Type type = topState().transitionTypeForHeader();
    if (type == FUEUINavigationTransitionTypeCustom)
        return fue_answersOf(topState().initiatingController())->transitionTypeFromHeader(leaving.get(), coming.get()).value_or(type) ==
               type;
    return type == FUEUINavigationTransitionTypeCrossFade && !bottomState().contentExtendsToTopEdge() && leaving && coming &&
           leaving->isa() == coming->isa();
}

/// An earlier transition may have left it shrunken or faded, and this one needn't be the reverse of that.
void FUEUINavigationDefaultStateTransition::prepareContent() {
    const View content = to_->view();
    if (!content) return;
    content->setTransform({});
    content->setAlpha(1);
    // Without a background, the other content would show through while the two overlap.
    if (!content->backgroundColor()) content->setBackgroundColor(UIColor::whiteColor());
    if (content->autoresizingMask == UIViewAutoresizingNone)
        content->autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleHeight;
}

void FUEUINavigationDefaultStateTransition::bringContentIn(bool animated) {
    const auto leaving = from_->contentController(), coming = to_->contentController();
    // If the platform swaps the contents, it adds and removes their views and sends the appearance
    // calls itself, so this method and takeContentOut() must both keep out of it.
    platformSwapsContent_ = animated && leaving && coming;
    if (platformSwapsContent_) return;
    const View container = container_.lock();
    if (leaving) leaving->beginAppearanceTransition(false, animated);  // also out of sight: it may have heard that it will appear
    // Without a window the coming screen isn't about to be seen, so it isn't told that it will
    // appear.
    if (coming && container->window()) coming->beginAppearanceTransition(true, animated);
    if (coming) container->addSubview(coming->view());
}

/// Also a header that doesn't change: it may have been hidden and shown again while the next state waited.
void FUEUINavigationDefaultStateTransition::bringInWhatComes() {
    // Entries may be null and are passed over below. The order of adding doesn't matter, as
    // reorderViews() sets the final one.
    std::vector<View> coming = to_->overlayViews();
    coming.push_back(headerContainerView_);
    if (!to_->isHeaderViewHidden()) coming.push_back(to_->headerView());
    if (!to_->isFooterViewHidden()) coming.push_back(to_->footerView());
    for (const auto& view : coming)
        if (view) container_.lock()->addSubview(view);
}

// ---- Meanwhile

void FUEUINavigationDefaultStateTransition::animateChanges() {
    const View container = container_.lock();
    reorderViews();
    // Remembered rather than assumed, so that a container that took no touches before takes none
    // afterwards either.
    wasUserInteractionEnabled_ = container->isUserInteractionEnabled();
    container->setUserInteractionEnabled(false);
    // Called inside the animation, so that what the screen changes here moves along with the
    // header and footer.
    if (onlyViewportChanges()) fue_answersOf(from_->contentController())->animateViewportFrom(from_->viewport(), to_->viewport());
    handingOver_->animateTransitionToHeaderView(to_->headerView().get(), isPush());
    tween(1, true);
}

// ---- After

void FUEUINavigationDefaultStateTransition::didCompleteTransitionAnimated(bool animated) {
    // The controller may have gone while the animation ran; then there is nothing left to restore
    // or tell.
    const auto navigation = navigationController();
    if (!navigation) return;
    navigation->view()->setUserInteractionEnabled(wasUserInteractionEnabled_);
    if (const View upper = topState().view()) upper->layer()->setShouldRasterize(wasViewRasterized_.value_or(false));

    // The phone may have turned meanwhile, and not every way of moving ends exactly in place.
    applyOrientation();
    if (const View content = to_->view()) content->setTransform({});
    // Only after the transform is back to identity, since a frame set on a scaled view would give
    // it the wrong bounds.
    to_->placeViews();
    if (isViewChanging() && !platformSwapsContent_) takeContentOut();

    if (footersDiffer() && to_->footerControllerWrapper) to_->footerControllerWrapper->footerDidAppear();
    if (footersDiffer() && from_->footerControllerWrapper) from_->footerControllerWrapper->footerDidDisappear();
    navigation->viewControllerDidAppear(to_->contentController(), animated);
    handingOver_->didTransitionToHeaderView(to_->headerView().get(), isPush());
    if (onlyViewportChanges())
        fue_answersOf(from_->contentController())->viewportDidChangeAnimated(animated, from_->viewport(), to_->viewport());
    didTransitionAnimated(animated);
    // The leaving header and footer stay in the container until their screens have been told.
    takeOutWhatHasLeft();
    // Last, because the transition is over with it.
    finish(animated);
}

// The leaving view is out of the hierarchy before its screen hears that the disappearance has
// ended.
void FUEUINavigationDefaultStateTransition::takeContentOut() {
    if (const View leaving = from_->view()) leaving->removeFromSuperview();
    for (const auto& screen : {from_->contentController(), to_->contentController()})
        if (screen) screen->endAppearanceTransition();
}

/// By view, not by wrapper: a screen that is pushed anew brings its own header and footer again.
void FUEUINavigationDefaultStateTransition::takeOutWhatHasLeft() {
    // Collects everything that might go, then strikes out what the next state still shows. If both
    // states share header H and the next one shows it, H is struck out and stays; if the next one
    // hides it, H remains in the list and is removed.
    std::vector<View> leaving{from_->headerView(), from_->footerView(), viewTopBorderView_, headerContainerView_};
    for (const auto& overlay : from_->overlayViews())
        if (!shouldPreserveOverlayView(*overlay)) leaving.push_back(overlay);
    if (!to_->isHeaderViewHidden()) std::erase(leaving, to_->headerView());
    if (!to_->isFooterViewHidden()) std::erase(leaving, to_->footerView());
    for (const auto& overlay : to_->overlayViews()) std::erase(leaving, overlay);
    for (const auto& view : leaving)
        if (view) view->removeFromSuperview();
}

// ---- Telling the screens of their headers and footers

void FUEUINavigationDefaultStateTransition::willTransitionAnimated(bool animated) {
    // Screens whose header or footer is hidden hear nothing, and neither does a wrapper that both
    // states share. What leaves is told before what comes; didTransitionAnimated() uses the
    // opposite order.
    const auto& of = FUEUINavigationState::answersOf;
    if (headersDiffer() && !from_->isHeaderViewHidden()) of(from_->headerControllerWrapper)->headerViewWillDisappear(animated);
    if (footersDiffer() && !from_->isFooterViewHidden()) of(from_->footerControllerWrapper)->footerViewWillDisappear(animated);
    if (headersDiffer() && !to_->isHeaderViewHidden()) of(to_->headerControllerWrapper)->headerViewWillAppear(animated);
    if (footersDiffer() && !to_->isFooterViewHidden()) of(to_->footerControllerWrapper)->footerViewWillAppear(animated);
}

void FUEUINavigationDefaultStateTransition::didTransitionAnimated(bool animated) {
    const auto& of = FUEUINavigationState::answersOf;
    if (headersDiffer() && !to_->isHeaderViewHidden()) of(to_->headerControllerWrapper)->headerViewDidAppear(animated);
    if (footersDiffer() && !to_->isFooterViewHidden()) of(to_->footerControllerWrapper)->footerViewDidAppear(animated);
    if (headersDiffer() && !from_->isHeaderViewHidden()) of(from_->headerControllerWrapper)->headerViewDidDisappear(animated);
    if (footersDiffer() && !from_->isFooterViewHidden()) of(from_->footerControllerWrapper)->footerViewDidDisappear(animated);
}

}  // namespace dulm
