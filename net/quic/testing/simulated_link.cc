/*
 * Carries packets from a connection to a receiver with the losses, limits and delays set in
 * conditions. LinkWriter passes a packet to Send or reports itself blocked for 3 milliseconds;
 * Send drops the packet or posts its delivery on the world's loop.
 */
#include "net/quic/testing/simulated_link.h"

namespace net {

class SimulatedLink::LinkWriter : public QuicPacketWriter {
public:
    LinkWriter(SimulatedLink* link, QuicConnection* connection) : link_(link), connection_(connection) {}

    QuicWriteResult WritePacket(std::string_view packet, const IPAndPort&, const IPAndPort&) override {
        if (link_->conditions.blocking > 0 && RandDouble() < link_->conditions.blocking) {
            // When blocked data counts as buffered, the packet still travels and must not be
            // written again; otherwise it goes nowhere and the caller has to keep it.
            if (IsWriteBlockedDataBuffered()) link_->Send(packet);
            is_blocked_ = true;
            link_->world_->loop.PostDelayedTask(weak_.GetWeakPtr().Bind([this] {
                // Cleared first, so that writes from OnCanWrite find the writer open.
                is_blocked_ = false;
                connection_->OnCanWrite();
            }),
                                                std::chrono::milliseconds(3));
            return {QuicWriteResult::kBlocked, ERR_IO_PENDING};
        }
        // A packet that Send drops is still reported as written, so the sender learns nothing of
        // the loss here.
        link_->Send(packet);
        return {QuicWriteResult::kOk, int(packet.size())};
    }
    bool IsWriteBlockedDataBuffered() const override { return link_->conditions.buffers_blocked_data; }
    bool IsWriteBlocked() const override { return is_blocked_; }
    void SetWritable() override { is_blocked_ = false; }

private:
    SimulatedLink* const link_;
    QuicConnection* const connection_;
    bool is_blocked_ = false;
    WeakPtrMaker<LinkWriter> weak_{this};
};

QuicPacketWriterFactory SimulatedLink::Writer() {
    return [this](QuicConnection* connection) { return std::make_shared<LinkWriter>(this, connection); };
}

void SimulatedLink::Send(std::string_view packet) {
    ++packets_sent;
    if ((drops && drops(packet)) || RandDouble() < conditions.loss) return;
    const QuicTime now = world_->clock.PreciseTime();
    if (conditions.bits_per_second > 0) {
        line_free_at_ = std::max(line_free_at_, now);
        const QuicTimeDelta waiting = line_free_at_ - now;
        // Turns the wait into queued bytes: at 8000000 bits per second, 1000 microseconds are 1000
        // bytes. A packet that finds more than queue_bytes ahead of it is dropped and takes up no
        // time on the line.
        if (waiting.InMicroseconds() * conditions.bits_per_second / 8000000 > int64_t(conditions.queue_bytes)) return;
        line_free_at_ = line_free_at_ + Duration::Microseconds(int64_t(packet.size()) * 8000000 / conditions.bits_per_second);
    }
    for (int copies = RandDouble() < conditions.duplication ? 2 : 1; copies > 0; --copies) {
        // Each copy draws its own jitter, so packets can overtake one another.
        const QuicTimeDelta delay =
            std::max(line_free_at_ - now, QuicTimeDelta()) + conditions.delay + ScaleSpan(conditions.jitter, RandDouble());
        world_->loop.PostDelayedTask(
            [this, bytes = std::string(packet)] {
                bytes_delivered += bytes.size();
                if (receive_) receive_(SealedPacket(bytes));
            },
            delay);
    }
}

}  // namespace net
