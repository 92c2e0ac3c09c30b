/*
 * Shows progress as the width of one subview, animated or at once. progress_ holds the value aimed
 * at, not what is on screen, and the completion blocks compare it with the value they captured to
 * see whether they are still wanted. A creeping run is a chain of timers: each step calls
 * setProgress() and plans the next, until progress reaches 1 or the lifetime timer calls
 * completeAndHide(). Reaching 1 starts the fade, and the end of the fade hides the view.
 */
#include "ui/framework/progress/progress_bar.h"

#include "foundation/categories/device_metrics.h"
#include "platform/dispatch/run_loop.h"
#include "platform/ui/image_view.h"
#include "ui/framework/additions/images.h"
#include "ui/framework/base/colors.h"
#include "ui/framework/base/geometry.h"

namespace dulm {

constexpr double flatBarAlpha = 0.2;
constexpr double barSlowsDownAt = 0.8, barSlowsDownBy = 2.5;
constexpr unsigned barAnimationOptions = UIViewAnimationOptionCurveLinear | UIViewAnimationOptionAllowUserInteraction;

double JEUProgressBar::width() { return DeviceIsTablet() ? 76 : 38; }
double JEUProgressBar::offsetFromHeaderBottom() { return JEURoundToPixel(height()); }

JEUProgressBar::JEUProgressBar(int64_t style) : style_(style) {
    UIView::setHidden(true);
    if (style == JEUProgressBarStyleImage) {
        const auto blue = imageOfColor(jeu_standardBlue(), {width(), height()});
        // The right end of the picture keeps its shape, 22 of 38 points on a phone, and the rest
        // is stretched.
        barView_ =
            make<UIImageView>(blue->resizableImageWithCapInsets({.right = DeviceIsTablet() ? 43.0 : 22.0}, UIImageResizingModeStretch));
        setClipsToBounds(true);
    } else if (style == JEUProgressBarStyleFlat) {
        barView_ = make<UIView>();
        barView_->autoresizingMask = UIViewAutoresizingFlexibleHeight;
        // Needs barView_, so it comes after the view is made.
        setBarColor(UIColor::blackColor());
    }
    if (barView_) UIView::addSubview(barView_);
}

void JEUProgressBar::setBarColor(const UIColor& color) {
    if (style_ == JEUProgressBarStyleFlat) barView_->setBackgroundColor(color.colorWithAlphaComponent(flatBarAlpha));
}

CGSize JEUProgressBar::intrinsicContentSize() const {
    return {UIViewNoIntrinsicMetric, style_ == JEUProgressBarStyleImage ? height() : UIViewNoIntrinsicMetric};
}

// The extra points show a stub even at progress 0 and run past the end at 1: a bar 100 wide gets
// 103 on a phone.
double JEUProgressBar::barWidth() const { return (DeviceIsTablet() ? 5 : 3) + progress_ * bounds().width; }

void JEUProgressBar::placeBar(double width, double alpha) {
    if (!barView_) return;
    barView_->setFrame({0, 0, width, bounds().height});
    barView_->setAlpha(alpha);
}

void JEUProgressBar::resetAndShow() {
    performWithoutAnimation([this] {
        progress_ = progressStart;
        // Leaves out the extra points of barWidth(), so a run from 0 begins with no bar at all.
        placeBar(progressStart * bounds().width, progressStart != 0 ? 1 : 0);
        setHidden(false);
    });
}

void JEUProgressBar::setAbsoluteProgress(double progress) {
    // Takes the value as it is, even below progressStart, and doesn't fade at 1.
    progress_ = progress;
    performWithoutAnimation([&] { placeBar(barWidth(), progress != 0 ? 1 : 0); });
}

// The two endings look at the progress again, for a new run may have begun meanwhile.

void JEUProgressBar::setProgress(double progress) {
    // Has to be read before progress_ is overwritten.
    const bool isUnderWay = progress_ > progressStart;
    // Raised to the start if lower, so with a start of 0.3 a call with 0.1 gives 0.3.
    progress_ = std::max(progress, progressStart);
    const auto fadeAtTheEnd = weakly(this, [this, reachesEnd = progress_ == 1](bool) {
        // The captured flag says that this animation went to the end; the second test says that
        // nothing has set the progress back since.
        if (reachesEnd && progress_ == 1) fadeOutBar();
    });
    // A bar already on its way goes on from where it is seen, without jumping to the end of the
    // last step.
    const unsigned options = barAnimationOptions | (isUnderWay ? unsigned(UIViewAnimationOptionBeginFromCurrentState) : 0);
    animateWithDuration(
        animationDuration(), 0, options, [this] { placeBar(barWidth(), 1); }, fadeAtTheEnd);
}

void JEUProgressBar::fadeOutBar() {
    const auto fade = [this] {
        if (barView_) barView_->setAlpha(0);
    };
    const auto hide = weakly(this, [this, fadedAt = progress_](bool) {
        // A new run has set progress_ below the value captured here, and so stays visible.
        if (progress_ >= fadedAt) setHidden(true);
    });
    animateWithDuration(animationDuration(), 0, barAnimationOptions | UIViewAnimationOptionBeginFromCurrentState, fade, hide);
}

void JEUProgressBar::completeAndHide() {
    // Stops the remaining steps and lifetime timers, which could otherwise act on a bar that is
    // finished.
    for (auto& timer : std::exchange(pending_, {})) timer->invalidate();
    setProgress(1);
}

void JEUProgressBar::beginAsymptoticBarProgressWithBarSpeed(double speed, double maxLifetime) {
    progressBarSpeed_ = speed;
    resetAndShow();
    animateUpdateProgressBar();
    later(maxLifetime, LoopMode::Default, &JEUProgressBar::completeAndHide);
}

void JEUProgressBar::animateUpdateProgressBar() {
    if (progress_ >= 1) return;
    updateAsymptoticBarProgressWithBarSpeed(progressBarSpeed_);
    // The next step comes after 0.225s, shortly before the 0.25s animation ends, so the bar
    // doesn't pause between steps.
    later(0.9 * animationDuration(), LoopMode::Common, &JEUProgressBar::animateUpdateProgressBar);
}

void JEUProgressBar::updateAsymptoticBarProgressWithBarSpeed(double speed) {
    // At speed 5, 0.2 becomes 0.2 + 0.8 / 5 = 0.36. Beyond 0.8 the divisor is 12.5, so 0.83222784
    // moves only to 0.8456496. The speed must not be 0.
    setProgress(progress_ + (1 - progress_) / (progress_ > barSlowsDownAt ? barSlowsDownBy * speed : speed));
}

void JEUProgressBar::later(double seconds, LoopMode mode, void (JEUProgressBar::*step)()) {
    // Drops timers that have fired or were cancelled, so that the list doesn't grow with each
    // step.
    std::erase_if(pending_, [](auto& timer) { return !timer->isValid(); });
    pending_.push_back(RunLoop::current().after(durationFromSeconds(seconds), weakly(this, [this, step] { (this->*step)(); }), {}, mode));
}

}  // namespace dulm
