#pragma once
#include "net/quic/connection/ack_notifier.h"
#include "net/quic/connection/packet_builder.h"

namespace net {

/// How much of some data went into packets.
struct QuicConsumeResult {
    size_t bytes_consumed = 0;
    bool fin_consumed = false;
};

enum FecProtection { MUST_FEC_PROTECT = 0, MAY_FEC_PROTECT = 1 };
/// When a group's redundancy is sent: also as soon as the group is full, or only after a while without more data.
enum class FecSendPolicy { kAnyTrigger = 0, kAlarmTrigger = 1 };

class QuicFrameBundlerDelegate {
public:
    virtual ~QuicFrameBundlerDelegate() = default;
    virtual bool MaySendPacket(bool has_retransmittable_data, bool is_handshake) = 0;
    virtual void FillAckFrame(AckFrameRecord* frame) = 0;
    virtual void FillStopWaitingFrame(StopWaitingFrameRecord* frame) = 0;
    /// The packet's bytes live only for the call.
    virtual void OnPacketSerialized(BuiltPacket packet) = 0;
    virtual void CloseConnection(QuicErrorCode error, bool from_peer) = 0;
    virtual void OnFecGroupReset() = 0;  // it was given up without its redundancy
};

class FrameAddedObserver {
public:
    virtual ~FrameAddedObserver() = default;
    virtual void OnFrameAddedToPacket(const QuicFrame& frame) = 0;
};

/// Decides what goes into which packet. Whatever is handed to it leaves as soon as its delegate allows; in batch mode only full packets
/// leave, until the batch ends. Control frames leave in the reverse order. Data of the handshake always has packets of its own, at full
/// size.
class QuicFrameBundler {
public:
    QuicFrameBundler(QuicConnectionId connection_id, QuicPacketCodec* codec, RandomSource* random, QuicFrameBundlerDelegate* delegate)
        : delegate_(delegate), builder_(connection_id, codec, random) {}
    void set_observer(FrameAddedObserver* observer) { observer_ = observer; }

    /// Takes what may be sent now. The notifier's delegate is told once all of that has arrived.
    QuicConsumeResult ConsumeData(QuicStreamId stream_id, std::string_view data, uint64_t offset, bool fin, FecProtection fec_protection,
                                  std::shared_ptr<AckNotifierDelegate> delegate);
    void AddControlFrame(QuicFrame frame);
    void SetShouldSendAck(bool also_send_stop_waiting);

    void StartBatchOperations() { batch_mode_ = true; }
    void FinishBatchOperations();
    bool InBatchMode() const { return batch_mode_; }
    void FlushAllQueuedFrames() { SendQueuedFrames(true, false); }

    void OnFecTimeout();
    QuicTimeDelta GetFecTimeout(QuicSequenceNumber number) const;
    void OnRttChange(QuicTimeDelta rtt) { fec_timeout_ = rtt / 2; }
    void OnCongestionWindowChange(size_t packets_in_flight) { builder_.set_max_packets_per_fec_group(packets_in_flight / 2); }
    void set_fec_send_policy(FecSendPolicy policy) { fec_send_policy_ = policy; }

    /// Sends a packet of that size, to see whether it arrives.
    void GenerateMtuDiscoveryPacket(size_t target_length, std::shared_ptr<AckNotifierDelegate> delegate);
    /// From the next packet on. By force, what is under construction is sent first.
    void SetMaxPacketLength(size_t length, bool force);
    size_t max_packet_length() const { return max_packet_length_; }

    QuicPacketBuilder& builder() { return builder_; }  // for all that needs no bundling

private:
    bool HasPendingFrames() const { return should_send_ack_ || should_send_stop_waiting_ || !queued_control_frames_.empty(); }
    void SendQueuedFrames(bool flush, bool is_fec_timeout);
    bool AddNextPendingFrame();
    void DropNextPendingFrame();
    bool AddFrame(QuicFrame frame, std::unique_ptr<char[]> buffer = nullptr, bool needs_padding = false);
    void SerializeAndSendPacket();
    void MaybeStartFecProtection();
    bool ShouldSendFecPacket(bool force) const;
    void MaybeSendFecPacketAndCloseGroup(bool force, bool is_fec_timeout);

    QuicFrameBundlerDelegate* const delegate_;
    FrameAddedObserver* observer_ = nullptr;
    QuicPacketBuilder builder_;
    std::vector<QuicFrame> queued_control_frames_;
    bool batch_mode_ = false;
    size_t max_packet_length_ = kDefaultMaxPacketSize;  // what is wanted; the builder takes it between packets

    QuicTimeDelta fec_timeout_;
    bool should_fec_protect_ = false;
    FecSendPolicy fec_send_policy_ = FecSendPolicy::kAnyTrigger;

    bool should_send_ack_ = false, should_send_stop_waiting_ = false;
    bool ack_queued_ = false, stop_waiting_queued_ = false;        // in the packet under construction
    std::vector<std::shared_ptr<AckNotifier>> pending_notifiers_;  // for that packet
};

}  // namespace net
