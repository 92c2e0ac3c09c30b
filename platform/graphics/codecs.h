#pragma once
#include "platform/graphics/image.h"

namespace dulm {

// One source file for each picture format and its library. For image.cc and image_source.cc only.

inline bool isWithin(size_t mostPixels, double width, double height) {
    return Bitmap::canBe(width, height) && width * height <= double(mostPixels);
}

Result<Bitmap> bitmapFromPng(const Data& data, size_t mostPixels);
Result<Bitmap> bitmapFromJpeg(const Data& data, size_t mostPixels, UIImageOrientation& orientation);
Result<Bitmap> bitmapFromTiff(const Data& data);
Result<Data> pngFromBitmap(const Bitmap& bitmap, bool quickly);
Result<Data> jpegFromBitmap(const Bitmap& bitmap, int percent);

/// Goes through a GIF from picture to picture. Each is painted over what the ones before it have left.
class GifReader {
public:
    struct Contents {
        std::vector<std::optional<double>> delays;  // one for each picture that is there whole
        std::optional<uint64_t> loopCount;
    };
    static Contents contentsOf(const Data& data);  // decodes nothing

    explicit GifReader(Data data);
    ~GifReader();
    Result<Bitmap> next(size_t mostPixels = Bitmap::mostPixels);

private:
    struct File;
    const std::unique_ptr<File> file_;
    Bitmap canvas_;  // what the next picture is painted on
};

inline NSError imageError(std::string_view why) {
    return NSError("NSCocoaErrorDomain", 259, {{NSError::localizedDescriptionKey, "The picture can't be read: " + std::string(why)}});
}

inline uint32_t premultiplied(unsigned red, unsigned green, unsigned blue, unsigned alpha) {
    if (alpha == 255) return 0xff000000 | red << 16 | green << 8 | blue;
    auto part = [&](unsigned component) { return (component * alpha + 127) / 255; };
    return alpha << 24 | part(red) << 16 | part(green) << 8 | part(blue);
}

}  // namespace dulm
