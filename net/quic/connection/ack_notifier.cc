/*
 * Follows pieces of data through the packets that carry them, and reports when the last is
 * acknowledged. The registry files notifiers under a packet's number: an ack takes the entry out,
 * a retransmission moves it to the new number, and a removal marks its notifiers as abandoned.
 */
#include "net/quic/connection/ack_notifier.h"

namespace net {

void AckNotifier::OnAck(QuicTimeDelta delta_largest_observed) {
    // With three packets the first two acks leave 2 and 1, and the third reports. One abandoned
    // packet silences the notifier for good.
    if (--unacked_packets_ > 0 || is_abandoned_) return;
    delegate_->OnAckNotification(retransmitted_packets_, retransmitted_bytes_, delta_largest_observed);
}

AckNotifierRegistry::Notifiers AckNotifierRegistry::Take(QuicSequenceNumber number) {
    auto node = notifiers_.extract(number);
    return node.empty() ? Notifiers() : std::move(node.mapped());
}

void AckNotifierRegistry::OnPacketSerialized(const BuiltPacket& packet) {
    if (packet.notifiers.empty()) return;
    for (const auto& notifier : packet.notifiers) notifier->AddPacket();
    notifiers_[packet.sequence_number] = packet.notifiers;
}

void AckNotifierRegistry::OnPacketAcked(QuicSequenceNumber number, QuicTimeDelta delta_largest_observed) {
    // The entry is gone before the first call, so a second ack for this number finds nothing and
    // can't count twice.
    for (const auto& notifier : Take(number)) notifier->OnAck(delta_largest_observed);
}

void AckNotifierRegistry::OnPacketRetransmitted(QuicSequenceNumber old_number, QuicSequenceNumber new_number, size_t bytes) {
    Notifiers notifiers = Take(old_number);
    if (notifiers.empty()) return;
    // unacked_packets_ stays as it is, since the new packet takes the old one's place.
    for (const auto& notifier : notifiers) notifier->OnPacketRetransmitted(int(bytes));
    notifiers_[new_number] = std::move(notifiers);
}

void AckNotifierRegistry::OnPacketRemoved(QuicSequenceNumber number) {
    for (const auto& notifier : Take(number)) notifier->OnPacketAbandoned();
}

}  // namespace net
