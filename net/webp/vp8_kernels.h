#pragma once
#include <cstdint>

#include "net/webp/vp8_tables.h"

namespace net::webp {

// The arithmetic that turns a macroblock into samples (RFC 6386, sections 12 and 14). All of it works in a buffer with rows of
// kReconStride bytes, in which a block's neighbours lie above it and to its left.

inline constexpr int kReconStride = 32;

/// Add 4 x 4 differences to a prediction. The second looks only at coefficients 0, 1 and 4, the third at the first.
void InverseTransform(const int16_t* coefficients, uint8_t* block);
void InverseTransformAc3(const int16_t* coefficients, uint8_t* block);
void InverseTransformDc(const int16_t* coefficients, uint8_t* block);
/// Gives each of 16 blocks its first coefficient.
void InverseWht(const int16_t* coefficients, int16_t (*blocks)[16]);

using Predictor = void (*)(uint8_t* block);
extern const Predictor Intra4x4Predictors[10];  // by PredictionMode; they read four samples beyond the row above
/// By PredictionMode, and then the three forms of DC_PRED at the picture's border.
enum { kDcWithoutTop = 4, kDcWithoutLeft, kDcWithoutNeighbours };
extern const Predictor Intra16x16Predictors[7], IntraChromaPredictors[7];

}  // namespace net::webp
