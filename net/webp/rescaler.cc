/*
 * Scales pictures in integers, one row at a time. An imported row is first brought to the output
 * width in `cur_row_`; then it is added to `acc_row_` when the height shrinks, or kept beside the
 * row before when it grows. `accum_y_` decides when output is due: an import lowers it, an export
 * raises it, and a row is ready while it is not above 0. Values stay multiplied by their weights
 * until export, which brings them back to bytes. All due rows must be exported before the next
 * import.
 */
#include "net/webp/rescaler.h"

#include <algorithm>
#include <utility>

namespace net::webp {
namespace {

constexpr uint64_t kOne = uint64_t(1) << 32;
constexpr uint64_t kHalf = kOne / 2;
// Beyond a divisor of 2^22 the factor would be below 1024, too coarse, so the export divides
// instead.
constexpr uint64_t kLargestDivisorAsFactor = kOne >> 10;

// A fraction of 0 stands for one. Adding half rounds to the nearest: 5 times a half gives 3.
uint64_t Multiply(uint64_t value, uint32_t fraction) { return fraction ? (value * fraction + kHalf) >> 32 : value; }

/// Roundings add up, and may carry white beyond 255.
uint8_t ScaledByte(uint64_t value) { return uint8_t(std::min<uint64_t>(value, 255)); }

}  // namespace

bool GetScaledDimensions(int32_t in_width, int32_t in_height, int32_t& width, int32_t& height) {
    int64_t scaled_width = width, scaled_height = height;
    // Rounds to the nearest: 3 by 2 with a wanted height of 1 gets the width (3 + 1) / 2 = 2. The
    // input sides must not be 0.
    if (scaled_width == 0) scaled_width = (int64_t(in_width) * scaled_height + in_height / 2) / in_height;
    if (scaled_height == 0) scaled_height = (int64_t(in_height) * scaled_width + in_width / 2) / in_width;
    // Catches two sides of 0 as well as a side that rounds to nothing. The caller's values change
    // only on success.
    if (scaled_width <= 0 || scaled_height <= 0 || scaled_width > INT32_MAX || scaled_height > INT32_MAX) return false;
    width = int32_t(scaled_width);
    height = int32_t(scaled_height);
    return true;
}

// Growing counts the gaps between pixels, so that first and last pixels meet: 2 to 5 gives steps
// of 4 and 1. Shrinking counts whole pixels. The factors are computed from the steps, so the steps
// must stay declared before them.
Rescaler::Rescaler(int32_t in_width, int32_t in_height, int32_t out_width, int32_t out_height, int channels)
    : grow_x_(in_width < out_width),
      grow_y_(in_height < out_height),
      channels_(channels),
      in_width_(in_width),
      out_height_(out_height),
      step_in_x_(grow_x_ ? out_width - 1 : in_width),
      step_out_x_(grow_x_ ? in_width - 1 : out_width),
      step_in_y_(grow_y_ ? in_height - 1 : in_height),
      step_out_y_(grow_y_ ? out_height - 1 : out_height),
      scale_x_(grow_x_ ? 0 : uint32_t(kOne / step_out_x_)),
      scale_y_(uint32_t(kOne / (grow_y_ ? step_in_x_ : step_out_y_))),
      scale_xy_(grow_y_ ? 0 : uint32_t(out_height * kOne / (uint64_t(step_in_x_) * step_in_y_))),
      divisor_xy_(uint64_t(step_in_x_) * step_in_y_ / out_height),
      accum_y_(grow_y_ ? step_out_y_ : step_in_y_),
      acc_row_(size_t(out_width) * channels),
      cur_row_(acc_row_.size()) {}

void Rescaler::ImportRescalerRow(const uint8_t* row) {
    // The last row becomes the row before without a copy; the import then overwrites the older
    // one.
    if (grow_y_) std::swap(acc_row_, cur_row_);
    if (grow_x_)
        ImportRowGrow(row);
    else
        ImportRowShrink(row);
    if (!grow_y_) {
        for (size_t x = 0; x < acc_row_.size(); ++x) acc_row_[x] += cur_row_[x];
    }
    accum_y_ -= step_out_y_;
}

void Rescaler::ImportRowGrow(const uint8_t* row) {
    for (int channel = 0; channel < channels_; ++channel) {
        const uint8_t* in = row + channel;
        int64_t accum = step_in_x_;
        int64_t left = *in;
        // With a single pixel both neighbors are the same one, and `step_out_x_` is 0, so the
        // input never moves on.
        if (in_width_ > 1) in += channels_;
        int64_t right = *in;
        for (size_t x = channel;;) {
            // From 2 to 5 pixels the weights of left and right run 4:0, 3:1, 2:2, 1:3, 0:4.
            cur_row_[x] = uint64_t(right * step_in_x_ + (left - right) * accum);
            x += channels_;
            // Leaves before stepping on, so nothing is read past the end of the input.
            if (x >= cur_row_.size()) break;
            accum -= step_out_x_;
            if (accum < 0) {
                left = right;
                in += channels_;
                right = *in;
                accum += step_in_x_;
            }
        }
    }
}

void Rescaler::ImportRowShrink(const uint8_t* row) {
    for (int channel = 0; channel < channels_; ++channel) {
        const uint8_t* in = row + channel;
        int64_t accum = 0;
        uint64_t sum = 0;
        for (size_t x = channel; x < cur_row_.size(); x += channels_) {
            uint64_t last = 0;
            for (accum += step_in_x_; accum > 0; accum -= step_out_x_) {
                last = *in;
                sum += last;
                in += channels_;
            }
            // The part of the last pixel that belongs to the next sum.
            const uint64_t excess = last * uint64_t(-accum);
            // Pixels a, b, c shrunk to two: the first is 2(a + b) - b = 2a + b, the second 2c + b,
            // each with a total weight of 3.
            cur_row_[x] = sum * step_out_x_ - excess;
            // Divided by `step_out_x_` here, because the next sum is multiplied by it again.
            sum = Multiply(excess, scale_x_);
        }
    }
}

void Rescaler::ExportRescalerRow(uint8_t* out) {
    if (!HasPendingOutput()) return;
    if (grow_y_)
        ExportRowGrow(out);
    else
        ExportRowShrink(out);
    accum_y_ += step_in_y_;
    ++out_row_;
}

void Rescaler::ExportRowGrow(uint8_t* out) const {
    // From 2 to 5 rows, the second import leaves `accum_y_` at -3, and the row before weighs 3/4,
    // 1/2, 1/4 and 0 in the rows that follow. The first import gives 0, so the still empty row
    // before doesn't count.
    const uint64_t before = uint64_t(-accum_y_) * kOne / step_out_y_;  // the weight of the row before
    for (size_t x = 0; x < cur_row_.size(); ++x) {
        const uint64_t value = before ? ((kOne - before) * cur_row_[x] + before * acc_row_[x] + kHalf) >> 32 : cur_row_[x];
        out[x] = ScaledByte(Multiply(value, scale_y_));
    }
}

void Rescaler::ExportRowShrink(uint8_t* out) {
    // The part of the last imported row that belongs to the next row of output.
    const uint32_t excess_part = scale_y_ * uint32_t(-accum_y_);
    for (size_t x = 0; x < acc_row_.size(); ++x) {
        // Tested first, because 0 means nothing is left over here, while Multiply would take it
        // for one.
        const uint64_t excess = excess_part ? Multiply(cur_row_[x], excess_part) : 0;
        const uint64_t sum = acc_row_[x] - excess;
        out[x] = ScaledByte(divisor_xy_ > kLargestDivisorAsFactor ? (sum + divisor_xy_ / 2) / divisor_xy_ : Multiply(sum, scale_xy_));
        // What was held back starts the sum of the next output row.
        acc_row_[x] = excess;
    }
}

}  // namespace net::webp
