/*
 * Turns frame records into wire bytes for the framer's protocol version. SerializeFrame finds the
 * right method through a visitor; callers that know the record's type can call that method
 * directly. Frames without a header block add up their exact size, then write a frame header and
 * the fields in wire order. Frames with one encode the block first, because its encoded size
 * decides the frame's length and, in HTTP/2, whether CONTINUATION frames follow. The HPACK encoder
 * and the SPDY compressor belong to the framer and are shared by all its frames.
 */
#include <algorithm>

#include "net/runtime/logging.h"
#include "net/spdy/hpack_constants.h"
#include "net/spdy/hpack_encoder.h"
#include "net/spdy/spdy_frame_builder.h"
#include "net/spdy/spdy_framer.h"
#include "net/spdy/spdy_header_compression.h"

namespace net {

/// Long HTTP/2 header blocks are cut into frames of this size, header included. Every peer takes a payload of 16,384 bytes, and some end a
/// connection that sends many small ones.
constexpr size_t kMaxHeaderFrame = 16384;

// SerializeHeaders uses neither of these two checks, since HEADERS frames exist in both families;
// it branches on the version instead.
static void CheckIsSpdy(SpdyMajorVersion version) { Check(SPDY3 >= version, "SPDY3 >= protocol_version()"); }
static void CheckIsHttp2(SpdyMajorVersion version) { Check(SPDY3 < version, "SPDY3 < protocol_version()"); }

// Packs a flag and a 31-bit stream number into one word: true and 5 give 0x80000005. The mask
// keeps a stray top bit in the number from setting the flag.
static uint32_t WithTopBit(bool bit, uint32_t low) { return uint32_t(bit) << 31 | (low & 0x7FFFFFFF); }

namespace {

// Visit methods return nothing, so each one leaves its result in `frame`, where SerializeFrame
// picks it up. The framer is borrowed and must outlive this object.
class RecordSerializer : public SpdyFrameRecordVisitor {
public:
    explicit RecordSerializer(SpdyFramer* framer) : framer_(framer) {}
    SpdySerializedFrame frame;

    void VisitSynStream(const SpdySynStreamRecord& record) override { frame = framer_->SerializeSynStream(record); }
    void VisitSynReply(const SpdySynReplyRecord& record) override { frame = framer_->SerializeSynReply(record); }
    void VisitRstStream(const SpdyRstStreamRecord& record) override { frame = framer_->SerializeRstStream(record); }
    void VisitSettings(const SpdySettingsRecord& record) override { frame = framer_->SerializeSettings(record); }
    void VisitPing(const SpdyPingRecord& record) override { frame = framer_->SerializePing(record); }
    void VisitGoAway(const SpdyGoAwayRecord& record) override { frame = framer_->SerializeGoAway(record); }
    void VisitHeaders(const SpdyHeadersRecord& record) override { frame = framer_->SerializeHeaders(record); }
    void VisitWindowUpdate(const SpdyWindowUpdateRecord& record) override { frame = framer_->SerializeWindowUpdate(record); }
    void VisitBlocked(const SpdyBlockedRecord& record) override { frame = framer_->SerializeBlocked(record); }
    void VisitPushPromise(const SpdyPushPromiseRecord& record) override { frame = framer_->SerializePushPromise(record); }
    void VisitContinuation(const SpdyContinuationRecord& record) override { frame = framer_->SerializeContinuation(record); }
    void VisitAltSvc(const SpdyAltSvcRecord& record) override { frame = framer_->SerializeAltSvc(record); }
    void VisitPriority(const SpdyPriorityRecord& record) override { frame = framer_->SerializePriority(record); }
    void VisitData(const SpdyDataRecord& record) override { frame = framer_->SerializeData(record); }

private:
    SpdyFramer* framer_;
};

}  // namespace

SpdySerializedFrame SpdyFramer::SerializeFrame(const SpdyFrameRecord& record) {
    RecordSerializer serializer(this);
    record.Visit(&serializer);
    // The move is spelled out because a member of a local object, unlike the local object itself,
    // is not moved implicitly on return.
    return std::move(serializer.frame);
}

SpdySerializedFrame SpdyFramer::SerializeData(const SpdyDataRecord& record) {
    // SPDY has no padded DATA frames, so a record's padding is dropped there without an error.
    const bool padded = record.padded && protocol_version_ == HTTP2;
    // The length byte counts as well: 10 bytes of data with a padding_length of 3 make a payload
    // of 14. A padded record with a padding_length of 0 still costs that one byte and sets the
    // flag.
    const size_t padding = padded ? 1 + record.padding_length : 0;
    SpdyFrameBuilder builder(header_size_ + padding + record.data.size(), protocol_version_);
    builder.BeginNewFrame(SpdyFrameType::DATA, (record.fin ? FLAG_FIN : 0) | (padded ? FLAG_PADDED : 0), record.stream_id);
    if (padded) builder.WriteUInt8(record.padding_length);
    builder.WriteBytes(record.data);
    if (padded) builder.WriteZeros(record.padding_length);
    return builder.Take();
}

SpdySerializedFrame SpdyFramer::SerializeRstStream(const SpdyRstStreamRecord& record) {
    const bool http2 = protocol_version_ == HTTP2;
    // HTTP/2 names the stream only in the frame header. SPDY puts it in the payload, hence 8 bytes
    // for stream and status, and has no room for the description. The size must match the writes
    // below, so a new field has to be added in both places.
    SpdyFrameBuilder builder(header_size_ + (http2 ? 4 + record.description.size() : 8), protocol_version_);
    builder.BeginNewFrame(SpdyFrameType::RST_STREAM, 0, record.stream_id);
    if (!http2) builder.WriteUInt32(record.stream_id);
    builder.WriteUInt32(uint32_t(SpdyProtocol::SerializeRstStreamStatus(protocol_version_, record.status)));
    if (http2) builder.WriteBytes(record.description);
    return builder.Take();
}

SpdySerializedFrame SpdyFramer::SerializeSettings(const SpdySettingsRecord& record) {
    const bool http2 = protocol_version_ == HTTP2, is_ack = http2 && record.is_ack;
    // An HTTP/2 acknowledgement must have an empty payload, so the record's values are left out of
    // the size here and skipped again in the loop below. SPDY knows no acknowledgement and ignores
    // is_ack.
    const size_t count = is_ack ? 0 : record.values.size();
    // The extra 4 bytes are SPDY's entry count; an HTTP/2 reader works the count out from the
    // frame's length. Three entries take 4 + 3 * 8 = 28 bytes in SPDY and 3 * 6 = 18 in HTTP/2.
    SpdyFrameBuilder builder(header_size_ + (http2 ? 0 : 4) + count * SpdyProtocol::SettingEntrySize(protocol_version_), protocol_version_);
    uint8_t frame_flags = 0;
    if (is_ack) frame_flags = FLAG_ACK;
    if (!http2 && record.clear_settings) frame_flags = FLAG_CLEAR_SETTINGS;
    builder.BeginNewFrame(SpdyFrameType::SETTINGS, frame_flags, 0);
    if (!http2) builder.WriteUInt32(uint32_t(count));
    for (const auto& [id, setting] : record.values) {
        if (is_ack) break;
        const int wire_id = SpdyProtocol::SerializeSettingId(protocol_version_, id);
        if (http2) {
            builder.WriteUInt16(uint16_t(wire_id));
        } else {
            // Only SPDY entries carry flags; they share one 32-bit word with the id, while HTTP/2
            // sends a bare 16-bit id.
            const uint8_t flags =
                (setting.persist_value ? SETTINGS_FLAG_PERSIST_VALUE : 0) | (setting.persisted ? SETTINGS_FLAG_PERSISTED : 0);
            builder.WriteUInt32(SpdySettingWireId::Make(flags, uint32_t(wire_id)).Serialize(protocol_version_));
        }
        builder.WriteUInt32(setting.value);
    }
    return builder.Take();
}

SpdySerializedFrame SpdyFramer::SerializePing(const SpdyPingRecord& record) {
    const bool http2 = protocol_version_ == HTTP2;
    // SPDY ping ids have 32 bits, so only the low half of the record's id is sent there:
    // 0x100000002 goes out as 2.
    SpdyFrameBuilder builder(header_size_ + (http2 ? 8 : 4), protocol_version_);
    builder.BeginNewFrame(SpdyFrameType::PING, http2 && record.is_ack ? FLAG_ACK : 0, 0);
    if (http2)
        builder.WriteUInt64(record.id);
    else
        builder.WriteUInt32(uint32_t(record.id));
    return builder.Take();
}

SpdySerializedFrame SpdyFramer::SerializeGoAway(const SpdyGoAwayRecord& record) {
    // Empty before HTTP/2, so that it adds nothing to the size and the last write does nothing.
    // The payload grows with the version: SPDY/2 sends just the stream, SPDY/3 adds the status,
    // HTTP/2 the description too.
    const std::string_view description = protocol_version_ == HTTP2 ? record.description : std::string_view();
    SpdyFrameBuilder builder(header_size_ + (protocol_version_ == SPDY2 ? 4 : 8) + description.size(), protocol_version_);
    builder.BeginNewFrame(SpdyFrameType::GOAWAY, 0, 0);
    builder.WriteUInt32(record.last_good_stream_id);
    if (protocol_version_ != SPDY2) builder.WriteUInt32(uint32_t(SpdyProtocol::SerializeGoAwayStatus(protocol_version_, record.status)));
    builder.WriteBytes(description);
    return builder.Take();
}

SpdySerializedFrame SpdyFramer::SerializeWindowUpdate(const SpdyWindowUpdateRecord& record) {
    SpdyFrameBuilder builder(header_size_ + (protocol_version_ == HTTP2 ? 4 : 8), protocol_version_);
    builder.BeginNewFrame(SpdyFrameType::WINDOW_UPDATE, 0, record.stream_id);
    // SPDY's frame header for control frames has no stream field, so the stream goes first in the
    // payload.
    if (protocol_version_ < HTTP2) builder.WriteUInt32(record.stream_id);
    builder.WriteUInt32(record.delta);
    return builder.Take();
}

SpdySerializedFrame SpdyFramer::SerializeBlocked(const SpdyBlockedRecord& record) {
    CheckIsHttp2(protocol_version_);
    SpdyFrameBuilder builder(header_size_, protocol_version_);
    builder.BeginNewFrame(SpdyFrameType::BLOCKED, 0, record.stream_id);
    return builder.Take();
}

SpdySerializedFrame SpdyFramer::SerializePriority(const SpdyPriorityRecord& record) {
    CheckIsHttp2(protocol_version_);
    // Four bytes hold the exclusive bit and the parent stream, one the weight. The weight is
    // written as the record gives it, whereas SerializeHeaders converts from a priority.
    SpdyFrameBuilder builder(header_size_ + 5, protocol_version_);
    builder.BeginNewFrame(SpdyFrameType::PRIORITY, 0, record.stream_id);
    builder.WriteUInt32(WithTopBit(record.exclusive, record.parent_stream_id));
    builder.WriteUInt8(record.weight);
    return builder.Take();
}

SpdySerializedFrame SpdyFramer::SerializeAltSvc(const SpdyAltSvcRecord& record) {
    CheckIsHttp2(protocol_version_);
    const std::string value = SerializeAltSvcValue(record.alternatives);
    // The 2 bytes are the length of the origin. The value needs no length of its own, because it
    // runs to the end of the frame.
    SpdyFrameBuilder builder(header_size_ + 2 + record.origin.size() + value.size(), protocol_version_);
    builder.BeginNewFrame(SpdyFrameType::ALTSVC, 0, record.stream_id);
    builder.WriteStringPiece16(record.origin);
    builder.WriteBytes(value);
    return builder.Take();
}

// Frames with a header block

SpdySerializedFrame SpdyFramer::SerializeSynStream(const SpdySynStreamRecord& record) {
    CheckIsSpdy(protocol_version_);
    const bool spdy2 = protocol_version_ == SPDY2;
    std::string fields;
    AppendNumber(record.associated_to_stream_id, 4, &fields);
    // The priority sits in the top bits of its byte, two in SPDY/2 and three in SPDY/3: 5 becomes
    // 5 << 5 = 0xA0 in SPDY/3, but is capped to 3 << 6 = 0xC0 in SPDY/2. Without the cap, 8 << 5
    // would lose its only set bit and be sent as 0, the most urgent priority.
    fields += char(std::min<int>(record.priority, spdy2 ? 3 : 7) << (spdy2 ? 6 : 5));
    fields += '\0';
    const uint8_t flags = (record.fin ? FLAG_FIN : 0) | (record.unidirectional ? FLAG_UNIDIRECTIONAL : 0);
    return SerializeSpdyHeaderFrame(SpdyFrameType::SYN_STREAM, flags, fields, record);
}

SpdySerializedFrame SpdyFramer::SerializeSynReply(const SpdySynReplyRecord& record) {
    CheckIsSpdy(protocol_version_);
    // SPDY/2 has two unused bytes between the stream and the header block; SPDY/3 has none, so the
    // string is then empty.
    const std::string unused(protocol_version_ == SPDY2 ? 2 : 0, '\0');
    return SerializeSpdyHeaderFrame(SpdyFrameType::SYN_REPLY, record.fin ? FLAG_FIN : 0, unused, record);
}

SpdySerializedFrame SpdyFramer::SerializeHeaders(const SpdyHeadersRecord& record) {
    uint8_t flags = record.fin ? FLAG_FIN : 0;
    // The SPDY form has no place for priority, parent or padding, so those parts of the record are
    // ignored.
    if (protocol_version_ < HTTP2) {
        const std::string unused(protocol_version_ == SPDY2 ? 2 : 0, '\0');
        return SerializeSpdyHeaderFrame(SpdyFrameType::HEADERS, flags, unused, record);
    }
    std::string fields;
    if (record.has_priority) {
        flags |= FLAG_PRIORITY;
        AppendNumber(WithTopBit(record.exclusive, record.parent_stream_id), 4, &fields);
        // Capped first, as the conversion starts from the SPDY range of 0 to 7.
        fields += char(PriorityToHttp2Weight(uint8_t(std::min<uint32_t>(record.priority, 7))));
    }
    const auto padding = record.padded ? std::optional(record.padding_length) : std::nullopt;
    return SerializeHttp2HeaderFrame(SpdyFrameType::HEADERS, flags, fields, padding, record);
}

SpdySerializedFrame SpdyFramer::SerializePushPromise(const SpdyPushPromiseRecord& record) {
    CheckIsHttp2(protocol_version_);
    std::string fields;
    AppendNumber(record.promised_stream_id, 4, &fields);
    const auto padding = record.padded ? std::optional(record.padding_length) : std::nullopt;
    return SerializeHttp2HeaderFrame(SpdyFrameType::PUSH_PROMISE, 0, fields, padding, record);
}

// For callers that split header blocks themselves: the record says whether the block ends here,
// and its headers go into a single frame. SerializeHttp2HeaderFrame writes its own CONTINUATION
// frames without this method, as it cuts a block that is already encoded.
SpdySerializedFrame SpdyFramer::SerializeContinuation(const SpdyContinuationRecord& record) {
    CheckIsHttp2(protocol_version_);
    const std::string block = EncodeHpackBlock(record.header_block);
    SpdyFrameBuilder builder(header_size_ + block.size(), protocol_version_);
    builder.BeginNewFrame(SpdyFrameType::CONTINUATION, record.end_headers ? FLAG_END_HEADERS : 0, record.stream_id);
    builder.WriteBytes(block);
    return builder.Take();
}

SpdySerializedFrame SpdyFramer::SerializeSpdyHeaderFrame(SpdyFrameType type, uint8_t flags, std::string_view fields,
                                                         const SpdyHeaderBlockRecord& record) {
    std::string block;
    // An empty frame tells the caller that the block could not be written. The 4 bytes added to
    // the size below are the stream id, which comes before `fields`.
    if (!SerializeHeaderBlock(record.header_block, &block)) return {};
    SpdyFrameBuilder builder(header_size_ + 4 + fields.size() + block.size(), protocol_version_);
    builder.BeginNewFrame(type, flags, record.stream_id);
    builder.WriteUInt32(record.stream_id);
    builder.WriteBytes(fields);
    builder.WriteBytes(block);
    return ReportSent(builder.Take(), type, record);
}

SpdySerializedFrame SpdyFramer::SerializeHttp2HeaderFrame(SpdyFrameType type, uint8_t flags, std::string_view fields,
                                                          std::optional<uint8_t> padding, const SpdyHeaderBlockRecord& record) {
    const std::string encoded = EncodeHpackBlock(record.header_block);
    std::string_view block = encoded;
    size_t size = header_size_ + (padding ? 1 + *padding : 0) + fields.size() + block.size();
    if (size <= kMaxHeaderFrame)
        flags |= FLAG_END_HEADERS;
    else
        size += ((size - kMaxHeaderFrame - 1) / (kMaxHeaderFrame - header_size_) + 1) * header_size_;  // of the CONTINUATION frames
    if (padding) flags |= FLAG_PADDED;

    SpdyFrameBuilder builder(size, protocol_version_);
    // Fills the current frame up to the limit, leaving `reserved` bytes free for what must follow
    // the block, and drops the written part from `block`. Padding is at most 255 bytes, so the
    // first frame has room for some of the block.
    const auto write_block = [&](size_t reserved) {
        const std::string_view piece = block.substr(0, kMaxHeaderFrame - builder.length() - reserved);
        builder.WriteBytes(piece);
        block.remove_prefix(piece.size());
    };
    builder.BeginNewFrame(type, flags, record.stream_id);
    if (padding) builder.WriteUInt8(*padding);
    builder.WriteBytes(fields);
    // Padding belongs to the first frame alone and comes after its piece of the block, so its room
    // is set aside before the piece is cut.
    write_block(padding.value_or(0));
    builder.WriteZeros(padding.value_or(0));
    while (!block.empty()) {
        // Settled before the frame is begun, because the flag is part of its header. A block that
        // fitted the first frame is empty by now and skips the loop, so END_HEADERS is set on
        // exactly one frame.
        const bool last = block.size() <= kMaxHeaderFrame - header_size_;
        builder.BeginNewFrame(SpdyFrameType::CONTINUATION, last ? FLAG_END_HEADERS : 0, record.stream_id);
        write_block(0);
    }
    return ReportSent(builder.Take(), type, record);
}

// Takes the frame over and hands it back, so callers can return the result directly. The size
// reported includes any CONTINUATION frames, and the uncompressed length is that of the SPDY form,
// even for HTTP/2. It is computed only when someone listens, as that walks the whole block.
SpdySerializedFrame SpdyFramer::ReportSent(SpdySerializedFrame frame, SpdyFrameType type, const SpdyHeaderBlockRecord& record) {
    if (debug_visitor_ && !frame.empty()) {
        const size_t uncompressed_length = GetSerializedLength(protocol_version_, record.header_block);
        debug_visitor_->OnSendCompressedFrame(record.stream_id, type, uncompressed_length, frame.size());
    }
    return frame;
}

// Header blocks

HpackEncoder& SpdyFramer::GetHpackEncoder() {
    if (!hpack_encoder_) hpack_encoder_ = std::make_unique<HpackEncoder>(SharedHpackHuffmanTable());
    return *hpack_encoder_;
}

// Creates the encoder if there is none yet, so a setting that arrives before the first header
// block is not lost.
void SpdyFramer::ApplyHeaderTableSizeSetting(uint32_t size) { GetHpackEncoder().ApplyHeaderTableSizeSetting(size); }

std::string SpdyFramer::EncodeHpackBlock(const SpdyHeaderBlock& block) {
    // Both ways go through the same encoder, so switching compression off does not replace it or
    // its state.
    return enable_compression_ ? GetHpackEncoder().EncodeHeaders(block) : GetHpackEncoder().EncodeHeadersUncompressed(block);
}

SpdyHeaderCompressor* SpdyFramer::GetHeaderCompressor() {
    // When creation fails the pointer stays null, and the next call tries again.
    if (!header_compressor_) header_compressor_ = SpdyHeaderCompressor::Create(protocol_version_);
    return header_compressor_.get();
}

/// False when there is no way to write the block.
bool SpdyFramer::SerializeHeaderBlock(const SpdyHeaderBlock& block, std::string* bytes) {
    // SPDY/2 writes lengths and the header count in two bytes, so 65,536 would not fit. Later
    // versions have four bytes, but the limit here is 24 bits. All checks come before compression,
    // so a refused block leaves the compressor's state as it was.
    const size_t longest = protocol_version_ == SPDY2 ? 0xFFFF : 0xFFFFFF;
    for (const auto& [name, value] : block) {
        if (name.size() > longest || value.size() > longest) return false;
    }
    if (block.size() > longest) return false;
    if (!enable_compression_) {
        *bytes = SerializeHeaderBlockWithoutCompression(protocol_version_, block);
        return true;
    }
    SpdyHeaderCompressor* compressor = GetHeaderCompressor();
    if (compressor)
        *bytes = compressor->Compress(block);
    else
        LogError("Could not obtain compressor.");
    // The pointer becomes the answer: null means false, and `bytes` is then left untouched.
    return compressor;
}

// Writes the number of headers, then each name and value with its length in front. Lengths are not
// checked here; SerializeHeaderBlock does that before it calls.
std::string SpdyFramer::SerializeHeaderBlockWithoutCompression(SpdyMajorVersion version, const SpdyHeaderBlock& block) {
    const size_t length_size = version == SPDY2 ? 2 : 4;
    std::string bytes;
    bytes.reserve(GetSerializedLength(version, block));
    AppendNumber(block.size(), length_size, &bytes);
    const auto append = [&](const std::string& text) {
        AppendNumber(text.size(), length_size, &bytes);
        bytes += text;
    };
    for (const auto& [name, value] : block) {
        append(name);
        append(value);
    }
    return bytes;
}

// Must follow the layout of SerializeHeaderBlockWithoutCompression, which reserves this many
// bytes. One header "a" with value "bc" takes 4 + 2 * 4 + 1 + 2 = 15 bytes, or 9 in SPDY/2; an
// empty block is just its count.
size_t SpdyFramer::GetSerializedLength(SpdyMajorVersion version, const SpdyHeaderBlock& block) {
    const size_t length_size = version == SPDY2 ? 2 : 4;
    size_t length = length_size;
    for (const auto& [name, value] : block) length += 2 * length_size + name.size() + value.size();
    return length;
}

}  // namespace net
