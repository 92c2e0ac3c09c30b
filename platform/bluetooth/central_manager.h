#pragma once
#include "platform/base/result.h"
#include "platform/bluetooth/attributes.h"
#include "platform/dispatch/process.h"

namespace dulm {

class CBPeripheral;

struct CBCharacteristic : NSObject {
    CBCharacteristic(CBUUID uuid, unsigned properties) : uuid(std::move(uuid)), properties(properties) {}
    const CBUUID uuid;
    const unsigned properties;
    bool isNotifying = false;
    Data value;  // the last one read or told
};

struct CBService : NSObject {
    explicit CBService(CBUUID uuid) : uuid(std::move(uuid)) {}
    const CBUUID uuid;
    std::vector<std::shared_ptr<CBCharacteristic>> characteristics;
};

/// What a connected device tells. All calls arrive on the central manager's queue.
class CBPeripheralDelegate {
public:
    virtual ~CBPeripheralDelegate() = default;
    virtual void peripheralDidDiscoverServices(CBPeripheral&, const NSError&) {}
    virtual void peripheralDidDiscoverCharacteristics(CBPeripheral&, const std::shared_ptr<CBService>&, const NSError&) {}
    virtual void peripheralDidUpdateNotificationState(CBPeripheral&, const std::shared_ptr<CBCharacteristic>&, const NSError&) {}
    virtual void peripheralDidUpdateValue(CBPeripheral&, const std::shared_ptr<CBCharacteristic>&, const NSError&) {}
    virtual void peripheralDidWriteValue(CBPeripheral&, const std::shared_ptr<CBCharacteristic>&, const NSError&) {}
};

/// A device that offers services.
class CBPeripheral : public NSObject {
public:
    std::string identifier;                            // a UUID; the same for the same device, for ever
    std::optional<std::string> name;                   // as advertised
    std::vector<std::shared_ptr<CBService>> services;  // as far as discovered
    std::weak_ptr<CBPeripheralDelegate> delegate;

    virtual void discoverServices(const std::vector<CBUUID>& uuids) = 0;
    virtual void discoverCharacteristics(const std::shared_ptr<CBService>& service) = 0;
    virtual void setNotifyValue(bool enabled, const std::shared_ptr<CBCharacteristic>& characteristic) = 0;
    virtual void readValue(const std::shared_ptr<CBCharacteristic>& characteristic) = 0;
    virtual void writeValue(const Data& value, const std::shared_ptr<CBCharacteristic>& characteristic, bool withResponse) = 0;
};

class CBCentralManager;

struct CBAdvertisement {
    std::optional<std::string> localName;
    std::vector<CBUUID> serviceUUIDs = {};
    Data manufacturerData = {};
    std::map<CBUUID, Data> serviceData = {};
    int RSSI = 0;  // how strong the signal was, in dBm
};

/// All calls arrive on the manager's queue.
class CBCentralManagerDelegate {
public:
    virtual ~CBCentralManagerDelegate() = default;
    virtual void centralManagerDidUpdateState(CBCentralManager& manager) = 0;
    virtual void centralManagerDidDiscoverPeripheral(CBCentralManager&, const std::shared_ptr<CBPeripheral>&, const CBAdvertisement&) {}
    virtual void centralManagerDidConnectPeripheral(CBCentralManager&, const std::shared_ptr<CBPeripheral>&) {}
    virtual void centralManagerDidDisconnectPeripheral(CBCentralManager&, const std::shared_ptr<CBPeripheral>&, const NSError&) {}
    virtual void centralManagerDidFailToConnectPeripheral(CBCentralManager&, const std::shared_ptr<CBPeripheral>&, const NSError&) {}
};

/// Finds devices that offer services and connects to them: the phone's central role, and the watch's usual one.
class CBCentralManager : public NSObject {
public:
    CBCentralManager(std::weak_ptr<CBCentralManagerDelegate> delegate, QueueRef queue, std::string restoreIdentifier = "");
    ~CBCentralManager() override;

    CBManagerState state() const;
    /// With duplicates, a device is told every time it is heard, not once a scan.
    void scanForPeripherals(const std::vector<CBUUID>& serviceUUIDs, bool allowDuplicates = false);
    void stopScan();
    void connectPeripheral(const std::shared_ptr<CBPeripheral>& peripheral);  // waits for it without limit
    void cancelPeripheralConnection(const std::shared_ptr<CBPeripheral>& peripheral);

protected:
    void didMake() override;

private:
    struct Implementation;
    const std::shared_ptr<Implementation> implementation_;
};

}  // namespace dulm
