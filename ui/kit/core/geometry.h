#pragma once
#include "platform/graphics/path.h"

namespace dulm {

struct BWLGeometry {
    static double boundf(double value, double min, double max) { return std::clamp(value, min, std::max(min, max)); }
    static double distanceBetweenPoints(CGPoint point1, CGPoint point2);
    /// Falls from 1 to `min` as the value grows towards `max`.
    static double exponentialValue(double value, double min, double max) { return std::max(1 - value / max, min); }

    /// Where ink is drawn for a finger that left the bounds: at their edge, and the further beyond it the further the finger is.
    static CGPoint intersectionOfBounds(const CGRect& bounds, CGPoint toPoint, double maxDragDistance, double maxInkOffset);

    static UIBezierPath pathForRectSize(CGSize size, CGSize withHollowCircle);
};

}  // namespace dulm
