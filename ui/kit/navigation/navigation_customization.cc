#include "ui/kit/navigation/navigation_customization.h"

#include "ui/kit/navigation/navigation_controller.h"

namespace dulm {

FUENavigationStyleRef fue_internalNavigationStyle(UIViewController& screen) {
    if (auto own = fue_customization(screen)->navigationStyle()) return own;
    const auto navigation = FUENavigationController::around(screen);
    return navigation ? navigation->navigationStyle() : nullptr;
}

void fue_backButtonTouched(UIViewController& screen) {
    if (const auto navigation = screen.navigationController()) navigation->popViewControllerAnimated(true);
}

}  // namespace dulm
