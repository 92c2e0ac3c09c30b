#pragma once
#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <vector>

#include "net/webp/color_cache.h"
#include "net/webp/lossless_codes.h"
#include "net/webp/lossless_kernels.h"
#include "net/webp/lossless_output.h"
#include "net/webp/memory.h"
#include "net/webp/row_io.h"

namespace net::webp {

/// Decodes one lossless picture, as far as its data has come.
///
///     Vp8lDecoder decoder;
///     decoder.SetBuffer(data, is_complete);
///     decoder.DecodeLosslessHeader(io);       // tells the size; kCorruptData may only mean that data is missing
///     decoder.DecodeLosslessImage(params);    // kPaused: again after SetBuffer() with more
class Vp8lDecoder {
public:
    /// The picture's data from its first byte on. Borrowed.
    void SetBuffer(std::span<const uint8_t> data, bool is_complete);

    /// Begins anew, whatever went before.
    DecodeStatus DecodeLosslessHeader(RowIo& io);

    /// Writes finished rows to the output as it goes. The parameters must be the same each time.
    DecodeStatus DecodeLosslessImage(DecodeParams& params);

    /// In place of those two, for a stream that holds a lossy picture's alpha in its green and doesn't tell its own size.
    bool DecodeLosslessAlphaHeader(int width, int height);
    bool DecodeLosslessAlphaRows(int end_row, uint8_t* plane);  // those that haven't been written yet

private:
    // Where reading stands. A copy leads back there.
    struct Progress {
        LosslessBitReader reader;
        size_t pixels_decoded = 0;
        ColorCache cache;
    };

    // How the pixels of the picture, or of a small one within it, are written.
    struct PixelCodes {
        uint32_t GroupIndex(int x, int y) const {
            return group_map.empty() ? 0 : group_map[size_t(y >> map_bits) * map_width + (x >> map_bits)];
        }

        LosslessCodes codes;
        // Which group of codes holds for each block of 2^map_bits pixels. Empty when there is only one.
        std::vector<uint32_t> group_map;
        int map_bits = 0, map_width = 0;
    };

    using RowHook = std::function<void(int end_row)>;

    DecodeStatus ReadHeader(RowIo& io);
    bool ReadTransformsAndCodes();
    bool ReadTransform(int& width, int height);
    bool ReadPixelCodes(int width, int height, bool is_top, Progress& progress, PixelCodes& codes);
    bool ReadSubImage(int width, int height, std::vector<uint32_t>& pixels);
    template <class Pixel>  // a word, or only its green
    static DecodeStatus DecodePixels(const PixelCodes& codes, Progress& progress, Pixel* pixels, int width, int height, int last_row,
                                     bool is_complete, const RowHook& row_hook);

    DecodeStatus SetUpImage(DecodeParams& params);
    void OutputRows(int end_row, uint8_t* alpha_plane);

    std::span<const uint8_t> data_;
    bool is_complete_ = false;

    Progress progress_;
    std::vector<LosslessTransform> transforms_;
    PixelCodes codes_;
    int coded_width_ = 0;  // several palette indices may share a pixel

    RowIo io_;
    OwnedArray<uint32_t> pixels_;
    OwnedArray<uint8_t> indices_;      // in their place, for alpha that only has a palette
    std::vector<uint32_t> row_cache_;  // the row above, then rows on their way through the transforms
    int rows_output_ = 0;
    std::optional<LosslessOutput> output_;
};

}  // namespace net::webp
