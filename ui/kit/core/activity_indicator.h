#pragma once
#include "platform/ui/view.h"
#include "ui/kit/core/color_group.h"

namespace dulm {

class BWLActivityIndicator;

class BWLActivityIndicatorDelegate {
public:
    virtual ~BWLActivityIndicatorDelegate() = default;
    virtual void loadingAnimationFinished(BWLActivityIndicator& indicator) = 0;
};

/// Something is going on, nobody knows for how long: an arc that turns, grows and shrinks, in one colour or in four by turns. It
/// spins only while it is in a window, and takes a moment to come to rest.
class BWLActivityIndicator : public UIView {
public:
    explicit BWLActivityIndicator(const CGRect& frame = {}, std::weak_ptr<BWLActivityIndicatorDelegate> delegate = {});
    static constexpr double defaultHeight = 24;

    void startAnimating();
    void stopAnimating();             // the delegate hears when it has come to rest
    void stopAnimatingImmediately();  // and here at once
    bool isAnimating() const { return animating_; }

    double spinnerRadius() const { return spinnerRadius_; }
    void setSpinnerRadius(double radius);  // 8 to 72
    double strokeWidth() const { return strokeWidth_; }
    void setStrokeWidth(double width);
    const BWLColorGroupRef& strokeColorGroup() const { return strokeColorGroup_; }
    void setStrokeColorGroup(BWLColorGroupRef group);  // null: four colours by turns
    void setStrokeColor(const UIColor& color);
    bool showTrack() const { return !trackLayer_->isHidden(); }
    void setShowTrack(bool show) { trackLayer_->setHidden(!show); }  // a faint full circle under the arc

    std::weak_ptr<BWLActivityIndicatorDelegate> delegate;
    int64_t cycleStart = 0;
    int64_t cycleCount() const { return cycleCount_; }
    const std::shared_ptr<CALayer>& outerRotationLayer() const { return outerRotationLayer_; }
    const std::shared_ptr<CAShapeLayer>& strokeLayer() const { return strokeLayer_; }
    const std::shared_ptr<CAShapeLayer>& trackLayer() const { return trackLayer_; }

    void layoutSubviews() override;
    void willMoveToWindow(UIWindow* window) override;

private:
    double minStrokeDifference() const;
    void setLineWidth(double width);
    void updateStrokePath();
    void resetStrokeColor();
    void updatePolychromeStrokeColor();
    void actuallyStartAnimating();
    void actuallyStopAnimating();
    void addStrokeRotationCycle();
    void strokeRotationCycleFinished();
    void animateOut();
    void removeAnimations();

    bool animating_ = false;  // what the owner wants
    bool animationsAdded_ = false, cycleInProgress_ = false;
    uint64_t windDown_ = 0, windDowns_ = 0;  // the one that is running; 0: none
    double spinnerRadius_ = 12, strokeWidth_ = 2;
    int64_t cycleCount_ = 0;
    BWLColorGroupRef strokeColorGroup_;
    const std::vector<UIColor> polyColors_;
    size_t polychromeColor_ = 0;
    const std::shared_ptr<CALayer> outerRotationLayer_ = make<CALayer>();
    const std::shared_ptr<CAShapeLayer> strokeLayer_ = make<CAShapeLayer>(), trackLayer_ = make<CAShapeLayer>();
};

}  // namespace dulm
