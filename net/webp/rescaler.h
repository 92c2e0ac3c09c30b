#pragma once
#include <cstddef>
#include <cstdint>
#include <vector>

namespace net::webp {

/// Completes a wanted size of which one side may be 0, keeping the proportions. False when nothing would be left.
bool GetScaledDimensions(int32_t in_width, int32_t in_height, int32_t& width, int32_t& height);

/// Scales a picture row by row: larger by linear interpolation, smaller by averaging, each direction on its own.
/// Import rows; after each, export rows as long as there are some.
class Rescaler {
public:
    /// `channels` bytes make a pixel.
    Rescaler(int32_t in_width, int32_t in_height, int32_t out_width, int32_t out_height, int channels);

    void ImportRescalerRow(const uint8_t* row);
    bool HasPendingOutput() const { return out_row_ < out_height_ && accum_y_ <= 0; }
    void ExportRescalerRow(uint8_t* out);

private:
    void ImportRowGrow(const uint8_t* row);
    void ImportRowShrink(const uint8_t* row);
    void ExportRowGrow(uint8_t* out) const;
    void ExportRowShrink(uint8_t* out);

    const bool grow_x_, grow_y_;
    const int channels_;
    const int32_t in_width_, out_height_;
    const int64_t step_in_x_, step_out_x_, step_in_y_, step_out_y_;
    // Factors that bring sums back to bytes, as fractions of 2^32. One itself doesn't fit and is 0.
    const uint32_t scale_x_, scale_y_, scale_xy_;
    const uint64_t divisor_xy_;  // what `scale_xy_` stands for; taken instead where that has too few bits
    int64_t accum_y_;
    int32_t out_row_ = 0;
    std::vector<uint64_t> acc_row_, cur_row_;  // the sum so far or the row before, and the last imported row
};

}  // namespace net::webp
