/*
 * Keeps a smoothed round-trip time and its mean deviation, built from single measurements. The
 * first sample sets both and later ones are blended in; a smoothed_rtt_ of 0 marks that none has
 * come yet. ExpireSmoothedMetrics can raise the two but not lower them.
 */
#include "net/quic/congestion/rtt_stats.h"

#include "net/runtime/logging.h"

namespace net {

static QuicTimeDelta Difference(QuicTimeDelta a, QuicTimeDelta b) { return std::max(a - b, b - a); }

void RttStats::UpdateRtt(QuicTimeDelta send_delta, QuicTimeDelta ack_delay) {
    if (send_delta >= kInfiniteSpan || send_delta <= QuicTimeDelta()) {
        LogRecord(kLogWarning) << "Ignoring measured send_delta, because it's is either infinite, zero, or negative.  send_delta = "
                               << send_delta.InMicroseconds();
        return;
    }
    if (min_rtt_ == QuicTimeDelta() || send_delta < min_rtt_) min_rtt_ = send_delta;
    // An ack_delay of the whole send_delta or more is ignored: the result would be 0 or negative,
    // and 0 stands for no measurement.
    latest_rtt_ = ack_delay < send_delta ? send_delta - ack_delay : send_delta;
    if (smoothed_rtt_ == QuicTimeDelta()) {
        smoothed_rtt_ = latest_rtt_;
        mean_deviation_ = latest_rtt_ / 2;
        return;
    }
    const float old_deviation = float(mean_deviation_.InMicroseconds());
    // Needs the old smoothed_rtt_, so it comes before the update. Smoothed 100 ms, deviation 50 ms
    // and a sample of 140 ms give 0.75 * 50 + 0.25 * 40 = 47.5 ms, then 87.5 + 17.5 = 105 ms.
    const float new_deviation = float(Difference(smoothed_rtt_, latest_rtt_).InMicroseconds());
    mean_deviation_ = Duration::Microseconds(int64_t(0.75f * old_deviation + 0.25f * new_deviation));
    smoothed_rtt_ = ScaleSpan(smoothed_rtt_, 0.875) + ScaleSpan(latest_rtt_, 0.125);
}

void RttStats::ExpireSmoothedMetrics() {
    // The deviation goes first: once smoothed_rtt_ is raised to the latest value, the difference
    // would be 0.
    mean_deviation_ = std::max(mean_deviation_, Difference(smoothed_rtt_, latest_rtt_));
    smoothed_rtt_ = std::max(smoothed_rtt_, latest_rtt_);
}

void RttStats::SetInitialRtt(QuicTimeDelta rtt) {
    if (rtt <= QuicTimeDelta()) {
        LogError("Attempt to set initial rtt to <= 0.");
        return;
    }
    initial_rtt_ = rtt;
}

}  // namespace net
