#pragma once
#include <deque>
#include <functional>

#include "platform/dispatch/process.h"

namespace dulm::watch {

/// The watch's end of the packet layer, written from what travels on the wire: numbered packets, at most 20 of them
/// unacknowledged, sent again after two seconds or when the phone asks; payloads come out in order. Lives on one queue.
class PacketLink : public NSObject {
public:
    std::function<void(const Data& packet)> transmit;  // may lose it
    std::function<void(const Data& payload)> deliver;
    std::function<void()> hasRoom;
    std::function<void()> gaveUp;  // the phone has not answered ten times

    explicit PacketLink(QueueRef queue) : queue_(std::move(queue)) {}
    bool send(const Data& payload);  // false when the window is full
    void receive(const Data& packet);
    void close();

private:
    void acknowledged(uint8_t id, bool everythingUpToIt);
    void arm();
    void repeat();

    const QueueRef queue_;
    std::deque<Data> underway_;
    uint8_t oldest_ = 0;       // id of the first underway
    uint8_t awaited_ = 0;      // id of the phone's next packet
    bool complained_ = false;  // about the present gap
    int silences_ = 0;
    std::shared_ptr<Timer> timer_;
};

}  // namespace dulm::watch
