#pragma once
#include <memory>
#include <string>

#include "platform/graphics/font.h"
#include "platform/graphics/image.h"

namespace dulm {

/// A picture of one pixel a point. Without its own proportions it is stretched; with them it fits inside the size, or, trimmed,
/// fills it and loses what sticks out. Null when a side of either is below 1.
std::shared_ptr<UIImage> bvk_imageByResizingToSize(const UIImage& image, CGSize size, bool preserveAspectRatio, bool trimToFit);
/// The stored pixels turned as the orientation says, so that the new picture is upright.
std::shared_ptr<UIImage> bvk_imageByRotating(const UIImage& image, UIImageOrientation orientation);

/// The picture as it is sent to the watch: no larger than 240 by 240. The data itself when that wouldn't save a tenth.
Data resizeImageForWearable(const Data& data);
std::string imageContentType(const Data& data);  // "image/png", by the first byte; empty for other data

double bvk_lineHeight(const UIFont& font);

}  // namespace dulm
