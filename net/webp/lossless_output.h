#pragma once
#include <cstdint>
#include <optional>
#include <vector>

#include "net/webp/rescaler.h"
#include "net/webp/row_io.h"

namespace net::webp {

/// Cuts out, scales and converts the finished rows of a lossless picture, from top to bottom, into an output buffer.
class LosslessOutput {
public:
    LosslessOutput(const RowIo& io, OutputBuffer& output);

    /// Rows [first_row, end_row) of the picture, `io.width` pixels each.
    void WriteRows(const uint32_t* pixels, int first_row, int end_row);

    int RowsEmitted() const { return rows_emitted_; }

private:
    void ScaleRow(const uint32_t* pixels);
    void EmitRow(const uint32_t* pixels);

    const RowIo io_;
    OutputBuffer& output_;
    int rows_emitted_ = 0;
    std::optional<Rescaler> rescaler_;
    std::vector<uint32_t> unscaled_row_, scaled_row_;
};

}  // namespace net::webp
