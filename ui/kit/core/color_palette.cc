/*
 * Builds the table of 22 colour groups at compile time, each row holding a name, its tones and the
 * strength of text drawn on them. Hex colours go through tones(), which rounds red, green and blue
 * with component(), while white, black and clear repeat one colour through onlyOne(). A row's
 * position is its group's id, so a row inserted in the middle would shift the ids after it. A
 * constexpr array is by itself private to its file; the extern declaration in the included header
 * is what lets other code link to this one.
 */
#include "ui/kit/core/color_palette.h"

#include "ui/kit/core/typography.h"

namespace dulm {

namespace {

using Tones = ColorPalette::Tones;
using Shade = ColorPalette::Shade;

/// Three decimals in single precision, widened: colours that others make in the same way are then equal to these.
constexpr double component(uint32_t byte) {
    // Adding 255, half the divisor, rounds to the nearest thousandth instead of down. 0xda is 218:
    // 436255 / 510 gives 855, where 436000 / 510 would give 854.
    const uint32_t thousandths = (byte * 2000 + 255) / 510;
    // Going through float makes the result equal to a colour written as 0.855F; the double 0.855
    // has other digits and would compare unequal.
    return float(thousandths / 1000.0);
}

// A colour's place in the list is its tone number. In quembaBlue 0x1c3aa9 is tone 9, the last of
// the ten tints, and 0x82b1ff is tone 10, the first accent.
constexpr Tones tones(std::initializer_list<uint32_t> colors) {
    // Tones beyond `count` stay all zero, which reads as a clear colour and not as a missing one.
    // Brown, blueGrey and grey have ten tones, so whoever reads the table has to check `count`
    // first.
    Tones result{.table = {}, .count = colors.size()};
    size_t tone = 0;
    // Each colour must fit in 24 bits as red, green, blue: red is shifted down without a mask, so
    // higher bits would push it above 1. More than 14 colours would run off the table, and since
    // the rows are constants that stops the build.
    for (const uint32_t color : colors)
        result.table[tone++] = {component(color >> 16), component(color >> 8 & 255), component(color & 255), 1};
    return result;
}

constexpr Tones onlyOne(BWLColorRGBA color) {
    // The count is the full 14 although there is one colour, so every tone number from 0 to 13
    // finds it, the accents included.
    Tones result{.table = {}, .count = ColorPalette::mostTones};
    for (auto& tone : result.table) tone = color;
    return result;
}

// An alpha of 0 still counts as given: the clear row uses black(0) for text that can't be seen. A
// shade left out keeps its default alpha of -1, which no real shade has.
constexpr Shade black(double alpha) { return {0, alpha}; }
constexpr Shade white(double alpha) { return {1, alpha}; }
// Used by the grey, white, black and clear rows, so their text follows the typography's opacities;
// the other rows carry numbers of their own. Both functions must stay constexpr for the table to
// remain a constant.
constexpr double body = NRVTypography::body1FontOpacity(), caption = NRVTypography::captionFontOpacity();

}  // namespace

// clang-format off
constexpr std::array<ColorPalette, 22> colorPalettes{{
    {"quembaBlue",
     tones({0xe8f0fe, 0xc6dafc, 0xa1c2fa, 0x7baaf7, 0x5e97f6, 0x4285f4, 0x3b78e7, 0x3367d6, 0x2a56c6, 0x1c3aa9,
            0x82b1ff, 0x448aff, 0x2979ff, 0x2962ff}),
     {white(1), black(0.69), white(0.88), white(1), white(0.92)}},
    {"quembaRed",
     tones({0xfbe9e7, 0xf4c7c3, 0xeda29b, 0xe67c73, 0xe06055, 0xdb4437, 0xd23f31, 0xc53929, 0xb93221, 0xa52714,
            0xff8a80, 0xff5252, 0xff1744, 0xd50000}),
     {white(1), black(0.71), white(0.97), white(1), white(0.90)}},
    {"quembaGreen",
     tones({0xe2f3eb, 0xb7e1cd, 0x87ceac, 0x57bb8a, 0x33ac71, 0x0f9d58, 0x0d904f, 0x0b8043, 0x097138, 0x055524,
            0xb9f6ca, 0x69f0ae, 0x00e676, 0x00c853}),
     {white(1), black(0.69), white(0.89), white(1), white(0.94)}},
    {"quembaYellow",
     tones({0xfef6e0, 0xfce8b2, 0xfada80, 0xf7cb4d, 0xf6bf26, 0xf4b400, 0xf2a600, 0xf09300, 0xee8100, 0xea6100,
            0xffde80, 0xffcd40, 0xffbc00, 0xff9e00}),
     {black(0.64), black(0.71)}},
    {"pink",
     tones({0xfce4ec, 0xf8bbd0, 0xf48fb1, 0xf06292, 0xec407a, 0xe91e63, 0xd81b60, 0xc2185b, 0xad1457, 0x880e4f,
            0xff80ab, 0xff4081, 0xf50057, 0xc51162}),
     {white(0.97), black(0.73)}},
    {"purple",
     tones({0xf3e5f5, 0xe1bee7, 0xce93d8, 0xba68c8, 0xab47bc, 0x9c27b0, 0x8e24aa, 0x7b1fa2, 0x6a1b9a, 0x4a148c,
            0xea80fc, 0xe040fb, 0xd500f9, 0xaa00ff}),
     {white(0.82), black(0.71)}},
    {"deepPurple",
     tones({0xede7f6, 0xd1c4e9, 0xb39ddb, 0x9575cd, 0x7e57c2, 0x673ab7, 0x5e35b1, 0x512da8, 0x4527a0, 0x311b92,
            0xb388ff, 0x7c4dff, 0x651fff, 0x6200ea}),
     {white(0.79), black(0.71)}},
    {"indigo",
     tones({0xe8eaf6, 0xc5cae9, 0x9fa8da, 0x7986cb, 0x5c6bc0, 0x3f51b5, 0x3949ab, 0x303f9f, 0x283593, 0x1a237e,
            0x8c9eff, 0x536dfe, 0x3d5afe, 0x304ffe}),
     {white(0.82), black(0.71)}},
    {"lightBlue",
     tones({0xe1f5fe, 0xb3e5fc, 0x81d4fa, 0x4fc3f7, 0x29b6f6, 0x03a9f4, 0x039be5, 0x0288d1, 0x0277bd, 0x01579b,
            0x80d8ff, 0x40c4ff, 0x00b0ff, 0x0091ea}),
     {white(0.84), black(0.71)}},
    {"cyan",
     tones({0xe0f7fa, 0xb2ebf2, 0x80deea, 0x4dd0e1, 0x26c6da, 0x00bcd4, 0x00acc1, 0x0097a7, 0x00838f, 0x006064,
            0x84ffff, 0x18ffff, 0x00e5ff, 0x00b8d4}),
     {white(0.87), black(0.71)}},
    {"teal",
     tones({0xe0f2f1, 0xb2dfdb, 0x80cbc4, 0x4db6ac, 0x26a69a, 0x009688, 0x00897b, 0x00796b, 0x00695c, 0x004d40,
            0xa7ffeb, 0x64ffda, 0x1de9b6, 0x00bfa5}),
     {white(0.97), black(0.71)}},
    {"lightGreen",
     tones({0xf1f8e9, 0xdcedc8, 0xc5e1a5, 0xaed581, 0x9ccc65, 0x8bc34a, 0x7cb342, 0x689f38, 0x558b2f, 0x33691e,
            0xccff90, 0xb2ff59, 0x76ff03, 0x64dd17}),
     {white(0.83), black(0.69), black(0.89), white(0.83), white(0.91)}},
    {"lime",
     tones({0xf9fbe7, 0xf0f4c3, 0xe6ee9c, 0xdce775, 0xd4e157, 0xcddc39, 0xc0ca33, 0xafb42b, 0x9e9d24, 0x827717,
            0xf4ff81, 0xeeff41, 0xc6ff00, 0xaeea00}),
     {black(0.71), black(0.71)}},
    {"yellow",
     tones({0xfffde7, 0xfff9c4, 0xfff59d, 0xfff176, 0xffee58, 0xffeb3b, 0xfdd835, 0xfbc02d, 0xf9a825, 0xf57f17,
            0xffff8d, 0xffff00, 0xffea00, 0xffd600}),
     {black(0.64), black(0.71)}},
    {"orange",
     tones({0xfff3e0, 0xffe0b2, 0xffcc80, 0xffb74d, 0xffa726, 0xff9800, 0xfb8c00, 0xf57c00, 0xef6c00, 0xe65100,
            0xffd180, 0xffab40, 0xff9100, 0xff6d00}),
     {black(0.80), black(0.71)}},
    {"deepOrange",
     tones({0xfbe9e7, 0xffccbc, 0xffab91, 0xff8a65, 0xff7043, 0xff5722, 0xf4511e, 0xe64a19, 0xd84315, 0xbf360c,
            0xff9e80, 0xff6e40, 0xff3d00, 0xdd2c00}),
     {white(0.96), black(0.71)}},
    {"brown",
     tones({0xefebe9, 0xd7ccc8, 0xbcaaa4, 0xa1887f, 0x8d6e63, 0x795548, 0x6d4c41, 0x5d4037, 0x4e342e, 0x3e2723}),
     {white(0.99), black(0.71)}},
    {"blueGrey",
     tones({0xeceff1, 0xcfd8dc, 0xb0bec5, 0x90a4ae, 0x78909c, 0x607d8b, 0x546e7a, 0x455a64, 0x37474f, 0x263238}),
     {white(0.92), black(0.71)}},
    {"grey",
     tones({0xfafafa, 0xf5f5f5, 0xeeeeee, 0xe0e0e0, 0xbdbdbd, 0x9e9e9e, 0x757575, 0x616161, 0x424242, 0x212121}),
     {black(body), black(0.71), {}, {}, {}, white(body)}},
    {"white", onlyOne({1, 1, 1, 1}), {.text = black(body), .light = black(caption)}},
    {"black", onlyOne({0, 0, 0, 1}), {.text = white(body), .light = white(caption)}},
    {"clear", onlyOne({0, 0, 0, 0}), {.text = black(0), .light = black(0)}},
}};
// clang-format on

}  // namespace dulm
