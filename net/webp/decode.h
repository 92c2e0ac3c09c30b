#pragma once
#include <cstdint>
#include <span>

#include "net/webp/output_buffer.h"

namespace net::webp {

/// Decodes a whole picture under the config's options into its output buffer, and fills in its features.
/// kNeedMoreData when the file ends too early.
DecodeStatus DecodePicture(std::span<const uint8_t> data, DecoderConfig& config);

}  // namespace net::webp
