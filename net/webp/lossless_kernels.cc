/*
 * Undoes the lossless transforms row by row and writes the finished pixels in the byte order of an
 * output mode. Apart from palette expansion, a transform first gets its input copied to `out`,
 * unless it is there already, and then works in place. Predictions build on pixels restored
 * before, to the left and above, so rows must come in order from the top, and the row in front of
 * `out` carries the last one over to the next call. The other transforms treat rows independently.
 */
#include "net/webp/lossless_kernels.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>

#include "net/webp/alpha_kernels.h"

namespace net::webp {
namespace {

constexpr uint32_t kOpaqueBlack = 0xff000000;

// Two channels at a time, so that none carries into the next.
uint32_t AddPixels(uint32_t a, uint32_t b) {
    return (((a & 0xff00ff00) + (b & 0xff00ff00)) & 0xff00ff00) | (((a & 0x00ff00ff) + (b & 0x00ff00ff)) & 0x00ff00ff);
}

// Uses a + b = 2 * (a & b) + (a ^ b), so no channel needs a ninth bit. The mask drops each
// channel's lowest bit, which the shift would push into the channel below. It rounds down: 5 and 8
// give 12 / 2 + 0 = 6.
uint32_t Average2(uint32_t a, uint32_t b) { return (((a ^ b) & 0xfefefefe) >> 1) + (a & b); }

int Channel(uint32_t pixel, int shift) { return pixel >> shift & 0xff; }

int Distance(uint32_t a, uint32_t b) {
    int sum = 0;
    for (int shift = 0; shift < 32; shift += 8) sum += std::abs(Channel(a, shift) - Channel(b, shift));
    return sum;
}

// The predictors see the pixel to the left and the one above, with its own neighbours.
uint32_t Black(uint32_t, const uint32_t*) { return kOpaqueBlack; }
uint32_t Left(uint32_t left, const uint32_t*) { return left; }
uint32_t Top(uint32_t, const uint32_t* top) { return top[0]; }
uint32_t TopRight(uint32_t, const uint32_t* top) { return top[1]; }
uint32_t TopLeft(uint32_t, const uint32_t* top) { return top[-1]; }
// The nesting matters, as each step rounds down: the pixel above weighs a half, the other two a
// quarter each.
uint32_t AverageLeftTopRightTop(uint32_t left, const uint32_t* top) { return Average2(Average2(left, top[1]), top[0]); }
uint32_t AverageLeftTopLeft(uint32_t left, const uint32_t* top) { return Average2(left, top[-1]); }
uint32_t AverageLeftTop(uint32_t left, const uint32_t* top) { return Average2(left, top[0]); }
uint32_t AverageTopLeftTop(uint32_t, const uint32_t* top) { return Average2(top[-1], top[0]); }
uint32_t AverageTopTopRight(uint32_t, const uint32_t* top) { return Average2(top[0], top[1]); }
uint32_t AverageAll(uint32_t left, const uint32_t* top) { return Average2(Average2(left, top[-1]), Average2(top[0], top[1])); }
// Picks the neighbour closer to left + top - top left. The distance of that estimate from `top` is
// the one between left and top left, hence the crossed look. With left 10, top 50 and top left 12
// the estimate is 48, and 2 <= 38 picks the top. A tie goes to the top as well.
uint32_t Select(uint32_t left, const uint32_t* top) { return Distance(left, top[-1]) <= Distance(top[0], top[-1]) ? top[0] : left; }

uint32_t Gradient(uint32_t left, const uint32_t* top) {
    uint32_t pixel = 0;
    for (int shift = 0; shift < 32; shift += 8) {
        const int sum = Channel(left, shift) + Channel(top[0], shift) - Channel(top[-1], shift);
        pixel |= uint32_t(std::clamp(sum, 0, 255)) << shift;
    }
    return pixel;
}

uint32_t HalfGradient(uint32_t left, const uint32_t* top) {
    const uint32_t average = Average2(left, top[0]);
    uint32_t pixel = 0;
    for (int shift = 0; shift < 32; shift += 8) {
        const int value = Channel(average, shift);
        // The division rounds towards zero, where a shift would round down: an average of 10 and a
        // top left of 13 give 10 - 1 = 9, not 8.
        pixel |= uint32_t(std::clamp(value + (value - Channel(top[-1], shift)) / 2, 0, 255)) << shift;
    }
    return pixel;
}

template <uint32_t (*predict)(uint32_t, const uint32_t*)>
void Add(uint32_t* pixels, const uint32_t* above, int count) {
    // Read even when count is 0, so there must be a pixel before the first. From then on `left` is
    // the pixel just restored.
    uint32_t left = pixels[-1];
    for (int x = 0; x < count; ++x) pixels[x] = left = AddPixels(pixels[x], predict(left, above + x));
}

// Calls `work(tile word, first pixel, end)` for each tile that the row from `first` to the transform's width crosses.
template <class Work>
void ForEachTile(const LosslessTransform& transform, int y, int first, Work work) {
    const int tile_size = 1 << transform.bits;
    // Rounded up, since a partial tile at the right edge has its word, too: width 10 with tiles of
    // 4 makes 3.
    const int tiles_per_row = (transform.width + tile_size - 1) >> transform.bits;
    const uint32_t* tile = transform.data.data() + size_t(y >> transform.bits) * tiles_per_row;
    for (int end; first < transform.width; first = end) {
        // Stops at the next tile border or the width: from 1, with tiles of 4 and width 10, the
        // ends are 4, 8 and 10.
        end = std::min(((first >> transform.bits) + 1) << transform.bits, transform.width);
        work(tile[first >> transform.bits], first, end);
    }
}

void UndoPredictions(const LosslessTransform& transform, int first_row, int end_row, uint32_t* out) {
    const int width = transform.width;
    for (int y = first_row; y < end_row; ++y) {
        uint32_t* row = out + size_t(y - first_row) * width;
        const uint32_t* above = row - width;
        if (y == 0) {
            row[0] = AddPixels(row[0], kOpaqueBlack);
            Add<Left>(row + 1, row, width - 1);
            continue;
        }
        // Must come before the rest of the row. Rows lie back to back, so the pixel above and to
        // the right of the last one is this row[0], and the predictors that look there need it
        // restored.
        row[0] = AddPixels(row[0], above[0]);
        ForEachTile(transform, y, 1, [&](uint32_t tile, int first, int end) {
            kLosslessPredictors[tile >> 8 & 15](row + first, above + first, end - first);
        });
    }
    // Keeps the last row for the next call, which finds it as `above`, whatever the caller does to
    // `out` in between. After the bottom row there is no next call.
    if (end_row != transform.height) std::memcpy(out - width, out + size_t(end_row - first_row - 1) * width, width * sizeof *out);
}

void UndoCrossColor(const LosslessTransform& transform, int first_row, int end_row, uint32_t* out) {
    // Both sides are signed and the factor counts in 32nds: 16 * 100 >> 5 is 50, while a color of
    // 200 counts as -56. The cast also drops the bits above the color's byte.
    auto delta = [](int8_t factor, uint32_t color) { return factor * int8_t(color) >> 5; };
    for (int y = first_row; y < end_row; ++y) {
        uint32_t* row = out + size_t(y - first_row) * transform.width;
        ForEachTile(transform, y, 0, [&](uint32_t tile, int first, int end) {
            const int8_t green_to_red = int8_t(tile), green_to_blue = int8_t(tile >> 8), red_to_blue = int8_t(tile >> 16);
            for (int x = first; x < end; ++x) {
                const uint32_t pixel = row[x], green = pixel >> 8;
                const uint32_t red = (pixel >> 16) + delta(green_to_red, green);
                // Takes the red just restored, not the one in `pixel`, so red has to be done
                // first.
                const uint32_t blue = pixel + delta(green_to_blue, green) + delta(red_to_blue, red);
                row[x] = (pixel & 0xff00ff00) | (red & 0xff) << 16 | (blue & 0xff);
            }
        });
    }
}

void AddGreenToRedAndBlue(uint32_t* pixels, size_t count) {
    for (size_t i = 0; i < count; ++i) {
        const uint32_t green = pixels[i] >> 8 & 0xff;
        pixels[i] = (pixels[i] & 0xff00ff00) | (((pixels[i] & 0x00ff00ff) + (green << 16 | green)) & 0x00ff00ff);
    }
}

// Each unit of `in` holds one or more palette indices, the first lowest: `packed_of` takes them out. `color_of` makes a unit
// of `out` from a color of the palette.
template <class Unit, class Packed, class Color>
void ExpandColorIndex(const LosslessTransform& transform, int row_count, const Unit* in, Unit* out, Packed packed_of, Color color_of) {
    const int bits_per_index = 8 >> transform.bits;
    const uint32_t index_mask = (1u << bits_per_index) - 1, position_mask = (1u << transform.bits) - 1;
    const uint32_t* palette = transform.data.data();
    for (int y = 0; y < row_count; ++y) {
        uint32_t packed = 0;
        for (int x = 0; x < transform.width; ++x) {
            // True at x = 0 as well, so each row starts a new unit and leftover indices of the row
            // before are dropped.
            if ((x & position_mask) == 0) packed = packed_of(*in++);
            *out++ = color_of(palette[packed & index_mask]);
            packed >>= bits_per_index;
        }
    }
}

void ExpandColorIndexArgb(const LosslessTransform& transform, int row_count, const uint32_t* in, uint32_t* out) {
    const int packed_width = (transform.width + (1 << transform.bits) - 1) >> transform.bits;
    // With bits at 0 a unit makes one pixel and is read before it is overwritten, so nothing has
    // to move. Otherwise 2 rows of 5 pixels, packed 4 to a unit, have their 4 units moved to
    // places 6 to 9 of 10. The old and new places may overlap, hence memmove.
    if (in == out && transform.bits > 0) {
        // Read from the end of the room, and no pixel is overwritten before its turn.
        uint32_t* moved = out + size_t(row_count) * (transform.width - packed_width);
        std::memmove(moved, out, size_t(row_count) * packed_width * sizeof *out);
        in = moved;
    }
    ExpandColorIndex(
        transform, row_count, in, out, [](uint32_t pixel) { return pixel >> 8 & 0xff; }, [](uint32_t color) { return color; });
}

}  // namespace

// The order is the numbering used in the tiles: 11 is Select. The number has four bits, so all 16
// entries must be callable.
constexpr AddPredictions kLosslessPredictors[16] = {
    Add<Black>,
    Add<Left>,
    Add<Top>,
    Add<TopRight>,
    Add<TopLeft>,
    Add<AverageLeftTopRightTop>,
    Add<AverageLeftTopLeft>,
    Add<AverageLeftTop>,
    Add<AverageTopLeftTop>,
    Add<AverageTopTopRight>,
    Add<AverageAll>,
    Add<Select>,
    Add<Gradient>,
    Add<HalfGradient>,
    Add<Black>,  // the format knows no more
    Add<Black>,
};

void ApplyInverseTransform(const LosslessTransform& transform, int first_row, int end_row, const uint32_t* in, uint32_t* out) {
    const int row_count = end_row - first_row;
    // Handled before the copy below, because packed input may hold fewer than `width` units to a
    // row.
    if (transform.kind == LosslessTransform::kColorIndexing) return ExpandColorIndexArgb(transform, row_count, in, out);

    const size_t pixel_count = size_t(row_count) * transform.width;
    if (in != out) std::memcpy(out, in, pixel_count * sizeof *out);
    switch (transform.kind) {
        case LosslessTransform::kPredictor:
            return UndoPredictions(transform, first_row, end_row, out);
        case LosslessTransform::kCrossColor:
            return UndoCrossColor(transform, first_row, end_row, out);
        default:
            return AddGreenToRedAndBlue(out, pixel_count);
    }
}

// Moves nothing out of the way, unlike the version for pixels: with bits above 0, `in` must not be
// `out`, or the first pixels written would cover bytes still to be read.
void ExpandColorIndexAlpha(const LosslessTransform& transform, int row_count, const uint8_t* in, uint8_t* out) {
    ExpandColorIndex(
        transform, row_count, in, out, [](uint8_t packed) { return packed; }, [](uint32_t color) { return uint8_t(color >> 8); });
}

void ConvertArgbPixels(const uint32_t* pixels, int count, OutputColorMode mode, uint8_t* out) {
    using Byte = uint8_t;
    // The size of the array that `bytes_of` returns is also the step from one pixel to the next in
    // `out`.
    auto write = [=](auto bytes_of) {
        for (size_t i = 0; i < size_t(count); ++i) {
            const auto bytes = bytes_of(Byte(pixels[i] >> 24), Byte(pixels[i] >> 16), Byte(pixels[i] >> 8), Byte(pixels[i]));
            for (size_t k = 0; k < bytes.size(); ++k) out[i * bytes.size() + k] = bytes[k];
        }
    };
    switch (mode) {
        case kModeRgb:
            write([](Byte, Byte r, Byte g, Byte b) { return std::array{r, g, b}; });
            break;
        case kModeBgr:
            write([](Byte, Byte r, Byte g, Byte b) { return std::array{b, g, r}; });
            break;
        case kModeRgba:
        case kModeRgbaPremultiplied:
            write([](Byte a, Byte r, Byte g, Byte b) { return std::array{r, g, b, a}; });
            break;
        case kModeBgra:
        case kModeBgraPremultiplied:
            write([](Byte a, Byte r, Byte g, Byte b) { return std::array{b, g, r, a}; });
            break;
        case kModeArgb:
        case kModeArgbPremultiplied:
            write([](Byte a, Byte r, Byte g, Byte b) { return std::array{a, r, g, b}; });
            break;
        case kModeRgba4444:
        case kModeRgba4444Premultiplied:
            write([](Byte a, Byte r, Byte g, Byte b) { return std::array{Byte((r & 0xf0) | g >> 4), Byte((b & 0xf0) | a >> 4)}; });
            break;
        case kModeRgb565:
            // Green's six bits are split, three to each byte: 0x9c puts 100 at the end of the
            // first and 111 at the start of the second.
            write([](Byte, Byte r, Byte g, Byte b) { return std::array{Byte((r & 0xf8) | g >> 5), Byte((g << 3 & 0xe0) | b >> 3)}; });
            break;
        case kModeYuv:
        case kModeYuva:
            break;
    }
    // Works on the bytes just written, so it has to follow the switch. With a single row the
    // stride of 0 is not needed to reach another.
    if (mode == kModeRgba4444Premultiplied) {
        PremultiplyRgba4444Plane(out, count, 1, 0);
    } else if (IsPremultiplied(mode)) {
        PremultiplyRgbaPlane(out, mode == kModeArgbPremultiplied, count, 1, 0);
    }
}

}  // namespace net::webp
