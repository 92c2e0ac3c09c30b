/*
 * Gathers acks, control frames and stream data into packets and hands these to the delegate, which
 * also decides whether a packet may go. Acks and control frames wait here until SendQueuedFrames
 * moves them into the builder; stream data goes there directly from ConsumeData, after what was
 * waiting. SerializeAndSendPacket closes the builder's packet and gives it the notifiers gathered
 * for it. In batch mode a packet with room left stays open until a flush or FinishBatchOperations.
 * Redundancy packets go out between data packets, when the builder holds no frames.
 */
#include "net/quic/connection/frame_bundler.h"

#include "net/runtime/logging.h"

namespace net {

constexpr QuicTimeDelta kMinFecTimeout = std::chrono::milliseconds(5);

void QuicFrameBundler::SendQueuedFrames(bool flush, bool is_fec_timeout) {
    // The delegate is asked about the frame that comes next: acks and stop-waiting frames are
    // announced as not retransmittable, control frames as retransmittable. A flush doesn't ask.
    while (HasPendingFrames() && (flush || delegate_->MaySendPacket(!should_send_ack_ && !should_send_stop_waiting_, false))) {
        if (AddNextPendingFrame()) continue;
        // A frame that doesn't fit closes the packet and is tried again in an empty one. If it
        // fails there too it must be dropped, or this loop would never end.
        if (builder_.HasPendingFrames()) {
            SerializeAndSendPacket();
        } else {
            LogError("A frame is too large for any packet.");
            DropNextPendingFrame();
        }
    }
    if (builder_.HasPendingFrames() && (flush || !batch_mode_)) SerializeAndSendPacket();
    MaybeSendFecPacketAndCloseGroup(flush, is_fec_timeout);
}

bool QuicFrameBundler::AddFrame(QuicFrame frame, std::unique_ptr<char[]> buffer, bool needs_padding) {
    const bool is_added = needs_padding ? builder_.AddPaddedSavedFrame(std::move(frame), std::move(buffer))
                                        : builder_.AddSavedFrame(std::move(frame), std::move(buffer));
    // The observer gets the builder's copy, as frame has been moved from by now.
    if (is_added && observer_) observer_->OnFrameAddedToPacket(builder_.last_frame());
    return is_added;
}

bool QuicFrameBundler::AddNextPendingFrame() {
    if (should_send_ack_) {
        AckFrameRecord frame;
        delegate_->FillAckFrame(&frame);
        // An ack that doesn't fit stays wanted and is filled in afresh for the next packet. Once
        // it is in the builder, ack_queued_ keeps a second one out of the same packet.
        ack_queued_ = AddFrame(std::move(frame));
        should_send_ack_ = !ack_queued_;
        return ack_queued_;
    }
    if (should_send_stop_waiting_) {
        StopWaitingFrameRecord frame;
        delegate_->FillStopWaitingFrame(&frame);
        stop_waiting_queued_ = AddFrame(frame);
        should_send_stop_waiting_ = !stop_waiting_queued_;
        return stop_waiting_queued_;
    }
    if (!AddFrame(queued_control_frames_.back())) return false;
    queued_control_frames_.pop_back();
    return true;
}

void QuicFrameBundler::DropNextPendingFrame() {
    // Keeps the order of AddNextPendingFrame, so that the frame dropped is the one that just
    // failed. The || stops after the first flag that was set.
    if (std::exchange(should_send_ack_, false) || std::exchange(should_send_stop_waiting_, false)) return;
    queued_control_frames_.pop_back();
}

void QuicFrameBundler::SerializeAndSendPacket() {
    char buffer[kMaxPacketSize];
    BuiltPacket packet = builder_.SerializePacket(buffer, sizeof buffer);
    // The notifiers leave with this packet. Left here, they would also ride on the next one and
    // count it.
    packet.notifiers = std::exchange(pending_notifiers_, {});
    // If these stayed set, SetShouldSendAck would return early from now on and no further ack
    // would be asked for.
    ack_queued_ = stop_waiting_queued_ = false;
    delegate_->OnPacketSerialized(std::move(packet));
    MaybeSendFecPacketAndCloseGroup(false, false);
    if (builder_.CanSetMaxPacketLength()) builder_.SetMaxPacketLength(max_packet_length_);
}

void QuicFrameBundler::SetShouldSendAck(bool also_send_stop_waiting) {
    if (ack_queued_) return;
    if (also_send_stop_waiting && stop_waiting_queued_) {
        LogError("Should only ever be one pending stop waiting frame.");
        return;
    }
    should_send_ack_ = true;
    should_send_stop_waiting_ |= also_send_stop_waiting;
    SendQueuedFrames(false, false);
}

void QuicFrameBundler::AddControlFrame(QuicFrame frame) {
    queued_control_frames_.push_back(std::move(frame));
    SendQueuedFrames(false, false);
}

QuicConsumeResult QuicFrameBundler::ConsumeData(QuicStreamId stream_id, std::string_view data, uint64_t offset, bool fin,
                                                FecProtection fec_protection, std::shared_ptr<AckNotifierDelegate> delegate) {
    const bool is_handshake = stream_id == kCryptoStreamId;
    // Handshake data doesn't share a packet with other retransmittable frames: those already in
    // the builder are flushed out here, and the handshake itself is flushed after the loop.
    SendQueuedFrames(is_handshake && builder_.HasPendingRetransmittableFrames(), false);
    if (!builder_.HasRoomForStreamFrame(stream_id, offset) && builder_.HasPendingFrames()) SerializeAndSendPacket();
    if (fec_protection == MUST_FEC_PROTECT) MaybeStartFecProtection();
    if (data.empty() && !fin) {
        LogError("Attempt to consume empty data without FIN.");
        return {};
    }
    // One notifier serves all frames of this call, so the delegate hears once, after the last
    // packet that carries them.
    const auto notifier = delegate ? std::make_shared<AckNotifier>(std::move(delegate)) : nullptr;

    QuicConsumeResult result;
    // When the delegate says no, the loop ends early and the result tells how much was taken. The
    // caller has to offer the rest again.
    while (delegate_->MaySendPacket(true, is_handshake)) {
        StreamFrameRecord frame;
        std::unique_ptr<char[]> buffer;
        const size_t consumed =
            builder_.CreateStreamFrame(stream_id, data.substr(result.bytes_consumed), offset + result.bytes_consumed, fin, &frame, &buffer);
        if (!AddFrame(frame, std::move(buffer), is_handshake)) {
            LogError("Failed to add stream frame.");
            delegate_->CloseConnection(QUIC_INTERNAL_ERROR, false);
            return {};
        }
        if (notifier) pending_notifiers_.push_back(notifier);
        result.bytes_consumed += consumed;
        const bool is_done = result.bytes_consumed == data.size();
        // Reported just with the last byte. With empty data and fin set, the first turn already
        // gets here with 0 == 0.
        result.fin_consumed = fin && is_done;
        if (!batch_mode_ || !builder_.HasRoomForStreamFrame(stream_id, offset + result.bytes_consumed)) SerializeAndSendPacket();
        if (is_done) {
            // Ends the wish for protection, not the protection itself, which goes on until the
            // open group is closed. If the data was cut short, the wish stays for the rest.
            if (fec_protection == MUST_FEC_PROTECT) should_fec_protect_ = false;
            break;
        }
    }
    if (is_handshake) SendQueuedFrames(true, false);
    MaybeSendFecPacketAndCloseGroup(false, false);
    return result;
}

void QuicFrameBundler::FinishBatchOperations() {
    batch_mode_ = false;
    SendQueuedFrames(false, false);
}

void QuicFrameBundler::MaybeStartFecProtection() {
    should_fec_protect_ = true;
    if (builder_.IsFecProtected()) return;
    // Frames already in the builder would otherwise be in a packet that began without protection.
    SendQueuedFrames(true, false);  // protection begins with a packet
    builder_.StartFecProtectingPackets();
}

bool QuicFrameBundler::ShouldSendFecPacket(bool force) const {
    return builder_.IsFecProtected() && !builder_.HasPendingFrames() && builder_.ShouldSendFec(force);
}

void QuicFrameBundler::MaybeSendFecPacketAndCloseGroup(bool force, bool is_fec_timeout) {
    if (ShouldSendFecPacket(force)) {
        // Under this policy redundancy is sent on a time-out alone. A group that ends in another
        // way is given up, and the delegate is told.
        if (fec_send_policy_ == FecSendPolicy::kAlarmTrigger && !is_fec_timeout) {
            builder_.ResetFecGroup();
            delegate_->OnFecGroupReset();
        } else {
            char buffer[kMaxPacketSize];
            delegate_->OnPacketSerialized(builder_.SerializeFec(buffer, sizeof buffer));
        }
    }
    // Protection can't stop in the middle of a group, so this waits until none is open.
    if (!should_fec_protect_ && builder_.IsFecProtected() && !builder_.IsFecGroupOpen()) builder_.StopFecProtectingPackets();
}

void QuicFrameBundler::OnFecTimeout() {
    if (!ShouldSendFecPacket(true)) {
        LogError("No FEC packet to send on FEC timeout.");
        return;
    }
    SendQueuedFrames(true, true);
    MaybeSendFecPacketAndCloseGroup(true, true);
}

QuicTimeDelta QuicFrameBundler::GetFecTimeout(QuicSequenceNumber number) const {
    // Just the first packet of a group gets a finite time, so later ones don't put the alarm off.
    // A fec_timeout_ of 2 ms is raised to 5 ms.
    const bool begins_group = builder_.IsFecGroupOpen() && number == builder_.fec_group_number();
    return begins_group ? std::max(fec_timeout_, kMinFecTimeout) : kInfiniteSpan;
}

void QuicFrameBundler::SetMaxPacketLength(size_t length, bool force) {
    if (force && !builder_.CanSetMaxPacketLength()) {
        SendQueuedFrames(true, false);
        MaybeSendFecPacketAndCloseGroup(true, false);
    }
    // Set after the flush, because SerializeAndSendPacket hands this value to the builder: set
    // earlier, it could already apply to the frames being flushed.
    max_packet_length_ = length;
    // If the builder can't take the length now, it gets it after a later packet, in
    // SerializeAndSendPacket.
    if (builder_.CanSetMaxPacketLength()) builder_.SetMaxPacketLength(length);
}

void QuicFrameBundler::GenerateMtuDiscoveryPacket(size_t target_length, std::shared_ptr<AckNotifierDelegate> delegate) {
    const size_t current_length = max_packet_length_;
    // Forced, so that frames waiting in the builder go out at the old length and don't ride on a
    // probe that may be too large to arrive.
    SetMaxPacketLength(target_length, true);
    if (delegate) pending_notifiers_.push_back(std::make_shared<AckNotifier>(std::move(delegate)));
    if (AddFrame(MtuDiscoveryFrameRecord(), nullptr, true)) SerializeAndSendPacket();
    // Back to the old length, so that the packets after the probe don't use a size not yet known
    // to get through.
    SetMaxPacketLength(current_length, true);
}

}  // namespace net
