#pragma once
#include <limits>
#include <memory>
#include <variant>
#include <vector>

#include "platform/base/geometry.h"
#include "platform/graphics/color.h"
#include "platform/graphics/image.h"
#include "platform/graphics/path.h"

namespace dulm {

class CALayer;

/// What a layer's property holds, and what an animation moves. std::monostate: none.
using CAValue =
    std::variant<std::monostate, double, CGPoint, CGSize, CGRect, CGAffineTransform, UIColor, UIBezierPath, std::shared_ptr<UIImage>>;

/// The value at a fraction of the way. What can't be mixed (pictures, outlines of different build) jumps at the start.
CAValue valueBetween(const CAValue& from, const CAValue& to, double fraction);

/// Seconds, as layers and animations count them.
double CACurrentMediaTime();

/// Fast or slow at the ends: a cubic curve from (0, 0) to (1, 1) with two control points.
class CAMediaTimingFunction {
public:
    CAMediaTimingFunction(float x1, float y1, float x2, float y2) : x1_(x1), y1_(y1), x2_(x2), y2_(y2) {}
    static CAMediaTimingFunction linear() { return {0, 0, 1, 1}; }
    static CAMediaTimingFunction easeIn() { return {0.42f, 0, 1, 1}; }
    static CAMediaTimingFunction easeOut() { return {0, 0, 0.58f, 1}; }
    static CAMediaTimingFunction easeInEaseOut() { return {0.42f, 0, 0.58f, 1}; }
    static CAMediaTimingFunction standard() { return {0.25f, 0.1f, 0.25f, 1}; }

    CGPoint getControlPoint(int index) const;  // 0 to 3; the outer two are the ends
    double at(double fraction) const;
    friend bool operator==(const CAMediaTimingFunction&, const CAMediaTimingFunction&) = default;

private:
    float x1_, y1_, x2_, y2_;
};

enum CAMediaTimingFillMode { kCAFillModeRemoved = 0, kCAFillModeForwards = 1, kCAFillModeBackwards = 2, kCAFillModeBoth = 3 };

/// A clock inside a clock: a layer's in its superlayer's, an animation's in its layer's.
struct CAMediaTiming {
    double beginTime = 0, timeOffset = 0, speed = 1;
    double localTime(double outer) const { return (outer - beginTime) * speed + timeOffset; }
    double outerTime(double local) const {  // a clock that stands never gets there
        return speed == 0 ? std::numeric_limits<double>::infinity() : (local - timeOffset) / speed + beginTime;
    }
};

class CAAnimation;

/// Told on the main thread. The layer keeps it alive as long as the animation is on it.
class CAAnimationDelegate {
public:
    virtual ~CAAnimationDelegate() = default;
    virtual void animationDidStart(const CAAnimation&) {}
    virtual void animationDidStop(const CAAnimation&, bool /*finished*/) {}
};

/// What a layer shows instead of its own values for a while. A value: the layer it is added to keeps a copy.
///
///     CABasicAnimation fade("opacity");
///     fade.toValue = 0.0;
///     fade.duration = 0.3;
///     layer->addAnimation(fade, "fade");
class CAAnimation : public CAMediaTiming {
public:
    static constexpr double forever = std::numeric_limits<double>::infinity();

    double duration = 0;     // 0: as the transaction says
    double repeatCount = 0;  // 0 is once
    bool autoreverses = false;
    CAMediaTimingFillMode fillMode = kCAFillModeRemoved;
    bool removedOnCompletion = true;
    bool blocksTouches = false;                           // of the layer's view and all inside it
    std::optional<CAMediaTimingFunction> timingFunction;  // none: as the transaction says, else linear
    std::shared_ptr<CAAnimationDelegate> delegate;

    virtual ~CAAnimation() = default;
    virtual std::shared_ptr<CAAnimation> copy() const = 0;
    double activeDuration() const { return duration * std::max(repeatCount, repeatCount == 0 ? 1.0 : 0.0) * (autoreverses ? 2 : 1); }

    // For the layer:
    /// Fills in what was left open, from what the layer shows now.
    virtual void settle(const CALayer&, double duration, const std::optional<CAMediaTimingFunction>& timingFunction);
    /// Gives the layer the values of that moment in the layer's time.
    void show(CALayer& presented, double time) const;

protected:
    virtual void showFraction(CALayer& presented, double fraction) const = 0;
    virtual double paced(double fraction) const { return timingFunction ? timingFunction->at(fraction) : fraction; }
};

class CAPropertyAnimation : public CAAnimation {
public:
    explicit CAPropertyAnimation(std::string keyPath) : keyPath(std::move(keyPath)) {}
    std::string keyPath;    // "opacity", "position.x", "transform.rotation.z"
    bool additive = false;  // put on top of the layer's own value

protected:
    void showValue(CALayer& presented, const CAValue& value) const;
};

class CABasicAnimation : public CAPropertyAnimation {
public:
    using CAPropertyAnimation::CAPropertyAnimation;
    CAValue fromValue;  // none: what is shown when the animation is added
    CAValue toValue;    // none: the layer's own value
    std::shared_ptr<CAAnimation> copy() const override { return std::make_shared<CABasicAnimation>(*this); }
    void settle(const CALayer&, double duration, const std::optional<CAMediaTimingFunction>& timingFunction) override;

protected:
    void showFraction(CALayer& presented, double fraction) const override;
};

/// Swings about its end before it rests there, the more the smaller the damping is (1: not at all).
class CASpringAnimation : public CABasicAnimation {
public:
    using CABasicAnimation::CABasicAnimation;
    double damping = 1, initialVelocity = 0;  // velocity: whole ways a second
    std::shared_ptr<CAAnimation> copy() const override { return std::make_shared<CASpringAnimation>(*this); }

protected:
    double paced(double fraction) const override;
};

enum CAAnimationCalculationMode {
    kCAAnimationLinear,
    kCAAnimationDiscrete,
    kCAAnimationCubic  // numbers go through their values without corners; all else is linear
};

class CAKeyframeAnimation : public CAPropertyAnimation {
public:
    using CAPropertyAnimation::CAPropertyAnimation;
    std::vector<CAValue> values;
    std::vector<double> keyTimes;                        // fractions of the duration; none: evenly spread
    std::vector<CAMediaTimingFunction> timingFunctions;  // one for each way between two values
    CAAnimationCalculationMode calculationMode = kCAAnimationLinear;
    std::shared_ptr<CAAnimation> copy() const override { return std::make_shared<CAKeyframeAnimation>(*this); }

protected:
    void showFraction(CALayer& presented, double fraction) const override;
};

/// Several at once; their times count from the group's beginning.
class CAAnimationGroup : public CAAnimation {
public:
    std::vector<std::shared_ptr<CAAnimation>> animations;
    void add(const CAAnimation& animation) { animations.push_back(animation.copy()); }
    std::shared_ptr<CAAnimation> copy() const override;
    void settle(const CALayer&, double duration, const std::optional<CAMediaTimingFunction>& timingFunction) override;

protected:
    void showFraction(CALayer& presented, double fraction) const override;
};

}  // namespace dulm
