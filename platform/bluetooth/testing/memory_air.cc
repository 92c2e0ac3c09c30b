/*
 * Carries packets between radios of one process, with delay, loss, doubling and tampering that the
 * air's settings decide. A radio that scans or wants a device looks around at intervals, and those
 * looks make the connections; send then finds them by the names of both ends. What a radio has to
 * report waits in the untold of the role's ear until a job on the listener's queue takes it out.
 * The air's one lock guards this state; methods that hold it call others that take it, so it must
 * be recursive.
 */
#include "platform/bluetooth/testing/memory_air.h"

namespace dulm {

constexpr Duration lookInterval = 500ms;

std::shared_ptr<MemoryRadio> MemoryAir::radio(const std::string& identifier) {
    std::lock_guard guard(lock_);
    auto& radio = radios_[identifier];
    if (!radio) radio = make<MemoryRadio>(this, identifier);
    // The pointer owns the air and only points at the radio, so whoever holds a radio keeps the
    // whole air alive.
    return {strong(this), radio.get()};
}

MemoryAir::ConnectionRef MemoryAir::find(const std::string& peripheral, const std::string& central) {
    for (auto& one : connections_)
        if (one->peripheral == peripheral && one->central == central) return one;
    return nullptr;
}

void MemoryAir::end(const ConnectionRef& connection) {
    std::lock_guard guard(lock_);
    // Whoever ends a connection a second time finds it gone, so each side is told of the end once.
    if (!std::erase(connections_, connection)) return;
    auto tell = [&](const std::string& whom, BluetoothRadio::Role role, const std::string& other) {
        radios_[whom]->tell(
            role, [other](auto& ear) { ear.radioDidDisconnect(other); }, latency);
    };
    tell(connection->peripheral, BluetoothRadio::Peripheral, connection->central);
    tell(connection->central, BluetoothRadio::Central, connection->peripheral);
}

void MemoryAir::setReachable(const std::string& device, bool reachable) {
    std::lock_guard guard(lock_);
    if (reachable) return void(unreachable_.erase(device));
    unreachable_.insert(device);
    // A copy, because end erases from connections_ during the loop.
    const auto all = connections_;
    for (auto& one : all)
        if (one->peripheral == device || one->central == device) end(one);
}

void MemoryRadio::setListener(Role role, std::weak_ptr<BluetoothRadioListener> listener, QueueRef queue) {
    std::lock_guard guard(air_->lock_);
    ears_[role].listener = std::move(listener);
    ears_[role].queue = std::move(queue);
    // What nobody was there to hear goes to the new listener. An event may so have two jobs; the
    // first to run takes it, and the other finds nothing under its number.
    for (auto& [number, event] : ears_[role].untold) schedule(role, number, Duration(0));
}

void MemoryRadio::tell(Role role, Event event, Duration after) {
    std::lock_guard guard(air_->lock_);
    Ear& ear = ears_[role];
    ear.untold[++ear.events] = std::move(event);
    schedule(role, ear.events, after);
}

void MemoryRadio::schedule(Role role, uint64_t number, Duration after) {
    Ear& ear = ears_[role];
    const auto alive = ear.listener.lock();  // its queue may be gone with its process
    if (!alive) return;
    ear.queue->afterInOrder(after, weakly(this, [this, role, number, listener = ear.listener] {
                                const auto alive = listener.lock();
                                if (!alive) return;
                                Event event;
                                {
                                    std::lock_guard guard(air_->lock_);
                                    const auto found = ears_[role].untold.find(number);
                                    if (found == ears_[role].untold.end()) return;
                                    event = std::move(found->second);
                                    ears_[role].untold.erase(found);
                                }
                                event(*alive);
                            }));
}

void MemoryRadio::setPoweredOn(bool on) {
    if (poweredOn_.exchange(on) == on) return;
    air_->setReachable(identifier, on);
    std::lock_guard guard(air_->lock_);
    // A look that finds the power off ends the series, while scanning_ and wanted_ stay as they
    // were, so switching on has to start it again.
    if (on && !ears_[Central].listener.expired()) lookSoon();
    for (Role role : {Peripheral, Central})
        if (!ears_[role].listener.expired()) tell(role, [](auto& ear) { ear.radioDidChangePower(); });
}

void MemoryRadio::advertise(const RadioAdvertisement& advertisement) {
    std::lock_guard guard(air_->lock_);
    advertisement_ = advertisement;
}
void MemoryRadio::stopAdvertising() {
    std::lock_guard guard(air_->lock_);
    advertisement_.reset();
}

void MemoryRadio::scan(bool enabled) {
    std::lock_guard guard(air_->lock_);
    scanning_ = enabled;
    if (enabled) lookSoon();
}

void MemoryRadio::connect(const std::string& device) {
    std::lock_guard guard(air_->lock_);
    // Nothing is connected yet: the wish stays until a look finds the device advertising, or
    // disconnect withdraws it.
    wanted_.insert(device);
    lookSoon();
}

/// A program that has ended looks no more, though its queue may have promised to.
void MemoryRadio::lookSoon() {
    // looksOn_ names the queue of the look that is due, so a second call adds none, while a new
    // listener's queue gets its own.
    if (looksOn_.lock() != ears_[Central].queue) lookAfter(air_->latency);
}

void MemoryRadio::lookAfter(Duration delay) {
    looksOn_ = ears_[Central].queue;
    ears_[Central].queue->after(delay, weakly(this, [this, queue = looksOn_] {
                                    std::lock_guard guard(air_->lock_);
                                    // A look left on a former listener's queue no longer matches
                                    // and stops here, else two series would run side by side.
                                    if (queue.lock() == looksOn_.lock()) lookAround();
                                }));
}

void MemoryRadio::lookAround() {
    looksOn_.reset();
    if (!poweredOn_ || (!scanning_ && wanted_.empty()) || ears_[Central].listener.expired()) return;
    for (auto& [device, radio] : air_->radios_) {
        if (device == identifier || !radio->advertisement_ || !radio->poweredOn_ || air_->unreachable_.count(device) ||
            air_->unreachable_.count(identifier))
            continue;
        const std::string other = device;
        if (scanning_) {
            tell(Central, [other, advertisement = *radio->advertisement_](auto& ear) { ear.radioDidHear(other, advertisement); });
            if (!radio->ears_[Peripheral].listener.expired())
                radio->tell(
                    Peripheral, [](auto& ear) { ear.radioWasHeard(); }, air_->latency);
        }
        // A wish is good for one connection; after that ends, connect has to be called again.
        if (!wanted_.erase(device)) continue;
        auto connection = std::make_shared<MemoryAir::Connection>();
        connection->peripheral = device;
        connection->central = identifier;
        air_->connections_.push_back(connection);
        radio->tell(
            Peripheral, [me = identifier](auto& ear) { ear.radioDidConnect(me); }, air_->latency);
        tell(
            Central, [other](auto& ear) { ear.radioDidConnect(other); }, air_->latency);
    }
    lookAfter(lookInterval);
}

void MemoryRadio::disconnect(Role role, const std::string& device) {
    std::lock_guard guard(air_->lock_);
    wanted_.erase(device);
    if (auto connection = role == Central ? air_->find(device, identifier) : air_->find(identifier, device)) air_->end(connection);
}

bool MemoryRadio::send(Role role, const std::string& device, const Data& packet) {
    std::lock_guard guard(air_->lock_);
    const auto connection = role == Central ? air_->find(device, identifier) : air_->find(identifier, device);
    if (!connection) return true;  // lost, like every packet to somebody who has gone
    // Each direction has its own count of packets sent but not yet handed over. With a room of 2
    // the third is refused; once the first arrives, the count falls to 1 and radioHasRoom is told,
    // once for however many refusals. A receiver without a listener leaves its packets counted.
    if (connection->underway[role] >= air_->room) {
        connection->refused[role] = true;
        return false;
    }
    const uint8_t opcode = packet.empty() ? 0 : packet[0];
    const bool answered = opcode != att::Notification && opcode != att::WriteCommand;
    if (Process::currentIsKilled()) {  // a dead program says nothing, and who waits for its answer gives up
        if (answered) air_->end(connection);
        return true;
    }
    // Only notifications and write commands can be lost or doubled; other opcodes, and an empty
    // packet, are left alone.
    const auto fate = answered || !air_->fate ? MemoryAir::Arrives : air_->fate(packet);
    // The sender learns nothing of the loss: true means taken, not arrived.
    if (fate == MemoryAir::IsLost) return true;
    constexpr size_t header = 3;  // what goes where
    // Only the value of a write command is tampered with: the opcode and the two bytes of the
    // handle before it stay, so of a write of "one" tamper sees just "one".
    const Data arriving = opcode != att::WriteCommand || !air_->tamper || packet.size() < header
                              ? packet
                              : Data(packet.string().substr(0, header) + air_->tamper(packet.string().substr(header)));
    const Role other = role == Central ? Peripheral : Central;
    MemoryRadio& receiver = *air_->radios_[device];
    ++connection->underway[role];
    const auto arrive = [=, from = identifier, air = air_, me = weak(this)](BluetoothRadioListener& ear) {
        {
            std::lock_guard guard(air->lock_);
            --connection->underway[role];
            if (auto sender = std::exchange(connection->refused[role], false) ? me.lock() : nullptr)
                sender->tell(role, [device](auto& ear) { ear.radioHasRoom(device); });
            if (!air->find(connection->peripheral, connection->central)) return;  // cut meanwhile
        }
        for (int copies = fate == MemoryAir::ArrivesTwice ? 2 : 1; copies--;) ear.radioDidReceive(from, arriving);
    };
    receiver.tell(other, arrive, air_->latency);
    return true;
}

}  // namespace dulm
