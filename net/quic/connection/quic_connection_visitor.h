#pragma once
#include "net/quic/congestion/send_algorithm.h"
#include "net/quic/protocol/quic_protocol.h"

namespace net {

/// Whoever has the streams of a connection. It may send, close streams or the connection in any of these calls, but not destroy the
/// connection.
class QuicConnectionVisitor {
public:
    virtual ~QuicConnectionVisitor() = default;

    // What a packet held. The data lives only for the call.
    virtual void OnStreamFrames(const std::vector<StreamFrameRecord>& frames) = 0;
    virtual void OnWindowUpdateFrames(const std::vector<WindowUpdateFrameRecord>& frames) = 0;
    virtual void OnBlockedFrames(const std::vector<BlockedFrameRecord>& frames) = 0;
    virtual void OnRstStream(const RstStreamFrameRecord& frame) = 0;
    virtual void OnGoAway(const GoAwayFrameRecord& frame) = 0;

    virtual void OnConnectionClosed(QuicErrorCode error, bool from_peer) = 0;  // once
    virtual void OnWriteBlocked() = 0;
    virtual void OnVersionNegotiated(QuicVersion version) = 0;
    virtual void OnCanWrite() = 0;
    virtual void OnCongestionWindowChange(QuicTime now) = 0;

    virtual bool HasDataToWrite() const = 0;
    virtual bool IsHandshakePending() const = 0;  // its data waits to be written
    virtual bool HasOpenDataStreams() const = 0;
};

/// Watches all that happens on a connection, for logs.
class QuicConnectionDebugVisitor {
public:
    virtual ~QuicConnectionDebugVisitor() = default;
    /// An old number is that of the packet which this one repeats.
    virtual void OnPacketSent(const BuiltPacket& /* packet */, QuicSequenceNumber /* old_number */, EncryptionLevel, TransmissionType,
                              QuicTime /* sent_time */) {}
    virtual void OnPacketReceived(const IPAndPort& /* self_address */, const IPAndPort& /* peer_address */, const SealedPacket&) {}
    virtual void OnIncorrectConnectionId(QuicConnectionId) {}
    virtual void OnUndecryptablePacket() {}
    virtual void OnDuplicatePacket(QuicSequenceNumber) {}
    virtual void OnProtocolVersionMismatch(QuicVersion) {}
    virtual void OnPacketHeader(const PacketHeaderRecord&) {}
    virtual void OnStreamFrame(const StreamFrameRecord&) {}
    virtual void OnAckFrame(const AckFrameRecord&) {}
    virtual void OnStopWaitingFrame(const StopWaitingFrameRecord&) {}
    virtual void OnPingFrame(const PingFrameRecord&) {}
    virtual void OnGoAwayFrame(const GoAwayFrameRecord&) {}
    virtual void OnRstStreamFrame(const RstStreamFrameRecord&) {}
    virtual void OnConnectionCloseFrame(const ConnectionCloseFrameRecord&) {}
    virtual void OnWindowUpdateFrame(const WindowUpdateFrameRecord&) {}
    virtual void OnBlockedFrame(const BlockedFrameRecord&) {}
    virtual void OnPublicResetPacket(const PublicResetRecord&) {}
    virtual void OnVersionNegotiationPacket(const PublicHeaderRecord&) {}
    virtual void OnRevivedPacket(const PacketHeaderRecord&, std::string_view /* payload */) {}
    virtual void OnConnectionClosed(QuicErrorCode, bool /* from_peer */) {}
    virtual void OnVersionNegotiated(QuicVersion) {}
    virtual void OnRttChanged(QuicTimeDelta) {}
    virtual void OnResumeConnectionState(const CachedNetworkState&) {}
};

}  // namespace net
