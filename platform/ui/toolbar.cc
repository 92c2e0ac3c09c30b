/*
 * Shows bar items as a row of views. UIToolbar takes an item's custom view or makes a UIBarButton
 * for it, and spreads the views over its width. A UIBarButton copies looks and enabled state from
 * its item in follow(), once at the start and again when a watched property or the tint changes.
 * The action isn't copied: press() reads it from the item.
 */
#include "platform/ui/toolbar.h"

namespace dulm {

void UIBarButton::didMake() {
    UIButton::didMake();
    follow();
    const auto changed = [this](auto&, auto&) { follow(); };
    item_->title.watch(this, changed);
    item_->image.watch(this, changed);
    item_->enabled.watch(this, changed);
    item_->tintColor.watch(this, changed);
    addTarget({this, &UIBarButton::press}, UIControlEventTouchUpInside);
}

void UIBarButton::follow() {
    const std::optional<UIColor> tint = item_->tintColor.get();
    // Has to come before the loop, whose standard colours are read back through tintColor().
    setTintColor(tint);
    for (unsigned state : {UIControlStateNormal, UIControlStateHighlighted, UIControlStateDisabled}) {
        const auto attributes = item_->titleTextAttributesForState(state);
        const UIColor standard = state == UIControlStateNormal ? tintColor() : tintColor().colorWithAlphaComponent(0.4);
        setTitleColor(attributes && attributes->foregroundColor ? *attributes->foregroundColor : standard, state);
        setBackgroundImage(item_->backgroundImageForState(state, UIBarMetricsDefault), state);
        // The label has a single font, so just the normal state's is used.
        if (state == UIControlStateNormal && attributes && attributes->font) titleLabel()->setFont(*attributes->font);
    }
    const auto image = item_->image.get();
    setTitle(image ? std::nullopt : std::optional(item_->title.get()), UIControlStateNormal);
    const bool original = image && image->renderingMode() == UIImageRenderingModeAlwaysOriginal;
    setImage(image && !original ? image->imageWithRenderingMode(UIImageRenderingModeAlwaysTemplate) : image, UIControlStateNormal);
    setEnabled(item_->enabled);
}

void UIBarButton::tintColorDidChange() {
    UIButton::tintColorDidChange();
    // weak_from_this() is empty until a shared_ptr owns the button, and again during its
    // destruction; follow() is skipped then.
    if (weak_from_this().lock()) follow();
}

void UIBarButton::press() {
    if (const auto action = item_->action) (*action)(*item_, nullptr, this);
}

std::optional<std::string> UIBarButton::accessibilityLabel() const {
    if (auto own = item_->accessibilityLabel()) return own;
    return UIButton::accessibilityLabel();
}

void UIToolbar::setItems(std::vector<std::shared_ptr<UIBarButtonItem>> items) {
    // shown_ is emptied before items_ changes and refilled in the same order, so that
    // layoutSubviews() can use one index for both.
    for (auto& view : std::exchange(shown_, {})) view->removeFromSuperview();
    items_ = std::move(items);
    for (auto& item : items_) {
        const auto own = item->customView.get();
        shown_.push_back(own ? own : make<UIBarButton>(item));
        addSubview(shown_.back());
    }
}

/// From the left with equal room between, so that the outer two stand at the edges.
void UIToolbar::layoutSubviews() {
    constexpr double margin = 16;
    double taken = 0;
    std::vector<CGSize> sizes;
    for (size_t i = 0; i < shown_.size(); ++i) {
        sizes.push_back(shown_[i]->sizeThatFits(bounds().size()));
        if (items_[i]->width > 0) sizes.back().width = items_[i]->width;
        taken += sizes.back().width;
    }
    // With a bar 375 wide and items of 50 and 100, between is 375 - 32 - 150 = 193: they start at
    // 16 and 259, and the second ends at 359. A lone item stays at the left margin.
    const double between = shown_.size() > 1 ? std::max((bounds().width - 2 * margin - taken) / double(shown_.size() - 1), 0.0) : 0;
    double x = margin;
    for (size_t i = 0; i < shown_.size(); ++i) {
        const double height = std::min(bounds().height, std::max(sizes[i].height, 44.0));
        shown_[i]->setFrame({x, (bounds().height - height) / 2, sizes[i].width, height});
        x += sizes[i].width + between;
    }
}

}  // namespace dulm
