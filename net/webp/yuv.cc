#include "net/webp/yuv.h"

namespace net::webp {
namespace {

// BT.601 in its limited range. Fractions of 2^16; sums of four pixels for U and V. Offsets include rounding.
constexpr int kYOffset = (16 << 16) + (1 << 15);
constexpr int kUvOffset = (128 << 18) + (1 << 17);

int Red(uint32_t pixel) { return pixel >> 16 & 0xff; }
int Green(uint32_t pixel) { return pixel >> 8 & 0xff; }
int Blue(uint32_t pixel) { return pixel & 0xff; }

}  // namespace

void ArgbRowToY(const uint32_t* pixels, uint8_t* y, int width) {
    for (int x = 0; x < width; ++x) {
        y[x] = uint8_t((16839 * Red(pixels[x]) + 33059 * Green(pixels[x]) + 6420 * Blue(pixels[x]) + kYOffset) >> 16);
    }
}

void ArgbRowToUv(const uint32_t* pixels, uint8_t* u, uint8_t* v, int width, bool store) {
    for (int x = 0; x < width; x += 2) {
        const uint32_t one = pixels[x], other = x + 1 < width ? pixels[x + 1] : one;
        const int red = 2 * (Red(one) + Red(other)), green = 2 * (Green(one) + Green(other)), blue = 2 * (Blue(one) + Blue(other));
        const int new_u = (-9719 * red - 19081 * green + 28800 * blue + kUvOffset) >> 18;
        const int new_v = (28800 * red - 24116 * green - 4684 * blue + kUvOffset) >> 18;
        u[x / 2] = uint8_t(store ? new_u : (u[x / 2] + new_u + 1) >> 1);
        v[x / 2] = uint8_t(store ? new_v : (v[x / 2] + new_v + 1) >> 1);
    }
}

}  // namespace net::webp
