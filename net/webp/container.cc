/*
 * Finds the compressed image in a WebP file or bare stream and tells the picture's features. Both
 * entry points run a ContainerParser, which moves rest_ forward over the RIFF header, the extended
 * header, the optional chunks and the image chunk's header, in that order. Each step checks that
 * enough bytes are left before it reads them, and answers kNeedMoreData otherwise. Whether Parse
 * is handed a ContainerHeaders decides if the canvas alone can be answer enough.
 */
#include "net/webp/container.h"

#include <optional>
#include <string_view>

#include "net/webp/lossless_bit_reader.h"

namespace net::webp {
namespace {

using enum DecodeStatus;

constexpr size_t kTagSize = 4;
constexpr size_t kChunkHeaderSize = 8;
constexpr size_t kRiffHeaderSize = 12;
constexpr size_t kExtendedHeaderSize = 10;
// With 8 bytes of chunk header and one of padding this makes 0xFFFFFFFF, the most that 32 bits
// hold.
constexpr uint64_t kLargestPayload = 0xFFFFFFF6;
constexpr size_t kVp8lFrameHeaderSize = 5;
constexpr uint8_t kVp8lMagicByte = 0x2f;

constexpr uint8_t kAnimationFlag = 0x02, kFragmentsFlag = 0x01, kAlphaFlag = 0x10;

bool HasTag(std::span<const uint8_t> data, std::string_view tag) {
    // The size is compared first, so data shorter than a tag simply has none.
    return data.size() >= kTagSize && std::string_view(reinterpret_cast<const char*>(data.data()), kTagSize) == tag;
}

/// Walks the chunks of a file up to the compressed image.
class ContainerParser {
public:
    // chunks_ refers to the caller's object or to own_chunks_, not to a copy: what is learned
    // about the chunks outlives the parser if the caller wants it to.
    ContainerParser(std::span<const uint8_t> data, OptionalChunks* chunks)
        : data_(data), rest_(data), chunks_(chunks ? *chunks : own_chunks_) {}

    DecodeStatus Parse(ImageFeatures& features, ContainerHeaders* headers);

private:
    DecodeStatus ParseRiff();
    DecodeStatus ParseExtendedHeader(ImageFeatures& features);
    DecodeStatus ParseImage(ImageFeatures& features);
    DecodeStatus SkipOptionalChunks();
    DecodeStatus ParseImageChunkHeader();

    // data_ stays whole while rest_ shrinks from the front, so the difference of their sizes is
    // the current offset.
    std::span<const uint8_t> data_, rest_;
    OptionalChunks own_chunks_;
    OptionalChunks& chunks_;
    ContainerHeaders headers_;
    struct Canvas {
        uint32_t width, height;
    };
    std::optional<Canvas> canvas_;
};

DecodeStatus ContainerParser::Parse(ImageFeatures& features, ContainerHeaders* headers) {
    if (data_.size() < kRiffHeaderSize) return kNeedMoreData;
    if (const DecodeStatus status = ParseRiff(); status != kOk) return status;
    if (const DecodeStatus status = ParseExtendedHeader(features); status != kOk) return status;
    // For the features alone, a canvas will do: an animation ends here, and a still picture whose
    // image has yet to come is kOk all the same. Decoding needs the image itself.
    const bool known_from_canvas = canvas_ && !headers;
    if (known_from_canvas && features.animated) return kOk;

    const DecodeStatus status = ParseImage(features);
    if (status == kNeedMoreData && known_from_canvas) return kOk;
    if (status == kOk && headers) *headers = headers_;
    return status;
}

DecodeStatus ContainerParser::ParseRiff() {
    if (HasTag(rest_, "RIFF")) {
        headers_.riff_size = ReadLittleEndian(rest_, kTagSize, 4);
        if (!HasTag(rest_.subspan(kChunkHeaderSize), "WEBP")) return kCorruptData;
        // The size counts the WEBP tag and at least one chunk header, 12 bytes. As smaller ones
        // are refused, a riff_size of 0 can stand for no container.
        if (headers_.riff_size < kTagSize + kChunkHeaderSize || headers_.riff_size > kLargestPayload) return kCorruptData;
        rest_ = rest_.subspan(kRiffHeaderSize);
    }
    return rest_.size() < kChunkHeaderSize ? kNeedMoreData : kOk;
}

DecodeStatus ContainerParser::ParseExtendedHeader(ImageFeatures& features) {
    if (!HasTag(rest_, "VP8X")) return kOk;
    if (ReadLittleEndian(rest_, kTagSize, 4) != kExtendedHeaderSize) return kCorruptData;
    if (rest_.size() < kChunkHeaderSize + kExtendedHeaderSize) return kNeedMoreData;
    const uint8_t flags = rest_[8];
    // Both are stored less one in 24 bits, so a side can reach 2^24 and the product needs 64 bits.
    canvas_ = {1 + ReadLittleEndian(rest_, 12, 3), 1 + ReadLittleEndian(rest_, 15, 3)};
    if (uint64_t(canvas_->width) * canvas_->height > UINT32_MAX) return kCorruptData;
    if (!headers_.riff_size) return kCorruptData;
    rest_ = rest_.subspan(kChunkHeaderSize + kExtendedHeaderSize);

    features.width = int32_t(canvas_->width);
    features.height = int32_t(canvas_->height);
    features.alpha_present = flags & kAlphaFlag;
    features.animated = flags & (kAnimationFlag | kFragmentsFlag);
    return kOk;
}

DecodeStatus ContainerParser::ParseImage(ImageFeatures& features) {
    if (rest_.size() < kTagSize) return kNeedMoreData;
    // Chunks before the image are looked for after an extended header, or in data without a
    // container that begins with ALPH.
    if (canvas_ || (!headers_.riff_size && HasTag(rest_, "ALPH"))) {
        if (const DecodeStatus status = SkipOptionalChunks(); status != kOk) return status;
    }
    if (const DecodeStatus status = ParseImageChunkHeader(); status != kOk) return status;
    if (!features.animated) features.format = headers_.is_lossless ? ImageFeatures::kLossless : ImageFeatures::kLossy;

    int32_t width, height;
    if (headers_.is_lossless) {
        if (rest_.size() < kVp8lFrameHeaderSize) return kNeedMoreData;
        if (!ReadVp8lImageInfo(rest_, width, height, features.alpha_present)) return kCorruptData;
    } else {
        if (rest_.size() < kVp8FrameHeaderSize) return kNeedMoreData;
        if (!CheckVp8FrameHeader(rest_, headers_.compressed_size, width, height)) return kCorruptData;
    }
    // A still picture must fill its canvas exactly.
    if (canvas_ && (uint32_t(width) != canvas_->width || uint32_t(height) != canvas_->height)) return kCorruptData;
    features.width = width;
    features.height = height;
    // A lossless stream has just replaced the canvas's alpha flag with its own; for a lossy one
    // the flag stands, and an alpha chunk sets it too.
    features.alpha_present |= chunks_.alpha_data.has_value();
    headers_.offset = data_.size() - rest_.size();
    return kOk;
}

DecodeStatus ContainerParser::SkipOptionalChunks() {
    // Goes straight to the first chunk not yet passed. This needs data that begins with the same
    // bytes as last time and is no shorter.
    rest_ = rest_.subspan(chunks_.size);
    for (;;) {
        if (rest_.size() < kChunkHeaderSize) return kNeedMoreData;
        const uint64_t payload = ReadLittleEndian(rest_, kTagSize, 4);
        if (payload > kLargestPayload) return kCorruptData;
        // Chunks take an even number of bytes: a payload of 3 makes 8 + 3 + 1 = 12, one of 6 makes
        // 15, rounded down to 14.
        const uint64_t padded_size = (kChunkHeaderSize + payload + 1) & ~uint64_t(1);
        // Counted as the RIFF size counts, from the WEBP tag on.
        const uint64_t total = kTagSize + kChunkHeaderSize + kExtendedHeaderSize + chunks_.size + padded_size;
        if (headers_.riff_size && total > headers_.riff_size) return kCorruptData;
        // Asked before the chunk has to be complete, since the image may still be arriving.
        if (HasTag(rest_, "VP8 ") || HasTag(rest_, "VP8L")) return kOk;
        if (rest_.size() < padded_size) return kNeedMoreData;
        if (HasTag(rest_, "ALPH")) chunks_.alpha_data = {data_.size() - rest_.size() + kChunkHeaderSize, payload};
        // Grows by complete chunks, so the next call can resume here, and a recorded alpha chunk
        // is wholly there.
        chunks_.size += padded_size;
        rest_ = rest_.subspan(padded_size);
    }
}

DecodeStatus ContainerParser::ParseImageChunkHeader() {
    if (rest_.size() < kChunkHeaderSize) return kNeedMoreData;
    if (HasTag(rest_, "VP8 ") || HasTag(rest_, "VP8L")) {
        headers_.is_lossless = HasTag(rest_, "VP8L");
        headers_.compressed_size = ReadLittleEndian(rest_, kTagSize, 4);
        // Cannot wrap around: ParseRiff has refused sizes below 12.
        if (headers_.riff_size && headers_.compressed_size > headers_.riff_size - kTagSize - kChunkHeaderSize) return kCorruptData;
        rest_ = rest_.subspan(kChunkHeaderSize);
    } else {
        // A bare stream has no chunk header: its signature tells the kind, and what is there
        // counts as its size.
        headers_.is_lossless = CheckVp8lSignature(rest_);
        headers_.compressed_size = rest_.size();
    }
    return headers_.compressed_size > kLargestPayload ? kCorruptData : kOk;
}

}  // namespace

// The lowest byte comes first: 9d 01 2a gives 0x2a019d. The caller sees to it that the bytes
// exist, four at most.
uint32_t ReadLittleEndian(std::span<const uint8_t> data, size_t at, int bytes) {
    uint32_t value = 0;
    for (int i = 0; i < bytes; ++i) value |= uint32_t(data[at + i]) << 8 * i;
    return value;
}

DecodeStatus ReadImageFeatures(std::span<const uint8_t> data, ImageFeatures& features, OptionalChunks* chunks) {
    features = {};
    return ContainerParser(data, chunks).Parse(features, nullptr);
}

DecodeStatus ParseHeadersForDecoding(std::span<const uint8_t> data, ContainerHeaders& headers, OptionalChunks* chunks) {
    ImageFeatures features;
    headers = {};
    const DecodeStatus status = ContainerParser(data, chunks).Parse(features, &headers);
    // An animation is unsupported even if its data ends early; damage is still reported as damage.
    return (status == kOk || status == kNeedMoreData) && features.animated ? kUnsupported : status;
}

bool CheckVp8FrameHeader(std::span<const uint8_t> data, uint64_t chunk_size, int32_t& width, int32_t& height) {
    if (data.size() < kVp8FrameHeaderSize) return false;
    if (ReadLittleEndian(data, 3, 3) != kVp8StartCode) return false;
    const uint32_t frame_tag = ReadLittleEndian(data, 0, 3);
    const bool is_inter_frame = frame_tag & 1, is_shown = frame_tag >> 4 & 1;
    const uint32_t profile = frame_tag >> 1 & 7, first_partition_size = frame_tag >> 5;
    // The first partition lies within the chunk, after the frame header, so it must be smaller
    // than the chunk.
    if (is_inter_frame || profile > 3 || !is_shown || first_partition_size >= chunk_size) return false;
    // The low 14 bits are the size; the two above them ask for scaling at display and are dropped.
    width = int32_t(ReadLittleEndian(data, 6, 2) & 0x3fff);
    height = int32_t(ReadLittleEndian(data, 8, 2) & 0x3fff);
    return width && height;
}

bool CheckVp8lSignature(std::span<const uint8_t> data) {
    // The top three bits of the fifth byte are the version, which must be 0.
    return data.size() >= kVp8lFrameHeaderSize && data[0] == kVp8lMagicByte && data[4] >> 5 == 0;
}

bool ReadVp8lImageInfo(std::span<const uint8_t> data, int32_t& width, int32_t& height, bool& alpha_present) {
    if (!CheckVp8lSignature(data)) return false;
    LosslessBitReader reader(data.subspan(1));
    width = int32_t(reader.ReadBits(14)) + 1;
    height = int32_t(reader.ReadBits(14)) + 1;
    alpha_present = reader.ReadBits(1);
    return true;
}

}  // namespace net::webp
