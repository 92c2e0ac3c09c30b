#pragma once
#include "net/quic/congestion/send_algorithm.h"

namespace net {

/// Spreads the reduction after a loss over a round trip: for what has arrived, a proportional part may go (RFC 6937).
class ProportionalRateReduction {
public:
    void OnPacketLost(size_t bytes_in_flight) { *this = {0, 0, 0, bytes_in_flight}; }
    void OnPacketSent(size_t bytes) { bytes_sent_since_loss_ += bytes; }
    void OnPacketAcked(size_t bytes) {
        bytes_delivered_since_loss_ += bytes;
        ++acks_since_loss_;
    }
    QuicTimeDelta TimeUntilSend(size_t window, size_t bytes_in_flight, size_t slow_start_threshold) const {
        // One packet may always go: else, with nothing under way, no ack would ever let the next one go.
        if (bytes_in_flight < kTcpSegmentSize || bytes_sent_since_loss_ == 0) return {};
        const bool may_send =
            window > bytes_in_flight
                ? bytes_delivered_since_loss_ + acks_since_loss_ * kTcpSegmentSize > bytes_sent_since_loss_
                : bytes_delivered_since_loss_ * slow_start_threshold > bytes_sent_since_loss_ * bytes_in_flight_before_loss_;
        return may_send ? QuicTimeDelta() : kInfiniteSpan;
    }

    size_t bytes_sent_since_loss_ = 0, bytes_delivered_since_loss_ = 0, acks_since_loss_ = 0, bytes_in_flight_before_loss_ = 0;
};

}  // namespace net
