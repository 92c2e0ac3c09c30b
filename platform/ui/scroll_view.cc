/*
 * Scrolls by moving the origin of the view's bounds, which is the content offset;
 * `boundsDidChange` notices each move, tells the delegate and asks for a new layout of the
 * indicators. A drag runs through `handlePan`, which follows the finger, to `letGo`, which picks a
 * target and hands it to `glide`. Animated scrolling uses `glide` as well, a display link that
 * sets the offset frame by frame. `dragging_`, `decelerating_` and `glide_` say who moves the
 * content at the moment, and `stop` ends a glide before its time.
 */
#include "platform/ui/scroll_view.h"

#include "platform/dispatch/process.h"

namespace dulm {

constexpr double animationDuration = 0.3;
constexpr double slowing = 0.998;  // of the speed is left after a millisecond

/// Tells the scroll view of every finger, not only of those that move.
class ScrollPan : public UIPanGestureRecognizer {
    void touchesBegan(const UITouches& began, const UIEvent& event) override {
        UIPanGestureRecognizer::touchesBegan(began, event);
        if (const auto scroll = std::dynamic_pointer_cast<UIScrollView>(view())) scroll->fingerCame();
    }
};

UIScrollView::UIScrollView(const CGRect& frame, std::shared_ptr<CALayer> layer) : UIView(frame, std::move(layer)), pan_(make<ScrollPan>()) {
    setClipsToBounds(true);
    for (auto& indicator : {verticalIndicator_, horizontalIndicator_}) {
        indicator->setBackgroundColor(UIColor::colorWithWhite(0, 0.35));
        indicator->setCornerRadius(1.5);
        // Above the content, whose layers are siblings of the indicators.
        indicator->setZPosition(1);
        indicator->setOpacity(0);
        this->layer()->addSublayer(indicator);
    }
}

UIScrollView::~UIScrollView() {
    // If the view goes away in the middle of a drag, the run loop must still leave its tracking
    // mode.
    setDragging(false);
    if (glide_) glide_->invalidate();
}

void UIScrollView::didMake() {
    UIView::didMake();
    addGestureRecognizer(pan_);
    pan_->addTarget({this, &UIScrollView::handlePan});
}

void UIScrollView::tell(void (UIScrollViewDelegate::*what)(UIScrollView&)) {
    if (auto told = delegate()) (told.get()->*what)(*this);
}

// The offset

void UIScrollView::boundsDidChange(const CGRect& old) {
    UIView::boundsDidChange(old);
    // A change of size alone isn't reported as scrolling. The new offset is stored before the
    // delegate hears of it.
    if (old.origin() != contentOffset()) {
        setNeedsLayout();
        offset_.set(contentOffset());
        tell(&UIScrollViewDelegate::scrollViewDidScroll);
    }
    // A larger view may reach past the end: with content 1000 high and an offset of 600, growing
    // from 400 to 500 makes 500 the last allowed offset. Without a content size the offset is left
    // alone, since pulling back would lose it.
    const bool hasGrown = bounds().width > old.width || bounds().height > old.height;
    if (hasGrown && contentSize_ != CGSize()) pullBackIn();
}

/// Between which offsets the content fills the view; a content that is too small stays at its top left.
CGRect UIScrollView::allowedOffsets() const {
    const UIEdgeInsets& inset = contentInset_;
    const double right = std::max(contentSize_.width + inset.right - bounds().width, -inset.left);
    // For content 1000 high in a view of 600, with insets of 64 above and 50 below, y runs from
    // -64 to 450. With content only 300 high both ends are -64 and the range has no height. The
    // maximum keeps the end from lying before the start, which `std::clamp` requires in `allowed`.
    const double bottom = std::max(contentSize_.height + inset.bottom - bounds().height, -inset.top);
    return {-inset.left, -inset.top, right + inset.left, bottom + inset.top};
}

CGPoint UIScrollView::allowed(CGPoint offset) const {
    const CGRect range = allowedOffsets();
    return {std::clamp(offset.x, range.x, range.maxX()), std::clamp(offset.y, range.y, range.maxY())};
}

void UIScrollView::setContentSize(CGSize size) {
    const CGSize old = std::exchange(contentSize_, size);
    if (old == size) return;
    setNeedsLayout();
    if (size.width < old.width || size.height < old.height) pullBackIn();
}

void UIScrollView::setContentInset(const UIEdgeInsets& inset) {
    const UIEdgeInsets old = std::exchange(contentInset_, inset);
    // Content resting at its top stays there: when the top inset goes from 0 to 64, the offset
    // goes from 0 to -64. `pullBackIn` wouldn't do that, because 0 is still an allowed offset.
    if (contentOffset().y == -old.top && old.top != inset.top) setContentOffset({contentOffset().x, -inset.top});
    if (old == inset) return;
    setNeedsLayout();
    pullBackIn();
}

void UIScrollView::setRoomForBar(const RoomForBar& room) {
    const RoomForBar old = std::exchange(roomForBar_, room);  // first: whoever hears of the new inset may ask
    // Only the difference is applied, so that insets set by others survive. A top inset of 100
    // with 64 for the bar becomes 80 when the bar needs 44.
    scrollIndicatorInsets.top += room.indicators - old.indicators;
    if (room.content == old.content) return;
    UIEdgeInsets inset = contentInset_;
    inset.top += room.content - old.content;
    setContentInset(inset);
}

void UIScrollView::didMoveToWindow() {
    // If the bar's owner is gone by the time the view enters a window, the room made for it is
    // taken back.
    if (window() && roomForBar_.owner.expired()) setRoomForBar({});
}

/// A finger that lets go brings it back anyway.
void UIScrollView::pullBackIn() {
    // During a glide the correction is only noted; `glide` makes it up when it arrives.
    shrankWhileGliding_ = glide_ != nullptr;
    if (!dragging_ && !glide_) setContentOffset(allowed(contentOffset()));
}

void UIScrollView::setContentOffset(CGPoint offset, bool animated) {
    // An interrupted deceleration never reaches its completion, which would have hidden the
    // indicators.
    if (decelerating_) showIndicators(false);
    stop();
    // Without a glide there is no scrollViewDidEndScrollingAnimation, also when the offset is
    // already the wanted one.
    if (!animated || offset == contentOffset()) return setContentOffset(offset);
    glide(offset, animationDuration, CAMediaTimingFunction::easeInEaseOut(),
          [this] { tell(&UIScrollViewDelegate::scrollViewDidEndScrollingAnimation); });
}

void UIScrollView::scrollRectToVisible(const CGRect& rect, bool animated) {
    // Moves as little as possible. If 400 points are clear from 100 on, a rect at 450 of size 100
    // moves the start to 150, and one at 200 of size 50 leaves it at 100. A rect that begins
    // earlier or doesn't fit is shown from its beginning.
    auto moved = [](double from, double length, double wanted, double size) {
        return wanted < from || size > length ? wanted : std::max(from, wanted + size - length);
    };
    const CGRect clear = bounds().insetBy(contentInset_);  // of bars and keyboard
    const CGPoint to{moved(clear.x, clear.width, rect.x, rect.width) - contentInset_.left,
                     moved(clear.y, clear.height, rect.y, rect.height) - contentInset_.top};
    setContentOffset(allowed(to), animated);
}

void UIScrollView::scrollToTop() {
    const auto told = delegate();
    if (!scrollsToTop || (told && !told->scrollViewShouldScrollToTop(*this))) return;
    stop();
    // The glide runs even if the content is already at its top, so the delegate gets its answer in
    // that case too.
    glide({contentOffset().x, -contentInset_.top}, animationDuration, CAMediaTimingFunction::easeInEaseOut(),
          [this] { tell(&UIScrollViewDelegate::scrollViewDidScrollToTop); });
}

/// Frame by frame, so that everybody who is told of the offset goes along.
void UIScrollView::glide(CGPoint to, double duration, const CAMediaTimingFunction& pace, std::function<void()> completion) {
    const CGPoint from = contentOffset();
    const double began = CACurrentMediaTime();
    glide_ = make<CADisplayLink>(weakly(this, [=, this](CADisplayLink& link) {
        const double passed = (link.timestamp() - began) / duration;
        const double f = passed >= 1 ? 1 : pace.at(passed);
        setContentOffset({from.x + (to.x - from.x) * f, from.y + (to.y - from.y) * f});
        // Setting the offset calls the delegate, which may have stopped this glide or begun
        // another; then the completion must not run.
        if (f < 1 || glide_.get() != &link) return;
        // Cleared first, since `pullBackIn` would otherwise only note the correction again, and
        // the completion may want to begin a new glide.
        std::exchange(glide_, nullptr)->invalidate();
        if (shrankWhileGliding_) pullBackIn();
        completion();
    }));
    glide_->start();
}

void UIScrollView::stop() {
    if (auto running = std::exchange(glide_, nullptr)) running->invalidate();
    // The flag falls before the delegate is told, so a call back into the view doesn't report the
    // end a second time.
    if (std::exchange(decelerating_, false)) tell(&UIScrollViewDelegate::scrollViewDidEndDecelerating);
}

// The finger

/// A movement along which there is nothing to scroll is left to whoever lies around.
bool UIScrollView::gestureRecognizerShouldBegin(UIGestureRecognizer& recognizer) {
    if (&recognizer != pan_.get()) return UIView::gestureRecognizerShouldBegin(recognizer);
    const CGRect range = allowedOffsets();
    const CGPoint moved = pan_->translationInView(this);
    // The larger part of the movement decides, and a tie counts as vertical. Content no wider than
    // the view leaves sideways drags to others, unless it always bounces that way.
    const bool sideways = std::abs(moved.x) > std::abs(moved.y);
    return scrollEnabled && (sideways ? range.width > 0 || alwaysBounceHorizontal : range.height > 0 || alwaysBounceVertical);
}

/// What glides stops under the finger, unless it is on its way back from beyond the edge.
void UIScrollView::fingerCame() {
    // Only a deceleration after a drag is stopped here, not a glide that the program asked for.
    stoppedByFinger_ = decelerating_ && allowed(contentOffset()) == contentOffset();
    if (!stoppedByFinger_) return;
    stop();
    showIndicators(false);
}

/// While the finger drags, what is scheduled for ordinary times waits.
void UIScrollView::setDragging(bool dragging) {
    // The run loop is told of real changes only, so entering and leaving stay in pairs.
    if (std::exchange(dragging_, dragging) != dragging) RunLoop::current().setTracking(dragging);
}

void UIScrollView::handlePan(UIPanGestureRecognizer& pan) {
    if (pan.state() == UIGestureRecognizerStateBegan) {
        stop();
        setDragging(true);
        draggedFrom_ = contentOffset();
        // Starting again from zero keeps the content from jumping by the distance the finger
        // needed to be recognized.
        pan.setTranslation({}, nullptr);
        showIndicators(true);
        tell(&UIScrollViewDelegate::scrollViewWillBeginDragging);
    }
    if (!dragging_) return;
    const CGRect range = allowedOffsets();
    auto follow = [&](double from, double finger, double least, double most, bool bouncesAlways) {
        // The offset moves against the finger. At the top edge 0, a finger 80 points down gives
        // -80, which becomes -40 with bouncing and 0 without.
        const double free = from - finger, stopped = std::clamp(free, least, most);
        if (most <= least && !bouncesAlways) return from;
        return bounces ? stopped + (free - stopped) / 2 : stopped;  // beyond the edge it follows reluctantly
    };
    const CGPoint finger = pan.translationInView(nullptr);
    const CGPoint wanted{follow(draggedFrom_.x, finger.x, range.x, range.maxX(), alwaysBounceHorizontal),
                         follow(draggedFrom_.y, finger.y, range.y, range.maxY(), alwaysBounceVertical)};
    setContentOffset(wanted);
    if (contentOffset() != wanted) {  // a watcher has put it elsewhere, and the finger goes on from there
        const CGPoint now = contentOffset(), inside = allowed(now);
        // The reverse of `follow`, which halves what lies beyond the edge: an offset of -40 with
        // the edge at 0 gives a start of -80, and the next move begins at -40 again.
        draggedFrom_ = {2 * now.x - inside.x, 2 * now.y - inside.y};
        pan.setTranslation({}, nullptr);
    }
    // A cancelled pan lets go without speed, so it only settles within the edges or on a page.
    if (pan.state() >= UIGestureRecognizerStateEnded)
        letGo(pan.state() == UIGestureRecognizerStateEnded ? pan.velocityInView(nullptr) : CGPoint());
}

void UIScrollView::letGo(CGPoint velocity) {
    // The delegate may drop the last reference to this view in one of the calls below.
    const auto alive = strong(this);
    const CGPoint speed{-velocity.x / 1000, -velocity.y / 1000};
    // In points per millisecond, the shrinking speeds add up to 1 / 0.002 = 500 times the first
    // one: a finger going up at 1000 points a second carries the content 500 points on.
    const double reach = 1 / (1 - slowing);
    CGPoint target = allowed({contentOffset().x + speed.x * reach, contentOffset().y + speed.y * reach});
    if (pagingEnabled) {  // to the next page at most
        auto page = [](double from, double now, double speed, double size) {
            if (size <= 0) return now;
            // With pages of 300, a drag from 300 to 390 is nearest to page 1. Let go without speed
            // it returns to 300, with a forward speed it goes to 600, with a backward one to 0.
            const double start = std::round(from / size), nearest = std::round(now / size);
            return size * (speed > 0 ? std::max(start + 1, nearest) : speed < 0 ? std::min(start - 1, nearest) : nearest);
        };
        target = allowed({page(draggedFrom_.x, contentOffset().x, speed.x, bounds().width),
                          page(draggedFrom_.y, contentOffset().y, speed.y, bounds().height)});
    }
    if (auto told = delegate()) told->scrollViewWillEndDragging(*this, speed, target);
    setDragging(false);
    // Measured after the delegate has had the target, so that a change it makes to it counts.
    const double way = std::hypot(target.x - contentOffset().x, target.y - contentOffset().y);
    const bool glides = way > 0.5;
    if (auto told = delegate()) told->scrollViewDidEndDragging(*this, glides);
    if (!glides || dragging_) {
        setContentOffset(target);
        return showIndicators(false);
    }
    decelerating_ = true;
    tell(&UIScrollViewDelegate::scrollViewWillBeginDecelerating);
    const bool returns = allowed(contentOffset()) != contentOffset();  // from beyond the edge
    // The time until less than half a point remains, from way * 0.998^t = 0.5. For 100 points that
    // is about 2.6 seconds; 500 points would take about 3.5 and are cut to 3.
    const double duration = returns ? animationDuration : std::clamp(std::log(way * 2) / -std::log(slowing) / 1000, animationDuration, 3.0);
    glide(target, duration, CAMediaTimingFunction(0.1f, 0.6f, 0.2f, 1), [this] {
        decelerating_ = false;
        showIndicators(false);
        tell(&UIScrollViewDelegate::scrollViewDidEndDecelerating);
    });
}

// The indicators

void UIScrollView::showIndicators(bool show) {
    const CGRect range = allowedOffsets();
    verticalIndicator_->setOpacity(show && showsVerticalScrollIndicator && range.height > 0);
    horizontalIndicator_->setOpacity(show && showsHorizontalScrollIndicator && range.width > 0);
}

void UIScrollView::flashScrollIndicators() {
    showIndicators(true);
    mainQueue()->after(500ms, weakly(this, [this] {
                           // A drag or deceleration that has begun meanwhile hides the indicators
                           // itself when it ends.
                           if (!dragging_ && !decelerating_) showIndicators(false);
                       }));
}

void UIScrollView::layoutSubviews() {
    constexpr double thickness = 3, margin = 2, shortest = 30;
    // The bounds move with the offset, so the indicators need new frames after each scroll to stay
    // at the view's edge.
    const CGRect range = allowedOffsets(), room = bounds().insetBy(scrollIndicatorInsets).insetBy({margin, margin, margin, margin});
    auto along = [&](double start, double length, double offset, double least, double slack) {
        // The indicator is to its track as the visible part is to the whole: a track of 400 with
        // 600 to scroll gives 160, and halfway through it starts at 120. It doesn't get shorter
        // than 30 unless the track is, and beyond the edges it stays at the end of its track.
        const double size = std::max(length * length / (length + slack), std::min(shortest, length));
        return std::pair(start + (slack > 0 ? std::clamp((offset - least) / slack, 0.0, 1.0) : 0) * (length - size), size);
    };
    const auto [top, height] = along(room.y, room.height, contentOffset().y, range.y, range.height);
    const auto [left, width] = along(room.x, room.width, contentOffset().x, range.x, range.width);
    CATransaction::begin();
    // Layers animate a new frame by themselves, and the indicators would trail behind the content.
    CATransaction::setDisableActions(true);
    verticalIndicator_->setFrame({room.maxX() - thickness, top, thickness, std::max(height, 0.0)});
    horizontalIndicator_->setFrame({left, room.maxY() - thickness, std::max(width, 0.0), thickness});
    CATransaction::commit();
}

}  // namespace dulm
