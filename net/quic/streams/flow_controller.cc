/*
 * Keeps the flow control of both directions for one stream, or for the connection when the id is
 * 0. On the receiving side, consumed bytes push forward the offset granted to the peer, and
 * updates in quick succession can enlarge the window. On the sending side, bytes sent are held
 * against the offset that the peer granted, and a blocked sender reports this once for each
 * offset.
 */
#include "net/quic/streams/flow_controller.h"

#include "net/runtime/logging.h"

namespace net {

constexpr uint64_t kMaxStreamReceiveWindow = 16 << 20, kMaxSessionReceiveWindow = 24 << 20;

QuicFlowController::QuicFlowController(QuicConnection* connection, QuicStreamId id, uint64_t send_window_offset, uint64_t receive_window,
                                       bool auto_tune_receive_window)
    : connection_(connection),
      id_(id),
      send_window_offset_(send_window_offset),
      receive_window_offset_(receive_window),
      receive_window_size_(receive_window),
      auto_tune_receive_window_(auto_tune_receive_window) {}

std::string QuicFlowController::LogPrefix() const { return connection_->perspective() == Perspective::kServer ? "Server: " : "Client: "; }

// ---- Receiving

void QuicFlowController::AddBytesConsumed(uint64_t bytes) {
    bytes_consumed_ += bytes;
    MaybeSendWindowUpdate();
}

void QuicFlowController::MaybeSendWindowUpdate() {
    // A new offset is granted only when less than half the window is left. With a window of 16384,
    // 8192 consumed bytes leave exactly half and nothing happens; at 8193 the offset becomes
    // 24577, if the window keeps its size. The subtraction is unsigned, so consumption must not
    // pass the granted offset.
    if (receive_window_offset_ - bytes_consumed_ >= receive_window_size_ / 2) return;
    // Comes before the new offset is computed, so that a larger window counts at once.
    MaybeIncreaseMaxWindowSize();
    receive_window_offset_ = bytes_consumed_ + receive_window_size_;
    connection_->SendWindowUpdate(id_, receive_window_offset_);
}

void QuicFlowController::MaybeIncreaseMaxWindowSize() {
    const QuicTime now = connection_->clock()->ApproximateTime();
    const QuicTime previous = std::exchange(previous_window_update_time_, now);
    const QuicTimeDelta rtt = connection_->sent_packet_tracker().GetRttStats().smoothed_rtt();
    // Updates less than two round trips apart double the window: at an RTT of 50 ms, a gap of 80
    // ms does and one of 100 ms doesn't. The first update has no predecessor to compare with, but
    // its time is already stored for the next.
    if (previous.IsNull() || !auto_tune_receive_window_ || rtt == QuicTimeDelta() || now - previous >= 2 * rtt) return;
    receive_window_size_ = std::min(2 * receive_window_size_, id_ == 0 ? kMaxSessionReceiveWindow : kMaxStreamReceiveWindow);
}

bool QuicFlowController::UpdateHighestReceivedOffset(uint64_t offset) {
    if (offset <= highest_received_byte_offset_) return false;
    highest_received_byte_offset_ = offset;
    return true;
}

bool QuicFlowController::FlowControlViolation() const {
    if (highest_received_byte_offset_ <= receive_window_offset_) return false;
    LogRecord(kLogError) << LogPrefix() << "Flow control violation on stream " << id_
                         << ", receive window offset: " << receive_window_offset_
                         << ", highest received byte offset: " << highest_received_byte_offset_;
    return true;
}

// ---- Sending

void QuicFlowController::AddBytesSent(uint64_t bytes) {
    if (bytes <= SendWindowSize()) {
        bytes_sent_ += bytes;
        return;
    }
    LogRecord(kLogError) << LogPrefix() << "Stream " << id_ << " Trying to send an extra " << bytes
                         << " bytes, when bytes_sent = " << bytes_sent_ << ", and send_window_offset_ = " << send_window_offset_;
    // Held at the limit, so that the count doesn't pass what the peer granted.
    bytes_sent_ = send_window_offset_;
    connection_->SendConnectionClose(QUIC_FLOW_CONTROL_SENT_TOO_MUCH_DATA);
}

void QuicFlowController::MaybeSendBlocked() {
    if (!IsBlocked() || last_blocked_send_window_offset_ >= send_window_offset_) return;
    last_blocked_send_window_offset_ = send_window_offset_;
    connection_->SendBlocked(id_);
}

bool QuicFlowController::UpdateSendWindowOffset(uint64_t offset) {
    if (offset <= send_window_offset_) return false;
    // Has to be read before the offset moves. The caller learns whether this very update met a
    // blocked sender.
    const bool was_blocked = IsBlocked();
    send_window_offset_ = offset;
    return was_blocked;
}

}  // namespace net
