/*
 * Makes views and a back arrow out of bar items: a button that hands its taps to the item's
 * action, and a container that stretches an item's own view over its bounds.
 */
#include "ui/kit/navigation/header/bar_views.h"

#include "ui/kit/core/icon.h"
#include "ui/kit/core/resources.h"

namespace dulm {

void FUENavigationBarButton::sendTapsTo(std::shared_ptr<UIBarButtonItem> item) {
    item_ = std::move(item);
    addTarget({this, &FUENavigationBarButton::tapped}, UIControlEventTouchUpInside);
}

void FUENavigationBarButton::tapped(UIControl&, const UIEvent& event) {
    // The item is passed as the sender, with the button last; an item without an action ignores
    // the tap.
    if (const auto action = item_->action) (*action)(*item_, &event, this);
}

void FUENavigationCustomBarButtonContainer::setCustomView(std::shared_ptr<UIView> view) {
    if (view == customView_) return;
    fue_removeSubview(*this, customView_);
    customView_ = std::move(view);
    if (customView_) addSubview(customView_);
    setNeedsLayout();
}

void FUENavigationCustomBarButtonContainer::layoutSubviews() {
    if (customView_) customView_->setFrame(bounds());
}

FUEBackButtonItem::FUEBackButtonItem(const UIColor& contentColor, UIAction action)
    : UIBarButtonItem(BWLIcon::imageWithType(BWLIconArrowBack, contentColor), UIBarButtonItemStylePlain, std::move(action)) {
    // The item has a picture but no title, so this is the text for screen readers.
    setAccessibilityLabel(FUEResources::sharedInstance().accessibilityNavigateBackString());
}

}  // namespace dulm
