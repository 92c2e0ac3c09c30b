/*
 * Copies what a bar item holds onto a button, and measures what is needed to lay it out.
 * FUEBarButton::showItem clears the old backgrounds and hands over to fue_showItem, which starts
 * with the title. Each call copies the item as it is now, so a later change to the item needs
 * another call.
 */
#include "ui/kit/core/bar_button.h"

namespace dulm {

constexpr unsigned statesOfBarButtons[] = {UIControlStateNormal, UIControlStateHighlighted, UIControlStateDisabled};

std::shared_ptr<UIView> fue_takeView(Property<std::shared_ptr<UIView>>& ofItem) {
    const auto view = ofItem.get();
    // A sandbag here means that an earlier call took the view, so the same view is returned and
    // not wrapped twice. An item without a view is left as it is.
    if (const auto sandbag = std::dynamic_pointer_cast<FUESandbagView>(view)) return sandbag->realView;
    if (view) ofItem = make<FUESandbagView>(view);
    return view;
}

void fue_showItem(UIButton& button, const UIBarButtonItem& item) {
    fue_showTitleOfItem(button, item);
    button.setImage(item.image.get(), UIControlStateNormal);
    for (const unsigned state : statesOfBarButtons)
        if (const auto background = item.backgroundImageForState(state, UIBarMetricsDefault)) button.setBackgroundImage(background, state);
    button.tag = item.tag;
    button.setEnabled(item.enabled.get());
    button.setAccessibilityLabel(item.accessibilityLabel());
    button.setAccessibilityHint(item.accessibilityHint());
    button.setAccessibilityValue(item.accessibilityValue());
    button.setAccessibilityIdentifier(item.accessibilityIdentifier());
}

void fue_showTitleOfItem(UIButton& button, const UIBarButtonItem& item) {
    const std::string title = item.title;
    button.setTitle(title.empty() ? std::nullopt : std::optional(title), UIControlStateNormal);
    for (const unsigned state : statesOfBarButtons)
        if (const auto attributes = item.titleTextAttributesForState(state))
            button.setAttributedTitle(NSAttributedString(title, *attributes), state);
}

FUEBarButton::FUEBarButton() {
    shouldRaiseOnTouch = false;
    inkView()->inkLayer().shouldFillBackgroundOnSpread = false;
    inkView()->setClipsRippleToBounds(false);
}

void FUEBarButton::showItem(const UIBarButtonItem& item) {
    // fue_showItem sets only the backgrounds that the item has, so without this one from an
    // earlier item would stay.
    for (const unsigned state : statesOfBarButtons) setBackgroundImage(nullptr, state);
    fue_showItem(*this, item);
    if (const auto tint = item.tintColor.get()) setTintColor(tint);
}

void FUEBarButton::layoutSubviews() {
    BWLButton::layoutSubviews();
    // The radius depends on the height, so each layout sets it anew: a height of 56 gives 28 - 2 =
    // 26.
    inkView()->inkLayer().maxRippleRadius = inkRadius();
}

UIEdgeInsets fue_layoutInsets(const UIBarButtonItem& item) {
    const auto* own = dynamic_cast<const FUEUIBarButtonItem*>(&item);
    return own ? own->layoutInsets.get() : UIEdgeInsets();
}

double fue_textBaseline(const UILabel& label) {
    const double textHeight = label.textRectForBounds(label.bounds(), label.numberOfLines()).height;
    if (textHeight <= 0) return 0;
    // The text is centred, so its bottom lies at half the sum of both heights; the descender is
    // below 0 and leads back up to the baseline. With y 10, heights 40 and 20 and a descender of
    // -4, that is 10 + 30 - 4 = 36.
    return label.frame().y + (label.frame().height + textHeight) / 2 + label.font().descender();
}

}  // namespace dulm
