/*
 * Converts between PNG files and bitmaps through libpng's simplified interface. The files keep
 * colour and alpha apart while bitmaps hold premultiplied colour, so each direction goes through a
 * buffer of plain RGBA bytes.
 */
#include <png.h>

#include "platform/graphics/codecs.h"

namespace dulm {

namespace {
struct Png : png_image {
    // libpng refuses a structure without its version; the rest must start as zero.
    Png() : png_image{} { version = PNG_IMAGE_VERSION; }
    ~Png() { png_image_free(this); }
};
}  // namespace

Result<Bitmap> bitmapFromPng(const Data& data, size_t mostPixels) {
    Png png;
    if (!png_image_begin_read_from_memory(&png, data.bytes(), data.size())) return imageError(png.message);
    // Only the header has been read so far, so no pixel buffer is allocated for a picture that is
    // refused.
    if (!isWithin(mostPixels, png.width, png.height)) return imageError("it is too large");
    png.format = PNG_FORMAT_RGBA;
    png.flags |= PNG_IMAGE_FLAG_16BIT_sRGB;  // or else fine colours that don't say how light they are come out too light
    std::vector<uint8_t> rgba(PNG_IMAGE_SIZE(png));
    if (!png_image_finish_read(&png, nullptr, rgba.data(), 0, nullptr)) return imageError(png.message);

    Bitmap bitmap(int(png.width), int(png.height));
    for (size_t i = 0; i < bitmap.pixels.size(); ++i)
        bitmap.pixels[i] = premultiplied(rgba[4 * i], rgba[4 * i + 1], rgba[4 * i + 2], rgba[4 * i + 3]);
    return bitmap;
}

Result<Data> pngFromBitmap(const Bitmap& bitmap, bool quickly) {
    std::vector<uint8_t> rgba;
    rgba.reserve(bitmap.pixels.size() * 4);
    for (const uint32_t pixel : bitmap.pixels) {
        const unsigned alpha = pixel >> 24;
        // Undoes the premultiplying, rounded: 64 at alpha 128 gives (64 * 255 + 64) / 128 = 128.
        // Alpha 0 would divide by zero, so it gives 0.
        for (const int shift : {16, 8, 0})
            rgba.push_back(alpha ? uint8_t(std::min(255u, ((pixel >> shift & 255) * 255 + alpha / 2) / alpha)) : 0);
        rgba.push_back(uint8_t(alpha));
    }
    Png png;
    png.width = unsigned(bitmap.width);
    png.height = unsigned(bitmap.height);
    png.format = PNG_FORMAT_RGBA;
    if (quickly) png.flags = PNG_IMAGE_FLAG_FAST;
    // An upper bound from width, height and format; writing sets `size` to the real length, to
    // which the file is then cut.
    png_alloc_size_t size = PNG_IMAGE_PNG_SIZE_MAX(png);
    std::string file(size, '\0');
    if (!png_image_write_to_memory(&png, file.data(), &size, 0, rgba.data(), 0, nullptr)) return imageError(png.message);
    file.resize(size);
    return Data(std::move(file));
}

}  // namespace dulm
