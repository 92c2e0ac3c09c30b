#pragma once
#include "net/quic/congestion/send_algorithm.h"

namespace net {

/// The window as a cubic function of the time since the last loss: it comes back quickly, stays around where the loss was, then looks for
/// more. It never falls behind what plain TCP would reach. Counts in packets or in bytes; all roundings are part of it.
class CubicWindow {
public:
    enum Unit { kPackets, kBytes };
    CubicWindow(const QuicClock* clock, Unit unit) : clock_(clock), unit_(unit) {}

    void Reset() { state_ = {}; }
    void SetEmulatedConnections(int count) { emulated_connections_ = count; }
    float Beta() const;  // what a loss leaves of the window
    size_t WindowAfterLoss(size_t current);
    size_t WindowAfterAck(size_t acked_bytes, size_t current, QuicTimeDelta min_rtt);

private:
    float Alpha() const;
    void StartEpoch(size_t current, size_t acked_count);
    void GrowEstimatedTcpWindow();

    struct State {
        QuicTime epoch;  // 0: none since the last loss
        QuicTime last_update_time;
        size_t last_window = 0, last_max_window = 0;
        size_t acked_count = 0;           // in the window's unit
        size_t estimated_tcp_window = 0;  // what plain TCP would have
        size_t origin_point_window = 0;
        uint32_t time_to_origin_point = 0;  // in 1/1024 s
        size_t last_target_window = 0;
    };
    const QuicClock* const clock_;
    const Unit unit_;
    int emulated_connections_ = 2;
    State state_;
};

}  // namespace net
