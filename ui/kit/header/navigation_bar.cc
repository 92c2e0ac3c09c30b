/*
 * Fills and lays out a navigation bar, and stacks a top and a bottom bar inside a header. What the
 * bar shows comes from the navigation item it observes: a forwarder hands present and later values
 * to the bar's setters, which store them and ask for layout. Layout runs in a fixed order, because
 * each step reads the one before: button bars, then the title in the room they leave, then the
 * button baseline taken from the title, and mirroring last. The stack knows nothing of items and
 * just divides its height.
 */
#include "ui/kit/header/navigation_bar.h"

#include "ui/kit/core/view_additions.h"

namespace dulm {

constexpr double barTitleSideMargin = 16, barHeightAtTitleScaleOne = 56;

static double barTitleVerticalMargin() { return FUEIsPad() ? 20 : 16; }

/// What the kit keeps with a navigation item.
struct NavigationItemAdditions : NSObject {
    // Additions hang on the item under the address of `key`; its value doesn't matter. The cast
    // holds because no one else can name that key, and the factory here makes this type.
    static NavigationItemAdditions& of(UINavigationItem& item) {
        static constexpr char key = 0;
        return *static_cast<NavigationItemAdditions*>(item.attachment(&key, [] { return make<NavigationItemAdditions>(); }).get());
    }
    Property<double> maximumTitleScaleFactor = 1;
};

double fue_maximumTitleScaleFactor(UINavigationItem& item) { return NavigationItemAdditions::of(item).maximumTitleScaleFactor; }

void fue_setMaximumTitleScaleFactor(UINavigationItem& item, double factor) {
    // Factors below 1 count as 1, so 0.5 leaves the title at its normal size in a tall bar.
    NavigationItemAdditions::of(item).maximumTitleScaleFactor = std::max(factor, 1.0);
}

void FUENavigationBar::didMake() {
    UIView::didMake();
    titleLabel_->setFont(titleFont);
    titleLabel_->setAccessibilityTraits(titleLabel_->accessibilityTraits() | UIAccessibilityTraitHeader);
    addSubview(titleLabel_);
    rightButtonBar_->setLayoutDirection(FUEButtonBar::FromRight);
    for (const auto& bar : {leftButtonBar_, rightButtonBar_}) {
        // Both bars share one builder, so a colour changed there serves both, once their buttons
        // are reloaded.
        bar->setBuilder(builder_);
        addSubview(bar);
    }
}

// What it shows

void FUENavigationBar::observeNavigationItem(std::shared_ptr<UINavigationItem> item) {
    if (item == observedItem_) return;
    observedItem_ = item;
    // Replacing the forwarder ends what came from the old item. A null item stops there and clears
    // nothing: the bar keeps its last title and buttons.
    forwarder_ = item ? make<FUEKVOForwarder>(this) : nullptr;
    if (!item) return;
    using Of = UINavigationItem;
    // Sets the title at once, too. A bare `this` will do in these lambdas, since the bar owns the
    // forwarder and is locked before a later change is delivered.
    forwarder_->forward(*item, &Of::title, [this](const std::string& title) { setTitle(title); });
    forwarder_->forward(*item, &Of::hidesBackButton, [this](bool hides) { setHidesBackButton(hides); });
    forwarder_->forward(*item, &Of::leftItemsSupplementBackButton, [this](bool does) { setLeftItemsSupplementBackButton(does); });
    // Ignores the value handed over and takes the view from the item itself. The bare pointer
    // holds because the forwarder locks its source before it calls.
    forwarder_->forward(*item, &Of::titleView, [this, from = item.get()](const auto&) { showTitleView(fue_takeView(from->titleView)); });
    forwarder_->forward(*item, &Of::leftBarButtonItems, [this](Items items) { setLeftBarButtonItems(std::move(items)); });
    forwarder_->forward(*item, &Of::rightBarButtonItems, [this](Items items) { setRightBarButtonItems(std::move(items)); });
    forwarder_->forward(NavigationItemAdditions::of(*item), &NavigationItemAdditions::maximumTitleScaleFactor,
                        [this](double factor) { setMaximumTitleScaleFactor(factor); });
}

void FUENavigationBar::setTitle(const std::string& title) {
    titleLabel_->setText(title);
    setNeedsLayout();
}

void FUENavigationBar::setTitleView(std::shared_ptr<UIView> view) {
    if (observedItem_)
        observedItem_->titleView = std::move(view);  // and comes back from there
    else
        showTitleView(std::move(view));
}

void FUENavigationBar::showTitleView(std::shared_ptr<UIView> view) {
    // Removes the old view only if it is still in this bar; another parent may have taken it
    // meanwhile, and it must not be pulled out there.
    if (titleView_ && titleView_ != view && titleView_->superviewOrNull() == this) titleView_->removeFromSuperview();
    titleView_ = std::move(view);
    if (titleView_) addSubview(titleView_);
    titleLabel_->setHidden(titleView_ != nullptr);
    setNeedsLayout();
}

void FUENavigationBar::setMaximumTitleScaleFactor(double factor) {
    if (std::exchange(maximumTitleScaleFactor_, factor) != factor) setNeedsLayout();
}

void FUENavigationBar::setRightBarButtonItems(Items items) {
    rightButtonBar_->setButtonItems(std::move(items));
    setNeedsLayout();
}

FUENavigationBar::Items FUENavigationBar::buttonItemsForLeftBar() const {
    Items items = leftItems_;
    // The back item leads if it stands alone or may be joined by others. With left items [a] the
    // result is [a], or [back, a] if they supplement it; with none it is [back].
    if (backItem_ && !hidesBackButton_ && (supplementsBackButton_ || items.empty())) items.insert(items.begin(), backItem_);
    return items;
}

void FUENavigationBar::changeBuilder(std::optional<UIColor>& place, std::optional<UIColor> color) {
    place = std::move(color);
    // Buttons that exist already were built with the old colour, so both bars have to build theirs
    // again.
    leftButtonBar_->reloadButtonViews();
    rightButtonBar_->reloadButtonViews();
}

void FUENavigationBar::setHotfix_enableUIKitTargetActionBehavior(bool enable) {
    leftButtonBar_->hotfix_enableUIKitTargetActionBehavior = rightButtonBar_->hotfix_enableUIKitTargetActionBehavior = enable;
}

std::optional<UIAccessibility::Elements> FUENavigationBar::accessibilityElements() const {
    return Elements{leftButtonBar_, titleView_ ? titleView_ : titleLabel_, rightButtonBar_};
}

// Layout

void FUENavigationBar::layoutSubviews() {
    layOutButtonBars();
    layOutTitle();
    // Has to wait for `layOutTitle`, which sets the font and frame that the baseline depends on.
    const double baseline = baselineOfButtonTitles();
    leftButtonBar_->setButtonTitleBaseline(baseline);
    rightButtonBar_->setButtonTitleBaseline(baseline);
    // A subclass mirrors when it has placed its own views, too.
    if (FUEIsRunningiOS9OrLater() && typeid(*this) == typeid(FUENavigationBar)) fue_relayoutSubviewsForRTL(*this);
}

void FUENavigationBar::layOutButtonBars() {
    const bool isMirrored = FUEIsRunningiOS9OrLater() && FUEIsRTLLayout();
    // Only the direction inside the bars turns here. Their frames are set as for left to right,
    // and the mirroring at the end of layout moves them to the other side.
    leftButtonBar_->setLayoutDirection(isMirrored ? FUEButtonBar::FromRight : FUEButtonBar::FromLeft);
    rightButtonBar_->setLayoutDirection(isMirrored ? FUEButtonBar::FromLeft : FUEButtonBar::FromRight);
    leftButtonBar_->setFrame({bounds().origin(), leftButtonBar_->sizeThatFits(bounds().size())});
    const CGSize right = rightButtonBar_->sizeThatFits(bounds().size());
    rightButtonBar_->setFrame({{bounds().width - right.width, 0}, right});
}

void FUENavigationBar::layOutTitle() {
    const double margin = barTitleVerticalMargin();
    const double left = barTitleSideMargin + leftButtonBar_->frame().width, right = barTitleSideMargin + rightButtonBar_->frame().width;
    // In a bar 320 wide with a left bar of 48 and no right buttons, the title gets 64 to 304,
    // which is 240.
    CGRect area = bounds().insetBy({margin, left, margin, right});
    // Wide button bars can leave less than nothing: 100 - 64 - 64 is -28, which becomes 0.
    area = {area.origin(), {std::max(area.width, 0.0), std::max(area.height, 0.0)}};
    if (titleView_) titleView_->setFrame(area);

    // The title grows with the bar up to its maximum: at a height of 112 the ratio is 2, but a
    // maximum of 1.5 holds it at 1.5; at 28 it is 0.5.
    const double scale = std::min(maximumTitleScaleFactor_, bounds().height / barHeightAtTitleScaleOne);
    // Starts from `titleFont` and not from the label's present font, or scales would pile up with
    // each layout. A bar without height keeps the font it had.
    if (scale > 0) titleLabel_->setFont(titleFont.fontWithSize(titleFont.pointSize() * scale));
    const CGSize text = titleLabel_->sizeThatFits(area.size());
    const double y = titleStandsAtBottom() ? area.maxY() - text.height : area.y;
    titleLabel_->setFrame({area.x, y, std::min(text.width, area.width), text.height});
}

/// The title's. But one that stands at the bottom of a tall bar doesn't take them along: they would leave their buttons.
double FUENavigationBar::baselineOfButtonTitles() const {
    if (titleLabel_->isHidden()) return 0;
    const double baseline = fue_textBaseline(*titleLabel_);
    // Say the normal bar height is 56, the margin 16 and the descender -4: the limit is then 36,
    // so a title baseline of 100 gives 36 and one of 30 stays.
    return titleStandsAtBottom() ? std::min(baseline, FUEBarHeight() - barTitleVerticalMargin() + titleFont.descender()) : baseline;
}

// The stack

void NRVHeaderStackView::replace(std::shared_ptr<UIView>& place, std::shared_ptr<UIView> bar) {
    if (bar == place) return;
    // Must come before the assignment, after which `place` no longer knows the old bar.
    if (place) place->removeFromSuperview();
    place = std::move(bar);
    if (place) addSubview(place);
    setNeedsLayout();
}

static CGSize sizeOfStackedBar(const std::shared_ptr<UIView>& bar, CGSize room) { return bar ? bar->sizeThatFits(room) : CGSize(); }

CGSize NRVHeaderStackView::sizeThatFits(CGSize size) const {
    // Not the sum: with a bottom bar present the top one may be squeezed out completely, so 56
    // over 48 asks for 48. Without bars it is 0.
    return {size.width, sizeOfStackedBar(bottomBar_ ? bottomBar_ : topBar_, size).height};
}

void NRVHeaderStackView::layoutSubviews() {
    const CGSize top = sizeOfStackedBar(topBar_, bounds().size()), bottom = sizeOfStackedBar(bottomBar_, bounds().size());
    // With bars of 56 and 48, a height of 150 leaves 46 spare, and the top bar stretches to 102. A
    // height of 80 lacks 24, so the top bar keeps its 56 but starts at -24 and ends at 32, where
    // the bottom bar begins.
    const double spare = bounds().height - top.height - bottom.height;
    if (topBar_) topBar_->setFrame({0, std::min(spare, 0.0), top.width, top.height + std::max(spare, 0.0)});
    if (bottomBar_) bottomBar_->setFrame({{0, bounds().height - bottom.height}, bottom});
}

}  // namespace dulm
