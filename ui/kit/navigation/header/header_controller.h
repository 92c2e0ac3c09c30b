#pragma once
#include "ui/kit/navigation/header/header_view.h"
#include "ui/kit/navigation/navigation_customization.h"

namespace dulm {

/// Owns the header of one screen and moves it: away and back on request, and with the scroll view as far as the style allows.
/// As the content goes up, the header first shrinks to its minimum height and then slides out, taking the status bar along.
/// Main thread.
class FUENavigationHeaderController : public NSObject {
public:
    FUENavigationHeaderController(std::shared_ptr<UIViewController> viewController, const FUENavigationStyle& style);

    const std::shared_ptr<FUENavigationHeaderView>& headerView() const { return headerView_; }
    const FUENavigationStyle& style() const { return style_; }
    void updateNavigationStyle(const FUENavigationStyle& style);

    bool isHeaderViewHidden() const { return headerViewHidden_; }
    void setHeaderViewHidden(bool hidden, bool animated = false);
    bool prefersStatusBarHidden() const { return headerViewHidden_ || statusBarHidden_; }
    bool shouldAdjustHeaderForScrollViewChanges = true;  // false: it doesn't move at all, not even to hide

    void scrollViewContentOffsetDidChange(UIScrollView& scrollView, CGPoint offset);
    void scrollViewPanStateDidChange(UIScrollView& scrollView, UIGestureRecognizerState state);
    void willChangeToScrollView(UIScrollView* scrollView);
    bool isInRegionJustPastLiveTransform(const UIScrollView& scrollView) const;  // scrolled by the header's height, and up to a bar more

protected:
    void didMake() override;

private:
    enum class Motion { Explicit, FollowsScrolling, Immediate };
    double maximumHeight() const { return style_.computedHeaderMaximumHeight(); }
    double minimumHeight() const { return style_.computedHeaderMinimumHeight(); }
    double headerFlexHeight() const { return isScrollShrinkEnabled() ? maximumHeight() - minimumHeight() : 0; }
    double headerTop() const { return headerView_->frame().y; }
    bool isScrollShrinkEnabled() const { return style_.headerScrollBehavior != FUENavigationStyle::ScrollFixed; }
    bool isScrollHideEnabled() const { return style_.headerScrollBehavior >= FUENavigationStyle::ScrollShrinkAndHide; }
    bool isAutoHideEnabled() const { return style_.headerScrollBehavior == FUENavigationStyle::ScrollAutoHide; }

    void updateHeader(bool animated, bool hidesBanner);
    void followOffset(UIScrollView& scrollView, CGPoint offset, double previousY);
    double shiftPastFlexHeight(double y, double previousY);
    void handleDragEnd(UIScrollView& scrollView);
    void updateHeaderStateForScrollView(const UIScrollView& scrollView);
    void parentSetHeaderViewHidden(bool hidden);

    void transformHeaderToHeight(double height, double verticalDelta, Motion motion);
    double animateShift(double height, double verticalDelta, Motion motion);
    double animateHeight(double height, Motion motion);
    double durationFromDistance(double distance, Motion motion) const;
    void updateStatusBarHidden(bool hidden, bool animated);
    void statusBarDidChange();

    const std::shared_ptr<UIViewController> viewController_;
    FUENavigationStyle style_;
    const std::shared_ptr<FUENavigationHeaderView> headerView_;
    bool headerViewHidden_ = false, statusBarHidden_ = false;
    bool showHeaderWithNextContentOffsetChange_ = false;
    bool dragging_ = false, handlingOffset_ = false;
    bool endedDragInHeaderLayoutRegion_ = false;  // the speed of the last drag has decided; offsets don't count until the next
    double lastOffsetY_ = 0;
};

}  // namespace dulm
