#pragma once
#include "platform/ui/view.h"
#include "ui/kit/core/color_group.h"

namespace dulm {

/// What shows under a finger: a circle of ink grows from where it touches (a ripple) while the whole layer takes on the same colour.
/// Lifted, the finger leaves a ripple that spreads on and fades; when the touch is cancelled, the ripple shrinks into the finger.
class BWLInkLayer : public CALayer {
public:
    using Completion = std::function<void()>;
    BWLInkLayer();

    void spreadFromPoint(CGPoint point, Completion completion = {});
    /// These two let go of the oldest ripple. Without any they do nothing, and call nobody.
    void evaporateWithCompletion(Completion completion = {});
    void evaporateToPoint(CGPoint point, Completion completion = {});
    void reset();

    const UIColor& inkColor() const { return inkColor_; }
    void setInkColor(const std::optional<UIColor>& color);  // none: white
    void setBackgroundColorGroup(const BWLColorGroup& group) { setInkColor(group.buttonInkColor()); }

    double maxRippleRadius = 150;              // 0: none
    bool shouldFillBackgroundOnSpread = true;  // without it, ripples don't spread on either
    bool gravitatesInk = true;                 // ripples drift to the centre of the ink as they grow
    std::optional<CGPoint> customInkCenter;    // else that of the layer
    bool usesLinearExpansion = false;

    double rippleRadius() const;
    double spreadDuration() const;
    double evaporateDuration() const { return 0.3; }
    const std::vector<std::shared_ptr<CAShapeLayer>>& ripples() const { return ripples_; }  // the oldest first
    const std::shared_ptr<CALayer>& backgroundFadeLayer() const { return backgroundFadeLayer_; }

    void layoutSublayers() override;

private:
    std::shared_ptr<CAShapeLayer> rippleLayer() const;
    CAKeyframeAnimation inkSpreadAnimation(double toScale, CGPoint fromCenter, CGPoint toCenter) const;
    std::shared_ptr<CAShapeLayer> takeOldestRipple();
    void fadeRipple(const std::shared_ptr<CAShapeLayer>& ripple, const char* transformKey,
                    const std::optional<CGAffineTransform>& transform, Completion completion);
    void fadeBackground(double toOpacity, double duration);

    UIColor inkColor_ = UIColor::whiteColor();
    std::vector<std::shared_ptr<CAShapeLayer>> ripples_;
    const std::shared_ptr<CALayer> backgroundFadeLayer_ = make<CALayer>();
    std::optional<double> dropStartTime_;  // while a ripple grows
};

/// A view of ink, laid over (or under) what is touched. It takes no touches itself.
class BWLInkView : public UIView {
public:
    explicit BWLInkView(const CGRect& frame = {}, const std::optional<UIColor>& inkColor = {});
    BWLInkView(const CGRect& frame, const BWLColorGroup& backgroundColorGroup) : BWLInkView(frame, backgroundColorGroup.buttonInkColor()) {}

    BWLInkLayer& inkLayer() const { return static_cast<BWLInkLayer&>(*layer()); }
    void spreadFromPoint(CGPoint point, BWLInkLayer::Completion completion = {}) {
        inkLayer().spreadFromPoint(point, std::move(completion));
    }
    void evaporateWithCompletion(BWLInkLayer::Completion completion = {}) { inkLayer().evaporateWithCompletion(std::move(completion)); }
    void evaporateToPoint(CGPoint point, BWLInkLayer::Completion completion = {}) {
        inkLayer().evaporateToPoint(point, std::move(completion));
    }
    void reset() { inkLayer().reset(); }
    void setInkColor(const std::optional<UIColor>& color) { inkLayer().setInkColor(color); }
    void setBackgroundColorGroup(const BWLColorGroup& group) { inkLayer().setBackgroundColorGroup(group); }
    bool clipsRippleToBounds() const { return layer()->masksToBounds(); }
    void setClipsRippleToBounds(bool clips) { layer()->setMasksToBounds(clips); }
};

}  // namespace dulm
