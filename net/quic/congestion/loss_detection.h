#pragma once
#include <memory>
#include <vector>

#include "net/quic/congestion/rtt_stats.h"
#include "net/quic/connection/unacked_packet_ledger.h"

namespace net {

enum LossDetectionType { kNack = 0, kTime = 1 };

/// Decides which packets in flight are lost, after an ack or when its time has come.
class LossDetectionInterface {
public:
    virtual ~LossDetectionInterface() = default;
    virtual LossDetectionType GetLossDetectionType() const = 0;
    /// In their order.
    virtual std::vector<QuicSequenceNumber> DetectLostPackets(const QuicUnackedPacketLedger& packets, QuicTime now,
                                                              QuicSequenceNumber largest_observed, const RttStats& rtt) = 0;
    /// When to look again without an ack; 0 for never.
    virtual QuicTime GetLossTimeout() const = 0;
};

std::unique_ptr<LossDetectionInterface> CreateLossAlgorithm(LossDetectionType type);

}  // namespace net
