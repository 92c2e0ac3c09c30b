#pragma once
#include "platform/ui/window.h"

namespace dulm {

/// A window that can show views above all else in it: messages, toasts, menus. They fill the window and lie in the order of their
/// levels, later ones above earlier ones of the same level. Touches that none of them takes reach what is below. An overlay is active
/// until it leaves its superview, by whatever way. Main thread.
class FUEOverlayWindow : public UIWindow {
public:
    explicit FUEOverlayWindow(const CGRect& frame = {});

    void activateOverlay(const std::shared_ptr<UIView>& overlay, double withLevel);                    // one of the window levels
    void deactivateOverlay(const std::shared_ptr<UIView>& overlay);                                    // nothing for any other view
    const std::vector<std::shared_ptr<UIView>>& overlays() const { return overlayView_->subviews(); }  // from back to front
    double windowLevelForOverlay(const UIView& overlay) const;                                         // 0 for any other view
    const std::shared_ptr<UIView>& overlayView() const { return overlayView_; }                        // holds them

    void didAddSubview(UIView& view) override;

private:
    const std::shared_ptr<UIView> overlayView_;
};

}  // namespace dulm
