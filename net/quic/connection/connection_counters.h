#pragma once
#include "net/quic/protocol/quic_time.h"

namespace net {

/// What a connection has been through. All its parts count here.
struct QuicConnectionCounters {
    uint64_t bytes_sent = 0;  // with retransmissions
    uint64_t packets_sent = 0;
    uint64_t packets_discarded = 0;  // not sent, because they weren't worth it any more
    uint64_t bytes_received = 0;
    uint64_t packets_received = 0;   // with those that couldn't be opened
    uint64_t packets_processed = 0;  // without them
    uint64_t stream_bytes_received = 0;

    uint64_t bytes_retransmitted = 0;
    uint64_t packets_retransmitted = 0;
    uint64_t bytes_spuriously_retransmitted = 0;  // the first ones had arrived
    uint64_t packets_spuriously_retransmitted = 0;
    uint64_t packets_lost = 0;
    uint64_t slowstart_packets_sent = 0;
    uint64_t slowstart_packets_lost = 0;

    uint64_t packets_revived = 0;
    uint64_t packets_dropped = 0;  // duplicates, or for another connection
    uint64_t crypto_retransmissions = 0;
    uint64_t loss_timeouts = 0;
    uint64_t tail_loss_probes = 0;
    uint64_t retransmission_timeouts = 0;

    int64_t min_rtt_us = 0;
    int64_t smoothed_rtt_us = 0;
    uint64_t max_packet_size = 0;
    uint64_t max_received_packet_size = 0;
    QuicBitRate estimated_bandwidth;

    uint64_t packets_reordered = 0;
    uint64_t max_sequence_reordering = 0;
    int64_t max_time_reordering_us = 0;
    uint32_t tcp_loss_events = 0;  // each makes the window smaller
    QuicTime connection_creation_time;
};

}  // namespace net
