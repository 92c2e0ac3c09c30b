#pragma once
#include <cstdint>
#include <vector>

#include "net/webp/output_buffer.h"

namespace net::webp {

// A pixel is a word: alpha in the highest byte, then red, green and blue.

/// One of the steps by which the encoder made the picture easier to compress.
struct LosslessTransform {
    enum Kind { kPredictor, kCrossColor, kSubtractGreen, kColorIndexing };

    Kind kind = kPredictor;
    int bits = 0;                // tiles of 2^bits pixels; or 2^bits palette indices to a pixel
    int width = 0, height = 0;   // of the picture it applies to
    std::vector<uint32_t> data;  // a word for each tile, or the palette of 2^(8 >> bits) colors
};

/// Undoes a transform on some rows. `in` may be `out`. Before `out` lies room for one row more, where predictions keep
/// the row above the next call's first.
void ApplyInverseTransform(const LosslessTransform& transform, int first_row, int end_row, const uint32_t* in, uint32_t* out);

/// Turns bytes that hold palette indices into alpha, which stands in the green of the palette's colors.
void ExpandColorIndexAlpha(const LosslessTransform& transform, int row_count, const uint8_t* in, uint8_t* out);

/// Adds to each pixel what the predictor of this number makes of its neighbours. `above` is the pixel above the first;
/// the one to the left of the first must be there, too.
using AddPredictions = void (*)(uint32_t* pixels, const uint32_t* above, int count);
extern const AddPredictions kLosslessPredictors[16];

/// Writes pixels as they lie in memory in one of the RGB modes.
void ConvertArgbPixels(const uint32_t* pixels, int count, OutputColorMode mode, uint8_t* out);

}  // namespace net::webp
