/*
 * Reads what a key frame says before its first macroblock: a picture header of plain bytes, then
 * fields coded as bits in the first partition. A single BoolReader passes through the segment,
 * filter, partition, quantiser and probability fields, so each step must consume exactly its own
 * bits, in this order. The headers are reset at the start of each call, which lets a call with
 * more data begin afresh. On success the reader stands where the macroblock modes begin.
 */
#include "net/webp/vp8_headers.h"

#include <algorithm>

#include "net/webp/container.h"

namespace net::webp {
namespace {

using enum DecodeStatus;

constexpr size_t kFrameTagSize = 3, kPartitionSizeSize = 3;
constexpr int kLargestStepIndex = 127, kLargestChromaDcIndex = 117;

// One bit tells whether a value follows; without it the result is 0.
int ReadOptionalSigned(BoolReader& reader, int bits) { return reader.ReadBits(1) ? reader.ReadSignedBits(bits) : 0; }

void ParseSegmentHeader(BoolReader& reader, Vp8Headers& headers) {
    headers.segmentation_enabled = reader.ReadBits(1);
    if (!headers.segmentation_enabled) return;
    headers.update_mb_segmentation_map = reader.ReadBits(1);
    // Without new values all segments keep 0, and the mode keeps its default from the reset.
    if (reader.ReadBits(1)) {
        headers.segment_feature_mode = reader.ReadBits(1);
        for (int& value : headers.quantizer_update_value) value = ReadOptionalSigned(reader, 7);
        for (int& value : headers.loop_filter_update_value) value = ReadOptionalSigned(reader, 6);
    }
    if (!headers.update_mb_segmentation_map) return;
    // A probability that isn't given is 255, not what an earlier frame had.
    for (uint8_t& probability : headers.mb_segment_tree_probs) probability = reader.ReadBits(1) ? uint8_t(reader.ReadBits(8)) : 255;
}

void ParseFilterHeader(BoolReader& reader, Vp8Headers& headers) {
    const bool simple_filter = reader.ReadBits(1);
    headers.loop_filter_level = int(reader.ReadBits(6));
    headers.sharpness_level = int(reader.ReadBits(3));
    // A frame level of 0 turns the filter off altogether, even if a segment brings a level of its
    // own: Vp8Frame goes by the type first.
    if (headers.loop_filter_level) headers.filter_type = simple_filter ? Vp8Headers::kSimpleFilter : Vp8Headers::kNormalFilter;
    const bool loop_filter_adj_enable = reader.ReadBits(1);
    // The second flag is only in the stream if the first is set, so the short circuit matters for
    // the bits that follow.
    if (!loop_filter_adj_enable || !reader.ReadBits(1)) return;
    for (int& delta : headers.ref_frame_delta) delta = ReadOptionalSigned(reader, 6);
    for (int& delta : headers.mb_mode_delta) delta = ReadOptionalSigned(reader, 6);
}

// The sizes of all partitions but the last stand right behind the first partition, three bytes
// each. If that ends at 100 and there are four partitions, the sizes take 100 to 108 and the first
// token partition starts at 109.
DecodeStatus ParsePartitions(std::span<const uint8_t> frame, size_t partition_count, Vp8Headers& headers) {
    const size_t sizes = headers.first_partition.offset + headers.first_partition.size;
    size_t offset = sizes + kPartitionSizeSize * (partition_count - 1);
    if (offset > frame.size()) return kNeedMoreData;
    for (size_t i = 0; i + 1 < partition_count; ++i) {
        const size_t size = ReadLittleEndian(frame, sizes + kPartitionSizeSize * i, kPartitionSizeSize);
        headers.token_partitions.push_back({offset, size});
        offset += size;
    }
    // The last partition has no stated size; Partition::In() cuts it to the bytes that are there.
    headers.token_partitions.push_back({offset, SIZE_MAX});
    // kOk means that the last partition has begun, so every offset lies inside the frame.
    // Partition::In() relies on that, or its subtraction would wrap.
    return offset < frame.size() ? kOk : kPaused;
}

void ParseQuantisers(BoolReader& reader, Vp8Headers& headers) {
    const int base = int(reader.ReadBits(7));
    const int luma_dc = ReadOptionalSigned(reader, 4);
    const int second_order_dc = ReadOptionalSigned(reader, 4);
    const int second_order_ac = ReadOptionalSigned(reader, 4);
    const int chroma_dc = ReadOptionalSigned(reader, 4);
    const int chroma_ac = ReadOptionalSigned(reader, 4);
    for (int segment = 0; segment < Vp8Headers::kSegments; ++segment) {
        int index = base;
        // A segment's value either replaces the frame's index or is added to it.
        if (headers.segmentation_enabled) index = headers.quantizer_update_value[segment] + (headers.segment_feature_mode ? 0 : base);
        const auto step = [index](const uint16_t* steps, int delta, int largest = kLargestStepIndex) -> int {
            // Clamped only after the delta is added, because the index may itself lie outside the
            // table.
            return steps[std::clamp(index + delta, 0, largest)];
        };
        // The second-order steps are scaled: DC is doubled, and AC multiplied by 1.55 but at least
        // 8, so a table step of 4 gives 6 and then 8. The chroma AC index is stored unclamped.
        headers.quant[segment] = {
            .luma = {step(kDcSteps, luma_dc), step(kAcSteps, 0)},
            .second_order = {step(kDcSteps, second_order_dc) * 2, std::max(step(kAcSteps, second_order_ac) * 155 / 100, 8)},
            .chroma = {step(kDcSteps, chroma_dc, kLargestChromaDcIndex), step(kAcSteps, chroma_ac)},
            .chroma_ac_index = index + chroma_ac,
        };
    }
}

void ParseProbabilities(BoolReader& reader, Vp8Headers& headers) {
    for (int type = 0; type < 4; ++type)
        for (int band = 0; band < 8; ++band)
            for (int context = 0; context < 3; ++context)
                for (int branch = 0; branch < 11; ++branch) {
                    // Each entry has a flag, read with a probability of its own, and a new value
                    // only if the flag is set. Flags must be read for all entries, or the reader
                    // loses its place.
                    const bool is_given = reader.ReadBit(kCoefficientUpdateProbabilities[type][band][context][branch]);
                    headers.probabilities[type][band][context][branch] =
                        is_given ? uint8_t(reader.ReadBits(8)) : kDefaultCoefficientProbabilities[type][band][context][branch];
                }
    headers.mb_no_coeff_skip = reader.ReadBits(1);
    if (headers.mb_no_coeff_skip) headers.prob_skip_false = int(reader.ReadBits(8));
}

Vp8Outcome ParsePictureHeader(std::span<const uint8_t> frame, Vp8Headers& headers) {
    if (frame.size() <= kFrameTagSize) return {kNeedMoreData, "Truncated header."};
    // From the lowest bit: 0 for a key frame, three bits of version, one for whether it is shown,
    // and 19 for the first partition's size.
    const uint32_t tag = ReadLittleEndian(frame, 0, kFrameTagSize);
    const bool key_frame = !(tag & 1), show_frame = tag >> 4 & 1;
    const uint32_t frame_version = tag >> 1 & 7;
    if (frame_version > 3) return {kCorruptData, "Incorrect keyframe parameters."};
    if (!show_frame) return {kUnsupported, "Frame not displayable."};
    if (!key_frame) return {kUnsupported, "Not a key frame."};
    // Checked after the tag, so that a frame which can't be decoded is refused without waiting for
    // more bytes.
    if (frame.size() < kVp8FrameHeaderSize) return {kNeedMoreData, "cannot parse picture header"};
    if (ReadLittleEndian(frame, kFrameTagSize, 3) != kVp8StartCode) return {kCorruptData, "Bad code word"};

    headers.width = int(ReadLittleEndian(frame, 6, 2) & 0x3fff);  // the other bits ask for scaling, which nobody does
    headers.height = int(ReadLittleEndian(frame, 8, 2) & 0x3fff);
    // Rounded up: a width of 17 takes two macroblocks.
    headers.mb_w = (headers.width + 15) / 16;
    headers.mb_h = (headers.height + 15) / 16;
    headers.first_partition = {kVp8FrameHeaderSize, tag >> 5};
    // The first partition must be there in full before it is parsed. Running past its end later
    // therefore means damage, not missing data.
    if (headers.first_partition.size > frame.size() - kVp8FrameHeaderSize) return {kNeedMoreData, "bad partition length"};
    return {};
}

}  // namespace

Vp8Outcome ParseFrameHeaders(std::span<const uint8_t> frame, Vp8Headers& headers, BoolReader& modes) {
    headers = {};
    if (const Vp8Outcome outcome = ParsePictureHeader(frame, headers); outcome.status != kOk) return outcome;
    modes = BoolReader(headers.first_partition.In(frame));
    modes.ReadBits(2);  // color space and clamping: there is one of each
    ParseSegmentHeader(modes, headers);
    if (modes.IsPastEnd()) return {kCorruptData, "cannot parse segment header"};
    ParseFilterHeader(modes, headers);
    if (modes.IsPastEnd()) return {kCorruptData, "cannot parse filter header"};
    // Two bits give 1, 2, 4 or 8 partitions.
    if (const DecodeStatus status = ParsePartitions(frame, size_t(1) << modes.ReadBits(2), headers); status != kOk)
        return {status, "cannot parse partitions"};
    ParseQuantisers(modes, headers);
    modes.ReadBits(1);  // whether later frames keep the probabilities
    ParseProbabilities(modes, headers);
    return {};
}

}  // namespace net::webp
