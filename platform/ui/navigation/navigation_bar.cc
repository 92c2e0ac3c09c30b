/*
 * Builds the bar's buttons and title from the last item of its list and places them. A change of
 * look or of items throws the old views away and builds new ones, and watches set during the build
 * lead later changes of the shown item back to the same rebuild. A new title text alone is written
 * into the label that is there. Frames are set apart from this, in the layout pass that each
 * rebuild asks for.
 */
#include "platform/ui/navigation/navigation_bar.h"

#include "platform/system/device.h"
#include "platform/ui/toolbar.h"

namespace dulm {

constexpr double barMargin = 10, betweenBarButtons = 12, widestBackTitle = 110;

UINavigationBar::UINavigationBar(const CGRect& frame) : UIView(frame) {
    line_->setBackgroundColor(UIColor::colorWithWhite(0, 0.3));
    addSubview(background_);
    addSubview(line_);
}

void UINavigationBar::didMake() {
    // The title label takes its font and colour only when it is made, so a change of look needs a
    // full rebuild too.
    const auto changed = [this](auto&, auto&) { follow(); };
    barStyle.watch(this, changed);
    barTintColor.watch(this, changed);
    translucent.watch(this, changed);
    titleTextAttributes.watch(this, changed);
    follow();
}

void UINavigationBar::setItems(Items items) {
    // Compares pointers, not contents: the same list again keeps the buttons, and changes inside
    // an item arrive through the watches.
    if (items == items_) return;
    items_ = std::move(items);
    follow();
}

void UINavigationBar::follow() {
    const UIColor paper = barTintColor.get().value_or(UIColor::colorWithWhite(barStyle == UIBarStyleBlack ? 0.1 : 0.97));
    background_->setBackgroundColor(paper.colorWithAlphaComponent(translucent ? 0.96 : 1));
    for (Views* views : {&left_, &right_})
        for (auto& view : std::exchange(*views, {})) view->removeFromSuperview();
    if (title_) std::exchange(title_, nullptr)->removeFromSuperview();
    // Replaced before showItem() ties new watches to it. The closures there compare the watcher
    // they captured with this one, so a call left over from the build just replaced doesn't
    // rebuild again.
    watcher_ = make<NSObject>();
    if (topItem()) showItem();
    setNeedsLayout();
}

void UINavigationBar::showItem() {
    UINavigationItem& item = *topItem();
    const auto watch = [this](auto&... properties) {
        const auto changed = [this, watcher = watcher_.get()](auto&, auto&) {
            if (watcher == watcher_.get()) follow();
        };
        (properties.watch(watcher_.get(), weakly(this, changed)), ...);
    };
    watch(item.titleView, item.leftBarButtonItems, item.rightBarButtonItems, item.hidesBackButton, item.leftItemsSupplementBackButton);
    if (const auto before = backItem()) watch(before->title, before->backBarButtonItem);

    UINavigationItem::Items left = item.leftBarButtonItems;
    // Left items of its own take the back button's place, unless the item says they supplement it.
    // With {A} and that flag the order is {back, A}.
    if (backItem() && !item.hidesBackButton && (left.empty() || item.leftItemsSupplementBackButton))
        left.insert(left.begin(), backButtonItem());
    left_ = viewsOf(left);
    title_ = item.titleView.get() ? item.titleView.get() : titleLabel();
    addSubview(title_);
    const auto retitled = [this](auto&, const std::string& title) {  // the buttons stay, for a finger may be on one
        // A custom title view may itself be a label, so the cast alone isn't enough; such a view
        // keeps its own text.
        auto* label = dynamic_cast<UILabel*>(title_.get());
        if (!label || topItem()->titleView.get()) return;
        label->setText(title);
        setNeedsLayout();
    };
    item.title.watch(watcher_.get(), weakly(this, retitled));
    right_ = viewsOf(item.rightBarButtonItems);
}

UINavigationBar::Views UINavigationBar::viewsOf(const UINavigationItem::Items& items) {
    Views views;
    for (auto& item : items) {
        item->title.watch(watcher_.get(), weakly(this, [this](auto&, auto&) { setNeedsLayout(); }));
        views.push_back(item->customView.get() ? item->customView.get() : make<UIBarButton>(item));
        addSubview(views.back());
    }
    return views;
}

// Call it only when there is a back item. A given back button's title is used as it is, while the
// title of the screen before gives way to "Back" when it is empty or wider than 110 points.
std::shared_ptr<UIBarButtonItem> UINavigationBar::backButtonItem() {
    const auto given = backItem()->backBarButtonItem.get();
    std::string title = given ? given->title.get() : backItem()->title.get();
    if (!given && (title.empty() || sizeOfText(title, UIFont::systemFontOfSize(17)).width > widestBackTitle)) title = "Back";
    const auto goBack = [this] {
        // Runs a copy, so the action stays whole even if it sets backAction anew.
        if (const auto action = backAction) (*action)(*this);
    };
    const auto item = make<UIBarButtonItem>("‹ " + title, UIBarButtonItemStylePlain, UIAction(this, goBack));
    item->setAccessibilityLabel(title);
    item->setAccessibilityIdentifier("Back");
    return item;
}

std::shared_ptr<UIView> UINavigationBar::titleLabel() const {
    const TextAttributes look = titleTextAttributes;
    const auto label = make<UILabel>();
    label->setText(topItem()->title);
    label->setFont(look.font.value_or(UIFont::boldSystemFontOfSize(17)));
    label->setTextColor(look.foregroundColor.value_or(barStyle == UIBarStyleBlack ? UIColor::whiteColor() : UIColor::blackColor()));
    label->setAccessibilityTraits(UIAccessibilityTraitHeader);
    return label;
}

/// Gives the width that they take.
double UINavigationBar::placeButtons(const Views& views, bool fromRight) {
    // Widths of 40 and 30 from the left stand at x = 10 and 62 and give 104, the gap after the
    // last one included. From the right the first item is outermost. No views give just the
    // margin, 10.
    double taken = barMargin;
    for (auto& view : views) {
        const auto* button = dynamic_cast<UIBarButton*>(view.get());
        CGSize size = button ? CGSize{std::ceil(button->sizeThatFits({}).width), bounds().height} : view->bounds().size();
        if (button && button->item()->width > 0) size.width = button->item()->width;
        view->setFrame({{fromRight ? bounds().width - taken - size.width : taken, (bounds().height - size.height) / 2}, size});
        taken += size.width + betweenBarButtons;
    }
    return taken;
}

/// The title stands in the middle as long as the buttons let it.
void UINavigationBar::layoutSubviews() {
    // A bar at y = 20 gets a background from -20 that is 64 high. A bar above its superview's top
    // adds nothing.
    const double above = std::max(frame().y, 0.0), hair = 1 / UIDevice::current().screenScale;
    background_->setFrame({0, -above, bounds().width, bounds().height + above});
    line_->setFrame({0, bounds().height, bounds().width, hair});
    const double from = placeButtons(left_, false), to = bounds().width - placeButtons(right_, true);
    if (!title_) return;
    const double room = std::max(to - from, 0.0);
    CGSize size = title_->sizeThatFits({room, bounds().height});
    size.width = std::min(std::ceil(size.width), room);
    // Between 104 and 310 in a bar 320 wide, a title of 100 is centred at 110. One of 150 would
    // start at 85 and is pushed to 104.
    const double x = std::max(from, std::min(std::round((bounds().width - size.width) / 2), to - size.width));
    title_->setFrame({{x, std::round((bounds().height - size.height) / 2)}, size});
}

}  // namespace dulm
