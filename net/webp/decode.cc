#include "net/webp/decode.h"

#include <algorithm>

#include "net/webp/vp8l_decoder.h"

namespace net::webp {

using enum DecodeStatus;

DecodeStatus DecodePicture(std::span<const uint8_t> data, DecoderConfig& config) {
    ContainerHeaders headers;
    if (const DecodeStatus status = ReadImageFeatures(data, config.features); status != kOk) return status;
    if (const DecodeStatus status = ParseHeadersForDecoding(data, headers); status != kOk) return status;
    if (!headers.is_lossless) return kUnsupported;

    const std::span<const uint8_t> image = data.subspan(headers.offset);
    const bool is_complete = image.size() >= headers.compressed_size;
    Vp8lDecoder decoder;
    decoder.SetBuffer(image.first(std::min<uint64_t>(image.size(), headers.compressed_size)), is_complete);
    RowIo io;
    if (const DecodeStatus status = decoder.DecodeLosslessHeader(io); status != kOk) {
        return status == kCorruptData && !is_complete ? kNeedMoreData : status;
    }
    DecodeParams params{&config.output, &config.options};
    if (const DecodeStatus status = AllocateOutputBuffer(io.width, io.height, &config.options, config.output); status != kOk) return status;
    const DecodeStatus status = decoder.DecodeLosslessImage(params);
    // The rows have been written bottom up. For the caller, the buffer begins at its beginning again.
    if (config.options.flip) FlipOutputBuffer(config.output);
    return status == kPaused ? kNeedMoreData : status;
}

}  // namespace net::webp
