#pragma once
#include <memory>
#include <unordered_map>
#include <vector>

#include "net/quic/protocol/quic_protocol.h"

namespace net {

/// Told once a piece of data has arrived as a whole. Never told when it was given up.
class AckNotifierDelegate {
public:
    virtual ~AckNotifierDelegate() = default;
    /// How much had to be sent again, and how long the peer waited with its last ack.
    virtual void OnAckNotification(int retransmitted_packets, int retransmitted_bytes, QuicTimeDelta delta_largest_observed) = 0;
};

/// Counts the packets over which a piece of data is spread. Each of them holds it; with the last one it goes.
class AckNotifier {
public:
    explicit AckNotifier(std::shared_ptr<AckNotifierDelegate> delegate) : delegate_(std::move(delegate)) {}

    void AddPacket() { ++unacked_packets_; }
    void OnAck(QuicTimeDelta delta_largest_observed);
    void OnPacketAbandoned() { is_abandoned_ = true; }
    void OnPacketRetransmitted(int bytes) {
        ++retransmitted_packets_;
        retransmitted_bytes_ += bytes;
    }

private:
    const std::shared_ptr<AckNotifierDelegate> delegate_;
    int unacked_packets_ = 0, retransmitted_packets_ = 0, retransmitted_bytes_ = 0;
    bool is_abandoned_ = false;
};

/// Knows which notifiers ride on which packet, and follows a packet's data to the one in which it is sent again.
class AckNotifierRegistry {
public:
    void OnPacketSerialized(const BuiltPacket& packet);
    void OnPacketAcked(QuicSequenceNumber number, QuicTimeDelta delta_largest_observed);
    void OnPacketRetransmitted(QuicSequenceNumber old_number, QuicSequenceNumber new_number, size_t bytes);
    void OnPacketRemoved(QuicSequenceNumber number);  // it will never be acknowledged

private:
    using Notifiers = std::vector<std::shared_ptr<AckNotifier>>;
    /// A delegate may send more packets: nothing of this is in use when it is called.
    Notifiers Take(QuicSequenceNumber number);

    std::unordered_map<QuicSequenceNumber, Notifiers> notifiers_;
};

}  // namespace net
