#pragma once
#include "platform/bluetooth/radio.h"
#include "simulator/watch/watch.h"

namespace dulm::watch {

/// Lets a watch be paired, also one that has a phone: nobody needs to reset it. A phone that shows it back is asked to confirm, and is
/// the watch's phone from then on, over restarts too, until that phone says that it has another watch. Lives on the watch's queue.
class Pairing : public NSObject, public PhoneChoice, public BluetoothRadioListener {
public:
    /// Before the watch is started. The id is told apart from other watches nearby by two bytes.
    Pairing(std::shared_ptr<Watch> watch, std::string id) : watch_(std::move(watch)), id_(std::move(id)) {}
    std::string name() const;  // as phones list it
    void cancel();             // the wearer has given up
    void show();               // once more, after the radio was off

    std::function<void()> onPaired;

    bool wants(const CBPeripheral& phone, const CBAdvertisement& advertisement) override;
    CBUUID question() override;
    bool accepts(const CBPeripheral& phone, const Data& answer) override;
    void radioWasHeard() override { watch_->lookForAnotherPhone(); }

protected:
    void didMake() override;

private:
    std::string manufacturerData() const { return "\xff\xff" + id_ + std::string(1, attempts_); }

    const std::shared_ptr<Watch> watch_;
    const std::string id_;
    char attempts_ = 0;
    bool isConfirming_ = false;  // the phone has shown us back
};

}  // namespace dulm::watch
