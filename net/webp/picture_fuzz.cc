#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

#include "net/webp/container.h"
#include "net/webp/vp8l_decoder.h"

using namespace net::webp;
using enum DecodeStatus;

namespace {

// Gives the pixels, or the status where there are none. The stream comes in pieces, each time at another place.
std::pair<DecodeStatus, std::vector<uint8_t>> Decode(std::span<const uint8_t> stream, size_t piece_size, OutputColorMode mode,
                                                     const DecoderOptions& options) {
    OutputBuffer output;
    output.color_mode = mode;
    DecodeParams params{&output, &options};
    Vp8lDecoder decoder;
    RowIo io;
    bool has_header = false;
    DecodeStatus status = kPaused;
    for (size_t size = 0; status == kPaused && size < stream.size();) {
        size = std::min(stream.size(), size + piece_size);
        const std::vector<uint8_t> piece(stream.begin(), stream.begin() + size);
        decoder.SetBuffer(piece, size == stream.size());
        if (!has_header) {
            if (decoder.DecodeLosslessHeader(io) != kOk) continue;
            has_header = true;
            if (const DecodeStatus allocated = AllocateOutputBuffer(io.width, io.height, &options, output); allocated != kOk)
                return {allocated, {}};
        }
        status = decoder.DecodeLosslessImage(params);
    }
    if (status != kOk) return {kCorruptData, {}};
    const uint8_t* pixels = output.owned_block.get();
    return {kOk, {pixels, pixels + (IsRgbMode(mode) ? output.rgba.size : output.y.size)}};
}

}  // namespace

// A picture has the same pixels, or is refused, whatever the pieces it comes in.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    if (size < 8) return 0;
    ImageFeatures features;
    ContainerHeaders headers;
    ReadImageFeatures({bytes, size}, features);
    ParseHeadersForDecoding({bytes, size}, headers);

    // Most inputs get a good image header, of a small picture.
    const uint32_t width = bytes[0] % 64, height = bytes[1] % 64;
    const uint32_t header = width | height << 14;
    std::vector<uint8_t> stream{0x2f, uint8_t(header), uint8_t(header >> 8), uint8_t(header >> 16), uint8_t(header >> 24)};
    stream.insert(stream.end(), bytes + 5, bytes + size);

    DecoderOptions options;
    options.crop_on = bytes[2] & 1;
    options.crop_x0 = int32_t(width / 4);
    options.crop_y0 = int32_t(height / 3);
    options.crop_w = int32_t(width / 2 + 1);
    options.crop_h = int32_t(height / 2 + 1);
    options.scale_on = bytes[2] & 2;
    options.out_w = bytes[3];
    options.out_h = bytes[4];
    const auto mode = OutputColorMode(bytes[2] / 4 % 13);
    if (Decode(stream, stream.size(), mode, options) != Decode(stream, 1 + stream.size() / 5, mode, options)) std::abort();
    return 0;
}
