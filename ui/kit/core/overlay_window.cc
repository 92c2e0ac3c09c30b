#include "ui/kit/core/overlay_window.h"

#include "ui/kit/core/view_additions.h"

namespace dulm {

namespace {

class FUEOverlayWindowContainerView : public UIView {
public:
    using UIView::UIView;
    std::map<const UIView*, double> levels;  // of the overlays in it

    void didAddSubview(UIView&) override { update(); }
    void willRemoveSubview(UIView& view) override {
        levels.erase(&view);
        update();
    }
    std::shared_ptr<UIView> hitTest(CGPoint point, const UIEvent* event) override {
        const auto found = UIView::hitTest(point, event);
        return found.get() == this ? nullptr : found;
    }

private:
    void update() {
        setHidden(levels.empty());
        accessibilityViewIsModal = std::any_of(levels.begin(), levels.end(), [](auto& one) { return one.first->accessibilityViewIsModal; });
    }
};

std::map<const UIView*, double>& levelsOfOverlaysIn(UIView& container) {
    return static_cast<FUEOverlayWindowContainerView&>(container).levels;
}

}  // namespace

FUEOverlayWindow::FUEOverlayWindow(const CGRect& frame) : UIWindow(frame), overlayView_(make<FUEOverlayWindowContainerView>(bounds())) {
    setBackgroundColor(UIColor::clearColor());
    overlayView_->setHidden(true);
    fue_fillWithSubview(*this, overlayView_);
}

void FUEOverlayWindow::activateOverlay(const std::shared_ptr<UIView>& view, double level) {
    const auto overlay = view;  // it may come from the list that it is about to leave
    if (!overlay) return;
    overlay->removeFromSuperview();
    const auto above = std::find_if(overlays().begin(), overlays().end(), [&](auto& one) { return windowLevelForOverlay(*one) > level; });
    overlay->setBounds(overlayView_->bounds());
    overlay->setCenter(overlayView_->bounds().center());
    overlay->setTranslatesAutoresizingMaskIntoConstraints(true);
    overlay->autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleHeight;
    levelsOfOverlaysIn(*overlayView_)[overlay.get()] = level;
    overlayView_->insertSubview(overlay, size_t(above - overlays().begin()));
}

void FUEOverlayWindow::deactivateOverlay(const std::shared_ptr<UIView>& overlay) {
    if (overlay && overlay->superview() == overlayView_) overlay->removeFromSuperview();
}

double FUEOverlayWindow::windowLevelForOverlay(const UIView& overlay) const {
    const auto& levels = levelsOfOverlaysIn(*overlayView_);
    const auto found = levels.find(&overlay);
    return found == levels.end() ? 0 : found->second;
}

void FUEOverlayWindow::didAddSubview(UIView& view) {
    UIWindow::didAddSubview(view);
    bringSubviewToFront(overlayView_);
}

}  // namespace dulm
