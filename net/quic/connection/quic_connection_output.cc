/*
 * Turns data, control frames and acks into packets by way of bundler_, which calls
 * OnPacketSerialized for a finished one. From there SendOrQueue writes the packet or puts it
 * behind those already waiting, and RecordSentPacket updates counters, alarms and the tracker of
 * sent packets. OnCanWrite is the central pump: waiting packets go first, then retransmissions,
 * then new data from the visitor. Batching scopes let acks and data share packets. Encryption
 * levels and probes for larger packets are handled here as well, since both hinge on the numbers
 * of the packets sent.
 */
#include "net/quic/connection/quic_connection.h"
#include "net/runtime/logging.h"

// What a connection sends, and sends again.

namespace net {
namespace {

constexpr size_t kMaxReasonLength = 500;  // it has to fit into a packet
// Counted over the life of the connection, whether or not a probe got through.
constexpr int kMaxMtuProbes = 3;

/// Told that a large packet has arrived: all may be that large.
struct MtuProbeListener : AckNotifierDelegate {
    // The size is fixed when the probe is sent, as the target may be another one by the time its
    // ack comes. The connection isn't owned and has to outlive the listener.
    MtuProbeListener(QuicConnection* c, size_t s) : connection(c), size(s) {}
    void OnAckNotification(int, int, QuicTimeDelta) override {
        // The limit may have grown past this size in the meantime, and a late ack mustn't lower it
        // again.
        if (size > connection->MaxPacketLength()) connection->SetMaxPacketLength(size);
    }
    QuicConnection* const connection;
    const size_t size;
};

}  // namespace

// Collects what is sent during its lifetime into as few packets as possible. Scopes may be nested:
// an inner one finds batch mode on and leaves both start and finish to the outermost. With
// kSendAckIfPending an ack rides along if the alarm is set for one or if at least two acks in a
// row asked for old packets.
PacketBundlingScope::PacketBundlingScope(QuicConnection* connection, AckMode ack_mode)
    : connection_(connection), already_in_batch_mode_(connection->bundler_.InBatchMode()) {
    if (!already_in_batch_mode_) connection_->bundler_.StartBatchOperations();
    const bool ack_pending = connection_->ack_alarm_->IsSet() || connection_->stop_waiting_count_ > 1;
    if (ack_mode == kSendAck || (ack_mode == kSendAckIfPending && ack_pending)) connection_->SendAckNow();
}

PacketBundlingScope::~PacketBundlingScope() {
    if (!already_in_batch_mode_) connection_->bundler_.FinishBatchOperations();
}

// Just asks the bundler for an ack, to go out with its next packet. The alarm, the flag and both
// counters are reset together; otherwise the same packets would soon cause a second ack.
void QuicConnection::SendAckNow() {
    ack_alarm_->Cancel();
    ack_queued_ = false;
    stop_waiting_count_ = 0;
    packets_received_since_last_ack_sent_ = 0;
    bundler_.SetShouldSendAck(true);
}

// Empty data is fine with fin, which ends the stream, but without it the frame would say nothing,
// and an empty result is returned. The result tells how much was consumed, which may be less than
// was given.
QuicConsumeResult QuicConnection::SendStreamData(QuicStreamId stream_id, std::string_view data, uint64_t offset, bool fin,
                                                 FecProtection fec_protection, std::shared_ptr<AckNotifierDelegate> delegate) {
    if (!fin && data.empty()) {
        LogError("Attempt to send empty stream frame");
        return {};
    }
    PacketBundlingScope scope(this, PacketBundlingScope::kSendAckIfPending);
    return bundler_.ConsumeData(stream_id, data, offset, fin, fec_protection, std::move(delegate));
}

// The scope lets a pending ack share the packet with the frame.
void QuicConnection::SendControlFrame(QuicFrame frame) {
    PacketBundlingScope scope(this, PacketBundlingScope::kSendAckIfPending);
    bundler_.AddControlFrame(std::move(frame));
}

void QuicConnection::SendWindowUpdate(QuicStreamId stream_id, uint64_t byte_offset) {
    SendControlFrame(WindowUpdateFrameRecord{stream_id, byte_offset});
}

void QuicConnection::SendBlocked(QuicStreamId stream_id) { SendControlFrame(BlockedFrameRecord{stream_id}); }

void QuicConnection::SendGoAway(QuicErrorCode error, QuicStreamId last_good_stream_id, const std::string& reason) {
    SendControlFrame(GoAwayFrameRecord{error, last_good_stream_id, reason.substr(0, kMaxReasonLength)});
}

// After a reset the stream's earlier data is of no use to the peer. So it is neither retransmitted
// nor left in waiting packets, except where a packet has other frames to deliver too.
void QuicConnection::SendRstStream(QuicStreamId stream_id, QuicRstStreamErrorCode error, uint64_t bytes_written) {
    SendControlFrame(RstStreamFrameRecord{stream_id, error, bytes_written, {}});
    sent_packets_.CancelRetransmissionsForStream(stream_id);
    queued_packets_.remove_if([&](QueuedPacket& packet) {
        RetransmittableFrameSet* const frames = packet.built.retransmittable_frames.get();
        // Nothing to retransmit, as in a packet with just an ack: it has no stream data to drop
        // and stays in the queue.
        if (!frames) return false;
        frames->RemoveFramesForStream(stream_id);
        // A packet that carried this stream alone is now empty and is removed; one with frames of
        // another stream as well is still sent.
        return frames->frames.empty();
    });
}

// When to write

void QuicConnection::RespondToPacket() {
    if (!connected_) return;
    // Opened before writing, so a queued ack travels with whatever OnCanWrite sends. If none is
    // queued, the ack alarm keeps running.
    PacketBundlingScope scope(this, ack_queued_ ? PacketBundlingScope::kSendAck : PacketBundlingScope::kNoAck);
    WriteIfUnblocked();
}

void QuicConnection::WriteIfUnblocked() {
    if (!writer_->IsWriteBlocked()) OnCanWrite();
}

// Older packets go before new data, which keeps numbers in order and lets lost data overtake fresh
// data. The visitor is asked just if the congestion controller still allows a packet after that.
void QuicConnection::OnCanWrite() {
    FlushQueuedPackets();
    SendPendingRetransmissions();
    if (!CanSendNow(true)) return;
    {
        // The inner block ends the scope, and so flushes the batch, before the question below
        // whether more can be sent.
        PacketBundlingScope scope(this, PacketBundlingScope::kNoAck);
        visitor_->OnCanWrite();
    }
    // The visitor stopped though it may go on: others have their turn first.
    if (visitor_->HasDataToWrite() && !resume_writes_alarm_->IsSet() && CanSendNow(true)) {
        resume_writes_alarm_->Set(clock_->ApproximateTime());
    }
}

// New data has to wait while finished packets or a version list are still queued, or it would
// merely lengthen the queue.
bool QuicConnection::CanSendStreamData() {
    if (pending_version_negotiation_packet_ || !queued_packets_.empty()) return false;
    return MaySendPacket(true, visitor_->IsHandshakePending());
}

// Handshake packets don't wait for the congestion controller, because without them nothing else
// could proceed.
bool QuicConnection::MaySendPacket(bool has_retransmittable_data, bool is_handshake) {
    return is_handshake || CanSendNow(has_retransmittable_data);
}

// More than a question: it may tell the visitor about a blocked writer and it sets or cancels the
// send alarm.
bool QuicConnection::CanSendNow(bool has_retransmittable_data) {
    if (!connected_) return false;
    if (writer_->IsWriteBlocked()) {
        visitor_->OnWriteBlocked();
        return false;
    }
    const QuicTime now = clock_->PreciseTime();
    const QuicTimeDelta delay = sent_packets_.TimeUntilSend(now, has_retransmittable_data);
    // Zero means now and kInfiniteSpan means not until something else happens, such as an ack;
    // neither needs an alarm. A delay of 3 ms, say, sets the alarm to 3 ms from now and gives
    // false.
    if (delay == QuicTimeDelta() || delay >= kInfiniteSpan) {
        send_alarm_->Cancel();
        return delay == QuicTimeDelta();
    }
    send_alarm_->Update(now + delay, std::chrono::milliseconds(1));
    return false;
}

// Packets on their way out

void QuicConnection::OnPacketSerialized(BuiltPacket packet) {
    // There is no packet if encryption failed. Its number is already used up, so the connection
    // can't simply go on.
    if (!packet.packet) return CloseConnection(QUIC_ENCRYPTION_FAILURE, false);
    // Has to come before the packet is moved into the queue entry below.
    sent_packets_.OnPacketSerialized(packet);
    if (packet.is_fec_packet) fec_alarm_->Cancel();
    SendOrQueue({std::move(packet), encryption_level_, NOT_RETRANSMISSION, 0});
}

// Takes over a finished packet and makes sure that it doesn't overtake those that wait. It is
// written at once if the queue could be emptied, otherwise it is appended.
void QuicConnection::SendOrQueue(QueuedPacket packet) {
    const QuicSequenceNumber number = packet.built.sequence_number;
    // Recorded even if the packet has to wait, so that its hash is there when the peer
    // acknowledges it.
    sent_entropy_.Record(number, packet.built.entropy_hash);
    FlushQueuedPackets();
    if (!queued_packets_.empty() || !WritePacket(&packet)) {
        // The bytes may lie in a buffer of the caller, like the one on the stack in
        // SendPendingRetransmissions, which is gone by the time the queue is flushed.
        if (!packet.built.packet->owns_buffer()) packet.built.packet = packet.built.packet->Clone();
        queued_packets_.push_back(std::move(packet));
    }
    // Looks one packet ahead: if 70 is the first that must be forward secure, the switch is made
    // after 69. number was copied earlier because packet may have been moved away.
    if (has_forward_secure_encrypter_ && number + 1 >= first_required_forward_secure_packet_) UseForwardSecureEncryption();
}

void QuicConnection::FlushQueuedPackets() {
    if (pending_version_negotiation_packet_) SendVersionList();
    while (!queued_packets_.empty()) {
        QueuedPacket packet = std::move(queued_packets_.front());  // the visitor may change the list meanwhile
        queued_packets_.pop_front();
        if (WritePacket(&packet)) continue;
        // Back to the front, because it has the lowest place in the order.
        queued_packets_.push_front(std::move(packet));
        return;
    }
}

// A packet needn't be sent if the connection is closed, if it is unencrypted though we are forward
// secure by now, or if it repeats one whose original was acknowledged or lost its frames while
// this copy waited.
bool QuicConnection::IsPacketObsolete(const QueuedPacket& packet) const {
    if (!connected_) return true;
    if (encryption_level_ == ENCRYPTION_FORWARD_SECURE && packet.encryption_level == ENCRYPTION_NONE) return true;
    return packet.transmission_type != NOT_RETRANSMISSION &&
           !(sent_packets_.IsUnacked(packet.old_number) && sent_packets_.HasRetransmittableFrames(packet.old_number));
}

/// False: it has to wait.
bool QuicConnection::WritePacket(QueuedPacket* packet) {
    if (IsPacketObsolete(*packet)) {
        ++counters_.packets_discarded;
        // True means that the caller is done with the packet, not that it was written.
        return true;
    }
    const auto& frames = packet->built.retransmittable_frames;
    const bool is_close = frames && std::any_of(frames->frames.begin(), frames->frames.end(),
                                                [](const QuicFrame& frame) { return KindOf(frame) == CONNECTION_CLOSE_FRAME; });
    if (writer_->IsWriteBlocked()) {
        if (is_close) visitor_->OnWriteBlocked();
        return is_close;  // there will be no later for it
    }
    const QuicTime sent_time = clock_->PreciseTime();
    const QuicWriteResult result = writer_->WritePacket(packet->built.packet->bytes(), self_address_, peer_address_);
    // A blocked writer may still have buffered the bytes; then the packet counts as sent, and
    // queueing it would send it twice. A write error counts as well, because the connection is
    // closed below and a retry would be useless.
    const bool is_sent = result.status != QuicWriteResult::kBlocked || writer_->IsWriteBlockedDataBuffered();
    if (is_sent) {
        if (debug_visitor_ && result.status != QuicWriteResult::kError) {
            debug_visitor_->OnPacketSent(packet->built, packet->old_number, packet->encryption_level, packet->transmission_type, sent_time);
        }
        RecordSentPacket(packet, sent_time);
    }
    if (result.status == QuicWriteResult::kBlocked) visitor_->OnWriteBlocked();
    if (result.status == QuicWriteResult::kError) CloseConnection(QUIC_PACKET_WRITE_ERROR, false);
    return is_sent;
}

// Brings the books up to date after a write. The number noted here is also the upper limit for
// what IsAckFrameValid lets a peer acknowledge.
void QuicConnection::RecordSentPacket(QueuedPacket* packet, QuicTime sent_time) {
    BuiltPacket& built = packet->built;
    const size_t length = built.packet->length();
    const bool is_retransmission = packet->transmission_type != NOT_RETRANSMISSION;
    number_of_last_sent_packet_ = built.sequence_number;
    ++counters_.packets_sent;
    counters_.bytes_sent += length;
    if (is_retransmission) {
        ++counters_.packets_retransmitted;
        counters_.bytes_retransmitted += length;
    } else if (built.retransmittable_frames && time_of_first_unanswered_packet_ <= time_of_last_received_packet_) {
        // Moves on just if something was received since: with the last packet received at 10,
        // sending at 12 sets it to 12 and sending at 14 leaves it there. After a packet at 15,
        // sending at 16 sets it to 16.
        time_of_first_unanswered_packet_ = sent_time;  // later ones would keep a dead line alive
    }
    ArmPingAlarm();
    ArmFecAlarm(built.sequence_number);
    ArmMtuDiscoveryAlarm();
    bundler_.builder().UpdateSequenceNumberLength(sent_packets_.least_packet_awaited_by_peer(), EstimateMaxPacketsInFlight());
    const bool in_flight = sent_packets_.OnPacketSent(&built, packet->old_number, sent_time, length, packet->transmission_type,
                                                      is_retransmission || built.retransmittable_frames);
    // A packet that isn't in flight, such as a bare ack, doesn't push back an alarm that is
    // already running.
    if (in_flight || !retransmission_alarm_->IsSet()) ArmRetransmissionAlarm();
}

// Asks CanSendNow before each packet, so a burst of losses is still paced by the congestion
// controller. What remains pending is taken up by a later OnCanWrite.
void QuicConnection::SendPendingRetransmissions() {
    while (sent_packets_.HasPendingRetransmissions() && CanSendNow(true)) {
        bundler_.FlushAllQueuedFrames();  // so that numbers leave in their order
        const auto pending = sent_packets_.NextPendingRetransmission();
        if (!pending) return;  // the flush has changed the key: the peer can't read the old packets
        char buffer[kMaxPacketSize];
        // The frames get a new packet but keep the old length of the sequence number, as a longer
        // one might not leave room for them.
        BuiltPacket packet =
            bundler_.builder().ReserializeAllFrames(pending->frames, pending->sequence_number_length, buffer, sizeof buffer);
        if (!packet.packet) return CloseConnection(QUIC_ENCRYPTION_FAILURE, false);
        // Goes out with the encryption level of the original, not the present one, and names the
        // old number so that IsPacketObsolete can check on it.
        SendOrQueue({std::move(packet), pending->frames.encryption_level, pending->type, pending->number});
    }
}

void QuicConnection::RetransmitUnacked(TransmissionType type) {
    sent_packets_.RetransmitUnackedPackets(type);
    WriteIfUnblocked();
}

// With those packets out of the way the retransmission alarm may have another deadline or none, so
// it is computed anew.
void QuicConnection::DropUnencryptedPackets() {
    sent_packets_.NeuterUnencryptedPackets();
    ArmRetransmissionAlarm();
}

// The flag is raised first and taken back at the end, so a blocked writer leaves the list pending
// and FlushQueuedPackets tries again. It stays up after a blocked write too, unless the writer has
// buffered the bytes.
void QuicConnection::SendVersionList() {
    pending_version_negotiation_packet_ = true;
    if (writer_->IsWriteBlocked()) return visitor_->OnWriteBlocked();
    const SealedPacket packet = QuicPacketCodec::SerializeVersionNegotiation(connection_id_, supported_versions());
    const QuicWriteResult result = writer_->WritePacket(packet.bytes(), self_address_, peer_address_);
    if (result.status == QuicWriteResult::kError) return CloseConnection(QUIC_PACKET_WRITE_ERROR, false);
    if (result.status == QuicWriteResult::kBlocked) visitor_->OnWriteBlocked();
    pending_version_negotiation_packet_ = result.status == QuicWriteResult::kBlocked && !writer_->IsWriteBlockedDataBuffered();
}

// What only the connection knows of a packet

void QuicConnection::FillAckFrame(AckFrameRecord* frame) { received_packets_.UpdateReceivedPacketInfo(frame, clock_->ApproximateTime()); }

void QuicConnection::FillStopWaitingFrame(StopWaitingFrameRecord* frame) {
    frame->least_unacked = sent_packets_.GetLeastUnacked();
    // Covers the packets before the least unacked one: if that is 8, the hash goes up to 7. The
    // peer needs it for packets that it is told not to wait for.
    frame->entropy_hash = sent_entropy_.CumulativeEntropy(frame->least_unacked - 1);
}

void QuicConnection::OnCongestionWindowChange() {
    bundler_.OnCongestionWindowChange(EstimateMaxPacketsInFlight());
    visitor_->OnCongestionWindowChange(clock_->ApproximateTime());
}

void QuicConnection::OnRttChange() {
    const QuicTimeDelta rtt = sent_packets_.GetRttStats().SmoothedOrInitialRtt();
    bundler_.OnRttChange(rtt);
    if (debug_visitor_) debug_visitor_->OnRttChanged(rtt);
}

void QuicConnection::ArmFecAlarm(QuicSequenceNumber number) {
    // A running alarm isn't moved, or steady sending would put off the FEC packet again and again.
    // OnPacketSerialized cancels it when such a packet is built.
    if (fec_alarm_->IsSet()) return;
    const QuicTimeDelta timeout = bundler_.GetFecTimeout(number);
    if (timeout < kInfiniteSpan) fec_alarm_->Set(clock_->ApproximateTime() + timeout);
}

// Encryption

void QuicConnection::InstallEncrypter(EncryptionLevel level, std::unique_ptr<QuicEncrypter> encrypter) {
    bundler_.builder().SetEncrypter(level, std::move(encrypter));
    if (level != ENCRYPTION_FORWARD_SECURE) return;
    has_forward_secure_encrypter_ = true;
    // Gives the peer time to get its keys before we insist on them: with 10 as the last number
    // sent and an estimate of 20 in flight, the limit is 70. A forward secure packet from the peer
    // brings the switch forward.
    first_required_forward_secure_packet_ = number_of_last_sent_packet_ + 3 * EstimateMaxPacketsInFlight();
}

// The level kept here is used for queueing and discarding, the builder's for sealing, so both have
// to change together.
void QuicConnection::SetDefaultEncryptionLevel(EncryptionLevel level) {
    encryption_level_ = level;
    bundler_.builder().set_encryption_level(level);
    if (level == ENCRYPTION_FORWARD_SECURE) sent_packets_.NeuterUnencryptedPackets();  // they would only be discarded, again and again
}

// Called for many packets, so it does nothing once the switch is made.
void QuicConnection::UseForwardSecureEncryption() {
    if (encryption_level_ != ENCRYPTION_FORWARD_SECURE) SetDefaultEncryptionLevel(ENCRYPTION_FORWARD_SECURE);
}

void QuicConnection::OnHandshakeConfirmed() {
    sent_packets_.SetHandshakeConfirmed();
    // The server waits for this ack.
    if (perspective() == Perspective::kClient && !ack_queued_) ack_alarm_->Set(clock_->ApproximateTime());
}

// Larger packets

void QuicConnection::ArmMtuDiscoveryAlarm() {
    // Probing stops when the target is reached or the probes are used up, and an alarm already set
    // isn't set again.
    if (mtu_discovery_target_ <= MaxPacketLength() || mtu_probe_count_ >= kMaxMtuProbes || mtu_discovery_alarm_->IsSet()) return;
    if (number_of_last_sent_packet_ >= next_mtu_probe_at_) mtu_discovery_alarm_->Set(clock_->ApproximateTime());
}

// Sends one packet of the target size; if its ack arrives, MtuProbeListener raises the limit. If
// it is lost, the limit stays as it was and a later probe may try again.
void QuicConnection::ProbeMtu() {
    if (mtu_discovery_target_ <= MaxPacketLength()) return;
    packets_between_mtu_probes_ *= 2;
    // The distance has just been doubled: from 100 it becomes 200, and with 150 as the last number
    // sent the next probe is due at 351. The extra 1 stands for the probe itself.
    next_mtu_probe_at_ = number_of_last_sent_packet_ + packets_between_mtu_probes_ + 1;
    ++mtu_probe_count_;
    // Comes last, because sending the probe runs ArmMtuDiscoveryAlarm, which must already see the
    // new count and threshold.
    bundler_.GenerateMtuDiscoveryPacket(mtu_discovery_target_, std::make_shared<MtuProbeListener>(this, mtu_discovery_target_));
}

}  // namespace net
