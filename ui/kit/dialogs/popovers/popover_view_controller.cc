/*
 * Presents a content controller in a bubble or a menu. The animated transition and viewDidAppear
 * both lead to installPopoverInView, which puts the tap recognizer on the container and positions
 * the popover. Positioning sizes the view from the content first, because pointing reads that
 * size. A tap outside and the escape gesture are just reported to the delegate.
 */
#include "ui/kit/dialogs/popovers/popover_view_controller.h"

namespace dulm {

constexpr double popoverInSeconds = 0.2F, popoverOutSeconds = 0.15F;

void FUEPopoverViewController::didMake() {
    UIViewController::didMake();
    transitionAnimationShim_ = make<FUEPresentationAnimationShim>(weak(this), weak(this));
    addChildViewController(content_);
    tap_->addTarget({this, &FUEPopoverViewController::handleTap});
    tap_->delegate = weak(this);
    // The container holds the popover too, so a recognized tap would otherwise take the touch away
    // from the content.
    tap_->cancelsTouchesInView = false;
}

void FUEPopoverViewController::loadView() {
    // The class is chosen once, so menuAnchor must be set before the view loads; a plain bubble
    // ignores a corner set later.
    if (menuAnchor == FUEPopoverAnchorCornerNone)
        setView(make<FUEPopoverView>(CGRect(), content_->view()));
    else
        setView(make<FUEPopoverMenuView>(CGRect(), content_->view()));
    content_->didMoveToParentViewController(this);
}

// The place

void FUEPopoverViewController::installPopoverInView(UIView& container) {
    view()->autoresizingMask = UIViewAutoresizingNone;
    container.addSubview(view());
    container.addGestureRecognizer(tap_);
    positionPopover();
}

void FUEPopoverViewController::updateContentSize() {
    const CGSize preferred = content_->preferredContentSize();
    // The content gets its size first, as sizeToFit measures it. The preferred size set at the end
    // includes the insets: 174 by 74 becomes 200 by 100 in a bubble.
    content_->view()->setFrame({{}, preferred.isEmpty() ? content_->view()->bounds().size() : preferred});
    view()->sizeToFit();
    setPreferredContentSize(view()->bounds().size());
}

void FUEPopoverViewController::positionPopover() {
    const auto container = view()->superview();
    if (!container) return;
    updateContentSize();
    CGRect target(container->bounds().center(), {});
    if (sourceView) target = sourceView->convertRectToView(sourceRect == CGRect() ? sourceView->bounds() : sourceRect, container.get());
    // Set again each time, because the menu overwrites automatic with the corner it chose, and
    // after a turn another may suit.
    if (auto* menu = dynamic_cast<FUEPopoverMenuView*>(view().get())) menu->anchorCorner = menuAnchor;
    popoverView().pointAtRect(target, permittedArrowDirections);
}

void FUEPopoverViewController::viewWillTransitionToSize(CGSize size, UIViewControllerTransitionCoordinator& coordinator) {
    // Hidden during the turn, since the new place depends on the container's final bounds.
    coordinator.animateAlongsideTransition(weakly(this, [this](auto&) { view()->setHidden(true); }), weakly(this, [this](auto&) {
                                               positionPopover();
                                               view()->setHidden(false);
                                           }));
    UIViewController::viewWillTransitionToSize(size, coordinator);
}

// Coming and going

double FUEPopoverViewController::transitionDuration(UIViewControllerContextTransitioning&) {
    return isBeingPresented() ? popoverInSeconds : popoverOutSeconds;
}

void FUEPopoverViewController::animateTransition(const UITransitionContext& context) {
    if (isBeingPresented()) {
        installPopoverInView(*context->containerView());
        return UIView::animateWithDuration(
            0, [&] { popoverView().animateInWithDuration(popoverInSeconds); }, [context](bool) { context->completeTransition(true); });
    }
    popoverView().prepareToAnimateOut();
    UIView::animateKeyframesWithDuration(
        popoverOutSeconds, 0, 0, [&] { popoverView().animateOut(); }, weakly(this, [this, context](bool) {
            popoverView().didAnimateOut();
            context->completeTransition(true);
        }));
}

/// A presentation without animation passes the animator by.
void FUEPopoverViewController::viewDidAppear(bool animated) {
    UIViewController::viewDidAppear(animated);
    // The recognizer's view tells whether the animated way has already installed the popover here.
    if (const auto container = view()->superview(); container && tap_->view() != container) installPopoverInView(*container);
}

void FUEPopoverViewController::handleTap() {
    if (!view()->pointInside(tap_->locationInView(view().get()), nullptr)) cancel();
}

bool FUEPopoverViewController::accessibilityPerformEscape() {
    cancel();
    return true;
}

void FUEPopoverViewController::cancel() {
    // The delegate may drop its last pointer to the controller during the call.
    const auto alive = strong(this);
    if (const auto told = delegate.lock(); told && !isBeingDismissed()) told->popoverViewControllerDidCancel(*this);
}

}  // namespace dulm
