#pragma once
#include <map>
#include <set>

#include "net/quic/streams/quic_stream_base.h"
#include "net/quic/streams/write_blocked_list.h"

namespace net {

class QuicCryptoStreamBase;

/// What the handshake tells.
enum class CryptoHandshakeEvent { kEncryptionFirstEstablished = 0, kEncryptionReestablished = 1, kHandshakeConfirmed = 2 };

/// The streams of one connection, which it owns: brings them what they receive, lets them write in their turn, and looks after their ids
/// and the credit that they share. How streams begin is up to subclasses. Lives on the network thread.
///
///     id 1       the handshake
///     id 3       headers, see headers_stream.h
///     5, 7 …     opened by the client
///     2, 4 …     opened by the server
class QuicSession {
public:
    QuicSession(std::unique_ptr<QuicConnection> connection, const QuicConfig& config);
    virtual ~QuicSession();
    QuicSession(const QuicSession&) = delete;

    /// Once, before the first packet.
    virtual void Initialize();

    // From streams.
    QuicConsumeResult WriteData(QuicStreamId id, std::string_view data, uint64_t offset, bool fin, FecProtection fec_protection,
                                std::shared_ptr<AckNotifierDelegate> delegate);
    virtual void SendRstStream(QuicStreamId id, QuicRstStreamErrorCode error, uint64_t bytes_written);
    virtual void CloseStream(QuicStreamId id) { CloseStreamInner(id, false); }
    void MarkWriteBlocked(QuicStreamId id, uint32_t priority);
    void MarkStreamDraining(QuicStreamId id) { draining_streams_.insert(id); }

    // From the handshake.
    virtual void OnConfigNegotiated();
    virtual void OnCryptoHandshakeEvent(CryptoHandshakeEvent event);
    virtual void OnCryptoHandshakeMessageSent(const CryptoHandshakeMessage&) {}
    virtual void OnCryptoHandshakeMessageReceived(const CryptoHandshakeMessage&) {}
    bool IsEncryptionEstablished() const;
    bool IsCryptoHandshakeConfirmed() const;

    QuicConnection& connection() { return *connection_; }
    const QuicConnection& connection() const { return *connection_; }
    QuicConfig& config() { return config_; }
    const QuicConfig& config() const { return config_; }
    QuicFlowController& flow_controller() { return flow_controller_; }  // of all streams but the handshake's and the headers'
    QuicErrorCode error() const { return error_; }                      // with which the connection was closed
    bool goaway_received() const { return goaway_received_; }
    size_t max_open_streams() const { return max_open_streams_; }
    /// Those that the peer has passed over count, too.
    size_t GetNumOpenStreams() const { return dynamic_streams_.size() + implicitly_created_streams_.size() - draining_streams_.size(); }
    bool IsConnectionFlowControlBlocked() const { return flow_controller_.IsBlocked(); }
    bool IsStreamFlowControlBlocked() const;
    bool IsClosedStream(QuicStreamId id) const;

protected:
    using Streams = std::map<QuicStreamId, std::unique_ptr<QuicStreamBase>>;

    virtual const QuicCryptoStreamBase& GetCryptoStream() const = 0;
    /// Null: it isn't wanted.
    virtual std::unique_ptr<QuicStreamBase> CreateIncomingDataStream(QuicStreamId id) = 0;

    // From the connection.
    virtual void OnStreamFrames(const std::vector<StreamFrameRecord>& frames);
    virtual void OnConnectionClosed(QuicErrorCode error, bool from_peer);
    virtual void OnGoAway() { goaway_received_ = true; }

    void AddStaticStream(QuicStreamBase* stream) { static_streams_[stream->id()] = stream; }  // that the subclass owns
    QuicStreamBase& ActivateStream(std::unique_ptr<QuicStreamBase> stream);
    QuicStreamId GetNextStreamId() { return std::exchange(next_outgoing_stream_id_, next_outgoing_stream_id_ + 2); }
    void set_largest_peer_created_stream_id(QuicStreamId id) { largest_peer_created_stream_id_ = id; }
    QuicStreamBase* GetStream(QuicStreamId id);
    QuicStreamBase* GetDynamicStream(QuicStreamId id);  // one that the peer opens with this is made
    const Streams& dynamic_streams() const { return dynamic_streams_; }
    const char* LogPrefix() const { return connection_->perspective() == Perspective::kServer ? "Server: " : " Client: "; }

private:
    class ConnectionVisitor;
    void OnRstStream(const RstStreamFrameRecord& frame);
    void OnWindowUpdateFrames(const std::vector<WindowUpdateFrameRecord>& frames);
    void OnCanWrite();
    bool HasDataToWrite() const;
    void PostProcessAfterData();

    QuicStreamBase* GetIncomingDataStream(QuicStreamId id);
    bool IsOwnParity(QuicStreamId id) const { return id % 2 == next_outgoing_stream_id_ % 2; }
    void CloseStreamInner(QuicStreamId id, bool locally_reset);
    void UpdateFlowControlOnFinalReceivedByteOffset(QuicStreamId id, uint64_t final_offset);
    void ForEachStream(const std::function<void(QuicStreamBase&)>& use);
    bool IsWindowLargeEnough(uint32_t window, const char* whose);

    const std::unique_ptr<QuicConnection> connection_;
    const std::unique_ptr<ConnectionVisitor> visitor_;
    QuicConfig config_;
    size_t max_open_streams_;
    QuicErrorCode error_ = QUIC_NO_ERROR;
    bool goaway_received_ = false;

    std::map<QuicStreamId, QuicStreamBase*> static_streams_;
    Streams dynamic_streams_;
    std::vector<std::unique_ptr<QuicStreamBase>> closed_streams_;  // may still be in use until the packet is done
    std::map<QuicStreamId, uint64_t> locally_closed_streams_;      // how much of each had come; the peer will tell where it ends
    QuicStreamId next_outgoing_stream_id_;
    QuicStreamId largest_peer_created_stream_id_;
    std::set<QuicStreamId> implicitly_created_streams_;  // of the peer, passed over until now
    std::set<QuicStreamId> draining_streams_;            // over, but for what is still to be read or acknowledged

    QuicWriteBlockedList write_blocked_streams_;
    bool has_pending_handshake_ = false;
    QuicFlowController flow_controller_;
};

}  // namespace net
