/*
 * Moves the bytes of one stream between its owner and the session, and keeps account of them for
 * the stream and, where it counts, for the connection. Incoming frames are checked against both
 * windows before they reach reassembler_. Outgoing data is written at once or queued in
 * pending_writes_, which OnCanWrite empties in order. Each direction closes by itself, and the
 * second one to close makes the session close the stream, which ends in OnClose.
 */
#include "net/quic/streams/quic_stream_base.h"

#include "net/quic/streams/quic_session.h"
#include "net/runtime/logging.h"

namespace net {

/// Joins what is told of the pieces in which some data was written.
class QuicStreamBase::AckRelayDelegate : public AckNotifierDelegate {
public:
    explicit AckRelayDelegate(std::shared_ptr<AckNotifierDelegate> delegate) : delegate_(std::move(delegate)) {}

    // Called after the connection has taken a piece, so that each call is matched by one
    // acknowledgement.
    void OnPieceWritten(bool is_last) {
        ++pending_acks_;
        wrote_last_data_ = is_last;
    }
    void OnAckNotification(int packets, int bytes, QuicTimeDelta delta_largest_observed) override {
        retransmitted_packets_ += packets;
        retransmitted_bytes_ += bytes;
        // Both conditions are needed. If 4 of 10 bytes are written and acknowledged before the
        // other 6 go out, nothing is pending but the data isn't complete; the delegate hears once,
        // after the 6, with the sums of both.
        if (--pending_acks_ == 0 && wrote_last_data_)
            delegate_->OnAckNotification(retransmitted_packets_, retransmitted_bytes_, delta_largest_observed);
    }

private:
    const std::shared_ptr<AckNotifierDelegate> delegate_;
    int pending_acks_ = 0, retransmitted_packets_ = 0, retransmitted_bytes_ = 0;
    bool wrote_last_data_ = false;
};

// Before the handshake has brought the peer's value, the default applies, and OnConfigNegotiated
// raises it later.
static uint64_t InitialSendWindow(const QuicConfig& config) {
    const QuicFixedUint32& window = config.initial_stream_flow_control_window();
    return window.HasReceivedValue() ? window.GetReceivedValue() : kInitialFlowControlWindow;
}

QuicStreamBase::QuicStreamBase(QuicStreamId id, QuicSession* session)
    : id_(id),
      session_(session),
      flow_controller_(&session->connection(), id, InitialSendWindow(session->config()),
                       session->config().initial_stream_flow_control_window().GetSendValue(),
                       session->flow_controller().auto_tune_receive_window()) {
    if (session->config().HasClientSentConnectionOption("FSTR"_tag, session->connection().perspective()))
        fec_protection_ = MUST_FEC_PROTECT;
}

QuicVersion QuicStreamBase::version() const { return session_->connection().version(); }

void QuicStreamBase::CloseConnection(QuicErrorCode error) { session_->connection().SendConnectionClose(error); }
void QuicStreamBase::CloseConnectionWithDetails(QuicErrorCode error, const std::string& details) {
    session_->connection().CloseWithErrorDetails(error, details);
}

// ---- Receiving

void QuicStreamBase::OnStreamFrame(const StreamFrameRecord& frame) {
    if (read_side_closed_) return;
    if (frame.stream_id != id_) return CloseConnection(QUIC_INTERNAL_ERROR);
    const uint64_t end = frame.offset + frame.data.size();
    // The sum wraps if the offset is close to the top of 64 bits, and a wrapped end would pass the
    // window checks.
    if (end < frame.offset) return CloseConnection(QUIC_FLOW_CONTROL_RECEIVED_TOO_MUCH_DATA);
    if (frame.fin) {
        fin_received_ = true;
        // With both ends finished, the stream no longer counts as open, though its data may still
        // have to be read.
        if (fin_sent_) session_->MarkStreamDraining(id_);
    }
    stream_bytes_read_ += frame.data.size();
    // Frames that repeat old data don't raise the highest offset, so they use no credit and need
    // no check.
    if (MaybeIncreaseHighestReceivedOffset(end) &&
        (flow_controller_.FlowControlViolation() || session_->flow_controller().FlowControlViolation()))
        return CloseConnection(QUIC_FLOW_CONTROL_RECEIVED_TOO_MUCH_DATA);
    reassembler_.OnStreamFrame(frame);
}

bool QuicStreamBase::MaybeIncreaseHighestReceivedOffset(uint64_t offset) {
    const uint64_t before = flow_controller_.highest_received_byte_offset();
    if (!flow_controller_.UpdateHighestReceivedOffset(offset)) return false;
    QuicFlowController& all = session_->flow_controller();
    // The connection is charged for the growth only: going from 100 to 150 adds 50, however much
    // the frames overlap.
    if (counts_toward_connection_) all.UpdateHighestReceivedOffset(all.highest_received_byte_offset() + offset - before);
    return true;
}

// A stream that is no longer read needs no larger window, but the connection's share must be
// returned for the other streams to use.
void QuicStreamBase::AddBytesConsumed(uint64_t bytes) {
    if (!read_side_closed_) flow_controller_.AddBytesConsumed(bytes);
    if (counts_toward_connection_) session_->flow_controller().AddBytesConsumed(bytes);
}

void QuicStreamBase::OnFinRead() {
    fin_received_ = is_fin_read_ = true;
    CloseReadSide();
}

void QuicStreamBase::OnStreamReset(const RstStreamFrameRecord& frame) {
    rst_received_ = true;
    // Recorded before closing, because OnClose returns the credit for everything up to this
    // offset.
    MaybeIncreaseHighestReceivedOffset(frame.byte_offset);
    stream_error_ = frame.error_code;
    CloseWriteSide();
    CloseReadSide();
}

// ---- Writing

void QuicStreamBase::WriteOrQueueData(std::string_view data, bool fin, std::shared_ptr<AckNotifierDelegate> delegate) {
    if (data.empty() && !fin) return LogError("data.empty() && !fin");
    if (fin_buffered_) return LogError("Fin already buffered");
    if (write_side_closed_) return;
    const auto relay = delegate ? std::make_shared<AckRelayDelegate>(std::move(delegate)) : nullptr;
    fin_buffered_ = fin;
    // Writes directly only if nothing is queued, or the new data would overtake the old.
    const QuicConsumeResult result = pending_writes_.empty() ? WriteData(data, fin, relay) : QuicConsumeResult();
    const bool is_complete = result.bytes_consumed == data.size() && result.fin_consumed == fin;
    // If 60 of 100 bytes were taken, the other 40 are queued. The string is empty when just the
    // fin is left.
    if (!is_complete) pending_writes_.push_back({std::string(data.substr(result.bytes_consumed)), 0, relay});
    // A write of which nothing was taken brings no acknowledgement, so it must not be counted.
    if (relay && (result.bytes_consumed > 0 || result.fin_consumed)) relay->OnPieceWritten(is_complete);
}

void QuicStreamBase::OnCanWrite() {
    while (!pending_writes_.empty()) {
        PendingWrite& write = pending_writes_.front();
        // The fin belongs to the last queued write and must not go out with an earlier one.
        const bool fin = fin_buffered_ && pending_writes_.size() == 1;
        const size_t size = write.data.size() - write.offset;
        const QuicConsumeResult result = WriteData(std::string_view(write.data).substr(write.offset), fin, write.relay);
        const bool is_complete = result.bytes_consumed == size && result.fin_consumed == fin;
        if (!is_complete && result.bytes_consumed == 0) return;
        if (write.relay) write.relay->OnPieceWritten(is_complete);
        if (!is_complete) {
            write.offset += result.bytes_consumed;  // maybe only the end is left
            return;
        }
        pending_writes_.pop_front();
    }
}

QuicConsumeResult QuicStreamBase::WriteData(std::string_view data, bool fin, const std::shared_ptr<AckRelayDelegate>& relay) {
    if (write_side_closed_) return {};
    // A fin without data uses no credit, so it may go out even when the window is 0.
    const bool is_fin_only = data.empty() && fin;
    uint64_t window = flow_controller_.SendWindowSize();
    if (counts_toward_connection_) window = std::min(window, session_->flow_controller().SendWindowSize());
    if (window == 0 && !is_fin_only) {
        MaybeSendBlocked();
        return {};
    }
    // With 25 bytes and a window of 10, the first 10 go without the fin, which would otherwise
    // mark the end too early.
    if (data.size() > window) {
        data = data.substr(0, window);
        fin = false;
    }
    const QuicConsumeResult result = session_->WriteData(id_, data, stream_bytes_written_, fin, fec_protection_, relay);
    stream_bytes_written_ += result.bytes_consumed;
    flow_controller_.AddBytesSent(result.bytes_consumed);
    if (counts_toward_connection_) session_->flow_controller().AddBytesSent(result.bytes_consumed);

    // The connection took less than the windows allow, so the stream waits for its turn in
    // OnCanWrite.
    if (result.bytes_consumed < data.size()) {
        MarkWriteBlocked();
        return result;
    }
    // Everything offered was taken, which may have used up a window; the peer is then told.
    if (!is_fin_only) MaybeSendBlocked();
    if (fin && result.fin_consumed) {
        SetFinSent();
    } else if (fin) {
        // The bytes went out but the fin didn't, so another turn is needed to send it.
        MarkWriteBlocked();
    }
    return result;
}

void QuicStreamBase::SetFinSent() {
    // Set before the write side closes, since that may lead to OnClose, which sends a reset if no
    // fin was sent.
    fin_sent_ = true;
    if (fin_received_) session_->MarkStreamDraining(id_);
    CloseWriteSide();
}

void QuicStreamBase::MarkWriteBlocked() { session_->MarkWriteBlocked(id_, EffectivePriority()); }

// A stream that its own window holds up isn't queued, because UpdateSendWindowOffset resumes it
// directly.
void QuicStreamBase::MaybeSendBlocked() {
    flow_controller_.MaybeSendBlocked();
    if (!counts_toward_connection_) return;
    session_->flow_controller().MaybeSendBlocked();
    // Credit for the connection wakes only those who wait.
    if (session_->flow_controller().IsBlocked() && !flow_controller_.IsBlocked()) MarkWriteBlocked();
}

void QuicStreamBase::UpdateSendWindowOffset(uint64_t offset) {
    if (flow_controller_.UpdateSendWindowOffset(offset)) OnCanWrite();
}

// ---- Closing

void QuicStreamBase::CloseReadSide() {
    // The exchange makes a second call do nothing, so OnClose can close both sides whatever their
    // state.
    if (std::exchange(read_side_closed_, true)) return;
    if (write_side_closed_) session_->CloseStream(id_);
}

void QuicStreamBase::CloseWriteSide() {
    if (std::exchange(write_side_closed_, true)) return;
    if (read_side_closed_) session_->CloseStream(id_);
}

void QuicStreamBase::Reset(QuicRstStreamErrorCode error) {
    // Set first, because SendRstStream runs OnClose before it returns.
    stream_error_ = error;
    session_->SendRstStream(id_, error, stream_bytes_written_);
    // The object still exists here, as the session keeps closed streams until an event has ended.
    rst_sent_ = true;
}

void QuicStreamBase::OnConnectionClosed(QuicErrorCode error, bool) {
    if (read_side_closed_ && write_side_closed_) return;
    if (error != QUIC_NO_ERROR) {
        stream_error_ = QUIC_STREAM_CONNECTION_ERROR;
        connection_error_ = error;
    }
    // Closing both sides takes the stream out of the session's map, which the loop in
    // QuicSession::OnConnectionClosed depends on.
    CloseWriteSide();
    CloseReadSide();
}

void QuicStreamBase::OnClose() {
    CloseReadSide();
    CloseWriteSide();
    if (!fin_sent_ && !rst_sent_) {  // so that the peer knows where the stream ends
        // The session has already removed this stream from its map, so the call sends the frame
        // without closing it again.
        session_->SendRstStream(id_, QUIC_RST_ACKNOWLEDGEMENT, stream_bytes_written_);
        rst_sent_ = true;
    }
    // Returns the credit for what was received but never read: with 1000 bytes received and 300
    // consumed, 700 go back to the connection. The read side is closed by now, so the stream's own
    // window stays as it is.
    AddBytesConsumed(flow_controller_.highest_received_byte_offset() - flow_controller_.bytes_consumed());
}

}  // namespace net
