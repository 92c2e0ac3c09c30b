/*
 * Redirects touches by overriding the hit test: each container first takes the ordinary result,
 * then drops it, replaces it or passes it on.
 */
#include "ui/framework/buttons/touch_views.h"

namespace dulm {

std::shared_ptr<UIView> JEUTouchIgnoringView::hitTest(CGPoint point, const UIEvent* event) {
    const auto hit = UIView::hitTest(point, event);
    return hit.get() == this ? nullptr : hit;
}

std::shared_ptr<UIView> BXETouchForwardingView::hitTest(CGPoint point, const UIEvent* event) {
    const auto hit = UIView::hitTest(point, event);
    if (!hit) return nullptr;  // also when it is hidden itself
    const auto isVisible = [](auto& view) { return !view->isHidden() && view->alpha() > 0; };
    // Subviews run from back to front, hence the search from the end. The one found is returned
    // even if the point lies outside it.
    const auto front = std::find_if(subviews().rbegin(), subviews().rend(), isVisible);
    return front == subviews().rend() ? hit : *front;
}

void JEUBirreloButtonWrapper::setButton(std::shared_ptr<BWLButton> button) {
    // A button that has since moved to another view must stay there.
    if (button_ && button_->superviewOrNull() == this) button_->removeFromSuperview();
    button_ = std::move(button);
    if (button_) addSubview(button_);
}

std::shared_ptr<UIView> JEUBirreloButtonWrapper::hitTest(CGPoint point, const UIEvent* event) {
    const auto hit = JEUView::hitTest(point, event);
    return hit && button_ && !button_->isHidden() ? button_ : hit;
}

}  // namespace dulm
