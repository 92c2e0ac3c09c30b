/*
 * Feeds files to the decoder in pieces and expects the same answer and pixels as from the file in
 * one go. InPieces does the feeding; the helpers below it write lossless streams bit by bit. Three
 * of the tests use single bytes on files made so that repeated work would show as running time,
 * and the last compares flipped output with upright.
 */
#include "net/webp/incremental_decoder.h"

#include <gtest/gtest.h>

#include "net/webp/testing/lossless_writer.h"
#include "net/webp/testing/lossy_writer.h"

namespace net::webp {
namespace {

using enum DecodeStatus;

/// The last answer, and the pixels if they are complete.
std::pair<DecodeStatus, std::string> InPieces(const std::string& file, size_t piece_size) {
    OutputBuffer output{.color_mode = kModeRgba};
    IncrementalDecoder decoder(output);
    DecodeStatus status = kPaused;
    // Stops at the first answer other than kPaused; the last piece may be shorter.
    for (size_t at = 0; status == kPaused && at < file.size(); at += piece_size)
        status = decoder.AppendToDecoder({reinterpret_cast<const uint8_t*>(file.data()) + at, std::min(piece_size, file.size() - at)});
    return {status, status == kOk ? std::string(output.rgba.pixels, output.rgba.pixels + output.rgba.size) : ""};
}

/// Five lossless codes that need no bits, but for green if `with_green`: then one bit a pixel.
void PutTinyCodes(BitWriter& writer, bool with_green = false) {
    // From the lowest bit: a simple code, two symbols, the first written in one bit and the second
    // in eight. They are 0 and 1, so each takes one bit. The 0b0001 below is a simple code with
    // the single symbol 0, which takes none.
    if (with_green) writer.Put(0b0011 | 1 << 4, 12);
    for (int code = with_green; code < 5; ++code) writer.Put(0b0001, 4);
}

BitWriter LosslessOfSize(int width, int height) {
    BitWriter writer;
    writer.Put(0x2f, 8);
    writer.Put(width - 1, 14);
    writer.Put(height - 1, 14);
    // One bit for alpha and three for the version, all zero, complete the five bytes of the
    // header.
    writer.Put(0, 4);
    return writer;
}

// The next three take minutes or hours when each byte makes the decoder begin again.

TEST(IncrementalDecoder, PassesEachChunkOnce) {
    std::mt19937 random(1);
    const std::string plain = WrapLossyInRiff(WriteLossy({}, random), '\0' + std::string(256, 'x'));
    // From the WEBP tag up to the image, without the old RIFF size: RiffChunk writes a new one
    // that counts the added chunks.
    std::string chunks = plain.substr(8, plain.find("VP8 ") - 8);
    // Empty chunks are 8 bytes each, 480,000 in all. Walking them anew for every byte would come
    // to some 14 billion visits.
    for (int i = 0; i < 60'000; ++i) chunks += RiffChunk("JUNK", "");
    EXPECT_EQ(InPieces(RiffChunk("RIFF", chunks + plain.substr(plain.find("VP8 "))), 1), InPieces(plain, plain.size()));
}

TEST(IncrementalDecoder, TriesALosslessHeaderOnlyAFewTimes) {
    // The predictors form a picture of 512 x 512 whose codes need no bits, so a few bytes make
    // every try at the header expensive. The error behind them looks like an early end until the
    // whole chunk is there, so the decoder must keep the tries to eight or nine.
    BitWriter writer = LosslessOfSize(2048, 2048);
    writer.Put(1, 1 + 2 + 3 + 1);  // predictors for blocks of 4 x 4, without a cache
    PutTinyCodes(writer);
    writer.Put(1, 1 + 2);  // a second time, which is wrong
    EXPECT_EQ(InPieces(WrapInRiff(writer.bytes + std::string(500'000, '\0')), 1).first, kCorruptData);
}

TEST(IncrementalDecoder, GoesOnWithinALosslessRow) {
    // At one bit a pixel a row takes 2048 bytes, so nearly every piece ends in the middle of one.
    constexpr int kWidth = 16384, kHeight = 128;
    BitWriter writer = LosslessOfSize(kWidth, kHeight);
    writer.Put(0, 3);  // no transform, no cache, one group of codes
    PutTinyCodes(writer, true);
    const std::string file = WrapInRiff(writer.bytes + std::string(kWidth * kHeight / 8, 'x'));
    const auto whole = InPieces(file, file.size());
    ASSERT_EQ(whole.first, kOk);
    // Not EXPECT_EQ, which would print 8 MiB of pixels on failure.
    EXPECT_TRUE(InPieces(file, 1) == whole);
}

TEST(IncrementalDecoder, FlipsEveryPlaneOfALossyPicture) {
    std::mt19937 random(1);
    // The zero byte in front announces alpha that is neither compressed nor filtered: one byte a
    // pixel follows.
    std::string alpha(1, '\0');
    for (int i = 0; i < 21 * 35; ++i) alpha += char(random());
    const std::string file = WrapLossyInRiff(WriteLossy({.width = 21, .height = 35}, random), alpha);
    // One mode with interleaved pixels and one with separate planes, so that each plane below is
    // filled by one of them.
    for (const OutputColorMode mode : {kModeRgbaPremultiplied, kModeYuva}) {
        OutputBuffer outputs[2] = {{.color_mode = mode}, {.color_mode = mode}};
        for (const bool flip : {false, true}) {
            const DecoderOptions options{.flip = flip};
            IncrementalDecoder decoder(outputs[flip], &options);
            ASSERT_EQ(decoder.AppendToDecoder({reinterpret_cast<const uint8_t*>(file.data()), file.size()}), kOk);
        }
        for (const auto plane : {&OutputBuffer::rgba, &OutputBuffer::y, &OutputBuffer::u, &OutputBuffer::v, &OutputBuffer::a}) {
            const Plane &upright = outputs[0].*plane, &flipped = outputs[1].*plane;
            ASSERT_EQ(flipped.stride, upright.stride);
            // Planes the mode doesn't use have no pixels and are passed over. The others give
            // their own number of rows, as chroma has fewer than luma.
            const int rows = upright.pixels ? int(upright.size / upright.stride) : 0;
            for (int y = 0; y < rows; ++y) ASSERT_TRUE(std::equal(upright.Row(y), upright.Row(y + 1), flipped.Row(rows - 1 - y))) << y;
        }
    }
}

}  // namespace
}  // namespace net::webp
