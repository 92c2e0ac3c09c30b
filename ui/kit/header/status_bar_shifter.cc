/*
 * Decides from the header's offset whether the real status bar, a picture of it or neither shows.
 * Offsets come in through `setOffset`, and `enter` makes every change of state: it drops the old
 * timer and picture before it takes a new one. A picture ends through its timer or through a later
 * offset that finds it stale. The delegate puts the picture in place and hears when the wish to
 * hide the real bar changes.
 */
#include "ui/kit/header/status_bar_shifter.h"

#include "platform/text/calendar.h"
#include "platform/ui/window.h"

namespace dulm {

constexpr double statusBarFadeDuration = 0.2;
constexpr int shortestReplicaLifeSeconds = 3;

NRVStatusBarShifter::~NRVStatusBarShifter() {
    if (replicaInvalidatorTimer_) replicaInvalidatorTimer_->invalidate();
}

void NRVStatusBarShifter::setEnabled(bool enabled) {
    // Only switching off acts at once. After switching on, the next offset above 0 starts a
    // picture.
    if (std::exchange(enabled_, enabled) && !enabled) UIView::animateWithDuration(statusBarFadeDuration, [&] { enter(ShowsReal); });
}

void NRVStatusBarShifter::setOffset(double offset) {
    if (!canUpdateStatusBarFrame()) return;
    if (offset <= 0) return enter(ShowsReal);
    // Kept up to date while the picture shows too, because the timer may end it between two
    // offsets. At 12 the real bar then returns; from 20 on it stays hidden.
    prefersStatusBarHiddenWhileInvalid_ = offset >= statusBarHeight;
    if (state_ == ShowsReal && enabled_)
        enter(snapshottingEnabled ? ShowsSnapshot : SnapshotInvalid);
    else if (state_ == ShowsSnapshot && shouldInvalidateSnapshot())
        invalidateSnapshot();
    else if (state_ == SnapshotInvalid)
        UIView::animateWithDuration(statusBarFadeDuration, [&] { setPrefersStatusBarHidden(prefersStatusBarHiddenWhileInvalid_); });
}

void NRVStatusBarShifter::invalidateSnapshot() {
    if (state_ == ShowsSnapshot) UIView::animateWithDuration(statusBarFadeDuration, [&] { enter(SnapshotInvalid); });
}

/// One that somebody else has hidden, or that is taller than usual, is left alone.
bool NRVStatusBarShifter::canUpdateStatusBarFrame() const {
    const CGRect frame = UIScreen::mainScreen().statusBarFrame();
    // The shorter side is the height whichever way the frame is turned. Outside ShowsReal the
    // shifter may have hidden the bar itself, so the frame is no test then.
    return state_ != ShowsReal || std::min(frame.width, frame.height) == statusBarHeight;
}

bool NRVStatusBarShifter::shouldInvalidateSnapshot() const {
    // The time is compared as well, in case an offset arrives before the timer has fired.
    return replicaView_->frame() != originalStatusBarFrame_ || Date::now() > replicaEnd_;
}

void NRVStatusBarShifter::enter(State state) {
    if (std::exchange(state_, state) == state) return;
    if (const auto timer = std::exchange(replicaInvalidatorTimer_, nullptr)) timer->invalidate();
    if (const auto replica = std::exchange(replicaView_, nullptr)) replica->removeFromSuperview();
    // Comes before the wish to hide, so that the picture is taken while the real bar may still
    // show.
    if (state == ShowsSnapshot) takeSnapshot();
    setPrefersStatusBarHidden(state == ShowsSnapshot || (state == SnapshotInvalid && prefersStatusBarHiddenWhileInvalid_));
}

void NRVStatusBarShifter::takeSnapshot() {
    UIScreen& screen = UIScreen::mainScreen();
    const CGRect strip(0, 0, screen.bounds().width, statusBarHeight);
    CGContext picture(strip.size(), screen.scale());
    screen.layer()->renderInContext(picture);
    replicaView_ = make<UIView>(strip);
    replicaView_->layer()->setContents(picture.image());
    replicaView_->autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleBottomMargin;
    if (const auto told = delegate.lock()) told->statusBarShifterWantsSnapshotViewAdded(*this, replicaView_);
    // Read only after the delegate has placed the view, or its placing would count as a change and
    // end the picture.
    originalStatusBarFrame_ = replicaView_->frame();

    const Date now = Date::now();
    // Taken at second 45, the picture lives for 15 seconds. At second 58 the 2 that remain become
    // 3, so it lasts just into the next minute rather than flash by.
    const int life = std::max(60 - NSCalendar::currentCalendar().components(now).second, shortestReplicaLifeSeconds);
    replicaEnd_ = now + life;
    replicaInvalidatorTimer_ = mainQueue()->after(std::chrono::seconds(life), weakly(this, [this] { invalidateSnapshot(); }));
}

void NRVStatusBarShifter::setReplicaHidden(bool hidden) {
    if (replicaView_) replicaView_->setHidden(hidden);
}

void NRVStatusBarShifter::setPrefersStatusBarHidden(bool hidden) {
    if (std::exchange(prefersStatusBarHidden_, hidden) == hidden) return;
    if (const auto told = delegate.lock()) told->statusBarShifterNeedsStatusBarAppearanceUpdate(*this);
}

}  // namespace dulm
