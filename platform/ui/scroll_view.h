#pragma once
#include "platform/base/property.h"
#include "platform/ui/display_link.h"
#include "platform/ui/gesture_recognizer.h"

namespace dulm {

class UIScrollView;

class UIScrollViewDelegate {
public:
    virtual ~UIScrollViewDelegate() = default;
    virtual void scrollViewDidScroll(UIScrollView&) {}
    virtual void scrollViewWillBeginDragging(UIScrollView&) {}
    /// Velocity in points a millisecond. The place where it will come to rest may be changed.
    virtual void scrollViewWillEndDragging(UIScrollView&, CGPoint /*velocity*/, CGPoint& /*targetContentOffset*/) {}
    virtual void scrollViewDidEndDragging(UIScrollView&, bool /*willDecelerate*/) {}
    virtual void scrollViewWillBeginDecelerating(UIScrollView&) {}
    virtual void scrollViewDidEndDecelerating(UIScrollView&) {}
    virtual void scrollViewDidEndScrollingAnimation(UIScrollView&) {}
    virtual bool scrollViewShouldScrollToTop(UIScrollView&) { return true; }
    virtual void scrollViewDidScrollToTop(UIScrollView&) {}
};

/// A view that scrolls by a scroll view inside it, as a web view does.
class UIScrollViewHolder {
public:
    virtual ~UIScrollViewHolder() = default;
    virtual std::shared_ptr<UIScrollView> scrollView() const = 0;
};

/// Shows a part of something larger that a finger can move. The content's place is the origin of the bounds; whoever moves it,
/// watchers and delegate are told at once.
class UIScrollView : public UIView {
public:
    explicit UIScrollView(const CGRect& frame = {}, std::shared_ptr<CALayer> layer = make<CALayer>());
    ~UIScrollView() override;

    std::shared_ptr<UIScrollViewDelegate> delegate() const { return delegate_.lock(); }
    virtual void setDelegate(std::weak_ptr<UIScrollViewDelegate> delegate) { delegate_ = std::move(delegate); }
    CGPoint contentOffset() const { return bounds().origin(); }
    virtual void setContentOffset(CGPoint offset) { setBounds({offset, bounds().size()}); }
    void setContentOffset(CGPoint offset, bool animated);
    void watchContentOffset(NSObject* owner, Property<CGPoint>::Watcher watcher) { offset_.watch(owner, std::move(watcher)); }
    void unwatchContentOffset(const NSObject* owner) { offset_.unwatch(owner); }
    CGSize contentSize() const { return contentSize_; }
    virtual void setContentSize(CGSize size);
    /// Room around the content. What rests at its top goes along when that changes; when the room or the content shrinks,
    /// an offset that is now out of range comes back in, as soon as nothing moves.
    const UIEdgeInsets& contentInset() const { return contentInset_; }
    virtual void setContentInset(const UIEdgeInsets& inset);
    UIEdgeInsets scrollIndicatorInsets;
    /// What of both insets' tops is for the bar that lies over the content. The next bar takes the room over. Without one, it is given back
    /// when the view is shown again after its owner has gone.
    struct RoomForBar {
        std::weak_ptr<const NSObject> owner;
        double content = 0, indicators = 0;
    };
    const RoomForBar& roomForBar() const { return roomForBar_; }
    void setRoomForBar(const RoomForBar& room);
    void scrollRectToVisible(const CGRect& rect, bool animated);
    void scrollToTop();  // the status bar has been tapped
    void flashScrollIndicators();

    bool scrollEnabled = true, pagingEnabled = false, bounces = true, alwaysBounceVertical = false, alwaysBounceHorizontal = false;
    bool showsVerticalScrollIndicator = true, showsHorizontalScrollIndicator = true, scrollsToTop = true;
    bool delaysContentTouches = true;  // a view inside hears of a finger only when it has rested a moment, or is lifted
    bool isTracking() const { return pan_->numberOfTouches() > 0; }  // a finger is on it
    bool isDragging() const { return dragging_; }
    bool isDecelerating() const { return decelerating_; }
    const std::shared_ptr<UIPanGestureRecognizer>& panGestureRecognizer() const { return pan_; }

    bool gestureRecognizerShouldBegin(UIGestureRecognizer& recognizer) override;
    void layoutSubviews() override;
    void didMoveToWindow() override;

protected:
    void didMake() override;
    void boundsDidChange(const CGRect& old) override;
    CGPoint allowed(CGPoint offset) const;  // the nearest offset at which it can rest
    void pullBackIn();
    bool wasStoppedByFinger() const { return stoppedByFinger_; }  // the last one that came down

private:
    friend class ScrollPan;
    CGRect allowedOffsets() const;
    void fingerCame();
    void handlePan(UIPanGestureRecognizer& pan);
    void setDragging(bool dragging);
    void letGo(CGPoint velocity);
    void glide(CGPoint to, double duration, const CAMediaTimingFunction& pace, std::function<void()> completion);
    void stop();
    void showIndicators(bool show);
    void tell(void (UIScrollViewDelegate::*what)(UIScrollView&));

    std::weak_ptr<UIScrollViewDelegate> delegate_;
    Property<CGPoint> offset_;
    CGSize contentSize_;
    UIEdgeInsets contentInset_;
    RoomForBar roomForBar_;
    const std::shared_ptr<UIPanGestureRecognizer> pan_;
    CGPoint draggedFrom_;
    bool dragging_ = false, decelerating_ = false, stoppedByFinger_ = false;
    bool shrankWhileGliding_ = false;
    std::shared_ptr<CADisplayLink> glide_;
    const std::shared_ptr<CALayer> verticalIndicator_ = make<CALayer>(), horizontalIndicator_ = make<CALayer>();
};

}  // namespace dulm
