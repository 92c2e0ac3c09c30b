/*
 * Checks lossy decoding from whole files down to single kernels. Many tests build a random frame
 * from a seed, often with a raw alpha chunk, wrap it in RIFF and compare two decodings that must
 * agree, or one decoding with plain formulas written out here. The kernel tests feed made-up
 * samples to transforms, predictors and filters and compare the results with a more general or
 * slower way to get them. In the same build a seed repeats its draws, so the seed printed with a
 * failure leads back to the case.
 */
#include <gtest/gtest.h>

#include "net/webp/alpha_decoder.h"
#include "net/webp/decode.h"
#include "net/webp/incremental_decoder.h"
#include "net/webp/testing/lossless_writer.h"
#include "net/webp/testing/lossy_writer.h"
#include "net/webp/vp8_filters.h"
#include "net/webp/vp8_kernels.h"
#include "net/webp/yuv.h"

namespace net::webp {
namespace {

using enum DecodeStatus;
using Samples = std::vector<uint8_t>;

// Only a view: the string must outlive the call that reads it, which a temporary argument does.
std::span<const uint8_t> BytesOf(std::string_view text) { return {reinterpret_cast<const uint8_t*>(text.data()), text.size()}; }
Samples SamplesOf(const Plane& plane) { return {plane.pixels, plane.pixels + plane.size}; }

OutputBuffer Decoded(const std::string& file, OutputColorMode mode, const DecoderOptions& options = {}) {
    DecoderConfig config{.output = {.color_mode = mode}, .options = options};
    // EXPECT rather than ASSERT, because gtest's ASSERT can only be used in functions that return
    // void.
    EXPECT_EQ(DecodePicture(BytesOf(file), config), kOk);
    return std::move(config.output);
}

// Sides of 1 to 70 pixels make one to five macroblocks of 16, often with a cut one at the edge.
// Braced initialisers run from left to right, so the draws reach the same fields under every
// compiler. A draw added or moved here changes those that follow, and with them the sums in
// FramesKeepTheirSamples.
LossyWriterOptions AnyFrame(std::mt19937& random) {
    return {.width = int(1 + random() % 70),
            .height = int(1 + random() % 70),
            .filter = Vp8Headers::FilterType(random() % 3),
            .partition_bits = int(random() % 4),
            .segments = bool(random() % 2)};
}

std::string RawAlpha(const LossyWriterOptions& frame, std::mt19937& random) {
    // The alpha header: its two low bits are the compression, 0 for raw, and the next two the
    // filter, so the byte is 0, 4, 8 or 12. One byte for each pixel follows.
    std::string chunk(1, char(random() % 4 << 2));
    for (int i = 0; i < frame.width * frame.height; ++i) chunk += char(random());
    return chunk;
}

TEST(Lossy, AFrameWithoutCoefficientsIsGreyInEveryMode) {
    std::mt19937 random(1);
    const std::string file = WrapLossyInRiff(WriteLossy({.width = 1, .height = 1, .detail = 0}, random));
    // All planes are 128, which converts to 130 in each color: for red, 9538 + 13074 - 14234 =
    // 8378, and 8378 >> 6 = 130. That is 0x82, so four bits keep 8, while 5, 6 and 5 bits keep 16,
    // 32 and 16, packed as 0x8410.
    const std::pair<OutputColorMode, Samples> cases[] = {{kModeRgb, {130, 130, 130}},
                                                         {kModeArgbPremultiplied, {255, 130, 130, 130}},
                                                         {kModeBgra, {130, 130, 130, 255}},
                                                         {kModeRgba4444, {0x88, 0x8f}},
                                                         {kModeRgb565, {0x84, 0x10}}};
    for (const auto& [mode, pixel] : cases) EXPECT_EQ(SamplesOf(Decoded(file, mode).rgba), pixel) << mode;
    const OutputBuffer planes = Decoded(file, kModeYuva);
    EXPECT_EQ((Samples{*planes.y.pixels, *planes.u.pixels, *planes.v.pixels, *planes.a.pixels}), (Samples{128, 128, 128, 255}));
}

TEST(Lossy, ThePiecesThatAFileComesInDoNotMatter) {
    for (int seed = 0; seed < 100; ++seed) {
        std::mt19937 random(seed);
        const LossyWriterOptions frame = AnyFrame(random);
        const std::string file = WrapLossyInRiff(WriteLossy(frame, random), seed % 2 ? RawAlpha(frame, random) : "");
        OutputBuffer output{.color_mode = kModeRgbaPremultiplied};
        IncrementalDecoder decoder(output);
        EXPECT_FALSE(decoder.GetDecodedRgb());
        // The loop stops at the first status other than kPaused and doesn't count that byte. The
        // empty append after it asks for the final status, so a failure on the way shows up there.
        size_t used = 0;
        while (used < file.size() && decoder.AppendToDecoder(BytesOf(file).subspan(used, 1)) == kPaused) ++used;
        ASSERT_EQ(decoder.AppendToDecoder({}), kOk) << seed;
        EXPECT_EQ(decoder.GetDecodedRgb()->last_y, frame.height);
        EXPECT_EQ(SamplesOf(output.rgba), SamplesOf(Decoded(file, kModeRgbaPremultiplied).rgba)) << seed;
        // A parser that had lost its way wouldn't stop where the writer did.
        if (frame.partition_bits == 0) { EXPECT_NEAR(double(used), double(file.size()), 6) << seed; }
    }
}

TEST(Lossy, ACropHasTheSamplesOfTheWholePicture) {
    for (int seed = 0; seed < 200; ++seed) {
        std::mt19937 random(seed);
        LossyWriterOptions frame = AnyFrame(random);
        const std::string file = WrapLossyInRiff(WriteLossy(frame, random), RawAlpha(frame, random));
        DecoderOptions crop{.crop_on = true, .crop_x0 = int(random() % frame.width), .crop_y0 = int(random() % frame.height)};
        // Drawn after the corner, so the crop has at least one pixel and never leaves the picture.
        crop.crop_w = int(1 + random() % (frame.width - crop.crop_x0));
        crop.crop_h = int(1 + random() % (frame.height - crop.crop_y0));
        // Smooth chroma would give other samples along the border, since the first row of a crop
        // has only its own chroma to use.
        crop.point_sampled_chroma = true;
        const OutputBuffer whole = Decoded(file, kModeRgba, {.point_sampled_chroma = true}), part = Decoded(file, kModeRgba, crop);
        for (int y = 0; y < crop.crop_h; ++y) {
            // The corner is rounded down to even places, so that chroma samples stay with their
            // pixels: a crop from (5, 7) begins at (4, 6), with its size unchanged.
            const uint8_t* expected = whole.rgba.Row((crop.crop_y0 & ~1) + y) + 4 * (crop.crop_x0 & ~1);
            ASSERT_TRUE(std::equal(expected, expected + 4 * crop.crop_w, part.rgba.Row(y))) << seed << ", row " << y;
        }
    }
}

/// Across the borders of batches too, where rows wait for the filter and for the next chroma.
TEST(Lossy, DitheringAddsALittleNoiseToFlatColorsWithFineSteps) {
    int dithered_count = 0;
    for (int seed = 0; seed < 300; ++seed) {
        std::mt19937 random(seed);
        LossyWriterOptions frame = AnyFrame(random);
        frame.filter = Vp8Headers::kNoFilter;
        frame.detail = 3;
        const std::string data = WriteLossy(frame, random), file = WrapLossyInRiff(data);
        Vp8Headers headers;
        BoolReader modes;
        // Parses the bare frame, without its RIFF wrapping, just to learn the quantisers.
        ASSERT_EQ(ParseFrameHeaders(BytesOf(data), headers, modes).status, kOk);
        // Every entry of `quant` counts, even one that no block might use; that can only loosen
        // the bound below.
        const bool has_fine_steps =
            std::any_of(headers.quant, std::end(headers.quant), [](auto& quant) { return quant.chroma_ac_index < 12; });

        const OutputBuffer plain = Decoded(file, kModeYuv), dithered = Decoded(file, kModeYuv, {.dither_percent = 100});
        EXPECT_EQ(SamplesOf(plain.y), SamplesOf(dithered.y));
        int largest = 0;
        for (const auto& [a, b] : {std::pair(&plain.u, &dithered.u), std::pair(&plain.v, &dithered.v)})
            for (size_t i = 0; i < a->size; ++i) largest = std::max(largest, std::abs(a->pixels[i] - b->pixels[i]));
        // Without a fine step the chroma must stay exactly the same.
        EXPECT_LE(largest, has_fine_steps ? 16 : 0) << seed;
        dithered_count += largest > 0;
    }
    // Keeps the test from passing when dithering does nothing at all.
    EXPECT_GT(dithered_count, 0);
}

TEST(Lossy, ColorsAreThePlanesWeightedNineThreeThreeOne) {
    for (int seed = 0; seed < 30; ++seed) {
        std::mt19937 random(seed);
        const LossyWriterOptions frame = AnyFrame(random);
        const std::string file = WrapLossyInRiff(WriteLossy(frame, random), RawAlpha(frame, random));
        const OutputBuffer planes = Decoded(file, kModeYuva), pixels = Decoded(file, kModeRgba);
        // The second nearest chroma sample: an even place looks back, an odd one ahead, clamped to
        // the plane. With a length of 5, places 0 to 4 give 0, 1, 0, 2 and 1.
        const auto far = [](int at, int length) { return std::clamp(at / 2 + (at % 2 ? 1 : -1), 0, (length - 1) / 2); };
        for (int y = 0; y < frame.height; ++y) {
            for (int x = 0; x < frame.width; ++x) {
                // The weights add up to 16, and the 8 rounds to nearest. At a border the far
                // sample can be the near one, which then simply gets both weights, 9 + 3 = 12.
                const auto chroma = [&](const Plane& plane) {
                    const uint8_t *near_row = plane.Row(y / 2), *far_row = plane.Row(far(y, frame.height));
                    const int other = far(x, frame.width);
                    return (9 * near_row[x / 2] + 3 * near_row[other] + 3 * far_row[x / 2] + far_row[other] + 8) / 16;
                };
                // The sums have six fractional bits, which are shifted away here. With chroma 128,
                // luma 16 makes red 1192 + 13074 - 14234 = 32, which becomes 0; luma 235 makes
                // 17512 + 13074 - 14234 = 16352, which becomes 255.
                const auto clip = [](int value) { return uint8_t(std::clamp(value >> 6, 0, 255)); };
                const int luma = planes.y.Row(y)[x] * 19077 >> 8, u = chroma(planes.u), v = chroma(planes.v);
                const Samples expected{clip(luma + (v * 26149 >> 8) - 14234), clip(luma - (u * 6419 >> 8) - (v * 13320 >> 8) + 8708),
                                       clip(luma + (u * 33050 >> 8) - 17685), planes.a.Row(y)[x]};
                ASSERT_EQ(Samples(pixels.rgba.Row(y) + 4 * x, pixels.rgba.Row(y) + 4 * x + 4), expected) << seed << " " << x << " " << y;
            }
        }
    }
}

TEST(Lossy, ScalingFillsEveryRow) {
    for (int seed = 0; seed < 100; ++seed) {
        std::mt19937 random(seed);
        LossyWriterOptions frame = AnyFrame(random);
        frame.detail = 0;
        // A zero header byte means raw and unfiltered alpha, so each pixel has alpha 0x80, or 128.
        const std::string file = WrapLossyInRiff(WriteLossy(frame, random), '\0' + std::string(size_t(frame.width * frame.height), '\x80'));
        // Targets of 1 to 100 from sources of 1 to 70 both shrink and enlarge, independently in
        // width and height.
        const DecoderOptions scale{.scale_on = true, .out_w = int(1 + random() % 100), .out_h = int(1 + random() % 100)};
        const OutputBuffer pixels = Decoded(file, kModeRgba, scale), planes = Decoded(file, kModeYuva, scale);
        // Planes hold 128 and colors 130, so the range from 126 to 132 takes in both, with room
        // for the rounding of the scaler and of the multiplication by alpha and back.
        for (const Plane& plane : {pixels.rgba, planes.y, planes.u, planes.v, planes.a})
            for (const uint8_t sample : SamplesOf(plane)) ASSERT_NEAR(sample, 129, 3) << seed;
    }
}

TEST(Lossy, AlphaComesOutOfALosslessStream) {
    const std::vector<LosslessTransform::Kind> ways[] = {{}, {LosslessTransform::kColorIndexing}, {LosslessTransform::kPredictor}};
    // The remainders by 4, 3 and 5 choose the filter, the transforms and the cache. As these
    // numbers share no factor, 60 seeds meet each combination once.
    for (int seed = 0; seed < 60; ++seed) {
        std::mt19937 random(seed);
        const LossyWriterOptions frame = AnyFrame(random);
        Picture picture{frame.width, frame.height, {}};
        std::string raw(1, char(seed % 4 << 2));
        for (int i = 0; i < frame.width * frame.height; ++i) {
            // About three quarters of the samples follow a pattern of runs of nine and the rest
            // are random, but only 0, 100 and 200 occur, which keeps the palette small.
            raw += char(random() % 4 ? i / 9 % 3 * 100 : random() % 3 * 100);
            // A lossless stream carries alpha in its green channel, bits 8 to 15.
            picture.pixels.push_back(uint32_t(uint8_t(raw.back())) << 8);
        }
        const std::string stream = WriteLossless(picture, {.transforms = ways[seed % 3], .cache_bits = seed % 5 ? 0 : 4}, random);
        const std::string lossy = WriteLossy(frame, random);
        // Setting bit 0 of the header byte says lossless and leaves the filter alone. An alpha
        // stream has no header of its own, so the 5 bytes of signature, size and flags are cut
        // off.
        const Samples alpha = SamplesOf(Decoded(WrapLossyInRiff(lossy, char(raw[0] | 1) + stream.substr(5)), kModeYuva).a);
        EXPECT_EQ(alpha, SamplesOf(Decoded(WrapLossyInRiff(lossy, raw), kModeYuva).a)) << seed;
        // With filter 0 the stored bytes are the plane itself, an answer that doesn't depend on
        // the decoder.
        if (raw[0] == 0) { EXPECT_EQ(alpha, Samples(raw.begin() + 1, raw.end())) << seed; }
    }
}

TEST(Lossy, DamagedAlphaEndsTheDecoder) {
    std::mt19937 random(1);
    const std::string frame = WriteLossy({}, random), plane(256, 'x');
    // In order: a reserved bit is set, compression 2 is unknown, preprocessing 2 is unknown, raw
    // alpha is one byte shorter than the plane, and a lossless stream consists of a single stray
    // byte.
    for (const std::string& alpha : {'\x40' + plane, '\x02' + plane, '\x20' + plane, '\0' + plane.substr(1), std::string("\1\xff")}) {
        OutputBuffer output{.color_mode = kModeRgba};
        IncrementalDecoder decoder(output);
        EXPECT_EQ(decoder.AppendToDecoder(BytesOf(WrapLossyInRiff(frame, alpha))), kAborted) << int(alpha[0]);
        // The failure stays: a later call, even without data, reports it, now as kCorruptData.
        EXPECT_EQ(decoder.AppendToDecoder({}), kCorruptData);
    }
}

TEST(Lossy, HeadersSayWhatIsWrong) {
    std::mt19937 random(1);
    const std::string frame = WriteLossy({.partition_bits = 1}, random);
    const auto changed = [&](size_t at, int bits) { return frame.substr(0, at) + char(frame[at] ^ bits) + frame.substr(at + 1); };
    // The first three bytes are a little-endian tag: bit 0 is clear for a key frame, bits 1 to 3
    // are the version, bit 4 shows the frame, and the rest is the length of the first partition.
    // So 8 makes the version too high, and 1 in byte 2 adds 2048 to the length, past the end of
    // the data. Byte 4 belongs to the start code, and 9 bytes are one short of tag, start code and
    // size. The tag 16 announces an empty first partition. Losing the last 4 bytes only shortens
    // the coefficients, hence kPaused.
    const std::tuple<std::string, DecodeStatus, std::string> cases[] = {
        {frame, kOk, "OK"},
        {frame.substr(0, 3), kNeedMoreData, "Truncated header."},
        {changed(0, 8), kCorruptData, "Incorrect keyframe parameters."},
        {changed(0, 16), kUnsupported, "Frame not displayable."},
        {changed(0, 1), kUnsupported, "Not a key frame."},
        {frame.substr(0, 9), kNeedMoreData, "cannot parse picture header"},
        {changed(4, 1), kCorruptData, "Bad code word"},
        {changed(2, 1), kNeedMoreData, "bad partition length"},
        {LittleEndian(16, 3) + frame.substr(3), kCorruptData, "cannot parse segment header"},
        {frame.substr(0, frame.size() - 4), kPaused, "cannot parse partitions"},
    };
    for (const auto& [bytes, status, message] : cases) {
        Vp8Headers headers;
        BoolReader modes;
        const Vp8Outcome outcome = ParseFrameHeaders(BytesOf(bytes), headers, modes);
        EXPECT_EQ(outcome.status, status) << message;
        EXPECT_EQ(outcome.error_message, message);
    }
}

TEST(Lossy, PureRedHasItsStandardNumbers) {
    const uint8_t bytes[] = {255, 0, 0};
    // Sums over two by two pixels: 4 * 255 = 1020 for red and for alpha.
    const uint16_t sums[] = {1020, 0, 0, 1020};
    Samples got(4);
    Rgb24RowToY(bytes, &got[0], 1);
    RgbaSumsToUv(sums, &got[1], &got[2], 1);
    Bgr24RowToY(bytes, &got[3], 1);  // so it is blue
    EXPECT_EQ(got, (Samples{82, 90, 240, 41}));
}

TEST(Lossy, ShortTransformsAgreeWithTheFullOne) {
    std::mt19937 random(1);
    for (int round = 0; round < 1000; ++round) {
        int16_t coefficients[16] = {};
        // Odd rounds keep only place 0, for InverseTransformDc; even ones fill places 0, 1 and 4,
        // for InverseTransformAc3. The subtraction may wrap as unsigned, and the cast brings back
        // the range from -2500 to 2499.
        for (const int place : {0, 1, 4}) coefficients[place] = round % 2 && place ? 0 : int16_t(random() % 5000 - 2500);
        // Both start from the same random filler, so only the transforms can make them differ, and
        // a stray write by one of them outside the block shows too.
        Samples full(4 * kReconStride, uint8_t(random())), shortened = full;
        InverseTransform(coefficients, full.data());
        (round % 2 ? InverseTransformDc : InverseTransformAc3)(coefficients, shortened.data());
        ASSERT_EQ(shortened, full) << round;
    }
}

TEST(Lossy, SubBlocksArePredictedAlongTheirDirections) {
    // The neighbours from the bottom left to the top right, and two that repeat the ends.
    const int e[] = {200, 200, 3, 90, 41, 255, 17, 130, 66, 240, 9, 180, 101, 33, 33};
    // Positions in `e`, from the bottom left over the corner X to the top right. Starting at 1
    // leaves e[0] as the repeat of L, as e[14] is of H, so averages can reach past either end.
    enum { L = 1, K, J, I, X, A, B, C, D, E, F, G, H };
    const auto two = [&](int a, int b) { return uint8_t((e[a] + e[b] + 1) >> 1); };
    // A rounded average with weights 1, 2 and 1: three(I, X, A) is (41 + 510 + 17 + 2) >> 2 = 142.
    const auto three = [&](int a, int b, int c) { return uint8_t((e[a] + 2 * e[b] + e[c] + 2) >> 2); };
    const uint8_t last = two(L, L);
    // clang-format off
    const std::pair<PredictionMode, Samples> cases[] = {
        {B_VR_PRED, {two(X, A), two(A, B), two(B, C), two(C, D),
                     three(I, X, A), three(X, A, B), three(A, B, C), three(B, C, D),
                     three(J, I, X), two(X, A), two(A, B), two(B, C),
                     three(K, J, I), three(I, X, A), three(X, A, B), three(A, B, C)}},
        {B_VL_PRED, {two(A, B), two(B, C), two(C, D), two(D, E),
                     three(A, B, C), three(B, C, D), three(C, D, E), three(D, E, F),
                     two(B, C), two(C, D), two(D, E), three(E, F, G),
                     three(B, C, D), three(C, D, E), three(D, E, F), three(F, G, H)}},
        {B_HD_PRED, {two(I, X), three(I, X, A), three(X, A, B), three(A, B, C),
                     two(J, I), three(J, I, X), two(I, X), three(I, X, A),
                     two(K, J), three(K, J, I), two(J, I), three(J, I, X),
                     two(L, K), three(L, K, J), two(K, J), three(K, J, I)}},
        {B_HU_PRED, {two(I, J), three(I, J, K), two(J, K), three(J, K, L),
                     two(J, K), three(J, K, L), two(K, L), three(K, L, L),
                     two(K, L), three(K, L, L), last, last,
                     last, last, last, last}}};
    // clang-format on
    const auto predicted = [&](PredictionMode mode) {
        Samples buffer(5 * kReconStride), samples;
        // One row down and one column in, so that the row above and the column to the left lie
        // inside the buffer.
        uint8_t* const block = &buffer[kReconStride + 1];
        for (int y = 0; y < 4; ++y) block[y * kReconStride - 1] = uint8_t(e[I - y]);
        // From the corner at -1 to H at 7: the four samples above and to the right of the block
        // are neighbours too.
        for (int x = -1; x < 8; ++x) block[x - kReconStride] = uint8_t(e[A + x]);
        Intra4x4Predictors[mode](block);
        for (int i = 0; i < 16; ++i) samples.push_back(block[i / 4 * kReconStride + i % 4]);
        return samples;
    };
    for (const auto& [mode, samples] : cases) EXPECT_EQ(predicted(mode), samples) << int(mode);
    for (int i = 0; i < 16; ++i) {
        // These four modes average around a neighbour that moves with the place. The last sample
        // of B_LD_PRED lies around H and the bottom row of B_HE_PRED around L, where the repeated
        // ends come in.
        const auto around = [&](int place) { return three(place - 1, place, place + 1); };
        const int x = i % 4, y = i / 4;
        EXPECT_EQ(predicted(B_VE_PRED)[i], around(A + x));
        EXPECT_EQ(predicted(B_HE_PRED)[i], around(I - y));
        EXPECT_EQ(predicted(B_RD_PRED)[i], around(X + x - y));
        EXPECT_EQ(predicted(B_LD_PRED)[i], around(B + x + y));
    }
}

/// Our writer knows no pixels, so these sums were recorded, from a decoder whose real pictures had been looked at. They notice a change
/// in what no other test sees: quantisers, filter strengths, the borders of predictions.
TEST(Lossy, FramesKeepTheirSamples) {
    uint32_t sums[3] = {};  // by filter
    for (int seed = 0; seed < 60; ++seed) {
        std::mt19937 random(seed);
        const LossyWriterOptions frame = AnyFrame(random);
        const OutputBuffer planes = Decoded(WrapLossyInRiff(WriteLossy(frame, random)), kModeYuv);
        // A hash that wraps at 32 bits and depends on the order of the samples, not just on their
        // values.
        for (const Plane& plane : {planes.y, planes.u, planes.v})
            for (const uint8_t sample : SamplesOf(plane)) sums[frame.filter] = sums[frame.filter] * 31 + sample;
    }
    // These also move when the writer or AnyFrame draws differently, so a difference needn't come
    // from the decoder.
    EXPECT_EQ(std::vector(sums, sums + 3), (std::vector<uint32_t>{3520026756, 730023831, 1001595617}));
}

/// One place of one edge, step by step as RFC 6386 tells it.
void FilterOnePlace(uint8_t* q0, int step, bool simple, bool outer, FilterStrength strength) {
    // Samples are signed here, 0 to 255 becoming -128 to 127. Place 0 is the first one behind the
    // edge, negative places lie before it, and `step` leads across the edge.
    const auto at = [&](int i) { return q0[i * step] - 128; };
    const auto c = [](int value) { return std::clamp(value, -128, 127); };
    const auto add = [&](int i, int change) { q0[i * step] = uint8_t(c(at(i) + change) + 128); };
    const auto apart = [&](int i) { return std::abs(at(i) - at(i + 1)); };
    // Moves the two samples next to the edge towards each other. The roundings differ: a = 4 moves
    // place 0 by 8 >> 3 = 1, but place -1 by 7 >> 3 = 0. As `a` is fixed before the first write,
    // the returned value is the change that place 0 was given.
    const auto common_adjust = [&](bool use_outer_taps) {
        const int a = c((use_outer_taps ? c(at(-2) - at(1)) : 0) + 3 * (at(0) - at(-1)));
        add(0, -(c(a + 4) >> 3));
        add(-1, c(a + 3) >> 3);
        return c(a + 4) >> 3;
    };
    // A step above the limit is taken for picture content and left alone; outer edges are allowed
    // 4 more.
    if (apart(-1) * 2 + std::abs(at(-2) - at(1)) / 2 > strength.edge_limit + (outer ? 4 : 0)) return;
    // apart(-4) and apart(2) reach the fourth sample on either side, so the buffer must have four
    // there.
    if (!simple && std::max({apart(-4), apart(-3), apart(-2), apart(0), apart(1), apart(2)}) > strength.interior_limit) return;
    if (simple || std::max(apart(-2), apart(0)) > strength.hev_thresh) {
        common_adjust(true);
    } else if (outer) {
        // Taken before the loop changes its inputs. The weights are 27, 18 and 9 of 128: w = 64
        // moves the three pairs by 13, 9 and 4.
        const int w = c(c(at(-2) - at(1)) + 3 * (at(0) - at(-1)));
        for (int i = 0; i < 3; ++i) {
            add(i, -c(((27 - 9 * i) * w + 63) >> 7));
            add(-1 - i, c(((27 - 9 * i) * w + 63) >> 7));
        }
    } else {
        // Half the change, rounded up, goes to the second sample on each side: 3 gives (3 + 1) >>
        // 1 = 2.
        const int a = (common_adjust(false) + 1) >> 1;
        add(1, -a);
        add(-2, a);
    }
}

TEST(Lossy, FiltersAgreeWithThePlainFormulas) {
    // Four samples of margin above and to the left, because the filters reach that far beyond an
    // outer edge; 24 columns are 4 + 16 + 4.
    constexpr int kStride = 24, kCorner = 4 * kStride + 4;
    std::mt19937 random(1);
    for (int round = 0; round < 400; ++round) {
        const bool simple = round % 2;
        const FilterStrength strength{uint8_t(1 + random() % 189), uint8_t(1 + random() % 63), uint8_t(random() % 3)};
        const FilteredEdges edges{bool(random() % 4), bool(random() % 4), bool(random() % 4)};
        std::array<Samples, 3> planes;
        // Noise of 2 to 64 levels, so that steps can stay below the limits or exceed them.
        const int base = int(random() % 256), noise = 2 << random() % 6;
        for (Samples& plane : planes)
            for (int i = 0; i < kStride * 20; ++i) plane.push_back(uint8_t(std::clamp(base + int(random() % noise) - noise / 2, 0, 255)));
        auto expected = planes;
        // Vertical edges come before horizontal ones, and each direction starts at the outer edge,
        // because later edges read samples that earlier ones changed. The simple filter leaves
        // chroma alone. Without inner edges the loop ends at 4, so at most the outer edge remains.
        for (int plane = 0; plane < (simple ? 1 : 3); ++plane)
            for (const auto& [across, along, outer] : {std::tuple(1, kStride, edges.left), std::tuple(kStride, 1, edges.top)})
                for (int size = plane ? 8 : 16, edge = outer ? 0 : 4; edge < (edges.inner_edges ? size : 4); edge += 4)
                    for (int i = 0; i < size; ++i)
                        FilterOnePlace(&expected[plane][kCorner + edge * across + i * along], across, simple, edge == 0, strength);
        if (simple)
            FilterSimply(&planes[0][kCorner], kStride, strength, edges);
        else
            FilterNormally(&planes[0][kCorner], kStride, &planes[1][kCorner], &planes[2][kCorner], kStride, strength, edges);
        // The margins are compared too, so a write outside the block is noticed.
        ASSERT_TRUE(planes == expected) << round;
    }
}

TEST(Lossy, SmoothingSoftensStepsAndLeavesTheRest) {
    const Samples steps{0, 0, 0, 60, 60, 60, 120, 120, 120, 255, 255, 255};
    const auto smoothed = [](const Samples& row, int strength) {
        Samples plane;
        // The rows are equal, so a mean over neighbours changes only along the row: (0 + 60 + 60)
        // / 3 = 40.
        for (int y = 0; y < 3; ++y) plane.insert(plane.end(), row.begin(), row.end());
        EXPECT_TRUE(SmoothAlphaLevels(plane.data(), int(row.size()), 3, int(row.size()), strength));
        EXPECT_EQ(Samples(plane.end() - row.size(), plane.end()), row) << "the last row stays";
        return Samples(plane.begin(), plane.begin() + row.size());
    };
    // Smoothing sets in between strengths 24 and 25. The 79 and 164 are one below the exact means
    // 80 and 165, so the kernel's rounding is pinned as well. The 0 beside 60 and the 255 beside
    // 120 stay, being the lowest and the highest level.
    EXPECT_EQ(smoothed(steps, 25), (Samples{0, 0, 0, 40, 60, 79, 100, 120, 164, 255, 255, 255}));
    EXPECT_EQ(smoothed(steps, 24), steps);
    // With just two levels nothing may change even at full strength, so a hard mask keeps its
    // edges.
    EXPECT_EQ(smoothed({0, 0, 90, 90, 0}, 100), (Samples{0, 0, 90, 90, 0}));
    EXPECT_EQ(smoothed({7, 9}, 100), (Samples{7, 9}));
}

}  // namespace
}  // namespace net::webp
