#pragma once
#include <memory>
#include <vector>

#include "net/quic/congestion/rtt_stats.h"
#include "net/quic/connection/connection_counters.h"
#include "net/quic/protocol/quic_config.h"

namespace net {

constexpr size_t kTcpSegmentSize = 1460;  // what windows are counted in

enum CongestionControlType { kCubic = 0, kCubicBytes = 1, kReno = 2, kRenoBytes = 3, kBBR = 4 };  // kBBR isn't available

/// A packet of which an ack has told.
struct AckedOrLostPacket {
    QuicSequenceNumber number;
    size_t bytes_sent;
};
using AckedOrLostPackets = std::vector<AckedOrLostPacket>;

/// What the server told in an earlier connection about the way to it.
struct CachedNetworkState {
    int32_t bandwidth_estimate_bytes_per_second = 0;
    int32_t max_bandwidth_estimate_bytes_per_second = 0;
    int32_t min_rtt_ms = 0;
    int64_t timestamp = 0;  // in seconds since 1970
};

/// Decides how much may be under way, and when the next packet may go.
class SendAlgorithmInterface {
public:
    virtual ~SendAlgorithmInterface() = default;

    virtual void SetFromConfig(const QuicConfig& config, Perspective perspective) = 0;
    /// To be as greedy as that many connections.
    virtual void SetEmulatedConnections(int count) = 0;
    virtual void SetMaxCongestionWindow(size_t bytes) = 0;

    virtual void OnCongestionEvent(bool rtt_updated, size_t bytes_in_flight, const AckedOrLostPackets& acked,
                                   const AckedOrLostPackets& lost) = 0;
    /// Tells whether the packet counts as in flight. `bytes_in_flight` is without it.
    virtual bool OnPacketSent(QuicTime sent_time, size_t bytes_in_flight, QuicSequenceNumber number, size_t bytes,
                              bool has_retransmittable_data) = 0;
    virtual void OnRetransmissionTimeout(bool packets_retransmitted) = 0;
    /// kInfiniteSpan: not before the next ack.
    virtual QuicTimeDelta TimeUntilSend(QuicTime now, size_t bytes_in_flight, bool has_retransmittable_data) = 0;

    virtual QuicBitRate PacingRate() const = 0;
    virtual QuicBitRate BandwidthEstimate() const = 0;
    virtual bool HasReliableBandwidthEstimate() const = 0;
    virtual QuicTimeDelta RetransmissionDelay() const = 0;  // 0 while nothing was measured
    virtual size_t GetCongestionWindow() const = 0;         // in bytes
    virtual bool InSlowStart() const = 0;
    virtual bool InRecovery() const = 0;
    virtual size_t GetSlowStartThreshold() const = 0;  // in bytes
    virtual CongestionControlType GetCongestionControlType() const = 0;
    /// False when that state is too old.
    virtual bool ResumeConnectionState(const CachedNetworkState& state, bool max_bandwidth_resumption) = 0;
};

/// Null for what isn't available. The window is given in packets.
std::unique_ptr<SendAlgorithmInterface> CreateSendAlgorithm(const QuicClock* clock, const RttStats* rtt, CongestionControlType type,
                                                            QuicConnectionCounters* counters, size_t initial_window);

}  // namespace net
