/*
 * Turns a bar button item into the view that stands for it in a header: a button for a title or a
 * picture, a wrapper for an item that brings a view of its own. viewFromBarButtonItem makes the
 * choice. The button keeps hold of its item, while later changes reach it through follow, one key
 * at a time. The wrapper measures its view and lays it out inside contentEdgeInsets.
 */
#include "ui/kit/state_navigation/header/header_buttons.h"

#include "ui/kit/core/bar_button.h"
#include "ui/kit/state_navigation/navigation_resources.h"

namespace dulm {

constexpr unsigned statesWithAPlate[] = {UIControlStateNormal, UIControlStateHighlighted, UIControlStateDisabled, UIControlStateSelected,
                                         UIControlStateHighlighted | UIControlStateSelected};
constexpr UIEdgeInsets aroundCustomButtons{0, 10, 0, 10};

FUEUINavigationHeaderButton::FUEUINavigationHeaderButton(std::shared_ptr<UIBarButtonItem> item) : item_(std::move(item)) {
    // While one finger holds this button, no other control takes a touch.
    exclusiveTouch = true;
    titleLabel()->setFont(uinavigationFontForNavigationBarButtonTitle());
    setTitleColor(uinavigationColorForNavigationBarButtonTitle(), UIControlStateNormal);
    if (!item_->title.get().empty())
        for (const unsigned state : statesWithAPlate)
            setBackgroundImage(uinavigationImageForNavigationBarButtonBackgroundWithState(state), state);
    fue_showItem(*this, *item_);
}

void FUEUINavigationHeaderButton::didMake() {
    UIButton::didMake();
    addTarget({this, &FUEUINavigationHeaderButton::didTap}, UIControlEventTouchUpInside);
}

void FUEUINavigationHeaderButton::didTap(UIControl&, const UIEvent& event) {
    // Read at the tap, so that an action the item was given later counts. Without one, a tap does
    // nothing.
    if (const auto action = item_->action) (*action)(*item_, &event, this);
}

void FUEUINavigationHeaderButton::follow(const UIBarButtonItem& item, FUEUIBarButtonItemKey changedKey) {
    if (changedKey == FUEUIBarButtonItemKey::enabled) setEnabled(item.enabled);
    if (changedKey == FUEUIBarButtonItemKey::image && item.image.get()) setImage(item.image, UIControlStateNormal);
    if (changedKey == FUEUIBarButtonItemKey::title) fue_showTitleOfItem(*this, item);
}

void FUEUINavigationHeaderCustomView::setCustomView(std::shared_ptr<UIView> view) {
    if (customView_) customView_->removeFromSuperview();
    customView_ = std::move(view);
    if (customView_) addSubview(customView_);
}

// The size asked with is the least that comes back. At 48 wide, a plain view of 70 gives 70, but a
// button of 20 gives 48, since 20 + 10 + 10 is less.
CGSize FUEUINavigationHeaderCustomView::sizeThatFits(CGSize size) const {
    const CGSize wanted = customView_ ? customView_->sizeThatFits(size) : CGSize();
    return {std::max(size.width, wanted.width + contentEdgeInsets.left + contentEdgeInsets.right), std::max(size.height, wanted.height)};
}

void FUEUINavigationHeaderCustomView::layoutSubviews() {
    if (customView_) customView_->setFrame(CGRect({}, bounds().size()).insetBy(contentEdgeInsets));
}

std::shared_ptr<UIView> viewFromBarButtonItem(const std::shared_ptr<UIBarButtonItem>& item) {
    const auto custom = item->customView.get();
    if (!custom) return make<FUEUINavigationHeaderButton>(item);
    const auto around = make<FUEUINavigationHeaderCustomView>(custom);
    // A plain view fills the wrapper, and a button keeps 10 free on either side.
    if (dynamic_cast<UIButton*>(custom.get())) around->contentEdgeInsets = aroundCustomButtons;
    return around;
}

}  // namespace dulm
