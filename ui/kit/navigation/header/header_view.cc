#include "ui/kit/navigation/header/header_view.h"

#include <limits>

#include "ui/kit/core/view_additions.h"
#include "ui/kit/navigation/header/bar_views.h"
#include "ui/kit/navigation/transitions/transition.h"

namespace dulm {

constexpr double headerShadowOpacity = 0.4, headerShadowFadeDuration = 0.15F;

static bool isVisibleColor(const std::optional<UIColor>& color) { return color && *color != UIColor::clearColor(); }

std::shared_ptr<UIView> FUETransitionableView::transitioningCopy() {
    auto copy = make<UIView>(frame());
    copy->setBackgroundColor(backgroundColor());
    return copy;
}

void FUENavigationHeaderBevelView::setStrokeColor(std::optional<UIColor> color) {
    if (color == strokeColor_) return;
    strokeColor_ = std::move(color);
    setNeedsDisplay();
}

void FUENavigationHeaderBevelView::drawRect(CGContext& context, const CGRect&) {
    const double thickness = UIScreen::mainScreen().scale() > 1 ? 0.5 : 1;
    if (isVisibleColor(strokeColor_)) context.fill(CGRect(0, bounds().height - thickness, bounds().width, thickness), *strokeColor_);
}

FUENavigationHeaderView::FUENavigationHeaderView(const CGRect& frame, FUENavigationStyle style) : UIView(frame), style_(std::move(style)) {
    layer()->setShadowOffset({0.5, 0.5});
    layer()->setShadowRadius(4);
    autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleBottomMargin;
    defaultBackgroundView_->autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleHeight;
    addSubview(defaultBackgroundView_);
    addSubview(statusBarBackgroundView_);
    updateViewWithStyle();
}

// What the item says

void FUENavigationHeaderView::updateViewWithNavigationItem(UINavigationItem& item) {
    removeItemViews();
    updateTitle(item);
    leftBarViews_ = viewsFromBarButtonItems(item.leftBarButtonItems);
    rightBarViews_ = viewsFromBarButtonItems(item.rightBarButtonItems);
    if (std::dynamic_pointer_cast<FUEBackButtonItem>(item.leftBarButtonItem())) leftBarViews_.front()->setHidden(item.hidesBackButton);
    setNeedsLayout();
}

void FUENavigationHeaderView::updateTitle(UINavigationItem& item) {
    const auto titleView = fue_takeView(item.titleView);
    if (titleView != titleView_) fue_removeSubview(*this, std::exchange(titleView_, titleView));
    showTitle(titleView ? std::string() : item.title.get());
    const std::shared_ptr<UIView> shown = titleView ? titleView : titleLabel_;
    if (shown) insertSubview(shown, subviews().size() - leftBarViews_.size() - rightBarViews_.size());  // below the buttons
    setNeedsLayout();
}

void FUENavigationHeaderView::removeItemViews() {
    fue_removeSubview(*this, std::exchange(titleLabel_, nullptr));
    fue_removeSubview(*this, std::exchange(titleView_, nullptr));
    for (Views* side : {&leftBarViews_, &rightBarViews_})
        for (auto& view : std::exchange(*side, {})) view->removeFromSuperview();
}

void FUENavigationHeaderView::showTitle(const std::string& title) {
    if (title.empty()) return fue_removeSubview(*this, std::exchange(titleLabel_, nullptr));
    if (!titleLabel_) {
        titleLabel_ = make<UILabel>();
        titleLabel_->setFont(navigationBarTitle());
        titleLabel_->setAccessibilityTraits(titleLabel_->accessibilityTraits() | UIAccessibilityTraitHeader);
        updateTitleLabelWithStyle();
    }
    titleLabel_->setText(title);
}

FUENavigationHeaderView::Views FUENavigationHeaderView::viewsFromBarButtonItems(const UINavigationItem::Items& items) {
    Views views;
    for (auto& item : items) {
        const auto view = viewFromBarButtonItem(item);
        view->tag = item->tag;
        view->sizeToFit();
        if (item->width > 0) view->setFrame({view->frame().origin(), {item->width, view->frame().height}});
        addSubview(view);
        views.push_back(view);
    }
    return views;
}

std::shared_ptr<UIView> FUENavigationHeaderView::viewFromBarButtonItem(const UINavigationItem::Item& item) const {
    if (auto own = fue_takeView(item->customView)) return make<FUENavigationCustomBarButtonContainer>(std::move(own));
    const auto button = make<FUENavigationBarButton>();
    button->setTintColor(style_.headerIconTintColor());
    button->setCustomTitleColor(style_.headerIconTintColor());
    button->titleLabel()->setFont(navigationBarButtonTitle());
    button->showItem(*item);
    button->layoutInsets = fue_layoutInsets(*item);
    button->sendTapsTo(item);
    return button;
}

static void updateBarButtonView(UIView& view, UIBarButtonItem& item, FUENavigationHeaderView::ItemKey changed) {
    using Key = FUENavigationHeaderView::ItemKey;
    if (auto* container = dynamic_cast<FUENavigationCustomBarButtonContainer*>(&view)) {
        if (changed == Key::CustomView) container->setCustomView(fue_takeView(item.customView));
        return;
    }
    auto& button = static_cast<FUENavigationBarButton&>(view);
    switch (changed) {
        case Key::Enabled:
            return button.setEnabled(item.enabled.get());
        case Key::Image:
            return button.setImage(item.image.get(), UIControlStateNormal);
        case Key::Title:
            return button.showTitleOfItem(item);
        case Key::AccessibilityLabel:
            return button.setAccessibilityLabel(item.accessibilityLabel());
        case Key::AccessibilityValue:
            return button.setAccessibilityValue(item.accessibilityValue());
        case Key::CustomView:
            return;
    }
}

void FUENavigationHeaderView::updateBarButtonItem(UIBarButtonItem& item, const UINavigationItem& navigationItem, ItemKey changed) {
    const auto viewAmong = [&](const UINavigationItem::Items& items, const Views& views) {
        const size_t index = size_t(std::find(items.begin(), items.end(), strong(&item)) - items.begin());
        return index < std::min(items.size(), views.size()) ? views[index] : nullptr;
    };
    auto view = viewAmong(navigationItem.leftBarButtonItems, leftBarViews_);
    if (!view) view = viewAmong(navigationItem.rightBarButtonItems, rightBarViews_);
    if (!view) return;
    updateBarButtonView(*view, item, changed);
    setNeedsLayout();
}

// What the style and the screen say

void FUENavigationHeaderView::updateNavigationStyle(FUENavigationStyle style) {
    style_ = std::move(style);
    updateViewWithStyle();
}

void FUENavigationHeaderView::setBannerView(std::shared_ptr<UIView> view) {
    replaceSubview(bannerView_, std::move(view), *statusBarBackgroundView_);
}

void FUENavigationHeaderView::setCustomBackgroundView(std::shared_ptr<UIView> view) {
    replaceSubview(customBackgroundView_, std::move(view), *defaultBackgroundView_);
}

void FUENavigationHeaderView::replaceSubview(std::shared_ptr<UIView>& place, std::shared_ptr<UIView> view, const UIView& above) {
    if (view == place) return;
    fue_removeSubview(*this, place);
    place = std::move(view);
    if (place) insertSubviewAbove(place, &above);
    updateViewWithStyle();
}

void FUENavigationHeaderView::updateViewWithStyle() {
    defaultBackgroundView_->setBackgroundColor(style_.headerBackgroundColor);
    statusBarBackgroundView_->setBackgroundColor(style_.statusBarBackgroundColor);
    statusBarBackgroundView_->setHidden(!isVisibleColor(style_.statusBarBackgroundColor));
    if (bannerView_) bannerView_->setHidden(!style_.bannerVisibility);
    if (titleLabel_) updateTitleLabelWithStyle();
    updateBevel();
    const bool isAutomatic = style_.headerShadowBehavior == FUENavigationStyle::ShadowAutomatic;
    showShadow(isAutomatic ? (state_ & ContentIsScrolledUnder) != 0 : style_.headerShadowBehavior == FUENavigationStyle::ShadowAlways);
    setNeedsLayout();
}

void FUENavigationHeaderView::updateTitleLabelWithStyle() {
    const bool shrinks = style_.headerTitleMinimumScaleFactor > std::numeric_limits<float>::epsilon();
    titleLabel_->setTextColor(style_.headerTitleTintColor());
    titleLabel_->setAdjustsFontSizeToFitWidth(shrinks);
    titleLabel_->setMinimumScaleFactor(shrinks ? style_.headerTitleMinimumScaleFactor : 0);
}

void FUENavigationHeaderView::updateBevel() {
    if (!bevelView_ && isVisibleColor(style_.headerBevelColor)) {
        bevelView_ = make<FUENavigationHeaderBevelView>();
        addSubview(bevelView_);
    }
    if (bevelView_) bevelView_->setStrokeColor(style_.headerBevelColor);
}

void FUENavigationHeaderView::setHeaderViewState(unsigned state) {
    if (std::exchange(state_, state) == state) return;
    orStandardAnswers<FUENavigationCustomHeaderBackground>(customBackgroundView_)->navigationHeaderViewDidChangeState(state);
}

void FUENavigationHeaderView::setShadowEnabled(bool enabled) {
    if (style_.headerShadowBehavior == FUENavigationStyle::ShadowAutomatic) showShadow(enabled);
}

void FUENavigationHeaderView::showShadow(bool shown) {
    const double opacity = shown ? headerShadowOpacity : 0;
    if (opacity == layer()->shadowOpacity()) return;
    CABasicAnimation fade("shadowOpacity");
    fade.toValue = opacity;
    fade.duration = headerShadowFadeDuration;
    layer()->addAnimation(fade, "opacityAnimation");
    UIView::performWithoutAnimation([&] { layer()->setShadowOpacity(opacity); });
}

// Layout

void FUENavigationHeaderView::layoutSubviews() {
    FUENavigationHeaderLayout layout{style_, leftBarViews_, rightBarViews_, titleLabel_};
    layout.evaluateWithBounds(bounds());
    const auto place = [](const std::shared_ptr<UIView>& view, const CGRect& frame) {
        if (view) view->setFrame(frame);
    };
    place(defaultBackgroundView_, layout.headerBackgroundFrame);
    place(customBackgroundView_, layout.headerBackgroundFrame);
    place(statusBarBackgroundView_, layout.statusBarFrame);
    place(bannerView_, layout.bannerFrame);
    place(titleLabel_, layout.titleFrame);
    place(titleView_, layout.titleFrame);
    place(bevelView_, layout.headerBevelFrame);
    layer()->setShadowPath(UIBezierPath::bezierPathWithRect(layout.headerBackgroundFrame));
    if (titleLabel_) titleLabel_->setFont(layout.titleFont);
    for (size_t i = 0; i < leftBarViews_.size(); ++i) applyLayout(layout.leftBarItemLayouts[i], *leftBarViews_[i]);
    for (size_t i = 0; i < rightBarViews_.size(); ++i) applyLayout(layout.rightBarItemLayouts[i], *rightBarViews_[i]);

    const auto follower = orStandardAnswers<FUENavigationCustomHeaderBackground>(customBackgroundView_);
    follower->navigationHeaderViewDidLayoutSubviewsWithLayout(*this, layout);
    // A subclass mirrors when it has placed its own views, too.
    if (FUEIsRunningiOS9OrLater() && typeid(*this) == typeid(FUENavigationHeaderView)) fue_relayoutSubviewsForRTL(*this);
}

void FUENavigationHeaderView::applyLayout(const FUENavigationHeaderItemLayout& layout, UIView& barView) const {
    barView.setFrame(layout.frame);
    auto* button = dynamic_cast<FUENavigationBarButton*>(&barView);
    if (!button) return;
    button->backgroundEdgeInsets = layout.backgroundInsets;
    button->setContentEdgeInsets(layout.contentInsets);
    if (!button->hasTitle() || !shouldAlignTextButtonsWithTitle()) return;
    const double ownBaseline = layout.frame.y + button->textBaselineForBounds(button->bounds());
    button->setFrame(layout.frame.movedBy(0, fue_textBaseline(*titleLabel_) - ownBaseline).integral());
}

bool FUENavigationHeaderView::shouldAlignTextButtonsWithTitle() const {
    const bool buttonsAreAtTop = style_.headerBarButtonItemBehavior == FUENavigationStyle::BarButtonsAtTop;
    return titleLabel_ &&
           style_.headerTitleBehavior == (buttonsAreAtTop ? FUENavigationStyle::TitleAtTop : FUENavigationStyle::TitleAtBottom);
}

std::shared_ptr<UIView> FUENavigationHeaderView::hitTest(CGPoint point, const UIEvent* event) {
    auto hit = UIView::hitTest(point, event);
    const bool passes = style_.headerInteractionBehavior == FUENavigationStyle::HeaderPassesTouches && !(state_ & ContentIsScrolledUnder);
    const bool isBackground = hit.get() == this || hit == customBackgroundView_ || hit == defaultBackgroundView_;
    return passes && isBackground ? nullptr : hit;
}

std::optional<UIAccessibility::Elements> FUENavigationHeaderView::accessibilityElements() const {
    Elements elements(leftBarViews_.begin(), leftBarViews_.end());
    elements.push_back(titleLabel_);
    elements.push_back(titleView_);
    elements.insert(elements.end(), rightBarViews_.rbegin(), rightBarViews_.rend());
    elements.push_back(customBackgroundView_);
    std::erase(elements, nullptr);
    return elements;
}

// Transitions

static FUETransitioning::Keys withKeysOfHeader(bool offersOwn, const FUETransitioning::Keys& ofBackground) {
    auto keys = offersOwn ? FUENavigationHeaderView::transitioningViewKeys() : FUETransitioning::Keys();
    keys.insert(keys.end(), ofBackground.begin(), ofBackground.end());
    return keys;
}

FUETransitioning::Keys FUENavigationHeaderView::outgoingTransitioningViewKeysForTransition(FUETransition& transition) {
    return withKeysOfHeader(transition.isPop(), background()->outgoingTransitioningViewKeysForTransition(transition));
}

FUETransitioning::Keys FUENavigationHeaderView::incomingTransitioningViewKeysForTransition(FUETransition& transition) {
    return withKeysOfHeader(transition.isPush(), background()->incomingTransitioningViewKeysForTransition(transition));
}

std::shared_ptr<UIView> FUENavigationHeaderView::outgoingTransitioningViewForKey(const std::string& key, FUETransition& transition) {
    if (auto view = background()->outgoingTransitioningViewForKey(key, transition)) return view;
    if (key == kFUETransitionNavHeaderBackgroundKey) return defaultBackgroundView_;
    return key == kFUETransitionNavHeaderTitleKey ? titleLabel_ : nullptr;
}

std::optional<FUETransitioningViewLayout> FUENavigationHeaderView::incomingTransitioningViewLayoutForKey(const std::string& key,
                                                                                                         FUETransition& transition,
                                                                                                         UIView& copy,
                                                                                                         const CGRect& containerBounds) {
    if (auto layout = background()->incomingTransitioningViewLayoutForKey(key, transition, copy, containerBounds)) return layout;
    if (key == kFUETransitionNavHeaderBackgroundKey) return defaultBackgroundView_->incomingLayout();
    return {};
}

void FUENavigationHeaderView::willBeginTransition(FUETransition& transition, UIViewController* to) {
    background()->willBeginTransition(transition, to);
}

void FUENavigationHeaderView::didEndTransition(FUETransition& transition, UIViewController* to) {
    background()->didEndTransition(transition, to);
}

void FUENavigationHeaderView::transitionWillRemoveTransitioningView(FUETransition& transition, UIView& copy, const std::string& key) {
    background()->transitionWillRemoveTransitioningView(transition, copy, key);
}

void FUENavigationHeaderView::transitionDidRemoveTransitioningView(FUETransition& transition, UIView& copy, const std::string& key) {
    background()->transitionDidRemoveTransitioningView(transition, copy, key);
}

void FUENavigationHeaderView::transitionWillAddTransitioningView(FUETransition& transition, UIView& copy, const std::string& key) {
    background()->transitionWillAddTransitioningView(transition, copy, key);
}

void FUENavigationHeaderView::transitionDidAddTransitioningView(FUETransition& transition, UIView& copy, const std::string& key) {
    background()->transitionDidAddTransitioningView(transition, copy, key);
}

bool FUENavigationHeaderView::transitionShouldReparentTransitioningView(FUETransition& transition, UIView& copy, const std::string& key) {
    return background()->transitionShouldReparentTransitioningView(transition, copy, key);
}

}  // namespace dulm
