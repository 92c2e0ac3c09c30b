/*
 * Turns the watch's headerless SBC frames into 16-bit samples. For each frame the scale factors
 * are read first, the share of bits for each sub-band is worked out from them, and then the levels
 * of 32 blocks are read with those widths, scaled and passed through the synthesis filter. The
 * widths aren't in the data, so the arithmetic of the allocation has to agree with the encoder's
 * to the bit. One filter runs through all frames of a call, because its history reaches across
 * their borders.
 */
#include "voice/relay/audio_decoder.h"

#include <algorithm>
#include <array>
#include <cstdio>

namespace dulm {
namespace {

// Eight scale factors of 4 bits make 4 bytes, and 32 blocks of 24 bits make 96.
constexpr size_t sbcFrameSize = 100;
constexpr int sbcBlocks = 32;
constexpr int sbcBands = 8;
constexpr int sbcBitpool = 24;  // bits of a block
constexpr int sbcMostBits = 16;
constexpr int sbcLoudnessOffsets[sbcBands] = {-2, 0, 0, 0, 0, 0, 0, 1};  // the codec's row for 16 kHz, although the watch records at 8

// clang-format off
/// cos((band + 1/2) (row + 4) π/8), times 2^13.
constexpr int16_t sbcCosines[16][sbcBands] = {
    { 5793, -5793, -5793,  5793,  5793, -5793, -5793,  5793},
    { 4551, -8035,  1598,  6811, -6811, -1598,  8035, -4551},
    { 3135, -7568,  7568, -3135, -3135,  7568, -7568,  3135},
    { 1598, -4551,  6811, -8035,  8035, -6811,  4551, -1598},
    {    0,     0,     0,     0,     0,     0,     0,     0},
    {-1598,  4551, -6811,  8035, -8035,  6811, -4551,  1598},
    {-3135,  7568, -7568,  3135,  3135, -7568,  7568, -3135},
    {-4551,  8035, -1598, -6811,  6811,  1598, -8035,  4551},
    {-5793,  5793,  5793, -5793, -5793,  5793,  5793, -5793},
    {-6811,  1598,  8035,  4551, -4551, -8035, -1598,  6811},
    {-7568, -3135,  3135,  7568,  7568,  3135, -3135, -7568},
    {-8035, -6811, -4551, -1598,  1598,  4551,  6811,  8035},
    {-8192, -8192, -8192, -8192, -8192, -8192, -8192, -8192},
    {-8035, -6811, -4551, -1598,  1598,  4551,  6811,  8035},
    {-7568, -3135,  3135,  7568,  7568,  3135, -3135, -7568},
    {-6811,  1598,  8035,  4551, -4551, -8035, -1598,  6811},
};
/// The codec's prototype window, times -8, times 2^14.
constexpr int16_t sbcWindow[80] = {
         0,    -21,    -45,    -73,   -108,   -149,   -194,   -234,   -264,   -276,   -261,   -212,   -118,     23,    216,    458,
      -742,  -1052,  -1371,  -1671,  -1921,  -2085,  -2126,  -2008,  -1696,  -1161,   -383,    644,   1919,   3422,   5122,   6971,
     -8913, -10877, -12789, -14575, -16157, -17467, -18449, -19057, -19262, -19057, -18449, -17467, -16157, -14575, -12789, -10877,
      8913,   6971,   5122,   3422,   1919,    644,   -383,  -1161,  -1696,  -2008,  -2126,  -2085,  -1921,  -1671,  -1371,  -1052,
       742,    458,    216,     23,   -118,   -212,   -261,   -276,   -264,   -234,   -194,   -149,   -108,    -73,    -45,    -21,
};
// clang-format on

using PerBand = std::array<int32_t, sbcBands>;

int16_t clampedSample(int32_t value) { return int16_t(std::clamp<int32_t>(value, INT16_MIN, INT16_MAX)); }
// Adding half of the divisor first rounds to the nearest, with halves going up: 6 shifted by 2
// gives 2, and -6 gives -1. The number of bits must be at least 1.
int32_t roundedShift(int32_t value, int bits) { return (value + (1 << (bits - 1))) >> bits; }

/// The highest bit first; zeros behind the end.
class FrameBits {
public:
    explicit FrameBits(std::string_view frame) : frame_(frame) {}
    // Counts on behind the end of the frame, where it yields zeros, so that bytesLeft can tell how
    // far the reading went over. A count of 0 yields 0 and moves nothing.
    int32_t take(int count) {
        int32_t value = 0;
        for (; count > 0; --count, ++taken_) {
            const uint8_t byte = taken_ / 8 < frame_.size() ? uint8_t(frame_[taken_ / 8]) : 0;
            value = value << 1 | (byte >> (7 - taken_ % 8) & 1);
        }
        return value;
    }
    // A byte that was begun counts as used. The result is negative after reading too far.
    int bytesLeft() const { return int(frame_.size()) - int((taken_ + 7) / 8); }

private:
    const std::string_view frame_;
    size_t taken_ = 0;
};

// How many bits each sub-band has follows from the scale factors, by the codec's loudness method.

PerBand bitNeeds(const PerBand& scaleFactors) {
    PerBand needs;
    for (int band = 0; band < sbcBands; ++band) {
        const int loudness = scaleFactors[band] - sbcLoudnessOffsets[band];
        // Only a positive loudness is halved. With a factor of 15 the first band has 15 + 2 = 17
        // and needs 8, the last has 14 and needs 7.
        needs[band] = loudness > 0 ? loudness / 2 : loudness;
        // A silent band gets a need below those of the others, whatever its offset.
        if (scaleFactors[band] == 0) needs[band] = -5;
    }
    return needs;
}

/// The needs are met from the top down, slice by slice: the first slice for which the pool doesn't suffice. A band begins with two bits.
int bitSlice(const PerBand& needs) {
    int slice = std::max(0, *std::max_element(needs.begin(), needs.end()));
    for (int spent = 0;; --slice) {
        // On the way down a band costs two bits at the slice just below its need, then one for
        // each further slice until it has 16. For needs of 8 and seven times 7, the total is 2 at
        // slice 7, 17 at slice 6 and 25 at slice 5.
        for (const int need : needs) spent += need == slice + 1 ? 2 : need > slice + 1 && need < slice + sbcMostBits;
        // When the pool is met exactly, going one slice lower lets the first pass of allocateBits
        // hand out all of it. When it is exceeded, as with 25, that pass gives the previous total
        // and leaves a rest.
        if (spent >= sbcBitpool) return spent == sbcBitpool ? slice - 1 : slice;
    }
}

// Three passes share out the pool. With needs of 8 and seven times 7 the slice is 5: the first
// pass gives 3 and seven times 2, which leaves 7 bits, and the second adds one each to the first
// seven bands. The result is 4, six times 3, and 2.
PerBand allocateBits(const PerBand& scaleFactors) {
    const PerBand needs = bitNeeds(scaleFactors);
    const int slice = bitSlice(needs);
    PerBand bits{};
    int left = sbcBitpool;
    const auto give = [&](int band, int count) {
        bits[band] += count;
        left -= count;
    };
    for (int band = 0; band < sbcBands; ++band)
        if (needs[band] >= slice + 2) give(band, std::min(needs[band] - slice, sbcMostBits));
    for (int band = 0; band < sbcBands && left > 0; ++band) {
        if (bits[band] >= 2 && bits[band] < sbcMostBits)
            give(band, 1);
        else if (needs[band] == slice + 1 && left >= 2)
            give(band, 2);
    }
    // What is still left goes out bit by bit from the lowest band up, also to bands that have none
    // yet.
    for (int band = 0; band < sbcBands && left > 0; ++band)
        if (bits[band] < sbcMostBits) give(band, 1);
    return bits;
}

/// At most 2^17 either way.
int32_t dequantized(int32_t level, int bits, int scaleFactor) {
    // A band without bits is silent; without this line the division below would be by zero.
    if (bits == 0) return 0;
    // The sum needs 64 bits, as 2^16 times 2^16 can occur. With 3 bits there are 7 steps, so level
    // 3 gives 6 + 1 - 7 = 0.
    const int64_t levels = (1 << bits) - 1;
    return int32_t((2 * level + 1 - levels) * (2 << scaleFactor) / levels);
}

/// Joins the sub-bands of a block into eight samples.
class SynthesisFilter {
public:
    void synthesize(const PerBand& block, std::string& samples) {
        // The history holds ten blocks of 16 values, the newest in front. Copying from the back
        // keeps the overlapping ranges from overwriting values that are still to be moved.
        std::copy_backward(history_.begin(), history_.end() - 16, history_.end());
        for (int row = 0; row < 16; ++row) {
            int32_t sum = 0;
            // A product can reach 2^30, so each is shifted by 3 before adding, or the sum of eight
            // would overflow. Together with the shift by 12 below this divides by 2^15, while the
            // cosines carry 2^13, which leaves the quarter that the history keeps.
            for (int band = 0; band < sbcBands; ++band) sum += block[band] * sbcCosines[row][band] >> 3;
            history_[row] = clampedSample(roundedShift(sum, 12));
        }
        for (int at = 0; at < sbcBands; ++at) {
            int32_t sum = 0;
            // Each tap joins the first half of one stored block with the second half of the block
            // before it. The highest index is 128 + 24 + 7 = 159, the last of the history.
            for (int tap = 0; tap < 5; ++tap)
                sum += history_[32 * tap + at] * sbcWindow[16 * tap + at] + history_[32 * tap + 24 + at] * sbcWindow[16 * tap + 8 + at];
            const int16_t sample = clampedSample(roundedShift(sum, 12));
            samples += char(sample);
            samples += char(sample >> 8);
        }
    }

private:
    std::array<int16_t, 160> history_{};  // a quarter of each value, since loud sound needs 18 bits here
};

void decodeFrame(std::string_view frame, SynthesisFilter& filter, std::string& samples) {
    FrameBits input(frame);
    PerBand scaleFactors;
    // These come before everything else, since the width of each later field depends on them.
    for (auto& factor : scaleFactors) factor = input.take(4);
    const PerBand bits = allocateBits(scaleFactors);
    for (int count = 0; count < sbcBlocks; ++count) {
        PerBand block;
        for (int band = 0; band < sbcBands; ++band) block[band] = dequantized(input.take(bits[band]), bits[band], scaleFactors[band]);
        filter.synthesize(block, samples);
    }
    if (input.bytesLeft() < 0) std::fprintf(stderr, "SBC: buffer over-read by %d bytes.\n", -input.bytesLeft());
    if (input.bytesLeft() > 0) std::fprintf(stderr, "SBC: buffer under-read by %d bytes.\n", input.bytesLeft());
}

}  // namespace

Data uncompressData(const Data& frames) {
    SynthesisFilter filter;
    std::string samples;
    // Comparing the end of the frame rather than subtracting keeps input shorter than a frame from
    // wrapping around. 250 bytes give two frames, so 1024 bytes of samples.
    for (size_t at = 0; at + sbcFrameSize <= frames.size(); at += sbcFrameSize)
        decodeFrame(frames.view().substr(at, sbcFrameSize), filter, samples);
    return Data(std::move(samples));
}

}  // namespace dulm
