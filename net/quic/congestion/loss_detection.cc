#include "net/quic/congestion/loss_detection.h"

#include "net/runtime/logging.h"

namespace net {
namespace {

constexpr uint64_t kNacksBeforeLoss = 3;
constexpr QuicTimeDelta kMinLossDelay = std::chrono::milliseconds(5);
constexpr double kLossDelayInRtts = 1.25;

QuicTimeDelta LossDelay(QuicTimeDelta rtt) { return std::max(kMinLossDelay, ScaleSpan(rtt, kLossDelayInRtts)); }

/// Of the packets in flight up to the largest observed. `lost_time` tells from when on a packet counts as lost; QuicTime::Max() is never.
/// The first one whose time is still to come ends the search and sets the time-out.
template <class LostTime>
std::vector<QuicSequenceNumber> FindLostPackets(const QuicUnackedPacketLedger& packets, QuicSequenceNumber largest_observed, QuicTime now,
                                                QuicTime* loss_timeout, LostTime lost_time) {
    std::vector<QuicSequenceNumber> lost;
    *loss_timeout = {};
    for (QuicSequenceNumber number = packets.GetLeastUnacked(); number <= largest_observed && packets.Holds(number); ++number) {
        const TransmissionRecord& packet = packets.GetTransmissionRecord(number);
        if (!packet.in_flight) continue;
        if (packet.nack_count == 0 && !packet.sent_time.IsNull()) {
            LogRecord(kLogError) << "All packets less than largest observed should have been nacked. sequence_number:" << number
                                 << " largest_observed:" << largest_observed;
        }
        const QuicTime time = lost_time(packet);
        if (time.IsMax()) continue;
        if (now < time) {
            *loss_timeout = time;
            break;
        }
        lost.push_back(number);
    }
    return lost;
}

/// As TCP does: a packet is lost once three later ones have arrived.
class TcpLossAlgorithm : public LossDetectionInterface {
public:
    LossDetectionType GetLossDetectionType() const override { return kNack; }
    QuicTime GetLossTimeout() const override { return loss_timeout_; }

    std::vector<QuicSequenceNumber> DetectLostPackets(const QuicUnackedPacketLedger& packets, QuicTime now,
                                                      QuicSequenceNumber largest_observed, const RttStats& rtt) override {
        const QuicTimeDelta early_retransmit_delay = LossDelay(rtt.smoothed_rtt());
        return FindLostPackets(packets, largest_observed, now, &loss_timeout_, [&](const TransmissionRecord& packet) {
            if (packet.nack_count >= kNacksBeforeLoss) return QuicTime();
            if (packet.sent_time + rtt.smoothed_rtt() < packets.GetTransmissionRecord(largest_observed).sent_time) return QuicTime();
            // When nothing later is under way, three acks may never come.
            const bool is_early = packet.retransmittable_frames && largest_observed == packets.largest_sent_packet();
            return is_early ? packet.sent_time + early_retransmit_delay : QuicTime::Max();
        });
    }

private:
    QuicTime loss_timeout_;
};

/// A packet is lost a while after it should have arrived, however many later ones have.
class TimeLossAlgorithm : public LossDetectionInterface {
public:
    LossDetectionType GetLossDetectionType() const override { return kTime; }
    QuicTime GetLossTimeout() const override { return loss_timeout_; }

    std::vector<QuicSequenceNumber> DetectLostPackets(const QuicUnackedPacketLedger& packets, QuicTime now,
                                                      QuicSequenceNumber largest_observed, const RttStats& rtt) override {
        const QuicTimeDelta loss_delay = LossDelay(std::max(rtt.smoothed_rtt(), rtt.latest_rtt()));
        return FindLostPackets(packets, largest_observed, now, &loss_timeout_,
                               [&](const TransmissionRecord& packet) { return packet.sent_time + loss_delay; });
    }

private:
    QuicTime loss_timeout_;
};

}  // namespace

std::unique_ptr<LossDetectionInterface> CreateLossAlgorithm(LossDetectionType type) {
    switch (type) {
        case kNack:
            return std::make_unique<TcpLossAlgorithm>();
        case kTime:
            return std::make_unique<TimeLossAlgorithm>();
    }
    LogRecord(kLogError) << "Unknown loss detection algorithm:" << int(type);
    return nullptr;
}

}  // namespace net
