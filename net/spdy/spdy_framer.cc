/*
 * Takes received bytes in pieces of whatever size, cuts them into SPDY or HTTP/2 frames and
 * reports their parts to the visitor. ProcessInput repeats ProcessStep until the state stands
 * still; each state reads one part of a frame and picks the next. A control frame's header is
 * checked against RuleFor, which also names the state that reads the payload, while DATA frames
 * take a path of their own. A finished frame leads to FRAMER_AUTO_RESET, which clears the fields
 * of that frame. Header decompressors are kept from frame to frame, because their state spans
 * header blocks.
 */
#include "net/spdy/spdy_framer.h"

#include <algorithm>

#include "net/runtime/logging.h"
#include "net/spdy/hpack_constants.h"
#include "net/spdy/hpack_decoder.h"
#include "net/spdy/hpack_encoder.h"
#include "net/spdy/spdy_frame_reader.h"
#include "net/spdy/spdy_header_compression.h"

namespace net {

using State = SpdyFramerState;
using Error = SpdyFramerError;

constexpr size_t kMaxDeliveredPiece = 1024;
constexpr size_t kSuspiciousPayload = 1'000'000;
constexpr int kCredentialWireType = 10;
constexpr int kContinuationWireType = 9;

SpdyFramer::SpdyFramer(SpdyMajorVersion version)
    : protocol_version_(version), header_size_(SpdyProtocol::ControlFrameHeaderSize(version)) {}

SpdyFramer::~SpdyFramer() = default;

const char* SpdyFramer::ErrorCodeToString(SpdyFramerError error) {
    switch (error) {
        case Error::NO_ERROR:
            return "NO_ERROR";
        case Error::INVALID_CONTROL_FRAME:
            return "INVALID_CONTROL_FRAME";
        case Error::CONTROL_PAYLOAD_TOO_LARGE:
            return "CONTROL_PAYLOAD_TOO_LARGE";
        case Error::ZLIB_INIT_FAILURE:
            return "ZLIB_INIT_FAILURE";
        case Error::UNSUPPORTED_VERSION:
            return "UNSUPPORTED_VERSION";
        case Error::DECOMPRESS_FAILURE:
            return "DECOMPRESS_FAILURE";
        case Error::COMPRESS_FAILURE:
            return "COMPRESS_FAILURE";
        case Error::SPDY_INVALID_DATA_FRAME_FLAGS:
            return "SPDY_INVALID_DATA_FRAME_FLAGS";
        case Error::SPDY_INVALID_CONTROL_FRAME_FLAGS:
            return "SPDY_INVALID_CONTROL_FRAME_FLAGS";
        case Error::UNEXPECTED_FRAME:
            return "UNEXPECTED_FRAME";
        default:
            return "UNKNOWN_ERROR";
    }
}

// Clears what belongs to a single frame. continuation_stream_id_ and end_stream_pending_ stay,
// since a header block can go on in the next frame, and so do the decompressors and
// stream_opening_frame_seen_.
void SpdyFramer::Reset() {
    state_ = State::FRAMER_RESET;
    error_code_ = Error::NO_ERROR;
    frame_type_ = SpdyFrameType::DATA;
    frame_flags_ = 0;
    stream_id_ = kNoStream;
    frame_length_ = remaining_payload_ = remaining_padding_ = fixed_size_ = 0;
    frame_buffer_length_ = 0;
    settings_scratch_length_ = 0;
    last_setting_id_ = -1;
    altsvc_buffer_ = {};
}

// Ends the reading: ProcessStep takes no input in FRAMER_ERROR. An open header block is given up,
// and the visitor is told last, when error and state are already set. Callers have to return at
// once, since setting state_ again would undo the error.
void SpdyFramer::SetError(SpdyFramerError error) {
    error_code_ = error;
    continuation_stream_id_ = 0;
    end_stream_pending_ = false;
    state_ = State::FRAMER_ERROR;
    visitor_->OnFramerError(this);
}

// Gives the number of bytes used. A step that leaves the state as it was has run out of input, so
// a result below the input's size means that an error stopped the reading. A frame may be split at
// any byte, as the members keep what was read so far. visitor_ is called without a null check and
// has to be set before.
size_t SpdyFramer::ProcessInput(std::string_view bytes) {
    std::string_view input = bytes;
    State before;
    do {  // a step that changes nothing waits for more bytes
        before = state_;
        ProcessStep(&input);
    } while (state_ != before);
    return bytes.size() - input.size();
}

void SpdyFramer::ProcessStep(std::string_view* input) {
    switch (state_) {
        case State::FRAMER_ERROR:
            return;
        case State::FRAMER_RESET:
        case State::FRAMER_AUTO_RESET:
            Reset();
            // Without input the state stays FRAMER_RESET, which ends the loop in ProcessInput
            // between frames.
            if (!input->empty()) state_ = State::READING_FRAME_HEADER;
            return;
        case State::READING_FRAME_HEADER:
            return ReadFrameHeader(input);
        case State::READING_FIXED_CONTROL_FRAME:
            return ReadFixedControlFrame(input);
        case State::READING_PAD_LENGTH:
            return ReadPadLength(input);
        case State::CONSUMING_PADDING:
            return ConsumePadding(input);
        case State::SKIPPING_PAYLOAD:
            return SkipPayload(input);
        case State::FORWARDING_DATA:
            return ForwardData(input);
        case State::READING_FIXED_FIELDS:
            return ReadFixedFields(input);
        case State::READING_HEADER_BLOCK:
            return ProcessControlFrameHeaderBlock(input);
        case State::READING_GOAWAY_PAYLOAD:
            return ReadGoAway(input);
        case State::READING_RST_STREAM_PAYLOAD:
            return ReadRstStream(input);
        case State::READING_SETTINGS_PAYLOAD:
            return ReadSettings(input);
        case State::READING_ALTSVC_PAYLOAD:
            return ReadAltSvc(input);
    }
}

// Takes up to `most` bytes off the input and off remaining_payload_ together, which keeps one
// frame from eating into the next. `most` must not exceed remaining_payload_, or the count would
// wrap round. With 10 bytes of payload to come and 4 of input, it gives 4 and leaves 6.
std::string_view SpdyFramer::TakePayload(std::string_view* input, size_t most) {
    const std::string_view taken = input->substr(0, most);
    input->remove_prefix(taken.size());
    remaining_payload_ -= taken.size();
    return taken;
}

/// Fills the frame buffer; true once it holds `size` bytes.
bool SpdyFramer::Collect(std::string_view* input, size_t size) {
    // `size` counts from the start of the frame and must not be below what is already held. A
    // 9-byte HTTP/2 header that arrives as 4 and 5 bytes gives false, then true.
    const std::string_view taken = input->substr(0, size - frame_buffer_length_);
    std::copy(taken.begin(), taken.end(), frame_buffer_.begin() + frame_buffer_length_);
    frame_buffer_length_ += taken.size();
    input->remove_prefix(taken.size());
    return frame_buffer_length_ == size;
}

/// The same for the first `size` bytes of the payload.
bool SpdyFramer::CollectPayload(std::string_view* input, size_t size) {
    const size_t before = frame_buffer_length_;
    // The frame header stays in the buffer, in front of the payload.
    const bool complete = Collect(input, header_size_ + size);
    remaining_payload_ -= frame_buffer_length_ - before;
    return complete;
}

std::string_view SpdyFramer::CollectedPayload() const {
    return std::string_view(frame_buffer_.data(), frame_buffer_length_).substr(header_size_);
}

// Frame headers

void SpdyFramer::ReadFrameHeader(std::string_view* input) {
    if (!Collect(input, header_size_)) return;
    SpdyFrameReader reader({frame_buffer_.data(), frame_buffer_length_});
    uint32_t payload_length;
    int wire_type = 0;
    bool is_control;
    if (protocol_version_ == HTTP2) {
        uint8_t type;
        reader.ReadUInt24(&payload_length);
        reader.ReadUInt8(&type);
        reader.ReadUInt8(&frame_flags_);
        reader.ReadUInt31(&stream_id_);
        // While a header block is open, nothing but CONTINUATION may come, and without an open
        // block CONTINUATION may not.
        if ((type == kContinuationWireType) != (continuation_stream_id_ != 0)) return SetError(Error::UNEXPECTED_FRAME);
        wire_type = type;
        is_control = type != SpdyProtocol::DataFrameType(protocol_version_);
    } else {
        uint32_t first_word;
        reader.ReadUInt32(&first_word);
        reader.ReadUInt8(&frame_flags_);
        reader.ReadUInt24(&payload_length);
        // The word 0x80030001 has its top bit set and so is a control frame, of version 3 and type
        // 1. Without that bit the whole word is the stream id.
        is_control = first_word >> 31;
        if (!is_control)
            stream_id_ = first_word;
        else if (int(first_word >> 16 & 0x7FFF) != protocol_version_)
            return SetError(Error::UNSUPPORTED_VERSION);
        wire_type = first_word & 0xFFFF;
    }
    frame_length_ = header_size_ + payload_length;
    remaining_payload_ = payload_length;
    if (payload_length > kSuspiciousPayload) WarnOfLargeFrame();
    if (is_control)
        ProcessControlFrameHeader(wire_type);
    else
        BeginDataFrame();
}

// Only logs; the frame is then handled like others. A server that answers in plain HTTP sends
// "HTTP/1.1". Read as a SPDY header, its "1.1" gives a length of 3,223,089; read as HTTP/2, its
// "HTT" gives 4,740,180. Both are above kSuspiciousPayload.
void SpdyFramer::WarnOfLargeFrame() const {
    const bool is_http = !stream_opening_frame_seen_ && std::string_view(frame_buffer_.data(), frame_buffer_length_).starts_with("HTTP/");
    LogWarning(is_http ? "Unexpected HTTP response to SPDY request" : "Unexpectedly large frame.  SPDY session is likely corrupt.");
}

namespace {

/// What a control frame's header may say, and how its payload is read.
struct ControlFrameRule {
    bool length_fits;
    uint8_t allowed_flags;
    State next;
    size_t fixed_size = 0;
};

// Judges a control frame by its payload length and flags before the payload is read. fixed_size is
// the number of payload bytes that are collected before the fields are parsed; a header block,
// settings or opaque data may follow them.
ControlFrameRule RuleFor(SpdyFrameType type, SpdyMajorVersion version, uint8_t flags, size_t payload) {
    const bool http2 = version == HTTP2;
    // A SPDY/2 stream id has two unused bytes behind it.
    const size_t spdy_stream_size = version == SPDY2 ? 6 : 4;
    const size_t pad_length_size = flags & FLAG_PADDED ? 1 : 0;
    switch (type) {
        case SpdyFrameType::SYN_STREAM:
            // 4 bytes of stream id, 4 of the associated stream, 1 with the priority and 1 that
            // isn't read.
            return {payload >= 10, FLAG_FIN | FLAG_UNIDIRECTIONAL, State::READING_FIXED_FIELDS, 10};
        case SpdyFrameType::SYN_REPLY:
            return {payload >= spdy_stream_size, FLAG_FIN, State::READING_FIXED_FIELDS, spdy_stream_size};
        case SpdyFrameType::RST_STREAM:
            if (http2) return {payload >= 4, 0, State::READING_RST_STREAM_PAYLOAD, 4};
            return {payload == 8, 0, State::READING_RST_STREAM_PAYLOAD, 8};
        case SpdyFrameType::SETTINGS:
            // HTTP/2 entries take 6 bytes, and an acknowledgement must have none. SPDY has 4 bytes
            // in front of entries of 8: a payload of 20 is 4 + 2 * 8, and 20 % 8 is 4.
            if (http2) return {payload % 6 == 0 && (payload == 0 || !(flags & FLAG_ACK)), FLAG_ACK, State::READING_FIXED_FIELDS, 0};
            return {payload % 8 == 4, FLAG_CLEAR_SETTINGS, State::READING_FIXED_FIELDS, 4};
        case SpdyFrameType::PING:
            if (http2) return {payload == 8, FLAG_ACK, State::READING_FIXED_CONTROL_FRAME, 8};
            return {payload == 4, 0, State::READING_FIXED_CONTROL_FRAME, 4};
        case SpdyFrameType::GOAWAY: {
            const size_t size = version == SPDY2 ? 4 : 8;
            return {http2 ? payload >= size : payload == size, 0, State::READING_GOAWAY_PAYLOAD, size};
        }
        case SpdyFrameType::HEADERS: {
            if (!http2) return {payload >= spdy_stream_size, FLAG_FIN, State::READING_FIXED_FIELDS, spdy_stream_size};
            // With both flags set this is 6: 1 byte of pad length, 4 of parent stream and 1 of
            // weight.
            const size_t size = pad_length_size + (flags & FLAG_PRIORITY ? 5 : 0);
            return {payload >= size, FLAG_FIN | FLAG_END_SEGMENT | FLAG_END_HEADERS | FLAG_PADDED | FLAG_PRIORITY,
                    State::READING_FIXED_FIELDS, size};
        }
        case SpdyFrameType::WINDOW_UPDATE: {
            const size_t size = http2 ? 4 : 8;
            return {payload == size, 0, State::READING_FIXED_CONTROL_FRAME, size};
        }
        case SpdyFrameType::PUSH_PROMISE:
            return {payload >= 4 + pad_length_size, FLAG_END_HEADERS | FLAG_PADDED, State::READING_FIXED_FIELDS, 4 + pad_length_size};
        case SpdyFrameType::CONTINUATION:
            return {true, FLAG_END_HEADERS, State::READING_FIXED_FIELDS, 0};
        case SpdyFrameType::PRIORITY:
            return {payload == 5, 0, State::READING_FIXED_CONTROL_FRAME, 5};
        case SpdyFrameType::BLOCKED:
            return {payload == 0, 0, State::READING_FIXED_CONTROL_FRAME, 0};
        case SpdyFrameType::ALTSVC:
            return {payload > 2, 0, State::READING_ALTSVC_PAYLOAD};
        default:
            LogError("Valid SPDY control frame with unhandled type: " + std::to_string(int(type)));
            return {false, 0, State::FRAMER_ERROR};
    }
}

}  // namespace

void SpdyFramer::ProcessControlFrameHeader(int wire_type) {
    // Tested before IsValidFrameType, so that such a frame is passed over without a report instead
    // of being refused.
    if (protocol_version_ < HTTP2 && wire_type == kCredentialWireType) {
        frame_type_ = SpdyFrameType::CREDENTIAL;
        state_ = State::SKIPPING_PAYLOAD;
        return;
    }
    if (!SpdyProtocol::IsValidFrameType(protocol_version_, wire_type)) {
        // An unknown type is an error in SPDY. In HTTP/2 the visitor decides, and true means that
        // the frame is skipped.
        if (protocol_version_ < HTTP2 || !visitor_->OnUnknownFrame(stream_id_, wire_type)) return SetError(Error::INVALID_CONTROL_FRAME);
        state_ = State::SKIPPING_PAYLOAD;
        return;
    }
    frame_type_ = SpdyProtocol::ParseFrameType(protocol_version_, wire_type);
    const ControlFrameRule rule = RuleFor(frame_type_, protocol_version_, frame_flags_, remaining_payload_);
    if (!rule.length_fits) return SetError(Error::INVALID_CONTROL_FRAME);
    if (frame_flags_ & ~rule.allowed_flags) return SetError(Error::SPDY_INVALID_CONTROL_FRAME_FLAGS);
    // frame_length_ counts the header too, so the limit for the payload is raised by header_size_.
    if (frame_length_ > SpdyProtocol::MaxFrameSize(protocol_version_) + header_size_) return SetError(Error::CONTROL_PAYLOAD_TOO_LARGE);
    if (frame_type_ == SpdyFrameType::SYN_STREAM || frame_type_ == SpdyFrameType::SYN_REPLY) stream_opening_frame_seen_ = true;
    fixed_size_ = rule.fixed_size;
    state_ = rule.next;
}

// Frames with a header block, and SETTINGS

void SpdyFramer::ReadFixedFields(std::string_view* input) {
    // Parsing waits until all fixed fields are there, so the reads below don't run short. With a
    // fixed_size_ of 0, as for CONTINUATION, this passes at once.
    if (!CollectPayload(input, fixed_size_)) return;
    if (frame_type_ == SpdyFrameType::SETTINGS) return BeginSettings();

    SpdyFrameReader fields(CollectedPayload());
    if (protocol_version_ < HTTP2) fields.ReadUInt31(&stream_id_);
    if (frame_flags_ & FLAG_PADDED) {
        uint8_t pad_length;
        fields.ReadUInt8(&pad_length);
        remaining_padding_ = pad_length;
    }
    // The fixed fields are already off remaining_payload_. A HEADERS payload of 10 with only
    // PADDED set leaves 9: a pad length of 9 passes, with an empty header block, and 10 is
    // refused.
    if (stream_id_ == 0 || remaining_padding_ > remaining_payload_) return SetError(Error::INVALID_CONTROL_FRAME);
    if (frame_type_ == SpdyFrameType::SYN_STREAM) return BeginSynStream(&fields);
    if (frame_type_ == SpdyFrameType::HEADERS) return BeginHeaders(&fields);
    if (frame_type_ == SpdyFrameType::PUSH_PROMISE) return BeginPushPromise(&fields);
    if (frame_type_ == SpdyFrameType::CONTINUATION) return BeginContinuation();
    // What is left is SYN_REPLY.
    BeginHeaderBlock();
    visitor_->OnSynReplyFrame(stream_id_, frame_flags_ & FLAG_FIN);
}

void SpdyFramer::BeginHeaderBlock() {
    state_ = State::READING_HEADER_BLOCK;
    if (debug_visitor_) debug_visitor_->OnReceiveCompressedFrame(stream_id_, frame_type_, frame_length_);
}

void SpdyFramer::BeginSynStream(SpdyFrameReader* fields) {
    SpdyStreamId associated_to;
    uint8_t priority;
    fields->ReadUInt31(&associated_to);
    fields->ReadUInt8(&priority);
    // The priority sits in the top bits, 2 of them in SPDY/2 and 3 in SPDY/3: there 0xA0 >> 5
    // gives 5.
    priority >>= protocol_version_ == SPDY2 ? 6 : 5;
    BeginHeaderBlock();
    visitor_->OnSynStreamFrame(stream_id_, associated_to, priority, frame_flags_ & FLAG_FIN, frame_flags_ & FLAG_UNIDIRECTIONAL);
}

void SpdyFramer::BeginHeaders(SpdyFrameReader* fields) {
    const bool fin = frame_flags_ & FLAG_FIN, has_priority = frame_flags_ & FLAG_PRIORITY;
    uint32_t parent = 0;
    uint8_t priority = 0;
    if (has_priority) {
        uint8_t weight;
        fields->ReadUInt32(&parent);
        fields->ReadUInt8(&weight);
        priority = Http2WeightToPriority(weight);
    }
    const bool end_headers = protocol_version_ < HTTP2 || frame_flags_ & FLAG_END_HEADERS;
    // The block goes on in CONTINUATION frames, which may not carry FIN themselves, so it is
    // remembered until the block is complete.
    if (!end_headers) {
        continuation_stream_id_ = stream_id_;
        end_stream_pending_ = fin;
    }
    BeginHeaderBlock();
    // The top bit of the parent word is a flag of its own: 0x80000003 means stream 3 with the flag
    // set.
    visitor_->OnHeadersFrame(stream_id_, has_priority, priority, parent & 0x7FFFFFFF, parent >> 31, fin, end_headers);
}

void SpdyFramer::BeginPushPromise(SpdyFrameReader* fields) {
    SpdyStreamId promised;
    fields->ReadUInt31(&promised);
    if (promised == 0) return SetError(Error::INVALID_CONTROL_FRAME);
    const bool end_headers = frame_flags_ & FLAG_END_HEADERS;
    if (!end_headers) continuation_stream_id_ = stream_id_;
    BeginHeaderBlock();
    visitor_->OnPushPromiseFrame(stream_id_, promised, end_headers);
}

void SpdyFramer::BeginContinuation() {
    if (stream_id_ != continuation_stream_id_) return SetError(Error::INVALID_CONTROL_FRAME);
    const bool end_headers = frame_flags_ & FLAG_END_HEADERS;
    // Cleared before the payload is read, so that ProcessControlFrameHeaderBlock and
    // ConsumePadding take this frame as the last of its block.
    if (end_headers) continuation_stream_id_ = 0;
    BeginHeaderBlock();
    visitor_->OnContinuationFrame(stream_id_, end_headers);
}

// Passes on the block as it arrives, without the padding. After a failed piece it has to return,
// since going on would write over FRAMER_ERROR. While continuation_stream_id_ is set the block
// isn't finished; the end of its last frame gives the visitor an empty piece, which marks the end
// of the headers.
void SpdyFramer::ProcessControlFrameHeaderBlock(std::string_view* input) {
    if (!ProcessHeaderBlockPiece(TakePayload(input, remaining_payload_ - remaining_padding_))) return;
    if (remaining_payload_ > remaining_padding_) return;
    if (continuation_stream_id_ == 0) {
        if (protocol_version_ == HTTP2 && !DeliverHpackBlockAsSpdy3Block()) return;
        visitor_->OnHeaderBlockData(stream_id_, {});
    }
    state_ = State::CONSUMING_PADDING;
}

/// These three give false after an error, which they have reported.
bool SpdyFramer::ProcessHeaderBlockPiece(std::string_view piece) {
    if (piece.empty()) return true;
    Error error = Error::NO_ERROR;
    // HPACK data is only gathered here and decoded when the block ends, whereas SPDY data goes to
    // the visitor piece by piece.
    if (protocol_version_ == HTTP2) {
        if (!GetHpackDecoder().AppendBlockData(piece)) error = Error::DECOMPRESS_FAILURE;
    } else if (!enable_compression_) {
        return DeliverHeaderBlockData(piece);
    } else if (SpdyHeaderDecompressor* decompressor = GetHeaderDecompressor()) {
        error = decompressor->Decompress(piece, [this](std::string_view data) { return visitor_->OnHeaderBlockData(stream_id_, data); });
    } else {
        LogError("Couldn't get decompressor for handling compressed headers.");
        error = Error::DECOMPRESS_FAILURE;
    }
    if (error != Error::NO_ERROR) SetError(error);
    return error == Error::NO_ERROR;
}

// Cuts the data to kMaxDeliveredPiece: 2500 bytes go out as 1024, 1024 and 452. False from the
// visitor means that it takes no more, and ends the reading with an error.
bool SpdyFramer::DeliverHeaderBlockData(std::string_view data) {
    while (!data.empty()) {
        const std::string_view piece = data.substr(0, kMaxDeliveredPiece);
        if (!visitor_->OnHeaderBlockData(stream_id_, piece)) {
            SetError(Error::CONTROL_PAYLOAD_TOO_LARGE);
            return false;
        }
        data.remove_prefix(piece.size());
    }
    return true;
}

bool SpdyFramer::DeliverHpackBlockAsSpdy3Block() {
    HpackDecoder& decoder = GetHpackDecoder();
    if (!decoder.DecodeBlock()) {
        SetError(Error::DECOMPRESS_FAILURE);
        return false;
    }
    const SpdyHeaderBlock& block = decoder.result_block();
    // The visitor gets HTTP/2 headers in the uncompressed SPDY/3 form. An empty block delivers
    // nothing here, but the caller's empty piece still follows.
    return block.empty() || DeliverHeaderBlockData(SerializeHeaderBlockWithoutCompression(SPDY3, block));
}

void SpdyFramer::BeginSettings() {
    // RuleFor has made sure that an acknowledgement is empty, so the frame ends here, without the
    // calls for start and end of settings.
    if (protocol_version_ == HTTP2 && frame_flags_ & FLAG_ACK) {
        state_ = State::FRAMER_AUTO_RESET;
        return visitor_->OnSettingsAckFrame();
    }
    state_ = State::READING_SETTINGS_PAYLOAD;
    visitor_->OnSettingsFrameStart(frame_flags_ & FLAG_CLEAR_SETTINGS);
}

// Gathers one entry at a time; a partial one waits in settings_scratch_ for more input. The loop
// runs by payload length, and because RuleFor lets in only whole entries, the last one can't reach
// into the next frame.
void SpdyFramer::ReadSettings(std::string_view* input) {
    const size_t entry_size = SpdyProtocol::SettingEntrySize(protocol_version_);
    while (remaining_payload_ > 0) {
        const std::string_view taken = TakePayload(input, entry_size - settings_scratch_length_);
        std::copy(taken.begin(), taken.end(), settings_scratch_.begin() + settings_scratch_length_);
        settings_scratch_length_ += taken.size();
        if (settings_scratch_length_ < entry_size) return;
        settings_scratch_length_ = 0;
        if (!ProcessSetting({settings_scratch_.data(), entry_size})) return SetError(Error::INVALID_CONTROL_FRAME);
    }
    state_ = State::FRAMER_AUTO_RESET;
    visitor_->OnSettingsFrameEnd();
}

bool SpdyFramer::ProcessSetting(std::string_view entry) {
    SpdyFrameReader reader(entry);
    SpdySettingWireId wire_id;
    if (protocol_version_ == HTTP2) {
        uint16_t id;
        reader.ReadUInt16(&id);
        wire_id.id = id;
        if (!SpdyProtocol::IsValidSettingId(protocol_version_, wire_id.id)) return true;  // a later version's: skipped
    } else {
        uint32_t word;
        reader.ReadUInt32(&word);
        wire_id = SpdySettingWireId::Parse(protocol_version_, word);
        // SPDY ids have to rise from entry to entry, so a repeated id is refused. The HTTP/2
        // branch has no such check, and there the visitor hears of each repeat.
        if (!SpdyProtocol::IsValidSettingId(protocol_version_, wire_id.id) || wire_id.id <= last_setting_id_) return false;
        if (wire_id.flags & ~(SETTINGS_FLAG_PERSIST_VALUE | SETTINGS_FLAG_PERSISTED)) return false;
        last_setting_id_ = wire_id.id;
    }
    uint32_t value;
    reader.ReadUInt32(&value);
    visitor_->OnSettingEntry(SpdyProtocol::ParseSettingId(protocol_version_, wire_id.id), wire_id.flags, value);
    return true;
}

// Control frames without a header block

void SpdyFramer::ReadFixedControlFrame(std::string_view* input) {
    if (!CollectPayload(input, fixed_size_)) return;
    state_ = State::SKIPPING_PAYLOAD;  // of which nothing is left
    SpdyFrameReader reader(CollectedPayload());
    if (frame_type_ == SpdyFrameType::PING) {
        uint32_t short_id = 0;
        uint64_t id = 0;
        protocol_version_ == HTTP2 ? reader.ReadUInt64(&id) : reader.ReadUInt32(&short_id);
        // One of the two is 0, so the sum is the id that was read, from 4 bytes in SPDY or 8 in
        // HTTP/2.
        id += short_id;
        visitor_->OnPingFrame(id, frame_flags_ & FLAG_ACK);
    } else if (frame_type_ == SpdyFrameType::WINDOW_UPDATE) {
        uint32_t delta;
        if (protocol_version_ < HTTP2) reader.ReadUInt31(&stream_id_);
        reader.ReadUInt32(&delta);
        visitor_->OnWindowUpdateFrame(stream_id_, delta);
    } else if (frame_type_ == SpdyFrameType::PRIORITY) {
        uint32_t parent;
        uint8_t weight;
        reader.ReadUInt32(&parent);
        reader.ReadUInt8(&weight);
        visitor_->OnPriorityFrame(stream_id_, parent & 0x7FFFFFFF, weight, parent >> 31);
    } else {
        // What is left is BLOCKED, which has no payload.
        visitor_->OnBlockedFrame(stream_id_);
    }
}

void SpdyFramer::ReadRstStream(std::string_view* input) {
    // Holds until the fixed fields are complete. The status is thus reported once, and later calls
    // for the same frame go straight to the opaque data.
    if (frame_buffer_length_ < header_size_ + fixed_size_) {
        if (!CollectPayload(input, fixed_size_)) return;
        SpdyFrameReader reader(CollectedPayload());
        uint32_t wire_status;
        if (protocol_version_ < HTTP2) reader.ReadUInt31(&stream_id_);
        reader.ReadUInt32(&wire_status);
        // An unknown status doesn't make the frame invalid; it is reported as one of these.
        SpdyRstStreamStatus status = protocol_version_ == HTTP2 ? SpdyRstStreamStatus::INTERNAL_ERROR : SpdyRstStreamStatus::INVALID;
        if (SpdyProtocol::IsValidRstStreamStatus(protocol_version_, int(wire_status))) {
            status = SpdyProtocol::ParseRstStreamStatus(protocol_version_, int(wire_status));
        }
        visitor_->OnRstStreamFrame(stream_id_, status);
    }
    ReadOpaqueData(input, &SpdyFramerVisitor::OnRstStreamOpaqueData, Error::RST_STREAM_DATA_REJECTED);
}

void SpdyFramer::ReadGoAway(std::string_view* input) {
    if (frame_buffer_length_ < header_size_ + fixed_size_) {
        if (!CollectPayload(input, fixed_size_)) return;
        SpdyFrameReader reader(CollectedPayload());
        SpdyStreamId last_accepted;
        uint32_t wire_status;
        reader.ReadUInt31(&last_accepted);
        reader.ReadUInt32(&wire_status);  // 0 in SPDY/2, which has none
        SpdyGoAwayStatus status = protocol_version_ == HTTP2 ? SpdyGoAwayStatus::INTERNAL_ERROR : SpdyGoAwayStatus::NO_ERROR;
        if (SpdyProtocol::IsValidGoAwayStatus(protocol_version_, int(wire_status))) {
            status = SpdyProtocol::ParseGoAwayStatus(protocol_version_, int(wire_status));
        }
        visitor_->OnGoAwayFrame(last_accepted, status);
    }
    ReadOpaqueData(input, &SpdyFramerVisitor::OnGoAwayOpaqueData, Error::GOAWAY_DATA_REJECTED);
}

// Passes on what follows the fixed fields, in as many pieces as the input brings. An empty piece
// marks the end, which is why an empty one isn't delivered before that. A refused piece ends the
// reading with the given error.
void SpdyFramer::ReadOpaqueData(std::string_view* input, bool (SpdyFramerVisitor::*deliver)(std::string_view), SpdyFramerError refused) {
    const std::string_view data = TakePayload(input, remaining_payload_);
    if (!data.empty() && !(visitor_->*deliver)(data)) return SetError(refused);
    if (remaining_payload_ > 0) return;
    state_ = State::FRAMER_AUTO_RESET;
    (visitor_->*deliver)({});
}

// Gathers the whole payload before parsing, as its fields vary in length. `origin` points into
// altsvc_buffer_, which the next Reset empties, so the visitor has to copy what it wants to keep.
void SpdyFramer::ReadAltSvc(std::string_view* input) {
    altsvc_buffer_ += TakePayload(input, remaining_payload_);
    if (remaining_payload_ > 0) return;
    SpdyFrameReader reader(altsvc_buffer_);
    std::string_view origin;
    std::vector<AltSvcEntry> alternatives;
    if (!reader.ReadStringPiece16(&origin) || !ParseAltSvcValue(reader.rest(), &alternatives)) {
        return SetError(Error::INVALID_CONTROL_FRAME);
    }
    state_ = State::FRAMER_AUTO_RESET;
    visitor_->OnAltSvcFrame(stream_id_, origin, alternatives);
}

void SpdyFramer::SkipPayload(std::string_view* input) {
    TakePayload(input, remaining_payload_);
    if (remaining_payload_ == 0) state_ = State::FRAMER_AUTO_RESET;
}

// DATA frames

void SpdyFramer::BeginDataFrame() {
    const uint8_t allowed = protocol_version_ == HTTP2 ? FLAG_FIN | FLAG_END_SEGMENT | FLAG_PADDED : FLAG_FIN;
    if (frame_flags_ & ~allowed) return SetError(Error::SPDY_INVALID_DATA_FRAME_FLAGS);
    const bool fin = frame_flags_ & FLAG_FIN;
    state_ = remaining_payload_ > 0 ? State::READING_PAD_LENGTH : State::FRAMER_AUTO_RESET;
    visitor_->OnDataFrameStart(stream_id_, remaining_payload_, fin);
    // An empty frame goes straight to the reset and doesn't pass ConsumePadding, so the end of the
    // stream has to be told here.
    if (remaining_payload_ == 0 && fin) visitor_->OnDataPayload(stream_id_, {}, true);
}

void SpdyFramer::ReadPadLength(std::string_view* input) {
    if (frame_flags_ & FLAG_PADDED) {
        if (input->empty()) return;
        remaining_padding_ = uint8_t(TakePayload(input, 1).front());
        // The length byte belongs to the payload and is reported as padding, so that data and
        // padding add up to the length given in OnDataFrameStart.
        visitor_->OnDataPadding(stream_id_, 1);
        // With a payload of 10, this byte leaves 9: padding of 9 passes and leaves no data, 10 is
        // refused.
        if (remaining_padding_ > remaining_payload_) return SetError(Error::SPDY_INVALID_DATA_FRAME_FLAGS);
    }
    state_ = State::FORWARDING_DATA;
}

// Reports data as it comes, without waiting for the whole frame. The last argument is false even
// for the final bytes, since ConsumePadding tells the end of the stream.
void SpdyFramer::ForwardData(std::string_view* input) {
    const std::string_view data = TakePayload(input, remaining_payload_ - remaining_padding_);
    if (!data.empty()) visitor_->OnDataPayload(stream_id_, data, false);
    if (remaining_payload_ == remaining_padding_) state_ = State::CONSUMING_PADDING;
}

/// Ends DATA frames and those with a header block, padded or not.
void SpdyFramer::ConsumePadding(std::string_view* input) {
    const size_t discarded = TakePayload(input, remaining_padding_).size();
    remaining_padding_ -= discarded;
    if (discarded > 0 && frame_type_ == SpdyFrameType::DATA) visitor_->OnDataPadding(stream_id_, discarded);
    if (remaining_payload_ > 0) return;
    state_ = State::FRAMER_AUTO_RESET;
    // HEADERS with FIN but without END_HEADERS returns here, as its block is still open. The
    // CONTINUATION that closes the block has cleared the id, finds end_stream_pending_ set and
    // goes on to report the end.
    if (continuation_stream_id_ != 0 || !(frame_flags_ & FLAG_FIN || end_stream_pending_)) return;
    end_stream_pending_ = false;
    visitor_->OnDataPayload(stream_id_, {}, true);
}

// Header compression

SpdyHeaderDecompressor* SpdyFramer::GetHeaderDecompressor() {
    // Made on first use and then kept, because SPDY compresses the header blocks of a session as
    // one stream. The result can be null, which the caller turns into an error.
    if (!header_decompressor_) header_decompressor_ = SpdyHeaderDecompressor::Create(protocol_version_);
    return header_decompressor_.get();
}

HpackDecoder& SpdyFramer::GetHpackDecoder() {
    if (!hpack_decoder_) hpack_decoder_ = std::make_unique<HpackDecoder>(SharedHpackHuffmanTable());
    return *hpack_decoder_;
}

// Gives the number of bytes read, or 0 if the block is cut short or a name is already in `block`.
// Counts and lengths take 2 bytes in SPDY/2 and 4 otherwise, so an empty block gives 2 or 4 and
// not 0. After a failure the pairs read so far stay in `block`.
size_t SpdyFramer::ParseHeaderBlockInBuffer(std::string_view bytes, SpdyHeaderBlock* block) const {
    SpdyFrameReader reader(bytes);
    const bool narrow = protocol_version_ == SPDY2;
    uint16_t narrow_count = 0;
    uint32_t count = 0;
    if (!(narrow ? reader.ReadUInt16(&narrow_count) : reader.ReadUInt32(&count))) return 0;
    // One of the counts is 0, so the sum is the one that was read. If it promises more pairs than
    // there are bytes, the first short read ends the loop.
    for (count += narrow_count; count > 0; --count) {
        std::string_view name, value;
        const bool read = narrow ? reader.ReadStringPiece16(&name) && reader.ReadStringPiece16(&value)
                                 : reader.ReadStringPiece32(&name) && reader.ReadStringPiece32(&value);
        if (!read || !block->emplace(name, value).second) return 0;
    }
    return bytes.size() - reader.rest().size();
}

}  // namespace net
