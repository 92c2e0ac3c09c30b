/*
 * Works on pixels and alpha in integer fixed point. One group multiplies colors by alpha or
 * divides them again, another moves alpha between a plane and 4-byte pixels, and the last restores
 * filtered planes. All but the moving of alpha write over their input.
 */
#include "net/webp/alpha_kernels.h"

#include <algorithm>

namespace net::webp {
namespace {

// Just above 1/255, as a fraction of 2^23: 255 times 255 gives 255.
constexpr uint32_t kPremultiplyFactor = 32897;

// Fractions of 2^24.
constexpr uint32_t kOne255th = 65793;
// Half a unit, so that the shift in MultiplyColor rounds to the nearest.
constexpr uint32_t kHalfFactor = 1 << 23;

// Division needs an alpha above 0, which both callers see to. Color 200 at alpha 128 becomes 100;
// dividing 100 again gives 199, as rounding has lost a little.
uint32_t AlphaFactor(uint32_t alpha, bool inverse) { return inverse ? (255u << 24) / alpha : alpha * kOne255th; }
// Dividing a color no larger than its alpha keeps the product within 255 << 24, so it fits 32 bits
// even with the half added.
uint32_t MultiplyColor(uint32_t color, uint32_t factor) { return (color * factor + kHalfFactor) >> 24; }

enum Neighbours { kLeft, kAbove, kBoth };

void Unfilter(Neighbours neighbours, int width, ptrdiff_t stride, int first_row, int row_count, uint8_t* plane) {
    for (int y = first_row; y < first_row + row_count; ++y) {
        uint8_t* row = plane + y * stride;
        if (y > 0) row[0] += row[-stride];
        for (int x = 1; x < width; ++x) {
            // Row 0 has nothing above it and takes the left neighbour in any mode. Sums wrap at
            // 256, but the gradient is clamped first: left 250, above 240 and corner 200 give 255,
            // and a stored 3 makes that 2.
            if (y == 0 || neighbours == kLeft)
                row[x] += row[x - 1];
            else if (neighbours == kAbove)
                row[x] += row[x - stride];
            else
                row[x] += uint8_t(std::clamp(row[x - 1] + row[x - stride] - row[x - stride - 1], 0, 255));
        }
    }
}

}  // namespace

void PremultiplyRgbaPlane(uint8_t* pixels, bool alpha_first, int width, int height, ptrdiff_t stride) {
    for (; height > 0; --height, pixels += stride) {
        uint8_t* colors = pixels + (alpha_first ? 1 : 0);
        const uint8_t* alphas = pixels + (alpha_first ? 0 : 3);
        for (int x = 0; x < width; ++x) {
            const uint32_t alpha = alphas[4 * x];
            if (alpha == 255) continue;
            // Rounds down: 100 at alpha 129 gives 50, where MultiplyColor gives 51.
            for (int c = 0; c < 3; ++c) colors[4 * x + c] = uint8_t(colors[4 * x + c] * alpha * kPremultiplyFactor >> 23);
        }
    }
}

void PremultiplyRgba4444Plane(uint8_t* pixels, int width, int height, ptrdiff_t stride) {
    for (; height > 0; --height, pixels += stride) {
        for (int x = 0; x < width; ++x) {
            uint8_t& red_green = pixels[2 * x];
            uint8_t& blue_alpha = pixels[2 * x + 1];
            // Widened by repeating the digit, 15 to 65535 here and to 255 for the colors, so alpha
            // 15 leaves the colors unchanged.
            const uint32_t alpha = blue_alpha & 15, factor = alpha * 0x1111;
            const uint32_t red = (red_green >> 4) * 17, green = (red_green & 15) * 17, blue = (blue_alpha >> 4) * 17;
            red_green = uint8_t((red * factor >> 16 & 0xf0) | green * factor >> 20);
            blue_alpha = uint8_t((blue * factor >> 16 & 0xf0) | alpha);
        }
    }
}

void MultiplyArgbRow(uint32_t* pixels, int width, bool inverse) {
    for (int x = 0; x < width; ++x) {
        const uint32_t pixel = pixels[x], alpha = pixel >> 24;
        if (alpha == 255) continue;
        // The colors are cleared too; AlphaFactor could not divide by 0.
        if (alpha == 0) {
            pixels[x] = 0;
            continue;
        }
        const uint32_t factor = AlphaFactor(alpha, inverse);
        uint32_t result = alpha << 24;
        for (int shift = 0; shift < 24; shift += 8) result |= MultiplyColor(pixel >> shift & 0xff, factor) << shift;
        pixels[x] = result;
    }
}

void MultiplyByteRow(uint8_t* values, const uint8_t* alpha, int width, bool inverse) {
    for (int x = 0; x < width; ++x) {
        if (alpha[x] == 255) continue;
        values[x] = alpha[x] ? uint8_t(MultiplyColor(values[x], AlphaFactor(alpha[x], inverse))) : 0;
    }
}

bool SpreadAlpha(const uint8_t* alpha, ptrdiff_t alpha_stride, int width, int height, uint8_t* pixels, ptrdiff_t stride) {
    uint8_t all = 255;
    for (; height > 0; --height, alpha += alpha_stride, pixels += stride) {
        // One clear bit anywhere is enough to bring the result below 255; an empty area gives
        // false.
        for (int x = 0; x < width; ++x) all &= pixels[4 * x] = alpha[x];
    }
    return all < 255;
}

bool GatherAlpha(const uint8_t* pixels, ptrdiff_t stride, int width, int height, uint8_t* alpha, ptrdiff_t alpha_stride) {
    uint8_t all = 255;
    for (; height > 0; --height, alpha += alpha_stride, pixels += stride) {
        // Reads only the first of each 4 bytes; an empty area gives true.
        for (int x = 0; x < width; ++x) all &= alpha[x] = pixels[4 * x];
    }
    return all == 255;
}

void UnfilterHorizontal(int width, ptrdiff_t stride, int first_row, int row_count, uint8_t* plane) {
    Unfilter(kLeft, width, stride, first_row, row_count, plane);
}
void UnfilterVertical(int width, ptrdiff_t stride, int first_row, int row_count, uint8_t* plane) {
    Unfilter(kAbove, width, stride, first_row, row_count, plane);
}
void UnfilterGradient(int width, ptrdiff_t stride, int first_row, int row_count, uint8_t* plane) {
    Unfilter(kBoth, width, stride, first_row, row_count, plane);
}

}  // namespace net::webp
