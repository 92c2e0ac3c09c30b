#pragma once
#include "platform/ui/view.h"
#include "ui/kit/dialogs/dialog_resources.h"

namespace dulm {

class FUEPopoverView;

class FUEPopoverViewDelegate {
public:
    virtual ~FUEPopoverViewDelegate() = default;
    virtual void popoverViewDidAppear(FUEPopoverView&) = 0;
    virtual void popoverViewDidDisappear(FUEPopoverView&) = 0;
};

/// A bubble around a view, which places itself in its superview so that its arrow points at something. Of the permitted directions it
/// takes the first that leaves room: down, right, up, left. When none does, it has no arrow. Its size is that of its content's frame at
/// that moment. Main thread.
class FUEPopoverView : public UIView {
public:
    FUEPopoverView(const CGRect& frame, std::shared_ptr<UIView> contentView, std::shared_ptr<CALayer> layer = make<CALayer>());
    std::weak_ptr<FUEPopoverViewDelegate> delegate;
    const std::shared_ptr<UIView>& contentView() const { return contentView_; }

    void pointAtView(const UIView& view, unsigned arrowDirections) { pointAtView(view, {}, arrowDirections); }
    void pointAtView(const UIView& view, CGSize withOffset, unsigned arrowDirections);
    virtual void pointAtRect(const CGRect& rect, unsigned arrowDirections);  // in the superview, like the point
    void showAtPoint(CGPoint point, unsigned arrowDirections);               // without an arrow, its top left corner goes there
    unsigned arrowDirection() const { return arrowDirection_; }              // 0: none

    virtual void animateInWithDuration(double duration);
    // Its owner calls these before, inside and after a keyframe animation.
    virtual void prepareToAnimateOut() {}
    virtual void animateOut();
    void didAnimateOut();

    virtual bool shouldDisplayArrow() const { return true; }
    virtual UIEdgeInsets contentInsets() const;
    static double minimumDistanceFromDeviceEdges();
    CGSize sizeThatFits(CGSize size) const override;
    void setFrame(const CGRect& frame) override;  // never taller than its superview
    void layoutSubviews() override;
    bool drawsItself() const override { return shouldDisplayArrow(); }
    void drawRect(CGContext& context, const CGRect& rect) override;

protected:
    void didAnimateIn();

private:
    CGSize sizeAround(CGSize content) const;
    bool placeWithArrow(unsigned direction, CGPoint at, const CGRect& room);

    const std::shared_ptr<UIView> contentView_;
    unsigned arrowDirection_ = 0;
    double arrowMiddle_ = 0;  // from the left or the top
    CGPoint point_;
};

enum FUEPopoverAnchorCorner : unsigned {
    FUEPopoverAnchorCornerNone,
    FUEPopoverAnchorCornerTopLeft,
    FUEPopoverAnchorCornerTopRight,
    FUEPopoverAnchorCornerBottomLeft,
    FUEPopoverAnchorCornerBottomRight,
    FUEPopoverAnchorCornerAutomatic  // the one that lets it open towards the middle of the screen
};

/// A white, raised card that lies over what it belongs to, with one of its corners on the same corner of that. Size it first.
class FUEPopoverMenuView : public FUEPopoverView {
public:
    FUEPopoverMenuView(const CGRect& frame, std::shared_ptr<UIView> contentView);

    FUEPopoverAnchorCorner anchorCorner = FUEPopoverAnchorCornerNone;  // none: it is placed like any popover
    void pointAtRect(const CGRect& rect, unsigned arrowDirections) override;

    bool shouldDisplayArrow() const override { return anchorCorner == FUEPopoverAnchorCornerNone; }
    UIEdgeInsets contentInsets() const override { return {}; }
    void animateInWithDuration(double duration) override;
    void prepareToAnimateOut() override { setAnchorPointInPlace(anchorPointOfCorner()); }
    void animateOut() override;

private:
    void updateAnchorCornerForRect(const CGRect& rect);
    CGPoint anchorPointOfCorner() const;
    void setAnchorPointInPlace(CGPoint anchor);
};

}  // namespace dulm
