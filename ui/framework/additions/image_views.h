#pragma once
#include "platform/ui/image_view.h"

namespace dulm {

// For what lies over a picture and wants to be seen on it. Main thread.

/// 0 to 1, from about a hundred pixels, as they look on white.
double averageBrightnessFromCGImageRef(const Bitmap& bitmap);
/// The rectangle is one of the view, which the picture is taken to fill with its own proportions.
bool isBrightInRect(const UIImageView& view, const CGRect& rect);
std::shared_ptr<UIImageView> monochromeView(const UIImageView& view);  // a faint grey copy

}  // namespace dulm
