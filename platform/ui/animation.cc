/*
 * Works out what a layer shows at a given moment while animations are on it. An animation is first
 * settled, which fills in the duration, pace and start it left open. From then on show turns the
 * layer's time into a fraction of one turn, and showFraction paces that fraction, finds the value
 * for it and writes it into the presented layer under the key path. Values are mixed by
 * valueBetween, which picks the mix for the type they hold. A group does the same but hands its
 * own time on to its parts, which write into the same presented layer.
 */
#include "platform/ui/animation.h"

#include "platform/dispatch/process.h"
#include "platform/ui/layer.h"

namespace dulm {

double CACurrentMediaTime() { return seconds(Process::current().engine.now()); }

// Values

static double mix(double a, double b, double f) { return a + (b - a) * f; }
// Fractions beyond 0 and 1 are carried on past the ends, which a swinging spring relies on: at
// 1.25, the way from 5 to 105 gives 130.
static CGPoint mix(CGPoint a, CGPoint b, double f) { return {mix(a.x, b.x, f), mix(a.y, b.y, f)}; }
static CGSize mix(CGSize a, CGSize b, double f) { return {mix(a.width, b.width, f), mix(a.height, b.height, f)}; }
static CGRect mix(const CGRect& a, const CGRect& b, double f) { return {mix(a.origin(), b.origin(), f), mix(a.size(), b.size(), f)}; }

// Mixed part by part rather than number by number, so that a turn stays a turn and doesn't shrink
// the picture half way. From 170 to -170 degrees the difference of -340 becomes 20, so it turns on
// through 180.
static CGAffineTransform mix(const CGAffineTransform& from, const CGAffineTransform& to, double f) {
    const TransformParts a = partsOf(from), b = partsOf(to);
    const double turn = std::remainder(b.rotation - a.rotation, 2 * M_PI);  // the shorter way round
    return transformOf({mix(a.scaleX, b.scaleX, f), mix(a.scaleY, b.scaleY, f), mix(a.skew, b.skew, f), a.rotation + turn * f,
                        mix(a.translation, b.translation, f)});
}

static UIColor mix(const UIColor& a, const UIColor& b, double f) {
    const auto from = a.getRed(), to = b.getRed();
    // A colour that gives no red, green and blue can't be mixed, so the end colour shows from the
    // start.
    if (!from || !to) return b;
    return UIColor::colorWithRed(mix(from->red, to->red, f), mix(from->green, to->green, f), mix(from->blue, to->blue, f),
                                 mix(from->alpha, to->alpha, f));
}

static UIBezierPath mix(const UIBezierPath& from, const UIBezierPath& to, double f) {
    const auto &a = from.steps(), &b = to.steps();
    // Steps are mixed pair by pair, so both outlines need the same kinds in the same order. This
    // check also makes b[i] below valid for every i.
    if (!std::equal(a.begin(), a.end(), b.begin(), b.end(), [](auto& x, auto& y) { return x.kind == y.kind; })) return to;
    UIBezierPath result;
    result.setUsesEvenOddFillRule(to.usesEvenOddFillRule());
    for (size_t i = 0; i < a.size(); ++i) {
        const CGPoint at = mix(a[i].to, b[i].to, f);
        if (a[i].kind == UIBezierPath::Step::Move) result.moveToPoint(at);
        if (a[i].kind == UIBezierPath::Step::Line) result.addLineToPoint(at);
        if (a[i].kind == UIBezierPath::Step::Curve)
            result.addCurveToPoint(at, mix(a[i].control1, b[i].control1, f), mix(a[i].control2, b[i].control2, f));
        if (a[i].kind == UIBezierPath::Step::Close) result.closePath();
    }
    return result;
}

static std::shared_ptr<UIImage> mix(const std::shared_ptr<UIImage>&, const std::shared_ptr<UIImage>& to, double) { return to; }
// Never changes anything, but std::visit in valueBetween needs a mix for each type a CAValue can
// hold.
static std::monostate mix(std::monostate, std::monostate, double) { return {}; }

CAValue valueBetween(const CAValue& from, const CAValue& to, double fraction) {
    // No colour counts as the other colour with alpha 0, so a background fades in or out without
    // passing through another hue.
    auto clearOf = [](const CAValue& value) { return std::get<UIColor>(value).colorWithAlphaComponent(0); };
    if (std::holds_alternative<UIColor>(to) && std::holds_alternative<std::monostate>(from))
        return mix(clearOf(to), std::get<UIColor>(to), fraction);
    if (std::holds_alternative<UIColor>(from) && std::holds_alternative<std::monostate>(to))
        return mix(std::get<UIColor>(from), clearOf(from), fraction);
    // Past this line both hold the same type, so the std::get below can't throw. A number against
    // none ends here and jumps.
    if (from.index() != to.index()) return to;
    return std::visit([&](auto& a) -> CAValue { return mix(a, std::get<std::decay_t<decltype(a)>>(to), fraction); }, from);
}

// Puts b on top of a. Where the types differ, or can't be added (colours, outlines, pictures), b
// takes the place of a.
static CAValue sum(const CAValue& a, const CAValue& b) {
    if (a.index() != b.index()) return b;
    if (auto* x = std::get_if<double>(&a)) return *x + std::get<double>(b);
    if (auto* x = std::get_if<CGPoint>(&a)) return CGPoint{x->x + std::get<CGPoint>(b).x, x->y + std::get<CGPoint>(b).y};
    if (auto* x = std::get_if<CGSize>(&a)) return CGSize{x->width + std::get<CGSize>(b).width, x->height + std::get<CGSize>(b).height};
    if (auto* x = std::get_if<CGRect>(&a)) {
        const CGRect& y = std::get<CGRect>(b);
        return CGRect(x->x + y.x, x->y + y.y, x->width + y.width, x->height + y.height);
    }
    if (auto* x = std::get_if<CGAffineTransform>(&a)) return std::get<CGAffineTransform>(b).then(*x);
    return b;
}

// Pace

CGPoint CAMediaTimingFunction::getControlPoint(int index) const {
    if (index <= 0) return {0, 0};
    return index == 1 ? CGPoint{x1_, y1_} : index == 2 ? CGPoint{x2_, y2_} : CGPoint{1, 1};
}

// The curve gives x and y for a parameter s, so s is first sought by halving until its x is the
// fraction, and then y is read there. This needs x to grow with s, as it does when x1 and x2 lie
// within 0 and 1. Forty halvings leave a gap of about 1e-12. With both control points on the
// diagonal the curve is a straight line and needs no search.
double CAMediaTimingFunction::at(double fraction) const {
    if (fraction <= 0 || fraction >= 1 || (x1_ == y1_ && x2_ == y2_)) return std::clamp(fraction, 0.0, 1.0);
    auto curve = [](double p1, double p2, double s) { return 3 * (1 - s) * (1 - s) * s * p1 + 3 * (1 - s) * s * s * p2 + s * s * s; };
    double low = 0, high = 1;  // x only grows along the curve
    for (int i = 0; i < 40; ++i) {
        const double middle = (low + high) / 2;
        (curve(x1_, x2_, middle) < fraction ? low : high) = middle;
    }
    return curve(y1_, y2_, (low + high) / 2);
}

// A damped swing whose remaining distance shrinks by e^(-decay * fraction). It takes the place of
// the timing function, which is not asked here. With damping 0.4 and no velocity, swing is about
// 15.8, so the first peak comes at fraction 0.2 and reaches about 1.25.
double CASpringAnimation::paced(double fraction) const {
    if (fraction <= 0 || fraction >= 1) return std::clamp(fraction, 0.0, 1.0);
    // At 1 swing would be 0 and push would divide by it; at 0 the ratio itself would be the
    // divisor.
    const double ratio = std::clamp(damping, 0.01, 0.9999);
    const double decay = std::log(1000.0);  // a thousandth of the way is left at the end
    const double swing = decay / ratio * std::sqrt(1 - ratio * ratio);
    // Chosen so that the slope at the start is initialVelocity * duration, in whole ways per
    // duration.
    const double push = (decay - initialVelocity * duration) / swing;
    return 1 - std::exp(-decay * fraction) * (std::cos(swing * fraction) + push * std::sin(swing * fraction));
}

// Animations

void CAAnimation::settle(const CALayer&, double standard, const std::optional<CAMediaTimingFunction>& pace) {
    if (duration == 0) duration = standard;
    if (!timingFunction) timingFunction = pace;
}

// Outside its active time an animation writes nothing unless its fill mode says so, and the
// layer's own value stays. With autoreverses and a duration of 1, time 1.25 is a quarter into turn
// 1, which runs backwards, so the fraction is 0.75.
void CAAnimation::show(CALayer& presented, double outer) const {
    double time = localTime(outer);
    const double whole = activeDuration();
    if (time < 0 && !(fillMode & kCAFillModeBackwards)) return;
    if (time >= whole && !(fillMode & kCAFillModeForwards)) return;
    time = std::clamp(time, 0.0, whole);
    double turn = duration > 0 ? std::floor(time / duration) : 1;
    // With a duration of 0.4 and two turns, time 0.8 would open a third turn at fraction 0;
    // stepping back gives turn 1 at fraction 1.
    if (turn > 0 && time >= whole && turn * duration >= time) --turn;  // the end belongs to the last turn
    const double fraction = duration > 0 ? std::min(time / duration - turn, 1.0) : 1;
    showFraction(presented, autoreverses && std::fmod(turn, 2) == 1 ? 1 - fraction : fraction);
}

void CAPropertyAnimation::showValue(CALayer& presented, const CAValue& value) const {
    presented.setValueForKeyPath(additive ? sum(presented.valueForKeyPath(keyPath), value) : value, keyPath);
}

void CABasicAnimation::settle(const CALayer& layer, double standard, const std::optional<CAMediaTimingFunction>& pace) {
    CAAnimation::settle(layer, standard, pace);
    // Kept now, because the layer's own value may be set right after the animation is added. An
    // additive one gets no start, since what shows already holds the value it is put on.
    if (!additive && std::holds_alternative<std::monostate>(fromValue)) fromValue = layer.presentedValueForKeyPath(keyPath);
}

void CABasicAnimation::showFraction(CALayer& presented, double fraction) const {
    // An open end is looked up at each showing, so it follows later changes of the layer's own
    // value.
    const bool toItself = std::holds_alternative<std::monostate>(toValue);
    showValue(presented, valueBetween(fromValue, toItself ? presented.valueForKeyPath(keyPath) : toValue, paced(fraction)));
}

/// On the Catmull-Rom curve through the values, a part of the way from one to the next. None unless they are numbers.
static std::optional<double> numberOnSpline(const std::vector<CAValue>& values, size_t at, double t) {
    // The first and last value stand in for the neighbours they lack. The caller makes sure that
    // at + 1 is a valid index.
    const auto* before = std::get_if<double>(&values[at ? at - 1 : at]);
    const auto* from = std::get_if<double>(&values[at]);
    const auto* to = std::get_if<double>(&values[at + 1]);
    const auto* after = std::get_if<double>(&values[std::min(at + 2, values.size() - 1)]);
    if (!before || !from || !to || !after) return std::nullopt;
    // The slope at a value is half the distance between its two neighbours, so the ways on both
    // sides meet without a corner. It can overshoot: through 0, 10, 10 the middle of the second
    // way is 10.625.
    const double way = *to - *from, slopeIn = (*to - *before) / 2, slopeOut = (*after - *from) / 2;
    return *from + t * (slopeIn + t * (3 * way - 2 * slopeIn - slopeOut + t * (slopeIn + slopeOut - 2 * way)));
}

void CAKeyframeAnimation::showFraction(CALayer& presented, double fraction) const {
    if (values.empty()) return;
    fraction = paced(fraction);
    const bool jumps = calculationMode == kCAAnimationDiscrete;
    // Discrete values each last for a share of the time, so four take a quarter each; otherwise
    // four values have three ways between them.
    const double steps = double(jumps ? values.size() : values.size() - 1);
    auto timeOf = [&](size_t i) { return i < keyTimes.size() ? keyTimes[i] : steps > 0 ? double(i) / steps : 0; };
    size_t at = 0;
    while (at + 1 < values.size() && timeOf(at + 1) <= fraction) ++at;
    if (jumps || at + 1 == values.size()) return showValue(presented, values[at]);
    const double from = timeOf(at), to = timeOf(at + 1);
    // Before the first key time the part is held at 0, so the first value shows until then.
    const double part = to > from ? std::clamp((fraction - from) / (to - from), 0.0, 1.0) : 1;
    const double way = at < timingFunctions.size() ? timingFunctions[at].at(part) : part;
    const auto smooth = calculationMode == kCAAnimationCubic ? numberOnSpline(values, at, way) : std::nullopt;
    showValue(presented, smooth ? *smooth : valueBetween(values[at], values[at + 1], way));
}

// The copied vector still points to the same parts. They need copies too, because settle writes
// into them.
std::shared_ptr<CAAnimation> CAAnimationGroup::copy() const {
    auto group = std::make_shared<CAAnimationGroup>(*this);
    for (auto& animation : group->animations) animation = animation->copy();
    return group;
}

void CAAnimationGroup::settle(const CALayer& layer, double standard, const std::optional<CAMediaTimingFunction>& pace) {
    CAAnimation::settle(layer, standard, pace);
    // Runs after the group's own duration is filled in, since parts without one take it over. They
    // get no pace, because the group's pace already bends the time they are shown at.
    for (auto& animation : animations) animation->settle(layer, duration, std::nullopt);
}

void CAAnimationGroup::showFraction(CALayer& presented, double fraction) const {
    // A part as long as the group would count as over at exactly duration and, without a forwards
    // fill, write nothing.
    const double time = std::min(paced(fraction) * duration, duration - 1e-9);  // at the very end the parts still show
    for (auto& animation : animations) animation->show(presented, time);
}

}  // namespace dulm
