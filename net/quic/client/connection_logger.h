/*
 * Declares the observer that logs a QUIC connection and counts how its packets fare. Events arrive
 * through the overrides of two observer interfaces and through direct calls from the session. The
 * calls for a received packet have to come in order, size first, then header, then frames, because
 * the last_received_ fields carry facts from one to the next. The counters grow until the
 * destructor turns them into samples.
 */
#pragma once
#include <bitset>

#include "net/base/log/net_log.h"
#include "net/cert/cert_verify_result.h"
#include "net/quic/crypto/crypto_handshake_message.h"
#include "net/quic/streams/headers_session.h"

namespace net {

/// Writes all that happens on a connection to the event log, and counts for histograms how the network treats its packets. It records them
/// when it ends.
class QuicConnectionLogger : public QuicConnectionDebugVisitor, public FrameAddedObserver {
public:
    /// The session outlives it. The description of the network ends the names of some histograms.
    QuicConnectionLogger(QuicHeadersSession* session, std::string connection_description, BoundNetLog net_log)
        : session_(session), connection_description_(std::move(connection_description)), net_log_(std::move(net_log)) {}
    ~QuicConnectionLogger() override;

    void OnFrameAddedToPacket(const QuicFrame& frame) override;

    void OnPacketSent(const BuiltPacket& packet, QuicSequenceNumber old_number, EncryptionLevel level, TransmissionType type,
                      QuicTime sent_time) override;
    void OnPacketReceived(const IPAndPort& self_address, const IPAndPort& peer_address, const SealedPacket& packet) override;
    // This event and the next two are just counted and leave no entry in the event log.
    void OnIncorrectConnectionId(QuicConnectionId) override { ++incorrect_connection_ids_; }
    void OnUndecryptablePacket() override { ++undecryptable_packets_; }
    void OnDuplicatePacket(QuicSequenceNumber) override { ++duplicate_packets_; }
    void OnPacketHeader(const PacketHeaderRecord& header) override;
    void OnStreamFrame(const StreamFrameRecord& frame) override;
    void OnAckFrame(const AckFrameRecord& frame) override;
    void OnStopWaitingFrame(const StopWaitingFrameRecord& frame) override;
    void OnPingFrame(const PingFrameRecord& frame) override;
    void OnGoAwayFrame(const GoAwayFrameRecord& frame) override;
    void OnRstStreamFrame(const RstStreamFrameRecord& frame) override;
    void OnConnectionCloseFrame(const ConnectionCloseFrameRecord& frame) override;
    void OnWindowUpdateFrame(const WindowUpdateFrameRecord& frame) override;
    void OnBlockedFrame(const BlockedFrameRecord& frame) override;
    void OnPublicResetPacket(const PublicResetRecord& packet) override;
    void OnVersionNegotiationPacket(const PublicHeaderRecord& packet) override;
    void OnRevivedPacket(const PacketHeaderRecord& header, std::string_view payload) override;
    void OnConnectionClosed(QuicErrorCode error, bool from_peer) override;
    void OnVersionNegotiated(QuicVersion version) override;

    // From the session.
    void OnCryptoHandshakeMessageReceived(const CryptoHandshakeMessage& message);
    void OnCryptoHandshakeMessageSent(const CryptoHandshakeMessage& message);
    void OnCertificateVerified(const CertificateVerifyResult& result);
    // The counts are added to the sums, so a stream should be reported once, with its totals.
    void UpdateReceivedFrameCounts(QuicStreamId stream_id, uint32_t frames, uint32_t duplicates);
    // A fraction of 1, not a percentage.
    float ReceivedPacketLossRate() const;

private:
    // The limits of 151 in RecordLossHistograms are this plus one and must change with it.
    static constexpr size_t kTracedPackets = 150;  // from the first on

    void RecordGapsInAck(const std::set<QuicSequenceNumber>& missing);
    void RecordLossHistograms() const;

    QuicHeadersSession* const session_;
    const std::string connection_description_;
    const BoundNetLog net_log_;

    // Counts headers, while largest_received_number_ shows how many numbers were used.
    // ReceivedPacketLossRate takes the difference for lost.
    uint64_t packets_received_ = 0;
    // Zero until a packet has come. They part after a late packet: after 9 and 6 the last is 6 and
    // the largest 9.
    QuicSequenceNumber last_received_number_ = 0, largest_received_number_ = 0;
    size_t last_received_size_ = 0, previous_received_size_ = 0;
    QuicSequenceNumber largest_received_missing_ = 0;  // in an ack
    int out_of_order_packets_ = 0, out_of_order_large_packets_ = 0;
    int truncated_acks_sent_ = 0, truncated_acks_received_ = 0;
    uint32_t frames_received_ = 0, duplicate_frames_received_ = 0;  // of closed data streams
    uint32_t incorrect_connection_ids_ = 0, undecryptable_packets_ = 0, duplicate_packets_ = 0;
    uint32_t blocked_frames_received_ = 0, blocked_frames_sent_ = 0;
    // The extra bit lets a packet number be its own index, from 1 to 150.
    std::bitset<kTracedPackets + 1> received_packets_, received_acks_;  // by number; the latter held nothing but an ack

    // Ours as the server reports it, and ours as seen on arriving packets. Each is empty until one
    // is known.
    IPAndPort local_address_from_shlo_, local_address_from_self_;
};

}  // namespace net
