#pragma once
#include "platform/ui/control.h"

namespace dulm {

/// A thumb on a track. Tells "value changed" when a finger moves it, and nothing when code does.
class UISlider : public UIControl {
public:
    explicit UISlider(const CGRect& frame = {0, 0, 100, 31});

    double value() const { return value_; }
    void setValue(double value);  // kept between the ends
    double minimumValue() const { return minimum_; }
    void setMinimumValue(double minimum);  // pushes the other end along
    double maximumValue() const { return maximum_; }
    void setMaximumValue(double maximum);
    bool continuous = true;  // false: tells only when the finger is lifted

    bool beginTrackingWithTouch(const UITouch& touch, const UIEvent& event) override;
    bool continueTrackingWithTouch(const UITouch& touch, const UIEvent& event) override;
    void endTrackingWithTouch(const UITouch& touch, const UIEvent& event) override;
    bool gestureRecognizerShouldBegin(UIGestureRecognizer& recognizer) override;
    void layoutSubviews() override;
    CGSize sizeThatFits(CGSize size) const override;
    CGSize intrinsicContentSize() const override { return {UIViewNoIntrinsicMetric, sizeThatFits({}).height}; }
    void tintColorDidChange() override { setNeedsLayout(); }
    std::optional<std::string> accessibilityValue() const override;

private:
    double fraction() const { return maximum_ > minimum_ ? (value_ - minimum_) / (maximum_ - minimum_) : 0; }
    double value_ = 0, minimum_ = 0, maximum_ = 1;
    double grip_ = 0;  // from the thumb's left end to the finger
    const std::shared_ptr<UIView> track_ = make<UIView>(), filled_ = make<UIView>(), thumb_;
};

}  // namespace dulm
