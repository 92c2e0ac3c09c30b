#pragma once
#include <cfloat>
#include <functional>

#include "platform/ui/window.h"

namespace dulm {

// Arithmetic for hand-written layout. What asks the screen for its scale belongs to the main thread.

// Onto the device's pixels; halves go away from zero.
inline double JEURoundToPixel(double value) { return std::round(value * UIScreen::mainScreen().scale()) / UIScreen::mainScreen().scale(); }
inline double JEUCeilToPixel(double value) { return std::ceil(value * UIScreen::mainScreen().scale()) / UIScreen::mainScreen().scale(); }
inline double JEUFloorToPixel(double value) { return std::floor(value * UIScreen::mainScreen().scale()) / UIScreen::mainScreen().scale(); }
inline double JEUOnePixel() { return 1 / UIScreen::mainScreen().scale(); }

inline UIEdgeInsets JEUEdgeInsetsNegated(const UIEdgeInsets& insets) { return {-insets.top, -insets.left, -insets.bottom, -insets.right}; }
inline CGPoint JEURectGetCenter(const CGRect& rect) { return rect.center(); }
inline CGRect JEURectCenteredAtPoint(const CGRect& rect, CGPoint point) {
    return {point.x - rect.width / 2, point.y - rect.height / 2, rect.width, rect.height};
}
/// What is no number becomes the minimum; where the two cross, the maximum wins.
inline double JEUClamp(double value, double minimum, double maximum) {
    return std::isnan(value) ? minimum : std::min(std::max(value, minimum), maximum);
}
inline double JEULerp(double from, double to, double fraction) { return (to - from) * fraction + from; }
inline bool JEUFloatIsZero(double value) { return std::abs(value) < DBL_EPSILON; }

constexpr unsigned UIViewAutoresizingFlexibleSize = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleHeight;
constexpr unsigned UIViewAutoresizingFlexibleMargins = UIViewAutoresizingFlexibleLeftMargin | UIViewAutoresizingFlexibleRightMargin |
                                                       UIViewAutoresizingFlexibleTopMargin | UIViewAutoresizingFlexibleBottomMargin;

}  // namespace dulm
