#pragma once
#include <algorithm>
#include <cmath>

namespace dulm {

// Lengths are points; y grows downwards.

struct CGPoint {
    double x = 0, y = 0;
    friend bool operator==(const CGPoint&, const CGPoint&) = default;
};

struct CGSize {
    double width = 0, height = 0;
    bool isEmpty() const { return !(width > 0 && height > 0); }
    friend bool operator==(const CGSize&, const CGSize&) = default;
};

struct UIEdgeInsets {
    double top = 0, left = 0, bottom = 0, right = 0;
    friend bool operator==(const UIEdgeInsets&, const UIEdgeInsets&) = default;
};

struct CGRect {
    double x = 0, y = 0, width = 0, height = 0;

    CGRect() = default;
    CGRect(double x, double y, double width, double height) : x(x), y(y), width(width), height(height) {}
    CGRect(CGPoint origin, CGSize size) : CGRect(origin.x, origin.y, size.width, size.height) {}

    CGPoint origin() const { return {x, y}; }
    CGSize size() const { return {width, height}; }
    double maxX() const { return x + width; }
    double maxY() const { return y + height; }
    CGPoint center() const { return {x + width / 2, y + height / 2}; }
    bool isEmpty() const { return size().isEmpty(); }
    bool contains(CGPoint point) const { return point.x >= x && point.x < maxX() && point.y >= y && point.y < maxY(); }

    CGRect movedBy(double dx, double dy) const { return {x + dx, y + dy, width, height}; }
    CGRect insetBy(const UIEdgeInsets& insets) const {
        return {x + insets.left, y + insets.top, width - insets.left - insets.right, height - insets.top - insets.bottom};
    }
    CGRect intersection(const CGRect& other) const {  // empty when they don't meet
        const double left = std::max(x, other.x), top = std::max(y, other.y);
        const CGRect common(left, top, std::min(maxX(), other.maxX()) - left, std::min(maxY(), other.maxY()) - top);
        return common.isEmpty() ? CGRect() : common;
    }
    CGRect unionWith(const CGRect& other) const {
        const double left = std::min(x, other.x), top = std::min(y, other.y);
        return {left, top, std::max(maxX(), other.maxX()) - left, std::max(maxY(), other.maxY()) - top};
    }
    CGRect integral() const {  // the smallest one on whole points around it
        const double left = std::floor(x), top = std::floor(y);
        return {left, top, std::ceil(maxX()) - left, std::ceil(maxY()) - top};
    }
    friend bool operator==(const CGRect&, const CGRect&) = default;
};

/// Where a point goes: x' = a·x + c·y + tx, y' = b·x + d·y + ty.
struct CGAffineTransform {
    double a = 1, b = 0, c = 0, d = 1, tx = 0, ty = 0;

    static CGAffineTransform translation(double x, double y) { return {1, 0, 0, 1, x, y}; }
    static CGAffineTransform scaling(double x, double y) { return {x, 0, 0, y, 0, 0}; }
    static CGAffineTransform rotation(double radians) {
        return {std::cos(radians), std::sin(radians), -std::sin(radians), std::cos(radians), 0, 0};
    }
    CGPoint apply(CGPoint p) const { return {a * p.x + c * p.y + tx, b * p.x + d * p.y + ty}; }
    /// This one first, then the other.
    CGAffineTransform then(const CGAffineTransform& o) const {
        return {a * o.a + b * o.c, a * o.b + b * o.d,          c * o.a + d * o.c,
                c * o.b + d * o.d, tx * o.a + ty * o.c + o.tx, tx * o.b + ty * o.d + o.ty};
    }
    friend bool operator==(const CGAffineTransform&, const CGAffineTransform&) = default;
};

}  // namespace dulm
