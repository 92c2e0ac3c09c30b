#pragma once
#include "platform/bluetooth/att.h"
#include "platform/bluetooth/radio.h"

namespace dulm {

class MemoryRadio;

/// The air of a simulated world: whose radios hear each other, how late, and what goes wrong. Outlives the processes; make
/// one radio a device with `air->radio("phone")`, and `BluetoothRadio::setCurrent` it in each process that is that device.
class MemoryAir : public NSObject {
public:
    enum Fate { Arrives, IsLost, ArrivesTwice };

    Duration latency = 10ms;
    size_t room = 20;  // packets on their way on one connection, before a send is refused
    /// Decides over packets that nobody answers (notifications and writes without response); the others always arrive.
    std::function<Fate(const Data& packet)> fate;
    std::function<std::string(const std::string& value)> tamper;  // what a write without response carries in the end

    /// Whoever holds the radio keeps the air, so a world may let go of it before its processes have ended.
    std::shared_ptr<MemoryRadio> radio(const std::string& identifier);
    /// Out of reach: every connection of the device ends, and none begins until it is back.
    void setReachable(const std::string& device, bool reachable);

private:
    friend class MemoryRadio;
    struct Connection {
        std::string peripheral, central;
        size_t underway[2] = {0, 0};  // by the role that sends
        bool refused[2] = {false, false};
        friend bool operator==(const Connection& a, const Connection& b) { return &a == &b; }
    };
    using ConnectionRef = std::shared_ptr<Connection>;
    ConnectionRef find(const std::string& peripheral, const std::string& central);
    void end(const ConnectionRef& connection);

    Lock lock_;
    std::map<std::string, std::shared_ptr<MemoryRadio>> radios_;
    std::vector<ConnectionRef> connections_;
    std::set<std::string> unreachable_;
};

class MemoryRadio : public BluetoothRadio {
public:
    MemoryRadio(MemoryAir* air, std::string identifier) : identifier(std::move(identifier)), air_(air) {}
    const std::string identifier;

    void setListener(Role role, std::weak_ptr<BluetoothRadioListener> listener, QueueRef queue) override;
    bool isPoweredOn() const override { return poweredOn_; }
    void setPoweredOn(bool on);
    void advertise(const RadioAdvertisement& advertisement) override;
    void stopAdvertising() override;
    void scan(bool enabled) override;
    void connect(const std::string& device) override;
    void disconnect(Role role, const std::string& device) override;
    bool send(Role role, const std::string& device, const Data& packet) override;

private:
    friend class MemoryAir;
    using Event = std::function<void(BluetoothRadioListener&)>;
    struct Ear {
        std::weak_ptr<BluetoothRadioListener> listener;
        QueueRef queue;
        std::map<uint64_t, Event> untold;  // also what was on its way when the program ended: the next one hears it
        uint64_t events = 0;
    };
    void tell(Role role, Event event, Duration after = Duration(0));
    void schedule(Role role, uint64_t number, Duration after);
    void lookSoon();
    void lookAfter(Duration delay);
    void lookAround();

    MemoryAir* const air_;
    Ear ears_[2];
    std::optional<RadioAdvertisement> advertisement_;
    std::set<std::string> wanted_;
    std::atomic<bool> poweredOn_ = true;
    bool scanning_ = false;
    std::weak_ptr<Queue> looksOn_;
};

}  // namespace dulm
