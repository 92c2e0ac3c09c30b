/*
 * Turns decoded YUV rows into rows of the output buffer. PutRows cuts each batch down to the crop
 * and hands the remaining rows to one of four writers: scaled, planar, smoothly upsampled or point
 * sampled. Packed colors meet in EmitPacked, which needs a chroma sample for each pixel and writes
 * at rows_emitted_; planar output is copied into its planes. Rows must come in order from the top,
 * because the saved odd row, the rescalers and the counters carry over between calls.
 */
#include "net/webp/lossy_output.h"

#include <algorithm>

#include "net/webp/alpha_kernels.h"
#include "net/webp/lossless_kernels.h"
#include "net/webp/yuv.h"

namespace net::webp {

// Rounds up, so an odd length keeps its last chroma sample: 5 pixels have 3, and 1 has 1.
static int ChromaLength(int length) { return length - length / 2; }

LossyOutput::LossyOutput(const RowIo& io, OutputBuffer& output)
    : io_(io),
      output_(output),
      width_(io.crop_x1 - io.crop_x0),
      height_(io.crop_y1 - io.crop_y0),
      wide_u_(size_t(width_)),
      wide_v_(size_t(width_)),
      pixels_(size_t(output.width)) {
    if (!io.scale_on) return;
    const bool is_rgb = IsRgbMode(output.color_mode);
    rescale_y_.emplace(width_, height_, io.out_w, io.out_h);
    // Packed colors need chroma for every output pixel, so this rescaler does the upsampling too;
    // planar output wants it half as large, rounded up.
    rescale_u_.emplace(ChromaLength(width_), ChromaLength(height_), is_rgb ? io.out_w : ChromaLength(io.out_w),
                       is_rgb ? io.out_h : ChromaLength(io.out_h));
    // Copied while still fresh: V then finishes its rows together with U, and alpha with luma,
    // which the Emit methods rely on.
    rescale_v_.emplace(*rescale_u_);
    rescale_a_.emplace(*rescale_y_);
}

void LossyOutput::PutRows(const YuvRows& rows) {
    const bool has_alpha = rows.a && HasAlpha(output_.color_mode);
    for (int y = std::max(rows.first_row, io_.crop_y0); y < std::min(rows.end_row, io_.crop_y1); ++y) {
        const ptrdiff_t line = y - rows.first_row;
        const ptrdiff_t chroma = line / 2 * rows.uv_stride + io_.crop_x0 / 2;
        const Row row{rows.y + line * rows.y_stride + io_.crop_x0, rows.u + chroma, rows.v + chroma,
                      has_alpha ? rows.a + line * io_.width + io_.crop_x0 : nullptr};
        // The writers judge parity by y - crop_y0, which matches the pairing of chroma rows only
        // while crop_y0 is even.
        if (io_.scale_on)
            WriteRowScaled(y - io_.crop_y0, row);
        else if (!IsRgbMode(output_.color_mode))
            WriteRowPlanar(y - io_.crop_y0, row);
        else if (io_.smooth_chroma)
            WriteRowUpsampled(y - io_.crop_y0, row);
        else
            WriteRowPointSampled(row);
    }
}

void LossyOutput::WriteRowPlanar(int y, const Row& row) {
    std::copy_n(row.y, width_, output_.y.Row(y));
    if (y % 2 == 0) {
        std::copy_n(row.u, ChromaLength(width_), output_.u.Row(y / 2));
        std::copy_n(row.v, ChromaLength(width_), output_.v.Row(y / 2));
    }
    if (row.a)
        std::copy_n(row.a, width_, output_.a.Row(y));
    else if (output_.color_mode == kModeYuva)
        std::fill_n(output_.a.Row(y), width_, 255);
    ++rows_emitted_;
}

void LossyOutput::WriteRowPointSampled(const Row& row) {
    PointSampleChroma(row.u, wide_u_.data(), width_);
    PointSampleChroma(row.v, wide_v_.data(), width_);
    EmitPacked({row.y, wide_u_.data(), wide_v_.data(), row.a});
}

/// An odd row and the even one below it lie between the same two rows of chroma. The first and the last row have only their own.
void LossyOutput::WriteRowUpsampled(int y, const Row& row) {
    const auto emit = [this](const Row& near, const Row& far) {
        FancyUpsampleChroma(near.u, far.u, wide_u_.data(), width_);
        FancyUpsampleChroma(near.v, far.v, wide_v_.data(), width_);
        EmitPacked({near.y, wide_u_.data(), wide_v_.data(), near.a});
    };
    const bool is_odd = y % 2;
    // With 4 rows, row 0 goes out alone, row 1 waits, row 2 releases 1 and 2, and row 3 goes out
    // alone, as no even row follows it.
    if (y == 0 || (is_odd && y == height_ - 1)) return emit(row, row);
    if (is_odd) {
        // Copied, so that the caller may reuse its rows before the next call.
        saved_y_.assign(row.y, row.y + width_);
        saved_u_.assign(row.u, row.u + ChromaLength(width_));
        saved_v_.assign(row.v, row.v + ChromaLength(width_));
        if (row.a) saved_a_.assign(row.a, row.a + width_);
        return;
    }
    const Row above{saved_y_.data(), saved_u_.data(), saved_v_.data(), row.a ? saved_a_.data() : nullptr};
    emit(above, row);
    emit(row, above);
}

void LossyOutput::EmitPacked(const Row& row) {
    YuvRowToArgb(row.y, row.u, row.v, pixels_.data(), output_.width);
    // On a little-endian machine byte 3 of a pixel is its top one, the A of ARGB.
    if (row.a) SpreadAlpha(row.a, 0, output_.width, 1, reinterpret_cast<uint8_t*>(pixels_.data()) + 3, 0);
    ConvertArgbPixels(pixels_.data(), output_.width, output_.color_mode, output_.rgba.Row(rows_emitted_++));
}

// Scaling

void LossyOutput::ScaledPlane::Import(const uint8_t* row) {
    // One input row can finish no output row, one or several; they are drained before the next
    // import.
    rescaler.ImportRescalerRow(row);
    while (rescaler.HasPendingOutput()) rescaler.ExportRescalerRow(finished.emplace_back(width).data());
}

/// Empty when there is none.
LossyOutput::Bytes LossyOutput::ScaledPlane::Take() {
    if (finished.empty()) return {};
    Bytes row = std::move(finished.front());
    finished.pop_front();
    return row;
}

void LossyOutput::WriteRowScaled(int y, const Row& row) {
    const bool is_rgb = IsRgbMode(output_.color_mode);
    saved_y_.assign(row.y, row.y + width_);
    if (row.a && !is_rgb) MultiplyByteRow(saved_y_.data(), row.a, width_, false);  // what is invisible mustn't shine through
    rescale_y_->Import(saved_y_.data());
    if (row.a) rescale_a_->Import(row.a);
    if (y % 2 == 0) {
        rescale_u_->Import(row.u);
        rescale_v_->Import(row.v);
    }
    if (is_rgb) return EmitScaledPacked();
    EmitScaledPlanar();
}

void LossyOutput::EmitScaledPacked() {
    while (!rescale_y_->finished.empty() && !rescale_u_->finished.empty()) {
        const Bytes y = rescale_y_->Take(), u = rescale_u_->Take(), v = rescale_v_->Take(), a = rescale_a_->Take();
        EmitPacked({y.data(), u.data(), v.data(), a.empty() ? nullptr : a.data()});
    }
}

void LossyOutput::EmitScaledPlanar() {
    for (; !rescale_u_->finished.empty(); ++chroma_rows_emitted_) {
        std::copy_n(rescale_u_->Take().data(), rescale_u_->width, output_.u.Row(chroma_rows_emitted_));
        std::copy_n(rescale_v_->Take().data(), rescale_v_->width, output_.v.Row(chroma_rows_emitted_));
    }
    for (; !rescale_y_->finished.empty(); ++rows_emitted_) {
        Bytes y = rescale_y_->Take(), a = rescale_a_->Take();
        if (output_.color_mode == kModeYuva) {
            // An opaque picture imports no alpha, so Take gave an empty row, which becomes 255
            // throughout; a real row already has this length and stays.
            a.resize(y.size(), 255);
            // Takes back the multiplication that WriteRowScaled did before scaling.
            MultiplyByteRow(y.data(), a.data(), output_.width, true);
            std::copy(a.begin(), a.end(), output_.a.Row(rows_emitted_));
        }
        std::copy(y.begin(), y.end(), output_.y.Row(rows_emitted_));
    }
}

}  // namespace net::webp
