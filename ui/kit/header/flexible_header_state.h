#pragma once
#include <optional>

namespace dulm {

enum NRVFlexibleHeaderShiftBehavior {
    NRVFlexibleHeaderShiftNone,
    NRVFlexibleHeaderShiftOffscreen,
    NRVFlexibleHeaderShiftOffscreenHidingStatusBar
};
enum NRVHeaderContentImportance { NRVHeaderContentImportanceNormal, NRVHeaderContentImportanceHigh };  // high: it comes back sooner
enum NRVFlexibleHeaderPhase { NRVFlexibleHeaderPhaseShifting, NRVFlexibleHeaderPhaseCollapsing, NRVFlexibleHeaderPhaseOverExtending };

/// The arithmetic of a flexible header, without any view: offsets go in; its height, its shift and its shadow come out.
///
/// Above its minimum height the header just fills the room above the content. Below, what the content moves is added up in the
/// accumulator, which shifts the header. It may run on beyond the greatest shift, so that far down in the content the user has to
/// scroll back some way before the header returns.
struct NRVFlexibleHeaderState {
    double minimumHeight = 76, maximumHeight = 76;
    NRVFlexibleHeaderShiftBehavior shiftBehavior = NRVFlexibleHeaderShiftNone;
    NRVHeaderContentImportance headerContentImportance = NRVHeaderContentImportanceNormal;
    bool canOverExtend = true, statusBarHintCanOverlapHeader = true;
    bool isBeingScrubbed = false, inFrontOfInfiniteContent = false;

    /// The scroll view as it is now.
    struct Scroll {
        double offset = 0;
        double rawTopInset = 0;  // without the header's share
        double bottomInset = 0, contentHeight = 0, viewHeight = 0;
        bool isTracking = false, isPaging = false;
    } scroll;

    double accumulator = 0;
    bool wantsToBeHidden = false;  // where settling ends

    void follow(bool isSettling);  // the way that the content has gone since the last time
    void skipMovement() { lastOffset_ = boundedOffset(); }
    void forgetMovement();              // another scroll view: nothing counts until `skipMovement`
    bool settle(double frameDuration);  // one step; true when it has arrived
    /// Where a glide is to end instead, if it would leave the header half shown at the top of the content.
    std::optional<double> adjustedTargetOffset(double target) const;

    double roomAboveContent() const { return -(scroll.offset + scroll.rawTopInset); }
    double height() const;
    double shift() const;
    double accumulatorMax() const;
    bool canShiftOffscreen() const { return shiftBehavior != NRVFlexibleHeaderShiftNone && !scroll.isPaging; }
    bool hidesStatusBarWhenCollapsed() const { return shiftBehavior == NRVFlexibleHeaderShiftOffscreenHidingStatusBar && !scroll.isPaging; }
    bool shouldShiftStatusBar() const { return hidesStatusBarWhenCollapsed() && statusBarHintCanOverlapHeader; }
    // The overlap is how far content reaches under the header.
    bool isPartiallyShifted(double overlap) const;
    double shadowIntensity(double overlap) const;

    struct Phase {
        NRVFlexibleHeaderPhase phase = NRVFlexibleHeaderPhaseShifting;
        double value = 0, percentage = 0;
    };
    Phase phase() const;

private:
    double boundedOffset() const;
    bool isOverExtendingBottom() const;
    void noteDirection(double delta);
    void accumulate(double delta);
    std::optional<double> lastOffset_;
    double wayInOneDirection_ = 0;
};

}  // namespace dulm
