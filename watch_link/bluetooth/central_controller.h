#pragma once
#include "platform/bluetooth/central_manager.h"
#include "watch_link/bluetooth/controller.h"

namespace dulm {

/// The other way round: the watch offers the watch service; the phone finds it by its name, connects, subscribes, and opens
/// the link by writing its packet size. Lives on the Bluetooth queue.
class BXRCentralController : public NSObject, public BXRController, public CBCentralManagerDelegate, public CBPeripheralDelegate {
public:
    explicit BXRCentralController(std::shared_ptr<BXRDataReceiverProtocol> dataReceiver) : dataReceiver_(std::move(dataReceiver)) {}

    bool sendData(const Data& packet) override;
    void sendAllData(const std::vector<Data>& packets) override;
    void sendAckForPacketId(int32_t packetId) override { sendAck(packetId, true); }
    void sendNackForPacketId(int32_t packetId) override { sendAck(packetId, false); }
    void setDataSenderDelegate(std::weak_ptr<BXEDataSenderDelegate> delegate) override { dataSenderDelegate_ = std::move(delegate); }
    void shutdown() override;
    // A watch that has fallen silent is left, found again, and the link to it opened anew.
    void clearState() override { startAnew(); }
    void sendReconnectSignal() override { startAnew(); }
    // The platform queues what is sent, and the watch does the advertising.
    void clearDataQueue() override {}
    void startAdvertising(const std::vector<std::string>&) override {}
    void stopAdvertising() override {}

    void centralManagerDidUpdateState(CBCentralManager& manager) override;
    void centralManagerDidDiscoverPeripheral(CBCentralManager& manager, const std::shared_ptr<CBPeripheral>& peripheral,
                                             const CBAdvertisement& advertisement) override;
    void centralManagerDidConnectPeripheral(CBCentralManager&, const std::shared_ptr<CBPeripheral>& peripheral) override;
    void centralManagerDidDisconnectPeripheral(CBCentralManager&, const std::shared_ptr<CBPeripheral>&, const NSError&) override;
    void centralManagerDidFailToConnectPeripheral(CBCentralManager&, const std::shared_ptr<CBPeripheral>&, const NSError& error) override;
    void peripheralDidDiscoverServices(CBPeripheral& peripheral, const NSError& error) override;
    void peripheralDidDiscoverCharacteristics(CBPeripheral& peripheral, const std::shared_ptr<CBService>& service,
                                              const NSError& error) override;
    void peripheralDidUpdateNotificationState(CBPeripheral&, const std::shared_ptr<CBCharacteristic>& characteristic,
                                              const NSError&) override;
    void peripheralDidUpdateValue(CBPeripheral&, const std::shared_ptr<CBCharacteristic>& characteristic, const NSError& error) override;
    void peripheralDidWriteValue(CBPeripheral&, const std::shared_ptr<CBCharacteristic>& characteristic, const NSError& error) override;

protected:
    void didMake() override;

private:
    void startScanning();
    void startAnew();
    void cleanup();
    void sendAck(int32_t packetId, bool positive);

    std::shared_ptr<CBCentralManager> centralManager_;
    std::shared_ptr<CBPeripheral> discoveredPeripheral_;  // the watch; none while scanning
    std::shared_ptr<CBCharacteristic> writeCharacteristic_;
    std::shared_ptr<BXRDataReceiverProtocol> dataReceiver_;
    std::weak_ptr<BXEDataSenderDelegate> dataSenderDelegate_;
    bool isShutDown_ = false;
};

}  // namespace dulm
