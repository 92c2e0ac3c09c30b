// What changes while a state shows: header and footer, the status bar, overlays, the way the phone is held.

#include "ui/kit/core/animation_curve.h"
#include "ui/kit/state_navigation/state.h"

namespace dulm {

// ---- Hiding header and footer

void FUEUINavigationState::setHeaderViewHidden(bool hidden, bool animated, UIView::Completion completion) {
    // The duration comes from the screen that supplies the header, or is the standard 0.4 where
    // there is none.
    setHeaderViewHidden(hidden, animated, answersOf(headerControllerWrapper)->headerAnimationDuration(), std::move(completion));
}

void FUEUINavigationState::setHeaderViewHidden(bool hidden, bool animated, double duration, UIView::Completion completion) {
    if (hidden == headerViewHidden_) return;
    slideBar(headerViewHidden_, headerView(), frameForOffscreenHeaderView(), animated, duration, std::move(completion));
}

void FUEUINavigationState::setFooterViewHidden(bool hidden, bool animated) {
    if (hidden == footerViewHidden_) return;
    slideBar(footerViewHidden_, footerView(), frameForOffscreenFooterView(), animated, FUEUIViewController::standardDuration, nullptr);
}

/// Turns the flag round, and moves the header or the footer out or in.
void FUEUINavigationState::slideBar(bool& isHidden, const View& bar, const CGRect& offscreen, bool animated, double duration,
                                    UIView::Completion completion) {
    // The calls to the screen below may drop the last other reference to this state, so it holds
    // on to itself until this method returns.
    const auto alive = strong(this);
    // The viewport is measured on both sides of the turn of the flag, before any view moves. For
    // content 568 high that reaches the top edge, hiding a header of 64 goes from y 64 and height
    // 504 to y 0 and height 568.
    const CGRect from = viewport();
    // `isHidden` refers to the member, which a callback may turn round again, so the direction of
    // this slide is kept in a copy.
    const bool hides = isHidden = !isHidden;
    const CGRect to = viewport();
    // A bar that comes in must be in the container and at its outer place before the animation
    // starts, or there would be no way for it to travel. One that goes out stays in until
    // `settle`. While another state shows, nothing is put in.
    if (const auto container = containerView_.lock(); container && isShowing && bar && !hides) {
        container->addSubview(bar);
        bar->setFrame(offscreen);
        bar->setAlpha(1);  // a transition may have faded it
    }
    answersOf(viewControllerWrapper)->viewportWillChangeAnimated(animated, from, to);

    // Captures by reference, so it has to run before this method returns. `settle` runs later and
    // therefore takes copies.
    const auto changes = [&] {
        placeViews();
        // Comes after `placeViews`, since the overlays follow the content's frame, which depends
        // on the heights that the bars have just been given.
        updateOverlayViewFrames();
        answersOf(viewControllerWrapper)->animateViewportFrom(from, to);
    };
    const auto settle = weakly(this, [this, animated, from, to, moved = std::weak_ptr(bar)] {
        // Decided at the end and not from `hides`: if the bar was hidden and shown again during
        // the animation, the end of the first slide must not take it out.
        if (const auto view = moved.lock(); view && hasNoPlaceFor(*view)) view->removeFromSuperview();
        answersOf(viewControllerWrapper)->viewportDidChangeAnimated(animated, from, to);
    });
    // The caller's completion runs after `settle`, so by then the bar has been dealt with and the
    // screen knows its new viewport.
    const UIView::Completion finish = [settle = Job(settle), completion](bool finished) {
        settle();
        if (completion) completion(finished);
    };
    const auto curve = hides ? BWLAnimationCurveTypeBirreloEaseIn : BWLAnimationCurveTypeBirreloEaseOut;
    if (animated) return bwl_animateWithDuration(duration, 0, curve, UIViewAnimationOptionBeginFromCurrentState, changes, finish);
    // Without animation the same steps run at once, so the completion is called before the method
    // returns.
    changes();
    finish(true);
}

/// As things are now: a later call may have shown it again, and so may a state that shares the header.
bool FUEUINavigationState::hasNoPlaceFor(const UIView& bar) const {
    if (&bar == footerView().get()) return footerViewHidden_;
    // A bar that is no longer this state's header or footer has been replaced, and nobody else
    // here would take it out.
    if (&bar != headerView().get()) return true;
    // States that inherit a header share its wrapper, so the flag of the state that the wrapper
    // now points to decides. This state's own flag counts when that one is gone.
    const auto latest = headerControllerWrapper->stateDelegate.lock();
    return latest ? latest->headerViewHidden_ : headerViewHidden_;
}

// ---- The status bar

UIStatusBarStyle FUEUINavigationState::statusBarStyle() const {
    // The pushed screen's explicit answer comes first, then the footer's style, then the style
    // that the pushed screen prefers.
    if (const auto style = answersOf(initiatingControllerWrapper)->statusBarStyle()) return *style;
    if (footerControllerWrapper && footerControllerWrapper->hasStatusBarStyle()) return footerControllerWrapper->statusBarStyle();
    return initiatingController() ? initiatingController()->preferredStatusBarStyle() : UIStatusBarStyleDefault;
}

void FUEUINavigationState::statusBarFrameWillChange() const {
    bwl_animateWithDuration(FUEUIViewController::standardDuration, BWLAnimationCurveTypeBirreloEaseInOut, [this] { placeViews(); });
}

// ---- Overlays

void FUEUINavigationState::addOverlayView(const View& overlayView, FUEUIOverlay::LayoutBlock layoutBlock) {
    const FUEUIOverlay overlay{overlayView, std::move(layoutBlock)};
    // Overlays are equal when their views are, so this drops an earlier entry whatever its block
    // was. The new entry goes to the end.
    std::erase(overlays_, overlay);
    overlays_.push_back(overlay);
    // While the state isn't showing, the overlay is just noted in the list.
    if (const auto container = containerView_.lock(); container && isShowing) container->addSubview(overlay.view);
    if (overlay.layoutBlock) overlay.view->setFrame(overlay.layoutBlock(overlay.view->frame(), view() ? view()->frame() : CGRect()));
}

void FUEUINavigationState::removeOverlayView(const View& overlayView) {
    // A view is enough to find the entry, as the block plays no part in the comparison. A view
    // that was not in the list stays where it is.
    const FUEUIOverlay overlay{overlayView};
    if (std::erase(overlays_, overlay) > 0) overlay.view->removeFromSuperview();
}

std::vector<std::shared_ptr<UIView>> FUEUINavigationState::overlayViews() const {
    std::vector<View> views;
    for (const auto& overlay : overlays_) views.push_back(overlay.view);
    return views;
}

void FUEUINavigationState::updateOverlayViewFrames() const {
    // Goes through a copy, because a layout block may add or remove overlays and so upset a loop
    // over the list itself.
    for (const auto& overlay : std::vector(overlays_))
        if (overlay.layoutBlock) overlay.view->setFrame(overlay.layoutBlock(overlay.view->frame(), frameForView()));
}

void FUEUINavigationState::preserveOverlayViewsFromPreviousState(const FUEUINavigationState& previous) {
    for (const auto& overlay : std::vector(previous.overlays_)) {
        // An overlay view that doesn't implement the interface is left behind. For one that does,
        // both states need an initiating controller, as both are dereferenced below.
        const auto* asked = dynamic_cast<FUEUINavigationOverlayView*>(overlay.view.get());
        if (asked && asked->shouldBePreservedBetweenViewController(*previous.initiatingController(), *initiatingController()))
            addOverlayView(overlay.view, overlay.layoutBlock);
    }
}

// ---- Turning

void FUEUINavigationState::setInterfaceOrientation(UIInterfaceOrientation orientation) {
    interfaceOrientation_ = orientation;
    // The cast gives null both for a missing bar and for one that is not a `FUEUIView`, so either
    // is passed over.
    for (const auto& bar : {headerView(), footerView()})
        if (auto* turning = dynamic_cast<FUEUIView*>(bar.get())) turning->setInterfaceOrientation(orientation);
}

/// Of header and footer. Every screen whose view is loaded hears of a rotation from the platform.
std::vector<std::shared_ptr<UIViewController>> FUEUINavigationState::suppliersWithoutView() const {
    std::vector<std::shared_ptr<UIViewController>> suppliers{controllerOf(headerControllerWrapper)};
    // One wrapper may supply both bars, and its screen should hear of the turn once.
    if (footerControllerWrapper != headerControllerWrapper) suppliers.push_back(controllerOf(footerControllerWrapper));
    // Leaves out empty places, the content's screen and screens with a loaded view, which would
    // otherwise hear of the turn twice.
    std::erase_if(suppliers, [&](const auto& one) { return !one || one == contentController() || one->isViewLoaded(); });
    return suppliers;
}

void FUEUINavigationState::willRotateToInterfaceOrientation(UIInterfaceOrientation to, double duration) const {
    for (const auto& supplier : suppliersWithoutView()) supplier->willRotateToInterfaceOrientation(to, duration);
}

void FUEUINavigationState::willAnimateRotationToInterfaceOrientation(UIInterfaceOrientation to, double duration) {
    // The bars get the new orientation first, so a supplier that is told next finds them already
    // turned.
    setInterfaceOrientation(to);
    for (const auto& supplier : suppliersWithoutView()) supplier->willAnimateRotationToInterfaceOrientation(to, duration);
}

void FUEUINavigationState::didRotateFromInterfaceOrientation(UIInterfaceOrientation from) const {
    for (const auto& supplier : suppliersWithoutView()) supplier->didRotateFromInterfaceOrientation(from);
}

std::shared_ptr<UIView> FUEUINavigationState::rotatingHeaderView() const {
    return answersOf(headerControllerWrapper)->shouldCrossFadeHeaderDuringOrientationChange() ? headerView() : nullptr;
}

std::shared_ptr<UIView> FUEUINavigationState::rotatingFooterView() const {
    return answersOf(footerControllerWrapper)->shouldCrossFadeFooterDuringOrientationChange() ? footerView() : nullptr;
}

}  // namespace dulm
