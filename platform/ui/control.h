/*
 * Declares the base of all that can be touched and report it: a mask of state bits, a list of
 * targets and the hooks for following a finger. A subclass decides through the tracking hooks
 * which touches it follows, and shows its state through stateDidChange() or in its layout.
 */
#pragma once
#include "platform/ui/action.h"
#include "platform/ui/view.h"

namespace dulm {

// The control only stores an alignment and asks for layout; placing the content is left to
// subclasses.
enum UIControlContentVerticalAlignment {
    UIControlContentVerticalAlignmentCenter,
    UIControlContentVerticalAlignmentTop,
    UIControlContentVerticalAlignmentBottom,
    UIControlContentVerticalAlignmentFill
};
enum UIControlContentHorizontalAlignment {
    UIControlContentHorizontalAlignmentCenter,
    UIControlContentHorizontalAlignmentLeft,
    UIControlContentHorizontalAlignmentRight,
    UIControlContentHorizontalAlignmentFill
};

/// Something to touch, that tells its targets what was done with it.
class UIControl : public UIView {
public:
    using UIView::UIView;

    /// An action is called once for an event, however often it was added.
    void addTarget(UIAction action, unsigned events);
    void removeTarget(const UIAction& action, unsigned events);
    unsigned allControlEvents() const;
    // An action added for two of the events sent is called twice, once for each. The event is null
    // when no touch is behind the call.
    void sendActionsForControlEvents(unsigned events, const UIEvent* event = nullptr);

    unsigned state() const { return state_; }
    // Stored the other way round, as a Disabled bit, so setEnabled() negates its argument.
    bool isEnabled() const { return !(state_ & UIControlStateDisabled); }
    virtual void setEnabled(bool enabled) { setStateBit(UIControlStateDisabled, !enabled); }
    bool isHighlighted() const { return state_ & UIControlStateHighlighted; }
    // Called by the touch handlers too, so an override also sees the highlight that follows a
    // finger.
    virtual void setHighlighted(bool highlighted) { setStateBit(UIControlStateHighlighted, highlighted); }
    bool isSelected() const { return state_ & UIControlStateSelected; }
    virtual void setSelected(bool selected) { setStateBit(UIControlStateSelected, selected); }

    virtual bool isTracking() const { return tracking_; }
    bool isTouchInside() const { return touchInside_; }
    // False declines the touch: no events follow from it, though the control is highlighted.
    virtual bool beginTrackingWithTouch(const UITouch&, const UIEvent&) { return true; }
    // False ends the tracking for the rest of the touch.
    virtual bool continueTrackingWithTouch(const UITouch&, const UIEvent&) { return true; }
    // Called when a tracked finger lifts, inside or outside, before the event is sent.
    virtual void endTrackingWithTouch(const UITouch&, const UIEvent&) {}

    UIControlContentVerticalAlignment contentVerticalAlignment() const { return vertical_; }
    void setContentVerticalAlignment(UIControlContentVerticalAlignment alignment);
    UIControlContentHorizontalAlignment contentHorizontalAlignment() const { return horizontal_; }
    void setContentHorizontalAlignment(UIControlContentHorizontalAlignment alignment);

    std::shared_ptr<UIView> hitTest(CGPoint point, const UIEvent* event) override;
    bool gestureRecognizerShouldBegin(UIGestureRecognizer& recognizer) override;
    void touchesBegan(const UITouches& touches, const UIEvent& event) override;
    void touchesMoved(const UITouches& touches, const UIEvent& event) override;
    void touchesEnded(const UITouches& touches, const UIEvent& event) override;
    void touchesCancelled(const UITouches& touches, const UIEvent& event) override;
    uint64_t accessibilityTraits() const override;

protected:
    // Runs only when a bit has really changed. An override that leaves out this call must ask for
    // layout itself if it needs it.
    virtual void stateDidChange() { setNeedsLayout(); }

private:
    // addTarget() splits a mask into such single events, so that each can be removed alone.
    struct Target {
        UIAction action;
        unsigned event;  // one
    };
    void setStateBit(unsigned bit, bool on);
    std::vector<Target> targets_;
    // Changed only by setStateBit(), so that no change goes unreported.
    unsigned state_ = UIControlStateNormal;
    // touchInside_ is the finger's last known place, kept even when the touch isn't tracked.
    bool tracking_ = false, touchInside_ = false;
    UIControlContentVerticalAlignment vertical_ = UIControlContentVerticalAlignmentCenter;
    UIControlContentHorizontalAlignment horizontal_ = UIControlContentHorizontalAlignmentCenter;
};

}  // namespace dulm
