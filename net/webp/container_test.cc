/*
 * Puts small WebP files together from strings and checks what ReadImageFeatures and
 * ParseHeadersForDecoding say of them. Number, Chunk, File and Extended build the container from
 * the inside out, around two streams that have a valid header and filler behind it. One table
 * holds good, cut and damaged files with the answers expected.
 */
#include "net/webp/container.h"

#include <gtest/gtest.h>

#include <string>

namespace net::webp {
namespace {

using enum DecodeStatus;
using namespace std::string_literals;

// Lowest byte first; the conversion to char drops the higher bits.
std::string Number(uint64_t value, int bytes) {
    std::string text;
    for (int i = 0; i < bytes; ++i) text += char(value >> 8 * i);
    return text;
}
// The size is that of the payload without its padding: "abc" announces 3 and is followed by one
// zero byte.
std::string Chunk(const std::string& tag, const std::string& payload) {
    return tag + Number(payload.size(), 4) + payload + std::string(payload.size() % 2, '\0');
}
// The 4 is for the WEBP tag, which the size includes.
std::string File(const std::string& chunks) { return "RIFF" + Number(4 + chunks.size(), 4) + "WEBP" + chunks; }
// Flags, three reserved bytes and two sizes less one make the 10 bytes the parser insists on.
// Without the s suffix, the literal would end at its first zero.
std::string Extended(int flags, int width, int height) {
    return Chunk("VP8X", char(flags) + "\0\0\0"s + Number(width - 1, 3) + Number(height - 1, 3));
}

constexpr int kAnimation = 2, kAlpha = 16;
// The first bytes of pictures of 100 x 50 pixels.
const std::string kLossless = "\x2f" + Number(99 | 49 << 14 | 1 << 28, 4) + std::string(20, 'x');
// The first three bytes are 0x110: a key frame, profile 0, shown, with a first partition of 8
// bytes, which fits into the 30 of the stream.
const std::string kLossy = "\x10\x01\0\x9d\x01\x2a\x64\0\x32\0"s + std::string(20, 'x');

TEST(Container, TellsFeatures) {
    // The two answers differ where the canvas is enough for the features but not for decoding. The
    // file cut to 30 bytes ends right after the extended header, 12 + 18.
    const struct {
        const char* name;
        std::string data;
        DecodeStatus status, status_for_decoding;
        ImageFeatures features = {};
    } cases[] = {
        {"lossless", File(Chunk("VP8L", kLossless)), kOk, kOk, {100, 50, true, false, ImageFeatures::kLossless}},
        {"lossy", File(Chunk("VP8 ", kLossy)), kOk, kOk, {100, 50, false, false, ImageFeatures::kLossy}},
        {"bare lossless", kLossless, kOk, kOk, {100, 50, true, false, ImageFeatures::kLossless}},
        {"bare lossy", kLossy, kOk, kOk, {100, 50, false, false, ImageFeatures::kLossy}},
        {"an alpha chunk, of odd size, and one nobody knows",
         File(Extended(0, 100, 50) + Chunk("ALPH", "abc") + Chunk("what", "?") + Chunk("VP8 ", kLossy)),
         kOk,
         kOk,
         {100, 50, true, false, ImageFeatures::kLossy}},
        {"extended, only the beginning",
         File(Extended(kAlpha, 300, 200) + Chunk("VP8 ", kLossy)).substr(0, 30),
         kOk,
         kNeedMoreData,
         {300, 200, true}},
        {"animated", File(Extended(kAnimation, 300, 200) + Chunk("ANIM", "abcdef")), kOk, kUnsupported, {300, 200, false, true}},
        {"a canvas of another size", File(Extended(0, 100, 51) + Chunk("VP8L", kLossless)), kCorruptData, kCorruptData},
        {"too short for anything", "RIFF1234WEB", kNeedMoreData, kNeedMoreData},
        {"another kind of RIFF", "RIFF1234WAVE", kCorruptData, kCorruptData},
        {"a size too small", "RIFF" + Number(11, 4) + "WEBP", kCorruptData, kCorruptData},
        {"a size too large", "RIFF" + Number(0xfffffff7, 4) + "WEBP", kCorruptData, kCorruptData},
        {"extended without a file", Extended(0, 100, 50) + Chunk("VP8L", kLossless), kCorruptData, kCorruptData},
        {"a canvas of 2^32 pixels", File(Extended(0, 1 << 16, 1 << 16) + Chunk("VP8L", kLossless)), kCorruptData, kCorruptData},
        {"a chunk larger than the file", "RIFF" + Number(30, 4) + "WEBP" + Chunk("VP8L", kLossless), kCorruptData, kCorruptData},
        {"a lossy frame that needs others", "\x11"s + kLossy.substr(1), kCorruptData, kCorruptData},
    };
    for (const auto& test : cases) {
        const std::span<const uint8_t> data(reinterpret_cast<const uint8_t*>(test.data.data()), test.data.size());
        ImageFeatures features;
        EXPECT_EQ(ReadImageFeatures(data, features), test.status) << test.name;
        ContainerHeaders headers;
        EXPECT_EQ(ParseHeadersForDecoding(data, headers), test.status_for_decoding) << test.name;
        // What the features hold after a failure is left open.
        if (test.status != kOk) continue;
        EXPECT_EQ(features.width, test.features.width) << test.name;
        EXPECT_EQ(features.height, test.features.height) << test.name;
        EXPECT_EQ(features.alpha_present, test.features.alpha_present) << test.name;
        EXPECT_EQ(features.animated, test.features.animated) << test.name;
        EXPECT_EQ(features.format, test.features.format) << test.name;
        if (test.status_for_decoding != kOk) continue;
        // Offset and size must cut out exactly the stream that was put in, without headers or the
        // padding that the 25 bytes of kLossless get.
        EXPECT_EQ(test.data.substr(headers.offset, headers.compressed_size), headers.is_lossless ? kLossless : kLossy) << test.name;
    }
}

}  // namespace
}  // namespace net::webp
