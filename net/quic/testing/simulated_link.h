#pragma once
#include "net/quic/connection/quic_connection.h"
#include "net/runtime/message_loop/message_loop.h"
#include "platform/dispatch/testing/world.h"

namespace net {

/// A simulated world whose main thread is the network thread, with what connections need.
struct QuicWorld : dulm::SimulatedWorld {
    explicit QuicWorld(int seed = 0) : dulm::SimulatedWorld(seed) { loop.Attach(); }

    MessageLoop loop;
    const QuicClock clock;
    const QuicConnectionHelper helper{loop.task_runner(), &clock, &DefaultRandomSource::Get()};
};

/// One way of the line between two connections. The world's seed decides what is lost, late or doubled.
class SimulatedLink {
public:
    struct Conditions {
        QuicTimeDelta delay = std::chrono::milliseconds(50);
        QuicTimeDelta jitter;  // up to so much more: packets overtake each other
        double loss = 0, duplication = 0;
        int64_t bits_per_second = 0;      // 0: no limit
        size_t queue_bytes = 128 * 1024;  // what waits for the line; more is lost
        double blocking = 0;              // how often the writer can't write for a moment
        bool buffers_blocked_data = false;
    };
    using Receive = std::function<void(const SealedPacket& packet)>;

    SimulatedLink(QuicWorld* world, Conditions conditions) : conditions(conditions), world_(world) {}
    void set_receiver(Receive receive) { receive_ = std::move(receive); }
    QuicPacketWriterFactory Writer();

    Conditions conditions;  // may change on the way
    size_t packets_sent = 0, bytes_delivered = 0;
    std::function<bool(std::string_view packet)> drops;  // sees every packet

private:
    class LinkWriter;
    void Send(std::string_view packet);

    QuicWorld* const world_;
    Receive receive_;
    QuicTime line_free_at_;
};

}  // namespace net
