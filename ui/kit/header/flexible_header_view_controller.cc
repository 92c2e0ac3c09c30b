/*
 * Keeps a flexible header in step with the screen around it. Scroll callbacks come in here, are
 * checked against the tracked scroll view and go on to the header view; the header reports its
 * frame changes back as a delegate call, which goes out to `layoutDelegate`. The two free
 * functions hold the order of calls for showing and removing a content child, and the container
 * uses them to keep one screen behind such a header.
 */
#include "ui/kit/header/flexible_header_view_controller.h"

#include "ui/kit/core/kit_functions.h"

namespace dulm {

void NRVFlexibleHeaderViewController::didMake() {
    UIViewController::didMake();
    headerView_->autoresizingMask = UIViewAutoresizingFlexibleWidth;
    // A weak reference, since this controller owns the header view: a strong one would keep both
    // alive for good.
    headerView_->delegate = weak(this);
}

void NRVFlexibleHeaderViewController::willMoveToParentViewController(UIViewController* parent) {
    UIViewController::willMoveToParentViewController(parent);
    // Otherwise UIKit may change the scroll view's insets for the bars by itself. On removal
    // `parent` is null, and the old parent keeps the setting.
    if (parent) parent->setAutomaticallyAdjustsScrollViewInsets(false);
}

void NRVFlexibleHeaderViewController::didMoveToParentViewController(UIViewController* parent) {
    UIViewController::didMoveToParentViewController(parent);
    // With a tracked scroll view the header is laid out from the scroll position, otherwise from
    // its own fitting size.
    if (headerView_->trackingScrollView())
        headerView_->trackingScrollViewDidScroll();
    else
        headerView_->sizeToFit();
}

void NRVFlexibleHeaderViewController::viewWillTransitionToSize(CGSize size, UIViewControllerTransitionCoordinator& coordinator) {
    UIViewController::viewWillTransitionToSize(size, coordinator);
    headerView_->viewWillTransitionToSize(size, coordinator);
}

UIStatusBarStyle NRVFlexibleHeaderViewController::preferredStatusBarStyle() const {
    const auto& color = headerView_->backgroundColor();
    return color && fue_requiresLightContent(*color) ? UIStatusBarStyleLightContent : UIStatusBarStyleDefault;
}

void NRVFlexibleHeaderViewController::scrollViewDidScroll(UIScrollView& scrollView) {
    // `tracks` compares addresses. With no tracked scroll view it compares null with a real
    // object, so nothing is passed on.
    if (tracks(scrollView)) headerView_->trackingScrollViewDidScroll();
}

void NRVFlexibleHeaderViewController::scrollViewWillEndDragging(UIScrollView& scrollView, CGPoint velocity, CGPoint& targetContentOffset) {
    // The offset goes on by reference, so that the header can change where the scrolling comes to
    // rest.
    if (tracks(scrollView)) headerView_->trackingScrollViewWillEndDraggingWithVelocity(velocity, targetContentOffset);
}

void NRVFlexibleHeaderViewController::scrollViewDidEndDragging(UIScrollView& scrollView, bool willDecelerate) {
    if (tracks(scrollView)) headerView_->trackingScrollViewDidEndDraggingWillDecelerate(willDecelerate);
}

void NRVFlexibleHeaderViewController::scrollViewDidEndDecelerating(UIScrollView& scrollView) {
    if (tracks(scrollView)) headerView_->trackingScrollViewDidEndDecelerating();
}

void NRVFlexibleHeaderViewController::flexibleHeaderViewFrameDidChange(NRVFlexibleHeaderView& header) {
    if (const auto told = layoutDelegate.lock()) told->flexibleHeaderViewControllerFrameDidChange(*this, header);
}

// Containers

void fue_showContentUnderHeader(UIViewController& content, UIViewController& container) {
    // The content must have been added as a child before. Index 0 puts it behind whatever the
    // container shows already, and `didMoveToParentViewController` comes last because it reports a
    // finished move.
    content.view()->setFrame(container.view()->bounds());
    content.view()->autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleHeight;
    container.view()->insertSubview(content.view(), 0);
    content.didMoveToParentViewController(&container);
}

void fue_removeContent(UIViewController& content) {
    // UIKit wants this order: announce the move, take the view out, then cut the tie to the
    // parent. The check for a loaded view keeps `view()` from loading one just to remove it.
    content.willMoveToParentViewController(nullptr);
    if (content.isViewLoaded()) content.view()->removeFromSuperview();
    content.removeFromParentViewController();
}

void NRVFlexibleHeaderContainerViewController::didMake() {
    UIViewController::didMake();
    addChildViewController(headerViewController_);
    // The member is emptied first. Otherwise the setter would find the same pointer on both sides
    // and return without adding the content as a child.
    setContentViewController(std::exchange(content_, nullptr));
}

void NRVFlexibleHeaderContainerViewController::setContentViewController(std::shared_ptr<UIViewController> content) {
    if (content == content_) return;
    if (const auto old = std::exchange(content_, std::move(content))) fue_removeContent(*old);
    if (!content_) return;
    addChildViewController(content_);
    // Before the view is loaded this is left to `viewDidLoad`.
    if (isViewLoaded()) fue_showContentUnderHeader(*content_, *this);
}

void NRVFlexibleHeaderContainerViewController::viewDidLoad() {
    if (content_) fue_showContentUnderHeader(*content_, *this);
    // A provisional frame: once the header's view is in place, `didMoveToParentViewController` has
    // it laid out by scroll position or fitting size.
    headerViewController_->view()->setFrame(view()->bounds());
    view()->addSubview(headerViewController_->view());
    headerViewController_->didMoveToParentViewController(this);
}

}  // namespace dulm
