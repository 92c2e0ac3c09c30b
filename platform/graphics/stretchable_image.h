#pragma once
#include "platform/graphics/image.h"

namespace dulm {

/// Only the one column after the left cap and the one row below the top cap grow. A cap of 0: all of that direction does.
inline std::shared_ptr<UIImage> vrn_stretchableImageWithLeftCapWidth(const UIImage& image, int64_t leftCapWidth, int64_t topCapHeight) {
    const auto rest = [](double length, double cap) { return cap == 0 ? 0 : std::max(length - cap - 1, 0.0); };
    const double left = double(leftCapWidth), top = double(topCapHeight);
    const UIEdgeInsets caps{top, left, rest(image.size().height, top), rest(image.size().width, left)};
    return image.resizableImageWithCapInsets(caps, UIImageResizingModeStretch);
}

/// Null stays null.
inline std::shared_ptr<UIImage> imageStretchableInTheMiddle(const std::shared_ptr<UIImage>& image) {
    if (!image) return nullptr;
    return vrn_stretchableImageWithLeftCapWidth(*image, int64_t(image->size().width / 2), int64_t(image->size().height / 2));
}

}  // namespace dulm
