/*
 * Runs the link with the phone as Bluetooth central. Scanning, connecting and discovery follow one
 * another as callbacks, each of which starts the next step. They share the watch in hand and its
 * write characteristic; cleanup() lets go of both, and startAnew() scans again after that. Writing
 * the packet size to the reset characteristic opens the link, and the handshake follows once
 * notifications from the watch are on.
 */
#include "watch_link/bluetooth/central_controller.h"

#include "foundation/config/user_preferences.h"
#include "foundation/logging/log.h"
#include "watch_link/bluetooth/data_receiver.h"
#include "watch_link/bluetooth/peripheral_controller.h"
#include "watch_link/bluetooth/watch_service.h"
#include "watch_link/transport/handshake.h"
#include "watch_link/transport/wire_processor.h"
#include "watch_link/wearable_service.h"

namespace dulm {

constexpr const char* restoreIdentifier = "com.quemba.Tessaline.central";
// This counts the header too: the watch is told 155, while the data sender is told 155 - 3 = 152
// bytes of payload.
constexpr int packetSize = 155;

void BXRCentralController::didMake() {
    BXRWearableService::dispatchSyncToBluetoothQueue([this] {
        centralManager_ = make<CBCentralManager>(weak(this), BXRWearableService::sharedInstance().bluetoothQueue(), restoreIdentifier);
    });
}

// Finding the watch

void BXRCentralController::centralManagerDidUpdateState(CBCentralManager& manager) {
    // A radio that is switched off drops the watch here, and the same callback starts the search
    // again when the radio is back.
    manager.state() == CBManagerState::PoweredOn ? startScanning() : cleanup();
}

void BXRCentralController::startScanning() {
    // After shutdown() a late state or disconnect callback may still arrive, and without this
    // check it would start a new scan.
    if (!isShutDown_) centralManager_->scanForPeripherals({watchService::service}, true);
}

void BXRCentralController::centralManagerDidDiscoverPeripheral(CBCentralManager& manager, const std::shared_ptr<CBPeripheral>& peripheral,
                                                               const CBAdvertisement& advertisement) {
    const std::string wanted = BXRUserPreferences::defaultUserPreferences().valueForKey(kJEUPrefTessalineScanningName).string();
    // The first match is taken and later ones are ignored while it is held. The preference is
    // compared as a prefix, so "Tess" finds "Tess 1A2B"; an empty one would fit every name and is
    // therefore ruled out.
    if (discoveredPeripheral_ || wanted.empty() || !advertisement.localName.value_or("").starts_with(wanted)) return;
    manager.stopScan();
    discoveredPeripheral_ = peripheral;
    manager.connectPeripheral(peripheral);
}

void BXRCentralController::centralManagerDidConnectPeripheral(CBCentralManager&, const std::shared_ptr<CBPeripheral>& peripheral) {
    // The results of the discovery go to the delegate, so it has to be set first.
    peripheral->delegate = weak(this);
    peripheral->discoverServices({watchService::service});
}

void BXRCentralController::centralManagerDidDisconnectPeripheral(CBCentralManager&, const std::shared_ptr<CBPeripheral>&, const NSError&) {
    startAnew();
}

void BXRCentralController::centralManagerDidFailToConnectPeripheral(CBCentralManager&, const std::shared_ptr<CBPeripheral>&,
                                                                    const NSError& error) {
    logError("Unable to connect to peripheral: %@", error);
    startAnew();
}

void BXRCentralController::peripheralDidDiscoverServices(CBPeripheral& peripheral, const NSError& error) {
    if (error) {
        logError("Error discovering service: %@", error);
        // No scan is started here: cancelling the connection brings the disconnect callback, and
        // that one calls startAnew().
        return cleanup();
    }
    for (auto& service : peripheral.services)
        if (service->uuid == watchService::service) return peripheral.discoverCharacteristics(service);
    logError("Didn't find tessaline service");
    cleanup();
}

void BXRCentralController::cleanup() {
    // Both fields are emptied before anything else, so a repeated call ends at the check below and
    // sendData() refuses packets from here on.
    const auto watch = std::exchange(discoveredPeripheral_, nullptr);
    writeCharacteristic_ = nullptr;
    if (!watch) return;
    // Cut off first, so that what the calls below cause at the old watch is no longer reported
    // here.
    watch->delegate.reset();
    for (auto& service : watch->services)
        for (auto& characteristic : service->characteristics)
            if (characteristic->isNotifying) watch->setNotifyValue(false, characteristic);
    centralManager_->cancelPeripheralConnection(watch);
}

void BXRCentralController::startAnew() {
    // The search must come second: while a watch is still held, every advertisement is ignored.
    cleanup();
    startScanning();
}

void BXRCentralController::shutdown() {
    // The flag is set first because the cancelled connection is reported as a disconnect, which
    // would otherwise scan again. Stopping the scan at the end covers the case that no watch had
    // been found yet.
    isShutDown_ = true;
    cleanup();
    centralManager_->stopScan();
}

// Opening the link

void BXRCentralController::peripheralDidDiscoverCharacteristics(CBPeripheral& peripheral, const std::shared_ptr<CBService>& service,
                                                                const NSError& error) {
    if (error) {
        logError("Error discovering characteristic: %@", error);
        return cleanup();
    }
    const auto sender = dataSenderDelegate_.lock();
    // The sender forgets its old packets and numbers from 0 before the reset below is written, so
    // nothing of the former link is sent on the new one.
    if (sender) sender->setupWithMaxWriteLength(packetSize - linkHeaderSize);
    for (auto& characteristic : service->characteristics) {
        if (characteristic->uuid == watchService::outgoing) {
            peripheral.setNotifyValue(true, characteristic);
        } else if (characteristic->uuid == watchService::incoming) {
            writeCharacteristic_ = characteristic;
            if (sender) sender->dataSenderIsReadyToSendMoreData();
        } else if (characteristic->uuid == watchService::reset) {
            auto& link = BXRWearableService::sharedInstance();
            // While the link counts as disconnected, the receiver drops packets and the sender
            // takes none, so the state changes before the watch hears of the opening.
            link.setConnecting();
            dataReceiver_ = make<BXRDataReceiver>(make<BXRBTLEInputStream>(link.wireProcessor()));  // the watch counts from 0 again
            // The size travels as decimal text, the three characters "155", not as a binary
            // number.
            peripheral.writeValue(Data(std::to_string(packetSize)), characteristic, false);
        }
    }
}

void BXRCentralController::peripheralDidUpdateNotificationState(CBPeripheral&, const std::shared_ptr<CBCharacteristic>& characteristic,
                                                                const NSError&) {
    // The callback also reports that notifications were switched off. The handshake has to wait
    // for them, since the watch's packets arrive as updates of this characteristic.
    if (characteristic->uuid != watchService::outgoing || !characteristic->isNotifying) return;
    // Sending waits for this queue, so it can't be done here.
    mainQueue()->async([] { BXRWearableService::sharedInstance().tessalineTransport()->performConnectionHandshake(); });
}

// Packets

void BXRCentralController::peripheralDidUpdateValue(CBPeripheral&, const std::shared_ptr<CBCharacteristic>& characteristic,
                                                    const NSError& error) {
    if (error) return logError("Error updating value for characterisitic: %@", error);
    if (characteristic->uuid == watchService::outgoing) processLinkPacket(characteristic->value, dataSenderDelegate_, *dataReceiver_);
}

// True means that the platform was given the packet, not that the watch has it; a loss shows in
// the missing acknowledgement.
bool BXRCentralController::sendData(const Data& packet) {
    if (!discoveredPeripheral_ || !writeCharacteristic_) {
        logError("Can't send data to peripheral");
        return false;
    }
    discoveredPeripheral_->writeValue(packet, writeCharacteristic_, false);
    return true;
}

// Stops at the first refusal, so no later packet overtakes an earlier one. The data sender still
// keeps them all and repeats them after its time-out.
void BXRCentralController::sendAllData(const std::vector<Data>& packets) {
    for (auto& packet : packets)
        if (!sendData(packet)) return;
}

void BXRCentralController::sendAck(int32_t packetId, bool positive) {
    if (!discoveredPeripheral_ || !writeCharacteristic_) return logError("Can't send ack data to peripheral");
    // Two bytes without an id of their own, as there is no payload: 02 07 acknowledges packet 7,
    // and 03 07 asks for it again.
    const Data ack(std::string{char(positive ? linkAckFlag : linkAckFlag | linkNackFlag), char(packetId)});
    discoveredPeripheral_->writeValue(ack, writeCharacteristic_, false);
}

void BXRCentralController::peripheralDidWriteValue(CBPeripheral&, const std::shared_ptr<CBCharacteristic>& characteristic,
                                                   const NSError& error) {
    if (error) return logError("Error writing to characteristic: %@, %@", characteristic->uuid.string(), error.localizedDescription());
    logInfo("Sucessfully wrote to characteristic: %@", characteristic->uuid.string());
}

}  // namespace dulm
