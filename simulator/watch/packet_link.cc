#include "simulator/watch/packet_link.h"

namespace dulm::watch {

constexpr size_t mostUnderway = 20;
constexpr int mostSilences = 10;
constexpr Duration patience = 2s;

bool PacketLink::send(const Data& payload) {
    if (underway_.size() >= mostUnderway) return false;
    std::string packet(3, '\0');
    packet[2] = char(oldest_ + underway_.size());
    underway_.emplace_back(packet + payload.string());
    transmit(underway_.back());
    if (underway_.size() == 1) arm();
    return true;
}

void PacketLink::receive(const Data& packet) {
    if (packet.size() < 2) return;
    const uint8_t flags = packet[0];
    if (flags & 2) acknowledged(packet[1], !(flags & 1));
    if (packet.size() < 3) return;

    const uint8_t id = packet[2];
    auto answer = [&](char kind, uint8_t which) { transmit(Data(std::string{kind, char(which)})); };
    if (id == awaited_) {
        ++awaited_;
        complained_ = false;
        answer(2, id);
        deliver(packet.subdata(3));
    } else if (uint8_t(awaited_ - id) <= mostUnderway) {
        answer(2, uint8_t(awaited_ - 1));  // had that one
    } else if (!std::exchange(complained_, true)) {
        answer(3, awaited_);
    }
}

void PacketLink::acknowledged(uint8_t id, bool everythingUpToIt) {
    const size_t place = uint8_t(id - oldest_);
    if (place >= underway_.size()) return;
    silences_ = 0;
    const size_t done = place + (everythingUpToIt ? 1 : 0);
    underway_.erase(underway_.begin(), underway_.begin() + long(done));
    oldest_ = uint8_t(oldest_ + done);
    if (!everythingUpToIt) repeat();
    arm();
    if (hasRoom) hasRoom();
}

void PacketLink::repeat() {
    for (auto& packet : std::deque<Data>(underway_)) transmit(packet);
}

void PacketLink::arm() {
    if (timer_) timer_->invalidate();
    timer_ = nullptr;
    if (underway_.empty()) return;
    timer_ = queue_->after(patience, weakly(this, [this] {
                               if (++silences_ == mostSilences) {
                                   close();
                                   return gaveUp();
                               }
                               repeat();
                               arm();
                           }));
}

void PacketLink::close() {
    if (timer_) timer_->invalidate();
    timer_ = nullptr;
    underway_.clear();
}

}  // namespace dulm::watch
