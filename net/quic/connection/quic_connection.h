#pragma once
#include <deque>
#include <list>
#include <map>

#include "net/quic/connection/frame_bundler.h"
#include "net/quic/connection/quic_alarm.h"
#include "net/quic/connection/quic_connection_visitor.h"
#include "net/quic/connection/quic_packet_writer.h"
#include "net/quic/connection/received_packet_tracker.h"
#include "net/quic/connection/sent_entropy_tracker.h"
#include "net/quic/connection/sent_packet_tracker.h"
#include "net/quic/wire/quic_packet_codec.h"

namespace net {

/// One end of a QUIC connection, client or server. Takes datagrams in and hands what they hold to its visitor; takes data and control
/// frames and sees that they arrive, or closes with a reason. Lives on the network thread.
///
///     datagram → codec → received-packet tracker → visitor        quic_connection_input.cc
///     visitor → frame bundler → codec → writer                    quic_connection_output.cc
///                    ↑ what was lost      ↓ what was sent
///                    sent-packet tracker
///     alarms and closing                                          quic_connection.cc
///
/// Any call to the visitor may lead back here or close the connection: whoever has called looks at `connected` again.
class QuicConnection : private QuicPacketCodecVisitor, private QuicFrameBundlerDelegate, private SendingChangeObserver {
public:
    QuicConnection(QuicConnectionId connection_id, const IPAndPort& peer_address, const QuicConnectionHelper* helper,
                   const QuicPacketWriterFactory& writer_factory, Perspective perspective, bool is_secure,
                   QuicVersionList supported_versions);
    ~QuicConnection() override;

    void set_visitor(QuicConnectionVisitor* visitor) { visitor_ = visitor; }  // before the first datagram
    // These may be null.
    void set_debug_visitor(QuicConnectionDebugVisitor* visitor) { debug_visitor_ = visitor; }
    void set_frame_added_observer(FrameAddedObserver* observer) { bundler_.set_observer(observer); }

    /// Once when the connection starts, and again when both ends have agreed.
    void SetFromConfig(const QuicConfig& config);
    void ResumeNetworkParameters(const CachedNetworkState& state, bool max_bandwidth_resumption);
    void SetMaxPacketLength(size_t length) { bundler_.SetMaxPacketLength(length, false); }
    size_t MaxPacketLength() const { return bundler_.max_packet_length(); }
    void SetOpenStreamCount(size_t count) { sent_packets_.SetOpenStreamCount(count); }

    void ProcessUdpPacket(const IPAndPort& self_address, const IPAndPort& peer_address, const SealedPacket& packet);

    // Sending. What can't go now is kept, but for stream data, of which only the consumed part is taken.
    QuicConsumeResult SendStreamData(QuicStreamId stream_id, std::string_view data, uint64_t offset, bool fin, FecProtection fec_protection,
                                     std::shared_ptr<AckNotifierDelegate> delegate = nullptr);
    void SendRstStream(QuicStreamId stream_id, QuicRstStreamErrorCode error, uint64_t bytes_written);
    void SendWindowUpdate(QuicStreamId stream_id, uint64_t byte_offset);
    void SendBlocked(QuicStreamId stream_id);
    void SendGoAway(QuicErrorCode error, QuicStreamId last_good_stream_id, const std::string& reason);
    void SendPing();
    bool CanSendStreamData();

    // For the writer.
    void OnCanWrite();
    void OnWriteError() { CloseConnection(QUIC_PACKET_WRITE_ERROR, false); }

    // The handshake's.
    void InstallEncrypter(EncryptionLevel level, std::unique_ptr<QuicEncrypter> encrypter);
    void SetDefaultEncryptionLevel(EncryptionLevel level);
    void InstallAlternativeDecrypter(EncryptionLevel level, std::unique_ptr<QuicDecrypter> decrypter, bool latch_once_used) {
        codec_.InstallAlternativeDecrypter(level, std::move(decrypter), latch_once_used);
    }
    const QuicDecrypter* AlternativeDecrypter() const { return codec_.AlternativeDecrypter(); }
    void OnHandshakeConfirmed();
    void RetransmitUnacked(TransmissionType type);
    void DropUnencryptedPackets();  // the peer no longer reads them

    // Tells the peer why, unless it is only silence.
    void SendConnectionClose(QuicErrorCode error) { CloseWithErrorDetails(error, {}); }
    void CloseWithErrorDetails(QuicErrorCode error, const std::string& details);
    void SendConnectionClosePacket(QuicErrorCode error, const std::string& details);
    /// Without a word.
    void CloseConnection(QuicErrorCode error, bool from_peer) override;

    bool connected() const { return connected_; }
    const QuicConnectionCounters& GetCounters();
    QuicConnectionId connection_id() const { return connection_id_; }
    Perspective perspective() const { return codec_.perspective(); }
    QuicVersion version() const { return codec_.version(); }
    const QuicVersionList& supported_versions() const { return codec_.supported_versions(); }
    const QuicVersionList& server_supported_versions() const { return server_supported_versions_; }  // if it didn't take ours
    const IPAndPort& self_address() const { return self_address_; }
    const IPAndPort& peer_address() const { return peer_address_; }
    EncryptionLevel encryption_level() const { return encryption_level_; }  // of what is sent
    const QuicClock* clock() const { return clock_; }
    RandomSource* random_generator() const { return random_generator_; }
    const QuicSentPacketTracker& sent_packet_tracker() const { return sent_packets_; }

private:
    friend class PacketBundlingScope;

    /// A packet that couldn't be written yet.
    struct QueuedPacket {
        BuiltPacket built;
        EncryptionLevel encryption_level;
        TransmissionType transmission_type;
        QuicSequenceNumber old_number;  // of the packet that it repeats; 0 for new data
    };
    /// What the current packet held, until all of it was read.
    struct ReceivedFrames {
        std::vector<StreamFrameRecord> stream;
        std::vector<AckFrameRecord> ack;
        std::vector<StopWaitingFrameRecord> stop_waiting;
        std::vector<RstStreamFrameRecord> rst_stream;
        std::vector<GoAwayFrameRecord> goaway;
        std::vector<WindowUpdateFrameRecord> window_update;
        std::vector<BlockedFrameRecord> blocked;
        std::vector<PingFrameRecord> ping;
        std::vector<ConnectionCloseFrameRecord> connection_close;
    };
    enum VersionNegotiationState { kStartNegotiation, kNegotiationInProgress, kNegotiatedVersion };

    // Receiving.
    void OnCodecError(QuicPacketCodec* codec) override;
    void OnPacketStart() override;
    void OnPublicResetPacket(const PublicResetRecord& packet) override;
    void OnVersionNegotiationPacket(const PublicHeaderRecord& packet) override;
    void OnRevivedPacket() override {}
    bool OnProtocolVersionMismatch(QuicVersion version) override;
    bool OnPublicHeaderParsed(const PublicHeaderRecord& header) override;
    bool OnHeaderParsed(const PacketHeaderRecord&) override { return true; }
    void OnPacketDecrypted(EncryptionLevel level) override;
    bool OnPacketHeader(const PacketHeaderRecord& header) override;
    bool OnStreamFrame(const StreamFrameRecord& frame) override;
    bool OnAckFrame(const AckFrameRecord& frame) override;
    bool OnStopWaitingFrame(const StopWaitingFrameRecord& frame) override;
    bool OnPingFrame(const PingFrameRecord& frame) override;
    bool OnRstStreamFrame(const RstStreamFrameRecord& frame) override;
    bool OnConnectionCloseFrame(const ConnectionCloseFrameRecord& frame) override;
    bool OnGoAwayFrame(const GoAwayFrameRecord& frame) override;
    bool OnWindowUpdateFrame(const WindowUpdateFrameRecord& frame) override;
    bool OnBlockedFrame(const BlockedFrameRecord& frame) override;
    void OnFecProtectedPayload(std::string_view payload) override;
    void OnFecData(const FecDataRecord& fec) override;
    void OnPacketComplete() override;

    template <class Frame>
    bool GatherFrame(const Frame& frame, void (QuicConnectionDebugVisitor::*tell)(const Frame&), std::vector<Frame>* frames);
    void NoteAddressChanges(const IPAndPort& self_address, const IPAndPort& peer_address);
    bool AcceptValidatedPacket();
    bool SettleVersion(const PacketHeaderRecord& header);
    void AnnounceVersion();
    bool ChooseCommonVersion(const QuicVersionList& offered);
    bool IsAckFrameValid(const AckFrameRecord& frame);
    void DeliverFrames();
    void ApplyAckFrame(const AckFrameRecord& frame);
    void KeepUndecryptablePacket(const SealedPacket& packet);
    void ReplayUndecryptablePackets();
    QuicFecRecoveryGroup* FecGroupForLastPacket();
    void TryReviveFecPacket();
    void DropFecGroupsBefore(QuicSequenceNumber number);
    bool LastPacketNeedsAck() const;
    void ScheduleAck();
    void UpdateStopWaitingCount();
    void CheckOutstandingPacketLimits();

    // Sending.
    bool MaySendPacket(bool has_retransmittable_data, bool is_handshake) override;
    void FillAckFrame(AckFrameRecord* frame) override;
    void FillStopWaitingFrame(StopWaitingFrameRecord* frame) override;
    void OnPacketSerialized(BuiltPacket packet) override;
    void OnFecGroupReset() override { fec_alarm_->Cancel(); }
    void OnCongestionWindowChange() override;
    void OnRttChange() override;

    void SendControlFrame(QuicFrame frame);
    void SendAckNow();
    void RespondToPacket();
    void WriteIfUnblocked();
    bool CanSendNow(bool has_retransmittable_data);
    void SendOrQueue(QueuedPacket packet);
    void FlushQueuedPackets();
    bool WritePacket(QueuedPacket* packet);
    bool IsPacketObsolete(const QueuedPacket& packet) const;
    void RecordSentPacket(QueuedPacket* packet, QuicTime sent_time);
    void SendPendingRetransmissions();
    void SendVersionList();
    void UseForwardSecureEncryption();
    size_t EstimateMaxPacketsInFlight() const { return sent_packets_.EstimateMaxPacketsInFlight(MaxPacketLength()); }
    void ProbeMtu();

    // Alarms.
    void SetTimeouts(QuicTimeDelta overall_timeout, QuicTimeDelta idle_timeout);
    QuicTime LastActivity() const { return std::max(time_of_last_received_packet_, time_of_first_unanswered_packet_); }
    void CheckTimeouts();
    void HandleRetransmissionTimeout();
    void ArmTimeoutAlarm();
    void ArmPingAlarm();
    void ArmRetransmissionAlarm();
    void ArmFecAlarm(QuicSequenceNumber number);
    void ArmMtuDiscoveryAlarm();
    const char* LogPrefix() const { return perspective() == Perspective::kServer ? "Server: " : "Client: "; }

    const QuicClock* const clock_;
    RandomSource* const random_generator_;
    const QuicConnectionId connection_id_;
    QuicConnectionCounters counters_;
    QuicPacketCodec codec_;
    QuicFrameBundler bundler_;
    QuicSentPacketTracker sent_packets_;
    QuicReceivedPacketTracker received_packets_{&counters_};
    QuicSentEntropyTracker sent_entropy_;
    QuicConnectionVisitor* visitor_ = nullptr;
    QuicConnectionDebugVisitor* debug_visitor_ = nullptr;
    bool connected_ = true;

    // The way to the peer. Only its port may change.
    IPAndPort self_address_, peer_address_;
    uint16_t migrating_peer_port_ = 0;
    bool peer_ip_changed_ = false, peer_port_changed_ = false, self_address_changed_ = false;

    VersionNegotiationState version_negotiation_state_ = kStartNegotiation;
    QuicVersionList server_supported_versions_;
    bool pending_version_negotiation_packet_ = false;

    EncryptionLevel encryption_level_ = ENCRYPTION_NONE;
    bool has_forward_secure_encrypter_ = false;
    QuicSequenceNumber first_required_forward_secure_packet_ = 0;  // by then the peer has the key

    // The packet being received.
    bool last_packet_decrypted_ = false, last_packet_revived_ = false;
    size_t last_packet_size_ = 0, largest_received_packet_size_ = 0;
    EncryptionLevel last_decrypted_packet_level_ = ENCRYPTION_NONE;
    PacketHeaderRecord last_header_;
    ReceivedFrames frames_;
    QuicSequenceNumber largest_seen_packet_with_ack_ = 0, largest_seen_packet_with_stop_waiting_ = 0;

    std::deque<SealedPacket> undecryptable_packets_;  // their key may still come
    size_t max_undecryptable_packets_ = 0;
    std::map<QuicSequenceNumber, QuicFecRecoveryGroup> fec_groups_;  // by their first packets

    bool ack_queued_ = false;
    int packets_received_since_last_ack_sent_ = 0;
    int stop_waiting_count_ = 0;  // acks in a row that still ask for what we have given up

    std::list<QueuedPacket> queued_packets_;  // in the order of their numbers
    QuicSequenceNumber number_of_last_sent_packet_ = 0;

    QuicTimeDelta idle_network_timeout_ = kInfiniteSpan, overall_connection_timeout_ = kInfiniteSpan;
    QuicTime time_of_last_received_packet_, time_of_first_unanswered_packet_;  // of those that ask for an ack
    bool silent_close_enabled_ = false;

    // Whether larger packets get through: three tries, each after twice as many packets.
    size_t mtu_discovery_target_ = 0;  // 0: don't try
    int mtu_probe_count_ = 0;
    QuicSequenceNumber packets_between_mtu_probes_ = 100, next_mtu_probe_at_ = 100;

    std::unique_ptr<QuicAlarm> ack_alarm_, retransmission_alarm_, send_alarm_, resume_writes_alarm_, timeout_alarm_, ping_alarm_,
        mtu_discovery_alarm_, fec_alarm_;
    std::shared_ptr<QuicPacketWriter> writer_;  // the last to come and the first to go
};

/// What is sent while it lives shares packets.
class PacketBundlingScope {
public:
    enum AckMode { kNoAck, kSendAck, kSendAckIfPending };
    PacketBundlingScope(QuicConnection* connection, AckMode ack_mode);
    ~PacketBundlingScope();
    PacketBundlingScope(const PacketBundlingScope&) = delete;

private:
    QuicConnection* const connection_;
    const bool already_in_batch_mode_;
};

}  // namespace net
