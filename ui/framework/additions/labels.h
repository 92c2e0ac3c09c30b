#pragma once
#include "platform/ui/label.h"
#include "ui/framework/additions/view_frame.h"

namespace dulm {

// Placing text by its letters, not by the box around its lines. Main thread.

inline double topYAdjustment(const UILabel& label) { return label.font().capHeight() - label.font().ascender(); }  // below 0

/// The tops of its capitals come to lie there.
inline void alignToYCoordinate(UILabel& label, double y) { setFrameTop(label, JEURoundToPixel(y + topYAdjustment(label))); }
inline void topAlign(UILabel& label) { alignToYCoordinate(label, 0); }
/// For a single line.
inline void alignBaselineToYCoordinate(UILabel& label, double y) {
    const double baseline = (frameHeight(label) - label.font().lineHeight()) / 2 + label.font().ascender();
    setFrameTop(label, JEURoundToPixel(y - baseline));
}

// Of a label or a text field
template <class Text>
double baselinePositionWithHeight(const Text& view, double height) {
    return (height - view.font().lineHeight()) / 2 + view.font().ascender() + 1;
}
template <class Text>
double baselinePosition(const Text& view) {
    return baselinePositionWithHeight(view, boundsHeight(view));
}

/// It becomes as high as its text, in the middle of the room that it had.
inline void centerVertically(UILabel& label) {
    const CGRect room = label.frame();
    label.sizeToFit();
    const double height = frameHeight(label);
    label.setFrame({room.x, room.y + std::floor(float((room.height - height) / 2)), room.width, height});
}

}  // namespace dulm
