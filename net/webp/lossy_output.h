#pragma once
#include <deque>
#include <optional>
#include <vector>

#include "net/webp/rescaler.h"
#include "net/webp/row_io.h"

namespace net::webp {

/// Rows [first_row, end_row) of a lossy picture, beginning with an even one. U and V are half as wide and high.
struct YuvRows {
    int first_row = 0, end_row = 0;
    const uint8_t *y = nullptr, *u = nullptr, *v = nullptr;
    const uint8_t* a = nullptr;  // null when the picture is opaque; its rows are as long as the picture is wide
    ptrdiff_t y_stride = 0, uv_stride = 0;
};

/// Cuts out, scales and converts the finished rows of a lossy picture, from top to bottom, into an output buffer.
class LossyOutput {
public:
    LossyOutput(const RowIo& io, OutputBuffer& output);

    void PutRows(const YuvRows& rows);
    /// With smooth chroma an odd row waits for the chroma of the next.
    int RowsEmitted() const { return rows_emitted_; }

private:
    using Bytes = std::vector<uint8_t>;
    struct Row {
        const uint8_t *y, *u, *v, *a;
    };
    /// Luma and chroma finish their rows at different moments, so each keeps them until the other has caught up.
    struct ScaledPlane {
        ScaledPlane(int in_width, int in_height, int out_width, int out_height)
            : rescaler(in_width, in_height, out_width, out_height, 1), width(size_t(out_width)) {}
        void Import(const uint8_t* row);
        Bytes Take();

        Rescaler rescaler;
        const size_t width;
        std::deque<Bytes> finished;
    };

    // `y` counts from the top of what is wanted.
    void WriteRowPlanar(int y, const Row& row);
    void WriteRowPointSampled(const Row& row);
    void WriteRowUpsampled(int y, const Row& row);
    void WriteRowScaled(int y, const Row& row);
    void EmitScaledPacked();
    void EmitScaledPlanar();
    void EmitPacked(const Row& row);  // with U and V for each pixel

    const RowIo io_;
    OutputBuffer& output_;
    const int width_, height_;  // before scaling
    int rows_emitted_ = 0, chroma_rows_emitted_ = 0;
    Bytes wide_u_, wide_v_;
    std::vector<uint32_t> pixels_;
    Bytes saved_y_, saved_u_, saved_v_, saved_a_;  // the odd row that waits
    std::optional<ScaledPlane> rescale_y_, rescale_u_, rescale_v_, rescale_a_;
};

}  // namespace net::webp
