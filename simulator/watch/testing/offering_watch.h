#pragma once
#include "platform/bluetooth/peripheral_manager.h"
#include "simulator/watch/watch.h"

namespace dulm::watch {

/// The same watch with Bluetooth's roles exchanged: it offers the watch service, and the phone comes to it.
class OfferingWatch : public Watch, public CBPeripheralManagerDelegate {
public:
    using Watch::Watch;
    void start() override;

    void peripheralManagerDidUpdateState(CBPeripheralManager& manager) override;
    void peripheralManagerDidReceiveWriteRequests(CBPeripheralManager&, const std::vector<std::shared_ptr<CBATTRequest>>& writes) override;
    void centralDidUnsubscribeFromCharacteristic(CBPeripheralManager&, const std::shared_ptr<CBCentral>&,
                                                 const std::shared_ptr<CBMutableCharacteristic>&) override;
    void peripheralManagerIsReadyToUpdateSubscribers(CBPeripheralManager&) override;

protected:
    void transmit(const Data& packet) override;
    void heardIntroduction() override { introduce(); }  // here the phone speaks first
    void phoneIsSilent() override;

private:
    std::shared_ptr<CBPeripheralManager> manager_;
    std::shared_ptr<CBMutableCharacteristic> toPhone_, fromPhone_, reset_;
    std::deque<Data> waiting_;  // for the radio
};

}  // namespace dulm::watch
