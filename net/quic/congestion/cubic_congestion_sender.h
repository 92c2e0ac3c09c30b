#pragma once
#include "net/quic/congestion/cubic_window.h"
#include "net/quic/congestion/hybrid_slow_start.h"
#include "net/quic/congestion/proportional_rate_reduction.h"
#include "net/quic/congestion/send_algorithm.h"

namespace net {

/// Sends as TCP does: twice as much with each round trip until something is lost or held up, then carefully more (Cubic, or Reno's straight
/// line). A loss makes the window smaller, at most once a round trip; a time-out leaves the least there is.
///
///     slow start --(a loss, or longer round trips)--> congestion avoidance <--> recovery
///
/// The window is counted in packets or in bytes.
class CubicCongestionSender : public SendAlgorithmInterface {
public:
    CubicCongestionSender(const QuicClock* clock, const RttStats* rtt, CubicWindow::Unit unit, bool reno, size_t initial_window,
                          size_t max_window, QuicConnectionCounters* counters);  // windows in packets
    ~CubicCongestionSender() override;

    void SetFromConfig(const QuicConfig& config, Perspective perspective) override;
    void SetEmulatedConnections(int count) override;
    void SetMaxCongestionWindow(size_t bytes) override;
    void OnCongestionEvent(bool rtt_updated, size_t bytes_in_flight, const AckedOrLostPackets& acked,
                           const AckedOrLostPackets& lost) override;
    bool OnPacketSent(QuicTime sent_time, size_t bytes_in_flight, QuicSequenceNumber number, size_t bytes,
                      bool has_retransmittable_data) override;
    void OnRetransmissionTimeout(bool packets_retransmitted) override;
    QuicTimeDelta TimeUntilSend(QuicTime now, size_t bytes_in_flight, bool has_retransmittable_data) override;
    QuicBitRate PacingRate() const override;
    QuicBitRate BandwidthEstimate() const override;
    bool HasReliableBandwidthEstimate() const override;
    QuicTimeDelta RetransmissionDelay() const override;
    size_t GetCongestionWindow() const override { return window_ * unit_size_; }
    bool InSlowStart() const override { return window_ < slow_start_threshold_; }
    bool InRecovery() const override { return largest_acked_ != 0 && largest_acked_ <= largest_sent_at_last_cutback_; }
    size_t GetSlowStartThreshold() const override { return slow_start_threshold_ * unit_size_; }
    CongestionControlType GetCongestionControlType() const override;
    bool ResumeConnectionState(const CachedNetworkState& state, bool max_bandwidth_resumption) override;

private:
    void OnPacketLost(QuicSequenceNumber number, size_t bytes_in_flight);
    void OnPacketAcked(const AckedOrLostPacket& packet, size_t bytes_in_flight);
    void MaybeIncreaseWindow(size_t acked_bytes, size_t bytes_in_flight);
    bool IsWindowInUse(size_t bytes_in_flight) const;
    bool CountsBytes() const { return segment_ != 1; }

    const size_t segment_;    // a packet in the window's unit
    const size_t unit_size_;  // in bytes
    HybridSlowStart hybrid_slow_start_;
    CubicWindow cubic_;
    ProportionalRateReduction rate_reduction_;
    const RttStats* const rtt_;
    QuicConnectionCounters* const counters_;
    const QuicClock* const clock_;
    const bool reno_;
    int emulated_connections_ = 2;
    size_t acks_since_reno_increase_ = 0;
    QuicSequenceNumber largest_sent_ = 0, largest_acked_ = 0, largest_sent_at_last_cutback_ = 0;
    bool last_cutback_exited_slow_start_ = false;
    bool small_window_mode_ = false;  // a few packets may always be under way

    // In the window's unit.
    size_t window_, min_window_, max_window_, slow_start_threshold_;
};

}  // namespace net
