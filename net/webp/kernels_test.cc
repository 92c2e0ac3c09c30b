/*
 * Compares the decoder's kernels with results worked out by hand or by plain arithmetic.
 * Conversions, alpha and palettes use tiny inputs beside their expected bytes, while the alpha
 * filters go through a round trip: the test filters, the kernel undoes it. The rescaler tests feed
 * one input row at a time and drain the finished output rows before the next. No test depends on
 * another.
 */
#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "net/webp/alpha_kernels.h"
#include "net/webp/lossless_kernels.h"
#include "net/webp/prefix_table.h"
#include "net/webp/rescaler.h"

namespace net::webp {
namespace {

using Bytes = std::vector<uint8_t>;

// The first pixel has four different channels, so a swapped byte shows. In 4444, red 0x40 and
// green 0x20 share the byte 0x42; premultiplied by alpha 0x80, red becomes 0x20.
TEST(Kernels, ConvertPixels) {
    const uint32_t pixels[] = {0x80402010, 0xffffff00};
    const struct {
        OutputColorMode mode;
        Bytes bytes;
    } cases[] = {
        {kModeRgb, {0x40, 0x20, 0x10, 0xff, 0xff, 0}},
        {kModeRgba, {0x40, 0x20, 0x10, 0x80, 0xff, 0xff, 0, 0xff}},
        {kModeBgr, {0x10, 0x20, 0x40, 0, 0xff, 0xff}},
        {kModeBgra, {0x10, 0x20, 0x40, 0x80, 0, 0xff, 0xff, 0xff}},
        {kModeArgb, {0x80, 0x40, 0x20, 0x10, 0xff, 0xff, 0xff, 0}},
        {kModeRgba4444, {0x42, 0x18, 0xff, 0x0f}},
        {kModeRgb565, {0x41, 0x02, 0xff, 0xe0}},
        {kModeRgbaPremultiplied, {0x20, 0x10, 0x08, 0x80, 0xff, 0xff, 0, 0xff}},
        {kModeBgraPremultiplied, {0x08, 0x10, 0x20, 0x80, 0, 0xff, 0xff, 0xff}},
        {kModeArgbPremultiplied, {0x80, 0x20, 0x10, 0x08, 0xff, 0xff, 0xff, 0}},
        {kModeRgba4444Premultiplied, {0x21, 0x08, 0xff, 0x0f}},
    };
    for (const auto& test : cases) {
        Bytes bytes(test.bytes.size());
        ConvertArgbPixels(pixels, 2, test.mode, bytes.data());
        EXPECT_EQ(bytes, test.bytes) << test.mode;
    }
}

TEST(Kernels, MultiplyByAlphaAndBack) {
    for (uint32_t alpha = 0; alpha < 256; ++alpha) {
        for (uint32_t color = 0; color < 256; ++color) {
            uint32_t pixel = alpha << 24 | color << 16 | color;
            MultiplyArgbRow(&pixel, 1, false);
            ASSERT_NEAR(pixel & 255, color * alpha / 255.0, 0.51);
            uint8_t byte = uint8_t(color);
            const uint8_t alpha_byte = uint8_t(alpha);
            MultiplyByteRow(&byte, &alpha_byte, 1, false);
            ASSERT_EQ(byte, pixel & 255);
            MultiplyArgbRow(&pixel, 1, true);
            // Low alpha loses too much to come back: at 1 a color has become 0 or 1. At 128, color
            // 100 becomes 50, and 50 * 255 / 128 is 99.6, within 1 of the start.
            if (alpha >= 128) { ASSERT_NEAR(pixel & 255, color, 1); }
            ASSERT_EQ(pixel >> 24, alpha);
        }
    }
}

// The return values have opposite senses: SpreadAlpha is true here when some alpha is below 255,
// GatherAlpha when all are 255. The 254 in the first row decides both. Offset 3 is the alpha byte
// of the first pixel, and the filler 7 shows that the color bytes are left alone.
TEST(Kernels, MoveAlphaBetweenPlanesAndPixels) {
    const Bytes alpha{255, 254, 255, 255};
    Bytes pixels(16, 7), gathered(4);
    EXPECT_TRUE(SpreadAlpha(alpha.data(), 2, 2, 2, pixels.data() + 3, 8));
    EXPECT_FALSE(SpreadAlpha(alpha.data() + 2, 2, 2, 1, pixels.data() + 11, 8));
    EXPECT_EQ(pixels, (Bytes{7, 7, 7, 255, 7, 7, 7, 254, 7, 7, 7, 255, 7, 7, 7, 255}));
    EXPECT_FALSE(GatherAlpha(pixels.data() + 3, 8, 2, 2, gathered.data(), 2));
    EXPECT_EQ(gathered, alpha);
    EXPECT_TRUE(GatherAlpha(pixels.data() + 11, 8, 2, 1, gathered.data(), 2));
}

TEST(Kernels, ExpandPalettesOfAlpha) {
    LosslessTransform transform{LosslessTransform::kColorIndexing, 2, 5, 2, {0xff001122, 0xff003344, 0xff005566, 0}};
    // Two bits to an index, the lowest first, so the first byte gives 0, 1, 2, 3. Each row of 5
    // starts on a new byte and leaves three indices of its second unused.
    const Bytes packed{0b11'10'01'00, 2, 0b00'01'10'11, 1};
    Bytes alpha(10);
    ExpandColorIndexAlpha(transform, 2, packed.data(), alpha.data());
    EXPECT_EQ(alpha, (Bytes{0x11, 0x33, 0x55, 0, 0x55, 0, 0x55, 0x33, 0x11, 0x33}));
}

TEST(Kernels, UndoFiltersOfAlphaPlanes) {
    constexpr int kWidth = 9, kHeight = 7;
    std::mt19937 random(1);
    Bytes plane(kWidth * kHeight);
    for (uint8_t& alpha : plane) alpha = uint8_t(random());
    for (int filter = 1; filter <= 3; ++filter) {
        Bytes filtered = plane;
        for (int y = 0; y < kHeight; ++y) {
            for (int x = 0; x < kWidth; ++x) {
                const uint8_t* at = &plane[y * kWidth + x];
                // Predictions come from the unfiltered plane, because the kernel will have
                // restored those neighbours by the time it needs them.
                int prediction = 0;
                if (y == 0)
                    prediction = x ? at[-1] : 0;
                else if (x == 0 || filter == 2)
                    prediction = at[-kWidth];
                else if (filter == 1)
                    prediction = at[-1];
                else
                    prediction = std::clamp(at[-1] + at[-kWidth] - at[-kWidth - 1], 0, 255);
                // The difference wraps: 10 predicted as 20 is stored as 246, and 246 + 20 is 10
                // again modulo 256.
                filtered[y * kWidth + x] = uint8_t(*at - prediction);
            }
        }
        PlaneUnfilters[filter](kWidth, kWidth, 0, 3, filtered.data());
        // Row 3 is restored from row 2, so this call must follow the first and is given the plane
        // from its start.
        PlaneUnfilters[filter](kWidth, kWidth, 3, kHeight - 3, filtered.data());
        EXPECT_EQ(filtered, plane) << filter;
    }
}

// An even color stays what it is, whatever the sizes; the smallest and the largest are the ones that go wrong.
TEST(Rescaler, KeepsAnEvenColor) {
    const int sizes[] = {1, 2, 3, 7, 100, 5000};
    for (const int in_width : sizes) {
        for (const int in_height : sizes) {
            const Bytes row(in_width, 200);
            for (const int out_width : sizes) {
                for (const int out_height : sizes) {
                    const bool is_large = in_width * in_height > 10000 || out_width * out_height > 10000;
                    // Large inputs run only when reduced to a single pixel, which sums up the
                    // whole picture. 100x100 does not count as large yet.
                    if (is_large && out_width * out_height > 1) continue;
                    Rescaler rescaler(in_width, in_height, out_width, out_height, 1);
                    int rows = 0;
                    Bytes out(out_width);
                    for (int y = 0; y < in_height; ++y) {
                        rescaler.ImportRescalerRow(row.data());
                        for (; rescaler.HasPendingOutput(); ++rows) {
                            rescaler.ExportRescalerRow(out.data());
                            const auto [least, most] = std::minmax_element(out.begin(), out.end());
                            ASSERT_NEAR(*least, 200, 1) << in_width << "x" << in_height << " to " << out_width << "x" << out_height;
                            ASSERT_NEAR(*most, 200, 1) << in_width << "x" << in_height << " to " << out_width << "x" << out_height;
                        }
                    }
                    ASSERT_EQ(rows, out_height);
                }
            }
        }
    }
}

TEST(Rescaler, WhiteStaysWhite) {
    // Rounding that goes beyond 255, and sums so large that their factor has few bits.
    const std::array<int, 4> cases[] = {{1, 8, 1, 7}, {1, 10, 2, 9}, {2, 1000, 42'530, 1}};
    for (const auto& [in_width, in_height, out_width, out_height] : cases) {
        Rescaler rescaler(in_width, in_height, out_width, out_height, 1);
        Bytes out(out_width);
        for (int y = 0; y < in_height; ++y) {
            rescaler.ImportRescalerRow(Bytes(in_width, 255).data());
            while (rescaler.HasPendingOutput()) {
                rescaler.ExportRescalerRow(out.data());
                // A sum rounded past 255 and cut to a byte would come out near 0, which this lower
                // bound catches.
                EXPECT_GE(*std::min_element(out.begin(), out.end()), 254) << in_height;
            }
        }
    }
}

TEST(Rescaler, Interpolates) {
    // Corners map to corners: 5 columns over 2 go up in quarters, 0 to 100 by 25, and the middle
    // one of 3 rows is the mean of the outer two.
    Rescaler rescaler(2, 2, 5, 3, 1);
    Bytes out(5), all;
    for (const Bytes& row : {Bytes{0, 100}, Bytes{100, 200}}) {
        rescaler.ImportRescalerRow(row.data());
        while (rescaler.HasPendingOutput()) {
            rescaler.ExportRescalerRow(out.data());
            all.insert(all.end(), out.begin(), out.end());
        }
    }
    EXPECT_EQ(all, (Bytes{0, 25, 50, 75, 100, 50, 75, 100, 125, 150, 100, 125, 150, 175, 200}));
}

TEST(Rescaler, CompletesSizes) {
    int32_t width = 0, height = 100;
    // A zero asks for the side that keeps the proportions: 300 * 100 / 200 = 150. Below, the
    // height would be 1/300 of a row, which is refused.
    EXPECT_TRUE(GetScaledDimensions(300, 200, width, height));
    EXPECT_EQ(width, 150);
    width = 1, height = 0;
    EXPECT_FALSE(GetScaledDimensions(300, 1, width, height));
}

// A code is complete when its 2^-length add up to 1: {1, 2} stops at 3/4 and {1, 1, 1} goes to
// 3/2. A lone symbol is accepted although its length is 5. The last case has two codes of 9 bits,
// one more than the root takes, so 2 entries follow the 256.
TEST(PrefixTable, TakesOnlyCompleteCodes) {
    const struct {
        std::vector<uint8_t> lengths;
        size_t entries;
    } cases[] = {
        {{1, 1}, 256},  {{0, 5, 0}, 256}, {{}, 0},      {{0, 0}, 0},
        {{1, 1, 1}, 0}, {{1, 2}, 0},      {{16, 1}, 0}, {{1, 2, 3, 4, 5, 6, 7, 8, 9, 9}, 258},
    };
    for (const auto& test : cases) {
        std::vector<TableEntry> table;
        EXPECT_EQ(BuildPrefixTable(table, kPrefixRootBits, test.lengths), test.entries);
        EXPECT_EQ(table.size(), test.entries);
    }
}

}  // namespace
}  // namespace net::webp
