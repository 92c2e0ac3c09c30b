#pragma once
#include <array>

#include "net/webp/vp8_headers.h"

namespace net::webp {

/// What a block's coefficients need: the less there is, the cheaper the transform.
enum BlockShape : uint8_t { kEmptyBlock, kOnlyDc, kFirstThree, kFullBlock };

/// 16 x 16 pixels as the frame describes them: a prediction, and what to add to it.
struct Macroblock {
    static constexpr int kFirstU = 16, kFirstV = 20, kBlocks = 24;  // after the blocks of luma; each 4 x 4, in raster order

    int16_t coefficients[kBlocks][16];  // multiplied by their steps; of an empty block, anything
    BlockShape shapes[kBlocks];
    bool uses_4x4;
    PredictionMode imodes[16];  // only the first, unless `uses_4x4`
    PredictionMode chroma_mode;
    bool no_coeffs;
    uint8_t segment_id;
};

/// Reads a frame's macroblocks, row by row: first the modes of the whole row, then the coefficients of one after the other.
class MacroblockParser {
public:
    explicit MacroblockParser(const Vp8Headers& headers);

    /// Begins the next row. False when the first partition has ended too early.
    bool ParseIntraModeRow(BoolReader& modes);
    /// False when the tokens' data has ended too early: then all is as before, and it can be tried again with more.
    bool DecodeMacroblock(int mb_x, BoolReader& tokens);
    std::span<const Macroblock> row_blocks() const { return row_blocks_; }

private:
    /// Which of the blocks along a macroblock's edge had coefficients. Their neighbours are likely to have some, too.
    struct EdgeContext {
        bool luma[4] = {}, u[2] = {}, v[2] = {}, dc_nonzero = false;  // the last is the block of the second order
    };
    using EdgeModes = std::array<PredictionMode, 4>;

    void ParseIntraMode(BoolReader& reader, Macroblock& block, EdgeModes& top, EdgeModes& left) const;
    void ParseResiduals(BoolReader& reader, Macroblock& block, EdgeContext& top, EdgeContext& left) const;

    const Vp8Headers& headers_;
    std::vector<Macroblock> row_blocks_;
    std::vector<EdgeModes> top_modes_;
    std::vector<EdgeContext> nz_context_;  // of the row above
    EdgeContext left_nz_context_;
};

}  // namespace net::webp
