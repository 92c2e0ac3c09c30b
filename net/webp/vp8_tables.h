#pragma once
#include <cstdint>

namespace net::webp {

// The numbers of RFC 6386 that key frames need.

/// How a block of 4 x 4 is predicted. The first four are also the ways of whole macroblocks.
enum PredictionMode : uint8_t {
    B_DC_PRED,
    B_TM_PRED,
    B_VE_PRED,
    B_HE_PRED,
    B_RD_PRED,
    B_VR_PRED,
    B_LD_PRED,
    B_VL_PRED,
    B_HD_PRED,
    B_HU_PRED,
    DC_PRED = B_DC_PRED,
    TM_PRED = B_TM_PRED,
    V_PRED = B_VE_PRED,
    H_PRED = B_HE_PRED,
};

/// Blocks of each kind have their own probabilities.
enum BlockType { kLumaWithoutDc, kSecondOrder, kChroma, kLumaWithDc };
using CoefficientProbabilities = uint8_t[4][8][3][11];  // by block type, band, context, and branch of the tree

inline constexpr uint8_t kZigzag[16] = {0, 1, 4, 8, 5, 2, 3, 6, 9, 12, 13, 10, 7, 11, 14, 15};
inline constexpr uint8_t kBands[17] = {0, 1, 2, 3, 6, 4, 5, 6, 6, 6, 6, 6, 6, 6, 6, 7, 0};  // the last is looked up, never used

/// Large coefficients: a base, and bits with these probabilities to add to it.
struct Category {
    int base, bit_count;
    uint8_t probabilities[11];
};
inline constexpr Category kCategories[6] = {
    {5, 1, {159}},
    {7, 2, {165, 145}},
    {11, 3, {173, 148, 140}},
    {19, 4, {176, 155, 140, 135}},
    {35, 5, {180, 157, 141, 134, 130}},
    {67, 11, {254, 254, 243, 230, 196, 177, 153, 140, 133, 130, 129}},
};

extern const uint8_t kSubBlockModeProbabilities[10][10][9];  // by the mode above, the mode to the left, and branch
extern const CoefficientProbabilities kCoefficientUpdateProbabilities, kDefaultCoefficientProbabilities;
extern const uint16_t kDcSteps[128], kAcSteps[128];

}  // namespace net::webp
