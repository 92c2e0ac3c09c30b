/*
 * Publishes the phone's Bluetooth service and carries the link to the watch over it. Once
 * Bluetooth is on, the service is added or taken over from a restored state, then advertised, and
 * subscribers get a reconnect signal. The watch answers by writing its packet size to the reset
 * characteristic, which opens the link; until then data is dropped in both directions. After that,
 * writes go to the receiver and the sender, while outgoing acks and data wait in two queues until
 * the radio takes them.
 */
#include "watch_link/bluetooth/peripheral_controller.h"

#include "foundation/config/flags.h"
#include "foundation/config/user_preferences.h"
#include "foundation/logging/log.h"
#include "platform/system/device.h"
#include "platform/system/notification_center.h"
#include "watch_link/bluetooth/data_receiver.h"
#include "watch_link/bluetooth/watch_service.h"
#include "watch_link/settings/settings_manager.h"
#include "watch_link/transport/wire_processor.h"
#include "watch_link/wearable_service.h"

namespace dulm {

// The system files the published services under this name and hands them back when it starts the
// program again; under another name they wouldn't be found.
constexpr const char* restoreIdentifier = "com.quemba.Tessaline.peripheral";
// How long the watch may take to answer a reconnect signal before it is sent once more.
constexpr Duration reconnectPatience = 10s;

// Byte 0 holds the flags, byte 1 the number of the packet that an ack speaks of, and byte 2 goes
// to the receiver along with the data. One packet can carry an ack and data at once, so both parts
// are looked at in turn.
void processLinkPacket(const Data& packet, const std::weak_ptr<BXEDataSenderDelegate>& sender, BXRDataReceiverProtocol& receiver) {
    if (packet.size() < 2) return logError("Dropping a packet of %zu bytes #ble", packet.size());
    if (packet[0] & linkAckFlag)
        if (auto alive = sender.lock()) alive->processReceivedAck(!(packet[0] & linkNackFlag), packet[1]);
    // A bare ack, as sendAck builds it, has only two bytes and ends here; the check also covers
    // the reading of byte 2.
    if (packet.size() >= size_t(linkHeaderSize)) receiver.handleIncomingData(packet.subdata(linkHeaderSize), packet[2]);
}

void BXRPeripheralController::start() {
    // Nothing is published yet: that waits for the manager's report that Bluetooth is on.
    peripheralManager_ = make<CBPeripheralManager>(weak(this), BXRWearableService::sharedInstance().bluetoothQueue(), restoreIdentifier);
    doPostPairingTasksIfDue();
}

void BXRPeripheralController::didMake() {
    NSNotificationCenter::defaultCenter().addObserver(
        this, kJEUPrefDidChangeNotification, nullptr, [this](const NSNotification& notification) {
            auto changed = notification.userInfo.find(kJEUPref);
            // The notification comes for other preferences too; only a new advertised name
            // concerns the radio.
            if (changed == notification.userInfo.end() || changed->second != Value(kJEUPrefTessalineAdvertisementName)) return;
            // Moves over to the Bluetooth queue, where the link's state is used. The weak hold
            // lets the block lapse if the controller has gone by then.
            BXRWearableService::dispatchAsyncToBluetoothQueue(weakly(this, [this] {
                shutdown();
                startAdvertising({});
            }));
        });
}

// Publishing

void BXRPeripheralController::peripheralManagerDidUpdateState(CBPeripheralManager& manager) {
    if (manager.state() != CBManagerState::PoweredOn) {
        logError("Peripheral not on #ble");
        if (!manager.isAdvertising()) return;
        logError("Stopping advertising #ble");
        return manager.stopAdvertising();
    }
    logError("Peripheral powered on #ble");
    // Restored services are spared only once. When Bluetooth goes off and on later, the flag is
    // down and the service is published anew.
    if (std::exchange(alreadyRestoredState_, false)) {
        startAdvertising({});
        return logError("Already restored state, turn on advertising. Not resetting and republishing. #ble");
    }
    // Clears what may still be published, so that the service isn't there twice.
    manager.removeAllServices();
    initializeTessalineService();
}

void BXRPeripheralController::initializeTessalineService() {
    // Hides the function of the same name within this method, which is why that one is called with
    // its namespace.
    auto make = [](const char* uuid, unsigned properties, unsigned permissions) {
        return dulm::make<CBMutableCharacteristic>(uuid, properties, permissions);
    };
    // Needs no permissions, as the watch can neither read nor write it: values leave only as
    // notifications, and only over an encrypted link. The same goes for the reconnect
    // characteristic.
    outgoing_ = make(watchService::outgoing, CBCharacteristicPropertyNotifyEncryptionRequired, 0);
    incoming_ = make(watchService::incoming, CBCharacteristicPropertyWriteWithoutResponse, CBAttributePermissionsWriteEncryptionRequired);
    reset_ = make(watchService::reset, CBCharacteristicPropertyWriteWithoutResponse, CBAttributePermissionsWriteEncryptionRequired);
    reconnect_ = make(watchService::reconnect, CBCharacteristicPropertyNotifyEncryptionRequired, 0);
    pairingConfirmation_ =
        make(watchService::pairingConfirmation, CBCharacteristicPropertyRead, CBAttributePermissionsReadEncryptionRequired);
    decommission_ = make(watchService::decommission, CBCharacteristicPropertyRead, CBAttributePermissionsReadEncryptionRequired);
    tlmService_ = dulm::make<CBMutableService>(watchService::service, true);
    // The order counts: the pairing test reaches the confirmation by a fixed number that goes with
    // its fifth place.
    tlmService_->characteristics = {outgoing_, incoming_, reset_, reconnect_, pairingConfirmation_, decommission_};
    peripheralManager_->addService(tlmService_);
}

void BXRPeripheralController::peripheralManagerWillRestoreState(CBPeripheralManager&,
                                                                const std::vector<std::shared_ptr<CBMutableService>>& services) {
    logError("Trying to restore state for peripheral: %@ #ble", services);
    // Pairs each id with the member that it belongs in, so that the loop below can sort the
    // restored characteristics whatever their order.
    const std::pair<CBUUID, Characteristic*> known[] = {{watchService::outgoing, &outgoing_},
                                                        {watchService::incoming, &incoming_},
                                                        {watchService::reset, &reset_},
                                                        {watchService::reconnect, &reconnect_},
                                                        {watchService::pairingConfirmation, &pairingConfirmation_},
                                                        {watchService::decommission, &decommission_}};
    for (auto& service : services) {
        if (service->uuid != watchService::service) continue;
        tlmService_ = service;
        for (auto& characteristic : service->characteristics) {
            logError("Recovering characteristic with UUID %@ #ble", characteristic->uuid.string());
            for (auto& [uuid, place] : known)
                if (uuid == characteristic->uuid) *place = characteristic;
            logError("Subscribed centrals: %@ #ble", characteristic->subscribedCentrals);
        }
    }
    // All six or none: if one is missing, the flag stays down, and the next report that Bluetooth
    // is on publishes everything afresh and overwrites what was found here.
    alreadyRestoredState_ = outgoing_ && incoming_ && reset_ && reconnect_ && pairingConfirmation_ && decommission_;
    if (!alreadyRestoredState_) logError("One of the characteristics was nil upon recovery, abandon recovery. #ble");
}

void BXRPeripheralController::peripheralManagerDidAddService(CBPeripheralManager&, const std::shared_ptr<CBMutableService>&,
                                                             const NSError& error) {
    if (error) return logError("Error adding service: %@ #ble", error);
    // Waits for the service to be in place, so that a watch drawn by the advertisement finds it.
    startAdvertising({});
}

void BXRPeripheralController::startAdvertising(const std::vector<std::string>& services) {
    // A running advertisement keeps its old name and services, so it has to end before the new one
    // begins.
    if (peripheralManager_->isAdvertising()) peripheralManager_->stopAdvertising();
    const std::string name = BXRUserPreferences::defaultUserPreferences().valueForKey(kJEUPrefTessalineAdvertisementName).string();
    std::vector<CBUUID> uuids(services.begin(), services.end());
    // An empty list stands for the link's own service.
    if (uuids.empty()) uuids = {watchService::service};
    peripheralManager_->startAdvertising(name.empty() ? UIDevice::current().name : name, uuids);
}

void BXRPeripheralController::peripheralManagerDidStartAdvertising(CBPeripheralManager& manager, const NSError& error) {
    if (error) return logError("Error advertising service: %@ #ble", error);
    if (manager.state() != CBManagerState::PoweredOn) return logError("Error starting advertising: peripheral manager not on! #ble");
    logInfo("Peripheral manager started advertising #ble");
    // Only if no signal has been accepted so far; a mere restart of the advertising doesn't make
    // the watch open its link again.
    if (!sentReconnectSignal_) sendReconnectSignal();
}

void BXRPeripheralController::sendReconnectSignal() {
    if (!reconnect_) return;  // nothing is published yet
    logInfo("Sending reconnect signal #ble");
    const bool ignoresOthers = BXRFlags::flags().ignoreUnknownTessalineDevices();  // then none of them may hold the signal up
    const auto watch = ignoresOthers ? BXRSettingsManager::sharedInstance().connectedDeviceUUID() : std::nullopt;
    // False when the radio has no room. The flag then stays down, and
    // peripheralManagerIsReadyToUpdateSubscribers tries again.
    sentReconnectSignal_ = peripheralManager_->updateValue(Data(std::string("reconnect")), reconnect_, watch);
    // Ends the former wait, so that only one timer runs however often the signal is sent.
    stopAwaitingReset();
    // Each signal starts the next wait, so it is repeated every 10 s until the watch writes to the
    // reset characteristic. If nobody is subscribed when the time is up, the chain ends.
    awaitingReset_ = BXRWearableService::sharedInstance().bluetoothQueue()->after(reconnectPatience, weakly(this, [this] {
                                                                                      if (!reconnect_->subscribedCentrals.empty())
                                                                                          sendReconnectSignal();  // it may have got lost
                                                                                  }));
}

void BXRPeripheralController::stopAwaitingReset() {
    if (const auto timer = std::exchange(awaitingReset_, nullptr)) timer->invalidate();
}

// From the watch

void BXRPeripheralController::centralDidSubscribeToCharacteristic(CBPeripheralManager&, const std::shared_ptr<CBCentral>&,
                                                                  const std::shared_ptr<CBMutableCharacteristic>& characteristic) {
    logInfo("Central subscribed to characteristic: %@ #ble", characteristic->uuid.string());
}

void BXRPeripheralController::centralDidUnsubscribeFromCharacteristic(CBPeripheralManager&, const std::shared_ptr<CBCentral>& central,
                                                                      const std::shared_ptr<CBMutableCharacteristic>& characteristic) {
    logInfo("Central unsubscribed to characteristic: %@ #ble", characteristic->uuid.string());
    const auto connectedDevice = BXRSettingsManager::sharedInstance().connectedDeviceUUID();
    // A stranger that leaves doesn't end the link. While no watch is known yet, anybody's leaving
    // counts.
    if (connectedDevice && *connectedDevice != central->identifier) return;
    BXRWearableService::sharedInstance().setDisconnected();
}

/// For a watch that has opened the link without subscribing to anything.
void BXRPeripheralController::centralDidDisconnect(CBPeripheralManager&, const std::shared_ptr<CBCentral>& central) {
    // The flag has to be asked as well: linkCentral_ still names the last watch after clearState
    // has closed the link.
    if (gotResetSignal_ && central->identifier == linkCentral_) BXRWearableService::sharedInstance().setDisconnected();
}

/// A watch may offer more than the radio carries.
static int32_t maxWriteLengthFromCharacteristic(const CBATTRequest& request) {
    // The watch writes the size as text. An offer above the radio's maximum is cut down to it, and
    // a negative one counts as 0. Less the header, the result can fall below 1, which
    // configureWithMaxWriteLength turns down.
    const int64_t packetSize = std::clamp<int64_t>(integerFromText(request.value.view()), 0, CBCentral::maximumUpdateValueLength);
    return int32_t(packetSize) - linkHeaderSize;
}

void BXRPeripheralController::peripheralManagerDidReceiveWriteRequests(CBPeripheralManager& manager,
                                                                       const std::vector<std::shared_ptr<CBATTRequest>>& requests) {
    auto& settings = BXRSettingsManager::sharedInstance();
    auto connectedDevice = settings.connectedDeviceUUID();
    for (auto& request : requests) {
        // The first to write becomes the phone's watch when none is known. The setting is read
        // back, so the check below goes by what was really stored.
        if (!connectedDevice) {
            logError("Setting connected device as it is not set yet, and someone is talking to us #ble");
            settings.setConnectedDeviceUUID(request->central->identifier);
            connectedDevice = settings.connectedDeviceUUID();
        }
        // Leaves the loop, so the requests after a stranger's aren't handled either.
        if (BXRFlags::flags().ignoreUnknownTessalineDevices() && request->central->identifier != connectedDevice) break;
        // Data counts only from the one that opened the link. A reset is taken from others too,
        // and moves the link to them.
        if (request->characteristic == incoming_ && request->central->identifier == linkCentral_)
            processIncomingData(request->value);
        else if (request->characteristic == reset_)
            configureWithMaxWriteLength(maxWriteLengthFromCharacteristic(*request), *request->central);
    }
    // One answer, given to the first request, stands for the whole batch, also when some of it was
    // passed over.
    manager.respondToRequest(requests.at(0), CBATTError::Success);
}

void BXRPeripheralController::processIncomingData(const Data& packet) {
    // The receiver is made when the link opens, so the flag also guards the pointer.
    if (gotResetSignal_) processLinkPacket(packet, dataSenderDelegate_, *dataReceiver_);
}

void BXRPeripheralController::configureWithMaxWriteLength(int32_t maxWriteLength, const CBCentral& central) {
    logInfo("Got write to reset state characteristic #ble");
    // At least one byte must fit behind the header. Turned down here, before anything is changed,
    // the request leaves an open link with its queues and receiver as they were.
    if (maxWriteLength < 1) {
        logError("The watch's packets have no room for data; asking it to open the link anew #ble");
        return sendReconnectSignal();
    }
    stopAwaitingReset();
    linkCentral_ = central.identifier;
    // What still waits belongs to the former link, and the watch would take it for part of the new
    // one.
    ackQueue_.clear();
    dataQueue_.clear();
    auto& service = BXRWearableService::sharedInstance();
    service.setConnecting();
    // A new receiver and stream, so that a message cut off halfway on the former link isn't
    // continued with the new one's bytes.
    dataReceiver_ = make<BXRDataReceiver>(make<BXRBTLEInputStream>(service.wireProcessor()));
    if (auto sender = dataSenderDelegate_.lock()) sender->setupWithMaxWriteLength(maxWriteLength);
    // Comes last, so that on a first opening nothing is accepted before the receiver and the
    // sender are set up.
    gotResetSignal_ = true;
}

// To the watch

void BXRPeripheralController::clearState() {
    // Closes the link for both directions until the next reset. The receiver and linkCentral_
    // stay, and lie idle behind this flag.
    gotResetSignal_ = false;
    ackQueue_.clear();
    dataQueue_.clear();
}

// True means that the packet was queued or handed to the radio, not that the watch has it; false
// means that no link is open and the packet is dropped.
bool BXRPeripheralController::sendData(const Data& packet) {
    if (!gotResetSignal_) return false;
    sendAllData({packet});
    return true;
}

void BXRPeripheralController::sendAllData(const std::vector<Data>& packets) {
    if (gotResetSignal_) addOrSendPayloads(packets, dataQueue_);
}

void BXRPeripheralController::sendAck(int32_t packetId, bool positive) {
    if (!gotResetSignal_) return;
    ackQueue_.clear();  // the newer one says it all
    // Two bytes: the flags, and the low byte of the number, so packet 300 is acknowledged as 44.
    // If only an older ack was waiting, both queues are empty by now and this one is tried at
    // once.
    addOrSendPayloads({Data(std::string{char(positive ? linkAckFlag : linkAckFlag | linkNackFlag), char(packetId)})}, ackQueue_);
}

void BXRPeripheralController::addOrSendPayloads(const std::vector<Data>& payloads, Packets& queue) {
    // Has to be asked before the insertion, after which the queue would no longer be empty. A
    // packet left in either queue means that the radio refused the last one.
    const bool idle = ackQueue_.empty() && dataQueue_.empty();
    queue.insert(queue.end(), payloads.begin(), payloads.end());
    if (idle) processQueue(queue);  // else the radio is busy, and will say when it has room
}

bool BXRPeripheralController::processQueue(Packets& queue) {
    while (!queue.empty()) {
        // A refused packet stays at the front, so it is neither lost nor overtaken when the radio
        // has room again.
        if (!notify(queue.front())) return false;
        queue.pop_front();
    }
    return true;
}

bool BXRPeripheralController::processAckAndDataQueues() {
    while (!ackQueue_.empty() && !dataQueue_.empty()) {
        // Saves a packet by putting the ack in the first two bytes of the data packet, in place of
        // its own. An ack for packet 7 and data with the number 5 travel as flags, 7, 5 and then
        // the data.
        const Data merged(ackQueue_.front().string() + dataQueue_.front().string().substr(2));
        // Both stay queued when the radio refuses, and are merged anew next time, perhaps with a
        // newer ack.
        if (!notify(merged)) return false;
        ackQueue_.pop_front();
        dataQueue_.pop_front();
    }
    return true;
}

void BXRPeripheralController::peripheralManagerIsReadyToUpdateSubscribers(CBPeripheralManager&) {
    if (!sentReconnectSignal_) sendReconnectSignal();
    // After the merging at most one queue has anything left. The first refusal stops the rest, as
    // the radio will report again when it has room.
    if (processAckAndDataQueues() && processQueue(ackQueue_)) processQueue(dataQueue_);
}

}  // namespace dulm
