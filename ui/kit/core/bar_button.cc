#include "ui/kit/core/bar_button.h"

namespace dulm {

constexpr unsigned statesOfBarButtons[] = {UIControlStateNormal, UIControlStateHighlighted, UIControlStateDisabled};

std::shared_ptr<UIView> fue_takeView(Property<std::shared_ptr<UIView>>& ofItem) {
    const auto view = ofItem.get();
    if (const auto sandbag = std::dynamic_pointer_cast<FUESandbagView>(view)) return sandbag->realView;
    if (view) ofItem = make<FUESandbagView>(view);
    return view;
}

FUEBarButton::FUEBarButton() {
    shouldRaiseOnTouch = false;
    inkView()->inkLayer().shouldFillBackgroundOnSpread = false;
    inkView()->setClipsRippleToBounds(false);
}

void FUEBarButton::showItem(const UIBarButtonItem& item) {
    showTitleOfItem(item);
    setImage(item.image.get(), UIControlStateNormal);
    if (const auto tint = item.tintColor.get()) setTintColor(tint);
    for (const unsigned state : statesOfBarButtons) setBackgroundImage(item.backgroundImageForState(state, UIBarMetricsDefault), state);
    tag = item.tag;
    setEnabled(item.enabled.get());
    setAccessibilityLabel(item.accessibilityLabel());
    setAccessibilityHint(item.accessibilityHint());
    setAccessibilityValue(item.accessibilityValue());
    setAccessibilityIdentifier(item.accessibilityIdentifier());
}

void FUEBarButton::showTitleOfItem(const UIBarButtonItem& item) {
    const std::string title = item.title;
    setTitle(title.empty() ? std::nullopt : std::optional(title), UIControlStateNormal);
    for (const unsigned state : statesOfBarButtons)
        if (const auto attributes = item.titleTextAttributesForState(state))
            setAttributedTitle(NSAttributedString(title, *attributes), state);
}

void FUEBarButton::layoutSubviews() {
    BWLButton::layoutSubviews();
    inkView()->inkLayer().maxRippleRadius = inkRadius();
}

UIEdgeInsets fue_layoutInsets(const UIBarButtonItem& item) {
    const auto* own = dynamic_cast<const FUEUIBarButtonItem*>(&item);
    return own ? own->layoutInsets.get() : UIEdgeInsets();
}

double fue_textBaseline(const UILabel& label) {
    const double textHeight = label.textRectForBounds(label.bounds(), 0).height;
    if (textHeight <= 0) return 0;
    return label.frame().y + (label.frame().height + textHeight) / 2 + label.font().descender();
}

}  // namespace dulm
