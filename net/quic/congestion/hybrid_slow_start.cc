/*
 * Takes the shortest of the first eight samples in a round and reports a queue when it is clearly
 * above the overall minimum. An ack at or beyond the last packet sent when the round began ends
 * it; a finding lasts until Restart().
 */
#include "net/quic/congestion/hybrid_slow_start.h"

namespace net {

constexpr uint32_t kSamplesInRound = 8;
constexpr size_t kMinWindowToExitSlowStart = 16;  // packets
constexpr QuicTimeDelta kMinDelayIncrease = std::chrono::milliseconds(4), kMaxDelayIncrease = std::chrono::milliseconds(16);

bool HybridSlowStart::ShouldExitSlowStart(QuicTimeDelta latest_rtt, QuicTimeDelta min_rtt, size_t window_in_packets) {
    if (!is_started_) {
        is_started_ = true;
        end_of_round_ = last_sent_packet_;
        sample_count_ = 0;
        current_min_rtt_ = {};
    }
    if (is_found_) return true;
    if (++sample_count_ <= kSamplesInRound && (current_min_rtt_ == QuicTimeDelta() || latest_rtt < current_min_rtt_)) {
        current_min_rtt_ = latest_rtt;
    }
    // Tested once a round. A minimum of 80 ms allows up to 90 ms, one of 20 ms up to 24 ms.
    if (sample_count_ == kSamplesInRound && current_min_rtt_ > min_rtt + std::clamp(min_rtt / 8, kMinDelayIncrease, kMaxDelayIncrease)) {
        is_found_ = true;
    }
    return is_found_ && window_in_packets >= kMinWindowToExitSlowStart;
}

}  // namespace net
