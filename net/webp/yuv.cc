/*
 * Converts rows of pixels to Y, U and V and back in integer arithmetic, without any state of its
 * own. Toward YUV, luma is computed per pixel and chroma from sums over 2 x 2 pixels. On the way
 * back a chroma row is first widened to one sample per pixel, by PointSampleChroma or
 * FancyUpsampleChroma, and then goes into YuvRowToArgb with the luma.
 */
#include "net/webp/yuv.h"

#include <algorithm>

namespace net::webp {
namespace {

// BT.601 in its limited range. Fractions of 2^16; sums of four pixels for U and V. Offsets include rounding.
constexpr int kYOffset = (16 << 16) + (1 << 15);
constexpr int kUvOffset = (128 << 18) + (1 << 17);

int Red(uint32_t pixel) { return pixel >> 16 & 0xff; }
int Green(uint32_t pixel) { return pixel >> 8 & 0xff; }
int Blue(uint32_t pixel) { return pixel & 0xff; }

// Needs no clamp: black gives 16, and white (56318 * 255 + kYOffset) >> 16 = 235.
uint8_t YOf(int red, int green, int blue) { return uint8_t((16839 * red + 33059 * green + 6420 * blue + kYOffset) >> 16); }
// The three weights add up to 0, so any gray gives exactly 128. The shift is 18 rather than 16
// because a sum of four pixels is four times too large.
int UOfSums(int red, int green, int blue) { return (-9719 * red - 19081 * green + 28800 * blue + kUvOffset) >> 18; }
int VOfSums(int red, int green, int blue) { return (28800 * red - 24116 * green - 4684 * blue + kUvOffset) >> 18; }

}  // namespace

void ArgbRowToY(const uint32_t* pixels, uint8_t* y, int width) {
    for (int x = 0; x < width; ++x) y[x] = YOf(Red(pixels[x]), Green(pixels[x]), Blue(pixels[x]));
}

void Rgb24RowToY(const uint8_t* bytes, uint8_t* y, int width) {
    for (int x = 0; x < width; ++x) y[x] = YOf(bytes[3 * x], bytes[3 * x + 1], bytes[3 * x + 2]);
}

void Bgr24RowToY(const uint8_t* bytes, uint8_t* y, int width) {
    for (int x = 0; x < width; ++x) y[x] = YOf(bytes[3 * x + 2], bytes[3 * x + 1], bytes[3 * x]);
}

void RgbaSumsToUv(const uint16_t* sums, uint8_t* u, uint8_t* v, int count) {
    for (int x = 0; x < count; ++x, sums += 4) {
        // Sums of four bytes reach 1020 and stay within 16 to 240. The clamp matters for larger
        // sums, which 16 bits allow: a blue of 65535 alone would give 7328.
        u[x] = uint8_t(std::clamp(UOfSums(sums[0], sums[1], sums[2]), 0, 255));
        v[x] = uint8_t(std::clamp(VOfSums(sums[0], sums[1], sums[2]), 0, 255));
    }
}

// The row that stores must come before the row that averages, which reads what is in u and v. A
// stored row without another below it keeps its values.
void ArgbRowToUv(const uint32_t* pixels, uint8_t* u, uint8_t* v, int width, bool store) {
    for (int x = 0; x < width; x += 2) {
        const uint32_t one = pixels[x], other = x + 1 < width ? pixels[x + 1] : one;
        // Two pixels counted twice stand for four, the scale that UOfSums and VOfSums expect. At
        // an odd width the last pixel is its own neighbor.
        const int red = 2 * (Red(one) + Red(other)), green = 2 * (Green(one) + Green(other)), blue = 2 * (Blue(one) + Blue(other));
        const int new_u = UOfSums(red, green, blue), new_v = VOfSums(red, green, blue);
        // The mean of two rows rounds up: 90 and 127 give 109.
        u[x / 2] = uint8_t(store ? new_u : (u[x / 2] + new_u + 1) >> 1);
        v[x / 2] = uint8_t(store ? new_v : (v[x / 2] + new_v + 1) >> 1);
    }
}

// In 16 bits without a sign and without a branch, so that compilers do many pixels side by side. Sums are in 64ths.
void YuvRowToArgb(const uint8_t* __restrict y, const uint8_t* __restrict u, const uint8_t* __restrict v, uint32_t* __restrict pixels,
                  int width) {
    // Gives sample * factor / 256, so 235 * 19077 becomes 17512. The product needs 32 bits without
    // a sign, as 65280 * 33050 exceeds the largest int.
    const auto times = [](uint8_t sample, uint16_t factor) { return uint16_t(uint32_t(uint16_t(sample << 8)) * factor >> 16); };
    const auto difference = [](uint16_t more, uint16_t less) {
        // Taking the larger value first makes a negative difference 0, and the minimum caps the
        // result at 255.
        return uint8_t(std::min(int16_t(uint16_t(std::max(more, less) - less) >> 6), int16_t(255)));
    };
    uint8_t* const bytes = reinterpret_cast<uint8_t*>(pixels);
    for (ptrdiff_t x = 0; x < width; ++x) {
        const uint16_t luma = times(y[x], 19077);
        // The offset is subtracted last, so that no intermediate value is negative. White: 17512 +
        // 16525 - 17685 = 16352, and a 64th of that is 255.
        bytes[4 * x] = difference(luma + times(u[x], 33050), 17685);
        bytes[4 * x + 1] = difference(luma + 8708, times(u[x], 6419) + times(v[x], 13320));
        bytes[4 * x + 2] = difference(luma + times(v[x], 26149), 14234);
        bytes[4 * x + 3] = 255;
    }
}

void PointSampleChroma(const uint8_t* row, uint8_t* wide, int width) {
    for (int x = 0; x < width; ++x) wide[x] = row[x / 2];
}

void FancyUpsampleChroma(const uint8_t* near_row, const uint8_t* far_row, uint8_t* __restrict wide, int width) {
    const auto at_border = [&](int k) { return uint8_t((3 * near_row[k] + far_row[k] + 2) >> 2); };
    // Weighs the samples 9, 3, 3 and 1 without leaving 16 bits. Near samples 100 and 20 over far
    // ones 60 and 40: around is 388, 388 >> 3 is 48, and (48 + 100) >> 1 is 74.
    const auto between = [&](ptrdiff_t k, ptrdiff_t other) {
        const uint16_t around = near_row[k] + 3 * (near_row[other] + far_row[k]) + far_row[other] + 8;
        return uint8_t(((around >> 3) + near_row[k]) >> 1);
    };
    // Expects a width of at least 1. The outermost pixels have no neighbor on one side and mix
    // only the two rows, 3 to 1.
    wide[0] = at_border(0);
    // Pixel 2k - 1 lies closer to sample k - 1, and pixel 2k closer to sample k. A width of 5 is
    // filled up to its end here; a width of 4 leaves pixel 3 to the line after the loop.
    for (ptrdiff_t k = 1; k <= (width - 1) / 2; ++k) {
        wide[2 * k - 1] = between(k - 1, k);
        wide[2 * k] = between(k, k - 1);
    }
    if (width % 2 == 0) wide[width - 1] = at_border(width / 2 - 1);
}

}  // namespace net::webp
