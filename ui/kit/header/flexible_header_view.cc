/*
 * Ties the header's arithmetic to real views. Each entry point copies the scroll view's present
 * values into the state, lets the state work out the accumulator, and then writes the result to
 * the header's bounds and centre, its shadow, the scroll indicators and the status bar. Scrolling
 * arrives through `trackingScrollViewDidScroll`; after a drag or glide a display link may move the
 * accumulator on until the header rests. Offsets that change for other reasons, such as insets, a
 * turn or the status bar, are kept out by two flags and by `skipMovement`, which has to follow a
 * fresh reading of the scroll view.
 */
#include "ui/kit/header/flexible_header_view.h"

#include "ui/kit/core/animation_curve.h"
#include "ui/kit/core/view_additions.h"

namespace dulm {

constexpr double scrollViewSwitchDuration = 0.2;
constexpr double glideHidesFromShare = 0.75;  // of the greatest shift

NRVFlexibleHeaderView::NRVFlexibleHeaderView(const CGRect& frame) : UIView(frame), contentView_(make<UIView>()) {
    for (const auto& casting : {layer(), defaultShadowLayer_}) {
        casting->setShadowOffset({0, 1});
        casting->setShadowRadius(4);
    }
    // While both of these are hidden the header's own layer casts the shadow; `setShadowLayer`
    // hands that over to one of them.
    for (const auto& spare : {defaultShadowLayer_, customShadowLayer_}) {
        spare->setHidden(true);
        layer()->addSublayer(spare);
    }
    fue_fillWithSubview(*this, contentView_);
    NRVFlexibleHeaderView::setBackgroundColor(defaultBackgroundColor());
}

void NRVFlexibleHeaderView::didMake() {
    // Not in the constructor: a weak pointer to this object needs a shared owner, which exists
    // only after construction.
    UIView::didMake();
    statusBarShifter_->delegate = weak(this);
}

NRVFlexibleHeaderView::~NRVFlexibleHeaderView() { stopSettling(); }

// As a view

void NRVFlexibleHeaderView::setContentView(std::shared_ptr<UIView> view) {
    // A null view is replaced by an empty one, so `contentView_` is never null.
    if (view == contentView_) return;
    const auto old = std::exchange(contentView_, view ? std::move(view) : make<UIView>());
    fue_fillWithSubview(*this, contentView_);
    sendSubviewToBack(contentView_);
    // The caller may have moved the old view elsewhere by now; then it is left there.
    if (old->superviewOrNull() == this) old->removeFromSuperview();
}

void NRVFlexibleHeaderView::setBackgroundColor(std::optional<UIColor> color) {
    defaultShadowLayer_->setBackgroundColor(color);  // where it shows, it covers the header's own
    UIView::setBackgroundColor(std::move(color));
}

void NRVFlexibleHeaderView::setFrame(const CGRect& frame) {
    UIView::setFrame(frame);
    // A frame set from outside is corrected at once to the height and shift that the scroll view
    // calls for.
    if (!interfaceOrientationIsChanging_) updateLayout();
}

void NRVFlexibleHeaderView::layoutSubviews() {
    const double spread = layer()->shadowRadius();  // so that the shadow doesn't thin out at the corners
    // Negative insets widen the path to the left and right; its height stays that of the header.
    layer()->setShadowPath(UIBezierPath::bezierPathWithRect(bounds().insetBy({0, -spread, 0, -spread})));
    // Layers that belong to no view animate a new frame by themselves and would trail behind the
    // header.
    BWLAnimation::applyPropertiesWithoutAnimation([&] {
        for (const auto& shadow : {defaultShadowLayer_, customShadowLayer_, shadowLayer_})
            if (shadow) shadow->setFrame(bounds());
    });
}

void NRVFlexibleHeaderView::willMoveToSuperview(UIView* superview) {
    const auto scrollView = trackingScrollView();
    // Inside the scroll view the header would move with the content: at offset 400 it would lie
    // 400 points too high, and this translation brings it back.
    if (scrollView && superview == scrollView.get()) setTransform(CGAffineTransform::translation(0, scrollView->contentOffset().y));
}

void NRVFlexibleHeaderView::didMoveToSuperview() {
    if (const auto told = delegate.lock()) told->flexibleHeaderViewFrameDidChange(*this);
}

std::shared_ptr<UIView> NRVFlexibleHeaderView::hitTest(CGPoint point, const UIEvent* event) {
    const auto hit = UIView::hitTest(point, event);
    const auto isHit = [&](auto& view) { return view.lock() == hit; };
    // Just the view that was hit is compared, so a button inside a forwarding view keeps its
    // touches. The check for a null hit comes first because an expired entry locks to null and
    // would match it.
    const bool forwards = hit && (hit.get() == this || std::any_of(forwardingViews_.begin(), forwardingViews_.end(), isHit));
    return forwards ? trackingScrollView() : hit;
}

void NRVFlexibleHeaderView::forwardTouchEventsForView(const std::shared_ptr<UIView>& view) {
    // Removing it first keeps a view from being listed twice, and clears out views that have died.
    stopForwardingTouchEventsForView(view);
    if (view) forwardingViews_.push_back(view);
}

void NRVFlexibleHeaderView::stopForwardingTouchEventsForView(const std::shared_ptr<UIView>& view) {
    std::erase_if(forwardingViews_, [&](auto& one) { return one.expired() || one.lock() == view; });
}

// Room in scroll views

/// Content that rests at its top goes along, and the header may hear of that before this returns.
void NRVFlexibleHeaderView::takeRoomIn(UIScrollView& scrollView) {
    // The room is that of the maximum height, whatever the height is now, since the header is at
    // its largest when content rests at its top. The indicators' part is left to
    // `accumulatorDidChange`.
    scrollView.setRoomForBar({weak(this), maximumHeight(), scrollView.roomForBar().indicators});
}

void NRVFlexibleHeaderView::setTrackingScrollView(const std::shared_ptr<UIScrollView>& scrollView) {
    const auto old = trackingScrollView();
    const bool needsRoom = scrollView && !hasRoomIn(*scrollView);  // another header may have taken it
    if (scrollView == old && !needsRoom) return;
    // Changing insets below can scroll, and `trackingScrollViewDidScroll` returns at once while
    // there is no scroll view.
    trackingScrollView_ = {};  // meanwhile nobody's scrolling counts
    if (old && !sharedWithManyScrollViews && hasRoomIn(*old)) old->setRoomForBar({});
    if (needsRoom) takeRoomIn(*scrollView);
    trackingScrollView_ = scrollView;
    // Otherwise the distance between the offsets of two unrelated scroll views would pass for
    // movement and shift the header.
    state_.forgetMovement();

    if (!scrollView)
        accumulatorDidChange();
    else if (old)
        UIView::animateWithDuration(scrollViewSwitchDuration, [&] { updateLayout(); });
    else
        updateLayout();
}

// Call this before `setTrackingScrollView`, as it compares `next` with the scroll view that is
// still tracked.
void NRVFlexibleHeaderView::trackingScrollWillChangeToScrollView(UIScrollView& next) {
    CGPoint offset = next.contentOffset();
    if (!hasRoomIn(next)) {
        // Worked out from the offset read above, since taking room may itself scroll. With a
        // maximum of 176 and no room so far, 0 becomes -176.
        offset.y -= maximumHeight() - next.roomForBar().content;
        takeRoomIn(next);
    }
    // With the header fully shifted, the content must at least reach the top, or a gap would show
    // where the header was: with insets of 186, 176 of them the header's, that is -10. If both
    // contents are still within the header's room, the same offset gives the same height.
    const auto current = readScrollView();
    if (state_.accumulator >= state_.accumulatorMax())
        offset.y = std::max(offset.y, next.roomForBar().content - next.contentInset().top);
    else if (current && current->contentOffset().y <= 0 && offset.y <= 0)
        offset.y = current->contentOffset().y;
    next.setContentOffset(offset);
}

void NRVFlexibleHeaderView::changeContentInsets(const Job& change) {
    if (!change) return;
    const auto scrollView = trackingScrollView();
    if (!scrollView) return change();
    // The previous value is put back at the end, so that a call within another one doesn't let
    // offsets count too early.
    const bool ignored = std::exchange(ignoresOffsets_, true);
    const CGPoint offset = scrollView->contentOffset();
    const double topBefore = scrollView->contentInset().top;
    change();
    // The offset is set from the saved one, whether or not the change has scrolled: a top inset
    // going from 176 to 186 takes -176 to -186.
    if (const double more = scrollView->contentInset().top - topBefore; more != 0)
        scrollView->setContentOffset({offset.x, offset.y - more});
    ignoresOffsets_ = ignored;
    if (readScrollView()) state_.skipMovement();
}

// Settings

void NRVFlexibleHeaderView::setMinimumHeight(double height) {
    if (std::exchange(state_.minimumHeight, height) == height) return;
    // The new minimum is already stored, so `setMaximumHeight` finds the two equal and keeps it:
    // 200 over a maximum of 176 makes both 200.
    if (height > maximumHeight())
        setMaximumHeight(height);
    else
        updateLayout();
}

void NRVFlexibleHeaderView::setMaximumHeight(double height) {
    if (std::exchange(state_.maximumHeight, height) == height) return;
    // Keeps the minimum from exceeding the maximum, and comes before `takeRoomIn`, which may call
    // back into the layout.
    state_.minimumHeight = std::min(minimumHeight(), height);
    if (const auto scrollView = trackingScrollView(); scrollView && !sharedWithManyScrollViews && hasRoomIn(*scrollView))
        takeRoomIn(*scrollView);
    updateLayout();
}

void NRVFlexibleHeaderView::setShiftBehavior(NRVFlexibleHeaderShiftBehavior behavior) {
    if (std::exchange(state_.shiftBehavior, behavior) == behavior) return;
    // Whether the status bar shifts depends on paging too, so the state has to be fresh.
    readScrollView();
    statusBarShifter_->setEnabled(state_.shouldShiftStatusBar());
    if (behavior == NRVFlexibleHeaderShiftNone) shiftHeaderOnScreenAnimated(true);
}

void NRVFlexibleHeaderView::setStatusBarHintCanOverlapHeader(bool can) {
    if (std::exchange(state_.statusBarHintCanOverlapHeader, can) == can) return;
    readScrollView();
    statusBarShifter_->setEnabled(state_.shouldShiftStatusBar());
    // The hint changes the greatest shift, so a hidden header may have to move to a new resting
    // place.
    startSettling();
}

void NRVFlexibleHeaderView::setInFrontOfInfiniteContent(bool is) {
    if (std::exchange(state_.inFrontOfInfiniteContent, is) != is) updateLayout();
}

void NRVFlexibleHeaderView::setVisibleShadowOpacity(float opacity) {
    visibleShadowOpacity_ = opacity;
    accumulatorDidChange();
}

void NRVFlexibleHeaderView::setShadowLayer(std::shared_ptr<CALayer> shadow, IntensityBlock intensityDidChange) {
    intensityDidChange_ = std::move(intensityDidChange);
    // From here on one of the two spare layers is visible, also after a null, so the header's own
    // layer must not cast a second shadow.
    layer()->setShadowOpacity(0);
    if (shadowLayer_ && shadowLayer_ != shadow) shadowLayer_->removeFromSuperlayer();
    shadowLayer_ = std::move(shadow);
    if (shadowLayer_) customShadowLayer_->addSublayer(shadowLayer_);
    defaultShadowLayer_->setHidden(shadowLayer_ != nullptr);
    customShadowLayer_->setHidden(!shadowLayer_);
    setNeedsLayout();
}

// Following the scroll view

std::shared_ptr<UIScrollView> NRVFlexibleHeaderView::readScrollView() {
    const auto scrollView = trackingScrollView();
    // Cleared first, so that nothing of a scroll view that is gone stays in the state.
    state_.scroll = {};
    if (!scrollView) return nullptr;
    state_.scroll = {.offset = scrollView->contentOffset().y,
                     .rawTopInset = scrollView->contentInset().top - scrollView->roomForBar().content,
                     .bottomInset = scrollView->contentInset().bottom,
                     .contentHeight = scrollView->contentSize().height,
                     .viewHeight = scrollView->bounds().height,
                     .isTracking = scrollView->isTracking(),
                     .isPaging = scrollView->pagingEnabled};
    return scrollView;
}

void NRVFlexibleHeaderView::trackingScrollViewDidScroll() {
    const auto scrollView = trackingScrollView();
    if (!scrollView) return;
    if (superview() == scrollView) {
        setTransform(CGAffineTransform::translation(0, scrollView->contentOffset().y));
        if (scrollView->subviews().back().get() != this) scrollView->bringSubviewToFront(strong(this));
    }
    // The transform above is kept up even now, since the header has to stay in place whether or
    // not the offset counts as scrolling.
    if (interfaceOrientationIsChanging_ || ignoresOffsets_) return;
    updateLayout();
    // The layout may have scrolled in turn; what it moved must not count next time.
    state_.skipMovement();
}

void NRVFlexibleHeaderView::updateLayout() {
    if (!readScrollView()) return;
    // A finger takes over from settling, or both would pull at the accumulator.
    if (state_.scroll.isTracking) stopSettling();
    state_.follow(settling_ != nullptr);
    commitAccumulatorToFrame();
}

void NRVFlexibleHeaderView::commitAccumulatorToFrame() {
    if (!readScrollView()) return accumulatorDidChange();
    // The shifter and the delegate run foreign code that may let go of the last owner.
    const auto alive = strong(this);
    statusBarShifter_->setOffset(state_.shift());  // first: its picture is of the header where it was
    // Bounds and centre rather than the frame, because `setFrame` leads back here through
    // `updateLayout`. For a height of 76 and a shift of 56 the centre is 38 - 56 = -18, which puts
    // the top at -56.
    setBounds({bounds().origin(), {bounds().width, state_.height()}});
    setCenter({center().x, state_.height() / 2 - state_.shift()});
    accumulatorDidChange();
    phase_ = state_.phase();
    if (const auto told = delegate.lock()) told->flexibleHeaderViewFrameDidChange(*this);
}

// How far content reaches under the header: at offset -72 a header of 76 gives 76 - 72 = 4. It
// relies on the state having just been read.
double NRVFlexibleHeaderView::projectedHeaderBottomEdge(const UIScrollView& scrollView) const {
    const UIView* around = scrollView.superviewOrNull();
    // Views can be converted only within a common tree. The check for a window keeps two views
    // without one from counting as being in the same. Otherwise the header's own coordinates have
    // to do.
    const bool sharesTree = around && (isDescendantOfView(around) || (window() && window() == around->window()));
    const double bottom = sharesTree ? convertRectToView(bounds(), around).maxY() : center().y + bounds().height / 2;
    return bottom - state_.roomAboveContent();
}

void NRVFlexibleHeaderView::accumulatorDidChange() {
    const auto scrollView = readScrollView();
    if (!scrollView) return layer()->setShadowOpacity(visibleShadowOpacity_);

    shadowIntensity_ = state_.shadowIntensity(projectedHeaderBottomEdge(*scrollView));
    const bool castsItself = defaultShadowLayer_->isHidden() && customShadowLayer_->isHidden();
    (castsItself ? layer() : defaultShadowLayer_)->setShadowOpacity(float(shadowIntensity_) * visibleShadowOpacity_);
    if (intensityDidChange_) intensityDidChange_(shadowLayer_, shadowIntensity_);

    // With a greatest shift of 56 out of 76 this isn't reached, and the last 20 points stay
    // visible.
    if (const bool isGone = state_.shift() >= minimumHeight(); isGone != isHidden()) setHidden(isGone);
    // Indicators start below what is visible of the header, 76 - 56 = 20, while the content's room
    // stays unchanged. If another header holds the room now, it is left alone.
    if (hasRoomIn(*scrollView)) scrollView->setRoomForBar({weak(this), scrollView->roomForBar().content, bounds().height - state_.shift()});
}

// Coming to rest

bool NRVFlexibleHeaderView::isPartiallyShifted() {
    const auto scrollView = readScrollView();
    return scrollView && state_.isPartiallyShifted(projectedHeaderBottomEdge(*scrollView));
}

bool NRVFlexibleHeaderView::trackingScrollViewWillEndDraggingWithVelocity(CGPoint, CGPoint& targetContentOffset) {
    const auto adjusted = readScrollView() ? state_.adjustedTargetOffset(targetContentOffset.y) : std::nullopt;
    if (adjusted) targetContentOffset.y = *adjusted;
    return adjusted.has_value();
}

void NRVFlexibleHeaderView::trackingScrollViewDidEndDraggingWillDecelerate(bool decelerate) {
    // Comes first because it also reads the scroll view, on which `canShiftOffscreen` depends. If
    // a glide follows, `trackingScrollViewDidEndDecelerating` decides instead.
    const bool isHalfway = isPartiallyShifted();
    if (!state_.canShiftOffscreen()) state_.wantsToBeHidden = false;
    if (isHalfway && !decelerate) startSettling();
}

void NRVFlexibleHeaderView::trackingScrollViewDidEndDecelerating() {
    // After a glide the distance counts rather than the direction: with a greatest shift of 56,
    // the header leaves from 42 on and comes back below that.
    if (isPartiallyShifted()) shiftHeader(state_.accumulator >= glideHidesFromShare * state_.accumulatorMax(), true);
}

void NRVFlexibleHeaderView::shiftHeader(bool off, bool animated) {
    state_.wantsToBeHidden = off;
    if (animated) return startSettling();
    readScrollView();
    // Set to the greatest shift itself, without any reserve beyond it.
    state_.accumulator = off ? state_.accumulatorMax() : 0;
    commitAccumulatorToFrame();
}

void NRVFlexibleHeaderView::startSettling() {
    // At most one link may run, or the header would take two steps in a frame.
    stopSettling();
    settling_ = make<CADisplayLink>(weakly(this, [this](CADisplayLink& link) {
        // The last step is still committed after the link has stopped, so that the header reaches
        // its exact place.
        if (state_.settle(link.duration())) stopSettling();
        commitAccumulatorToFrame();
    }));
    settling_->start(LoopMode::Common);
}

void NRVFlexibleHeaderView::stopSettling() {
    if (const auto link = std::exchange(settling_, nullptr)) link->invalidate();
}

// What isn't scrolling

void NRVFlexibleHeaderView::statusBarShifterNeedsStatusBarAppearanceUpdate(NRVStatusBarShifter&) {
    const auto scrollView = trackingScrollView();
    const CGPoint offset = scrollView ? scrollView->contentOffset() : CGPoint();
    // Hiding or showing the status bar can move the content, so its offset is put back before
    // scrolling counts again.
    const bool ignored = std::exchange(ignoresOffsets_, true);
    if (const auto told = delegate.lock()) told->flexibleHeaderViewNeedsStatusBarAppearanceUpdate(*this);
    if (scrollView) scrollView->setContentOffset(offset);
    ignoresOffsets_ = ignored;
}

void NRVFlexibleHeaderView::interfaceOrientationWillChange() {
    interfaceOrientationIsChanging_ = true;
    statusBarShifter_->interfaceOrientationWillChange();
}

void NRVFlexibleHeaderView::interfaceOrientationDidChange() {
    interfaceOrientationIsChanging_ = false;
    // Before the layout, which would otherwise take the turn's change of offset for scrolling.
    if (readScrollView()) state_.skipMovement();
    updateLayout();
    statusBarShifter_->interfaceOrientationDidChange();
}

void NRVFlexibleHeaderView::viewWillTransitionToSize(CGSize, UIViewControllerTransitionCoordinator& coordinator) {
    interfaceOrientationWillChange();
    // No animation of its own; the second block, run when the transition ends, closes what the
    // line above has opened.
    coordinator.animateAlongsideTransition({}, weakly(this, [this](auto&) { interfaceOrientationDidChange(); }));
}

}  // namespace dulm
