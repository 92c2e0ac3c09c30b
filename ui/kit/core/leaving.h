#pragma once
#include "platform/ui/view_controller.h"

namespace dulm {

/// For `viewWillDisappear`: whether a screen goes for good, alone or with a controller around it, and isn't only covered by another.
inline bool isLeavingForGood(const UIViewController& screen) {
    if (screen.isBeingDismissed() || screen.isMovingFromParentViewController()) return true;
    const auto around = screen.parentViewController();
    return around && isLeavingForGood(*around);
}

}  // namespace dulm
