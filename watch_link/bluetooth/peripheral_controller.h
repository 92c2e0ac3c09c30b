#pragma once
#include <deque>

#include "platform/bluetooth/peripheral_manager.h"
#include "platform/dispatch/process.h"
#include "watch_link/bluetooth/controller.h"

namespace dulm {

/// The phone offers the watch service; the watch finds it, subscribes, and opens the link by writing its packet size. An
/// acknowledgement rides on the next packet where one waits. Lives on the Bluetooth queue.
class BXRPeripheralController : public NSObject, public BXRController, public CBPeripheralManagerDelegate {
public:
    /// The header in which web requests name the application's bundle.
    static constexpr const char* iosBundleIdentifierHeader = "X-Ios-Bundle-Identifier";

    explicit BXRPeripheralController(std::shared_ptr<BXRDataReceiverProtocol> dataReceiver) : dataReceiver_(std::move(dataReceiver)) {}

    void start() override;
    bool sendData(const Data& packet) override;
    void sendAllData(const std::vector<Data>& packets) override;
    void sendAckForPacketId(int32_t packetId) override { sendAck(packetId, true); }
    void sendNackForPacketId(int32_t packetId) override { sendAck(packetId, false); }
    void clearDataQueue() override { dataQueue_.clear(); }
    void clearState() override;
    void setDataSenderDelegate(std::weak_ptr<BXEDataSenderDelegate> delegate) override { dataSenderDelegate_ = std::move(delegate); }
    void startAdvertising(const std::vector<std::string>& services) override;
    void stopAdvertising() override { peripheralManager_->stopAdvertising(); }
    void shutdown() override { sendReconnectSignal(); }
    void sendReconnectSignal() override;

    void peripheralManagerDidUpdateState(CBPeripheralManager& manager) override;
    void peripheralManagerWillRestoreState(CBPeripheralManager& manager,
                                           const std::vector<std::shared_ptr<CBMutableService>>& services) override;
    void peripheralManagerDidAddService(CBPeripheralManager&, const std::shared_ptr<CBMutableService>&, const NSError& error) override;
    void peripheralManagerDidStartAdvertising(CBPeripheralManager& manager, const NSError& error) override;
    void peripheralManagerDidReceiveWriteRequests(CBPeripheralManager& manager,
                                                  const std::vector<std::shared_ptr<CBATTRequest>>& requests) override;
    void peripheralManagerDidReceiveReadRequest(CBPeripheralManager& manager, const std::shared_ptr<CBATTRequest>& request) override;
    void centralDidSubscribeToCharacteristic(CBPeripheralManager&, const std::shared_ptr<CBCentral>&,
                                             const std::shared_ptr<CBMutableCharacteristic>& characteristic) override;
    void centralDidUnsubscribeFromCharacteristic(CBPeripheralManager&, const std::shared_ptr<CBCentral>& central,
                                                 const std::shared_ptr<CBMutableCharacteristic>& characteristic) override;
    void centralDidDisconnect(CBPeripheralManager&, const std::shared_ptr<CBCentral>& central) override;
    void peripheralManagerIsReadyToUpdateSubscribers(CBPeripheralManager&) override;

protected:
    void didMake() override;

private:
    using Characteristic = std::shared_ptr<CBMutableCharacteristic>;
    using Packets = std::deque<Data>;
    void initializeTessalineService();
    void processIncomingData(const Data& packet);
    void configureWithMaxWriteLength(int32_t maxWriteLength, const CBCentral& central);
    void stopAwaitingReset();
    void sendAck(int32_t packetId, bool positive);
    void addOrSendPayloads(const std::vector<Data>& payloads, Packets& queue);
    bool notify(const Data& packet) { return peripheralManager_->updateValue(packet, outgoing_, linkCentral_); }
    bool processQueue(Packets& queue);
    bool processAckAndDataQueues();

    // Pairing, in pairing_confirmation.cc.
    void handlePairingConfirmation(CBPeripheralManager& manager, CBATTRequest& request);
    void handleDecommissionRequest(CBPeripheralManager& manager, CBATTRequest& request);
    void doPostPairingTasksIfDue();
    void doPostPairingTasks();

    std::shared_ptr<CBPeripheralManager> peripheralManager_;
    std::shared_ptr<CBMutableService> tlmService_;
    Characteristic outgoing_, incoming_, reset_, reconnect_, pairingConfirmation_, decommission_;
    Packets ackQueue_, dataQueue_;  // what the radio has not taken; at most one acknowledgement
    std::shared_ptr<BXRDataReceiverProtocol> dataReceiver_;
    std::weak_ptr<BXEDataSenderDelegate> dataSenderDelegate_;
    bool sentReconnectSignal_ = false;
    std::shared_ptr<Timer> awaitingReset_;  // the watch's answer to the signal
    bool gotResetSignal_ = false;           // the link is open; else nothing is sent or heard
    std::string linkCentral_;               // who has opened it; nobody else is told or heard
    bool alreadyRestoredState_ = false;
};

/// Splits a packet from the watch, in either role: its acknowledgement goes to the sender, its payload to the receiver.
void processLinkPacket(const Data& packet, const std::weak_ptr<BXEDataSenderDelegate>& sender, BXRDataReceiverProtocol& receiver);

}  // namespace dulm
