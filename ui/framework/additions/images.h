#pragma once
#include "platform/graphics/context.h"
#include "platform/graphics/stretchable_image.h"

namespace dulm {

// Making, tinting and measuring pictures. What has an empty size is null.

// As fine as the screen
std::shared_ptr<UIImage> imageOfSize(CGSize size, const std::function<void(CGContext&)>& drawBlock);  // y grows upwards there
std::shared_ptr<UIImage> imageOfColor(const UIColor& color, CGSize size);
std::shared_ptr<UIImage> imageWithCircleOfColor(const UIColor& color, CGSize size);
std::shared_ptr<UIImage> imageWithRoundedRectOfColor(const UIColor& color, CGSize size, double radius);

/// Its shape in that colour, with its cap insets. Null without a colour.
std::shared_ptr<UIImage> imageWithColor(const UIImage& image, const std::optional<UIColor>& color);
std::shared_ptr<UIImage> imageMaskedByImage(const UIImage& image, const UIImage& mask);

/// A picture that is wider than expected is taken to be one for a finer screen.
std::shared_ptr<UIImage> imageScaledForScreenWithExpectedSize(const std::shared_ptr<UIImage>& image, CGSize expectedSize);
CGSize sizeThatFillsBoundsSize(const UIImage& image, CGSize boundsSize);  // the smallest of its shape that does

}  // namespace dulm
