#pragma once
#include "net/base/ordered_containers.h"
#include "net/quic/congestion/loss_detection.h"
#include "net/quic/congestion/send_algorithm.h"
#include "net/quic/congestion/sustained_bandwidth_recorder.h"
#include "net/quic/connection/unacked_packet_ledger.h"

namespace net {

/// Told when what it allows or measures has changed.
class SendingChangeObserver {
public:
    virtual ~SendingChangeObserver() = default;
    virtual void OnCongestionWindowChange() = 0;
    virtual void OnRttChange() = 0;
};

/// Remembers what was sent until it has arrived. Tells what has to go out again and why, when to look after it without an ack, and how long
/// to wait before the next packet. What its alarm does when it rings:
///
///     the handshake isn't done     its packets go out again
///     a loss is suspected          decides whether they are lost
///     nothing came back            twice, one packet as a probe; then the first two packets, after longer and longer waits
class QuicSentPacketTracker {
public:
    QuicSentPacketTracker(Perspective perspective, const QuicClock* clock, QuicConnectionCounters* counters,
                          CongestionControlType congestion_type, LossDetectionType loss_type, bool is_secure);

    void set_sending_change_observer(SendingChangeObserver* observer) { sending_change_observer_ = observer; }

    void SetFromConfig(const QuicConfig& config);
    void ResumeNetworkParameters(const CachedNetworkState& state, bool max_bandwidth_resumption);
    void SetOpenStreamCount(size_t count);
    void SetHandshakeConfirmed() { handshake_confirmed_ = true; }

    void OnPacketSerialized(const BuiltPacket& packet) { notifier_registry_.OnPacketSerialized(packet); }
    /// Takes the packet's frames. An old number is that of the packet which it repeats. Tells whether it counts as in flight.
    bool OnPacketSent(BuiltPacket* packet, QuicSequenceNumber old_number, QuicTime sent_time, size_t bytes, TransmissionType type,
                      bool has_retransmittable_data);
    void OnIncomingAck(const AckFrameRecord& ack, QuicTime receive_time);

    void OnRetransmissionTimeout();
    bool MaybeRetransmitTailLossProbe();
    QuicTime GetRetransmissionTime() const;  // 0: no alarm

    struct PendingRetransmission {
        QuicSequenceNumber number;
        TransmissionType type;
        const RetransmittableFrameSet& frames;
        SequenceNumberLength sequence_number_length;
    };
    bool HasPendingRetransmissions() const { return !pending_retransmissions_.empty(); }
    /// The same one until it is sent. Packets of the handshake go first.
    std::optional<PendingRetransmission> NextPendingRetransmission() const;
    void RetransmitUnackedPackets(TransmissionType type);
    void NeuterUnencryptedPackets();  // the peer no longer reads them
    void CancelRetransmissionsForStream(QuicStreamId stream_id);

    QuicTimeDelta TimeUntilSend(QuicTime now, bool has_retransmittable_data);
    QuicTimeDelta DelayedAckTime() const { return std::chrono::milliseconds(25); }
    QuicBitRate BandwidthEstimate() const { return send_algorithm_->BandwidthEstimate(); }
    size_t EstimateMaxPacketsInFlight(size_t max_packet_length) const;
    const RttStats& GetRttStats() const { return rtt_stats_; }
    const SendAlgorithmInterface& send_algorithm() const { return *send_algorithm_; }
    const SustainedBandwidthRecorder& sustained_bandwidth_recorder() const { return sustained_bandwidth_recorder_; }

    bool IsUnacked(QuicSequenceNumber number) const { return packets_.IsUnacked(number); }
    bool HasRetransmittableFrames(QuicSequenceNumber number) const { return packets_.HasRetransmittableFrames(number); }
    bool HasUnackedPackets() const { return packets_.HasUnackedPackets(); }
    QuicSequenceNumber GetLeastUnacked() const { return packets_.GetLeastUnacked(); }
    QuicSequenceNumber largest_observed() const { return packets_.largest_observed(); }
    QuicSequenceNumber least_packet_awaited_by_peer() const { return least_packet_awaited_by_peer_; }
    // Since the last ack.
    uint64_t consecutive_rto_count() const { return consecutive_rto_count_; }
    uint64_t consecutive_tlp_count() const { return consecutive_tlp_count_; }

private:
    enum RetransmissionMode { HANDSHAKE_MODE, LOSS_MODE, TLP_MODE, RTO_MODE };
    RetransmissionMode GetRetransmissionMode() const;
    QuicTimeDelta CryptoRetransmissionDelay() const;
    QuicTimeDelta TailLossProbeDelay() const;
    QuicTimeDelta RetransmissionDelay() const;

    void SelectSendAlgorithm(const QuicTagVector& options);
    void EnablePacing();
    void SetInitialRtt(int64_t us);

    bool MaybeUpdateRtt(const AckFrameRecord& ack, QuicTime receive_time);
    void HandleAckForSentPackets(const AckFrameRecord& ack);
    void MarkPacketHandled(QuicSequenceNumber number, QuicTimeDelta delta_largest_observed);
    void MarkPacketRevived(QuicSequenceNumber number, QuicTimeDelta delta_largest_observed);
    void RecordSpuriousRetransmissions(const std::vector<QuicSequenceNumber>& transmissions, QuicSequenceNumber acked);
    void AfterRttUpdate(QuicSequenceNumber largest_observed);
    void InvokeLossDetection(QuicTime now);
    void MaybeInvokeCongestionEvent(bool rtt_updated, size_t bytes_in_flight);

    /// Calls `use(number, record)` for each packet that holds frames.
    template <class Use>
    void ForEachRetransmittablePacket(Use use);
    void MarkForRetransmission(QuicSequenceNumber number, TransmissionType type);
    void RetransmitCryptoPackets();
    void RetransmitRtoPackets();
    /// Once nothing waits to go out again: else no alarm would be set for what is still under way.
    void ForgetTimerTransmissions();
    void NotifyCongestionWindowChange();

    AckNotifierRegistry notifier_registry_;
    QuicUnackedPacketLedger packets_{&notifier_registry_};
    LinkedHashMap<QuicSequenceNumber, TransmissionType> pending_retransmissions_;

    const Perspective perspective_;
    const QuicClock* const clock_;
    QuicConnectionCounters* const counters_;
    SendingChangeObserver* sending_change_observer_ = nullptr;

    const size_t initial_congestion_window_;  // in packets
    RttStats rtt_stats_;
    std::unique_ptr<SendAlgorithmInterface> send_algorithm_;
    std::unique_ptr<LossDetectionInterface> loss_algorithm_;
    SustainedBandwidthRecorder sustained_bandwidth_recorder_;
    bool emulates_open_streams_ = false;  // to be as greedy as a connection for each
    bool is_pacing_ = false, uses_new_rto_ = false;

    QuicSequenceNumber least_packet_awaited_by_peer_ = 1;
    QuicSequenceNumber first_rto_transmission_ = 0;  // of the current run of time-outs
    uint64_t consecutive_rto_count_ = 0, consecutive_tlp_count_ = 0, consecutive_crypto_retransmission_count_ = 0;
    uint64_t pending_timer_transmission_count_ = 0;  // packets that may go whatever the window says
    uint64_t max_tail_loss_probes_ = 2;
    bool handshake_confirmed_ = false;

    AckedOrLostPackets packets_acked_, packets_lost_;  // by the current ack
};

}  // namespace net
