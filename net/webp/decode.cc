/*
 * Reads the features, then hands everything to one IncrementalDecoder; as no more data will
 * follow, its kPaused means the file ended early.
 */
#include "net/webp/decode.h"

#include "net/webp/incremental_decoder.h"

namespace net::webp {

using enum DecodeStatus;

DecodeStatus DecodePicture(std::span<const uint8_t> data, DecoderConfig& config) {
    if (const DecodeStatus status = ReadImageFeatures(data, config.features); status != kOk) return status;
    const DecodeStatus status = IncrementalDecoder(config.output, &config.options).AppendToDecoder(data);
    return status == kPaused ? kNeedMoreData : status;
}

}  // namespace net::webp
