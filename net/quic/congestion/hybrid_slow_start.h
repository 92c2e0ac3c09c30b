#pragma once
#include "net/quic/protocol/quic_protocol.h"

namespace net {

/// Notices that a queue builds up somewhere on the way, before anything is lost: round trips become longer.
class HybridSlowStart {
public:
    void OnPacketSent(QuicSequenceNumber number) { last_sent_packet_ = number; }
    void OnPacketAcked(QuicSequenceNumber number, bool in_slow_start) {
        if (in_slow_start && number >= end_of_round_) is_started_ = false;
    }
    void Restart() { is_started_ = is_found_ = false; }
    bool ShouldExitSlowStart(QuicTimeDelta latest_rtt, QuicTimeDelta min_rtt, size_t window_in_packets);

private:
    bool is_started_ = false, is_found_ = false;
    QuicSequenceNumber last_sent_packet_ = 0, end_of_round_ = 0;
    uint32_t sample_count_ = 0;
    QuicTimeDelta current_min_rtt_;  // of this round
};

}  // namespace net
