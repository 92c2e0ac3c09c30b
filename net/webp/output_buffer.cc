/*
 * Works out how large the decoded picture is after cropping and scaling, and gets a buffer ready
 * to hold it. AllocateOutputBuffer stores the final width and height in the buffer first, because
 * allocating, checking and flipping all read them from there. Memory is either one owned block cut
 * into planes or the caller's planes, and both go through the same check. The flip comes last and
 * rewrites only pointers and strides, so the check gives the same answer before and after it.
 */
#include "net/webp/output_buffer.h"

#include <cstdlib>

#include "net/webp/rescaler.h"

namespace net::webp {
namespace {

using enum DecodeStatus;

// Rounds up, so that an odd last column or row still has chroma: 5 gives 3. The sum is made in 64
// bits because INT32_MAX + 1 would overflow.
int32_t HalfOf(int32_t length) { return int32_t((int64_t(length) + 1) / 2); }

bool IsValid(OutputColorMode mode) { return mode >= kModeRgb && mode <= kModeYuva; }

DecodeStatus Allocate(OutputBuffer& buffer) {
    // In 64 bits, a width of 2^30 at four bytes gives 2^32 and is refused below, where 32 bits
    // would wrap to 0.
    const int64_t stride = int64_t(buffer.width) * BytesPerPixel(buffer.color_mode);
    if (stride > INT32_MAX) return kBadArgument;
    const uint64_t size = uint64_t(stride) * buffer.height;
    const bool is_rgb = IsRgbMode(buffer.color_mode);
    const int32_t half_stride = HalfOf(buffer.width);
    const uint64_t half_size = is_rgb ? 0 : uint64_t(half_stride) * HalfOf(buffer.height);
    // YUV modes count one byte per pixel, so `size` is that of the luma plane, and alpha needs
    // just as much.
    const uint64_t alpha_size = buffer.color_mode == kModeYuva ? size : 0;

    // For 3 by 2 pixels of YUVA this is 6 + 2 * 2 + 6 = 16 bytes.
    buffer.owned_block = AllocateArray<uint8_t>(size + 2 * half_size + alpha_size);
    if (!buffer.owned_block) return kNoMemory;
    uint8_t* next = buffer.owned_block.get();
    // Cuts the next piece off the block. The order of the calls is the order of the planes in
    // memory.
    auto take = [&](int64_t plane_stride, uint64_t plane_size) {
        const Plane plane{next, int32_t(plane_stride), plane_size};
        next += plane_size;
        return plane;
    };
    if (is_rgb) {
        buffer.rgba = take(stride, size);
        return kOk;
    }
    buffer.y = take(stride, size);
    buffer.u = take(half_stride, half_size);
    buffer.v = take(half_stride, half_size);
    buffer.a = alpha_size ? take(stride, alpha_size) : Plane();
    return kOk;
}

bool Fits(const Plane& plane, int64_t row_bytes, int64_t rows) {
    const int64_t stride = std::abs(int64_t(plane.stride));
    // The last row needs only its pixels, not a full stride: two rows of 9 bytes at stride 10 fit
    // in 19 bytes. `rows` must be at least 1.
    return plane.pixels && stride >= row_bytes && plane.size >= uint64_t(stride * (rows - 1) + row_bytes);
}

void Flip(Plane& plane, int64_t last_row) {
    if (!plane.pixels) return;
    // Row() uses the old stride, so the pointer must move before the sign changes. With 5 rows at
    // stride 4 it moves 16 bytes on, and a second flip moves it 16 back.
    plane.pixels = plane.Row(last_row);
    plane.stride = -plane.stride;
}

}  // namespace

bool HasAlpha(OutputColorMode mode) {
    return mode == kModeRgba || mode == kModeBgra || mode == kModeArgb || mode == kModeRgba4444 || mode == kModeYuva ||
           IsPremultiplied(mode);
}

int BytesPerPixel(OutputColorMode mode) {
    switch (mode) {
        case kModeRgb:
        case kModeBgr:
            return 3;
        case kModeRgba4444:
        case kModeRgb565:
        case kModeRgba4444Premultiplied:
            return 2;
        case kModeYuv:
        case kModeYuva:
            return 1;
        default:
            return 4;
    }
}

DecodeStatus AllocateOutputBuffer(int32_t width, int32_t height, const DecoderOptions* options, OutputBuffer& buffer) {
    if (width <= 0 || height <= 0 || !IsValid(buffer.color_mode)) return kBadArgument;
    if (options && options->crop_on) {
        // The rounded start serves only this bounds check; the size comes from crop_w and crop_h
        // alone. 64-bit sums keep a start near INT32_MAX from wrapping.
        const int64_t x = options->crop_x0 & ~1, y = options->crop_y0 & ~1;
        if (x < 0 || y < 0 || options->crop_w <= 0 || options->crop_h <= 0) return kBadArgument;
        if (x + options->crop_w > width || y + options->crop_h > height) return kBadArgument;
        width = options->crop_w;
        height = options->crop_h;
    }
    if (options && options->scale_on) {
        // Scaling starts from the cropped size. The wanted size goes in through these copies and
        // comes back with a 0 side filled in.
        int32_t scaled_width = options->out_w, scaled_height = options->out_h;
        if (!GetScaledDimensions(width, height, scaled_width, scaled_height)) return kBadArgument;
        width = scaled_width;
        height = scaled_height;
    }
    buffer.width = width;
    buffer.height = height;
    // A block from an earlier call is kept whatever its size; the check below refuses it when its
    // planes are too small.
    if (!buffer.caller_memory && !buffer.owned_block) {
        if (const DecodeStatus status = Allocate(buffer); status != kOk) return status;
    }
    if (const DecodeStatus status = CheckOutputBuffer(buffer); status != kOk) return status;
    if (options && options->flip) FlipOutputBuffer(buffer);
    return kOk;
}

DecodeStatus CheckOutputBuffer(const OutputBuffer& buffer) {
    const int32_t width = buffer.width, height = buffer.height;
    if (!IsValid(buffer.color_mode) || width <= 0 || height <= 0) return kBadArgument;
    bool fits;
    if (IsRgbMode(buffer.color_mode)) {
        fits = Fits(buffer.rgba, int64_t(width) * BytesPerPixel(buffer.color_mode), height);
    } else {
        fits = Fits(buffer.y, width, height) && Fits(buffer.u, HalfOf(width), HalfOf(height)) &&
               Fits(buffer.v, HalfOf(width), HalfOf(height)) && (buffer.color_mode != kModeYuva || Fits(buffer.a, width, height));
    }
    return fits ? kOk : kBadArgument;
}

void FlipOutputBuffer(OutputBuffer& buffer) {
    if (IsRgbMode(buffer.color_mode)) return Flip(buffer.rgba, buffer.height - 1);
    Flip(buffer.y, buffer.height - 1);
    // The last chroma row: 5 rows of luma have 3 of chroma, so the last is (5 - 1) >> 1 = 2.
    Flip(buffer.u, (buffer.height - 1) >> 1);
    Flip(buffer.v, (buffer.height - 1) >> 1);
    Flip(buffer.a, buffer.height - 1);
}

}  // namespace net::webp
