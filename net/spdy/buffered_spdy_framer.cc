/*
 * Sits between the wire framer and a session, and holds back frames that carry headers until their
 * block is whole. Their callbacks go through BeginHeaderBlock, which stores the frame's fields;
 * OnHeaderBlockData then gathers the pieces, and an empty piece makes it parse the block and hand
 * fields and headers to the visitor through DispatchFrame. Other events are passed on at once. In
 * the other direction, the Create methods fill a record and let the same framer serialize it.
 */
#include "net/spdy/buffered_spdy_framer.h"

#include "net/runtime/logging.h"

namespace net {

BufferedSpdyFramer::BufferedSpdyFramer(SpdyMajorVersion version, bool enable_compression) : framer_(version) {
    framer_.set_enable_compression(enable_compression);
    // Room for the largest block is taken once, so appending pieces later does not have to
    // reallocate.
    header_buffer_.reserve(kMaxSpdyHeaderBlock);
}

void BufferedSpdyFramer::set_visitor(BufferedSpdyFramerVisitor* visitor) {
    // Until this has run the inner framer does not report to this object, so it has to come before
    // the first ProcessInput. The framer is given `this`, which ties it to the object's address:
    // do not copy or move the object afterwards.
    visitor_ = visitor;
    framer_.set_visitor(this);
}

// Frames with a header block

void BufferedSpdyFramer::OnSynStreamFrame(SpdyStreamId stream_id, SpdyStreamId associated_to_stream_id, uint8_t priority, bool fin,
                                          bool unidirectional) {
    // Fields that a frame type lacks are not named here and keep the defaults of
    // BufferedFrameFields.
    BeginHeaderBlock({.type = SpdyFrameType::SYN_STREAM,
                      .stream_id = stream_id,
                      .associated_to_stream_id = associated_to_stream_id,
                      .priority = priority,
                      .fin = fin,
                      .unidirectional = unidirectional});
}

void BufferedSpdyFramer::OnSynReplyFrame(SpdyStreamId stream_id, bool fin) {
    BeginHeaderBlock({.type = SpdyFrameType::SYN_REPLY, .stream_id = stream_id, .fin = fin});
}

void BufferedSpdyFramer::OnHeadersFrame(SpdyStreamId stream_id, bool has_priority, uint8_t priority, SpdyStreamId parent_stream_id,
                                        bool exclusive, bool fin, bool /*end_headers*/) {
    // The end_headers flag is not needed: the empty piece passed to OnHeaderBlockData marks the
    // end, also when CONTINUATION frames carry part of the block.
    BeginHeaderBlock({.type = SpdyFrameType::HEADERS,
                      .stream_id = stream_id,
                      .has_priority = has_priority,
                      .priority = priority,
                      .parent_stream_id = parent_stream_id,
                      .exclusive = exclusive,
                      .fin = fin});
}

void BufferedSpdyFramer::OnPushPromiseFrame(SpdyStreamId stream_id, SpdyStreamId promised_stream_id, bool /*end_headers*/) {
    BeginHeaderBlock({.type = SpdyFrameType::PUSH_PROMISE, .stream_id = stream_id, .promised_stream_id = promised_stream_id});
}

// Has to run before the first piece of a block arrives, since OnHeaderBlockData relies on the
// stream id and the valid flag set here. Whatever an earlier, broken block left in the buffer is
// dropped.
void BufferedSpdyFramer::BeginHeaderBlock(const BufferedFrameFields& fields) {
    ++frames_received_;
    frame_fields_ = fields;
    header_buffer_.clear();
    header_buffer_valid_ = true;
    header_stream_id_ = fields.stream_id;
}

bool BufferedSpdyFramer::OnHeaderBlockData(SpdyStreamId stream_id, std::string_view data) {
    // Pieces carry only a stream id, so this is what ties them to the fields stored in
    // frame_fields_.
    Check(header_stream_id_ == stream_id, "header_stream_id_ == stream_id");
    if (!data.empty()) {
        // The buffer grows only under this test, so the subtraction cannot wrap. With 32000 bytes
        // held, a piece of 768 still fits and one of 769 does not.
        if (data.size() <= kMaxSpdyHeaderBlock - header_buffer_.size()) {
            header_buffer_ += data;
            return true;
        }
        // The block is given up. The stream error goes out first, then false tells the framer to
        // stop.
        header_buffer_valid_ = false;
        visitor_->OnStreamError(stream_id, "Received more data than the allocated size.");
        return false;
    }
    Check(header_buffer_valid_, "header_buffer_valid_");
    // Closed before parsing, so the block counts as finished whether or not it parses.
    header_buffer_valid_ = false;
    SpdyHeaderBlock headers;
    // Zero means failure here. An HTTP/2 HEADERS frame with an empty block also ends up in this
    // branch, as the tests show.
    if (framer_.ParseHeaderBlockInBuffer(header_buffer_, &headers) == 0) {
        visitor_->OnStreamError(stream_id, "Could not parse Spdy Control Frame Header.");
        return false;
    }
    // The headers live on this stack frame, so the visitor sees them only for the length of the
    // call.
    DispatchFrame(frame_fields_, headers);
    return true;
}

void BufferedSpdyFramer::DispatchFrame(const BufferedFrameFields& fields, const SpdyHeaderBlock& headers) {
    switch (fields.type) {
        case SpdyFrameType::SYN_STREAM:
            return visitor_->OnSynStreamFrame(fields.stream_id, fields.associated_to_stream_id, fields.priority, fields.fin,
                                              fields.unidirectional, headers);
        case SpdyFrameType::SYN_REPLY:
            return visitor_->OnSynReplyFrame(fields.stream_id, fields.fin, headers);
        case SpdyFrameType::PUSH_PROMISE:
            return visitor_->OnPushPromiseFrame(fields.stream_id, fields.promised_stream_id, headers);
        // Only HEADERS gets here: BeginHeaderBlock is called with four types and the other three
        // have their own case.
        default:
            return visitor_->OnHeadersFrame(fields.stream_id, fields.has_priority, fields.priority, fields.parent_stream_id,
                                            fields.exclusive, fields.fin, headers);
    }
}

// What passes through

void BufferedSpdyFramer::OnFramerError(SpdyFramer* framer) { visitor_->OnFramerError(framer->error_code()); }

void BufferedSpdyFramer::OnDataFrameStart(SpdyStreamId stream_id, size_t length, bool fin) {
    // Counted at the start of the frame, so a payload that arrives in several pieces still adds
    // one.
    ++frames_received_;
    header_stream_id_ = stream_id;
    visitor_->OnDataFrameStart(stream_id, length, fin);
}

void BufferedSpdyFramer::OnDataPayload(SpdyStreamId stream_id, std::string_view data, bool fin) {
    visitor_->OnDataPayload(stream_id, data, fin);
}

void BufferedSpdyFramer::OnDataPadding(SpdyStreamId stream_id, size_t length) { visitor_->OnDataPadding(stream_id, length); }

void BufferedSpdyFramer::OnRstStreamFrame(SpdyStreamId stream_id, SpdyRstStreamStatus status) {
    visitor_->OnRstStreamFrame(stream_id, status);
}

void BufferedSpdyFramer::OnSettingsFrameStart(bool clear_persisted) { visitor_->OnSettingsFrameStart(clear_persisted); }

void BufferedSpdyFramer::OnSettingEntry(SpdySettingsId id, uint8_t flags, uint32_t value) { visitor_->OnSettingEntry(id, flags, value); }

void BufferedSpdyFramer::OnSettingsAckFrame() { visitor_->OnSettingsAckFrame(); }

void BufferedSpdyFramer::OnSettingsFrameEnd() { visitor_->OnSettingsFrameEnd(); }

void BufferedSpdyFramer::OnPingFrame(uint64_t id, bool is_ack) { visitor_->OnPingFrame(id, is_ack); }

void BufferedSpdyFramer::OnGoAwayFrame(SpdyStreamId last_accepted_stream_id, SpdyGoAwayStatus status) {
    visitor_->OnGoAwayFrame(last_accepted_stream_id, status);
}

void BufferedSpdyFramer::OnWindowUpdateFrame(SpdyStreamId stream_id, uint32_t delta) { visitor_->OnWindowUpdateFrame(stream_id, delta); }

// The visitor's answer goes back to the framer, which asked whether to accept the frame type.
bool BufferedSpdyFramer::OnUnknownFrame(SpdyStreamId stream_id, int wire_type) { return visitor_->OnUnknownFrame(stream_id, wire_type); }

// Frames to send

SpdySerializedFrame BufferedSpdyFramer::CreateRstStream(SpdyStreamId stream_id, SpdyRstStreamStatus status) {
    SpdyRstStreamRecord record;
    record.stream_id = stream_id;
    record.status = status;
    return framer_.SerializeRstStream(record);
}

SpdySerializedFrame BufferedSpdyFramer::CreateSettings(const SpdySettingsMap& settings) {
    SpdySettingsRecord record;
    for (const auto& [id, setting] : settings) {
        // The two flag bits are split into separate arguments and other bits are dropped. The map
        // yields its settings in ascending order of id.
        record.AddSetting(id, setting.flags & SETTINGS_FLAG_PERSIST_VALUE, setting.flags & SETTINGS_FLAG_PERSISTED, setting.value);
    }
    return framer_.SerializeSettings(record);
}

SpdySerializedFrame BufferedSpdyFramer::CreatePingFrame(uint64_t id, bool is_ack) {
    SpdyPingRecord record;
    record.id = id;
    record.is_ack = is_ack;
    return framer_.SerializePing(record);
}

SpdySerializedFrame BufferedSpdyFramer::CreateWindowUpdate(SpdyStreamId stream_id, uint32_t delta) {
    SpdyWindowUpdateRecord record;
    record.stream_id = stream_id;
    record.delta = delta;
    return framer_.SerializeWindowUpdate(record);
}

SpdySerializedFrame BufferedSpdyFramer::CreateDataFrame(SpdyStreamId stream_id, std::string_view data, uint8_t flags) {
    SpdyDataRecord record;
    record.stream_id = stream_id;
    // Only FLAG_FIN is looked at; other bits in `flags` have no effect on the frame.
    record.fin = flags & FLAG_FIN;
    record.data = data;
    return framer_.SerializeData(record);
}

}  // namespace net
