#include "ui/kit/navigation/thin_child_controller.h"

namespace dulm {

std::shared_ptr<FUEFlexibleHeaderViewController> FUEThinNavigationChildController::flexibleHeaderViewControllerForViewController(
    UIViewController& screen) {
    if (auto* itself = dynamic_cast<FUEFlexibleHeaderViewController*>(&screen)) return strong(itself);
    for (auto& child : screen.childViewControllers())
        if (auto found = flexibleHeaderViewControllerForViewController(*child)) return found;
    return nullptr;
}

FUEThinNavigationChildController::FUEThinNavigationChildController(std::shared_ptr<UIViewController> viewController)
    : viewController_(std::move(viewController)), header_(flexibleHeaderViewControllerForViewController(*viewController_)) {
    viewController_->view();
    headerSuperView_ = headerView()->superview();
    if (const auto parent = header_->parentViewController(); !headerSuperView_ && parent) headerSuperView_ = parent->view();
    if (!headerSuperView_) return;
    const auto& siblings = headerSuperView_->subviews();
    const auto place = std::find(siblings.begin(), siblings.end(), headerView());
    if (siblings.end() - place > 1) viewAboveHeader_ = *std::next(place);
}

/// On top, but for what lay over it, such as a floating button.
void FUEThinNavigationChildController::reparentHeaderIfNeeded() {
    if (headerSuperView_ && headerView()->superview() != headerSuperView_)
        headerSuperView_->insertSubviewBelow(headerView(), viewAboveHeader_.lock().get());
}

}  // namespace dulm
