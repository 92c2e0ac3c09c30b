/*
 * Turns each row of parsed macroblocks into samples: it predicts, adds the residual, filters,
 * dithers, and hands out the lines that the next row's filter can't change any more. Predictions
 * need unfiltered neighbours, so they work in a small buffer of their own and keep the line above
 * in `top_samples`, while filter and dithering only touch the cache. The cache's last lines,
 * `top_samples` and the noise generator carry over from call to call, which is why rows must come
 * in order and none may be left out.
 */
#include "net/webp/vp8_frame.h"

#include <algorithm>
#include <cstring>

#include "net/webp/vp8_kernels.h"

namespace net::webp {
namespace {

// Chroma holds back half as many, so 8 here leaves it the four rows that the normal filter reads
// above an edge.
constexpr int kFilterLagRows[] = {0, 2, 8};  // by filter type
constexpr uint8_t kAboveThePicture = 127, kLeftOfThePicture = 129;
constexpr int kAboveRight = 4;  // samples beyond a macroblock that predictions read
constexpr int kDitherAmplitudeByChromaIndex[] = {8, 7, 6, 4, 4, 2, 2, 2, 1, 1, 1, 1}, kLeastAmplitude = 4;

// Works out the limits for one segment and kind of macroblock. A level of 20 with sharpness 0
// gives an interior limit of 20 and an edge limit of 60; with sharpness 5 they are min(20 >> 2, 9
// - 5) = 4 and 44. Level 63 gives at most 189, so all fits a byte.
FilterStrength StrengthOfFilter(const Vp8Headers& headers, int segment, bool uses_4x4) {
    int level = headers.loop_filter_level;
    if (headers.segmentation_enabled) level = headers.loop_filter_update_value[segment] + (headers.segment_feature_mode ? 0 : level);
    level = std::min(63, level + headers.ref_frame_delta[0] + (uses_4x4 ? headers.mb_mode_delta[0] : 0));
    // An edge limit of 0 tells FilterRow to skip the macroblock; a level above 0 gives at least 3.
    if (level <= 0) return {};
    const int sharpness = headers.sharpness_level;
    const int interior = std::max(1, sharpness ? std::min(level >> (sharpness > 4 ? 2 : 1), 9 - sharpness) : level);
    return {uint8_t(2 * level + interior), uint8_t(interior), uint8_t((level >= 40) + (level >= 15))};
}

// Only the average must know which neighbours are missing. The other modes simply read the
// constants that stand in for them.
int ModeAtBorder(PredictionMode mode, bool has_left, bool has_top) {
    if (mode != DC_PRED || (has_left && has_top)) return mode;
    if (has_left) return kDcWithoutTop;
    return has_top ? kDcWithoutLeft : kDcWithoutNeighbours;
}

// The shape is the index into the table, so the table's order must match BlockShape. Shape 0 has
// no residual and leaves the prediction as it is.
void AddResidual(const Macroblock& macroblock, int index, uint8_t* block) {
    static constexpr decltype(&InverseTransform) kTransforms[] = {nullptr, InverseTransformDc, InverseTransformAc3, InverseTransform};
    if (const BlockShape shape = macroblock.shapes[index]) kTransforms[shape](macroblock.coefficients[index], block);
}

void ReconstructSubBlocks(const Macroblock& macroblock, uint8_t* samples) {
    // The right neighbour isn't there yet: every row of blocks sees what lies above it.
    uint8_t* const above_right = samples - kReconStride + 16;
    // The copies go beside rows 3, 7 and 11, where the last block of each lower row looks for its
    // samples above to the right.
    for (int y = 4; y < 16; y += 4) std::memcpy(above_right + y * kReconStride, above_right, kAboveRight);
    // Prediction and residual must alternate: each block predicts from the finished samples of
    // those before it.
    for (int i = 0; i < 16; ++i) {
        uint8_t* const block = samples + i / 4 * 4 * kReconStride + i % 4 * 4;
        Intra4x4Predictors[macroblock.imodes[i]](block);
        AddResidual(macroblock, i, block);
    }
}

}  // namespace

Vp8Frame::Component::Component(int size, int mb_w, int lag)
    : size(size),
      lag(lag),
      stride(size * mb_w),
      cache(size_t(stride * (lag + size))),
      top_samples(size_t(stride + kAboveRight), kAboveThePicture) {}

// The normal filter carries a change on from block to block, so it must begin in the corner.
Vp8Frame::Vp8Frame(const Vp8Headers& headers, const RowIo& io, int dither_percent)
    : filter_type_(io.skip_loop_filter ? Vp8Headers::kNoFilter : headers.filter_type),
      lag_(kFilterLagRows[filter_type_]),
      crop_mb_x0_(filter_type_ == Vp8Headers::kNormalFilter ? 0 : std::max(0, io.crop_x0 - lag_) / 16),
      crop_mb_x1_(std::min(headers.mb_w, (io.crop_x1 + 15 + lag_) / 16)),
      crop_mb_y0_(filter_type_ == Vp8Headers::kNormalFilter ? 0 : std::max(0, io.crop_y0 - lag_) / 16),
      crop_mb_y1_(std::min(headers.mb_h, (io.crop_y1 + 15 + lag_) / 16)),
      y_(16, headers.mb_w, lag_),
      u_(8, headers.mb_w, lag_ / 2),
      v_(8, headers.mb_w, lag_ / 2) {
    for (int segment = 0; segment < Vp8Headers::kSegments; ++segment) {
        for (const bool uses_4x4 : {false, true}) filter_strengths_[segment][uses_4x4] = StrengthOfFilter(headers, segment, uses_4x4);
        const int index = std::max(headers.quant[segment].chroma_ac_index, 0);
        // Coarser chroma steps beyond the table's end...
        if (index < int(std::size(kDitherAmplitudeByChromaIndex)))
            dither_amplitudes_[segment] = std::clamp(dither_percent, 0, 100) * 255 / 100 * kDitherAmplitudeByChromaIndex[index] >> 3;
    }
}

YuvRows Vp8Frame::ProcessRow(int mb_y, std::span<const Macroblock> row) {
    // The previous row's last `lag` lines become the lines above this one. They still wait for the
    // filter of this row's top edges.
    for (Component* one : {&y_, &u_, &v_}) std::copy(one->Row(one->size - one->lag), one->Row(one->size), one->cache.begin());
    // All macroblocks are reconstructed, even outside the crop area, because later predictions
    // build on them.
    ReconstructRow(mb_y, row, y_, 0);
    ReconstructRow(mb_y, row, u_, Macroblock::kFirstU);
    ReconstructRow(mb_y, row, v_, Macroblock::kFirstV);
    if (filter_type_ != Vp8Headers::kNoFilter && mb_y >= crop_mb_y0_) FilterRow(mb_y, row);
    DitherRow(row);

    const int begin = mb_y == 0 ? 0 : -lag_;
    const int end = mb_y == crop_mb_y1_ - 1 ? 16 : 16 - lag_;
    return {.first_row = 16 * mb_y + begin,
            .end_row = 16 * mb_y + end,
            .y = y_.Row(begin),
            .u = u_.Row(begin / 2),
            .v = v_.Row(begin / 2),
            .y_stride = y_.stride,
            .uv_stride = u_.stride};
}

void Vp8Frame::ReconstructRow(int mb_y, std::span<const Macroblock> row, Component& component, int first_block) {
    const int size = component.size, blocks_across = size / 4;
    const bool is_luma = first_block == 0;
    uint8_t work_buffer[17 * kReconStride] = {};
    uint8_t* const samples = work_buffer + kReconStride + 8;
    uint8_t* const above = samples - kReconStride;
    // The corner counts as part of the line above in the first row, and as part of the left column
    // in later ones.
    above[-1] = mb_y ? kLeftOfThePicture : kAboveThePicture;
    for (int y = 0; y < size; ++y) samples[y * kReconStride - 1] = kLeftOfThePicture;

    std::vector<uint8_t>& top_samples = component.top_samples;
    // The last macroblock has no neighbour above to the right, so the line's last sample is
    // repeated in the spare places.
    std::fill_n(top_samples.begin() + component.stride, kAboveRight, top_samples[size_t(component.stride) - 1]);
    for (size_t mb_x = 0; mb_x < row.size(); ++mb_x) {
        const Macroblock& macroblock = row[mb_x];
        uint8_t* const top = top_samples.data() + mb_x * size;
        // This also reads the first samples above the next macroblock. They still belong to the
        // row above, since each macroblock overwrites only its own part of the line, and only when
        // it is done.
        std::memcpy(above, top, size + kAboveRight);
        if (is_luma && macroblock.uses_4x4) {
            ReconstructSubBlocks(macroblock, samples);
        } else {
            const int mode = ModeAtBorder(is_luma ? macroblock.imodes[0] : macroblock.chroma_mode, mb_x > 0, mb_y > 0);
            (is_luma ? Intra16x16Predictors : IntraChromaPredictors)[mode](samples);
            int index = first_block;
            for (int y = 0; y < blocks_across; ++y)
                for (int x = 0; x < blocks_across; ++x) AddResidual(macroblock, index++, samples + 4 * (y * kReconStride + x));
        }
        uint8_t* const place = component.Row(0) + mb_x * size;
        for (int y = 0; y < size; ++y)
            for (int x = 0; x < size; x += 8) std::memcpy(place + y * component.stride + x, samples + y * kReconStride + x, 8);
        // Saved from the work buffer, before the filter changes the copy in the cache.
        std::memcpy(top, samples + (size - 1) * kReconStride, size);
        // The right column becomes the next macroblock's left one. Starting at -1 moves the corner
        // along too.
        for (int y = -1; y < size; ++y) samples[y * kReconStride - 1] = samples[y * kReconStride + size - 1];
    }
}

// Filters from left to right, since each macroblock also changes columns of the one to its left.
// Macroblocks outside the crop range are skipped.
void Vp8Frame::FilterRow(int mb_y, std::span<const Macroblock> row) {
    for (int mb_x = crop_mb_x0_; mb_x < crop_mb_x1_; ++mb_x) {
        const Macroblock& macroblock = row[mb_x];
        const FilterStrength strength = filter_strengths_[macroblock.segment_id][macroblock.uses_4x4];
        if (!strength.edge_limit) continue;
        const bool has_residual = std::any_of(macroblock.shapes, std::end(macroblock.shapes), [](BlockShape shape) { return shape; });
        // The picture's own borders are no edges. A macroblock that was predicted as a whole and
        // has no residual has no steps inside, so its inner edges are left alone.
        const FilteredEdges edges{.left = mb_x > 0, .top = mb_y > 0, .inner_edges = macroblock.uses_4x4 || has_residual};
        if (filter_type_ == Vp8Headers::kSimpleFilter)
            FilterSimply(y_.Row(0) + 16 * mb_x, y_.stride, strength, edges);
        else
            FilterNormally(y_.Row(0) + 16 * mb_x, y_.stride, u_.Row(0) + 8 * mb_x, v_.Row(0) + 8 * mb_x, u_.stride, strength, edges);
    }
}

/// Where a block's colour is a single one, though the frame could have said more.
void Vp8Frame::DitherRow(std::span<const Macroblock> row) {
    const auto is_flat = [](BlockShape shape) { return shape <= kOnlyDc; };
    for (int mb_x = crop_mb_x0_; mb_x < crop_mb_x1_; ++mb_x) {
        const Macroblock& macroblock = row[mb_x];
        const int amplitude = dither_amplitudes_[macroblock.segment_id];
        if (amplitude < kLeastAmplitude || macroblock.no_coeffs) continue;
        // U and V are dithered only together: one block with more than a DC in either rules out
        // both.
        if (!std::all_of(macroblock.shapes + Macroblock::kFirstU, std::end(macroblock.shapes), is_flat)) continue;
        for (Component* one : {&u_, &v_}) {
            for (int i = 0; i < one->size * one->size; ++i) {
                uint8_t& sample = one->Row(i / one->size)[mb_x * one->size + i % one->size];
                // The generator yields less than 2^31, so the shift leaves 0 to 511 and the noise
                // is -256 to 255. With an amplitude of 255 a sample changes by -16 to 16.
                const int noise = int(noise_() >> 22) - 256;
                sample = uint8_t(std::clamp(sample + (((amplitude * noise >> 8) + 8) >> 4), 0, 255));
            }
        }
    }
}

}  // namespace net::webp
