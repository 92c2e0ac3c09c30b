#pragma once
#include "platform/ui/animation.h"

namespace dulm {

/// A timing curve from (0, 0) to (1, 1), solved only as exactly as its user needs. A value.
class VRNCubicBezier {
public:
    /// "linear", "easeIn", "easeOut", "easeInEaseOut" or "default"; raises for any other.
    static VRNCubicBezier bezierWithName(std::string_view name);
    static VRNCubicBezier bezierWithFunction(const CAMediaTimingFunction& function);
    static VRNCubicBezier bezierWithControlPoints(double p1x, double p1y, double p2x, double p2y) { return {{p1x, p2x}, {p1y, p2y}}; }

    double solveWithX(double x, double epsilon) const { return y_.at(parameterOf(x, epsilon)); }
    /// Exactly enough for an animation of so many seconds.
    double solveWithXDuration(double x, double duration) const { return solveWithX(x, 1 / (200 * duration)); }

private:
    struct Polynomial {
        Polynomial(double p1, double p2) : c(3 * p1), b(3 * (p2 - p1) - c), a(1 - c - b) {}
        double at(double t) const { return ((a * t + b) * t + c) * t; }
        double slopeAt(double t) const { return (3 * a * t + 2 * b) * t + c; }
        double c, b, a;
    };
    VRNCubicBezier(Polynomial x, Polynomial y) : x_(x), y_(y) {}
    double parameterOf(double x, double epsilon) const;

    Polynomial x_, y_;
};

}  // namespace dulm
