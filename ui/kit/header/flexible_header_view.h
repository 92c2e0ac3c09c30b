#pragma once
#include "platform/ui/scroll_view.h"
#include "platform/ui/transition.h"
#include "ui/kit/header/flexible_header_state.h"
#include "ui/kit/header/status_bar_shifter.h"

namespace dulm {

class NRVFlexibleHeaderView;

class NRVFlexibleHeaderViewDelegate {
public:
    virtual ~NRVFlexibleHeaderViewDelegate() = default;
    virtual void flexibleHeaderViewNeedsStatusBarAppearanceUpdate(NRVFlexibleHeaderView&) = 0;
    virtual void flexibleHeaderViewFrameDidChange(NRVFlexibleHeaderView&) = 0;  // or the view that it lies in
};

/// A header that follows a scroll view: it stretches and shrinks, may slide off the screen and back, and throws a shadow on what
/// passes under it. It lies over the scroll view or inside it, and makes room for itself by a top inset. It doesn't watch the scroll
/// view: that one's delegate passes four calls on. Without a scroll view it keeps its frame. Main thread.
class NRVFlexibleHeaderView : public UIView, public NRVStatusBarShifterDelegate {
public:
    static constexpr double defaultHeight = 76;
    static constexpr float defaultShadowOpacity = 0.4F;
    static UIColor defaultBackgroundColor() { return UIColor::colorWithWhite(2.0 / 3); }
    explicit NRVFlexibleHeaderView(const CGRect& frame = {});
    ~NRVFlexibleHeaderView() override;

    std::weak_ptr<NRVFlexibleHeaderViewDelegate> delegate;
    const std::shared_ptr<UIView>& contentView() const { return contentView_; }
    void setContentView(std::shared_ptr<UIView> view);  // in the old one's place; null: an empty one

    // The scroll view
    std::shared_ptr<UIScrollView> trackingScrollView() const { return trackingScrollView_.lock(); }
    void setTrackingScrollView(const std::shared_ptr<UIScrollView>& scrollView);
    void trackingScrollWillChangeToScrollView(UIScrollView& next);  // scrolls it so that the header needn't jump
    bool sharedWithManyScrollViews = false;                         // each keeps its inset for good
    void trackingScrollViewDidScroll();
    void trackingScrollViewDidEndDraggingWillDecelerate(bool decelerate);
    void trackingScrollViewDidEndDecelerating();
    bool trackingScrollViewWillEndDraggingWithVelocity(CGPoint velocity, CGPoint& targetContentOffset);  // true: it has changed that
    void changeContentInsets(const Job& change);  // while header and content stay where they are
    /// Touches on these, as on the header itself, go to the scroll view.
    void forwardTouchEventsForView(const std::shared_ptr<UIView>& view);
    void stopForwardingTouchEventsForView(const std::shared_ptr<UIView>& view);

    // How it moves. Each height takes the other along rather than cross it.
    double minimumHeight() const { return state_.minimumHeight; }
    void setMinimumHeight(double height);
    double maximumHeight() const { return state_.maximumHeight; }
    void setMaximumHeight(double height);
    NRVFlexibleHeaderShiftBehavior shiftBehavior() const { return state_.shiftBehavior; }
    void setShiftBehavior(NRVFlexibleHeaderShiftBehavior behavior);
    bool statusBarHintCanOverlapHeader() const { return state_.statusBarHintCanOverlapHeader; }
    void setStatusBarHintCanOverlapHeader(bool can);
    bool canOverExtend() const { return state_.canOverExtend; }
    void setCanOverExtend(bool can) { state_.canOverExtend = can; }
    NRVHeaderContentImportance headerContentImportance() const { return state_.headerContentImportance; }
    void setHeaderContentImportance(NRVHeaderContentImportance importance) { state_.headerContentImportance = importance; }
    bool trackingScrollViewIsBeingScrubbed() const { return state_.isBeingScrubbed; }
    void setTrackingScrollViewIsBeingScrubbed(bool is) { state_.isBeingScrubbed = is; }  // then scrolling back doesn't bring it back
    void shiftHeaderOnScreenAnimated(bool animated) { shiftHeader(false, animated); }
    void shiftHeaderOffScreenAnimated(bool animated) { shiftHeader(true, animated); }

    NRVFlexibleHeaderPhase scrollPhase() const { return phase_.phase; }
    double scrollPhaseValue() const { return phase_.value; }  // the height that shows
    double scrollPhasePercentage() const { return phase_.percentage; }

    // The shadow
    float visibleShadowOpacity() const { return visibleShadowOpacity_; }
    void setVisibleShadowOpacity(float opacity);
    bool isInFrontOfInfiniteContent() const { return state_.inFrontOfInfiniteContent; }
    void setInFrontOfInfiniteContent(bool is);  // then it is there from the start
    double shadowIntensity() const { return shadowIntensity_; }
    using IntensityBlock = std::function<void(const std::shared_ptr<CALayer>& shadowLayer, double intensity)>;
    const std::shared_ptr<CALayer>& shadowLayer() const { return shadowLayer_; }
    void setShadowLayer(std::shared_ptr<CALayer> layer, IntensityBlock intensityDidChange = {});  // null: the standard one

    // The status bar
    bool prefersStatusBarHidden() const { return statusBarShifter_->prefersStatusBarHidden(); }
    bool contentIsTranslucent() const { return !statusBarShifter_->snapshottingEnabled; }
    void setContentIsTranslucent(bool is) { statusBarShifter_->snapshottingEnabled = !is; }
    void statusBarShifterNeedsStatusBarAppearanceUpdate(NRVStatusBarShifter&) override;
    void statusBarShifterWantsSnapshotViewAdded(NRVStatusBarShifter&, const std::shared_ptr<UIView>& view) override { addSubview(view); }

    // What the content moves between these two isn't scrolling.
    void interfaceOrientationWillChange();
    void interfaceOrientationDidChange();
    void viewWillTransitionToSize(CGSize size, UIViewControllerTransitionCoordinator& coordinator);

    CGSize sizeThatFits(CGSize size) const override { return {size.width, minimumHeight()}; }
    void layoutSubviews() override;
    void setFrame(const CGRect& frame) override;
    void setBackgroundColor(std::optional<UIColor> color) override;
    void willMoveToSuperview(UIView* superview) override;
    void didMoveToSuperview() override;
    std::shared_ptr<UIView> hitTest(CGPoint point, const UIEvent* event) override;

protected:
    void didMake() override;

private:
    bool hasRoomIn(const UIScrollView& scrollView) const { return scrollView.roomForBar().owner.lock().get() == this; }
    void takeRoomIn(UIScrollView& scrollView);

    std::shared_ptr<UIScrollView> readScrollView();  // into the state
    double projectedHeaderBottomEdge(const UIScrollView& scrollView) const;
    bool isPartiallyShifted();
    void updateLayout();
    void commitAccumulatorToFrame();
    void accumulatorDidChange();
    void shiftHeader(bool off, bool animated);
    void startSettling();
    void stopSettling();

    NRVFlexibleHeaderState state_;
    NRVFlexibleHeaderState::Phase phase_;
    std::weak_ptr<UIScrollView> trackingScrollView_;
    std::vector<std::weak_ptr<UIView>> forwardingViews_;
    std::shared_ptr<CADisplayLink> settling_;
    bool interfaceOrientationIsChanging_ = false, ignoresOffsets_ = false;
    const std::shared_ptr<NRVStatusBarShifter> statusBarShifter_ = make<NRVStatusBarShifter>();
    std::shared_ptr<UIView> contentView_;

    float visibleShadowOpacity_ = defaultShadowOpacity;
    double shadowIntensity_ = 0;
    const std::shared_ptr<CALayer> defaultShadowLayer_ = make<CALayer>(), customShadowLayer_ = make<CALayer>();
    std::shared_ptr<CALayer> shadowLayer_;  // in the second of those
    IntensityBlock intensityDidChange_;
};

}  // namespace dulm
