/*
 * Turns a named or given timing function into two polynomials, x(t) and y(t), built from its
 * control points. Solving for y goes through `parameterOf`, which finds the t whose x lies within
 * epsilon of the wanted one; that t is then put into the y polynomial. Newton's steps come first,
 * and halving takes over where they give up.
 */
#include "platform_utils/views/cubic_bezier.h"

namespace dulm {

constexpr int mostNewtonSteps = 8, mostBisectionSteps = 60;
constexpr double flattestUsefulSlope = 1e-6;

VRNCubicBezier VRNCubicBezier::bezierWithName(std::string_view name) {
    using Function = CAMediaTimingFunction;
    constexpr std::pair<std::string_view, Function (*)()> named[] = {{"linear", Function::linear},
                                                                     {"easeIn", Function::easeIn},
                                                                     {"easeOut", Function::easeOut},
                                                                     {"easeInEaseOut", Function::easeInEaseOut},
                                                                     {"default", Function::standard}};
    for (auto [known, function] : named)
        if (known == name) return bezierWithFunction(function());
    throw NSException(NSException::invalidArgument, "No timing function is called " + std::string(name));
}

VRNCubicBezier VRNCubicBezier::bezierWithFunction(const CAMediaTimingFunction& function) {
    const CGPoint first = function.getControlPoint(1), second = function.getControlPoint(2);
    return bezierWithControlPoints(first.x, first.y, second.x, second.y);
}

/// Newton's method is quick, but may go astray where the curve is flat; halving never does.
double VRNCubicBezier::parameterOf(double x, double epsilon) const {
    // With control points (0, 0) and (1, 1), x(t) is 3t² - 2t³. For x = 0.25 the first miss is
    // -0.09375 at slope 1.125, so t moves to 0.333, where x is already 0.259.
    double t = x;
    for (int step = 0; step < mostNewtonSteps; ++step) {
        const double miss = x_.at(t) - x;
        if (std::abs(miss) < epsilon) return t;
        if (std::abs(x_.slopeAt(t)) < flattestUsefulSlope) break;
        t -= miss / x_.slopeAt(t);
    }
    // Halving has bounds only for 0 to 1, so an x outside them gets the nearer end.
    if (x < 0 || x > 1) return std::clamp(x, 0.0, 1.0);
    double low = 0, high = 1;
    t = x;
    for (int step = 0; step < mostBisectionSteps && std::abs(x_.at(t) - x) >= epsilon; ++step) {
        if (x_.at(t) < x)
            low = t;
        else
            high = t;
        t = (low + high) / 2;
    }
    return t;
}

}  // namespace dulm
