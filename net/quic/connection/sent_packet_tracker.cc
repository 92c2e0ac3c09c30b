/*
 * Follows each sent packet through a ledger until an ack, a suspected loss or a timer settles its
 * fate. Sending enters the packet in the ledger and asks the congestion algorithm whether it
 * counts as in flight. An ack updates the round-trip time, marks packets as arrived or missing,
 * runs loss detection and then reports the outcome to the congestion algorithm. Whatever has to go
 * out again waits in a queue until a packet is sent in its place. The timer feeds the same queue,
 * and grants a few packets that may leave regardless of the congestion window.
 */
#include "net/quic/connection/sent_packet_tracker.h"

#include "net/quic/congestion/paced_congestion_sender.h"
#include "net/runtime/logging.h"

namespace net {
namespace {

using namespace std::chrono_literals;

constexpr size_t kInitialWindowSecure = 32, kInitialWindowInsecure = 20;  // packets
constexpr int64_t kMinInitialRttUs = 10000, kMaxInitialRttUs = 15000000;
constexpr uint32_t kMinSocketReceiveBuffer = 16384;
constexpr float kUsableReceiveBuffer = 0.95f;
constexpr size_t kMaxEmulatedConnections = 5;

constexpr QuicTimeDelta kPacingAlarmGranularity = 1ms;
constexpr uint32_t kInitialUnpacedBurst = 10;

constexpr QuicTimeDelta kMinHandshakeTimeout = 10ms, kMinTailLossProbeTimeout = 10ms;
constexpr QuicTimeDelta kDefaultRetransmissionTime = 500ms, kMinRetransmissionTime = 200ms, kMaxRetransmissionTime = 60s;
// The first cap merely keeps the shift small: 200 ms doubled ten times is already 204.8 s, far
// beyond the 60 s limit. Handshake delays have no such limit, so there the cap of twenty doublings
// is what bounds them.
constexpr uint64_t kMaxRetransmissionDoublings = 10, kMaxHandshakeDoublings = 20;
constexpr size_t kMaxRetransmissionsOnTimeout = 2;

QuicTimeDelta WholeMilliseconds(QuicTimeDelta span) { return std::chrono::milliseconds(span.InMilliseconds()); }

}  // namespace

// The send algorithm gets a pointer to rtt_stats_ and the value of initial_congestion_window_, so
// both have to stay declared before it in the class: members are initialized in the order of
// declaration.
QuicSentPacketTracker::QuicSentPacketTracker(Perspective perspective, const QuicClock* clock, QuicConnectionCounters* counters,
                                             CongestionControlType congestion_type, LossDetectionType loss_type, bool is_secure)
    : perspective_(perspective),
      clock_(clock),
      counters_(counters),
      initial_congestion_window_(is_secure ? kInitialWindowSecure : kInitialWindowInsecure),
      send_algorithm_(CreateSendAlgorithm(clock, &rtt_stats_, congestion_type, counters, initial_congestion_window_)),
      loss_algorithm_(CreateLossAlgorithm(loss_type)) {}

// Configuration

void QuicSentPacketTracker::SetInitialRtt(int64_t us) {
    // The value may come from the peer or from a cache, so it is held between 10 ms and 15 s: 2000
    // us becomes 10000.
    rtt_stats_.SetInitialRtt(Duration::Microseconds(std::clamp(us, kMinInitialRttUs, kMaxInitialRttUs)));
}

// The order matters. The send algorithm may be replaced first, then it is wrapped for pacing, and
// only then do the other options reach it. Settings made earlier would be lost with the replaced
// object.
void QuicSentPacketTracker::SetFromConfig(const QuicConfig& config) {
    const QuicFixedUint32& initial_rtt = config.initial_round_trip_time_us;
    // A received value takes precedence over the one this side sends, and zero counts as no value
    // in both cases.
    if (initial_rtt.HasReceivedValue() && initial_rtt.GetReceivedValue() > 0) {
        SetInitialRtt(initial_rtt.GetReceivedValue());
    } else if (initial_rtt.HasSendValue() && initial_rtt.GetSendValue() > 0) {
        SetInitialRtt(initial_rtt.GetSendValue());
    }
    if (sending_change_observer_) sending_change_observer_->OnRttChange();

    const bool has_options = config.connection_options.HasReceivedValue();
    if (has_options) SelectSendAlgorithm(config.connection_options.GetReceivedValue());
    EnablePacing();
    const auto has_client_sent = [&](QuicTag option) { return config.HasClientSentConnectionOption(option, perspective_); };
    if (has_client_sent("1CON"_tag)) send_algorithm_->SetEmulatedConnections(1);
    if (has_client_sent("NCON"_tag)) emulates_open_streams_ = true;
    if (has_client_sent("NTLP"_tag)) max_tail_loss_probes_ = 0;
    if (has_client_sent("NRTO"_tag)) uses_new_rto_ = true;
    if (has_options && ContainsTag(config.connection_options.GetReceivedValue(), "TIME"_tag)) loss_algorithm_ = CreateLossAlgorithm(kTime);
    if (config.socket_receive_buffer.HasReceivedValue()) {
        // A peer that names 10000 bytes is treated as if it had 16384, which gives a largest
        // window of 15564 bytes after the 0.95 share.
        const uint32_t buffer = std::max(kMinSocketReceiveBuffer, config.socket_receive_buffer.GetReceivedValue());
        send_algorithm_->SetMaxCongestionWindow(size_t(float(buffer) * kUsableReceiveBuffer));
    }
    send_algorithm_->SetFromConfig(config, perspective_);
    NotifyCongestionWindowChange();
}

void QuicSentPacketTracker::SelectSendAlgorithm(const QuicTagVector& options) {
    const bool reno = ContainsTag(options, "RENO"_tag), bytes = ContainsTag(options, "BYTE"_tag);
    if (!reno && !bytes) return;
    // Both tags give Reno in bytes, BYTE alone gives Cubic in bytes, and RENO alone gives Reno in
    // packets. With neither tag the present algorithm stays.
    const CongestionControlType type = !reno ? kCubicBytes : bytes ? kRenoBytes : kReno;
    send_algorithm_ = CreateSendAlgorithm(clock_, &rtt_stats_, type, counters_, initial_congestion_window_);
    // The new algorithm has no pacing wrapper yet; without this reset EnablePacing would return
    // early and leave it unpaced.
    is_pacing_ = false;
}

void QuicSentPacketTracker::EnablePacing() {
    // The exchange yields the former value, so a second configuration that keeps its algorithm
    // doesn't put one pacer inside another.
    if (std::exchange(is_pacing_, true)) return;
    send_algorithm_ = std::make_unique<PacedCongestionSender>(std::move(send_algorithm_), kPacingAlarmGranularity, kInitialUnpacedBurst);
}

void QuicSentPacketTracker::ResumeNetworkParameters(const CachedNetworkState& state, bool max_bandwidth_resumption) {
    if (state.min_rtt_ms > 0) SetInitialRtt(int64_t(state.min_rtt_ms) * 1000);
    send_algorithm_->ResumeConnectionState(state, max_bandwidth_resumption);
}

void QuicSentPacketTracker::SetOpenStreamCount(size_t count) {
    // No open stream still counts as one connection, and twelve streams count as five. Without the
    // NCON option the count has no effect.
    if (emulates_open_streams_) send_algorithm_->SetEmulatedConnections(int(std::clamp<size_t>(count, 1, kMaxEmulatedConnections)));
}

void QuicSentPacketTracker::NotifyCongestionWindowChange() {
    if (sending_change_observer_) sending_change_observer_->OnCongestionWindowChange();
}

// Sending

bool QuicSentPacketTracker::OnPacketSent(BuiltPacket* packet, QuicSequenceNumber old_number, QuicTime sent_time, size_t bytes,
                                         TransmissionType type, bool has_retransmittable_data) {
    // A repeated packet gets a new number, so the queue entry and the notifiers filed under the
    // old number have to be dealt with before the new packet is recorded.
    const QuicSequenceNumber number = packet->sequence_number;
    if (old_number != 0) {
        pending_retransmissions_.EraseKey(old_number);
        notifier_registry_.OnPacketRetransmitted(old_number, number, bytes);
    }
    // Any packet uses up one grant of the timer, whether it repeats old data or carries new data.
    if (pending_timer_transmission_count_ > 0) --pending_timer_transmission_count_;
    // The algorithm is asked before the ledger adds the packet, so the bytes in flight don't
    // include it yet, and its answer is what the ledger stores.
    const bool in_flight = send_algorithm_->OnPacketSent(sent_time, packets_.bytes_in_flight(), number, bytes,
                                                         has_retransmittable_data || packet->is_fec_packet);
    packets_.AddSentPacket(packet, old_number, type, sent_time, bytes, in_flight);
    ForgetTimerTransmissions();
    return in_flight;
}

void QuicSentPacketTracker::ForgetTimerTransmissions() {
    if (pending_retransmissions_.empty()) pending_timer_transmission_count_ = 0;
}

QuicTimeDelta QuicSentPacketTracker::TimeUntilSend(QuicTime now, bool has_retransmittable_data) {
    // Packets granted by the timer must get out even when the window is full, since the acks that
    // would open it may never come.
    if (pending_timer_transmission_count_ > 0) return {};
    return send_algorithm_->TimeUntilSend(now, packets_.bytes_in_flight(), has_retransmittable_data);
}

size_t QuicSentPacketTracker::EstimateMaxPacketsInFlight(size_t max_packet_length) const {
    return max_packet_length == 0 ? 0 : send_algorithm_->GetCongestionWindow() / max_packet_length;
}

// Acks

void QuicSentPacketTracker::OnIncomingAck(const AckFrameRecord& ack, QuicTime receive_time) {
    // With 10 as the largest observed and 7 and 9 missing, the peer awaits 7; with none missing it
    // awaits 11.
    least_packet_awaited_by_peer_ = ack.missing_packets.empty() ? ack.largest_observed + 1 : *ack.missing_packets.begin();
    // Taken before anything leaves the flight, because the congestion event is to be told how much
    // was under way when the ack came in.
    const size_t bytes_in_flight = packets_.bytes_in_flight();
    const bool rtt_updated = MaybeUpdateRtt(ack, receive_time);
    packets_.IncreaseLargestObserved(ack.largest_observed);
    HandleAckForSentPackets(ack);
    InvokeLossDetection(receive_time);
    if (consecutive_rto_count_ > 0 && !uses_new_rto_) packets_lost_.clear();  // the time-out has told of them
    MaybeInvokeCongestionEvent(rtt_updated, bytes_in_flight);
    packets_.RemoveObsoletePackets();
    sustained_bandwidth_recorder_.RecordEstimate(send_algorithm_->InRecovery(), send_algorithm_->InSlowStart(),
                                                 send_algorithm_->BandwidthEstimate(), receive_time, clock_->WallNow(),
                                                 rtt_stats_.smoothed_rtt());
    if (ack.truncated) packets_.ClearAllPreviousRetransmissions();
    // Has to come after the check above that clears the lost packets, because it resets the
    // time-out count which that check reads.
    if (rtt_updated) AfterRttUpdate(ack.largest_observed);
    ForgetTimerTransmissions();
}

bool QuicSentPacketTracker::MaybeUpdateRtt(const AckFrameRecord& ack, QuicTime receive_time) {
    // Only the largest observed packet gives a sample, and only while it is unacked, so repeating
    // an ack doesn't measure the same packet again with a longer time.
    if (!packets_.IsUnacked(ack.largest_observed)) return false;
    const QuicTime sent_time = packets_.GetTransmissionRecord(ack.largest_observed).sent_time;
    if (sent_time.IsNull()) {
        LogRecord(kLogError) << "Acked packet has zero sent time, largest_observed:" << ack.largest_observed;
        return false;
    }
    // For a packet sent at 100 ms and acked at 180 ms, with 20 ms spent at the peer, the 80 ms and
    // the 20 ms are handed over separately.
    rtt_stats_.UpdateRtt(receive_time - sent_time, ack.delta_time_largest_observed);
    if (sending_change_observer_) sending_change_observer_->OnRttChange();
    return true;
}

void QuicSentPacketTracker::HandleAckForSentPackets(const AckFrameRecord& ack) {
    // A notifier's delegate may send more meanwhile.
    for (QuicSequenceNumber number = packets_.GetLeastUnacked(); number <= ack.largest_observed; ++number) {
        if (!packets_.Holds(number)) continue;
        const TransmissionRecord& packet = packets_.GetTransmissionRecord(number);
        if (ack.missing_packets.contains(number)) {
            // If 10 is the largest observed, a missing 7 is nacked with 3. The lower bound of 1
            // matters when the largest observed packet is itself listed as missing, where the
            // difference would be 0.
            if (packet.in_flight) packets_.NackPacket(number, std::max<uint64_t>(1, ack.largest_observed - number));
            continue;
        }
        // Must be noted before MarkPacketHandled, which takes the packet out of flight. Packets
        // that had left the flight earlier aren't reported as acked again.
        if (packet.in_flight) packets_acked_.push_back({number, packet.bytes_sent});
        MarkPacketHandled(number, ack.delta_time_largest_observed);
    }
    for (const QuicSequenceNumber number : ack.revived_packets) MarkPacketRevived(number, ack.delta_time_largest_observed);
}

// One content can travel under several numbers. If 5 went out again as 9 and then as 12, an ack of
// 9 settles the content: a queued repeat of 12 is cancelled, and 12 is counted as sent needlessly.
void QuicSentPacketTracker::MarkPacketHandled(QuicSequenceNumber number, QuicTimeDelta delta_largest_observed) {
    const auto transmissions = packets_.GetTransmissionRecord(number).all_transmissions;
    const QuicSequenceNumber newest = transmissions ? transmissions->back() : number;
    pending_retransmissions_.EraseKey(newest);
    if (newest != number) {
        RecordSpuriousRetransmissions(*transmissions, number);
        const TransmissionRecord& newest_packet = packets_.GetTransmissionRecord(newest);
        // A newer handshake copy leaves the flight at once and so no longer keeps the alarm going.
        // Other newer copies stay in flight until an ack or loss detection settles them.
        if (newest_packet.retransmittable_frames && newest_packet.retransmittable_frames->HasCryptoHandshake()) {
            packets_.RemoveFromInFlight(newest);
        }
    }
    packets_.RemoveFromInFlight(number);
    packets_.RemoveRetransmittability(number);
    // OnPacketSent reports each repeat to the registry with its old and new number, so the newest
    // number is the one to notify under.
    notifier_registry_.OnPacketAcked(newest, delta_largest_observed);
}

void QuicSentPacketTracker::RecordSpuriousRetransmissions(const std::vector<QuicSequenceNumber>& transmissions, QuicSequenceNumber acked) {
    for (const QuicSequenceNumber number : transmissions) {
        // Only copies sent after the acked one were needless; earlier ones had not been acked when
        // the content was repeated.
        if (number <= acked) continue;
        const TransmissionRecord& packet = packets_.GetTransmissionRecord(number);
        counters_->bytes_spuriously_retransmitted += packet.bytes_sent;
        ++counters_->packets_spuriously_retransmitted;
    }
}

// A revived packet was lost but its content was recovered, so nothing is sent again and the
// notifiers hear of an ack. It isn't added to the acked packets. If loss detection later reports
// it, it holds no frames any more and is counted as lost without being queued.
void QuicSentPacketTracker::MarkPacketRevived(QuicSequenceNumber number, QuicTimeDelta delta_largest_observed) {
    if (!packets_.IsUnacked(number)) return;
    const auto transmissions = packets_.GetTransmissionRecord(number).all_transmissions;
    const QuicSequenceNumber newest = transmissions ? transmissions->back() : number;
    pending_retransmissions_.EraseKey(newest);
    packets_.RemoveRetransmittability(number);  // it stays in flight: the window has to learn of the loss
    notifier_registry_.OnPacketAcked(newest, delta_largest_observed);
}

void QuicSentPacketTracker::AfterRttUpdate(QuicSequenceNumber largest_observed) {
    if (consecutive_rto_count_ > 0) {
        // If 20 was the largest number sent at the first time-out, the border is 21. An ack that
        // reaches only 18 is for a packet from before the time-out, so the wait was too short; one
        // that reaches 21 shows that something sent afterwards was needed to get an answer.
        if (largest_observed < first_rto_transmission_) {
            rtt_stats_.ExpireSmoothedMetrics();  // the packet was only late
        } else if (!uses_new_rto_) {
            send_algorithm_->OnRetransmissionTimeout(true);
        }
    }
    consecutive_rto_count_ = consecutive_tlp_count_ = consecutive_crypto_retransmission_count_ = 0;
}

void QuicSentPacketTracker::InvokeLossDetection(QuicTime now) {
    for (const QuicSequenceNumber number : loss_algorithm_->DetectLostPackets(packets_, now, packets_.largest_observed(), rtt_stats_)) {
        ++counters_->packets_lost;
        packets_lost_.push_back({number, packets_.GetTransmissionRecord(number).bytes_sent});
        // Both branches take the packet out of flight, the first one inside MarkForRetransmission.
        if (packets_.HasRetransmittableFrames(number)) {
            MarkForRetransmission(number, LOSS_RETRANSMISSION);
        } else {
            packets_.RemoveFromInFlight(number);
        }
    }
}

void QuicSentPacketTracker::MaybeInvokeCongestionEvent(bool rtt_updated, size_t bytes_in_flight) {
    // An ack that brings neither a sample nor a change in any packet leaves the congestion
    // algorithm alone.
    if (!rtt_updated && packets_acked_.empty() && packets_lost_.empty()) return;
    send_algorithm_->OnCongestionEvent(rtt_updated, bytes_in_flight, packets_acked_, packets_lost_);
    packets_acked_.clear();
    packets_lost_.clear();
    NotifyCongestionWindowChange();
}

// Sending again

template <class Use>
void QuicSentPacketTracker::ForEachRetransmittablePacket(Use use) {
    for (QuicSequenceNumber number = packets_.GetLeastUnacked(); packets_.Holds(number); ++number) {
        const TransmissionRecord& packet = packets_.GetTransmissionRecord(number);
        if (packet.retransmittable_frames) use(number, packet);
    }
}

void QuicSentPacketTracker::MarkForRetransmission(QuicSequenceNumber number, TransmissionType type) {
    // After a time-out, whether the packet is lost is still open: loss detection will tell.
    if (type != RTO_RETRANSMISSION && type != TLP_RETRANSMISSION) packets_.RemoveFromInFlight(number);
    // The packet must hold frames for as long as it is queued, since NextPendingRetransmission
    // dereferences them. Code that strips frames therefore has to drop the queue entry too.
    pending_retransmissions_.Insert(number, type);
}

std::optional<QuicSentPacketTracker::PendingRetransmission> QuicSentPacketTracker::NextPendingRetransmission() const {
    if (pending_retransmissions_.empty()) return std::nullopt;
    auto next = pending_retransmissions_.begin();
    if (packets_.HasPendingCryptoPackets()) {
        const auto crypto = std::find_if(pending_retransmissions_.begin(), pending_retransmissions_.end(), [this](const auto& entry) {
            return packets_.GetTransmissionRecord(entry.first).retransmittable_frames->HasCryptoHandshake();
        });
        if (crypto != pending_retransmissions_.end()) next = crypto;
    }
    const TransmissionRecord& packet = packets_.GetTransmissionRecord(next->first);
    // The frames are lent by reference from the ledger, so the result has to be used before the
    // packet is acked, cancelled or sent again.
    return PendingRetransmission{next->first, next->second, *packet.retransmittable_frames, packet.sequence_number_length};
}

void QuicSentPacketTracker::RetransmitUnackedPackets(TransmissionType type) {
    for (QuicSequenceNumber number = packets_.GetLeastUnacked(); packets_.Holds(number); ++number) {
        const TransmissionRecord& packet = packets_.GetTransmissionRecord(number);
        const RetransmittableFrameSet* const frames = packet.retransmittable_frames.get();
        // With ALL_UNACKED_RETRANSMISSION every packet with frames is queued; other types pick
        // just those sent at ENCRYPTION_INITIAL. FEC packets without frames aren't repeated but
        // leave the flight, so they don't take up the window.
        if (frames && (type == ALL_UNACKED_RETRANSMISSION || frames->encryption_level == ENCRYPTION_INITIAL)) {
            MarkForRetransmission(number, type);
        } else if (packet.is_fec_packet) {
            packets_.RemoveFromInFlight(number);
        }
    }
}

void QuicSentPacketTracker::NeuterUnencryptedPackets() {
    ForEachRetransmittablePacket([&](QuicSequenceNumber number, const TransmissionRecord& packet) {
        if (packet.retransmittable_frames->encryption_level != ENCRYPTION_NONE) return;
        // The queue entry goes together with the frames, or the queue would point to a packet with
        // nothing to send.
        pending_retransmissions_.EraseKey(number);
        packets_.RemoveFromInFlight(number);
        packets_.RemoveRetransmittability(number);
    });
    ForgetTimerTransmissions();
}

void QuicSentPacketTracker::CancelRetransmissionsForStream(QuicStreamId stream_id) {
    // The ledger strips the stream's frames first; then the loop drops entries whose packets have
    // nothing left. A packet that also carries frames of another stream stays queued.
    packets_.CancelRetransmissionsForStream(stream_id);
    for (auto entry = pending_retransmissions_.begin(); entry != pending_retransmissions_.end();) {
        entry = packets_.HasRetransmittableFrames(entry->first) ? std::next(entry) : pending_retransmissions_.EraseAt(entry);
    }
    ForgetTimerTransmissions();
}

// The alarm

QuicSentPacketTracker::RetransmissionMode QuicSentPacketTracker::GetRetransmissionMode() const {
    if (!handshake_confirmed_ && packets_.HasPendingCryptoPackets()) return HANDSHAKE_MODE;
    if (!loss_algorithm_->GetLossTimeout().IsNull()) return LOSS_MODE;
    const bool may_probe = consecutive_tlp_count_ < max_tail_loss_probes_ && packets_.HasUnackedRetransmittableFrames();
    return may_probe ? TLP_MODE : RTO_MODE;
}

QuicTime QuicSentPacketTracker::GetRetransmissionTime() const {
    // While granted packets are still unsent there is no alarm, so a second time-out can't pile up
    // on the first.
    if (!packets_.HasInFlightPackets() || pending_timer_transmission_count_ > 0) return {};
    switch (GetRetransmissionMode()) {
        case HANDSHAKE_MODE:
            return clock_->ApproximateTime() + CryptoRetransmissionDelay();
        case LOSS_MODE:
            return loss_algorithm_->GetLossTimeout();
        case TLP_MODE:
            // The last packet may have been sent longer ago than the delay, and the alarm mustn't
            // lie in the past.
            return std::max(clock_->ApproximateTime(), packets_.GetLastPacketSentTime() + TailLossProbeDelay());
        case RTO_MODE:
            return packets_.GetLastPacketSentTime() + std::max(RetransmissionDelay(), TailLossProbeDelay());
    }
    return {};
}

QuicTimeDelta QuicSentPacketTracker::CryptoRetransmissionDelay() const {
    const QuicTimeDelta delay = std::max(kMinHandshakeTimeout, WholeMilliseconds(ScaleSpan(rtt_stats_.SmoothedOrInitialRtt(), 1.5)));
    // A round trip of 100 ms gives 150 ms, then 300 and 600 after one and two repeats.
    return delay * (int64_t(1) << std::min(consecutive_crypto_retransmission_count_, kMaxHandshakeDoublings));
}

QuicTimeDelta QuicSentPacketTracker::TailLossProbeDelay() const {
    const QuicTimeDelta rtt = rtt_stats_.SmoothedOrInitialRtt();
    if (packets_.HasMultipleInFlightPackets()) return std::max(kMinTailLossProbeTimeout, WholeMilliseconds(2 * rtt));
    // At a round trip of 100 ms a lone packet waits 250 ms, where several would wait 200. From 200
    // ms on, twice the round trip is the larger value.
    return std::max(2 * rtt, ScaleSpan(rtt, 1.5) + kMinRetransmissionTime / 2);  // the peer may wait with its ack
}

QuicTimeDelta QuicSentPacketTracker::RetransmissionDelay() const {
    QuicTimeDelta delay = send_algorithm_->RetransmissionDelay();
    // Zero means that the algorithm has no delay to offer yet. The 500 ms used instead double with
    // each time-out in a row and reach the 60 s limit after seven, where they would be 64 s.
    delay = delay == QuicTimeDelta() ? kDefaultRetransmissionTime : std::max(delay, kMinRetransmissionTime);
    return std::min(delay * (int64_t(1) << std::min(consecutive_rto_count_, kMaxRetransmissionDoublings)), kMaxRetransmissionTime);
}

void QuicSentPacketTracker::OnRetransmissionTimeout() {
    switch (GetRetransmissionMode()) {
        case HANDSHAKE_MODE:
            ++counters_->crypto_retransmissions;
            RetransmitCryptoPackets();
            return;
        case LOSS_MODE: {
            ++counters_->loss_timeouts;
            const size_t bytes_in_flight = packets_.bytes_in_flight();
            InvokeLossDetection(clock_->PreciseTime());
            MaybeInvokeCongestionEvent(false, bytes_in_flight);
            return;
        }
        case TLP_MODE:
            ++counters_->tail_loss_probes;
            ++consecutive_tlp_count_;
            // Only a grant is given here. The probe itself is either the next packet sent or one
            // queued by MaybeRetransmitTailLossProbe.
            pending_timer_transmission_count_ = 1;
            return;
        case RTO_MODE:
            ++counters_->retransmission_timeouts;
            RetransmitRtoPackets();
            return;
    }
}

void QuicSentPacketTracker::RetransmitCryptoPackets() {
    ++consecutive_crypto_retransmission_count_;
    ForEachRetransmittablePacket([&](QuicSequenceNumber number, const TransmissionRecord& packet) {
        if (!packet.in_flight || !packet.retransmittable_frames->HasCryptoHandshake()) return;
        MarkForRetransmission(number, HANDSHAKE_RETRANSMISSION);
        // Each queued handshake packet brings its own grant, so the whole set can go out past a
        // full window.
        ++pending_timer_transmission_count_;
    });
}

bool QuicSentPacketTracker::MaybeRetransmitTailLossProbe() {
    if (pending_timer_transmission_count_ == 0) return false;
    for (QuicSequenceNumber number = packets_.GetLeastUnacked(); packets_.Holds(number); ++number) {
        const TransmissionRecord& packet = packets_.GetTransmissionRecord(number);
        // The walk starts at the least unacked number, so the probe repeats the oldest packet that
        // is in flight and has frames.
        if (!packet.in_flight || !packet.retransmittable_frames) continue;
        MarkForRetransmission(number, TLP_RETRANSMISSION);
        return true;
    }
    return false;
}

void QuicSentPacketTracker::RetransmitRtoPackets() {
    if (pending_timer_transmission_count_ > 0) {
        LogRecord(kLogError) << "Retransmissions already queued:" << pending_timer_transmission_count_;
    }
    for (QuicSequenceNumber number = packets_.GetLeastUnacked(); packets_.Holds(number); ++number) {
        const TransmissionRecord& packet = packets_.GetTransmissionRecord(number);
        if (packet.retransmittable_frames) {
            // The walk goes on after two packets are queued, because later packets without frames
            // still have to leave the flight.
            if (pending_timer_transmission_count_ >= kMaxRetransmissionsOnTimeout) continue;
            MarkForRetransmission(number, RTO_RETRANSMISSION);
            ++pending_timer_transmission_count_;
        } else if (packet.in_flight && !packet.all_transmissions) {
            packets_.RemoveFromInFlight(number);  // nobody would ever tell of it
        }
    }
    if (pending_timer_transmission_count_ == 0) return;
    // Set only at the first time-out of a run, so that AfterRttUpdate compares with the state
    // before any of its repeats.
    if (consecutive_rto_count_ == 0) first_rto_transmission_ = packets_.largest_sent_packet() + 1;
    ++consecutive_rto_count_;
}

}  // namespace net
