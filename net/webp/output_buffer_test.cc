/*
 * Tests how output buffers are allocated, checked and flipped, and how decoder options become the
 * crop window and scaled size of a RowIo. Expected sizes are worked out by hand from small
 * pictures, with odd sides where rounding matters. No picture is decoded here.
 */
#include "net/webp/output_buffer.h"

#include <gtest/gtest.h>

#include "net/webp/row_io.h"

namespace net::webp {
namespace {

using enum DecodeStatus;

TEST(OutputBuffer, Allocates) {
    OutputBuffer rgb;
    ASSERT_EQ(AllocateOutputBuffer(3, 2, nullptr, rgb), kOk);
    EXPECT_EQ(rgb.rgba.stride, 9);
    EXPECT_EQ(rgb.rgba.size, 18u);

    OutputBuffer yuva;
    yuva.color_mode = kModeYuva;
    ASSERT_EQ(AllocateOutputBuffer(3, 2, nullptr, yuva), kOk);
    // From the start of luma to the end of alpha is the whole block, so this also shows that the
    // planes lie in order without gaps.
    EXPECT_EQ(yuva.a.pixels + yuva.a.size - yuva.y.pixels, 6 + 2 * 2 + 6);

    OutputBuffer huge;
    huge.color_mode = kModeRgba;
    // The stride of 2^30 still fits 32 bits, so it is the total of 2^58 bytes that fails. Below,
    // the stride itself is 2^32 and is refused before anything is allocated.
    EXPECT_EQ(AllocateOutputBuffer(1 << 28, 1 << 28, nullptr, huge), kNoMemory);
    EXPECT_EQ(AllocateOutputBuffer(1 << 30, 1, nullptr, huge), kBadArgument);
}

TEST(OutputBuffer, ChecksMemoryOfTheCaller) {
    uint8_t memory[100];
    OutputBuffer buffer;
    buffer.caller_memory = true;
    // Just enough: one stride of 10 and a last row of 9 bytes. One byte less must fail.
    buffer.rgba = {memory, 10, 19};
    EXPECT_EQ(AllocateOutputBuffer(3, 2, nullptr, buffer), kOk);
    buffer.rgba.size = 18;
    EXPECT_EQ(AllocateOutputBuffer(3, 2, nullptr, buffer), kBadArgument);
    // Plenty of bytes, but a stride of 8 would make rows of 9 overlap.
    buffer.rgba = {memory, 8, 100};
    EXPECT_EQ(AllocateOutputBuffer(3, 2, nullptr, buffer), kBadArgument);
}

TEST(OutputBuffer, Flips) {
    OutputBuffer buffer;
    buffer.color_mode = kModeYuva;
    ASSERT_EQ(AllocateOutputBuffer(4, 5, nullptr, buffer), kOk);
    const OutputBuffer* const same = &buffer;
    uint8_t* const y = same->y.pixels;
    uint8_t* const u = same->u.pixels;
    FlipOutputBuffer(buffer);
    EXPECT_EQ(buffer.y.Row(4), y);
    EXPECT_EQ(buffer.u.Row(2), u);
    EXPECT_EQ(CheckOutputBuffer(buffer), kOk);
    FlipOutputBuffer(buffer);
    EXPECT_EQ(buffer.y.pixels, y);
    EXPECT_EQ(buffer.y.stride, 4);
}

TEST(RowIo, AppliesOptions) {
    DecoderOptions options;
    options.crop_on = true;
    options.crop_x0 = 3;
    options.crop_y0 = 5;
    options.crop_w = options.crop_h = 100;
    RowIo io{200, 200};
    ASSERT_TRUE(ApplyOptionsToIo(&options, io, kModeYuv));
    // A YUV source starts at 2 and 4 in place of 3 and 5, and the end moves along: 4 + 100 = 104.
    EXPECT_EQ(std::pair(io.crop_x0, io.crop_y1), std::pair(2, 104));
    ASSERT_TRUE(ApplyOptionsToIo(&options, io, kModeBgra));
    EXPECT_EQ(std::pair(io.crop_x0, io.crop_y1), std::pair(3, 105));
    // 101 + 100 is one beyond the width of 200.
    options.crop_x0 = 101;
    EXPECT_FALSE(ApplyOptionsToIo(&options, io, kModeBgra));
    options.crop_x0 = INT32_MAX;
    EXPECT_FALSE(ApplyOptionsToIo(&options, io, kModeBgra));

    options = {};
    options.scale_on = true;
    // The limit is three quarters of 200, which is 150. out_h stays 0 and follows from the width.
    for (const auto& [size, skips] : {std::pair(100, true), {180, false}}) {
        options.out_w = size;
        ASSERT_TRUE(ApplyOptionsToIo(&options, io, kModeYuv));
        EXPECT_EQ(io.out_h, size);
        EXPECT_EQ(io.skip_loop_filter, skips);
    }
}

}  // namespace
}  // namespace net::webp
