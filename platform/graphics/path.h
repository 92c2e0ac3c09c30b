#pragma once
#include <vector>

#include "platform/base/geometry.h"

namespace dulm {

/// An outline of lines and curves, to be filled or drawn.
class UIBezierPath {
public:
    struct Step {
        enum Kind { Move, Line, Curve, Close } kind;
        CGPoint control1, control2, to;
    };

    static UIBezierPath bezierPathWithRect(const CGRect& rect) { return bezierPathWithRoundedRect(rect, 0); }
    static UIBezierPath bezierPathWithRoundedRect(const CGRect& rect, double cornerRadius);
    static UIBezierPath bezierPathWithOvalInRect(const CGRect& rect);

    void moveToPoint(CGPoint point) { steps_.push_back({Step::Move, {}, {}, point}); }
    void addLineToPoint(CGPoint point) { steps_.push_back({Step::Line, {}, {}, point}); }
    void addCurveToPoint(CGPoint point, CGPoint control1, CGPoint control2) { steps_.push_back({Step::Curve, control1, control2, point}); }
    /// Angles from the right, growing clockwise on the screen. Joined to what is there by a line.
    void addArc(CGPoint center, double radius, double startAngle, double endAngle, bool clockwise);
    void closePath() { steps_.push_back({Step::Close, {}, {}, {}}); }
    void append(const UIBezierPath& other) { steps_.insert(steps_.end(), other.steps_.begin(), other.steps_.end()); }
    void applyTransform(const CGAffineTransform& transform);

    /// Where outlines lie in each other, every second one is a hole, whichever way they turn.
    void setUsesEvenOddFillRule(bool uses) { usesEvenOddFillRule_ = uses; }
    bool usesEvenOddFillRule() const { return usesEvenOddFillRule_; }

    const std::vector<Step>& steps() const { return steps_; }

private:
    std::vector<Step> steps_;
    bool usesEvenOddFillRule_ = false;
};

}  // namespace dulm
