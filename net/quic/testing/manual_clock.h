#pragma once
#include "net/quic/protocol/quic_time.h"

namespace net {

/// Stands still until it is moved.
struct ManualClock : QuicClock {
    QuicTime PreciseTime() const override { return now; }
    int64_t WallNow() const override { return wall; }
    void Advance(QuicTimeDelta span) { now = now + span; }

    QuicTime now = QuicTime::FromMicroseconds(1000000);
    int64_t wall = 1450000000;
};

}  // namespace net
