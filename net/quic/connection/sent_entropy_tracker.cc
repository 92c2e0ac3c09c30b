/*
 * Keeps a one-byte hash per sent packet and XORs them into running totals, so that an ack's claim
 * can be checked against what was sent. One total follows acks, the other stop-waiting frames, and
 * both only move forward.
 */
#include "net/quic/connection/sent_entropy_tracker.h"

namespace net {

void QuicSentEntropyTracker::Record(QuicSequenceNumber number, uint8_t entropy_hash) {
    hashes_.resize(number - first_number_);  // a number that was never sent counts nothing
    hashes_.push_back(entropy_hash);
}

void QuicSentEntropyTracker::Advance(QuicSequenceNumber number, Cumulative* cumulative) const {
    while (cumulative->number < number && cumulative->number < first_number_ + hashes_.size() - 1) {
        cumulative->entropy_hash ^= HashOf(++cumulative->number);
    }
}

uint8_t QuicSentEntropyTracker::CumulativeEntropy(QuicSequenceNumber number) {
    Advance(number, &for_stop_waiting_);
    return for_stop_waiting_.entropy_hash;
}

bool QuicSentEntropyTracker::IsValidEntropy(QuicSequenceNumber largest_observed, const std::set<QuicSequenceNumber>& missing_packets,
                                            uint8_t entropy_hash) {
    // An ack of a number never sent is refused, as is one that misses a packet whose hash is gone.
    if (largest_observed >= first_number_ + hashes_.size()) return false;
    if (!missing_packets.empty() && *missing_packets.begin() < first_number_) return false;
    Advance(largest_observed, &for_validation_);
    uint8_t expected = for_validation_.entropy_hash;
    // With hashes 1, 2 and 4 and packet 2 missing, 7 ^ 2 leaves 5.
    for (const QuicSequenceNumber number : missing_packets) expected ^= HashOf(number);
    return expected == entropy_hash;
}

void QuicSentEntropyTracker::ClearBefore(QuicSequenceNumber number) {
    // Both totals must take in the hashes before these are dropped.
    Advance(number, &for_validation_);
    Advance(number, &for_stop_waiting_);
    for (; first_number_ < number && !hashes_.empty(); ++first_number_) hashes_.pop_front();
}

}  // namespace net
