#pragma once
#include "net/quic/congestion/send_algorithm.h"

namespace net {

/// Spreads the packets that another sender allows over the round trip, so that they don't fill a queue on the way. After a pause the first
/// few go at once. When an alarm comes late, packets go without waiting until the lost time is made up.
class PacedCongestionSender : public SendAlgorithmInterface {
public:
    PacedCongestionSender(std::unique_ptr<SendAlgorithmInterface> sender, QuicTimeDelta alarm_granularity, uint32_t initial_packet_burst)
        : sender_(std::move(sender)),
          alarm_granularity_(alarm_granularity),
          initial_packet_burst_(initial_packet_burst),
          burst_tokens_(initial_packet_burst) {}

    bool OnPacketSent(QuicTime sent_time, size_t bytes_in_flight, QuicSequenceNumber number, size_t bytes,
                      bool has_retransmittable_data) override;
    QuicTimeDelta TimeUntilSend(QuicTime now, size_t bytes_in_flight, bool has_retransmittable_data) override;

    // All else is the other's.
    void SetFromConfig(const QuicConfig& config, Perspective perspective) override { sender_->SetFromConfig(config, perspective); }
    void SetEmulatedConnections(int count) override { sender_->SetEmulatedConnections(count); }
    void SetMaxCongestionWindow(size_t bytes) override { sender_->SetMaxCongestionWindow(bytes); }
    void OnCongestionEvent(bool rtt_updated, size_t bytes_in_flight, const AckedOrLostPackets& acked,
                           const AckedOrLostPackets& lost) override {
        sender_->OnCongestionEvent(rtt_updated, bytes_in_flight, acked, lost);
    }
    void OnRetransmissionTimeout(bool packets_retransmitted) override { sender_->OnRetransmissionTimeout(packets_retransmitted); }
    QuicBitRate PacingRate() const override { return sender_->PacingRate(); }
    QuicBitRate BandwidthEstimate() const override { return sender_->BandwidthEstimate(); }
    bool HasReliableBandwidthEstimate() const override { return sender_->HasReliableBandwidthEstimate(); }
    QuicTimeDelta RetransmissionDelay() const override { return sender_->RetransmissionDelay(); }
    size_t GetCongestionWindow() const override { return sender_->GetCongestionWindow(); }
    bool InSlowStart() const override { return sender_->InSlowStart(); }
    bool InRecovery() const override { return sender_->InRecovery(); }
    size_t GetSlowStartThreshold() const override { return sender_->GetSlowStartThreshold(); }
    CongestionControlType GetCongestionControlType() const override { return sender_->GetCongestionControlType(); }
    bool ResumeConnectionState(const CachedNetworkState& state, bool max_bandwidth_resumption) override {
        return sender_->ResumeConnectionState(state, max_bandwidth_resumption);
    }

private:
    const std::unique_ptr<SendAlgorithmInterface> sender_;
    const QuicTimeDelta alarm_granularity_;
    const uint32_t initial_packet_burst_;
    uint32_t burst_tokens_;  // packets that still go unpaced
    QuicTime last_delayed_packet_sent_time_, ideal_next_packet_send_time_;
    bool was_last_send_delayed_ = false;
};

}  // namespace net
