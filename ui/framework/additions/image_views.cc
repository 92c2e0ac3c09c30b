/*
 * Judges how bright a part of a picture is where a view shows it, and makes faint copies in one
 * colour. The view's rectangle is mapped to bitmap pixels, cut to the bitmap and sampled at even
 * steps, and the mean is compared with a limit.
 */
#include "ui/framework/additions/image_views.h"

namespace dulm {

constexpr size_t brightnessSamples = 100;
constexpr double brightFrom = 0.8;

/// The colours are already multiplied by the alpha, so only the white that shines through is missing.
static double brightnessOnWhite(uint32_t pixel) {
    const auto byte = [&](int shift) { return double(pixel >> shift & 0xff); };
    // Full transparency gives 1, opaque black 0, and black with an alpha of 128 gives 127 / 255,
    // about 0.5.
    return (0.299 * byte(16) + 0.587 * byte(8) + 0.114 * byte(0) + 255 - byte(24)) / 255;
}

static double averageBrightnessOfPart(const Bitmap& bitmap, const CGRect& part) {
    const CGRect inside = part.intersection({0, 0, double(bitmap.width), double(bitmap.height)});
    const size_t width = size_t(inside.width), count = width * size_t(inside.height);
    // A part with no pixels counts as black, and so as not bright.
    if (!count) return 0;
    double sum = 0, samples = 0;
    // 40 by 30 pixels make 1200, read at every 12th, row after row; below 200 each one is read.
    for (size_t i = 0; i < count; i += std::max<size_t>(count / brightnessSamples, 1), ++samples)
        sum += brightnessOnWhite(bitmap.at(int(inside.x) + int(i % width), int(inside.y) + int(i / width)));
    return sum / samples;
}

double averageBrightnessFromCGImageRef(const Bitmap& bitmap) {
    return averageBrightnessOfPart(bitmap, {0, 0, double(bitmap.width), double(bitmap.height)});
}

bool isBrightInRect(const UIImageView& view, const CGRect& rect) {
    const CGSize room = view.bounds().size();
    if (!view.image() || room.isEmpty()) return false;
    const Bitmap& bitmap = *view.image()->bitmap();
    // Pixels per point: 400 by 200 pixels in a view of 100 by 100 give 2, with 100 pixels cut off
    // at the left and right.
    const double scale = std::min(bitmap.width / room.width, bitmap.height / room.height);
    const double cutLeft = (bitmap.width - room.width * scale) / 2, cutTop = (bitmap.height - room.height * scale) / 2;
    const CGRect part(std::floor(rect.x * scale + cutLeft), std::floor(rect.y * scale + cutTop), std::floor(rect.width * scale),
                      std::floor(rect.height * scale));
    return averageBrightnessOfPart(bitmap, part) >= brightFrom;
}

std::shared_ptr<UIImageView> monochromeView(const UIImageView& view) {
    const auto& image = view.image();
    const auto copy = make<UIImageView>(image ? image->imageWithRenderingMode(UIImageRenderingModeAlwaysTemplate) : nullptr);
    // As a template the picture gives only its alpha, and the tint gives the colour.
    copy->setTintColor(UIColor::colorWithRed(0.5, 0.5, 0.5, 0.1));
    return copy;
}

}  // namespace dulm
