#pragma once
#include "net/quic/connection/quic_connection.h"

namespace net {

constexpr uint64_t kInitialFlowControlWindow = 16384;  // what each end may send before it was told more; less can't be asked for

/// Credit for the bytes of one stream, in both directions, or for all streams together (id 0). A receiver grants more as its application
/// reads, and larger windows when it had to do so again and again within a round trip.
class QuicFlowController {
public:
    QuicFlowController(QuicConnection* connection, QuicStreamId id, uint64_t send_window_offset, uint64_t receive_window,
                       bool auto_tune_receive_window);

    // Receiving.
    void AddBytesConsumed(uint64_t bytes);
    bool UpdateHighestReceivedOffset(uint64_t offset);  // whether it is higher than all before
    bool FlowControlViolation() const;                  // the peer has sent more than it may
    uint64_t highest_received_byte_offset() const { return highest_received_byte_offset_; }
    uint64_t bytes_consumed() const { return bytes_consumed_; }
    bool auto_tune_receive_window() const { return auto_tune_receive_window_; }
    void set_auto_tune_receive_window(bool enabled) { auto_tune_receive_window_ = enabled; }

    // Sending.
    void AddBytesSent(uint64_t bytes);
    uint64_t SendWindowSize() const { return IsBlocked() ? 0 : send_window_offset_ - bytes_sent_; }
    bool IsBlocked() const { return bytes_sent_ >= send_window_offset_; }
    void MaybeSendBlocked();                       // once for each window
    bool UpdateSendWindowOffset(uint64_t offset);  // whether that ends a block

private:
    void MaybeSendWindowUpdate();
    void MaybeIncreaseMaxWindowSize();
    std::string LogPrefix() const;

    QuicConnection* const connection_;
    const QuicStreamId id_;
    uint64_t bytes_sent_ = 0, send_window_offset_;
    uint64_t last_blocked_send_window_offset_ = 0;
    uint64_t bytes_consumed_ = 0, highest_received_byte_offset_ = 0;
    uint64_t receive_window_offset_, receive_window_size_;
    bool auto_tune_receive_window_;
    QuicTime previous_window_update_time_;
};

}  // namespace net
