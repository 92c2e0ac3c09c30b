#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

#include "net/webp/incremental_decoder.h"
#include "net/webp/testing/lossless_writer.h"
#include "net/webp/testing/lossy_writer.h"

using namespace net::webp;
using enum DecodeStatus;

namespace {

// The pixels; none when the file is refused or ends too early.
std::vector<uint8_t> Decode(const std::string& file, size_t piece_size, OutputColorMode mode, const DecoderOptions& options) {
    OutputBuffer output;
    output.color_mode = mode;
    IncrementalDecoder decoder(output, &options);
    DecodeStatus status = kPaused;
    for (size_t at = 0; status == kPaused && at < file.size(); at += piece_size)
        status = decoder.AppendToDecoder({reinterpret_cast<const uint8_t*>(file.data()) + at, std::min(piece_size, file.size() - at)});
    if (status != kOk) return {};
    const uint8_t* pixels = output.owned_block.get();
    return {pixels, pixels + output.rgba.size + output.y.size + output.u.size + output.v.size + output.a.size};
}

// Any bytes are a lossy frame if there are enough of them, so they are repeated. Some stand for the alpha, too.
std::string LossyFile(uint32_t width, uint32_t height, uint8_t kind, const std::string& bytes) {
    std::string frame;
    while (frame.size() < 1500) frame += bytes;
    frame.replace(0, 10, LittleEndian(1 << 4 | 600 << 5, 3) + "\x9d\x01\x2a" + LittleEndian(width, 2) + LittleEndian(height, 2));
    for (size_t i = 610; i < 631; ++i) frame[i] &= (i - 610) % 3 ? 0 : 63;  // the sizes of partitions
    if (kind < 128) return WrapLossyInRiff(frame);
    const bool is_raw = kind & 64;
    return WrapLossyInRiff(frame, char((kind & 0x1c) | !is_raw) + (is_raw ? frame + frame + frame : bytes));
}

}  // namespace

// A picture has the same pixels, or is refused, whatever the pieces it comes in.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    if (size < 8) return 0;
    ImageFeatures features;
    ContainerHeaders headers;
    ReadImageFeatures({bytes, size}, features);
    ParseHeadersForDecoding({bytes, size}, headers);

    // The rest gets good headers, of a small picture.
    const uint32_t width = 1 + bytes[0] % 64, height = 1 + bytes[1] % 64;
    const std::string rest(bytes + 6, bytes + size);
    const std::string file = bytes[5] & 1 ? LossyFile(width, height, bytes[5], rest)
                                          : WrapInRiff("\x2f" + LittleEndian((width - 1) | (height - 1) << 14, 4) + rest);

    DecoderOptions options;
    options.crop_on = bytes[2] & 1;
    options.crop_x0 = int32_t(width / 4);
    options.crop_y0 = int32_t(height / 3);
    options.crop_w = int32_t(width / 2 + 1);
    options.crop_h = int32_t(height / 2 + 1);
    options.scale_on = bytes[2] & 2;
    options.out_w = bytes[3] / 2;
    options.out_h = bytes[4] / 2;
    options.flip = bytes[3] & 1;
    options.point_sampled_chroma = bytes[4] & 1;
    options.dither_percent = options.alpha_dither_percent = bytes[4];
    const auto mode = OutputColorMode(bytes[2] / 4 % 13);
    if (Decode(file, file.size(), mode, options) != Decode(file, 1 + file.size() / (2 + bytes[0] / 8), mode, options)) std::abort();
    return 0;
}
