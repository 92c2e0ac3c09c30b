/*
 * Works out where ink goes when a finger leaves its bounds, and builds a rectangle with an oval
 * hole.
 */
#include "ui/kit/core/geometry.h"

namespace dulm {

double BWLGeometry::distanceBetweenPoints(CGPoint point1, CGPoint point2) {
    return std::hypot(float(point1.x - point2.x), float(point1.y - point2.y));
}

CGPoint BWLGeometry::intersectionOfBounds(const CGRect& bounds, CGPoint toPoint, double maxDragDistance, double maxInkOffset) {
    // The nearest point of the bounds; a finger still inside is its own edge, at distance 0.
    const CGPoint edge{boundf(toPoint.x, bounds.x, bounds.maxX()), boundf(toPoint.y, bounds.y, bounds.maxY())};
    const double nearness = exponentialValue(distanceBetweenPoints(toPoint, edge), 0.1, maxDragDistance);
    // With a drag limit of 20 and an ink limit of 8, a finger 10 points out gives nearness 0.5 and
    // offset (8 - 4) / 2 = 2. Nearness stops at 0.1, so the offset never passes 3.6.
    const double offset = (maxInkOffset - nearness * maxInkOffset) / 2;
    // Bounds begin at 0 wherever there is ink, so their size is also where they end.
    return {edge.x + (toPoint.x > bounds.width ? offset : -offset), edge.y + (toPoint.y > bounds.height ? offset : -offset)};
}

UIBezierPath BWLGeometry::pathForRectSize(CGSize size, CGSize withHollowCircle) {
    const CGSize& hole = withHollowCircle;
    UIBezierPath path = UIBezierPath::bezierPathWithRect(CGRect({}, size));
    path.append(
        UIBezierPath::bezierPathWithOvalInRect({(size.width - hole.width) / 2, (size.height - hole.height) / 2, hole.width, hole.height}));
    // The oval lies inside the rectangle, and the even-odd rule leaves such doubly enclosed areas
    // empty whichever way the outlines run.
    path.setUsesEvenOddFillRule(true);
    return path;
}

}  // namespace dulm
