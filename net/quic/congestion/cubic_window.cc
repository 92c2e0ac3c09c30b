/*
 * Computes the window from the time since the last loss, keeps an estimate of plain TCP beside it
 * and returns the larger. WindowAfterLoss() notes the peak and closes the epoch; a later
 * WindowAfterAck() opens a new one and works out when the curve will be back at that peak. The
 * result stays in state_ and is reused for a short while if the window hasn't changed.
 */
#include "net/quic/congestion/cubic_window.h"

#include <cmath>

namespace net {

// The function is 0.4 * t^3 in seconds; here 410 * t^3 / 2^40 in 1/1024 s.
constexpr int64_t kCubeScale = 40, kCubeCongestionWindowScale = 410;
constexpr uint64_t kCubeFactor = (uint64_t(1) << kCubeScale) / kCubeCongestionWindowScale;
constexpr float kRenoBeta = 0.7f;
constexpr float kBetaLastMax = 0.85f;  // leaves room to others when the window didn't reach where it was
constexpr QuicTimeDelta kMaxUpdateInterval = std::chrono::milliseconds(30);

// Only one of the emulated connections takes the loss: two of them keep (1 + 0.7) / 2 = 0.85 of
// the window.
float CubicWindow::Beta() const { return (float(emulated_connections_) - 1 + kRenoBeta) / float(emulated_connections_); }

float CubicWindow::Alpha() const {
    const float beta = Beta(), connections = float(emulated_connections_);
    return 3 * connections * connections * (1 - beta) / (1 + beta);
}

size_t CubicWindow::WindowAfterLoss(size_t current) {
    // A loss before the old peak was reached lowers the peak further: after a peak of 100, a loss
    // at 80 leaves 68.
    state_.last_max_window = current < state_.last_max_window ? uint32_t(kBetaLastMax * float(current)) : current;
    state_.epoch = {};
    return uint32_t(float(current) * Beta());
}

void CubicWindow::StartEpoch(size_t current, size_t acked_count) {
    // Replaces the sum, which already includes this ack and may hold older ones.
    state_.acked_count = acked_count;
    state_.estimated_tcp_window = current;
    const bool was_larger = state_.last_max_window > current;
    const uint64_t factor = unit_ == kBytes ? kCubeFactor / kTcpSegmentSize : kCubeFactor;
    // In packets, a peak of 100 and a window of 85 give 3426, about 3.35 s.
    state_.time_to_origin_point = was_larger ? uint32_t(std::cbrt(double(factor * (state_.last_max_window - current)))) : 0;
    state_.origin_point_window = was_larger ? state_.last_max_window : current;
}

void CubicWindow::GrowEstimatedTcpWindow() {
    if (unit_ == kBytes) {
        const float increase = float(state_.acked_count) * (Alpha() * float(kTcpSegmentSize)) / float(state_.estimated_tcp_window);
        state_.estimated_tcp_window += size_t(increase);
        state_.acked_count = 0;
        return;
    }
    for (;;) {
        const size_t required = size_t(float(state_.estimated_tcp_window) / Alpha());
        if (state_.acked_count < required) return;
        state_.acked_count -= required;
        ++state_.estimated_tcp_window;
    }
}

size_t CubicWindow::WindowAfterAck(size_t acked_bytes, size_t current, QuicTimeDelta min_rtt) {
    const size_t acked_count = unit_ == kBytes ? acked_bytes : 1;
    const QuicTime now = clock_->ApproximateTime();
    state_.acked_count += acked_count;
    if (state_.last_window == current && now - state_.last_update_time <= kMaxUpdateInterval) {
        return std::max(state_.last_target_window, state_.estimated_tcp_window);
    }
    state_.last_window = current;
    state_.last_update_time = now;
    if (state_.epoch.IsNull()) {
        state_.epoch = now;
        StartEpoch(current, acked_count);
    }
    GrowEstimatedTcpWindow();

    const int64_t elapsed = (now + min_rtt - state_.epoch).InMicroseconds() * 1024 / 1000000;
    const __int128 offset = int64_t(state_.time_to_origin_point) - elapsed;  // its cube is too large for 64 bits after five minutes
    // Positive before the peak and negative after it. Two seconds past a peak of 100 packets, -3.2
    // is rounded down to -4 and the target becomes 104.
    int64_t delta = int64_t((kCubeCongestionWindowScale * offset * offset * offset) >> kCubeScale);
    if (unit_ == kBytes) delta *= kTcpSegmentSize;
    state_.last_target_window = size_t(int64_t(state_.origin_point_window) - delta);
    return std::max(state_.last_target_window, state_.estimated_tcp_window);
}

}  // namespace net
