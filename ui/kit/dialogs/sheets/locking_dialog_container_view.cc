/*
 * Turns the scrolling of an inner scroll view into changes of the sheet's height. Offsets that the
 * watcher lets through go to scrollWithOffset, which resizes the frame and leaves the rest to the
 * content; when the finger lifts, handleDragEnd asks positionToSettleAt for a position and moves
 * there. The room is taken from the superview, and frameForPosition depends on it. position_ is
 * the position last locked or headed for, and a drag doesn't change it until it ends.
 */
#include "ui/kit/dialogs/sheets/locking_dialog_container_view.h"

#include "platform/ui/window.h"

namespace dulm {

constexpr double sheetSettleThreshold = 20, shortestSettleSeconds = 0.05, longestSettleSeconds = 0.3;
constexpr double noSheetMovement = std::numeric_limits<float>::epsilon();

void FUELockingDialogContainerView::didMake() {
    UIView::didMake();
    if (!scrollView_) return;
    scrollView_->setFrame(bounds());
    scrollView_->alwaysBounceVertical = true;
    scrollView_->panGestureRecognizer()->addTarget({this, &FUELockingDialogContainerView::handleDragEnd});
    scrollView_->watchContentOffset(this, [this](CGPoint, CGPoint offset) {
        // Without the flag, the offset that scrollWithOffset writes back would come in here as a
        // new movement.
        if (!isSettingOffset_ && std::abs(offset.y) > noSheetMovement) scrollWithOffset(offset.y);
    });
}

// The places

void FUELockingDialogContainerView::willMoveToSuperview(UIView* superview) {
    if (superview) updateReferenceBoundsFromSuperview(*superview);
}

void FUELockingDialogContainerView::layoutSubviews() {
    if (superviewOrNull()) updateReferenceBoundsFromSuperview(*superviewOrNull());
    if (scrollView_) scrollView_->setFrame(bounds());
}

void FUELockingDialogContainerView::updateReferenceBoundsFromSuperview(const UIView& superview) {
    if (superview.transform() != CGAffineTransform()) return;  // it is being slid away, and the sheet is to go along
    const UIScreen& screen = UIScreen::mainScreen();
    const CGRect room = superview.convertRectFromView(screen.bounds().insetBy({screen.statusBarFrame().height, 0, 0, 0}), nullptr);
    const CGSize content = scrollView_ ? scrollView_->contentSize() : CGSize();
    // A resize during a drag leads to a layout. With nothing changed this must stop here, or the
    // frame would snap back to the locked position under the finger.
    if (room == referenceBounds_ && content == referenceContentSize_) return;
    referenceBounds_ = room;
    referenceContentSize_ = content;
    setFrame(frameForPosition(position_));
}

void FUELockingDialogContainerView::setPreferredContentSize(CGSize size) {
    if (std::exchange(preferredContentSize_, size) != size || !window()) setFrame(frameForPosition(position_));
}

CGRect FUELockingDialogContainerView::frameForPosition(Position position) const {
    const double preferred = preferredContentSize_.height, needed = preferred > 0 ? preferred : contentHeight();
    double height = position == Hidden ? 0 : referenceBounds_.height;
    if (position == Default && !(usePreferredHeight && preferred > 0)) height = std::floor(height / 2);
    // In a room of 700 with content of 500, Top is 500 and Default 350; with content of 200 both
    // are 200. A needed height of 0 sets no limit.
    if (needed > 0) height = std::min(height, needed);
    return {referenceBounds_.x, referenceBounds_.maxY() - height, referenceBounds_.width, height};
}

double FUELockingDialogContainerView::yOffsetForScrollView() const {
    return std::max(scrollView_->convertRectToView(scrollView_->bounds(), this).y, 0.0);
}

double FUELockingDialogContainerView::heightOfScrollViewAt(Position position) const {
    if (position == Hidden) return 0;
    if (position == Default) return frameForPosition(Default).height - yOffsetForScrollView();
    // The content may be shorter than it prefers to be, or not there yet.
    const double wanted = std::max(contentHeight(), frameForPosition(Top).height - yOffsetForScrollView());
    // With a room of 700, the scroll view 50 down and content of 500, Top's frame leaves 450 but
    // the content wants 500, which fits into 650: the result is 500.
    return std::max(std::min(referenceBounds_.height - yOffsetForScrollView(), wanted), 0.0);
}

// Moving

/// Grows by as much of the offset as it can; the rest is left to the content.
void FUELockingDialogContainerView::scrollWithOffset(double offset) {
    const double height = scrollView_->frame().height;
    // At a height of 200 with 210 allowed, an offset of 30 gives a growth of 10 and leaves 20 to
    // the content. An offset of -30 shrinks the sheet by 30 and leaves 0.
    const double growth = std::clamp(height + offset, 0.0, heightOfScrollViewAt(Top)) - height;
    if (std::abs(growth) <= 1) return;
    // The signs differ when the sheet is taller than now allowed, say 300 of 250 with an offset of
    // 10: it shrinks by 50 and the offset stays.
    if ((offset > 0) == (growth > 0)) {
        isSettingOffset_ = true;
        scrollView_->setContentOffset({scrollView_->contentOffset().x, offset - growth});
        isSettingOffset_ = false;
    }
    setFrame(frame().insetBy({-growth, 0, 0, 0}));
    layoutIfNeeded();
}

void FUELockingDialogContainerView::move(Position to, double duration, const Changes& resize) {
    // position_ changes before resize runs, since a layout in there may place the frame by it.
    const bool hides = std::exchange(position_, to) != Hidden && to == Hidden;
    auto done = weakly(this, [this, hides](bool) {
        if (const auto told = delegate.lock(); told && hides) told->lockingDialogContainerViewDidHide(*this);
    });
    if (duration > 0) return animateWithDuration(duration, resize, done);
    resize();
    done(true);
}

void FUELockingDialogContainerView::setPosition(Position position, bool animated) {
    if (position == position_) return;
    move(position, animated ? longestSettleSeconds : 0, [&] {
        if (scrollView_)
            scrollWithOffset(frameForPosition(position).height - frame().height);
        else
            setFrame(frameForPosition(position));
    });
}

FUELockingDialogContainerView::Position FUELockingDialogContainerView::positionToSettleAt() const {
    const double height = scrollView_->frame().height, overMiddle = height - heightOfScrollViewAt(Default);
    const double underTop = heightOfScrollViewAt(Top) - height;
    if (position_ == Hidden) return Hidden;
    if (position_ == Top) return underTop < sheetSettleThreshold ? Top : overMiddle >= -sheetSettleThreshold ? Default : Hidden;
    // With Default at 350 and Top at 700, a drag from Default to 365 falls back and one to 375
    // goes on to Top. Where short content makes both heights equal, underTop is 0 and Top is
    // chosen.
    if (overMiddle >= 0) return overMiddle < sheetSettleThreshold && underTop > 0 ? Default : Top;
    return overMiddle > -sheetSettleThreshold ? Default : Hidden;
}

void FUELockingDialogContainerView::handleDragEnd(UIPanGestureRecognizer& pan) {
    if (pan.state() != UIGestureRecognizerStateEnded && pan.state() != UIGestureRecognizerStateCancelled) return;
    const Position to = positionToSettleAt();
    // The height still missing is handed to scrollWithOffset as if a finger had scrolled that far.
    const double offset = heightOfScrollViewAt(to) - scrollView_->frame().height, speed = std::abs(pan.velocityInView(scrollView_.get()).y);
    if (to == Top && std::abs(offset) <= noSheetMovement) return move(to, 0, [] {});  // the content may glide on

    const double seconds = speed > 0 ? std::abs(offset) / (speed * 1000) : longestSettleSeconds;
    move(to, std::clamp(seconds, shortestSettleSeconds, longestSettleSeconds), [&] { scrollWithOffset(offset); });
    const CGPoint at = scrollView_->contentOffset();
    scrollView_->setContentOffset({at.x, std::max(at.y, -scrollView_->contentInset().top)}, true);  // ends the gliding
}

}  // namespace dulm
