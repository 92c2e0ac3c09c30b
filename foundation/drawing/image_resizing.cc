/*
 * Scales and turns pictures by drawing them into new bitmaps, and shrinks encoded pictures for the
 * watch. resizeImageForWearable decodes the data, passes the picture through
 * bvk_imageByResizingToSize and encodes the result as JPEG or PNG, by what the first byte of the
 * input says. Where a step fails or the gain is too small, the caller gets back the data it passed
 * in.
 */
#include "foundation/drawing/image_resizing.h"

#include "platform/graphics/context.h"
#include "platform/graphics/text_layout.h"

namespace dulm {

constexpr double wearableSide = 240;
constexpr double wearableJpegQuality = 0.7;
constexpr double worthwhile = 0.9;  // of the old length

std::shared_ptr<UIImage> bvk_imageByResizingToSize(const UIImage& image, CGSize size, bool preserveAspectRatio, bool trimToFit) {
    const CGSize old = image.size();
    if (old.width < 1 || old.height < 1 || size.width < 1 || size.height < 1) return nullptr;
    CGRect canvas({}, size), place = canvas;
    if (preserveAspectRatio) {
        const double aspect = old.width / old.height;
        const CGSize asWide{size.width, size.width / aspect}, asHigh{size.height * aspect, size.height};
        const bool isNarrower = size.width / size.height < aspect;
        // For 480 by 320 into 240 by 240 the aspect is 1.5, so the target is narrower: fitting
        // takes asWide, 240 by 160, and trimming takes asHigh, 360 by 240, which then starts at x
        // = -60. For a wider target the two swap.
        const CGSize fitted = isNarrower == trimToFit ? asHigh : asWide;
        place = trimToFit ? CGRect({(size.width - fitted.width) / 2, (size.height - fitted.height) / 2}, fitted) : CGRect({}, fitted);
        if (!trimToFit) canvas = place;
    }
    // A fractional side is rounded outwards, so 100 by 66.7 becomes 100 by 67; place is rounded as
    // well, or the last row would be only partly covered.
    CGContext context(canvas.integral().size());
    context.drawImage(image, place.integral());
    return context.image();
}

std::shared_ptr<UIImage> bvk_imageByRotating(const UIImage& image, UIImageOrientation orientation) {
    const auto turned = make<UIImage>(image.bitmap(), image.scale(), orientation);
    return orientation == UIImageOrientationUp ? turned : turned->imageScaledToSize(turned->size(), turned->scale());
}

Data resizeImageForWearable(const Data& data) {
    const auto image = UIImage::imageWithData(data);
    if (!image) return data;
    const CGSize size = (*image)->size();
    if (size.width <= wearableSide && size.height <= wearableSide) return data;
    const auto smaller = bvk_imageByResizingToSize(**image, {wearableSide, wearableSide}, true, false);
    if (!smaller) return data;
    const auto encoded =
        imageContentType(data) == "image/jpeg" ? smaller->jpegRepresentation(wearableJpegQuality) : smaller->pngRepresentation();
    // With 1000 bytes of input, the new encoding must have 899 or fewer to be used.
    return encoded && double(encoded->size()) < worthwhile * double(data.size()) ? *encoded : data;
}

std::string imageContentType(const Data& data) {
    if (data.empty()) return "";
    switch (data[0]) {
        case 'G':
            return "image/gif";
        case 'I':
        case 'M':
            return "image/tiff";
        case 0x89:
            return "image/png";
        case 0xff:
            return "image/jpeg";
        default:
            return "";
    }
}

double bvk_lineHeight(const UIFont& font) { return sizeOfText("Fake line with gjy", font).height; }

}  // namespace dulm
