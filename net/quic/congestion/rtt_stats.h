#pragma once
#include "net/quic/protocol/quic_time.h"

namespace net {

/// How long packets take there and back.
class RttStats {
public:
    /// One more measurement: from sending a packet to its ack, and how long of that the peer had waited.
    void UpdateRtt(QuicTimeDelta send_delta, QuicTimeDelta ack_delay);
    /// After a time-out that wasn't needed: packets may take as long as the last one did.
    void ExpireSmoothedMetrics();
    void SetInitialRtt(QuicTimeDelta rtt);

    // 0 before the first measurement.
    QuicTimeDelta latest_rtt() const { return latest_rtt_; }
    QuicTimeDelta min_rtt() const { return min_rtt_; }
    QuicTimeDelta smoothed_rtt() const { return smoothed_rtt_; }
    QuicTimeDelta mean_deviation() const { return mean_deviation_; }
    /// The smoothed one, or what is assumed until then.
    QuicTimeDelta SmoothedOrInitialRtt() const { return smoothed_rtt_ == QuicTimeDelta() ? initial_rtt_ : smoothed_rtt_; }
    QuicTimeDelta initial_rtt() const { return initial_rtt_; }

private:
    QuicTimeDelta latest_rtt_, min_rtt_, smoothed_rtt_, mean_deviation_;
    QuicTimeDelta initial_rtt_ = std::chrono::milliseconds(100);
};

}  // namespace net
