#pragma once
#include <deque>
#include <set>

#include "net/quic/protocol/quic_protocol.h"

namespace net {

/// Remembers the entropy bits of sent packets, to see whether an ack's sender has really received what it says.
class QuicSentEntropyTracker {
public:
    void Record(QuicSequenceNumber number, uint8_t entropy_hash);  // in order
    /// Of all packets up to the number. It never goes back.
    uint8_t CumulativeEntropy(QuicSequenceNumber number);
    bool IsValidEntropy(QuicSequenceNumber largest_observed, const std::set<QuicSequenceNumber>& missing_packets, uint8_t entropy_hash);
    void ClearBefore(QuicSequenceNumber number);

private:
    struct Cumulative {
        QuicSequenceNumber number = 0;
        uint8_t entropy_hash = 0;
    };
    void Advance(QuicSequenceNumber number, Cumulative* cumulative) const;
    uint8_t HashOf(QuicSequenceNumber number) const { return hashes_[number - first_number_]; }

    std::deque<uint8_t> hashes_;
    QuicSequenceNumber first_number_ = 1;
    Cumulative for_validation_, for_stop_waiting_;
};

}  // namespace net
