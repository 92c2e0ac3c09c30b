/*
 * Takes in one datagram at a time: the codec parses it and calls back into the On... methods here,
 * which judge header and frames, after which replies are written. Frames of the kinds gathered
 * here wait in frames_ until OnPacketComplete hands them to the visitor and to the trackers of
 * sent and received packets. last_header_, last_packet_size_ and the address flags describe the
 * packet in hand and have to be set before the steps that read them. A callback may close the
 * connection, so connected_ is tested again after calls that can do so. Packets that can't be
 * decrypted yet are kept for replay, and lost ones may be rebuilt from FEC groups.
 */
#include "net/quic/connection/quic_connection.h"
#include "net/runtime/logging.h"
#include "net/runtime/tracing/thread_tally.h"

// What a connection receives.

namespace net {
namespace {

// The gap is counted from the last accepted header, in both directions: after packet 100, number
// 5100 still passes and 5101 closes the connection.
constexpr uint64_t kMaxPacketGap = 5000;       // between the numbers of two packets in a row
constexpr uint64_t kMaxTrackedPackets = 5000;  // in either direction
// When a newer group needs room, the one with the lowest number gives way.
constexpr size_t kMaxFecGroups = 2;
// Applies to packets that carry nothing which asks for an ack by itself: the 20th since the last
// ack gets one anyway.
constexpr int kMaxPacketsReceivedBeforeAckSend = 20;

std::string TooManyOutstanding() { return "More than " + std::to_string(kMaxTrackedPackets) + " outstanding."; }

}  // namespace

// Size and address changes are noted before parsing, because AcceptValidatedPacket reads them from
// within ParsePacket. The received counters include packets that are dropped later;
// packets_processed counts those the codec could parse.
void QuicConnection::ProcessUdpPacket(const IPAndPort& self_address, const IPAndPort& peer_address, const SealedPacket& packet) {
    if (!connected_) return;
    const ScopedRegionProfile profile(TrackedLocation::Here(), true);
    if (debug_visitor_) debug_visitor_->OnPacketReceived(self_address, peer_address, packet);
    last_packet_size_ = packet.length();
    NoteAddressChanges(self_address, peer_address);
    counters_.bytes_received += packet.length();
    ++counters_.packets_received;
    if (!codec_.ParsePacket(packet)) {
        // Other parse errors can't be cured by a later key, so those packets aren't kept. Either
        // way nothing is written in reply here.
        if (codec_.error() == QUIC_DECRYPTION_FAILURE) KeepUndecryptablePacket(packet);
        return;
    }
    ++counters_.packets_processed;
    // Comes after the parse, since the packet just handled may have brought the key that the kept
    // ones need.
    ReplayUndecryptablePackets();
    TryReviveFecPacket();
    // Comes last so that one round of writing answers this packet, the replayed ones and a revived
    // one together.
    RespondToPacket();
    if (connected_) ArmPingAlarm();
}

// Compares the packet's addresses with the known ones but changes nothing that is already known:
// the packet isn't validated yet, and AcceptValidatedPacket acts on the flags once its header has
// been read. The first addresses seen are adopted before the comparison, so they don't count as a
// change.
void QuicConnection::NoteAddressChanges(const IPAndPort& self_address, const IPAndPort& peer_address) {
    if (peer_address_.address.empty()) peer_address_ = peer_address;
    if (self_address_.address.empty()) self_address_ = self_address;
    // An empty address means that it wasn't reported, so neither its IP nor its port counts as
    // different.
    const auto differs = [](const IPAndPort& known, const IPAndPort& seen, auto part) {
        return !seen.address.empty() && known.*part != seen.*part;
    };
    peer_ip_changed_ = differs(peer_address_, peer_address, &IPAndPort::address);
    peer_port_changed_ = differs(peer_address_, peer_address, &IPAndPort::port);
    // Held apart from peer_address_, which moves to the new port just for a packet whose header
    // gets as far as AcceptValidatedPacket.
    migrating_peer_port_ = peer_address.port;
    self_address_changed_ =
        differs(self_address_, self_address, &IPAndPort::address) || differs(self_address_, self_address, &IPAndPort::port);
}

// Headers

void QuicConnection::OnPacketStart() { last_packet_decrypted_ = last_packet_revived_ = false; }

// Closes the connection just for errors found after decryption succeeded, as those come from the
// peer itself. An error before that costs no more than the packet.
void QuicConnection::OnCodecError(QuicPacketCodec* codec) {
    frames_ = {};  // they refer to the packet's bytes
    // Anybody may have sent a packet that doesn't open.
    if (connected_ && last_packet_decrypted_) CloseWithErrorDetails(codec->error(), codec->detailed_error());
}

// A packet for another connection is counted as dropped and refused, but doesn't close this one.
bool QuicConnection::OnPublicHeaderParsed(const PublicHeaderRecord& header) {
    if (header.connection_id == connection_id_) return true;
    ++counters_.packets_dropped;
    if (debug_visitor_) debug_visitor_->OnIncorrectConnectionId(header.connection_id);
    return false;
}

void QuicConnection::OnPublicResetPacket(const PublicResetRecord& packet) {
    if (debug_visitor_) debug_visitor_->OnPublicResetPacket(packet);
    CloseConnection(QUIC_PUBLIC_RESET, true);
}

// Deals with a client that speaks another version than ours. An unsupported version is answered
// with our list, and the packet is refused; a supported one is adopted at once, and the same
// packet goes on being processed. A client should never get here, so there it is an internal
// error.
bool QuicConnection::OnProtocolVersionMismatch(QuicVersion version) {
    if (perspective() == Perspective::kClient) {
        LogRecord(kLogError) << LogPrefix() << "Framer called OnProtocolVersionMismatch. Closing connection.";
        CloseConnection(QUIC_INTERNAL_ERROR, false);
        return false;
    }
    if (debug_visitor_) debug_visitor_->OnProtocolVersionMismatch(version);
    // Once the version is settled it doesn't change again, whatever a later packet claims.
    if (version_negotiation_state_ == kNegotiatedVersion) return false;
    if (!codec_.SupportsVersion(version)) {
        version_negotiation_state_ = kNegotiationInProgress;
        SendVersionList();
        return false;
    }
    codec_.SetVersion(version);
    AnnounceVersion();
    // The visitors told by AnnounceVersion may have closed the connection.
    return connected_;
}

void QuicConnection::AnnounceVersion() {
    version_negotiation_state_ = kNegotiatedVersion;
    visitor_->OnVersionNegotiated(version());
    if (debug_visitor_) debug_visitor_->OnVersionNegotiated(version());
}

// The client's side of negotiation: pick a version from the server's list and send everything
// unacknowledged again under it. The state stays at kNegotiationInProgress until SettleVersion
// sees an ordinary packet from the server.
void QuicConnection::OnVersionNegotiationPacket(const PublicHeaderRecord& packet) {
    if (perspective() == Perspective::kServer) {
        LogRecord(kLogError) << LogPrefix() << "Framer parsed VersionNegotiationPacket. Closing connection.";
        return CloseConnection(QUIC_INTERNAL_ERROR, false);
    }
    if (debug_visitor_) debug_visitor_->OnVersionNegotiationPacket(packet);
    if (version_negotiation_state_ != kStartNegotiation) return;  // a duplicate
    const QuicVersionList& offered = packet.versions;
    // The server sends its list because it doesn't speak our version. A list that contains this
    // very version contradicts itself.
    if (std::find(offered.begin(), offered.end(), version()) != offered.end()) {
        return CloseConnection(QUIC_INVALID_VERSION_NEGOTIATION_PACKET, false);
    }
    if (!ChooseCommonVersion(offered)) return CloseWithErrorDetails(QUIC_INVALID_VERSION, "no common version found");
    server_supported_versions_ = offered;
    version_negotiation_state_ = kNegotiationInProgress;
    // Has to follow the choice of version, because the packets are built anew and must carry the
    // new one.
    RetransmitUnacked(ALL_UNACKED_RETRANSMISSION);
}

// Our own order decides, not the peer's: if we support A, B and C in that order and the peer
// offers C and B, B is taken. Without a match the codec keeps its version.
bool QuicConnection::ChooseCommonVersion(const QuicVersionList& offered) {
    for (const QuicVersion version : supported_versions()) {
        if (std::find(offered.begin(), offered.end(), version) == offered.end()) continue;
        codec_.SetVersion(version);
        return true;
    }
    return false;
}

void QuicConnection::OnPacketDecrypted(EncryptionLevel level) {
    last_decrypted_packet_level_ = level;
    last_packet_decrypted_ = true;
    // A forward secure packet from the peer shows that it has those keys, so we can switch before
    // SendOrQueue would force it.
    if (level == ENCRYPTION_FORWARD_SECURE && has_forward_secure_encrypter_) UseForwardSecureEncryption();
}

// Decides whether the rest of the packet is worth reading. last_header_ is replaced at the very
// end, so a refused packet doesn't shift the reference for the gap check or for the stale frame
// checks.
bool QuicConnection::OnPacketHeader(const PacketHeaderRecord& header) {
    if (debug_visitor_) debug_visitor_->OnPacketHeader(header);
    if (!AcceptValidatedPacket()) return false;
    const QuicSequenceNumber number = header.packet_sequence_number, last = last_header_.packet_sequence_number;
    // Counting the drop up front covers the refusals below; an accepted packet takes it back.
    ++counters_.packets_dropped;  // unless it proves good
    // The numbers are unsigned, so the smaller is subtracted from the larger; the other way round
    // would wrap to a huge gap.
    if ((number > last ? number - last : last - number) > kMaxPacketGap) {
        CloseWithErrorDetails(QUIC_INVALID_PACKET_HEADER, "Packet sequence number out of bounds");
        return false;
    }
    // False for a packet that has been received already, and for one the peer has told us not to
    // wait for.
    if (!received_packets_.IsAwaitingPacket(number)) {
        if (debug_visitor_) debug_visitor_->OnDuplicatePacket(number);
        return false;
    }
    if (version_negotiation_state_ != kNegotiatedVersion && !SettleVersion(header)) return false;
    --counters_.packets_dropped;
    last_header_ = header;
    return true;
}

// Applies what was noted about the datagram before parsing. A new port of the peer is followed, as
// happens when a NAT rebinds, whereas a new IP of the peer or a change of our own address ends the
// connection.
bool QuicConnection::AcceptValidatedPacket() {
    if (peer_ip_changed_ || self_address_changed_) {
        CloseWithErrorDetails(QUIC_ERROR_MIGRATING_ADDRESS, "Neither IP address migration, nor self port migration are supported.");
        return false;
    }
    if (peer_port_changed_) peer_address_.port = migrating_peer_port_;
    time_of_last_received_packet_ = clock_->PreciseTime();
    largest_received_packet_size_ = std::max(largest_received_packet_size_, last_packet_size_);
    // While nothing is encrypted yet, the server takes over the client's larger packet size: if
    // its limit is 1200 and a packet of 1350 bytes arrives, it may send 1350 from then on.
    if (perspective() == Perspective::kServer && encryption_level_ == ENCRYPTION_NONE && last_packet_size_ > MaxPacketLength()) {
        SetMaxPacketLength(last_packet_size_);
    }
    return true;
}

// Reached with the first good packet while the version is still open. For a client, an ordinary
// packet from the server means that its version was accepted, so it stops repeating it. A server
// closes the connection if the packet doesn't state a version, as it couldn't know which one is
// meant.
bool QuicConnection::SettleVersion(const PacketHeaderRecord& header) {
    if (perspective() == Perspective::kClient) {
        bundler_.builder().StopSendingVersion();
    } else if (!header.public_header.version_flag) {
        CloseConnection(QUIC_INVALID_VERSION, false);
        return false;
    }
    AnnounceVersion();
    return connected_;
}

// Frames are gathered first, and handed on together once the whole packet has proved good.

template <class Frame>
bool QuicConnection::GatherFrame(const Frame& frame, void (QuicConnectionDebugVisitor::*tell)(const Frame&), std::vector<Frame>* frames) {
    // tell is a pointer to the debug visitor's method for this kind of frame, which lets one body
    // serve several kinds.
    if (debug_visitor_) (debug_visitor_->*tell)(frame);
    frames->push_back(frame);
    return connected_;
}

bool QuicConnection::OnStreamFrame(const StreamFrameRecord& frame) {
    if (debug_visitor_) debug_visitor_->OnStreamFrame(frame);
    // Before encryption just the crypto stream may carry data. The level is that of the packet,
    // not the one we send with.
    if (frame.stream_id != kCryptoStreamId && last_decrypted_packet_level_ == ENCRYPTION_NONE) {
        SendConnectionClose(QUIC_UNENCRYPTED_STREAM_DATA);
        return false;
    }
    frames_.stream.push_back(frame);
    return true;
}

// An ack that came in a packet no newer than the last one with an applied ack is skipped without
// being checked: after the ack in packet 9, that in packet 7 is old news and might fail the checks
// merely by being late.
bool QuicConnection::OnAckFrame(const AckFrameRecord& frame) {
    if (debug_visitor_) debug_visitor_->OnAckFrame(frame);
    if (last_header_.packet_sequence_number <= largest_seen_packet_with_ack_) return true;  // we know better by now
    if (!IsAckFrameValid(frame)) {
        SendConnectionClose(QUIC_INVALID_ACK_DATA);
        return false;
    }
    frames_.ack.push_back(frame);
    return connected_;
}

// Checks a peer's claims against our own records. The largest number must have been sent and
// mustn't go back, missing packets must lie between the least one awaited and the largest, the
// entropy hash must match, and revived packets must be among the missing.
bool QuicConnection::IsAckFrameValid(const AckFrameRecord& frame) {
    const auto& missing = frame.missing_packets;
    // What still waits for the writer has no number that a peer could know.
    if (frame.largest_observed > number_of_last_sent_packet_ || frame.largest_observed < sent_packets_.largest_observed()) return false;
    if (!missing.empty() &&
        (*missing.rbegin() > frame.largest_observed || *missing.begin() < sent_packets_.least_packet_awaited_by_peer())) {
        return false;
    }
    return sent_entropy_.IsValidEntropy(frame.largest_observed, missing, frame.entropy_hash) &&
           std::includes(missing.begin(), missing.end(), frame.revived_packets.begin(), frame.revived_packets.end());
}

// The peer says which is its least packet still unacknowledged. That can't lie beyond the packet
// which says so, nor fall behind what it said before: in packet 20, after an earlier 12, values
// from 12 to 20 pass.
bool QuicConnection::OnStopWaitingFrame(const StopWaitingFrameRecord& frame) {
    if (last_header_.packet_sequence_number <= largest_seen_packet_with_stop_waiting_) return true;
    if (frame.least_unacked > last_header_.packet_sequence_number ||
        frame.least_unacked < received_packets_.peer_least_packet_awaiting_ack()) {
        SendConnectionClose(QUIC_INVALID_STOP_WAITING_DATA);
        return false;
    }
    return GatherFrame(frame, &QuicConnectionDebugVisitor::OnStopWaitingFrame, &frames_.stop_waiting);
}

bool QuicConnection::OnPingFrame(const PingFrameRecord& frame) {
    return GatherFrame(frame, &QuicConnectionDebugVisitor::OnPingFrame, &frames_.ping);
}
bool QuicConnection::OnRstStreamFrame(const RstStreamFrameRecord& frame) {
    return GatherFrame(frame, &QuicConnectionDebugVisitor::OnRstStreamFrame, &frames_.rst_stream);
}
bool QuicConnection::OnConnectionCloseFrame(const ConnectionCloseFrameRecord& frame) {
    return GatherFrame(frame, &QuicConnectionDebugVisitor::OnConnectionCloseFrame, &frames_.connection_close);
}
bool QuicConnection::OnGoAwayFrame(const GoAwayFrameRecord& frame) {
    return GatherFrame(frame, &QuicConnectionDebugVisitor::OnGoAwayFrame, &frames_.goaway);
}
bool QuicConnection::OnWindowUpdateFrame(const WindowUpdateFrameRecord& frame) {
    return GatherFrame(frame, &QuicConnectionDebugVisitor::OnWindowUpdateFrame, &frames_.window_update);
}
bool QuicConnection::OnBlockedFrame(const BlockedFrameRecord& frame) {
    return GatherFrame(frame, &QuicConnectionDebugVisitor::OnBlockedFrame, &frames_.blocked);
}

// The packet is entirely parsed now, so its gathered frames take effect. They are dropped
// afterwards in any case, since they refer to the packet's bytes, which don't outlast it.
void QuicConnection::OnPacketComplete() {
    if (connected_) {
        ++packets_received_since_last_ack_sent_;
        // Runs before the packet is recorded, because afterwards IsMissing could no longer tell
        // that it filled a gap. The counter above is raised first so that this packet counts too.
        ScheduleAck();
        if (last_packet_revived_) {
            // No time of arrival is passed, because a rebuilt packet never arrived.
            received_packets_.RecordPacketRevived(last_header_.packet_sequence_number);
        } else {
            received_packets_.RecordPacketReceived(last_header_, time_of_last_received_packet_);
        }
        DeliverFrames();
    }
    frames_ = {};
    if (connected_) CheckOutstandingPacketLimits();
}

// Hands on the frames by kind, not in the order they had in the packet. Each visitor call may
// close the connection, so nothing more is delivered once connected_ is false.
void QuicConnection::DeliverFrames() {
    if (!frames_.stream.empty()) {
        visitor_->OnStreamFrames(frames_.stream);
        if (!connected_) return;
        for (const StreamFrameRecord& frame : frames_.stream) counters_.stream_bytes_received += frame.data.size();
    }
    if (!frames_.window_update.empty()) visitor_->OnWindowUpdateFrames(frames_.window_update);
    if (!connected_) return;
    if (!frames_.blocked.empty()) visitor_->OnBlockedFrames(frames_.blocked);
    if (!connected_) return;
    for (const GoAwayFrameRecord& frame : frames_.goaway) {
        visitor_->OnGoAway(frame);
        if (!connected_) return;
    }
    for (const RstStreamFrameRecord& frame : frames_.rst_stream) {
        visitor_->OnRstStream(frame);
        if (!connected_) return;
    }
    for (const AckFrameRecord& frame : frames_.ack) {
        ApplyAckFrame(frame);
        if (!connected_) return;
    }
    for (const StopWaitingFrameRecord& frame : frames_.stop_waiting) {
        largest_seen_packet_with_stop_waiting_ = last_header_.packet_sequence_number;
        // Raises the least packet we wait for, so gaps below it no longer have to be reported as
        // missing.
        received_packets_.UpdatePacketInformationSentByPeer(frame);
        DropFecGroupsBefore(frame.least_unacked + 1);
    }
    // Comes after the other frames, so that data sent along with the close still reaches the
    // visitor.
    if (!frames_.connection_close.empty()) return CloseConnection(frames_.connection_close[0].error_code, true);

    // Can be asked just now, after the packet was recorded: a gap that has newly opened is
    // reported at once instead of waiting for the ack alarm.
    if (LastPacketNeedsAck() && received_packets_.HasNewMissingPackets()) {
        ack_queued_ = true;
        ack_alarm_->Cancel();
    }
    UpdateStopWaitingCount();
}

// The number is noted first, which makes OnAckFrame skip acks from older packets from here on.
void QuicConnection::ApplyAckFrame(const AckFrameRecord& frame) {
    largest_seen_packet_with_ack_ = last_header_.packet_sequence_number;
    sent_packets_.OnIncomingAck(frame, time_of_last_received_packet_);
    if (!connected_) return;
    // Hashes of packets the peer no longer asks about aren't needed to check its later acks.
    sent_entropy_.ClearBefore(sent_packets_.least_packet_awaited_by_peer() - 1);
    ArmRetransmissionAlarm();
}

// Bounds the memory that a peer can tie up by not acknowledging or by leaving gaps. With 1 as the
// least unacked packet, 5001 may be the last one sent; 5002 closes the connection.
void QuicConnection::CheckOutstandingPacketLimits() {
    if (number_of_last_sent_packet_ > sent_packets_.GetLeastUnacked() + kMaxTrackedPackets) {
        CloseWithErrorDetails(QUIC_TOO_MANY_OUTSTANDING_SENT_PACKETS, TooManyOutstanding());
    }
    if (connected_ && received_packets_.NumTrackedPackets() > kMaxTrackedPackets) {
        CloseWithErrorDetails(QUIC_TOO_MANY_OUTSTANDING_RECEIVED_PACKETS, TooManyOutstanding());
    }
}

// When to acknowledge

bool QuicConnection::LastPacketNeedsAck() const {
    if (!frames_.stream.empty() || !frames_.goaway.empty() || !frames_.rst_stream.empty() || !frames_.window_update.empty() ||
        !frames_.blocked.empty() || !frames_.ping.empty()) {
        return true;
    }
    // A truncated ack didn't have room for all it had to say, so the peer needs our ack to move
    // on.
    if (!frames_.ack.empty() && frames_.ack.back().truncated) return true;
    return packets_received_since_last_ack_sent_ >= kMaxPacketsReceivedBeforeAckSend;
}

// The first packet that needs an ack sets the alarm; the second finds it set, cancels it and
// queues the ack, which RespondToPacket then sends. Packets without need of an ack leave both
// alone.
void QuicConnection::ScheduleAck() {
    if (!LastPacketNeedsAck()) return;
    // At once when it fills a gap, and for every second packet.
    ack_queued_ = received_packets_.IsMissing(last_header_.packet_sequence_number) || ack_alarm_->IsSet();
    if (ack_queued_) {
        ack_alarm_->Cancel();
    } else {
        ack_alarm_->Set(clock_->ApproximateTime() + sent_packets_.DelayedAckTime());
    }
}

// Counts acks in a row that still list packets we've given up waiting for: if packet 5 is reported
// missing while our least unacked is 8, the count rises. From 2 on, PacketBundlingScope treats an
// ack as pending; an ack without such packets resets it to 0.
void QuicConnection::UpdateStopWaitingCount() {
    if (frames_.ack.empty()) return;
    const auto& missing = frames_.ack.back().missing_packets;
    const bool asks_for_old_packets = !missing.empty() && sent_packets_.GetLeastUnacked() > *missing.begin();
    stop_waiting_count_ = asks_for_old_packets ? stop_waiting_count_ + 1 : 0;
}

// Packets whose key hasn't come yet

void QuicConnection::KeepUndecryptablePacket(const SealedPacket& packet) {
    // Under forward secure encryption no further key is expected, so keeping the packet would be
    // pointless. The limit keeps a flood of such packets from using up memory.
    if (encryption_level_ != ENCRYPTION_FORWARD_SECURE && undecryptable_packets_.size() < max_undecryptable_packets_) {
        undecryptable_packets_.push_back(packet.Clone());
    } else if (debug_visitor_) {
        debug_visitor_->OnUndecryptablePacket();
    }
}

// Goes through the kept packets in their order of arrival and stops at the first that still
// doesn't open, leaving it for a later key. A packet that fails for another reason is removed like
// a good one, as waiting wouldn't help it.
void QuicConnection::ReplayUndecryptablePackets() {
    if (encryption_level_ == ENCRYPTION_NONE) return;
    while (connected_ && !undecryptable_packets_.empty()) {
        if (!codec_.ParsePacket(undecryptable_packets_.front()) && codec_.error() == QUIC_DECRYPTION_FAILURE) break;
        ++counters_.packets_processed;
        undecryptable_packets_.pop_front();
    }
    if (encryption_level_ != ENCRYPTION_FORWARD_SECURE) return;
    for (size_t i = 0; debug_visitor_ && i < undecryptable_packets_.size(); ++i) debug_visitor_->OnUndecryptablePacket();
    undecryptable_packets_.clear();  // no more keys will come
}

// Packets that can be rebuilt

void QuicConnection::OnFecProtectedPayload(std::string_view payload) {
    if (QuicFecRecoveryGroup* group = FecGroupForLastPacket()) {
        group->RecordPacket(last_decrypted_packet_level_, last_header_.packet_sequence_number, payload);
    }
}

void QuicConnection::OnFecData(const FecDataRecord& fec) {
    if (QuicFecRecoveryGroup* group = FecGroupForLastPacket()) {
        group->RecordFec(last_decrypted_packet_level_, last_header_.packet_sequence_number, fec);
    }
}

// Finds or creates the group named by the last header; 0 means that the packet belongs to none.
// With groups 10 and 20 held, a packet of group 30 evicts 10, whereas one of group 5 gets null,
// being older than both. The pointer holds until the group is erased.
QuicFecRecoveryGroup* QuicConnection::FecGroupForLastPacket() {
    const QuicSequenceNumber number = last_header_.fec_group;
    if (number == 0) return nullptr;
    if (!fec_groups_.contains(number) && fec_groups_.size() >= kMaxFecGroups) {
        if (number < fec_groups_.begin()->first) return nullptr;
        fec_groups_.erase(fec_groups_.begin());
    }
    return &fec_groups_[number];
}

// Rebuilds a lost packet once its group holds enough, and parses it as if it had arrived. The
// header takes its lengths from the last packet.
void QuicConnection::TryReviveFecPacket() {
    QuicFecRecoveryGroup* const group = FecGroupForLastPacket();
    if (!group || !connected_ || !group->CanRevive()) return;
    PacketHeaderRecord header;
    header.public_header.connection_id = connection_id_;
    header.public_header.connection_id_length = last_header_.public_header.connection_id_length;
    header.public_header.sequence_number_length = last_header_.public_header.sequence_number_length;
    // A copy, because the group is erased before the payload is parsed. Its encryption level is
    // read before that too.
    const std::string payload(group->Revive(&header));
    last_decrypted_packet_level_ = group->effective_encryption_level();
    // Erased before parsing, so the group can't be revived a second time.
    fec_groups_.erase(last_header_.fec_group);
    last_packet_decrypted_ = last_packet_revived_ = true;  // all that it was made of was
    if (debug_visitor_) debug_visitor_->OnRevivedPacket(header, payload);
    ++counters_.packets_revived;
    codec_.ParseRevivedPacket(header, payload);
}

// The group of the packet in hand is spared, since TryReviveFecPacket still has to look at it.
void QuicConnection::DropFecGroupsBefore(QuicSequenceNumber number) {
    std::erase_if(fec_groups_,
                  [&](const auto& entry) { return entry.first != last_header_.fec_group && entry.second.ProtectsPacketsBefore(number); });
}

}  // namespace net
