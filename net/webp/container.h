#pragma once
#include <cstdint>
#include <optional>
#include <span>

#include "net/webp/decode_status.h"

namespace net::webp {

/// What the first bytes of a picture tell about it.
struct ImageFeatures {
    enum Format : int32_t { kUndefined, kLossy, kLossless };

    int32_t width = 0, height = 0;
    bool alpha_present = false;
    bool animated = false;
    Format format = kUndefined;  // undefined for animations, whose frames may differ
};

/// Where the pieces of a picture lie in the data it was read from.
struct ContainerHeaders {
    size_t offset = 0;             // of the compressed image
    uint64_t compressed_size = 0;  // announced; the data may end before it
    uint64_t riff_size = 0;        // 0 without a container
    bool is_lossless = false;
};

/// The chunks before the compressed image, as far as they have come. Who asks again with more of the same data hands in the same one, and
/// they aren't walked again: there may be any number of them.
struct OptionalChunks {
    struct Place {
        size_t offset, size;
    };
    size_t size = 0;                  // of all of them
    std::optional<Place> alpha_data;  // of a lossy picture
};

/// Reads the features of a WebP file, or of a bare lossy or lossless stream, of which at least the beginning is there.
/// kNeedMoreData: the beginning is too short.
DecodeStatus ReadImageFeatures(std::span<const uint8_t> data, ImageFeatures& features, OptionalChunks* chunks = nullptr);

/// Finds the compressed image. Animations are kUnsupported.
DecodeStatus ParseHeadersForDecoding(std::span<const uint8_t> data, ContainerHeaders& headers, OptionalChunks* chunks = nullptr);

uint32_t ReadLittleEndian(std::span<const uint8_t> data, size_t at, int bytes);

inline constexpr size_t kVp8FrameHeaderSize = 10;
inline constexpr uint32_t kVp8StartCode = 0x2a019d;
/// Whether a lossy key frame begins here that is shown and fits its chunk. Tells its size.
bool CheckVp8FrameHeader(std::span<const uint8_t> data, uint64_t chunk_size, int32_t& width, int32_t& height);

bool CheckVp8lSignature(std::span<const uint8_t> data);
bool ReadVp8lImageInfo(std::span<const uint8_t> data, int32_t& width, int32_t& height, bool& alpha_present);

}  // namespace net::webp
