/*
 * Does the arithmetic on blocks of samples whose rows lie kReconStride apart. Predictors fill a
 * block from the row above and the column to its left, which must be in the buffer already; the
 * inverse transforms then add the residual to what they find there, so they must run second.
 * InverseWht works a stage earlier: it yields no samples but the DC coefficients of sixteen
 * blocks, and has to run before their transforms. The tables at the end make the predictors
 * available by mode.
 */
#include "net/webp/vp8_kernels.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace net::webp {
namespace {

uint8_t ClampToSample(int value) { return uint8_t(std::clamp(value, 0, 255)); }

// Transforms

/// A damaged frame may overflow it, and gets nonsense.
int TimesFraction(int value, uint32_t of_65536) { return int(uint32_t(value) * of_65536) >> 16; }
// Only the part beyond 1 is a fraction: 1 + 20091 / 65536 is about 1.3066, the square root of 2
// times cos(pi / 8). A value of 100 gives 100 + 30 = 130.
int TimesCosine(int value) { return value + TimesFraction(value, 20091); }
// About 0.5412, the square root of 2 times sin(pi / 8); 100 gives 54.
int TimesSine(int value) { return TimesFraction(value, 35468); }

using Four = std::array<int, 4>;

// One pass over four values. The even inputs give a and b, the odd ones c and d, and the outputs
// pair up as sums and differences of these.
Four InverseCosines(int x0, int x1, int x2, int x3) {
    const int a = x0 + x2, b = x0 - x2;
    const int c = TimesSine(x1) - TimesCosine(x3), d = TimesCosine(x1) + TimesSine(x3);
    return {a + d, b + c, b - c, a - d};
}

Four InverseHadamard(int x0, int x1, int x2, int x3) {
    const int a0 = x0 + x3, a1 = x1 + x2, a2 = x1 - x2, a3 = x0 - x3;
    return {a0 + a1, a3 + a2, a0 - a1, a3 - a2};
}

/// Sixteen at once, which compilers do side by side.
void AddDifferences(const int16_t (&differences)[16], uint8_t* block) {
    uint8_t samples[16];
    for (int y = 0; y < 4; ++y) std::memcpy(samples + 4 * y, block + y * kReconStride, 4);
    // Clamped only after the sum, as prediction and residual together may leave the range: 250 +
    // 10 becomes 255.
    for (int i = 0; i < 16; ++i) samples[i] = uint8_t(std::clamp<int16_t>(int16_t(samples[i] + differences[i]), 0, 255));
    for (int y = 0; y < 4; ++y) std::memcpy(block + y * kReconStride, samples + 4 * y, 4);
}

// Predictions of whole blocks

template <int kSize, bool kHasTop, bool kHasLeft>
void PredictAverage(uint8_t* block) {
    // The number of neighbours averaged, at most 32. Half of it goes into the sum first, so that
    // the division rounds: four samples of 100 and four of 101 give 808 / 8 = 101.
    constexpr int kCount = kSize * (kHasTop + kHasLeft);
    int sum = kCount / 2;
    for (int i = 0; i < kSize; ++i) sum += kHasTop * block[i - kReconStride] + kHasLeft * block[i * kReconStride - 1];
    // Without neighbours the block is a medium 128; std::max only keeps the unused division from
    // having a zero divisor.
    const int average = kCount ? sum / std::max(kCount, 1) : 128;
    for (int y = 0; y < kSize; ++y) std::memset(block + y * kReconStride, average, kSize);
}

template <int kSize>
void PredictTrueMotion(uint8_t* block) {
    // Each sample is left + above - corner. With 120, 140 and 130 that makes 130.
    int16_t slope[kSize];
    for (int x = 0; x < kSize; ++x) slope[x] = int16_t(block[x - kReconStride] - block[-1 - kReconStride]);
    for (int y = 0; y < kSize; ++y, block += kReconStride) {
        const int left = block[-1];
        for (int x = 0; x < kSize; ++x) block[x] = ClampToSample(left + slope[x]);
    }
}

template <int kSize>
void PredictFromAbove(uint8_t* block) {
    for (int y = 0; y < kSize; ++y) std::memcpy(block + y * kReconStride, block - kReconStride, kSize);
}

template <int kSize>
void PredictFromLeft(uint8_t* block) {
    for (int y = 0; y < kSize; ++y, block += kReconStride) std::memset(block, block[-1], kSize);
}

// Predictions along a direction. The neighbours form a line: 0 to 3 lie to the left, from the bottom up, 4 is the corner, 5 to 12 lie
// above; beyond its ends the last one repeats. Each sample is a smoothed neighbour, or lies between two.

struct Source {
    // An index into the line of neighbours. It may lie beyond the ends, because PredictAlong
    // clamps it.
    int place;
    bool is_between;  // this one and the next
};
constexpr Source At(int place) { return {place, false}; }
constexpr Source After(int place) { return {place, true}; }
using Pattern = Source[16];

// clang-format off
constexpr Pattern kVertical = {At(5), At(6), At(7), At(8),   At(5), At(6), At(7), At(8),   At(5), At(6), At(7), At(8),   At(5), At(6), At(7), At(8)};
// The left neighbours count from the bottom up, so the top row takes place 3 and the bottom row
// place 0.
constexpr Pattern kHorizontal = {At(3), At(3), At(3), At(3),   At(2), At(2), At(2), At(2),   At(1), At(1), At(1), At(1),   At(0), At(0), At(0), At(0)};
constexpr Pattern kRightDown = {At(4), At(5), At(6), At(7),   At(3), At(4), At(5), At(6),   At(2), At(3), At(4), At(5),   At(1), At(2), At(3), At(4)};
// Runs into the samples above to the right, up to place 12, which is averaged with itself as place
// 13 doesn't exist.
constexpr Pattern kLeftDown = {At(6), At(7), At(8), At(9),   At(7), At(8), At(9), At(10),   At(8), At(9), At(10), At(11),   At(9), At(10), At(11), At(12)};
constexpr Pattern kVerticalRight = {After(4), After(5), After(6), After(7),   At(4), At(5), At(6), At(7),
                                    At(3), After(4), After(5), After(6),      At(2), At(4), At(5), At(6)};
// The last two samples of the right column leave the slope: it would go on with After(9) and
// At(10). The format wants them so.
constexpr Pattern kVerticalLeft = {After(5), After(6), After(7), After(8),   At(6), At(7), At(8), At(9),
                                   After(6), After(7), After(8), At(10),     At(7), At(8), At(9), At(11)};
constexpr Pattern kHorizontalDown = {After(3), At(4), At(5), At(6),      After(2), At(3), After(3), At(4),
                                     After(1), At(2), After(2), At(3),   After(0), At(1), After(1), At(2)};
// The slope runs out at the lowest left sample: both neighbours of After(-1) clamp to place 0,
// which gives that sample unchanged.
constexpr Pattern kHorizontalUp = {After(2), At(2), After(1), At(1),        After(1), At(1), After(0), At(0),
                                   After(0), At(0), After(-1), After(-1),   After(-1), After(-1), After(-1), After(-1)};
// clang-format on

template <const Pattern& kPattern>
void PredictAlong(uint8_t* block) {
    // All neighbours are collected before the first sample is written.
    int line[13];
    for (int i = 0; i < 4; ++i) line[i] = block[(3 - i) * kReconStride - 1];
    for (int i = 4; i < 13; ++i) line[i] = block[i - 5 - kReconStride];
    const auto neighbour = [&line](int place) { return line[std::clamp(place, 0, 12)]; };
#pragma GCC unroll 16
    for (int i = 0; i < 16; ++i) {
        const int place = kPattern[i].place;
        const int sample = kPattern[i].is_between ? (neighbour(place) + neighbour(place + 1) + 1) >> 1
                                                  : (neighbour(place - 1) + 2 * neighbour(place) + neighbour(place + 1) + 2) >> 2;
        block[i / 4 * kReconStride + i % 4] = uint8_t(sample);
    }
}

}  // namespace

void InverseTransform(const int16_t* in, uint8_t* block) {
    Four columns[4];
    // Columns first, then rows; the intermediate values keep full precision, and only the second
    // pass rounds.
    for (int x = 0; x < 4; ++x) columns[x] = InverseCosines(in[x], in[4 + x], in[8 + x], in[12 + x]);
    int16_t differences[16];
    for (int y = 0; y < 4; ++y) {
        // Adding 4 to the first input reaches all four outputs, so one addition rounds the whole
        // row before the shift by 3.
        const Four row = InverseCosines(columns[0][y] + 4, columns[1][y], columns[2][y], columns[3][y]);
        for (int x = 0; x < 4; ++x) differences[4 * y + x] = int16_t(row[x] >> 3);
    }
    AddDifferences(differences, block);
}

// For blocks where only coefficients 0, 1 and 4 may be nonzero; others are ignored. The two passes
// then separate into a part for the row and one for the column, whose sum equals the result of
// InverseTransform.
void InverseTransformAc3(const int16_t* in, uint8_t* block) {
    const Four down = InverseCosines(in[0] + 4, in[4], 0, 0), across = InverseCosines(0, in[1], 0, 0);
    int16_t differences[16];
    for (int i = 0; i < 16; ++i) differences[i] = int16_t((down[i / 4] + across[i % 4]) >> 3);
    AddDifferences(differences, block);
}

// With only a DC, all sixteen differences are equal: 20 gives (20 + 4) >> 3 = 3.
void InverseTransformDc(const int16_t* in, uint8_t* block) {
    int16_t differences[16];
    std::fill_n(differences, 16, int16_t((in[0] + 4) >> 3));
    AddDifferences(differences, block);
}

void InverseWht(const int16_t* in, int16_t (*blocks)[16]) {
    Four columns[4];
    for (int x = 0; x < 4; ++x) columns[x] = InverseHadamard(in[x], in[4 + x], in[8 + x], in[12 + x]);
    for (int y = 0; y < 4; ++y) {
        const Four row = InverseHadamard(columns[0][y] + 3, columns[1][y], columns[2][y], columns[3][y]);
        // Only coefficient 0 of each block is written, in raster order; the others stay as they
        // are. If only in[0] is set, to 13, each block gets (13 + 3) >> 3 = 2.
        for (int x = 0; x < 4; ++x) blocks[4 * y + x][0] = int16_t(row[x] >> 3);
    }
}

// By mode. There are no variants for the picture's border here: blocks there use the constants
// that the caller puts around them.
const Predictor Intra4x4Predictors[10] = {PredictAverage<4, true, true>, PredictTrueMotion<4>,        PredictAlong<kVertical>,
                                          PredictAlong<kHorizontal>,     PredictAlong<kRightDown>,    PredictAlong<kVerticalRight>,
                                          PredictAlong<kLeftDown>,       PredictAlong<kVerticalLeft>, PredictAlong<kHorizontalDown>,
                                          PredictAlong<kHorizontalUp>};

// The last three are averages without the row above, without the left column, and without both.
const Predictor Intra16x16Predictors[7] = {PredictAverage<16, true, true>,
                                           PredictTrueMotion<16>,
                                           PredictFromAbove<16>,
                                           PredictFromLeft<16>,
                                           PredictAverage<16, false, true>,
                                           PredictAverage<16, true, false>,
                                           PredictAverage<16, false, false>};

// In the same order as Intra16x16Predictors, so one mode number, adjusted for the border, serves
// either table.
const Predictor IntraChromaPredictors[7] = {
    PredictAverage<8, true, true>,  PredictTrueMotion<8>,           PredictFromAbove<8>, PredictFromLeft<8>, PredictAverage<8, false, true>,
    PredictAverage<8, true, false>, PredictAverage<8, false, false>};

}  // namespace net::webp
