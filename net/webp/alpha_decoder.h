#pragma once
#include <optional>

#include "net/webp/vp8l_decoder.h"

namespace net::webp {

/// The transparency of a lossy picture, which lies in a chunk of its own: as it is, or as the green of a lossless stream. Decodes no more
/// rows than it is asked for.
class AlphaDecoder {
public:
    /// `alpha_dithering`, 0 to 100, is for planes whose encoder has reduced them to few levels.
    AlphaDecoder(const RowIo& io, int alpha_dithering) : io_(io), alpha_dithering_(alpha_dithering) {}

    /// `chunk` is the whole payload each time, wherever it lies by then. Answers the plane, with rows as long as the picture is wide,
    /// finished up to `end_row`. Null when the chunk is damaged or there is no memory.
    const uint8_t* DecodeAlphaRows(std::span<const uint8_t> chunk, int end_row);

private:
    bool Begin(std::span<const uint8_t> chunk);

    const RowIo io_;
    const int alpha_dithering_;
    int filter_ = 0;
    bool level_smoothing_ = false;
    std::optional<Vp8lDecoder> lossless_decoder_;
    OwnedArray<uint8_t> plane_;
    int rows_decoded_ = 0;
};

/// Softens the steps between the levels of a plane that has only a few. False for a strength outside 0 to 100.
bool SmoothAlphaLevels(uint8_t* data, int width, int height, ptrdiff_t stride, int strength);

}  // namespace net::webp
