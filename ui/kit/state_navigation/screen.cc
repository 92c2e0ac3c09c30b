/*
 * Finds what a screen cannot tell by itself, namely the navigation controller around it and that
 * controller's header, and passes shadow changes on to the header if it has a shadow.
 */
#include "ui/kit/state_navigation/screen.h"

#include "ui/kit/state_navigation/navigation_controller.h"

namespace dulm {

bool fue_extendsToTopEdge(const UIViewController& screen) {
    const auto* answers = dynamic_cast<const FUEUIViewController*>(&screen);
    return answers ? answers->extendsToTopEdge() : screen.edgesForExtendedLayout() & UIRectEdgeTop;
}

std::shared_ptr<FUEUINavigationController> fue_navigationController(const UIViewController& screen) {
    // The walk begins at the parent, so a navigation controller that is passed in never finds
    // itself.
    for (auto around = screen.parentViewController(); around; around = around->parentViewController())
        if (auto navigation = std::dynamic_pointer_cast<FUEUINavigationController>(around)) return navigation;
    return nullptr;
}

static std::shared_ptr<FUEUINavigationShadowedHeaderView> shadowedHeaderAbove(const FUEUINavigationDependency& screen) {
    // The cast to a reference throws `std::bad_cast` unless the object is a `UIViewController`
    // too, so whoever takes on this class must also be a screen.
    const auto navigation = fue_navigationController(dynamic_cast<const UIViewController&>(screen));
    return std::dynamic_pointer_cast<FUEUINavigationShadowedHeaderView>(navigation ? navigation->headerView() : nullptr);
}

void FUEUINavigationDependency::setBottomShadowHidden(bool hidden, bool animated) {
    if (const auto header = shadowedHeaderAbove(*this)) header->setBottomShadowHidden(hidden, animated);
}

void FUEUINavigationDependency::setBottomShadowOffset(double offset) {
    if (const auto header = shadowedHeaderAbove(*this)) header->setBottomShadowOffset(offset);
}

}  // namespace dulm
