#pragma once
#include <cstdint>

#include "net/webp/output_buffer.h"

namespace net::webp {

/// The size of a coded picture, and what of it goes out.
struct RowIo {
    int32_t width = 0, height = 0;
    int32_t crop_x0 = 0, crop_x1 = 0, crop_y0 = 0, crop_y1 = 0;
    bool scale_on = false;
    int32_t out_w = 0, out_h = 0;

    // Lossy pictures only.
    bool skip_loop_filter = false;
    bool smooth_chroma = false;
};

/// False when the options (which may be null) don't fit the picture's size. Pictures whose own colors are YUV are cut at
/// even places only.
bool ApplyOptionsToIo(const DecoderOptions* options, RowIo& io, OutputColorMode source_mode);

/// Whether the buffer is sound, and as large as what goes out.
bool FitsOutput(const RowIo& io, const OutputBuffer& output);

/// Where the rows of one picture go.
struct DecodeParams {
    OutputBuffer* output = nullptr;
    const DecoderOptions* options = nullptr;  // null for defaults
    int32_t last_y = 0;                       // rows finished so far
};

}  // namespace net::webp
