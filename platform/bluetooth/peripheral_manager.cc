/*
 * Answers the requests of connected devices from a numbered table of attributes and passes what
 * concerns the program to a delegate. Packets arrive on the manager's queue; discovery and
 * subscriptions are settled here, while reads and writes become request objects that the delegate
 * answers through respondToRequest. The table is built anew whenever the list of services changes,
 * so a pointer into it is good only until the delegate next runs. Answers that find no room wait
 * in a queue for each device; notifications are refused instead, and the delegate hears when to
 * try again.
 */
#include "platform/bluetooth/peripheral_manager.h"

#include "platform/bluetooth/att.h"
#include "platform/bluetooth/radio.h"

namespace dulm {

static_assert(CBCentral::maximumUpdateValueLength == att::largestValue);
constexpr size_t mostUnreadAnswers = 1000;  // a device should wait for each before it asks again

/// The services as a table of numbered attributes, as the connected devices see them.
struct CBPeripheralManager::Implementation : NSObject, BluetoothRadioListener {
    struct Attribute {
        uint16_t type;  // att::Type; 0 for the value of a characteristic
        std::shared_ptr<CBMutableService> service;
        std::shared_ptr<CBMutableCharacteristic> characteristic;
        uint16_t lastOfService = 0;  // for a service: its last handle
    };
    // The services are kept as the same objects, with their subscribers in them. The centrals must
    // be kept too: subscribe() compares pointers, and a new object for the same device would not
    // be found among them.
    struct Kept {  // by the phone's system, while the program is away
        std::vector<std::shared_ptr<CBMutableService>> services;
        std::map<std::string, std::shared_ptr<CBCentral>> centrals;
    };

    Implementation(std::weak_ptr<CBPeripheralManagerDelegate> d, QueueRef q, std::string r)
        : delegate(std::move(d)), queue(std::move(q)), restoreIdentifier(std::move(r)) {}

    // A plain pointer, because the manager owns this object and a counted one would keep both
    // alive for ever.
    CBPeripheralManager* manager = nullptr;  // null once it has gone
    const std::weak_ptr<CBPeripheralManagerDelegate> delegate;
    const QueueRef queue;
    const std::string restoreIdentifier;
    const std::shared_ptr<BluetoothRadio> radio = BluetoothRadio::current();
    std::vector<std::shared_ptr<CBMutableService>> services;
    std::vector<Attribute> attributes;  // handle 1 is the first
    std::map<std::string, std::shared_ptr<CBCentral>> centrals;
    std::vector<std::shared_ptr<CBATTRequest>> writes;  // of this turn
    std::map<std::string, std::deque<Data>> unsent;     // answers, which may not be lost
    bool advertising = false, refused = false;

    /// Calls the delegate if there still is one, and somebody to speak for.
    template <class F>
    void tell(F call) {
        auto listener = delegate.lock();
        if (listener && manager) {
            // Lasts through the call, since the delegate may let go of the manager's last other
            // reference in it.
            const auto alive = strong(manager);
            call(*listener, *manager);
        }
    }
    void later(Job job) { queue->async(weakly(this, std::move(job))); }

    void start() {
        radio->setListener(BluetoothRadio::Peripheral, weak(this), queue);
        if (auto kept = std::static_pointer_cast<Kept>(radio->remembered[restoreIdentifier]); kept && !restoreIdentifier.empty()) {
            services = kept->services;
            centrals = kept->centrals;
            rebuild();
            // Queued ahead of the power state below, so that the delegate has its services back
            // when it first hears of the state.
            later([this] { tell([&](auto& listener, auto& self) { listener.peripheralManagerWillRestoreState(self, services); }); });
        }
        later([this] { radioDidChangePower(); });
    }

    void end() {
        // From here on tell() is silent, so jobs still in the queue can't reach a manager that is
        // being destroyed.
        manager = nullptr;
        if (restoreIdentifier.empty())
            radio->stopAdvertising();
        else
            radio->remembered[restoreIdentifier] = std::make_shared<Kept>(Kept{services, centrals});
    }

    // A service takes one row and each characteristic three: declaration, value and client
    // configuration. A first service with two characteristics has handles 1 to 7, and the next
    // service begins at 8. list() counts on the value coming directly after its declaration.
    void rebuild() {
        attributes.clear();
        for (auto& service : services) {
            const size_t first = attributes.size();
            attributes.push_back({att::PrimaryService, service, nullptr});
            for (auto& characteristic : service->characteristics) {
                attributes.push_back({att::Characteristic, service, characteristic});
                attributes.push_back({0, service, characteristic});
                attributes.push_back({att::ClientConfiguration, service, characteristic});
            }
            attributes[first].lastOfService = uint16_t(attributes.size());
        }
    }

    void radioDidChangePower() override {
        tell([](auto& listener, auto& self) { listener.peripheralManagerDidUpdateState(self); });
    }

    void radioDidConnect(const std::string& device) override { centralNamed(device); }

    std::shared_ptr<CBCentral> centralNamed(const std::string& device) {
        auto& central = centrals[device];
        if (!central) central = make<CBCentral>(device);
        return central;
    }

    void radioDidDisconnect(const std::string& device) override {
        deliverWrites();
        // Fetched before the erase: asked for afterwards it would be a new object that no list of
        // subscribers contains.
        const auto central = centralNamed(device);
        centrals.erase(device);
        unsent.erase(device);
        // A copy, as the delegate may add or remove services while it is told of the lost
        // subscriptions.
        const auto table = services;
        for (auto& service : table)
            for (auto& characteristic : service->characteristics) subscribe(central, characteristic, false);
        tell([&](auto& listener, auto& self) { listener.centralDidDisconnect(self, central); });
        // If the lost device was the one without room, the delegate would otherwise wait for a
        // call that never comes.
        later([this] { offerRoom(); });  // nobody is left who had none
    }

    void subscribe(const std::shared_ptr<CBCentral>& central, const std::shared_ptr<CBMutableCharacteristic>& characteristic,
                   bool enabled) {
        auto& all = characteristic->subscribedCentrals;
        const bool was = std::count(all.begin(), all.end(), central);
        if (was == enabled) return;
        if (enabled)
            all.push_back(central);
        else
            std::erase(all, central);
        // The list has changed before the call, so the delegate can send a first value to the new
        // subscriber from within it.
        tell([&](auto& listener, auto& self) {
            if (enabled)
                listener.centralDidSubscribeToCharacteristic(self, central, characteristic);
            else
                listener.centralDidUnsubscribeFromCharacteristic(self, central, characteristic);
        });
    }

    void answer(const std::string& device, Data packet) {
        auto& waiting = unsent[device];
        // If something waits already the packet goes behind it untried, which keeps the answers in
        // order.
        if (!waiting.empty() || !radio->send(BluetoothRadio::Peripheral, device, packet)) waiting.push_back(std::move(packet));
        // With 1000 waiting the device is still kept; one more cuts it off, so that the queue
        // can't grow without end.
        if (waiting.size() > mostUnreadAnswers) radio->disconnect(BluetoothRadio::Peripheral, device);
    }

    // An answer leaves the queue only once the radio has taken it. If the radio refuses again, the
    // rest stays for its next call. The delegate is offered room only when no answer is left, so
    // answers go ahead of notifications.
    void radioHasRoom(const std::string& device) override {
        auto& waiting = unsent[device];
        while (!waiting.empty() && radio->send(BluetoothRadio::Peripheral, device, waiting.front())) waiting.pop_front();
        if (waiting.empty()) offerRoom();
    }

    void offerRoom() {
        // Cleared before the call: an updateValue that is refused within it sets the flag anew and
        // needs a call of its own.
        if (std::exchange(refused, false))
            tell([](auto& listener, auto& self) { listener.peripheralManagerIsReadyToUpdateSubscribers(self); });
    }

    const Attribute* attribute(uint16_t handle) const { return handle && handle <= attributes.size() ? &attributes[handle - 1] : nullptr; }

    void radioDidReceive(const std::string& device, const Data& packet) override {
        att::Reader reader(packet);
        const uint8_t opcode = reader.u8();
        auto refuse = [&](uint8_t error, uint16_t handle = 0) {
            answer(device, att::Writer(att::ErrorResponse).u8(opcode).u16(handle).u8(error));
        };
        switch (opcode) {
            case att::ExchangeMtuRequest:
                return answer(device, att::Writer(att::ExchangeMtuResponse).u16(att::mtu));
            case att::ReadByGroupTypeRequest:
            case att::ReadByTypeRequest:
            case att::FindInformationRequest:
                return list(device, opcode, reader);
            case att::ReadRequest:
            case att::ReadBlobRequest: {
                const uint16_t handle = reader.u16();
                auto* found = attribute(handle);
                if (!found || found->type) return refuse(uint8_t(CBATTError::InvalidHandle), handle);
                if (!(found->characteristic->properties & CBCharacteristicPropertyRead))
                    return refuse(uint8_t(CBATTError::ReadNotPermitted), handle);
                // Made before deliverWrites(), where the delegate may change the services: `found`
                // would then point into a table that is gone, while the request holds the
                // characteristic itself.
                auto request = makeRequest(device, handle, opcode);
                // The offset is only passed on. respondToRequest sends the value from its first
                // byte, so the delegate must set the part that begins at the offset.
                request->offset = opcode == att::ReadBlobRequest ? reader.u16() : 0;
                deliverWrites();
                return tell([&](auto& listener, auto& self) { listener.peripheralManagerDidReceiveReadRequest(self, request); });
            }
            case att::WriteRequest:
            case att::WriteCommand: {
                const uint16_t handle = reader.u16();
                auto* found = attribute(handle);
                const bool confirmed = opcode == att::WriteRequest;
                if (found && found->type == att::ClientConfiguration) {
                    const auto characteristic = found->characteristic;
                    if (confirmed) answer(device, att::Writer(att::WriteResponse));
                    deliverWrites();
                    // Bit 0 turns notifications on: 0x0001 subscribes, 0x0000 ends it, and 0x0002,
                    // which asks for indications alone, counts as off.
                    return subscribe(centralNamed(device), characteristic, reader.u16() & 1);
                }
                const unsigned writeable = CBCharacteristicPropertyWrite | CBCharacteristicPropertyWriteWithoutResponse;
                if (!found || found->type || !(found->characteristic->properties & writeable)) {
                    if (confirmed) refuse(uint8_t(CBATTError::WriteNotPermitted), handle);
                    return;
                }
                auto request = makeRequest(device, handle, opcode);
                request->value = Data(std::string(reader.rest()));
                if (!confirmed) request->opcode = 0;
                return gather(std::move(request));
            }
            default:
                // Bit 0x40 of an opcode marks a command. A prepared write, 0x16, lacks it and gets
                // an error; a signed write command, 0xD2, has it and is ignored.
                if (!(opcode & 0x40)) refuse(att::RequestNotSupported);  // commands are never answered
        }
    }

    /// The writes of one turn are told together, as long as they are one central's and only the first wants an answer.
    void gather(std::shared_ptr<CBATTRequest> write) {
        // Commands 1 and 2, request 3 and command 4 from one central make two batches: 1 with 2,
        // then 3 with 4. Request 3 has to open a batch because only the first of each is answered.
        if (!writes.empty() && (write->opcode || write->central != writes[0]->central)) deliverWrites();
        // Only the first write of a batch queues this job. If the batch was delivered early, the
        // job finds a newer one or none, and does nothing with none.
        if (writes.empty()) later([this] { deliverWrites(); });
        writes.push_back(std::move(write));
    }

    void deliverWrites() {
        const auto batch = std::exchange(writes, {});
        if (!batch.empty()) tell([&](auto& listener, auto& self) { listener.peripheralManagerDidReceiveWriteRequests(self, batch); });
    }

    std::shared_ptr<CBATTRequest> makeRequest(const std::string& device, uint16_t handle, uint8_t opcode) {
        auto request = make<CBATTRequest>();
        request->central = centralNamed(device);
        request->characteristic = attribute(handle)->characteristic;
        request->handle = handle;
        request->opcode = opcode;
        return request;
    }

    /// Services, characteristics or descriptors in a range of handles, as many as fit.
    void list(const std::string& device, uint8_t opcode, att::Reader& reader) {
        const uint16_t from = reader.u16(), to = reader.u16();
        const uint16_t type = opcode == att::FindInformationRequest ? uint16_t(att::ClientConfiguration) : reader.u16();
        att::Writer response(uint8_t(opcode + 1));
        // The bytes of one entry: 20 for handle, last handle and UUID (2 + 2 + 16), 21 for handle,
        // properties, value handle and UUID (2 + 1 + 2 + 16), 4 for handle and two-byte type.
        const size_t entry = opcode == att::ReadByGroupTypeRequest ? 20 : opcode == att::ReadByTypeRequest ? 21 : 4;
        response.u8(opcode == att::FindInformationRequest ? 1 : uint8_t(entry));
        size_t found = 0;
        for (size_t handle = std::max<size_t>(from, 1); handle <= to && handle <= attributes.size(); ++handle) {
            auto& one = attributes[handle - 1];
            // The entries of one answer are equally long, so once one doesn't fit none after it
            // does, and the list has no gaps. The device asks again from beyond the last it got.
            if (one.type != type || response.size() + entry > att::mtu) continue;
            ++found;
            response.u16(uint16_t(handle));
            if (type == att::PrimaryService) response.u16(one.lastOfService).uuid(one.service->uuid);
            if (type == att::ClientConfiguration) response.u16(type);
            if (type == att::Characteristic) {
                const unsigned properties = one.characteristic->properties;
                response.u8(uint8_t(properties & CBCharacteristicPropertyNotifyEncryptionRequired
                                        ? properties | CBCharacteristicPropertyNotify
                                        : properties));
                response.u16(uint16_t(handle + 1)).uuid(one.characteristic->uuid);
            }
        }
        // The error tells a device that it has seen everything: with a single service of handles 1
        // to 4, a further request from 5 ends here.
        if (found)
            answer(device, response);
        else
            answer(device, att::Writer(att::ErrorResponse).u8(opcode).u16(from).u8(att::AttributeNotFound));
    }
};

CBPeripheralManager::CBPeripheralManager(std::weak_ptr<CBPeripheralManagerDelegate> delegate, QueueRef queue, std::string restoreIdentifier)
    : implementation_(make<Implementation>(std::move(delegate), std::move(queue), std::move(restoreIdentifier))) {}

void CBPeripheralManager::didMake() {
    implementation_->manager = this;
    implementation_->start();
}

CBPeripheralManager::~CBPeripheralManager() { implementation_->end(); }

CBManagerState CBPeripheralManager::state() const {
    return implementation_->radio->isPoweredOn() ? CBManagerState::PoweredOn : CBManagerState::PoweredOff;
}

// Fill in the characteristics before this call: the table is built from them here, and one added
// later has no handles until the next rebuild. The new service goes to the end, behind the handles
// already in use.
void CBPeripheralManager::addService(const std::shared_ptr<CBMutableService>& service) {
    implementation_->services.push_back(service);
    implementation_->rebuild();
    implementation_->later([me = implementation_.get(), service] {
        me->tell([&](auto& listener, auto& self) { listener.peripheralManagerDidAddService(self, service, {}); });
    });
}

void CBPeripheralManager::removeAllServices() {
    implementation_->services.clear();
    implementation_->rebuild();
}

bool CBPeripheralManager::isAdvertising() const { return implementation_->advertising; }

void CBPeripheralManager::startAdvertising(const std::string& localName, const std::vector<CBUUID>& serviceUUIDs,
                                           const Data& manufacturerData) {
    RadioAdvertisement advertisement{localName, {}, manufacturerData};
    for (auto& uuid : serviceUUIDs) advertisement.services.push_back(uuid.string());
    implementation_->advertising = true;
    implementation_->radio->advertise(advertisement);
    implementation_->later([me = implementation_.get()] {
        me->tell([](auto& listener, auto& self) { listener.peripheralManagerDidStartAdvertising(self, {}); });
    });
}

void CBPeripheralManager::stopAdvertising() {
    implementation_->advertising = false;
    implementation_->radio->stopAdvertising();
}

bool CBPeripheralManager::updateValue(const Data& value, const std::shared_ptr<CBMutableCharacteristic>& characteristic,
                                      const std::optional<std::string>& onlyCentral) {
    auto& all = implementation_->attributes;
    auto place = std::find_if(all.begin(), all.end(), [&](auto& one) { return !one.type && one.characteristic == characteristic; });
    if (place == all.end()) return true;  // like a value without subscribers: told to all of them
    // The handle is the row's index plus one: the first characteristic of the first service has
    // its value at index 2, so handle 3.
    const Data packet =
        att::Writer(att::Notification).u16(uint16_t(place - all.begin() + 1)).bytes(value.view().substr(0, att::largestValue));
    for (auto& central : characteristic->subscribedCentrals) {
        if (onlyCentral && central->identifier != *onlyCentral) continue;
        auto waiting = implementation_->unsent.find(central->identifier);
        // While answers wait for this device a notification isn't even tried, or it could overtake
        // them.
        const bool busy = waiting != implementation_->unsent.end() && !waiting->second.empty();
        if (busy || !implementation_->radio->send(BluetoothRadio::Peripheral, central->identifier, packet)) {
            implementation_->refused = true;
            return false;
        }
    }
    return true;
}

void CBPeripheralManager::respondToRequest(const std::shared_ptr<CBATTRequest>& request, CBATTError result) {
    if (!request->opcode) return;  // a write that wants no answer
    const std::string& device = request->central->identifier;
    if (result != CBATTError::Success)
        return implementation_->answer(device,
                                       att::Writer(att::ErrorResponse).u8(request->opcode).u16(request->handle).u8(uint8_t(result)));
    // In ATT a response has the opcode of its request plus one: a read, 0x0A, is answered with
    // 0x0B.
    att::Writer response(uint8_t(request->opcode + 1));
    if (request->opcode != att::WriteRequest) response.bytes(request->value.view().substr(0, att::mtu - 1));
    implementation_->answer(device, response);
}

}  // namespace dulm
