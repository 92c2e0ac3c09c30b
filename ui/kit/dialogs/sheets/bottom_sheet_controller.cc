/*
 * Shows a content controller in a draggable container at the bottom of the screen and acts as its
 * own transitioning delegate. Loading builds the views, and each appearance sets the opening
 * height anew. A tap beside the content, the escape gesture and a container dragged out of sight
 * all end in `cancel`, which tells the delegate and dismisses nothing itself.
 */
#include "ui/kit/dialogs/sheets/bottom_sheet_controller.h"

#include "platform/ui/collection/collection_view_controller.h"
#include "ui/kit/core/navigation_dependency.h"
#include "ui/kit/core/view_additions.h"

namespace dulm {

void FUEBottomSheetController::didMake() {
    UIViewController::didMake();
    setModalPresentationStyle(UIModalPresentationCustom);
    transitioningDelegate = weak(this);
    transition_ = make<FUEBottomSheetTransitionController>(weak(this));
}

void FUEBottomSheetController::loadView() {
    addChildViewController(content_);
    setView(make<UIView>(UIScreen::mainScreen().bounds()));
    view()->autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleHeight;
    const auto tap = make<UITapGestureRecognizer>();
    // Touches on the content must still reach it, since this recognizer covers the whole view.
    tap->cancelsTouchesInView = false;
    tap->addTarget({this, &FUEBottomSheetController::handleTap});
    view()->addGestureRecognizer(tap);
}

std::shared_ptr<UIScrollView> FUEBottomSheetController::scrollViewOfContent() const {
    // Asking for the view loads it, so a content that creates its scroll view while loading has it
    // by the time it is asked below.
    const auto shown = contentView();
    // A content that names its scroll view has the last word, even if it names none.
    if (auto* naming = dynamic_cast<FUENavigationDependency*>(content_.get())) return naming->navigationPrimaryScrollView();
    if (auto scrollView = std::dynamic_pointer_cast<UIScrollView>(shown)) return scrollView;
    if (auto* holder = dynamic_cast<UIScrollViewHolder*>(shown.get())) return holder->scrollView();
    auto* collection = dynamic_cast<UICollectionViewController*>(content_.get());
    return collection ? collection->collectionView() : nullptr;
}

void FUEBottomSheetController::viewDidLoad() {
    container_ = make<FUELockingDialogContainerView>(scrollViewOfContent());
    container_->autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleTopMargin;
    container_->usePreferredHeight = usePreferredHeight_;
    container_->delegate = weak(this);
    fue_fillWithSubview(*container_, contentView());
    view()->addSubview(container_);
    content_->didMoveToParentViewController(this);
}

void FUEBottomSheetController::setUsePreferredHeight(bool use) {
    // Kept here too, because before loading there is no container; `viewDidLoad` hands it on.
    usePreferredHeight_ = use;
    if (container_) container_->usePreferredHeight = use;
}

void FUEBottomSheetController::preferredContentSizeDidChangeForChild(UIViewController&) {
    if (container_) container_->setPreferredContentSize(content_->preferredContentSize());
}

void FUEBottomSheetController::viewWillAppear(bool) {
    // The layout comes first because a scroll view may learn its content size only there, and the
    // opening position is chosen after it and after the preferred size.
    contentView()->layoutIfNeeded();
    container_->setPreferredContentSize(content_->preferredContentSize());
    container_->setPosition(FUELockingDialogContainerView::Default, false);
}

void FUEBottomSheetController::viewDidAppear(bool animated) {
    UIViewController::viewDidAppear(animated);
    // A presentation without animation has to end up dimmed as well.
    if (const auto around = view()->superview()) transition_->dimAtOnce(*around);
}

void FUEBottomSheetController::viewDidDisappear(bool animated) {
    UIViewController::viewDidDisappear(animated);
    if (!presentedViewController()) setDimmingView(nullptr);  // else it is only covered
}

void FUEBottomSheetController::willAnimateRotationToInterfaceOrientation(UIInterfaceOrientation, double) {
    container_->setNeedsLayout();
    // Laid out at once, so that the new frames move along with the rotation's animation.
    container_->layoutIfNeeded();
}

void FUEBottomSheetController::handleTap(UITapGestureRecognizer& tap) {
    if (!contentView()->pointInside(tap.locationInView(contentView().get()), nullptr)) cancel();
}

bool FUEBottomSheetController::accessibilityPerformEscape() {
    cancel();
    return true;
}

void FUEBottomSheetController::cancel() {
    // The delegate may let go of the last reference to the sheet while it is being told.
    const auto alive = strong(this);
    // A sheet that is not presented or is already leaving stays silent, so a tap followed by an
    // escape cancels once.
    if (const auto told = delegate.lock(); told && presentingViewController() && !isBeingDismissed())
        told->bottomSheetControllerDidCancel(*this);
}

}  // namespace dulm
