/*
 * Builds outlines from lines and cubic curves. Rounded rectangles and ovals are put together from
 * `addArc`, which splits an arc into curves of at most about a quarter circle and appends them to
 * `steps_`.
 */
#include "platform/graphics/path.h"

#include <numbers>

namespace dulm {

using std::numbers::pi;

UIBezierPath UIBezierPath::bezierPathWithRoundedRect(const CGRect& rect, double cornerRadius) {
    // Cut to half the shorter side, so that neighbouring corners don't overlap: 100 by 40 with a
    // radius of 30 gets 20.
    const double radius = std::min({cornerRadius, rect.width / 2, rect.height / 2});
    UIBezierPath path;
    if (radius <= 0) {
        path.moveToPoint(rect.origin());
        path.addLineToPoint({rect.maxX(), rect.y});
        path.addLineToPoint({rect.maxX(), rect.maxY()});
        path.addLineToPoint({rect.x, rect.maxY()});
    } else {
        // The straight sides aren't added here: `addArc` joins each corner to the one before by a
        // line, and closing draws the last side.
        path.addArc({rect.x + radius, rect.y + radius}, radius, pi, 1.5 * pi, true);
        path.addArc({rect.maxX() - radius, rect.y + radius}, radius, 1.5 * pi, 2 * pi, true);
        path.addArc({rect.maxX() - radius, rect.maxY() - radius}, radius, 0, 0.5 * pi, true);
        path.addArc({rect.x + radius, rect.maxY() - radius}, radius, 0.5 * pi, pi, true);
    }
    path.closePath();
    return path;
}

UIBezierPath UIBezierPath::bezierPathWithOvalInRect(const CGRect& rect) {
    UIBezierPath path;
    path.addArc({}, 1, 0, 2 * pi, true);
    path.closePath();
    path.applyTransform({rect.width / 2, 0, 0, rect.height / 2, rect.center().x, rect.center().y});
    return path;
}

void UIBezierPath::addArc(CGPoint center, double radius, double startAngle, double endAngle, bool clockwise) {
    double turn = endAngle - startAngle;
    // Whole turns are added until the direction fits: clockwise from 1.5 pi to 0 starts as -1.5 pi
    // and becomes 0.5 pi.
    if (clockwise && turn < 0) turn += 2 * pi * std::ceil(-turn / (2 * pi));
    if (!clockwise && turn > 0) turn -= 2 * pi * std::ceil(turn / (2 * pi));
    auto onCircle = [&](double angle, double tangent) {  // `tangent` further along the tangent
        return CGPoint{center.x + radius * (std::cos(angle) - tangent * std::sin(angle)),
                       center.y + radius * (std::sin(angle) + tangent * std::cos(angle))};
    };
    if (steps_.empty() || steps_.back().kind == Step::Close)
        moveToPoint(onCircle(startAngle, 0));
    else
        addLineToPoint(onCircle(startAngle, 0));

    // Without the small subtraction, rounding could add a needless extra piece.
    const int pieces = int(std::ceil(std::abs(turn) / (pi / 2) - 1e-9));  // a curve follows a quarter of a circle closely
    for (int i = 0; i < pieces; ++i) {
        const double from = startAngle + turn * i / pieces, to = startAngle + turn * (i + 1) / pieces;
        // About 0.5523 of the radius for a quarter circle. It is negative for a turn the other
        // way, which puts the control points on the matching side.
        const double reach = 4.0 / 3 * std::tan((to - from) / 4);
        addCurveToPoint(onCircle(to, 0), onCircle(from, reach), onCircle(to, -reach));
    }
}

void UIBezierPath::applyTransform(const CGAffineTransform& transform) {
    for (Step& step : steps_) step = {step.kind, transform.apply(step.control1), transform.apply(step.control2), transform.apply(step.to)};
}

}  // namespace dulm
