/*
 * Shows views for bar items in a row and keeps them in step with their items. New items, another
 * delegate or another direction lead to reloadButtonViews, which asks the delegate, or the builder
 * when there is none, for the views, then fits each and starts watching its item. Widths are
 * settled in fit; layoutSubviews lines the views up by them, and sizeThatFits adds them. A tap
 * comes back through didTapButton, which finds the item in shown_ by its button.
 */
#include "ui/kit/header/button_bar.h"

namespace dulm {

constexpr double disabledBarButtonAlpha = 0.7F;

bool& FUEButtonBarPassesButtonAsSender() {
    struct SenderSwitch : NSObject {
        bool isOn = false;
    };
    return shared<SenderSwitch>().isOn;
}

// What it shows

void FUEButtonBar::setButtonItems(Items items) {
    if (items == items_) return;
    items_ = std::move(items);
    reloadButtonViews();
}

void FUEButtonBar::setDelegate(const std::shared_ptr<FUEButtonBarDelegate>& delegate) {
    if (delegate == delegate_.lock()) return;
    delegate_ = delegate;
    reloadButtonViews();
}

void FUEButtonBar::setBuilder(std::shared_ptr<FUEButtonBarDelegate> builder) {
    // The delegate is held weakly, so builder_ has to own the builder first.
    builder_ = std::move(builder);
    setDelegate(builder_);
}

void FUEButtonBar::setLayoutDirection(LayoutDirection direction) {
    // A layout alone wouldn't do, as the builder's content insets depend on the direction too.
    if (std::exchange(direction_, direction) != direction) reloadButtonViews();
}

void FUEButtonBar::reloadButtonViews() {
    // A view that has moved to another parent by now is left there.
    for (auto& old : std::exchange(shown_, {}))
        if (old.view->superviewOrNull() == this) old.view->removeFromSuperview();
    forwarder_ = make<FUEKVOForwarder>(this);
    setNeedsLayout();
    const auto maker = delegate() ? delegate() : builder_;
    // A copy, because the maker is handed the bar and could set other items during the loop.
    const Items items = items_;
    for (size_t i = 0; maker && i < items.size(); ++i) {
        // Three items get 1, 0 and 2, a single one gets 3. The place in items counts, so if the
        // first has no view, no other takes over its hint.
        const unsigned hints = (i == 0) * FUEButtonBarLayoutHintFirst | (i + 1 == items.size()) * FUEButtonBarLayoutHintLast;
        const Shown shown{items[i], maker->buttonBarViewForItem(*this, *items[i], hints)};
        if (!shown.view) continue;
        shown_.push_back(shown);
        addSubview(shown.view);
        fit(shown);
        follow(shown);
    }
}

void FUEButtonBar::fit(const Shown& shown) {
    shown.view->sizeToFit();
    const CGRect frame = shown.view->frame();
    if (shown.item->width > 0) shown.view->setFrame({frame.origin(), {shown.item->width, frame.height}});
    setNeedsLayout();
    // The bar's own fitting width is the sum of these widths, so whoever places the bar has to lay
    // out again.
    if (superviewOrNull()) superviewOrNull()->setNeedsLayout();
}

void FUEButtonBar::follow(const Shown& shown) {
    // The watchers stay with the item for a while, so they hold neither it nor its view.
    UIBarButtonItem* item = shown.item.get();
    // A control that isn't a button follows just `enabled`; a plain view follows nothing.
    if (auto* control = dynamic_cast<UIControl*>(shown.view.get()))
        forwarder_->forwardChanges(*item, &UIBarItem::enabled, [control](bool enabled) { control->setEnabled(enabled); });
    auto* button = dynamic_cast<UIButton*>(shown.view.get());
    if (!button) return;
    forwarder_->forwardChanges(*item, &UIBarItem::title, [=, this](const std::string& title) {
        if (auto* own = dynamic_cast<FUEBarButton*>(button))
            own->showTitleOfItem(*item);
        else
            button->setTitle(title, UIControlStateNormal);
        fit({strong(item), strong(button)});
    });
    forwarder_->forwardChanges(*item, &UIBarItem::image, [=, this](const std::shared_ptr<UIImage>& image) {
        button->setImage(image, UIControlStateNormal);
        fit({strong(item), strong(button)});
    });
}

void FUEButtonBar::didTapButton(UIControl& button, const UIEvent& event) {
    const auto tapped = std::find_if(shown_.begin(), shown_.end(), [&](auto& shown) { return shown.view.get() == &button; });
    if (tapped == shown_.end()) return;
    const auto item = tapped->item;  // the action may change the items
    const bool passesButton = FUEButtonBarPassesButtonAsSender() && !hotfix_enableUIKitTargetActionBehavior;
    if (const auto action = item->action) (*action)(passesButton ? static_cast<NSObject&>(button) : *item, &event, &button);
}

// Layout

CGSize FUEButtonBar::sizeThatFits(CGSize) const {
    double width = 0;
    for (auto& shown : shown_) width += shown.view->frame().width;
    return {width, FUEBarHeight()};
}

void FUEButtonBar::setButtonTitleBaseline(double y) {
    if (std::exchange(baseline_, y) != y) setNeedsLayout();
}

void FUEButtonBar::layoutSubviews() {
    double taken = 0;
    for (auto& shown : shown_) {
        const double width = shown.view->frame().width;
        // From the right in a bar of 320, widths of 60 and 40 start at 260 and 220: the first item
        // stands at the edge.
        shown.view->setFrame({direction_ == FromLeft ? taken : bounds().width - taken - width, 0, width, bounds().height});
        taken += width;
        auto* button = dynamic_cast<UIButton*>(shown.view.get());
        if (button && baseline_ > 0 && !button->titleForState(UIControlStateNormal).value_or("").empty()) alignButtonBaseline(*button);
    }
}

/// Both insets change: a centred title moves only by half of one.
void FUEButtonBar::alignButtonBaseline(UIButton& button) const {
    const CGRect title = button.titleRectForContentRect(button.contentRectForBounds(button.bounds()));
    // The descender is negative, so maxY plus descender is the baseline. In a button at y 0, with
    // baseline_ at 30, a title ending at 32 and a descender of -4, it lies at 28 and down is 2. A
    // further layout with nothing changed finds 0 and adds nothing.
    const double down = baseline_ - (button.frame().y + title.maxY() + button.titleLabel()->font().descender());
    UIEdgeInsets insets = button.titleEdgeInsets();
    insets.top += down;
    insets.bottom -= down;
    button.setTitleEdgeInsets(insets);
}

// The usual views

CGSize FUEButtonBarButton::sizeThatFits(CGSize size) const {
    const CGSize fitting = FUEBarButton::sizeThatFits(size);
    return {std::max(fitting.width, minimumWidth), fitting.height};
}

static UIEdgeInsets contentInsetsOfBarButton(const FUEBarButton& button, const UIEdgeInsets& ofItem, bool isFromLeft, unsigned hints) {
    // The item's insets are written for a bar at the right edge.
    double leading = ofItem.right, trailing = ofItem.left;
    if (button.hasTitle()) {
        leading += FUEBarButton::titlePadding;
        trailing += FUEBarButton::titlePadding;
    } else if (button.currentImage()) {
        leading += FUEBarButton::imagePadding + (hints & FUEButtonBarLayoutHintFirst ? FUEBarEdgeMargin() : 0);
        trailing += FUEBarButton::imagePadding + (hints & FUEButtonBarLayoutHintLast ? FUEBarEdgeMargin() : 0);
    }
    // Item insets of 3 left and 8 right keep their sides in a bar from the right and come out as 8
    // left and 3 right in one from the left, before padding.
    return {ofItem.top, isFromLeft ? leading : trailing, ofItem.bottom, isFromLeft ? trailing : leading};
}

std::shared_ptr<UIView> FUEBarButtonItemBuilder::buttonBarViewForItem(FUEButtonBar& bar, UIBarButtonItem& item, unsigned layoutHints) {
    // The item's own view is returned as it is: no target is added here, so this doesn't bring its
    // taps to didTapButton.
    if (auto own = fue_takeView(item.customView)) return own;
    const auto button = make<FUEButtonBarButton>();
    button->setDisabledAlpha(disabledBarButtonAlpha);
    button->setCustomTitleColor(buttonTitleColor);
    button->setTitleColor(UIColor::colorWithWhite(0.5), UIControlStateHighlighted);
    button->setUnderlyingColor(buttonUnderlyingColor);
    button->showItem(item);
    const bool isFromLeft = bar.layoutDirection() == FUEButtonBar::FromLeft;
    // Comes after showItem, since the padding depends on whether the button has a title or an
    // image by now.
    button->setContentEdgeInsets(contentInsetsOfBarButton(*button, fue_layoutInsets(item), isFromLeft, layoutHints));
    button->addTarget({&bar, &FUEButtonBar::didTapButton}, UIControlEventTouchUpInside);
    return button;
}

}  // namespace dulm
