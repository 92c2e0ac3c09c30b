/*
 * Sets height, shift, shadow and status bar for one screen's header, on request and as the content
 * scrolls. Offsets go through `followOffset`, which picks a height and a shift; the end of a drag
 * goes to `handleDragEnd`, which settles the header in or out. Both move it with
 * `transformHeaderToHeight`, which gives the layer its final values and lets additive animations
 * cover the way. The last offset and the flags of the drag carry over from call to call, so the
 * scroll view's events must arrive in the order they happen.
 */
#include "ui/kit/navigation/header/header_controller.h"

#include <limits>

#include "platform/ui/navigation/navigation_controller.h"
#include "ui/kit/core/animation_curve.h"

namespace dulm {

constexpr double headerMoveDuration = 0.3F, headerFollowDuration = 0.1F;
constexpr double headerJumpsBelowPoints = 40;  // while it follows the content
// Delay and change add up to 0.3 seconds, the length of a full explicit move, so the status bar
// and the header finish together.
constexpr double statusBarChangeDuration = 0.11111111F, statusBarReturnDelay = 0.1888889F;

/// How far the content has gone up from where it rests.
static double contentDeltaForScrollView(const UIScrollView& scrollView) {
    // With an inset of 120, an offset of -120 gives 0 and one of -90 gives 30. Pulling down past
    // the rest gives a negative value.
    return scrollView.contentInset().top + scrollView.contentOffset().y;
}

FUENavigationHeaderController::FUENavigationHeaderController(std::shared_ptr<UIViewController> viewController,
                                                             const FUENavigationStyle& style)
    : viewController_(std::move(viewController)), style_(style.copy()), headerView_(make<FUENavigationHeaderView>(CGRect(), style_)) {
    headerView_->setTintColor(style_.headerTitleTintColor());
}

void FUENavigationHeaderController::didMake() {
    NSObject::didMake();
    if (isAutoHideEnabled()) setHeaderViewHidden(true);
}

// On request

void FUENavigationHeaderController::updateNavigationStyle(const FUENavigationStyle& style) {
    // Compared before the old style is overwritten. The header's bounds still include the banner,
    // so `updateHeader` has to take its height off.
    const bool hidesBanner = style_.bannerVisibility && !style.bannerVisibility;
    style_ = style.copy();
    headerView_->updateNavigationStyle(style_);
    updateHeader(true, hidesBanner);
    statusBarDidChange();
}

void FUENavigationHeaderController::setHeaderViewHidden(bool hidden, bool animated) {
    if (std::exchange(headerViewHidden_, hidden) != hidden) updateHeader(animated, false);
}

void FUENavigationHeaderController::updateHeader(bool animated, bool hidesBanner) {
    if (style_.headerUpdateAnimationBehavior == FUENavigationStyle::UpdateSlide) {
        const double height = headerView_->bounds().height - (hidesBanner ? FUENavigationStyle::bannerHeight : 0);
        // A header that hides by itself is animated even when the caller asked for no animation.
        const Motion motion = animated || isAutoHideEnabled() ? Motion::Explicit : Motion::Immediate;
        transformHeaderToHeight(std::max(minimumHeight(), std::min(height, maximumHeight())), 0, motion);
        // Reads the shift that the line before has just set: a header that is partly out already
        // counts as hidden for the status bar.
        updateStatusBarHidden(headerViewHidden_ || headerView_->transform().ty < 0, animated);
    } else if (style_.headerUpdateAnimationBehavior == FUENavigationStyle::UpdateFade) {
        UIView::animateWithDuration(headerMoveDuration, 0, UIViewAnimationOptionBeginFromCurrentState, [&] {
            headerView_->setAlpha(headerViewHidden_ ? 0 : 1);
            // Not animated on its own, so the update runs at once inside this block and fades
            // along with the header.
            updateStatusBarHidden(headerViewHidden_, false);
        });
    }
}

// With the scroll view

void FUENavigationHeaderController::scrollViewContentOffsetDidChange(UIScrollView& scrollView, CGPoint offset) {
    // Showing the header or setting the offset from in here can report a new offset, which must
    // not start a second round.
    if (handlingOffset_) return;
    if (!isScrollShrinkEnabled()) return updateHeaderStateForScrollView(scrollView);
    // Once a drag has decided where an automatically hidden header goes, the content's run-out
    // must not move it. The next drag or change of scroll view clears this.
    if (endedDragInHeaderLayoutRegion_) return;
    const double end = scrollView.contentInset().bottom + scrollView.contentSize().height - scrollView.bounds().height;
    // With 1000 points of content in a view of 600 and no bottom inset, the end is 400. A bounce
    // to 430 counts as 400, so the way back is no movement.
    offset.y = std::min(offset.y, end);  // a bounce at the end must not bring the header back
    handlingOffset_ = true;
    followOffset(scrollView, offset, std::exchange(lastOffsetY_, offset.y));
    handlingOffset_ = false;
}

void FUENavigationHeaderController::followOffset(UIScrollView& scrollView, CGPoint offset, double previousY) {
    const double scrolled = contentDeltaForScrollView(scrollView);
    const bool isPulledIn = scrolled <= 0 && isAutoHideEnabled() && headerViewHidden_;
    // With a minimum height of 56, a pull of more than 28 points brings the hidden header in for
    // good.
    if (isPulledIn && scrolled < -minimumHeight() / 2) {
        parentSetHeaderViewHidden(false);
        // The insets follow the header, which may move the content, so the offset is put back to
        // where the finger had it.
        return scrollView.setContentOffset(offset, false);
    }
    // With a maximum of 120 and a flex height of 64, the header is 120 high at rest and 90 after
    // 30 points. Past 64 it keeps its minimum height and is shifted instead. A hidden header that
    // is pulled 10 points gets a shift of 10, which offsets part of its hidden position.
    if (scrolled <= 0)
        transformHeaderToHeight(maximumHeight(), isPulledIn ? -scrolled : 0, Motion::FollowsScrolling);
    else if (scrolled <= headerFlexHeight())
        transformHeaderToHeight(maximumHeight() - scrolled, 0, Motion::FollowsScrolling);
    else
        transformHeaderToHeight(minimumHeight(), shiftPastFlexHeight(offset.y, previousY), Motion::FollowsScrolling);
    updateHeaderStateForScrollView(scrollView);
}

/// It moves as the content does, but never leaves a gap above the content's top.
double FUENavigationHeaderController::shiftPastFlexHeight(double y, double previousY) {
    // The flag is used up by a single offset, which shows the header whole; without hiding on
    // scroll it is not even read.
    if (!isScrollHideEnabled() || std::exchange(showHeaderWithNextContentOffsetChange_, false)) return 0;
    const double withContent = headerTop() + previousY - y;
    // Take a minimum height of 56 and a top at -10. Scrolling from 200 to 220 gives -30, and to
    // 260 would give -70 but stops at -56. At an offset of -40 the content starts 40 points down,
    // so the shift may not go below -16, where the header ends at 40.
    return std::min(std::max({withContent, -minimumHeight(), -y - minimumHeight()}), 0.0);
}

void FUENavigationHeaderController::scrollViewPanStateDidChange(UIScrollView& scrollView, UIGestureRecognizerState state) {
    if (state == UIGestureRecognizerStateBegan) {
        dragging_ = true;
        endedDragInHeaderLayoutRegion_ = false;
    } else if (state >= UIGestureRecognizerStateEnded && std::exchange(dragging_, false)) {
        handleDragEnd(scrollView);
    }
}

/// No header stays half out of sight.
void FUENavigationHeaderController::handleDragEnd(UIScrollView& scrollView) {
    const double scrolled = contentDeltaForScrollView(scrollView), height = minimumHeight();
    const bool contentIsShort = scrollView.contentSize().height <= scrollView.bounds().height + height;
    // Near the top, or with content too short to fill the view without the header, hiding it would
    // only leave a gap, so it stays as it is.
    if (!isScrollHideEnabled() || scrolled < maximumHeight() || scrolled <= headerFlexHeight() || contentIsShort) return;

    // Set before the header moves, so that offsets caused by that move are already ignored.
    if (isAutoHideEnabled()) endedDragInHeaderLayoutRegion_ = true;
    const double velocity = scrollView.panGestureRecognizer()->velocityInView(&scrollView).y;
    if (isAutoHideEnabled() && std::abs(velocity) > style_.headerScrollBehaviorShrinkAndHideVelocityThreshold) {
        // A fast drag is decided by its direction, not by where the header is: a negative velocity
        // means the finger went up, which hides it.
        parentSetHeaderViewHidden(velocity < 0);
    } else {
        // More than half in sight means back in. With a height of 56, a top at -20 leaves 36 and
        // shows it; a top at -30 leaves 26 and hides it.
        const bool shows = scrolled < height || headerTop() + height > height / 2;
        transformHeaderToHeight(height, shows ? 0 : -height, Motion::Explicit);
    }
    updateHeaderStateForScrollView(scrollView);
}

void FUENavigationHeaderController::willChangeToScrollView(UIScrollView* scrollView) {
    endedDragInHeaderLayoutRegion_ = false;
    if (style_.secondaryScrollViewsHeaderBehavior != FUENavigationStyle::SecondaryShowsHeader) return;
    // The last offset still belongs to the previous scroll view, so its difference from the next
    // one says nothing about movement.
    showHeaderWithNextContentOffsetChange_ = true;
    if (scrollView && scrollView->contentOffset().y < -minimumHeight())
        scrollView->setContentOffset({scrollView->contentOffset().x, -minimumHeight()});
    transformHeaderToHeight(minimumHeight(), 0, Motion::Explicit);
}

bool FUENavigationHeaderController::isInRegionJustPastLiveTransform(const UIScrollView& scrollView) const {
    // With a maximum of 120 and a minimum of 56, this holds between 120 and 176 points scrolled,
    // both ends excluded.
    const double past = contentDeltaForScrollView(scrollView) - maximumHeight();
    return past > 0 && past < minimumHeight();
}

void FUENavigationHeaderController::updateHeaderStateForScrollView(const UIScrollView& scrollView) {
    const double under = contentDeltaForScrollView(scrollView) + headerTop() - headerFlexHeight();
    // A tiny remainder from rounding must not switch the shadow on while the content just touches
    // the header. After 100 points with a flex height of 64 and the top at 0, 36 points are under
    // it; with the top at -56, none are.
    const bool isScrolled = under > std::max(headerFlexHeight() * std::numeric_limits<double>::epsilon(), 0.0);
    constexpr unsigned bit = FUENavigationHeaderView::ContentIsScrolledUnder;
    headerView_->setHeaderViewState((headerView_->headerViewState() & ~bit) | (isScrolled ? bit : 0));
    headerView_->setShadowEnabled(isScrolled);
}

/// By way of the navigation controller, so that the insets follow.
void FUENavigationHeaderController::parentSetHeaderViewHidden(bool hidden) {
    if (const auto navigation = viewController_->navigationController()) navigation->setNavigationBarHidden(hidden, true);
}

// Moving it. The layer has its new values at once; what shows catches up from wherever it is.

static void catchUp(CALayer& layer, const char* keyPath, CAValue from, CAValue to, double duration, const char* key) {
    // A jump also ends an earlier animation, which would otherwise go on adding its offset to the
    // new value.
    if (duration <= 0) return layer.removeAnimationForKey(key);
    CABasicAnimation animation(keyPath);
    // Both values are added to the layer's real one, so each animation ends at zero or identity,
    // and the layer rests on its true value.
    animation.additive = true;
    animation.fromValue = std::move(from);
    animation.toValue = std::move(to);
    animation.duration = duration;
    animation.timingFunction = BWLAnimationCurve::birreloEaseInOut();
    layer.addAnimation(animation, key);
}

void FUENavigationHeaderController::transformHeaderToHeight(double height, double verticalDelta, Motion motion) {
    if (!shouldAdjustHeaderForScrollViewChanges) return;
    // Hiding is a shift by the full maximum height on top of what was asked: 0 becomes -120 for a
    // maximum of 120.
    if (headerViewHidden_) verticalDelta -= maximumHeight();
    const bool shifts = headerView_->transform() != CGAffineTransform::translation(0, verticalDelta);
    const bool grows = std::abs(height - headerView_->bounds().height) > std::numeric_limits<float>::epsilon();
    if (!shifts && !grows) return;

    double duration = 0;
    // Keeps an animation block around the caller from animating the same layer changes a second
    // time.
    UIView::performWithoutAnimation([&] {
        if (shifts) duration = animateShift(height, verticalDelta, motion);
        // The screen's own changes run alongside for the longer of the two.
        if (grows) duration = std::max(duration, animateHeight(height, motion));
    });
    if (auto* screen = dynamic_cast<FUENavigationCustomization*>(viewController_.get())) {
        const auto alongside = [&] { screen->animateAlongsideHeaderViewChange(*headerView_); };
        bwl_animateWithDuration(duration, BWLAnimationCurveTypeBirreloEaseInOut, alongside);
    }
    updateStatusBarHidden(verticalDelta < 0, motion != Motion::Immediate);
}

double FUENavigationHeaderController::animateShift(double height, double verticalDelta, Motion motion) {
    CALayer& layer = *headerView_->layer();
    const auto shown = layer.presentationLayer();
    // From the centre on show, running animations included, to the final one. A header 56 high
    // that goes from 0 to -56 has its centre move from 28 to -28. The animation therefore starts
    // 56 below the new place, exactly where the header was.
    const double distance = height / 2 + verticalDelta - shown->transform().apply(shown->position()).y;
    const double duration = durationFromDistance(distance, motion);
    catchUp(layer, "transform", CGAffineTransform::translation(0, -distance), CGAffineTransform(), duration, "headerTransform");
    layer.setTransform(CGAffineTransform::translation(0, verticalDelta));
    return duration;
}

double FUENavigationHeaderController::animateHeight(double height, Motion motion) {
    CALayer& layer = *headerView_->layer();
    const double change = height - layer.bounds().height;
    const double duration = isScrollHideEnabled() ? durationFromDistance(change, motion) : 0;
    catchUp(layer, "bounds.size.height", -change, 0.0, duration, "headerHeight");
    // The position is the layer's centre, so half the change keeps the top edge still: growing
    // from 56 to 120 moves it down by 32.
    layer.setPosition({layer.position().x, layer.position().y + change / 2});
    layer.setBounds({layer.bounds().origin(), {layer.bounds().width, height}});
    return duration;
}

double FUENavigationHeaderController::durationFromDistance(double distance, Motion motion) const {
    const double way = std::abs(distance);
    if (motion == Motion::Immediate || (motion == Motion::FollowsScrolling && way < headerJumpsBelowPoints)) return 0;
    const double whole = motion == Motion::Explicit ? headerMoveDuration : headerFollowDuration;
    // Short ways take their share of the time: 28 points at a minimum height of 56 take 0.15 of
    // the 0.3 seconds. Longer ones take the whole and so move faster.
    return way < minimumHeight() ? whole * way / minimumHeight() : whole;
}

/// It goes at once, and comes back only when the header has nearly arrived.
void FUENavigationHeaderController::updateStatusBarHidden(bool hidden, bool animated) {
    // The flag changes at once even when the update is delayed, so a late update after another
    // change finds the newest wish.
    if (std::exchange(statusBarHidden_, hidden) == hidden) return;
    if (!animated) return statusBarDidChange();
    const auto change = [this] {
        UIView::animateWithDuration(statusBarChangeDuration, 0, UIViewAnimationOptionBeginFromCurrentState, [&] { statusBarDidChange(); });
    };
    if (hidden)
        change();
    else
        mainQueue()->after(durationFromSeconds(statusBarReturnDelay), weakly(this, change));
}

void FUENavigationHeaderController::statusBarDidChange() {
    if (const auto navigation = viewController_->navigationController()) navigation->setNeedsStatusBarAppearanceUpdate();
}

}  // namespace dulm
