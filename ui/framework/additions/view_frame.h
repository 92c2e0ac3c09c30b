/*
 * Reads and writes single edges, sides and centres of a view through its frame, its bounds or its
 * centre. The getters for edges and sides allow for negative sides, while the origin and size
 * getters return the frame as it is. The setters read the current rectangle, replace one part and
 * write the whole back, so each call is a full change of frame, bounds or centre. Setters for the
 * right and the bottom edge build on those for the left and the top. The rounded centres at the
 * end place a view so that its edges look sharp.
 */
#pragma once
#include "ui/framework/base/geometry.h"

namespace dulm {

// One edge, middle or side of a view at a time. Setting an edge moves the view and never changes its size; nothing is rounded unless
// the name says so. Main thread.

/// The same rectangle with sides that aren't negative.
inline CGRect CGRectStandardize(const CGRect& rect) {
    // With x 10 and width -4 the far end is 6, so the result starts at 6 and is 4 wide.
    return {std::min(rect.x, rect.maxX()), std::min(rect.y, rect.maxY()), std::abs(rect.width), std::abs(rect.height)};
}

inline CGPoint frameOrigin(const UIView& view) { return view.frame().origin(); }
inline CGSize frameSize(const UIView& view) { return view.frame().size(); }
inline double frameLeft(const UIView& view) { return CGRectStandardize(view.frame()).x; }
inline double frameTop(const UIView& view) { return CGRectStandardize(view.frame()).y; }
inline double frameRight(const UIView& view) { return CGRectStandardize(view.frame()).maxX(); }
inline double frameBottom(const UIView& view) { return CGRectStandardize(view.frame()).maxY(); }
inline double frameWidth(const UIView& view) { return std::abs(view.frame().width); }
inline double frameHeight(const UIView& view) { return std::abs(view.frame().height); }
inline double frameHorizontalCenter(const UIView& view) { return view.center().x; }
inline double frameVerticalCenter(const UIView& view) { return view.center().y; }

// The size is passed on with its sign, unlike frameWidth and frameHeight, which drop it.
inline void setFrameOrigin(UIView& view, CGPoint origin) { view.setFrame({origin, frameSize(view)}); }
inline void setFrameSize(UIView& view, CGSize size) { view.setFrame({frameOrigin(view), size}); }
inline void setFrameLeft(UIView& view, double left) { setFrameOrigin(view, {left, view.frame().y}); }
inline void setFrameTop(UIView& view, double top) { setFrameOrigin(view, {view.frame().x, top}); }
// The width is read first and stays: right 100 for a view 30 wide puts the left edge at 70.
inline void setFrameRight(UIView& view, double right) { setFrameLeft(view, right - frameWidth(view)); }
inline void setFrameBottom(UIView& view, double bottom) { setFrameTop(view, bottom - frameHeight(view)); }
// The origin stays, so the right edge moves. setBoundsWidth differs: there the centre stays and
// the view grows to both sides.
inline void setFrameWidth(UIView& view, double width) { setFrameSize(view, {width, view.frame().height}); }
inline void setFrameHeight(UIView& view, double height) { setFrameSize(view, {view.frame().width, height}); }
// This goes through the centre and leaves the frame's size out of it, so it also suits a view with
// a transform.
inline void setFrameHorizontalCenter(UIView& view, double x) { view.setCenter({x, view.center().y}); }
inline void setFrameVerticalCenter(UIView& view, double y) { view.setCenter({view.center().x, y}); }

inline double boundsLeft(const UIView& view) { return CGRectStandardize(view.bounds()).x; }
inline double boundsTop(const UIView& view) { return CGRectStandardize(view.bounds()).y; }
inline double boundsRight(const UIView& view) { return CGRectStandardize(view.bounds()).maxX(); }
inline double boundsBottom(const UIView& view) { return CGRectStandardize(view.bounds()).maxY(); }
inline double boundsWidth(const UIView& view) { return std::abs(view.bounds().width); }
inline double boundsHeight(const UIView& view) { return std::abs(view.bounds().height); }

// Moving the origin of the bounds shifts what the view shows inside itself; the view stays where
// it is in its superview.
inline void setBoundsLeft(UIView& view, double left) { view.setBounds({{left, view.bounds().y}, view.bounds().size()}); }
inline void setBoundsTop(UIView& view, double top) { view.setBounds({{view.bounds().x, top}, view.bounds().size()}); }
inline void setBoundsRight(UIView& view, double right) { setBoundsLeft(view, right - boundsWidth(view)); }
inline void setBoundsBottom(UIView& view, double bottom) { setBoundsTop(view, bottom - boundsHeight(view)); }
inline void setBoundsWidth(UIView& view, double width) { view.setBounds({view.bounds().origin(), {width, view.bounds().height}}); }
inline void setBoundsHeight(UIView& view, double height) { view.setBounds({view.bounds().origin(), {view.bounds().width, height}}); }

/// As near to the point as lets the right and the bottom edge lie on the function's grid.
inline void setRoundedCenter(UIView& view, CGPoint center, const std::function<double(double)>& round) {
    // The far edge is rounded, not the centre. With width 5 and centre 7.2 the edge 9.7 becomes 10
    // and the centre 7.5, so the edges are 5 and 10; a centre rounded to 7 would give 4.5 and 9.5.
    // The left and the top edge meet the grid too if the size does.
    const double halfWidth = view.bounds().width / 2, halfHeight = view.bounds().height / 2;
    view.setCenter({round(center.x + halfWidth) - halfWidth, round(center.y + halfHeight) - halfHeight});
}
inline void setRoundedCenter(UIView& view, CGPoint center) {
    // Whole points. The lambda is needed because std::round is overloaded and can't be turned into
    // a std::function by its name.
    setRoundedCenter(view, center, [](double value) { return std::round(value); });
}
// On a screen of scale 2 the grid is half a point, so an edge at 20.6 goes to 20.5 and not to 21.
inline void setRetinaRoundedCenter(UIView& view, CGPoint center) { setRoundedCenter(view, center, JEURoundToPixel); }

}  // namespace dulm
