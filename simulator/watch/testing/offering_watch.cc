#include "simulator/watch/testing/offering_watch.h"

#include "platform/base/text.h"
#include "simulator/watch/attributes.h"

namespace dulm::watch {

void OfferingWatch::start() {
    queue->async(weakly(this, [this] { manager_ = make<CBPeripheralManager>(weak(this), queue); }));
}

void OfferingWatch::peripheralManagerDidUpdateState(CBPeripheralManager& manager) {
    if (manager.state() != CBManagerState::PoweredOn) return lost();
    toPhone_ = make<CBMutableCharacteristic>(fromPhoneId, CBCharacteristicPropertyNotifyEncryptionRequired, 0);
    fromPhone_ = make<CBMutableCharacteristic>(toPhoneId, CBCharacteristicPropertyWriteWithoutResponse,
                                               CBAttributePermissionsWriteEncryptionRequired);
    reset_ =
        make<CBMutableCharacteristic>(resetId, CBCharacteristicPropertyWriteWithoutResponse, CBAttributePermissionsWriteEncryptionRequired);
    const auto service = make<CBMutableService>(serviceId, true);
    service->characteristics = {toPhone_, fromPhone_, reset_};
    manager.removeAllServices();
    manager.addService(service);
    manager.startAdvertising(name, {serviceId});
    tell("waiting for a phone");
}

void OfferingWatch::peripheralManagerDidReceiveWriteRequests(CBPeripheralManager&,
                                                             const std::vector<std::shared_ptr<CBATTRequest>>& writes) {
    for (auto& write : writes) {
        if (write->characteristic == fromPhone_) receivePacket(write->value);
        if (write->characteristic != reset_) continue;
        tell("a phone opens the link");
        waiting_.clear();
        beginLink(size_t(std::max<int64_t>(1, integerFromText(write->value.view()) - attributeHeaderSize)));
    }
}

void OfferingWatch::centralDidUnsubscribeFromCharacteristic(CBPeripheralManager&, const std::shared_ptr<CBCentral>&,
                                                            const std::shared_ptr<CBMutableCharacteristic>&) {
    tell("the phone is gone");
    lost();
}

void OfferingWatch::phoneIsSilent() {
    tell("the phone does not answer");
    queue->async(weakly(this, [this] { lost(); }));
}

void OfferingWatch::transmit(const Data& packet) {
    waiting_.push_back(packet);
    if (waiting_.size() == 1) peripheralManagerIsReadyToUpdateSubscribers(*manager_);
}

void OfferingWatch::peripheralManagerIsReadyToUpdateSubscribers(CBPeripheralManager& manager) {
    while (!waiting_.empty() && manager.updateValue(waiting_.front(), toPhone_)) waiting_.pop_front();
}

}  // namespace dulm::watch
