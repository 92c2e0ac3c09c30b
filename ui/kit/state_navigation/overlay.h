#pragma once
#include "platform/ui/view_controller.h"

namespace dulm {

/// A view that floats over a screen's content, and what places it there. Main thread.
struct FUEUIOverlay {
    using LayoutBlock = std::function<CGRect(const CGRect& ownFrame, const CGRect& contentFrame)>;  // gives its new frame
    std::shared_ptr<UIView> view;
    LayoutBlock layoutBlock;

    friend bool operator==(const FUEUIOverlay& a, const FUEUIOverlay& b) { return a.view == b.view; }
};

/// An overlay that may stay from one screen to the next; any other fades with its screen.
class FUEUINavigationOverlayView {
public:
    virtual ~FUEUINavigationOverlayView() = default;
    /// Is asked with the two in either order, and must give one answer.
    virtual bool shouldBePreservedBetweenViewController(UIViewController& one, UIViewController& andViewController) const = 0;
};

}  // namespace dulm
