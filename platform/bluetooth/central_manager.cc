/*
 * Carries out the central role in three layers. The radio reports to one CentralRole, which passes
 * each event on to the managers concerned, each on its own queue. A manager's Implementation keeps
 * track of scanning and of wanted connections, and hands packets to the RemotePeripheral of the
 * device. That one turns calls into attribute protocol requests, sends them one after another and
 * tells its delegate the outcome. Discovery has to come first, services and then characteristics,
 * because it collects the handles that reading, writing and subscribing use.
 */
#include "platform/bluetooth/central_manager.h"

#include "platform/bluetooth/att.h"
#include "platform/bluetooth/radio.h"

namespace dulm {

namespace {

constexpr const char* errorDomain = "CBATTErrorDomain";

/// The other device, over the attribute protocol: one request at a time.
class RemotePeripheral : public CBPeripheral {
public:
    explicit RemotePeripheral(std::shared_ptr<BluetoothRadio> radio) : radio_(std::move(radio)) {}

    void discoverServices(const std::vector<CBUUID>& uuids) override {
        services.clear();
        // Handles start at 1; 0 is not a valid one.
        findServices(uuids, 1);
    }

    void discoverCharacteristics(const std::shared_ptr<CBService>& service) override {
        service->characteristics.clear();
        // Starts at the service's first handle, which findServices() noted; the service must come
        // from there.
        findCharacteristics(service, ranges_[service.get()].first);
    }

    // Takes two requests: one to find the handle of the descriptor that switches notifications,
    // one to write 1 or 0 to it. With the value at handle 3 it asks about 4 to 6, and if the
    // answer begins with 4, writes there. `isNotifying` changes only once the other side has
    // accepted.
    void setNotifyValue(bool enabled, const std::shared_ptr<CBCharacteristic>& characteristic) override {
        const uint16_t value = handles_[characteristic.get()];
        ask(att::Writer(att::FindInformationRequest).u16(uint16_t(value + 1)).u16(uint16_t(value + 3)), [=, this](att::Reader* found) {
            if (!found) return tell([&](auto& d) { d.peripheralDidUpdateNotificationState(*this, characteristic, lastError_); });
            // Skips the byte that tells the format of the entries.
            found->u8();
            const uint16_t configuration = found->u16();
            ask(att::Writer(att::WriteRequest).u16(configuration).u16(enabled), [=, this](att::Reader* done) {
                if (done) characteristic->isNotifying = enabled;
                tell([&](auto& d) { d.peripheralDidUpdateNotificationState(*this, characteristic, done ? NSError() : lastError_); });
            });
        });
    }

    void readValue(const std::shared_ptr<CBCharacteristic>& characteristic) override {
        ask(att::Writer(att::ReadRequest).u16(handles_[characteristic.get()]), [=, this](att::Reader* read) {
            // A refused read leaves the last value as it was.
            if (read) characteristic->value = Data(std::string(read->rest()));
            tell([&](auto& d) { d.peripheralDidUpdateValue(*this, characteristic, read ? NSError() : lastError_); });
        });
    }

    void writeValue(const Data& value, const std::shared_ptr<CBCharacteristic>& characteristic, bool withResponse) override {
        // What goes beyond the largest value is cut off.
        const auto bytes = value.view().substr(0, att::largestValue);
        const uint16_t handle = handles_[characteristic.get()];
        // Without an answer to wait for, the next packet may follow at once, and the delegate
        // hears nothing.
        if (!withResponse) return post({att::Writer(att::WriteCommand).u16(handle).bytes(bytes), nullptr});
        ask(att::Writer(att::WriteRequest).u16(handle).bytes(bytes), [=, this](att::Reader* done) {
            tell([&](auto& d) { d.peripheralDidWriteValue(*this, characteristic, done ? NSError() : lastError_); });
        });
    }

    void connected() {
        disconnected();  // what was asked meanwhile has gone nowhere
        // Asked before the listener learns of the connection, so it goes ahead of the listener's
        // requests. Its outcome is ignored, but the empty function is needed: it makes send() wait
        // for the answer.
        ask(att::Writer(att::ExchangeMtuRequest).u16(att::mtu), [](att::Reader*) {});
    }

    // Forgets open requests without calling their answers; the delegate learns of the end from the
    // manager's disconnection only.
    void disconnected() {
        packets_.clear();
        awaited_ = nullptr;
    }

    void receive(const Data& packet) {
        att::Reader reader(packet);
        const uint8_t opcode = reader.u8();
        // Notifications come unasked, also between a request and its answer, so they must not be
        // taken for the answer.
        if (opcode == att::Notification) {
            const uint16_t handle = reader.u16();
            for (auto& service : services)
                for (auto& characteristic : service->characteristics)
                    if (handles_[characteristic.get()] == handle) {
                        // A copy, because the listener may discover anew and so clear the lists
                        // being walked here. For the same reason the loop isn't continued after
                        // the call.
                        const auto told = characteristic;
                        told->value = Data(std::string(reader.rest()));
                        return tell([&](auto& d) { d.peripheralDidUpdateValue(*this, told, {}); });
                    }
            return;
        }
        // An answer nobody waits for, such as one to a request forgotten in disconnected().
        if (!awaited_) return;
        // Emptied before the call, because an answer often asks the next question, which may be
        // sent at once and set `awaited_` again. Emptying it afterwards would lose that one.
        const auto answer = std::exchange(awaited_, nullptr);
        if (opcode == att::ErrorResponse) {
            // Skips the refused request's opcode, one byte, and the handle, two. After 01, the
            // bytes 0a 05 00 02 thus give code 2, ReadNotPermitted.
            reader.bytes(3);
            const int code = reader.u8();
            // Set before the call, since answers read it when they are given null.
            lastError_ = NSError(errorDomain, code);
            answer(nullptr);
        } else {
            answer(&reader);
        }
        // Sends what was waiting behind the request just answered.
        send();
    }

    // Sends until a request needs an answer or the radio is full. A packet leaves the queue only
    // after the radio has taken it, so a refused one stays first and goes when radioHasRoom()
    // calls this again.
    void send() {
        while (!packets_.empty() && !awaited_) {
            auto& next = packets_.front();
            if (!radio_->send(BluetoothRadio::Central, identifier, next.packet)) return;  // room will be told
            // Empty for a write without response, so the loop goes on to the next packet.
            awaited_ = std::move(next.answer);
            packets_.pop_front();
        }
    }

private:
    using Answer = std::function<void(att::Reader*)>;  // null: refused, see lastError_
    struct Packet {
        Data packet;
        Answer answer;  // none for what isn't answered
    };

    // Answers hold a bare `this`. They are kept in this object's own queue, so they don't outlive
    // it.
    void ask(const Data& packet, Answer answer) { post({packet, std::move(answer)}); }
    void post(Packet packet) {
        packets_.push_back(std::move(packet));
        send();
    }
    template <class F>
    void tell(F call) {
        if (auto listener = delegate.lock()) call(*listener);
    }

    // Asks for services from a handle on and repeats behind the last one found, since an answer
    // may hold only some. If the first answer ends with a service at 1 to 4, the next question
    // starts at 5. A refusal ends the search and is no error to the delegate: it is how the other
    // side says there are no more.
    void findServices(const std::vector<CBUUID>& uuids, uint16_t from) {
        ask(att::Writer(att::ReadByGroupTypeRequest).u16(from).u16(0xffff).u16(att::PrimaryService), [=, this](att::Reader* found) {
            // Stands for the end, so an answer without a whole entry doesn't lead to another
            // round.
            uint16_t last = 0xffff;
            if (found) found->u8();
            // An entry is two handles of 2 bytes and an identifier of 16.
            while (found && found->left() >= 20) {
                const uint16_t first = found->u16();
                last = found->u16();
                const CBUUID uuid = found->uuid();
                // Left out of the list, yet `last` has moved on, so the search continues behind
                // it.
                if (!uuids.empty() && !std::count(uuids.begin(), uuids.end(), uuid)) continue;
                services.push_back(make<CBService>(uuid));
                ranges_[services.back().get()] = {first, last};
            }
            // The limit also keeps `last + 1` from wrapping round to 0.
            if (found && last < 0xffff) return findServices(uuids, uint16_t(last + 1));
            tell([&](auto& d) { d.peripheralDidDiscoverServices(*this, {}); });
        });
    }

    // The same search within one service. Going on behind the last value handle is enough: if that
    // is 3, the next question starts at 4 and passes over descriptors to the next declaration.
    void findCharacteristics(const std::shared_ptr<CBService>& service, uint16_t from) {
        const uint16_t end = ranges_[service.get()].second;
        ask(att::Writer(att::ReadByTypeRequest).u16(from).u16(end).u16(att::Characteristic), [=, this](att::Reader* found) {
            uint16_t last = end;
            if (found) found->u8();
            // An entry is the declaration's handle, 2 bytes, the properties, 1, the value's
            // handle, 2, and an identifier of 16.
            while (found && found->left() >= 21) {
                found->u16();
                const unsigned properties = found->u8();
                last = found->u16();
                service->characteristics.push_back(make<CBCharacteristic>(found->uuid(), properties));
                // The handle of the value, not of the declaration: it is what requests and
                // notifications name.
                handles_[service->characteristics.back().get()] = last;
            }
            if (found && last < end) return findCharacteristics(service, uint16_t(last + 1));
            tell([&](auto& d) { d.peripheralDidDiscoverCharacteristics(*this, service, {}); });
        });
    }

    const std::shared_ptr<BluetoothRadio> radio_;
    std::map<const CBService*, std::pair<uint16_t, uint16_t>> ranges_;
    std::map<const CBCharacteristic*, uint16_t> handles_;
    std::deque<Packet> packets_;
    // Set while a request is on its way; nothing else is sent until it is empty again.
    Answer awaited_;
    NSError lastError_;
};

/// A radio has one listener for the central role, and a program may have several managers. All hear of the power and of advertisements;
/// a connection belongs to the one that asked for it. The radio scans as long as any of them does.
class CentralRole : public NSObject, public BluetoothRadioListener {
public:
    using Manager = std::shared_ptr<BluetoothRadioListener>;
    explicit CentralRole(BluetoothRadio& radio) : radio_(&radio) {}
    static std::shared_ptr<CentralRole> of(BluetoothRadio& radio) {
        // Its address is the key, its value means nothing. Managers on the same radio thereby
        // share one role.
        static const char key = 0;
        return std::static_pointer_cast<CentralRole>(radio.attachment(&key, [&] { return make<CentralRole>(radio); }));
    }

    void add(const Manager& manager, const QueueRef& queue) {
        std::lock_guard guard(lock_);
        members_.push_back({manager.get(), manager, queue});
        // Only the first member sets the listener; those after it are reached through tell().
        if (members_.size() == 1) radio_->setListener(BluetoothRadio::Central, weak(this), queue);
    }
    void remove(const BluetoothRadioListener& manager) {
        // Comes first because it needs the member still in the list, and takes the lock itself.
        setScanning(manager, false);
        std::lock_guard guard(lock_);
        const bool wasFirst = members_.front().identity == &manager;
        std::erase_if(members_, [&](const Member& member) { return member.identity == &manager; });
        // The radio was calling on the queue of the one that left, so it is given the queue of the
        // next. With nobody left, the listener stays until add() sets it again.
        if (wasFirst && !members_.empty()) radio_->setListener(BluetoothRadio::Central, weak(this), members_.front().queue);
    }
    void setScanning(const BluetoothRadioListener& manager, bool scanning) {
        std::lock_guard guard(lock_);
        const bool wasScanning = std::exchange(memberOf(manager).isScanning, scanning);
        const bool anyIs = std::any_of(members_.begin(), members_.end(), [](const Member& member) { return member.isScanning; });
        // Starting always reaches the radio, even during a scan. Stopping does only for the last:
        // if A and B scan and A stops, nothing happens; when B stops too, the radio does.
        if (scanning || (wasScanning && !anyIs)) radio_->scan(scanning);
    }
    void connect(const BluetoothRadioListener& manager, const std::string& device) {
        std::lock_guard guard(lock_);
        // The latest to ask takes the device over, so that a connection has one owner.
        for (Member& member : members_) member.devices.erase(device);
        memberOf(manager).devices.insert(device);
        radio_->connect(device);
    }

    void radioDidChangePower() override {
        tell(nullptr, [](auto& manager) { manager.radioDidChangePower(); });
    }
    void radioDidHear(const std::string& device, const RadioAdvertisement& advertisement) override {
        // Captured by value, because the call may run after this function has returned.
        tell(nullptr, [=](auto& manager) { manager.radioDidHear(device, advertisement); });
    }
    void radioDidConnect(const std::string& device) override {
        // Its manager has gone in the meantime; the connection would otherwise stay open with
        // nobody to use it.
        if (!tell(&device, [=](auto& manager) { manager.radioDidConnect(device); })) radio_->disconnect(BluetoothRadio::Central, device);
    }
    void radioDidFailToConnect(const std::string& device) override {
        tell(&device, [=](auto& manager) { manager.radioDidFailToConnect(device); });
    }
    void radioDidDisconnect(const std::string& device) override {
        tell(&device, [=](auto& manager) { manager.radioDidDisconnect(device); });
    }
    void radioDidReceive(const std::string& device, const Data& packet) override {
        tell(&device, [=](auto& manager) { manager.radioDidReceive(device, packet); });
    }
    void radioHasRoom(const std::string& device) override {
        tell(&device, [=](auto& manager) { manager.radioHasRoom(device); });
    }

private:
    struct Member {
        // Only compared, never followed.
        const BluetoothRadioListener* identity;
        std::weak_ptr<BluetoothRadioListener> manager;
        QueueRef queue;
        bool isScanning = false;
        std::set<std::string> devices = {};
    };
    // The caller holds the lock, and the manager must have been added: there is no check for one
    // that isn't found.
    Member& memberOf(const BluetoothRadioListener& manager) {
        return *std::find_if(members_.begin(), members_.end(), [&](const Member& member) { return member.identity == &manager; });
    }

    /// The owner of that device, or everybody. False when there is nobody to tell.
    bool tell(const std::string* device, const std::function<void(BluetoothRadioListener&)>& call) {
        // Collected under the lock and called without it, because managers call back into this
        // role, for instance to connect.
        std::vector<std::pair<std::weak_ptr<BluetoothRadioListener>, QueueRef>> concerned;
        {
            std::lock_guard guard(lock_);
            for (const Member& member : members_)
                if (!device || member.devices.contains(*device)) concerned.emplace_back(member.manager, member.queue);
        }
        for (const auto& one : concerned)
            one.second->perform([known = one.first, call] {
                // A manager that went before its queue got here is passed over. The result below
                // therefore says only that there was a member to tell.
                if (const Manager manager = known.lock()) call(*manager);
            });
        return !concerned.empty();
    }

    BluetoothRadio* const radio_;  // owns this
    Lock lock_;
    std::vector<Member> members_;  // the radio calls on the queue of the first
};

}  // namespace

struct CBCentralManager::Implementation : NSObject, BluetoothRadioListener {
    Implementation(std::weak_ptr<CBCentralManagerDelegate> d, QueueRef q) : delegate(std::move(d)), queue(std::move(q)) {}

    CBCentralManager* manager = nullptr;  // null once it has gone
    const std::weak_ptr<CBCentralManagerDelegate> delegate;
    const QueueRef queue;
    const std::shared_ptr<BluetoothRadio> radio = BluetoothRadio::current();
    // Declared after `radio`, which it needs to be set.
    const std::shared_ptr<CentralRole> role = CentralRole::of(*radio);
    std::map<std::string, std::shared_ptr<RemotePeripheral>> peripherals;
    // `heard` holds devices met in this scan, `wanted` those to be connected, from the request
    // until the connection ends or fails.
    std::set<std::string> heard, wanted;
    std::vector<CBUUID> services;
    bool scanning = false, duplicates = false;

    template <class F>
    void tell(F call) {
        auto listener = delegate.lock();
        if (listener && manager) {
            // Keeps the manager alive through the call, should the listener let go of its last
            // reference there.
            const auto alive = strong(manager);
            call(*listener, *manager);
        }
    }

    void radioDidChangePower() override {
        tell([](auto& listener, auto& self) { listener.centralManagerDidUpdateState(self); });
    }

    void radioDidHear(const std::string& device, const RadioAdvertisement& advertisement) override {
        // insert() reports whether the device is new. The first advertisement in a scan passes,
        // the next only if duplicates are wanted.
        if (!scanning || (!heard.insert(device).second && !duplicates)) return;
        CBAdvertisement told{advertisement.name, {}, advertisement.manufacturerData, {}, advertisement.signalStrength};
        for (auto& [service, data] : advertisement.serviceData) told.serviceData[CBUUID(service)] = data;
        for (auto& service : advertisement.services) told.serviceUUIDs.emplace_back(service);
        auto offers = [&](const CBUUID& uuid) { return std::count(told.serviceUUIDs.begin(), told.serviceUUIDs.end(), uuid) > 0; };
        // One of the wanted services is enough, and an empty list lets each device through.
        if (!services.empty() && std::none_of(services.begin(), services.end(), offers)) return;
        auto& peripheral = peripherals[device];
        // One object for each device, kept from scan to scan, so its delegate and discovered
        // services remain.
        if (!peripheral) peripheral = make<RemotePeripheral>(radio);
        peripheral->identifier = device;
        peripheral->name = advertisement.name;
        tell([&, peripheral = peripheral](auto& listener, auto& self) {
            listener.centralManagerDidDiscoverPeripheral(self, peripheral, told);
        });
    }

    void radioDidConnect(const std::string& device) override {
        auto peripheral = peripherals[device];
        // No longer wanted, or never seen by this manager: operator[] gives null for an unknown
        // device.
        if (!peripheral || !wanted.count(device)) return radio->disconnect(BluetoothRadio::Central, device);
        // Before the listener is told, because it clears the queue and would drop what the
        // listener asks in that call.
        peripheral->connected();
        tell([&](auto& listener, auto& self) { listener.centralManagerDidConnectPeripheral(self, peripheral); });
    }

    void radioDidDisconnect(const std::string& device) override {
        auto peripheral = peripherals[device];
        // Taken out of `wanted`, so the end is told once and a new connection has to be asked for.
        if (!peripheral || !wanted.erase(device)) return;
        peripheral->disconnected();
        tell([&](auto& listener, auto& self) { listener.centralManagerDidDisconnectPeripheral(self, peripheral, {}); });
    }

    void radioDidFailToConnect(const std::string& device) override {
        auto peripheral = peripherals[device];
        if (!peripheral || !wanted.erase(device)) return;
        tell([&](auto& listener, auto& self) {
            listener.centralManagerDidFailToConnectPeripheral(self, peripheral, NSError("CBErrorDomain", 10));
        });
    }

    void radioDidReceive(const std::string& device, const Data& packet) override {
        if (auto peripheral = peripherals[device]) peripheral->receive(packet);
    }
    void radioHasRoom(const std::string& device) override {
        if (auto peripheral = peripherals[device]) peripheral->send();
    }
};

CBCentralManager::CBCentralManager(std::weak_ptr<CBCentralManagerDelegate> delegate, QueueRef queue, std::string)
    : implementation_(make<Implementation>(std::move(delegate), std::move(queue))) {}

void CBCentralManager::didMake() {
    // Not done in the constructor: tell() takes a strong reference, which needs the manager to
    // have an owner already.
    implementation_->manager = this;
    implementation_->role->add(implementation_, implementation_->queue);
    // The first state comes through the queue rather than from here, so that a caller on that
    // queue has stored its manager before the delegate is called.
    implementation_->queue->async(weakly(implementation_.get(), [me = implementation_.get()] { me->radioDidChangePower(); }));
}

CBCentralManager::~CBCentralManager() {
    // First of all, so that events still under way reach no delegate.
    implementation_->manager = nullptr;
    implementation_->scanning = false;
    implementation_->role->remove(*implementation_);
    // Connections belong to the radio and wouldn't end with the manager by themselves.
    for (auto& device : implementation_->wanted) implementation_->radio->disconnect(BluetoothRadio::Central, device);
}

CBManagerState CBCentralManager::state() const {
    return implementation_->radio->isPoweredOn() ? CBManagerState::PoweredOn : CBManagerState::PoweredOff;
}

void CBCentralManager::scanForPeripherals(const std::vector<CBUUID>& serviceUUIDs, bool allowDuplicates) {
    implementation_->services = serviceUUIDs;
    implementation_->duplicates = allowDuplicates;
    // Forgets the devices met before, so that a new scan reports them again.
    implementation_->heard.clear();
    implementation_->scanning = true;
    // Last, when the filter and flags are set, since the radio may report from here on.
    implementation_->role->setScanning(*implementation_, true);
}

void CBCentralManager::stopScan() {
    // Also drops advertisements already waiting in the queue.
    implementation_->scanning = false;
    implementation_->role->setScanning(*implementation_, false);
}

void CBCentralManager::connectPeripheral(const std::shared_ptr<CBPeripheral>& peripheral) {
    // Noted before the radio is asked, because radioDidConnect() turns away devices that aren't in
    // `wanted`.
    implementation_->wanted.insert(peripheral->identifier);
    implementation_->role->connect(*implementation_, peripheral->identifier);
}

void CBCentralManager::cancelPeripheralConnection(const std::shared_ptr<CBPeripheral>& peripheral) {
    // The device stays in `wanted`, so that radioDidDisconnect() still tells the delegate about
    // the end.
    implementation_->radio->disconnect(BluetoothRadio::Central, peripheral->identifier);
}

}  // namespace dulm
