#include "net/loader/webp_decoder.h"

#include <new>

#include "net/runtime/metrics/histogram_site.h"
#include "net/webp/decode.h"
#include "platform/graphics/image_within.h"

namespace net::webp_transcode {

using webp::DecodeStatus;

constexpr size_t kMostPixelsAsTiff = 4096;
constexpr double kJpegQuality = 0.85;
constexpr uint32_t kBitsPerSampleAt = 194, kResolutionAt = 202, kTiffHeaderSize = 210;

const HistogramSite kDecodedImageFormat = HistogramSite::Enumeration("WebP.DecodedImageFormat", kTiff + 1);

static void WriteTiffHeader(uint32_t width, uint32_t height, bool has_alpha, uint8_t* out) {
    enum Type : uint16_t { kNone, kShort = 3, kLong = 4, kRational = 5 };
    struct Entry {
        uint16_t tag;
        Type type;
        uint32_t count, value;
    };
    const uint32_t samples = has_alpha ? 4 : 3;
    const Entry entries[] = {
        {256, kShort, 1, width},
        {257, kShort, 1, height},
        {258, kShort, samples, kBitsPerSampleAt},
        {259, kShort, 1, 1},  // not compressed
        {262, kShort, 1, 2},  // RGB
        {273, kLong, 1, kTiffHeaderSize},
        {274, kShort, 1, 1},  // upright
        {277, kShort, 1, samples},
        {278, kShort, 1, height},  // one strip
        {279, kLong, 1, width * height * samples},
        {282, kRational, 1, kResolutionAt},
        {283, kRational, 1, kResolutionAt},
        {284, kShort, 1, 1},                                           // a pixel's samples lie together
        {296, kShort, 1, 2},                                           // inches
        has_alpha ? Entry{338, kShort, 1, 1} : Entry{0, kNone, 1, 1},  // premultiplied; or the directory's end
    };
    const auto put = [&out](uint32_t value, int bytes) {
        for (int i = 0; i < bytes; ++i) *out++ = uint8_t(value >> 8 * i);
    };
    put('I' << 8 | 'I', 2);
    put(42, 2);
    put(8, 4);
    put(has_alpha ? 15 : 14, 2);
    for (const Entry& entry : entries) {
        put(entry.tag, 2);
        put(entry.type, 2);
        put(entry.count, 4);
        put(entry.value, 4);
    }
    put(0, 4);
    for (int i = 0; i < 4; ++i) put(8, 2);
    put(72, 4);
    put(1, 4);
}

static dulm::Data TiffFile(const dulm::Bitmap& bitmap, bool has_alpha) {
    std::string file(kTiffHeaderSize, 0);
    WriteTiffHeader(uint32_t(bitmap.width), uint32_t(bitmap.height), has_alpha, reinterpret_cast<uint8_t*>(file.data()));
    for (const uint32_t pixel : bitmap.pixels)
        for (const int shift : {16, 8, 0, 24})
            if (shift != 24 || has_alpha) file += char(pixel >> shift);
    return dulm::Data(std::move(file));
}

static std::shared_ptr<const dulm::Bitmap> Decode(std::span<const uint8_t> file, webp::DecoderConfig& config) {
    const webp::ImageFeatures& features = config.features;
    if (webp::ReadImageFeatures(file, config.features) != DecodeStatus::kOk) return nullptr;
    if (double(features.width) * features.height > double(dulm::mostPixelsOfPage)) return nullptr;
    auto bitmap = std::make_shared<dulm::Bitmap>(features.width, features.height);
    config.output.color_mode = webp::kModeBgraPremultiplied;  // a bitmap's numbers, as they lie in memory
    config.output.caller_memory = true;
    config.output.rgba = {reinterpret_cast<uint8_t*>(bitmap->pixels.data()), features.width * 4, bitmap->pixels.size() * 4};
    return webp::DecodePicture(file, config) == DecodeStatus::kOk ? bitmap : nullptr;
}

std::optional<TranscodedPicture> Transcode(std::span<const uint8_t> file, const std::function<bool()>& is_wanted) {
    try {
        webp::DecoderConfig config;
        const auto bitmap = Decode(file, config);
        if (!bitmap || !is_wanted()) return std::nullopt;
        const bool has_alpha = config.features.alpha_present, is_small = bitmap->pixels.size() <= kMostPixelsAsTiff;
        const TranscodedFormat format = is_small ? kTiff : has_alpha ? kPng : kJpeg;
        const dulm::UIImage image(bitmap);
        const auto transcoded = is_small    ? dulm::Result(TiffFile(*bitmap, has_alpha))
                                : has_alpha ? image.pngRepresentation(/*quickly=*/true)
                                            : image.jpegRepresentation(kJpegQuality);
        if (!transcoded) return std::nullopt;
        kDecodedImageFormat.Add(format);
        return TranscodedPicture{format, *transcoded};
    } catch (const std::bad_alloc&) { return std::nullopt; }  // a small file can be a large picture
}

}  // namespace net::webp_transcode
