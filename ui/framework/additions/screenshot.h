#pragma once
#include "platform/ui/image_view.h"

namespace dulm {

// Pictures of views as they show now. Main thread.

/// As large in points as the view, with enough pixels to cover the size. Null for an empty view.
std::shared_ptr<UIImage> screenshotWithSize(UIView& view, CGSize size);
inline std::shared_ptr<UIImage> screenshot(UIView& view) { return screenshotWithSize(view, view.bounds().size()); }

/// As fine as the screen, and placed so that in the view's superview it covers what it shows.
std::shared_ptr<UIImageView> screenshotViewWithBounds(UIView& view, const CGRect& bounds);
inline std::shared_ptr<UIImageView> screenshotView(UIView& view) { return screenshotViewWithBounds(view, view.bounds()); }
/// The same, placed for the window.
std::vector<std::shared_ptr<UIImageView>> worldSpaceClones(const std::vector<std::shared_ptr<UIView>>& views);

}  // namespace dulm
