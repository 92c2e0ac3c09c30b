/*
 * Random pictures go through a lossless writer and back through the decoder, and must return pixel
 * for pixel. Each seed makes its own generator, so a seed printed on failure rebuilds the same
 * case. One test feeds the decoder directly in growing pieces, the others go through
 * DecodePicture. Corrupt streams are put together bit by bit from named fields instead, as the
 * writer is not used to make them.
 */
#include "net/webp/vp8l_decoder.h"

#include <gtest/gtest.h>

#include <numeric>

#include "net/webp/decode.h"
#include "net/webp/testing/lossless_writer.h"

namespace net::webp {
namespace {

using enum DecodeStatus;

// The result only points into the string, which must outlive it. A temporary passed within a
// single call expression lasts long enough.
std::span<const uint8_t> BytesOf(const std::string& text) { return {reinterpret_cast<const uint8_t*>(text.data()), text.size()}; }

// Repeats, gradients and noise, in few colors or many.
Picture RandomPicture(std::mt19937& random) {
    // Sizes run from 1 to 70 and from 1 to 60, so single rows and columns occur too. Initializers
    // in braces are evaluated from left to right, which keeps the picture of a seed the same
    // everywhere.
    Picture picture{1 + int(random() % 70), 1 + int(random() % 60), {}};
    // The remainder is taken before the shift, so the palette has between 1 and 512 colors, a
    // power of two.
    std::vector<uint32_t> palette(size_t(1) << random() % 10);
    // About half of the colors keep a random alpha, the others are opaque.
    for (uint32_t& color : palette) color = random() % 2 ? uint32_t(random()) : uint32_t(random()) | 0xff000000;
    const uint32_t noise = 1 + random() % 8;
    for (int y = 0; y < picture.height; ++y) {
        // Blocks are seven columns wide and five rows high. With a noise of 1 the random term is 0
        // and they stay plain: at x = 15, y = 12 the index is 2 * 3 + 2 = 8, which wraps to 0 in a
        // palette of four.
        for (int x = 0; x < picture.width; ++x) picture.pixels.push_back(palette[(x / 7 * 3 + y / 5 + random() % noise) % palette.size()]);
    }
    return picture;
}

LosslessWriterOptions RandomOptions(std::mt19937& random) {
    LosslessWriterOptions options;
    options.transforms = {LosslessTransform::kPredictor, LosslessTransform::kCrossColor, LosslessTransform::kSubtractGreen,
                          LosslessTransform::kColorIndexing};
    // Shuffling before cutting gives any number of transforms from none to four, in any order,
    // without having one twice, which a stream may not.
    std::shuffle(options.transforms.begin(), options.transforms.end(), random);
    options.transforms.resize(random() % 5);
    options.tile_bits = 2 + int(random() % 4);
    // Half of the streams have no color cache, the others one of 1 to 11 bits. A cache of 12 bits
    // is among the corrupt streams below.
    options.cache_bits = random() % 2 ? 0 : 1 + int(random() % 11);
    options.copies = random() % 4;
    options.group_count = random() % 2 ? 1 : 1 + int(random() % 6);
    return options;
}

// Copies row by row, so it doesn't matter whether the rows of the buffer touch. It needs output of
// four bytes per pixel; with kModeBgra on a little-endian machine these read back as the ARGB
// words of a Picture.
std::vector<uint32_t> Pixels(const DecoderConfig& config) {
    std::vector<uint32_t> pixels(size_t(config.output.width) * config.output.height);
    for (int y = 0; y < config.output.height; ++y)
        std::memcpy(&pixels[size_t(y) * config.output.width], config.output.rgba.Row(y), config.output.width * 4);
    return pixels;
}

TEST(Vp8lDecoder, GivesBackEveryPixel) {
    for (int seed = 0; seed < 600; ++seed) {
        std::mt19937 random(seed);
        const Picture picture = RandomPicture(random);
        const std::string stream = WriteLossless(picture, RandomOptions(random), random);
        DecoderConfig config;
        config.output.color_mode = kModeBgra;
        // Odd seeds hand over the bare stream and even ones the same data in a RIFF container;
        // DecodePicture has to recognize both.
        ASSERT_EQ(DecodePicture(BytesOf(seed % 2 ? stream : WrapInRiff(stream)), config), kOk) << seed;
        ASSERT_EQ(config.features.width, picture.width);
        ASSERT_EQ(config.features.height, picture.height);
        ASSERT_TRUE(Pixels(config) == picture.pixels) << seed;
    }
}

// The data grows a few bytes at a time, and lies elsewhere each time.
TEST(Vp8lDecoder, GoesOnWhereDataEnded) {
    for (int seed = 0; seed < 100; ++seed) {
        std::mt19937 random(seed);
        const Picture picture = RandomPicture(random);
        const std::string stream = WriteLossless(picture, RandomOptions(random), random);
        DecoderConfig config;
        config.output.color_mode = kModeBgra;
        // The parameters point at the output from the start, though its memory is allocated only
        // once the header has told the size. So config must stay where it is.
        DecodeParams params{&config.output};
        Vp8lDecoder decoder;
        RowIo io;
        bool has_header = false;
        DecodeStatus status = kPaused;
        int last_y = 0;
        for (size_t size = 0; status == kPaused && size < stream.size();) {
            // Adds 1 to 40 bytes, cut off at the end of the stream, so that every round brings
            // something new and the loop ends.
            size = std::min(stream.size(), size + 1 + random() % 40);
            // This copy dies at the end of the round. The decoder is given the new address before
            // it reads on, and must not depend on pointers into the previous piece.
            const std::string piece = stream.substr(0, size);
            decoder.SetBuffer(BytesOf(piece), size == stream.size());
            if (!has_header) {
                // Any status but kOk counts as a header that is still incomplete, and the next
                // round asks again with more data. After it succeeds it isn't asked for again.
                has_header = decoder.DecodeLosslessHeader(io) == kOk;
                if (has_header) { ASSERT_EQ(AllocateOutputBuffer(io.width, io.height, nullptr, config.output), kOk); }
            }
            if (has_header) status = decoder.DecodeLosslessImage(params);
            // The count of finished rows may stand still in a round but must not go back.
            ASSERT_GE(params.last_y, last_y);
            last_y = params.last_y;
        }
        ASSERT_EQ(status, kOk) << seed;
        ASSERT_EQ(last_y, picture.height);
        ASSERT_TRUE(Pixels(config) == picture.pixels) << seed;
    }
}

TEST(Vp8lDecoder, TellsWhenAFileIsCutShort) {
    std::mt19937 random(3);
    const std::string file = WrapInRiff(WriteLossless(RandomPicture(random), {}, random));
    // Starts with no data at all. The longest piece still lacks at least three bytes, as a RIFF
    // chunk of odd size ends in a padding byte that no pixel depends on.
    for (size_t size = 0; size + 2 < file.size(); size += 7) {
        DecoderConfig config;
        EXPECT_EQ(DecodePicture(BytesOf(file).first(size), config), kNeedMoreData) << size;
    }
}

TEST(Vp8lDecoder, CutsScalesAndFlips) {
    std::mt19937 random(5);
    Picture picture{40, 30, {}};
    for (int i = 0; i < 40 * 30; ++i) picture.pixels.push_back(0xff000000 | uint32_t(random()));
    const std::string stream = WriteLossless(picture, {{LosslessTransform::kPredictor}}, random);

    DecoderConfig config;
    config.output.color_mode = kModeBgra;
    config.options.crop_on = true;
    config.options.crop_x0 = 3;
    config.options.crop_y0 = 5;
    config.options.crop_w = 20;
    config.options.crop_h = 18;
    config.options.flip = true;
    ASSERT_EQ(DecodePicture(BytesOf(stream), config), kOk);
    for (int y = 0; y < 18; ++y) {
        // The crop is taken first and then turned upside down: its top row, row 5 of the picture,
        // ends up as output row 17. The odd offsets 3 and 5 must be kept exactly and not be
        // rounded to even ones.
        for (int x = 0; x < 20; ++x) ASSERT_EQ(Pixels(config)[size_t(17 - y) * 20 + x], picture.At(3 + x, 5 + y));
    }

    // Half the size: each pixel is the mean of four.
    config = {};
    config.output.color_mode = kModeBgra;
    config.options.scale_on = true;
    // Only the width is given, and the height follows from the proportions: 30 * 20 / 40 = 15.
    config.options.out_w = 20;
    ASSERT_EQ(DecodePicture(BytesOf(stream), config), kOk);
    ASSERT_EQ(config.output.height, 15);
    for (int y = 0; y < 15; ++y) {
        for (int x = 0; x < 20; ++x) {
            for (int shift = 0; shift < 32; shift += 8) {
                int sum = 0;
                // The four values of i visit the columns by i % 2 and the rows by i / 2. The shift
                // binds tighter than the mask, so one channel is summed at a time.
                for (int i = 0; i < 4; ++i) sum += picture.At(2 * x + i % 2, 2 * y + i / 2) >> shift & 255;
                // A mean that ends in one half may be rounded either way: for a sum of 10, both 2
                // and 3 lie within 0.51 of 2.5.
                ASSERT_NEAR(int(Pixels(config)[size_t(y) * 20 + x] >> shift & 255), sum / 4.0, 0.51);
            }
        }
    }

    config = {};
    config.options.crop_on = true;
    // Columns 30 to 40 are asked for, but the last column is 39. One column too many is enough for
    // a refusal.
    config.options.crop_x0 = 30;
    config.options.crop_w = 11;
    config.options.crop_h = 1;
    EXPECT_EQ(DecodePicture(BytesOf(stream), config), kBadArgument);
}

TEST(Vp8lDecoder, ConvertsToYuv) {
    std::mt19937 random(5);
    // Black, white and, half transparent, red and blue; the odd last column stands for itself.
    const Picture picture{3, 2, {0xff000000, 0xff000000, 0x80ff0000, 0xffffffff, 0xffffffff, 0x80ff0000}};
    DecoderConfig config;
    config.output.color_mode = kModeYuva;
    ASSERT_EQ(DecodePicture(BytesOf(WriteLossless(picture, {}, random)), config), kOk);
    const OutputBuffer& output = config.output;
    // Six samples are read in one go, so the two rows of three must lie directly behind each
    // other. Half transparent red gives 82, just as opaque red would: colors aren't multiplied by
    // alpha.
    EXPECT_EQ(std::vector<uint8_t>(output.y.pixels, output.y.pixels + 6), (std::vector<uint8_t>{16, 16, 82, 235, 235, 82}));
    // The first sample averages two black and two white pixels to a neutral 128, the second is red
    // alone.
    EXPECT_EQ(std::vector<uint8_t>(output.u.pixels, output.u.pixels + 2), (std::vector<uint8_t>{128, 90}));
    EXPECT_EQ(std::vector<uint8_t>(output.v.pixels, output.v.pixels + 2), (std::vector<uint8_t>{128, 240}));
    EXPECT_EQ(std::vector<uint8_t>(output.a.pixels, output.a.pixels + 6), (std::vector<uint8_t>{255, 255, 128, 255, 255, 128}));
}

// Values and how many bits each takes.
using Fields = std::vector<std::pair<uint32_t, int>>;
const Fields kNoTransforms = {{0, 1}}, kNoCache = {{0, 1}}, kOneGroup = {{0, 1}};
const Fields kOnlyZero = {{1, 1}, {0, 1}, {0, 1}, {0, 1}};  // the code of an alphabet of which only 0 is used
const Fields kSubtractGreen = {{1, 1}, {2, 2}};
// Only symbol 256 is used, which copies one pixel: 138 and 118 times no length, length 1, 23 times none.
const Fields kOnlyCopies = {{0, 1}, {0, 4},   {0, 3}, {1, 3},   {0, 3}, {1, 3}, {0, 1},
                            {1, 1}, {127, 7}, {1, 1}, {107, 7}, {0, 1}, {1, 1}, {12, 7}};

TEST(Vp8lDecoder, RefusesCorruptStreams) {
    // Parts stand in stream order: transforms, the bit that ends them, the color cache, the groups
    // and five prefix codes. The good case shows that the shared parts are valid, so a refusal
    // comes from what differs.
    const struct {
        const char* name;
        std::vector<Fields> parts;
        DecodeStatus status;
    } cases[] = {
        {"good", {kSubtractGreen, kNoTransforms, kNoCache, kOneGroup, kOnlyZero, kOnlyZero, kOnlyZero, kOnlyZero, kOnlyZero}, kOk},
        {"a transform twice",
         {kSubtractGreen, kSubtractGreen, kNoTransforms, kNoCache, kOneGroup, kOnlyZero, kOnlyZero, kOnlyZero, kOnlyZero, kOnlyZero},
         kCorruptData},
        {"a cache of 2^12",
         {kNoTransforms, {{1, 1}, {12, 4}}, kOneGroup, kOnlyZero, kOnlyZero, kOnlyZero, kOnlyZero, kOnlyZero},
         kCorruptData},
        {"a copy from before the first pixel",
         {kNoTransforms, kNoCache, kOneGroup, kOnlyCopies, kOnlyZero, kOnlyZero, kOnlyZero, kOnlyZero},
         kCorruptData},
    };
    for (const auto& test : cases) {
        BitWriter writer;
        // The signature byte, then width and height, each stored less one, which makes 2 x 2
        // pixels, and four bits of zero for the alpha hint and the version.
        for (const auto& [value, bits] : Fields{{0x2f, 8}, {1, 14}, {1, 14}, {0, 4}}) writer.Put(value, bits);
        for (const Fields& part : test.parts) {
            for (const auto& [value, bits] : part) writer.Put(value, bits);
        }
        // Zeros behind the fields keep the decoder from running out of data, which would be
        // reported as kNeedMoreData and hide the status under test.
        writer.bytes.resize(writer.bytes.size() + 20);
        DecoderConfig config;
        EXPECT_EQ(DecodePicture(BytesOf(writer.bytes), config), test.status) << test.name;
    }
}

}  // namespace
}  // namespace net::webp
