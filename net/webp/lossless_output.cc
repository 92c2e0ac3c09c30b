/*
 * Crops finished pixel rows, scales them if asked to and stores them in the output buffer, as RGB
 * bytes or as planes of Y, U, V and alpha. Rows must arrive from top to bottom, each once: the
 * rescaler gathers them as they come, and the place of an output row is just the count of those
 * emitted before.
 */
#include "net/webp/lossless_output.h"

#include <algorithm>

#include "net/webp/alpha_kernels.h"
#include "net/webp/lossless_kernels.h"
#include "net/webp/yuv.h"

namespace net::webp {

LosslessOutput::LosslessOutput(const RowIo& io, OutputBuffer& output) : io_(io), output_(output) {
    if (!io.scale_on) return;
    const int32_t width = io.crop_x1 - io.crop_x0;
    rescaler_.emplace(width, io.crop_y1 - io.crop_y0, io.out_w, io.out_h, int(sizeof(uint32_t)));
    unscaled_row_.resize(width);
    scaled_row_.resize(io.out_w);
}

void LosslessOutput::WriteRows(const uint32_t* pixels, int first_row, int end_row) {
    // Rows outside the crop are passed over: of rows 16 to 31, a crop from 20 to 28 takes 20 to
    // 27.
    for (int y = std::max(first_row, io_.crop_y0); y < std::min(end_row, io_.crop_y1); ++y) {
        const uint32_t* row = pixels + size_t(y - first_row) * io_.width + io_.crop_x0;
        if (rescaler_)
            ScaleRow(row);
        else
            EmitRow(row);
    }
}

// Colors count as much as they are opaque, or what is invisible would shine through at the edges.
void LosslessOutput::ScaleRow(const uint32_t* pixels) {
    // The multiplication changes the row in place, and `pixels` belongs to the caller.
    std::copy_n(pixels, unscaled_row_.size(), unscaled_row_.begin());
    MultiplyArgbRow(unscaled_row_.data(), int(unscaled_row_.size()), false);
    rescaler_->ImportRescalerRow(reinterpret_cast<const uint8_t*>(unscaled_row_.data()));
    while (rescaler_->HasPendingOutput()) {
        rescaler_->ExportRescalerRow(reinterpret_cast<uint8_t*>(scaled_row_.data()));
        MultiplyArgbRow(scaled_row_.data(), int(scaled_row_.size()), true);
        EmitRow(scaled_row_.data());
    }
}

void LosslessOutput::EmitRow(const uint32_t* pixels) {
    const int y = rows_emitted_++;
    if (IsRgbMode(output_.color_mode)) {
        ConvertArgbPixels(pixels, output_.width, output_.color_mode, output_.rgba.Row(y));
        return;
    }
    ArgbRowToY(pixels, output_.y.Row(y), output_.width);
    // Two rows share one of chroma: 6 and 7 both go to row 3, and the flag marks the first of the
    // pair.
    ArgbRowToUv(pixels, output_.u.Row(y / 2), output_.v.Row(y / 2), output_.width, y % 2 == 0);
    if (output_.color_mode == kModeYuva) {
        const uint8_t* alpha = reinterpret_cast<const uint8_t*>(pixels) + 3;
        GatherAlpha(alpha, 0, output_.width, 1, output_.a.Row(y), 0);
    }
}

}  // namespace net::webp
