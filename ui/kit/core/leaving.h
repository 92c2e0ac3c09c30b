#pragma once
#include "platform/ui/transition.h"
#include "platform/ui/view_controller.h"

namespace dulm {

/// For `viewWillDisappear`: whether a screen goes for good, alone or with a controller around it, and isn't only covered by another.
inline bool isLeavingForGood(const UIViewController& screen) {
    if (screen.isBeingDismissed() || screen.isMovingFromParentViewController()) return true;
    const auto around = screen.parentViewController();
    return around && isLeavingForGood(*around);
}

/// At once; but when a finger leads the screen away, only once that has let go and doesn't bring the screen back.
inline void whenLeavingForGood(const UIViewController& screen, Job left) {
    if (!isLeavingForGood(screen)) return;
    const auto transition = screen.transitionCoordinator();
    if (!transition || !transition->isInteractive()) return left();
    transition->notifyWhenInteractionEndsUsingBlock([left = std::move(left)](auto& ended) {
        if (!ended.isCancelled()) left();
    });
}

}  // namespace dulm
