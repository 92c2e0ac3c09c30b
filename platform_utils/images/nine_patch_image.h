#pragma once
#include "platform/graphics/image.h"

namespace dulm {

/// A nine-patch picture, drawn in one size. Its source has a border of one pixel that is never drawn: opaque black there marks the
/// columns (top) and rows (left) that may stretch, and how wide (bottom) and high (right) the room for content is. Never changes.
class BXRNinePatchImage : public NSObject {
public:
    /// The source is read as its pixels are stored, whatever its scale and orientation. Null when it has nothing inside its border, and
    /// for an empty size. Where the fixed parts are larger than the size, they are cut off.
    static std::shared_ptr<BXRNinePatchImage> ninePatchWithImage(const UIImage& source, CGSize outputSize);

    BXRNinePatchImage(std::shared_ptr<UIImage> image, CGRect contentArea) : image_(std::move(image)), contentArea_(contentArea) {}
    /// With as many pixels as the screen has for that size, but of scale 1: show it in a view of that size.
    const std::shared_ptr<UIImage>& image() const { return image_; }
    const CGRect& contentArea() const { return contentArea_; }  // in points of that view; all 0 when the source marks none

private:
    const std::shared_ptr<UIImage> image_;
    const CGRect contentArea_;
};

}  // namespace dulm
