#pragma once
#include <deque>

#include "net/quic/streams/flow_controller.h"
#include "net/quic/streams/stream_reassembler.h"

namespace net {

class QuicSession;

/// One stream of a session: puts received bytes in order for its subclass, and keeps what it is to write until it may. Belongs to the
/// session, which closes it once both directions have ended and destroys it after the packet that is being handled.
class QuicStreamBase {
public:
    QuicStreamBase(QuicStreamId id, QuicSession* session);
    virtual ~QuicStreamBase() = default;
    QuicStreamBase(const QuicStreamBase&) = delete;

    // For the subclass to fill in.
    virtual size_t ProcessRawData(std::string_view data) = 0;  // gives the number of bytes that it takes; the rest comes again
    virtual uint32_t EffectivePriority() const = 0;            // 0, the highest, to 7

    // From the session.
    virtual void OnStreamFrame(const StreamFrameRecord& frame);
    virtual void OnStreamReset(const RstStreamFrameRecord& frame);
    virtual void OnWindowUpdateFrame(const WindowUpdateFrameRecord& frame) { UpdateSendWindowOffset(frame.byte_offset); }
    virtual void OnCanWrite();
    virtual void OnConnectionClosed(QuicErrorCode error, bool from_peer);
    virtual void OnClose();
    void UpdateSendWindowOffset(uint64_t offset);

    // From the reassembler.
    virtual void OnFinRead();
    virtual void OnBytesTaken(uint64_t bytes) { AddBytesConsumed(bytes); }  // by ProcessRawData
    void AddBytesConsumed(uint64_t bytes);                                  // the peer may send as many again

    /// Takes all of it, though it may go later. The delegate, if any, is told when all has arrived.
    void WriteOrQueueData(std::string_view data, bool fin, std::shared_ptr<AckNotifierDelegate> delegate = nullptr);
    bool HasBufferedData() const { return !pending_writes_.empty(); }
    virtual void Reset(QuicRstStreamErrorCode error);
    virtual void CloseReadSide();
    void CloseWriteSide();
    void CloseConnection(QuicErrorCode error);
    void CloseConnectionWithDetails(QuicErrorCode error, const std::string& details);

    QuicStreamId id() const { return id_; }
    QuicVersion version() const;
    QuicFlowController& flow_controller() { return flow_controller_; }
    const QuicStreamReassembler& reassembler() const { return reassembler_; }
    uint64_t stream_bytes_read() const { return stream_bytes_read_; }
    uint64_t stream_bytes_written() const { return stream_bytes_written_; }
    QuicRstStreamErrorCode stream_error() const { return stream_error_; }
    QuicErrorCode connection_error() const { return connection_error_; }
    bool read_side_closed() const { return read_side_closed_; }
    bool write_side_closed() const { return write_side_closed_; }
    bool is_fin_read() const { return is_fin_read_; }  // nothing is missing
    bool HasFinalReceivedOffset() const { return fin_received_ || rst_received_; }
    void set_rst_sent() { rst_sent_ = true; }

protected:
    QuicSession* session() const { return session_; }
    QuicStreamReassembler& mutable_reassembler() { return reassembler_; }
    void SetFinSent();  // on another stream
    void LeaveConnectionFlowControl() { counts_toward_connection_ = false; }
    void set_fec_protection(FecProtection protection) { fec_protection_ = protection; }

private:
    class AckRelayDelegate;
    struct PendingWrite {
        std::string data;
        size_t offset = 0;  // so much of it is written
        std::shared_ptr<AckRelayDelegate> relay;
    };
    QuicConsumeResult WriteData(std::string_view data, bool fin, const std::shared_ptr<AckRelayDelegate>& relay);
    void MarkWriteBlocked();
    void MaybeSendBlocked();
    bool MaybeIncreaseHighestReceivedOffset(uint64_t offset);

    const QuicStreamId id_;
    QuicSession* const session_;
    std::deque<PendingWrite> pending_writes_;
    QuicStreamReassembler reassembler_{this};
    QuicFlowController flow_controller_;
    bool counts_toward_connection_ = true;  // in flow control
    FecProtection fec_protection_ = MAY_FEC_PROTECT;

    uint64_t stream_bytes_read_ = 0;  // with those that came twice
    uint64_t stream_bytes_written_ = 0;
    QuicRstStreamErrorCode stream_error_ = QUIC_STREAM_NO_ERROR;
    QuicErrorCode connection_error_ = QUIC_NO_ERROR;
    bool read_side_closed_ = false, write_side_closed_ = false;
    bool fin_buffered_ = false, fin_sent_ = false, fin_received_ = false, is_fin_read_ = false;
    bool rst_sent_ = false, rst_received_ = false;
};

}  // namespace net
