/*
 * Filters bandwidth estimates by how long the connection has been out of recovery. Recovery stops
 * the recording, the next estimate after it just starts the clock, and later ones are kept once
 * three smoothed round trips have passed. Values already kept outlive a new recovery.
 */
#pragma once
#include "net/quic/protocol/quic_time.h"

namespace net {

/// Keeps a bandwidth that has held for three round trips without a loss.
class SustainedBandwidthRecorder {
public:
    void RecordEstimate(bool in_recovery, bool in_slow_start, QuicBitRate bandwidth, QuicTime estimate_time, int64_t wall_time,
                        QuicTimeDelta smoothed_rtt) {
        if (in_recovery || !is_recording_) {
            is_recording_ = !in_recovery;
            start_time_ = estimate_time;
            return;
        }
        // With a start at 1000 ms and a smoothed round trip of 100 ms, estimates from 1300 ms on
        // replace the kept one. The bar moves with the smoothed_rtt of each call.
        if (estimate_time - start_time_ >= 3 * smoothed_rtt) {
            has_estimate_ = true;
            estimate_recorded_during_slow_start_ = in_slow_start;
            bandwidth_estimate_ = bandwidth;
        }
        // The maximum doesn't wait for the three round trips. An equal bandwidth leaves the older
        // timestamp in place.
        if (bandwidth > max_bandwidth_estimate_) {
            max_bandwidth_estimate_ = bandwidth;
            max_bandwidth_timestamp_ = wall_time;
        }
    }

    bool has_estimate() const { return has_estimate_; }
    bool estimate_recorded_during_slow_start() const { return estimate_recorded_during_slow_start_; }
    QuicBitRate bandwidth_estimate() const { return bandwidth_estimate_; }
    QuicBitRate max_bandwidth_estimate() const { return max_bandwidth_estimate_; }
    int64_t max_bandwidth_timestamp() const { return max_bandwidth_timestamp_; }  // in seconds since 1970

private:
    bool has_estimate_ = false, is_recording_ = false, estimate_recorded_during_slow_start_ = false;
    QuicBitRate bandwidth_estimate_, max_bandwidth_estimate_;
    int64_t max_bandwidth_timestamp_ = 0;
    QuicTime start_time_;
};

}  // namespace net
