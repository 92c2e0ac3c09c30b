#include "ui/kit/navigation/thick_child_controller.h"

#include <limits>

#include "platform/ui/collection/collection_view_controller.h"
#include "ui/kit/core/animation_curve.h"
#include "ui/kit/navigation/header/bar_views.h"

namespace dulm {

constexpr double insetChangeDuration = 0.3F;

static bool isBackButtonItem(const UINavigationItem::Item& item) { return std::dynamic_pointer_cast<FUEBackButtonItem>(item) != nullptr; }

static FUENavigationStyle ownStyleOr(UIViewController& screen, const FUENavigationStyle& given) {
    const auto own = fue_customization(screen)->navigationStyle();
    return own ? *own : given;
}

template <class F>
static void forEachObservedProperty(UINavigationItem& item, F visit) {
    visit(item.leftBarButtonItems);
    visit(item.rightBarButtonItems);
    visit(item.hidesBackButton);
}

template <class F>
static void forEachObservedProperty(UIBarButtonItem& item, F visit) {
    using Key = FUENavigationHeaderView::ItemKey;
    visit(item.customView, Key::CustomView);
    visit(item.enabled, Key::Enabled);
    visit(item.image, Key::Image);
    visit(item.title, Key::Title);
    visit(item.spokenLabel, Key::AccessibilityLabel);
    visit(item.spokenValue, Key::AccessibilityValue);
}

FUEThickNavigationChildController::FUEThickNavigationChildController(std::shared_ptr<UIViewController> viewController,
                                                                     const FUENavigationStyle& style, size_t navigationDepth)
    : viewController_(std::move(viewController)),
      isRoot_(navigationDepth <= 1),
      headerController_(make<FUENavigationHeaderController>(viewController_, ownStyleOr(*viewController_, style))) {}

void FUEThickNavigationChildController::didMake() {
    NSObject::didMake();
    auto leftItems = item().leftBarButtonItems.get();
    if (!isRoot_ && leftItems.empty()) item().setLeftBarButtonItem(backButtonItem(style().headerIconTintColor()));
    if (isRoot_ && std::erase_if(leftItems, isBackButtonItem)) item().leftBarButtonItems = leftItems;

    showItem();
    forEachObservedProperty(item(), [this](auto& property) { property.watch(this, [this](auto&, auto&) { showItem(); }); });
    const auto showTitle = [this](auto&, auto&) { headerController_->headerView()->updateTitle(item()); };
    item().title.watch(this, showTitle);
    item().titleView.watch(this, showTitle);
    const auto screen = fue_customization(*viewController_);
    headerController_->headerView()->setCustomBackgroundView(screen->navigationCustomHeaderBackgroundView());
    headerController_->headerView()->setBannerView(screen->navigationBannerView());
}

void FUEThickNavigationChildController::close() {
    stopTrackingScrollView();
    stopObservingBarButtonItems();
    forEachObservedProperty(item(), [this](auto& property) { property.unwatch(this); });
    item().title.unwatch(this);
    item().titleView.unwatch(this);
    headerView()->removeFromSuperview();
}

void FUEThickNavigationChildController::reparentHeaderIfNeeded() {
    const auto home = viewController_->isViewLoaded() ? viewController_->view()->superview() : nullptr;
    if (home && headerView()->superview() != home) home->insertSubviewAbove(headerView(), viewController_->view().get());
}

// The item

UINavigationItem::Item FUEThickNavigationChildController::backButtonItem(const UIColor& color) const {
    UIViewController* screen = viewController_.get();
    return make<FUEBackButtonItem>(color, UIAction(screen, [screen] { fue_backButtonTouched(*screen); }));
}

void FUEThickNavigationChildController::showItem() {
    stopObservingBarButtonItems();
    headerController_->headerView()->updateViewWithNavigationItem(item());
    startObservingBarButtonItems();
}

void FUEThickNavigationChildController::startObservingBarButtonItems() {
    observedItems_ = item().leftBarButtonItems;
    for (auto& right : item().rightBarButtonItems.get()) observedItems_.push_back(right);
    for (auto& observed : observedItems_)
        forEachObservedProperty(*observed, [this, barItem = observed.get()](auto& property, auto key) {
            property.watch(this, [=, this](auto&, auto&) { headerController_->headerView()->updateBarButtonItem(*barItem, item(), key); });
        });
}

void FUEThickNavigationChildController::stopObservingBarButtonItems() {
    for (auto& observed : std::exchange(observedItems_, {}))
        forEachObservedProperty(*observed, [this](auto& property, auto) { property.unwatch(this); });
}

// The style

void FUEThickNavigationChildController::updateNavigationStyle() {
    const auto effective = fue_internalNavigationStyle(*viewController_);
    if (!effective || effective->isEqual(style())) return;
    headerController_->updateNavigationStyle(*effective);
    const auto leftItems = item().leftBarButtonItems.get();
    if (leftItems.size() == 1 && isBackButtonItem(leftItems.front()))
        item().setLeftBarButtonItem(backButtonItem(style().colorForHeaderContentStyle()));
    else
        showItem();  // buttons get their colours when they are made
    updatePrimaryScrollViewInsets();
    updateSecondaryScrollViewInsets();
    syncSecondaryScrollViewContentOffsets();
}

void FUEThickNavigationChildController::setHeaderViewHidden(bool hidden, bool animated) {
    if (hidden == isHeaderViewHidden()) return;
    headerController_->setHeaderViewHidden(hidden, animated);
    const auto updateInsets = [&] {
        updatePrimaryScrollViewInsets();
        updateSecondaryScrollViewInsets();
    };
    if (animated)
        bwl_animateWithDuration(insetChangeDuration, BWLAnimationCurveTypeBirreloEaseInOut, updateInsets);
    else
        updateInsets();
}

UIStatusBarStyle FUEThickNavigationChildController::preferredStatusBarStyle() const {
    if (screenDecidesStatusBar()) return viewController_->preferredStatusBarStyle();
    return style().hasLightContent() ? UIStatusBarStyleLightContent : UIStatusBarStyleDefault;
}

UIStatusBarAnimation FUEThickNavigationChildController::preferredStatusBarUpdateAnimation() const {
    if (screenDecidesStatusBar()) return viewController_->preferredStatusBarUpdateAnimation();
    return style().headerUpdateAnimationBehavior == FUENavigationStyle::UpdateSlide ? UIStatusBarAnimationSlide : UIStatusBarAnimationFade;
}

bool FUEThickNavigationChildController::prefersStatusBarHidden() const {
    return screenDecidesStatusBar() ? viewController_->prefersStatusBarHidden() : headerController_->prefersStatusBarHidden();
}

// Scrolling

std::shared_ptr<UIScrollView> FUEThickNavigationChildController::primaryScrollView() const {
    const auto view = viewController_->view();
    if (auto* screen = dynamic_cast<FUENavigationDependency*>(viewController_.get())) return screen->navigationPrimaryScrollView();
    if (auto itself = std::dynamic_pointer_cast<UIScrollView>(view)) return itself;
    if (auto* holder = dynamic_cast<UIScrollViewHolder*>(view.get())) return holder->scrollView();
    auto* collection = dynamic_cast<UICollectionViewController*>(viewController_.get());
    return collection ? collection->collectionView() : nullptr;
}

void FUEThickNavigationChildController::updatePrimaryScrollView() {
    auto scrollView = primaryScrollView();
    updatePrimaryScrollViewInsets();
    headerController_->willChangeToScrollView(scrollView.get());
    stopTrackingScrollView();
    if (scrollView) startTrackingScrollView(std::move(scrollView));
}

void FUEThickNavigationChildController::startTrackingScrollView(std::shared_ptr<UIScrollView> scrollView) {
    observedScrollView_ = std::move(scrollView);
    observedScrollView_->watchContentOffset(this, [this](auto&, auto&) { observedScrollViewContentOffsetDidChange(); });
    observedScrollView_->panGestureRecognizer()->watchState(this, [this](auto&, auto& state) {
        if (const auto observed = observedScrollView_) headerController_->scrollViewPanStateDidChange(*observed, state);
    });
    observedScrollViewContentOffsetDidChange();
}

void FUEThickNavigationChildController::stopTrackingScrollView() {
    const auto observed = std::exchange(observedScrollView_, nullptr);
    if (!observed) return;
    observed->unwatchContentOffset(this);
    observed->panGestureRecognizer()->unwatchState(this);
}

void FUEThickNavigationChildController::observedScrollViewContentOffsetDidChange() {
    const auto observed = observedScrollView_;
    if (!observed) return;
    headerController_->scrollViewContentOffsetDidChange(*observed, observed->contentOffset());
    adjustSecondaryScrollViewsWithPrimaryContentOffset(observed->contentOffset());
}

void FUEThickNavigationChildController::setShouldAdjustHeaderForScrollViewChanges(bool should) {
    const bool did = std::exchange(headerController_->shouldAdjustHeaderForScrollViewChanges, should);
    if (should && !did) observedScrollViewContentOffsetDidChange();
}

void FUEThickNavigationChildController::updateSecondaryScrollViews() {
    if (const auto views = fue_customization(*viewController_)->navigationSecondaryScrollViews())
        secondaryScrollViews_.assign(views->begin(), views->end());
    updateSecondaryScrollViewInsets();
    syncSecondaryScrollViewContentOffsets();
}

void FUEThickNavigationChildController::syncSecondaryScrollViewContentOffsets() {
    if (const auto primary = primaryScrollView()) adjustSecondaryScrollViewsWithPrimaryContentOffset(primary->contentOffset());
}

/// So that no gap shows under the header when one of them takes the primary one's place.
void FUEThickNavigationChildController::adjustSecondaryScrollViewsWithPrimaryContentOffset(CGPoint primary) {
    constexpr double epsilon = std::numeric_limits<float>::epsilon();
    const bool showsHeader = style().secondaryScrollViewsHeaderBehavior == FUENavigationStyle::SecondaryShowsHeader;
    for (auto& weakSecondary : std::vector(secondaryScrollViews_)) {
        const auto secondary = weakSecondary.lock();
        if (!secondary) continue;
        const CGPoint own = secondary->contentOffset();
        if (primary.y < epsilon && (!showsHeader || own.y < epsilon)) {
            if (own != primary) secondary->setContentOffset({own.x, primary.y}, false);
        } else if (own.y < -epsilon && primary.y > style().computedHeaderMaximumHeight()) {
            secondary->setContentOffset({own.x, showsHeader ? -secondary->contentInset().top : 0}, false);
        }
    }
}

// Room for the header

void FUEThickNavigationChildController::updatePrimaryScrollViewInsets() {
    if (const auto primary = primaryScrollView())
        adjustScrollViewInsets(*primary, fue_customization(*viewController_)->navigationPrimaryScrollInsets());
}

void FUEThickNavigationChildController::updateSecondaryScrollViewInsets() {
    for (auto& weakSecondary : std::vector(secondaryScrollViews_))
        if (const auto secondary = weakSecondary.lock()) adjustScrollViewInsets(*secondary, UIEdgeInsets());
}

/// Only the header's share changes: what the screen has set itself stays.
void FUEThickNavigationChildController::adjustScrollViewInsets(UIScrollView& scrollView,
                                                               const std::optional<UIEdgeInsets>& indicatorInsets) {
    if (!viewController_->isViewLoaded() || !viewController_->wantsScrollViewInsetsAdjusted()) return;
    const double share = isHeaderViewHidden() ? 0 : style().computedHeaderMaximumHeight();
    const UIScrollView::RoomForBar before = scrollView.roomForBar();
    if (indicatorInsets) {
        scrollView.scrollIndicatorInsets = *indicatorInsets;
        scrollView.scrollIndicatorInsets.top += before.indicators;
    }
    const CGPoint offset = scrollView.contentOffset();
    scrollView.setRoomForBar({viewController_, share, share});
    const double more = share - before.content;
    if (more != 0 && offset.y < more) scrollView.setContentOffset({offset.x, offset.y - more});
}

}  // namespace dulm
