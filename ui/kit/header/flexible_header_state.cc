/*
 * Works out from scroll offsets how tall a header is, how far it has shifted off the top, and its
 * shadow and phase. follow turns a movement into a wished direction and a change of accumulator;
 * settle runs the accumulator to one end, frame by frame. accumulator can exceed accumulatorMax,
 * so the shift to be drawn is taken from shift(), which caps it.
 */
#include "ui/kit/header/flexible_header_state.h"

#include <algorithm>
#include <cmath>

namespace dulm {

constexpr double statusBarStripPoints = 20;
constexpr double anchorPoints = 175, anchorPointsOfImportantHeader = 25;
constexpr double directionCountsFromPoints = 5, detachedFromPoints = 0.5, shadowRampPoints = 8;
constexpr double settlingRatePerSecond = 12, settledWithinPoints = 0.1F;

static double fractionOf(double part, double whole) { return whole > 0 ? part / whole : 0; }

// Following the content

void NRVFlexibleHeaderState::follow(bool isSettling) {
    if (!lastOffset_) return;
    const double delta = boundedOffset() - *lastOffset_;
    skipMovement();
    noteDirection(delta);
    if (!isSettling && !isOverExtendingBottom()) accumulate(delta);
}

void NRVFlexibleHeaderState::forgetMovement() {
    lastOffset_.reset();
    wayInOneDirection_ = 0;
}

// With content of 1000 in a view of 600, offsets past 400 count as 400, so bouncing at the end
// gives no movement.
double NRVFlexibleHeaderState::boundedOffset() const { return std::min(scroll.offset, scroll.contentHeight - scroll.viewHeight); }

bool NRVFlexibleHeaderState::isOverExtendingBottom() const {
    return scroll.contentHeight > scroll.viewHeight && scroll.offset + scroll.viewHeight >= scroll.contentHeight + scroll.bottomInset;
}

void NRVFlexibleHeaderState::noteDirection(double delta) {
    // A turn starts the way afresh: after 4, a delta of -3 gives -3, not 1, and the wish changes
    // once the way back exceeds 5 while tracking.
    if (delta * wayInOneDirection_ < 0) wayInOneDirection_ = 0;
    wayInOneDirection_ += delta;
    if (scroll.isTracking && std::abs(wayInOneDirection_) > directionCountsFromPoints) wantsToBeHidden = wayInOneDirection_ > 0;
}

void NRVFlexibleHeaderState::accumulate(double delta) {
    if (!canShiftOffscreen()) delta = std::min(delta, 0.0);
    if (isBeingScrubbed) delta = std::max(delta, 0.0);

    // Of a movement across the minimum height, only the part below that counts.
    const double room = roomAboveContent(), roomBefore = room + delta;
    // With a minimum of 56, a delta of 30 that ends at a room of 40 began at 70; the part below 56
    // is 16.
    if (room < minimumHeight && minimumHeight < roomBefore) delta = minimumHeight - room;
    if (roomBefore < minimumHeight && minimumHeight < room) delta = roomBefore - minimumHeight;

    const double anchor = headerContentImportance == NRVHeaderContentImportanceNormal ? anchorPoints : anchorPointsOfImportantHeader;
    double limit = room < minimumHeight ? accumulatorMax() : 0;
    if (room < 0) limit += anchor;
    // Below a room of 0 the limit may be 56 + 175 = 231, and 175 points must be scrolled back
    // before the shift of 56 shrinks. The old value is cut to the limit first, so a delta back
    // counts at once.
    accumulator = std::clamp(std::min(accumulator, limit) + delta, 0.0, limit);
}

// Coming to rest

bool NRVFlexibleHeaderState::isPartiallyShifted(double overlap) const {
    return overlap > detachedFromPoints && accumulator > 0 && accumulator < accumulatorMax();
}

bool NRVFlexibleHeaderState::settle(double frameDuration) {
    const double target = wantsToBeHidden ? accumulatorMax() : 0;
    // At 60 frames a second a step covers 12 / 60, a fifth of the way left: from 0 to 11.2 towards
    // 56. The clamp keeps a long frame from overshooting.
    accumulator = std::clamp(shift() + (target - shift()) * settlingRatePerSecond * frameDuration, 0.0, accumulatorMax());
    if (std::abs(target - accumulator) > settledWithinPoints) return false;
    accumulator = target;
    return true;
}

std::optional<double> NRVFlexibleHeaderState::adjustedTargetOffset(double target) const {
    const double room = -(target + scroll.rawTopInset);
    if (!canShiftOffscreen() || room <= 0 || room >= minimumHeight) return {};
    // With no inset and a minimum of 56, a target of -20 would leave the header partly covered; it
    // becomes 0 to hide it or -56 to show it.
    return -scroll.rawTopInset - (wantsToBeHidden ? 0 : minimumHeight);
}

// What comes out

double NRVFlexibleHeaderState::height() const {
    return std::max(minimumHeight, canOverExtend ? roomAboveContent() : std::min(roomAboveContent(), maximumHeight));
}

double NRVFlexibleHeaderState::shift() const { return std::min(accumulator, accumulatorMax()); }

/// Where the status bar stays, a strip of the header stays behind it.
double NRVFlexibleHeaderState::accumulatorMax() const {
    const bool collapsesToStatusBar = statusBarHintCanOverlapHeader && !hidesStatusBarWhenCollapsed();
    return std::max(minimumHeight - (collapsesToStatusBar ? statusBarStripPoints : 0), 0.0);
}

/// It comes as content goes under the header, and goes as the last of the header leaves.
double NRVFlexibleHeaderState::shadowIntensity(double overlap) const {
    double points = inFrontOfInfiniteContent ? shadowRampPoints : overlap;
    // With 3 points of header left, the shadow is at most 3 / 8, or 0.375.
    if (hidesStatusBarWhenCollapsed()) points = std::min(points, minimumHeight - shift());
    return std::clamp(points / shadowRampPoints, 0.0, 1.0);
}

NRVFlexibleHeaderState::Phase NRVFlexibleHeaderState::phase() const {
    // Tested first: a shifted header at a minimum height below the maximum would otherwise count
    // as collapsing.
    if (shift() > 0) return {NRVFlexibleHeaderPhaseShifting, minimumHeight - shift(), fractionOf(shift(), accumulatorMax())};
    if (height() < maximumHeight)
        return {NRVFlexibleHeaderPhaseCollapsing, height(), fractionOf(height() - minimumHeight, maximumHeight - minimumHeight)};
    return {NRVFlexibleHeaderPhaseOverExtending, height(), fractionOf(height(), maximumHeight)};
}

}  // namespace dulm
