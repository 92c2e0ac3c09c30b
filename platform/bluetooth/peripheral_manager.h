#pragma once
#include "platform/base/result.h"
#include "platform/bluetooth/attributes.h"
#include "platform/dispatch/process.h"

namespace dulm {

class BluetoothRadio;

/// A device that has connected to us.
struct CBCentral : NSObject {
    explicit CBCentral(std::string identifier) : identifier(std::move(identifier)) {}
    const std::string identifier;                            // a UUID; the same for the same device, for ever
    static constexpr size_t maximumUpdateValueLength = 514;  // of a longer value the rest is lost
};

struct CBMutableCharacteristic : NSObject {
    CBMutableCharacteristic(CBUUID uuid, unsigned properties, unsigned permissions)
        : uuid(std::move(uuid)), properties(properties), permissions(permissions) {}
    const CBUUID uuid;
    const unsigned properties, permissions;
    std::vector<std::shared_ptr<CBCentral>> subscribedCentrals;
};

struct CBMutableService : NSObject {
    CBMutableService(CBUUID uuid, bool primary) : uuid(std::move(uuid)), primary(primary) {}
    const CBUUID uuid;
    const bool primary;
    std::vector<std::shared_ptr<CBMutableCharacteristic>> characteristics;
};

/// A central reads or writes. A read is answered with `value` set.
struct CBATTRequest : NSObject {
    std::shared_ptr<CBCentral> central;
    std::shared_ptr<CBMutableCharacteristic> characteristic;
    size_t offset = 0;
    Data value;
    uint16_t handle = 0;
    uint8_t opcode = 0;  // the packet's that asked; 0 when no answer is wanted
};

class CBPeripheralManager;

/// All calls arrive on the manager's queue.
class CBPeripheralManagerDelegate {
public:
    virtual ~CBPeripheralManagerDelegate() = default;
    virtual void peripheralManagerDidUpdateState(CBPeripheralManager& manager) = 0;
    /// Before the first state update, when the system has kept the services of an earlier run, with their subscribers.
    virtual void peripheralManagerWillRestoreState(CBPeripheralManager&, const std::vector<std::shared_ptr<CBMutableService>>&) {}
    virtual void peripheralManagerDidAddService(CBPeripheralManager&, const std::shared_ptr<CBMutableService>&, const NSError&) {}
    virtual void peripheralManagerDidStartAdvertising(CBPeripheralManager&, const NSError&) {}
    /// All of one central. One answer, to the first of the batch.
    virtual void peripheralManagerDidReceiveWriteRequests(CBPeripheralManager&, const std::vector<std::shared_ptr<CBATTRequest>>&) {}
    virtual void peripheralManagerDidReceiveReadRequest(CBPeripheralManager&, const std::shared_ptr<CBATTRequest>&) {}
    /// One call a characteristic and central: a device that is lost gives several.
    virtual void centralDidSubscribeToCharacteristic(CBPeripheralManager&, const std::shared_ptr<CBCentral>&,
                                                     const std::shared_ptr<CBMutableCharacteristic>&) {}
    virtual void centralDidUnsubscribeFromCharacteristic(CBPeripheralManager&, const std::shared_ptr<CBCentral>&,
                                                         const std::shared_ptr<CBMutableCharacteristic>&) {}
    /// After all that it wrote, and after its subscriptions have ended.
    virtual void centralDidDisconnect(CBPeripheralManager&, const std::shared_ptr<CBCentral>&) {}
    /// Once, after `updateValue` has refused a value.
    virtual void peripheralManagerIsReadyToUpdateSubscribers(CBPeripheralManager&) {}
};

/// Offers services to other devices: the phone's peripheral role. Call it on its queue, once its state is `PoweredOn`.
class CBPeripheralManager : public NSObject {
public:
    /// With a restore identifier the system keeps the published services while the program is away.
    CBPeripheralManager(std::weak_ptr<CBPeripheralManagerDelegate> delegate, QueueRef queue, std::string restoreIdentifier = "");
    ~CBPeripheralManager() override;

    CBManagerState state() const;
    void addService(const std::shared_ptr<CBMutableService>& service);  // answered by didAddService
    void removeAllServices();

    bool isAdvertising() const;
    /// Answered by didStartAdvertising. A phone sends no manufacturer data; the watch does.
    void startAdvertising(const std::string& localName, const std::vector<CBUUID>& serviceUUIDs, const Data& manufacturerData = {});
    void stopAdvertising();

    /// Tells all subscribers, or the one with that identifier. False when there is no room: `isReadyToUpdateSubscribers` follows.
    bool updateValue(const Data& value, const std::shared_ptr<CBMutableCharacteristic>& characteristic,
                     const std::optional<std::string>& onlyCentral = std::nullopt);
    void respondToRequest(const std::shared_ptr<CBATTRequest>& request, CBATTError result);

protected:
    void didMake() override;

private:
    struct Implementation;
    const std::shared_ptr<Implementation> implementation_;
};

}  // namespace dulm
