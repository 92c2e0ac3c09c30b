/*
 * Covers a screen during work and reports when its spinner has gone. The starts and the stop share
 * animating_, which turns false as soon as a stop is asked for, though the spinner may still be
 * winding down. Completions wait in completions_ until the indicator reports its end, or until
 * didMoveToWindow() finds that the view has left its window.
 */
#include "ui/framework/progress/activity_overlay_view.h"

#include "platform/dispatch/run_loop.h"
#include "ui/framework/base/colors.h"
#include "ui/framework/layout/constraints.h"
#include "ui/kit/core/resources.h"

namespace dulm {

constexpr Duration overlaySpinnerDelay = 300ms;

JEUActivityOverlayView::JEUActivityOverlayView(const CGRect& frame) : UIView(frame) {
    UIView::setBackgroundColor(jeu_blackColorWithAlpha(0.85));
    // The background lets 15% of what lies under it through, so the view must not count as opaque.
    opaque = false;
    label->setFont(FUEResources::sharedInstance().textFontWithSize(16));
    label->setTextColor(FUEResources::sharedInstance().mediumTextColor());
    addConstrainedSubviews(*this, {container_});
    addConstrainedSubviews(*container_, {activityIndicator, label});
}

void JEUActivityOverlayView::didMake() {
    UIView::didMake();
    activityIndicator->delegate = weak(this);
}

void JEUActivityOverlayView::setText(const std::string& text) {
    label->setText(text);
    // The padding above the label depends on whether there is text, so the equations have to be
    // made anew.
    setNeedsUpdateConstraints();
}

void JEUActivityOverlayView::updateConstraints() {
    // The old equations go first; otherwise each update would add another ten, with contradictory
    // paddings.
    removeConstraints(layout_);
    // The container has no height of its own: it follows from the spinner, the padding and the
    // label. Without text the padding is 0, so no gap is left.
    layout_ = addEquations(
        *this,
        {"container.centerY = super.centerY", "container.centerX = super.centerX", "container.width = super.width",
         "activityIndicator.top = container.top", "activityIndicator.height = activityIndicatorHeight",
         "activityIndicator.width = activityIndicatorWidth", "activityIndicator.centerX = container.centerX",
         "label.top = activityIndicator.bottom + labelTopPadding", "label.bottom = container.bottom", "label.centerX = container.centerX"},
        {{"container", container_}, {"activityIndicator", activityIndicator}, {"label", label}},
        {{"activityIndicatorHeight", 24}, {"activityIndicatorWidth", 24}, {"labelTopPadding", text().empty() ? 0 : 5}});
}

void JEUActivityOverlayView::startAnimating() {
    animating_ = true;
    activityIndicator->startAnimating();
}

void JEUActivityOverlayView::startAnimatingAfterDelay() {
    // A second call while the timer is waiting keeps the first one's deadline.
    if (delayedStart_ && delayedStart_->isValid()) return;
    delayedStart_ = RunLoop::current().after(overlaySpinnerDelay, weakly(this, [this] { startAnimating(); }));
}

void JEUActivityOverlayView::stopAnimatingImmediately(bool immediately, Job completion) {
    // A completion may release the last owner of this view, which has to live until the call
    // returns.
    const auto alive = strong(this);
    // Comes before the check of animating_, so that a start still waiting is cancelled even if
    // nothing spins yet.
    if (delayedStart_) delayedStart_->invalidate();
    if (!std::exchange(animating_, false)) {
        if (completion) completion();
        return;
    }
    if (completion) completions_.push_back(std::move(completion));  // an earlier one may wait still, if it was started again
    // The completion is already in the list here, for an immediate stop can report its end inside
    // the call.
    if (immediately || !window())
        activityIndicator->stopAnimatingImmediately();
    else
        activityIndicator->stopAnimating();
}

/// A spinner that leaves the window while it winds down never tells of its end.
void JEUActivityOverlayView::didMoveToWindow() {
    if (window()) return;
    if (animating_ && whenTakenAway) mainQueue()->async(whenTakenAway);
    if (animating_) return;
    // The list is emptied before any completion runs, so none runs twice. They go through the
    // queue, to run after the change of window and not in the middle of it.
    for (auto& completion : std::exchange(completions_, {})) mainQueue()->async(std::move(completion));
}

void JEUActivityOverlayView::loadingAnimationFinished(BWLActivityIndicator&) {
    for (auto& completion : std::exchange(completions_, {})) completion();
}

}  // namespace dulm
