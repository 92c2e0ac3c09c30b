#pragma once
#include <cstdint>

#include "net/webp/container.h"
#include "net/webp/decode_status.h"
#include "net/webp/memory.h"

namespace net::webp {

/// How pixels lie in memory. Where a name says premultiplied, the colors have been multiplied by alpha.
enum OutputColorMode : int32_t {
    kModeRgb,
    kModeRgba,
    kModeBgr,
    kModeBgra,
    kModeArgb,
    kModeRgba4444,  // two bytes: red and green, blue and alpha
    kModeRgb565,    // two bytes, from the highest bit on
    kModeRgbaPremultiplied,
    kModeBgraPremultiplied,
    kModeArgbPremultiplied,
    kModeRgba4444Premultiplied,
    kModeYuv,  // separate planes, those of U and V half as wide and high
    kModeYuva,
};

inline bool IsRgbMode(OutputColorMode mode) { return mode < kModeYuv; }
inline bool IsPremultiplied(OutputColorMode mode) { return mode >= kModeRgbaPremultiplied && mode <= kModeRgba4444Premultiplied; }
bool HasAlpha(OutputColorMode mode);
int BytesPerPixel(OutputColorMode mode);

/// What of a picture is wanted, and how large.
struct DecoderOptions {
    bool crop_on = false;
    int32_t crop_x0 = 0, crop_y0 = 0, crop_w = 0, crop_h = 0;
    bool scale_on = false;
    int32_t out_w = 0, out_h = 0;  // one of them may be 0: it follows from the other
    bool flip = false;

    // Lossy pictures only.
    bool skip_loop_filter = false;
    bool point_sampled_chroma = false;
    int32_t dither_percent = 0;
    int32_t alpha_dither_percent = 0;
};

/// Rows of bytes in memory; the stride is negative where the rows stand upside down.
struct Plane {
    uint8_t* pixels = nullptr;
    int32_t stride = 0;
    uint64_t size = 0;

    uint8_t* Row(int64_t row) const { return pixels + row * stride; }
};

/// Where pixels go. Callers set the mode, and for memory of their own `caller_memory` and the planes as well.
struct OutputBuffer {
    OutputColorMode color_mode = kModeRgb;
    int32_t width = 0, height = 0;
    bool caller_memory = false;
    Plane rgba;        // RGB modes
    Plane y, u, v, a;  // YUV modes
    OwnedArray<uint8_t> owned_block;
};

/// Makes the buffer fit a picture of this size under these options (which may be null): allocates it unless it is the
/// caller's, checks it, and turns it upside down when the options ask for that.
DecodeStatus AllocateOutputBuffer(int32_t width, int32_t height, const DecoderOptions* options, OutputBuffer& buffer);

DecodeStatus CheckOutputBuffer(const OutputBuffer& buffer);

/// From now on the first row is the last in memory. Twice is not at all.
void FlipOutputBuffer(OutputBuffer& buffer);

struct DecoderConfig {
    ImageFeatures features;
    OutputBuffer output;
    DecoderOptions options;
};

}  // namespace net::webp
