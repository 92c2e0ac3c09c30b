/*
 * Reads the modes and coefficients of a VP8 key frame's macroblocks, a row at a time, and leaves
 * them ready for prediction and the inverse transforms. ParseIntraModeRow() has to come first in a
 * row: it reads the modes of the whole row and clears the left context. DecodeMacroblock() then
 * goes from left to right and relies on both. Probabilities depend on the neighbours, so modes and
 * nonzero flags of the row above are kept per column, while those to the left are one running
 * value. Coefficients are stored already multiplied by their steps, beside a shape that tells how
 * much of a transform they need.
 */
#include "net/webp/vp8_macroblocks.h"

#include <cstring>

#include "net/webp/vp8_kernels.h"

namespace net::webp {
namespace {

// The trees of RFC 6386, written as the questions that they ask.

uint8_t ReadSegmentId(BoolReader& reader, const uint8_t* p) {
    // The first bit picks a pair of segments, the second one of the pair: p[1] decides between 0
    // and 1, p[2] between 2 and 3.
    return reader.ReadBit(p[0]) ? 2 + reader.ReadBit(p[2]) : reader.ReadBit(p[1]);
}

PredictionMode ReadLumaMode(BoolReader& reader) {
    if (reader.ReadBit(156)) return reader.ReadBit(128) ? TM_PRED : H_PRED;
    return reader.ReadBit(163) ? V_PRED : DC_PRED;
}

PredictionMode ReadChromaMode(BoolReader& reader) {
    if (!reader.ReadBit(142)) return DC_PRED;
    if (!reader.ReadBit(114)) return V_PRED;
    return reader.ReadBit(183) ? TM_PRED : H_PRED;
}

PredictionMode ReadSubBlockMode(BoolReader& reader, const uint8_t* p) {
    if (!reader.ReadBit(p[0])) return B_DC_PRED;
    if (!reader.ReadBit(p[1])) return B_TM_PRED;
    if (!reader.ReadBit(p[2])) return B_VE_PRED;
    if (!reader.ReadBit(p[3])) {
        if (!reader.ReadBit(p[4])) return B_HE_PRED;
        return reader.ReadBit(p[5]) ? B_VR_PRED : B_RD_PRED;
    }
    if (!reader.ReadBit(p[6])) return B_LD_PRED;
    if (!reader.ReadBit(p[7])) return B_VL_PRED;
    return reader.ReadBit(p[8]) ? B_HU_PRED : B_HD_PRED;
}

/// Of a coefficient that is known to be above 1.
inline int ReadLargeValue(BoolReader& reader, const uint8_t* p) {
    if (!reader.ReadBit(p[3])) return reader.ReadBit(p[4]) ? 3 + reader.ReadBit(p[5]) : 2;
    int number;
    if (!reader.ReadBit(p[6]))
        number = reader.ReadBit(p[7]);
    else
        number = reader.ReadBit(p[8]) ? 4 + reader.ReadBit(p[10]) : 2 + reader.ReadBit(p[9]);
    // For example, p[6] giving 0 and p[7] giving 1 select category 1, with base 7 and two more
    // bits, highest first: 1 and 0 make 7 + 2 = 9.
    const Category& category = kCategories[number];
    int extra = 0;
    for (int i = 0; i < category.bit_count; ++i) extra = extra << 1 | reader.ReadBit(category.probabilities[i]);
    return category.base + extra;
}

/// From `position` on, into a cleared block. Answers the position behind the last one that was coded.
int ReadCoefficients(BoolReader& shared_reader, const uint8_t (&bands)[8][3][11], int context, Vp8Headers::Steps steps, int position,
                     int16_t* block) {
    BoolReader reader = shared_reader;  // a copy of our own stays in registers
    const uint8_t* p = bands[kBands[position]][context];
    // p[0] asks whether anything follows. It isn't asked after a zero, where the inner loop goes
    // straight on to p[1]. Zeros up to the end bring `position` to 16, for which kBands needs its
    // 17th entry.
    while (position < 16 && reader.ReadBit(p[0])) {
        while (position < 16 && !reader.ReadBit(p[1])) p = bands[kBands[++position]][0];
        if (position == 16) break;
        const bool is_large = reader.ReadBit(p[2]);
        const int value = reader.ReadSign(is_large ? ReadLargeValue(reader, p) : 1);
        block[kZigzag[position]] = int16_t(value * (position ? steps.ac : steps.dc));
        // The next context is how large this value was: 2 if above 1, 1 if it was 1. After a zero
        // it is 0.
        p = bands[kBands[++position]][is_large ? 2 : 1];
    }
    shared_reader = reader;
    return position;
}

// `end` counts in zigzag order, whose first three places are 0, 1 and 4: just those that
// InverseTransformAc3() looks at. `dc` is tested by itself because it may have come from
// InverseWht() and not from the block's own tokens.
BlockShape ShapeOfBlock(int end, int16_t dc) {
    if (end > 1) return end > 3 ? kFullBlock : kFirstThree;
    return dc ? kOnlyDc : kEmptyBlock;
}

}  // namespace

// Keeps a reference to the headers, which must outlive the parser. The contexts start zeroed, so
// the first row sees B_DC_PRED and no coefficients above it.
MacroblockParser::MacroblockParser(const Vp8Headers& headers)
    : headers_(headers), row_blocks_(size_t(headers.mb_w)), top_modes_(row_blocks_.size()), nz_context_(row_blocks_.size()) {}

bool MacroblockParser::ParseIntraModeRow(BoolReader& modes) {
    left_nz_context_ = {};
    EdgeModes left_modes{};
    for (size_t mb_x = 0; mb_x < row_blocks_.size(); ++mb_x) ParseIntraMode(modes, row_blocks_[mb_x], top_modes_[mb_x], left_modes);
    return !modes.IsPastEnd();
}

void MacroblockParser::ParseIntraMode(BoolReader& reader, Macroblock& block, EdgeModes& top, EdgeModes& left) const {
    block.segment_id = headers_.update_mb_segmentation_map ? ReadSegmentId(reader, headers_.mb_segment_tree_probs) : 0;
    block.no_coeffs = headers_.mb_no_coeff_skip && reader.ReadBit(headers_.prob_skip_false);
    block.uses_4x4 = !reader.ReadBit(145);
    if (block.uses_4x4) {
        for (int i = 0; i < 16; ++i) {
            block.imodes[i] = ReadSubBlockMode(reader, kSubBlockModeProbabilities[top[i % 4]][left[i / 4]]);
            // Block 6, say, reads top[2] and left[1] and then replaces both, so that block 7 finds
            // it to the left and block 10 above.
            top[i % 4] = left[i / 4] = block.imodes[i];
        }
    } else {
        block.imodes[0] = ReadLumaMode(reader);
        // To a neighbour with 4 x 4 modes, this macroblock looks like blocks that all have its one
        // mode. That works because the two sets of modes share their values.
        top.fill(block.imodes[0]);
        left.fill(block.imodes[0]);
    }
    block.chroma_mode = ReadChromaMode(reader);
}

bool MacroblockParser::DecodeMacroblock(int mb_x, BoolReader& tokens) {
    Macroblock& block = row_blocks_[mb_x];
    EdgeContext top = nz_context_[mb_x], left = left_nz_context_;
    if (block.no_coeffs) {
        std::memset(block.shapes, kEmptyBlock, sizeof block.shapes);
        // A macroblock with 4 x 4 modes has no second-order block, so that flag passes through
        // unchanged to the next one that has. The other flags are cleared.
        top = {.dc_nonzero = block.uses_4x4 && top.dc_nonzero};
        left = {.dc_nonzero = block.uses_4x4 && left.dc_nonzero};
    } else {
        // Reader and contexts are copies until the end of the data has been ruled out. A failed
        // attempt thus leaves nothing behind that would disturb the next.
        BoolReader reader = tokens;
        ParseResiduals(reader, block, top, left);
        if (reader.IsPastEnd()) return false;
        tokens = reader;
    }
    nz_context_[mb_x] = top;
    left_nz_context_ = left;
    return true;
}

void MacroblockParser::ParseResiduals(BoolReader& reader, Macroblock& block, EdgeContext& top, EdgeContext& left) const {
    const Vp8Headers::Quantiser& quant = headers_.quant[block.segment_id];
    const auto read = [&](BlockType type, bool& above, bool& beside, Vp8Headers::Steps steps, int16_t* coefficients) {
        const int first = type == kLumaWithoutDc;
        const int end = ReadCoefficients(reader, headers_.probabilities[type], above + beside, steps, first, coefficients);
        // Without DC, reading starts at 1, and an `end` of 1 means that nothing was coded.
        above = beside = end > first;
        return ShapeOfBlock(end, coefficients[0]);
    };
    std::memset(block.coefficients, 0, sizeof block.coefficients);
    // Must come before the luma blocks: it puts their first coefficients in place, which read()
    // then needs for their shapes.
    if (!block.uses_4x4) {
        int16_t dc_values[16] = {};
        if (read(kSecondOrder, top.dc_nonzero, left.dc_nonzero, quant.second_order, dc_values) != kEmptyBlock)
            InverseWht(dc_values, block.coefficients);
    }
    const BlockType luma = block.uses_4x4 ? kLumaWithDc : kLumaWithoutDc;
    int i = 0;
    for (; i < Macroblock::kFirstU; ++i) block.shapes[i] = read(luma, top.luma[i % 4], left.luma[i / 4], quant.luma, block.coefficients[i]);
    for (; i < Macroblock::kFirstV; ++i)
        block.shapes[i] = read(kChroma, top.u[i % 2], left.u[i / 2 % 2], quant.chroma, block.coefficients[i]);
    for (; i < Macroblock::kBlocks; ++i)
        block.shapes[i] = read(kChroma, top.v[i % 2], left.v[i / 2 % 2], quant.chroma, block.coefficients[i]);
}

}  // namespace net::webp
