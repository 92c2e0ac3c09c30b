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

/// On top, but for what lay over it, such as a floating button. A transition has made it as wide as its container, which the screen's
/// view isn't if the phone has turned since that last showed.
void FUEThinNavigationChildController::reparentHeaderIfNeeded() {
    if (!headerSuperView_) return;
    const auto header = headerView();
    if (header->superview() != headerSuperView_) headerSuperView_->insertSubviewBelow(header, viewAboveHeader_.lock().get());
    header->setFrame({header->frame().origin(), {headerSuperView_->bounds().width, header->frame().height}});
}

}  // namespace dulm
