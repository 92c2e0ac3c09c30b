#pragma once
#include "platform/ui/control.h"
#include "ui/kit/core/ink_touch_controller.h"
#include "ui/kit/core/thumb_view.h"

namespace dulm {

class BWLThumbTrack;

class BWLThumbTrackDelegate {
public:
    virtual ~BWLThumbTrackDelegate() = default;
    virtual bool thumbTrackShouldJumpToValue(BWLThumbTrack&, double /*value*/) { return true; }  // asked for taps
    virtual void thumbTrackWillJumpToValue(BWLThumbTrack&, double /*value*/) {}                  // whoever changes it
    virtual void thumbTrackWillAnimateToValue(BWLThumbTrack&, double /*value*/) {}               // after a tap or a drag
    virtual void thumbTrackDidAnimateToValue(BWLThumbTrack&, double /*value*/) {}
};

/// What switches and sliders are made of: a thumb on a track, dragged or tapped to a value of a range. Values that the program sets
/// are never reported as changes; those that the user sets are, once each.
class BWLThumbTrack : public UIControl, public BWLInkTouchControllerDelegate {
public:
    explicit BWLThumbTrack(const CGRect& frame = {}, BWLColorGroupRef colorGroup = nullptr);
    using Completion = std::function<void()>;

    double value() const { return value_; }
    void setValue(double value, bool animated = false) { setValue(value, animated, false, {}); }
    void setValue(double value, bool animated, bool userGenerated, Completion completion);
    double minimumValue() const { return minimumValue_; }
    void setMinimumValue(double value);
    double maximumValue() const { return maximumValue_; }
    void setMaximumValue(double value);
    size_t numDiscreteValues() const { return numDiscreteValues_; }
    void setNumDiscreteValues(size_t count);  // evenly spread, ends included; below 2: any value
    double filledTrackAnchorValue() const { return filledTrackAnchorValue_; }
    void setFilledTrackAnchorValue(double value);  // from where on the track is filled up to the thumb

    double thumbRadius() const { return thumbRadius_; }
    void setThumbRadius(double radius);
    double trackHeight = 2;
    void setColorGroup(BWLColorGroupRef group);  // null: blue
    void setThumbOffColor(std::optional<UIColor> color) { setColor(thumbOffColor_, std::move(color)); }
    void setTrackOffColor(std::optional<UIColor> color) { setColor(trackOffColor_, std::move(color)); }
    void setThumbDisabledColor(std::optional<UIColor> color) { setColor(thumbDisabledColor_, std::move(color)); }
    void setTrackDisabledColor(std::optional<UIColor> color) { setColor(trackDisabledColor_, std::move(color)); }
    void setInterpolateOnOffColors(bool interpolate);  // the whole track takes on the colour that belongs to the value

    bool continuousUpdateEvents = true;  // while dragging, not only at the end
    bool shouldDisplayInk = true;
    bool disabledTrackHasThumbGaps = false;
    bool trackEndsAreRounded = false;
    bool trackEndsAreInset = false;
    bool tapsAllowedOnThumb = false;
    void setPanningAllowedOnEntireControl(bool allowed);
    std::weak_ptr<BWLThumbTrackDelegate> delegate;

    const std::shared_ptr<BWLThumbView>& thumbView() const { return thumbView_; }
    const std::shared_ptr<UIView>& trackView() const { return trackView_; }
    const std::shared_ptr<CALayer>& trackOnLayer() const { return trackOnLayer_; }
    double thumbMaxRippleRadius() const { return touchController_->inkView()->inkLayer().maxRippleRadius; }
    void setThumbMaxRippleRadius(double radius) { touchController_->inkView()->inkLayer().maxRippleRadius = radius; }
    CGPoint thumbPosition() const { return thumbView_->center(); }
    CGPoint thumbPositionForValue(double value) const;
    double valueForThumbPosition(CGPoint position) const;
    double closestValueToTargetValue(double targetValue) const;
    bool isThumbAtStart() const;

    bool isTracking() const override { return isTrackingTouches_; }
    bool beginTrackingWithTouch(const UITouch&, const UIEvent&) override { return false; }  // the recognisers tell what happens
    void setEnabled(bool enabled) override;
    void layoutSubviews() override;
    bool pointInside(CGPoint point, const UIEvent* event) const override;
    bool shouldInkTouchControllerProcessInkTouches(BWLInkTouchController&) override { return shouldDisplayInk; }

protected:
    void didMake() override;

private:
    double thumbPanRange() const { return bounds().width - 2 * thumbRadius_; }
    double relativeValueForValue(double value) const;

    void setColor(std::optional<UIColor>& place, std::optional<UIColor> color);
    void moveViews(bool animated, double previousValue, Completion completion);
    void updateViews(double shownValue, double duration = 0);
    void updateColors(double shownValue, double duration = 0);
    void updateTrackMask();
    void interruptAnimation();
    void updatePanRecognizerTarget();

    void handleTapGesture(UITapGestureRecognizer& recognizer);
    void handlePanGesture(UIPanGestureRecognizer& recognizer);
    void setValueFromThumbPosition(CGPoint position, bool isTap);
    void sendChangeAction();

    double value_ = 0, minimumValue_ = 0, maximumValue_ = 1;
    size_t numDiscreteValues_ = 0;
    double filledTrackAnchorValue_ = std::numeric_limits<double>::lowest();
    double lastDispatchedValue_ = 0;
    double thumbRadius_ = 6;

    BWLColorGroupRef colorGroup_;
    std::optional<UIColor> thumbOnColor_, trackOnColor_, thumbOffColor_, trackOffColor_, thumbDisabledColor_, trackDisabledColor_;
    bool interpolateOnOffColors_ = false;

    const std::shared_ptr<BWLThumbView> thumbView_;
    const std::shared_ptr<UIView> trackView_ = make<UIView>();
    const std::shared_ptr<CAShapeLayer> trackMaskLayer_ = make<CAShapeLayer>();
    const std::shared_ptr<CALayer> trackOnLayer_ = make<CALayer>();
    const std::shared_ptr<UIPanGestureRecognizer> panRecognizer_ = make<UIPanGestureRecognizer>();
    std::shared_ptr<BWLInkTouchController> touchController_;
    bool panningAllowedOnEntireControl_ = false, isTrackingTouches_ = false;
    double panThumbGrabPosition_ = 0;  // from the thumb's centre to the finger
    uint64_t moves_ = 0;               // a later one makes what is left of an earlier one void
};

}  // namespace dulm
