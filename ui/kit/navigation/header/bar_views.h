#pragma once
#include "ui/kit/core/bar_button.h"

// What a navigation header makes of the items of its bar. Main thread.

namespace dulm {

class FUENavigationBarButton : public FUEBarButton {
public:
    UIEdgeInsets backgroundEdgeInsets;
    UIEdgeInsets layoutInsets;  // more room on the left and the right, as its item asks
    CGRect backgroundRectForBounds(const CGRect& bounds) const override { return bounds.insetBy(backgroundEdgeInsets); }

    /// A tap runs whatever is the item's action by then.
    void sendTapsTo(std::shared_ptr<UIBarButtonItem> item);

private:
    void tapped(UIControl& sender, const UIEvent& event);
    std::shared_ptr<UIBarButtonItem> item_;
};

/// Holds an item's own view, which may be exchanged while it shows.
class FUENavigationCustomBarButtonContainer : public UIView {
public:
    explicit FUENavigationCustomBarButtonContainer(std::shared_ptr<UIView> customView) { setCustomView(std::move(customView)); }
    const std::shared_ptr<UIView>& customView() const { return customView_; }
    void setCustomView(std::shared_ptr<UIView> view);
    void layoutSubviews() override;
    CGSize sizeThatFits(CGSize size) const override { return customView_ ? customView_->sizeThatFits(size) : CGSize(); }

private:
    std::shared_ptr<UIView> customView_;
};

/// The arrow that the navigation controller gives every screen but the root. `hidesBackButton` hides no other item.
class FUEBackButtonItem : public UIBarButtonItem {
public:
    FUEBackButtonItem(const UIColor& contentColor, UIAction action);
};

/// Out of that holder only: the header of a screen that is wrapped anew may have taken the view by now.
inline void fue_removeSubview(const UIView& holder, const std::shared_ptr<UIView>& view) {
    if (view && view->superviewOrNull() == &holder) view->removeFromSuperview();
}

}  // namespace dulm
