#pragma once
#include "platform/ui/scroll_view.h"

namespace dulm {

class FUELockingDialogContainerView;

class FUELockingDialogContainerViewDelegate {
public:
    virtual ~FUELockingDialogContainerViewDelegate() = default;
    virtual void lockingDialogContainerViewDidHide(FUELockingDialogContainerView&) = 0;  // once each time, when it has got there
};

/// The moving frame of a bottom sheet; it stands on the bottom of the screen. What a finger scrolls of the scroll view inside makes it
/// taller or lower instead, and only at its full height does the content scroll. Let go, it locks at one of three positions. Its owner
/// puts the content into it. Main thread.
class FUELockingDialogContainerView : public UIView {
public:
    enum Position { Hidden, Default, Top };  // no height; half the screen; all of it. Never more than the content needs
    explicit FUELockingDialogContainerView(std::shared_ptr<UIScrollView> descendantScrollView)  // null: it can't be dragged
        : scrollView_(std::move(descendantScrollView)) {}

    std::weak_ptr<FUELockingDialogContainerViewDelegate> delegate;
    Position position() const { return position_; }
    void setPosition(Position position, bool animated);
    CGRect frameForPosition(Position position) const;
    void setPreferredContentSize(CGSize size);  // a height above 0 counts instead of the scroll view's content
    bool usePreferredHeight = false;            // for the default position, also when that is more than half

    void willMoveToSuperview(UIView* superview) override;
    void layoutSubviews() override;

protected:
    void didMake() override;

private:
    double contentHeight() const { return scrollView_ ? scrollView_->contentSize().height : 0; }
    void updateReferenceBoundsFromSuperview(const UIView& superview);
    double yOffsetForScrollView() const;
    double heightOfScrollViewAt(Position position) const;
    Position positionToSettleAt() const;
    void scrollWithOffset(double offset);
    void move(Position to, double duration, const Changes& resize);
    void handleDragEnd(UIPanGestureRecognizer& pan);

    const std::shared_ptr<UIScrollView> scrollView_;
    Position position_ = Hidden;
    CGSize preferredContentSize_;
    CGRect referenceBounds_;        // what it may cover, in its superview
    CGSize referenceContentSize_;   // of the scroll view, when those were taken
    bool isSettingOffset_ = false;  // its own changes aren't the finger's
};

}  // namespace dulm
