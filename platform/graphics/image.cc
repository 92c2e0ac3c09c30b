/*
 * Turns encoded bytes into images, and images into other images or back into bytes. Loading by
 * name leads to loading by path, and that to the decoder, which picks a codec by the first bytes
 * and wraps the bitmap with its scale and orientation. A change of traits shares the bitmap with
 * the old image, while scaling and tinting draw into a new context.
 */
#include "platform/graphics/image.h"

#include <filesystem>

#include "platform/graphics/codecs.h"
#include "platform/graphics/context.h"
#include "platform/graphics/image_within.h"
#include "platform/storage/file_manager.h"
#include "platform/system/bundle.h"
#include "platform/system/device.h"

namespace dulm {

Result<std::shared_ptr<UIImage>> UIImage::imageWithData(const Data& data, double scale) {
    return imageWithin(Bitmap::mostPixels, data, scale);
}

Result<std::shared_ptr<UIImage>> imageWithin(size_t mostPixels, const Data& data, double scale) {
    UIImageOrientation orientation = UIImageOrientationUp;
    // Runs before the image is made because the JPEG codec takes the orientation by reference;
    // after the other kinds it is still up.
    auto decoded = [&]() -> Result<Bitmap> {
        if (data.view().starts_with("\x89PNG")) return bitmapFromPng(data, mostPixels);
        if (data.view().starts_with("\xff\xd8")) return bitmapFromJpeg(data, mostPixels, orientation);
        if (data.view().starts_with("GIF")) return GifReader(data).next(mostPixels);
        if (data.view().starts_with("II*")) return bitmapFromTiff(data);
        return imageError("it is of no known kind");
    }();
    if (!decoded) return decoded.error();
    return make<UIImage>(std::make_shared<const Bitmap>(std::move(*decoded)), scale, orientation);
}

std::shared_ptr<UIImage> UIImage::imageWithContentsOfFile(const std::string& path) {
    const std::filesystem::path file(path);
    for (int scale = int(UIDevice::current().screenScale); scale >= 1; --scale) {
        const std::string suffix = scale > 1 ? format("@%dx", scale) : "";
        const auto finer = file.parent_path() / (file.stem().string() + suffix + file.extension().string());
        const auto data = NSFileManager::defaultManager().read(finer);
        if (!data) continue;
        const auto image = imageWithData(*data, scale);
        if (image) return *image;
        complain(finer.string() + ": " + image.error().localizedDescription());
    }
    return nullptr;
}

std::shared_ptr<UIImage> UIImage::imageNamed(const std::string& name) {
    // Whatever follows a last dot counts as a type: "photo.jpg" stays as it is, "icon" becomes
    // "icon.png".
    const bool hasType = std::filesystem::path(name).has_extension();
    return imageWithContentsOfFile(NSBundle::mainBundle().resourcePath + "/" + name + (hasType ? "" : ".png"));
}

static bool isOnItsSide(UIImageOrientation orientation) {
    return orientation == UIImageOrientationLeft || orientation == UIImageOrientationRight ||
           orientation == UIImageOrientationLeftMirrored || orientation == UIImageOrientationRightMirrored;
}

CGSize UIImage::size() const {
    // 100 by 50 pixels at scale 2 are 50 by 25 points, or 25 by 50 when the picture lies on its
    // side.
    const double width = bitmap_->width / scale_, height = bitmap_->height / scale_;
    return isOnItsSide(orientation_) ? CGSize{height, width} : CGSize{width, height};
}

// Replaces all traits at once, so callers start from a copy of traits_ to keep those they do not
// set.
std::shared_ptr<UIImage> UIImage::withTraits(Traits traits) const {
    auto image = make<UIImage>(bitmap_, scale_, orientation_);
    image->traits_ = traits;
    return image;
}

std::shared_ptr<UIImage> UIImage::resizableImageWithCapInsets(const UIEdgeInsets& insets, UIImageResizingMode mode) const {
    Traits traits = traits_;
    traits.resizingMode = mode;
    traits.capInsets = insets;
    return withTraits(traits);
}

std::shared_ptr<UIImage> UIImage::imageWithRenderingMode(UIImageRenderingMode mode) const {
    Traits traits = traits_;
    traits.renderingMode = mode;
    return withTraits(traits);
}

std::shared_ptr<UIImage> UIImage::imageFlippedForRightToLeftLayoutDirection() const {
    Traits traits = traits_;
    traits.flipsForRightToLeft = true;
    return withTraits(traits);
}

std::shared_ptr<UIImage> UIImage::imageScaledToSize(CGSize size, double scale) const {
    CGContext context(size, scale);
    context.drawImage(*this, CGRect({}, size));
    return context.image();
}

std::shared_ptr<UIImage> UIImage::imageWithTintColor(const UIColor& color) const {
    CGContext context(size(), scale_);
    context.drawImage(*this, CGPoint());
    // The picture must be drawn first: this mode keeps the fill only as far as there is alpha
    // beneath it, so a half transparent pixel ends up as the colour at half strength.
    context.setBlendMode(kCGBlendModeSourceIn);
    context.fill(CGRect({}, size()), color);
    const auto tinted = context.image();
    return tinted ? tinted->resizableImageWithCapInsets(traits_.capInsets, traits_.resizingMode) : nullptr;
}

// The encoders receive bare pixels without an orientation, so a turned picture is redrawn first;
// one that is already up is shared without drawing.
std::shared_ptr<const Bitmap> UIImage::upright() const {
    if (orientation_ == UIImageOrientationUp) return bitmap_;
    return imageScaledToSize(size(), scale_)->bitmap();
}

Result<Data> UIImage::pngRepresentation(bool quickly) const { return pngFromBitmap(*upright(), quickly); }
Result<Data> UIImage::jpegRepresentation(double quality) const {
    // Rounds to the nearest whole percent: 0.756 gives 76, and 1.7 is held to 100.
    return jpegFromBitmap(*upright(), int(std::clamp(quality, 0.0, 1.0) * 100 + 0.5));
}

}  // namespace dulm
