#include "simulator/watch/pairing.h"

#include "platform/base/encoding.h"
#include "platform/base/format.h"
#include "platform/bluetooth/radio.h"
#include "platform/storage/user_defaults.h"
#include "simulator/watch/attributes.h"

namespace dulm::watch {

constexpr const char* phoneKey = "phone";

static NSUserDefaults& memory() { return NSUserDefaults::standardUserDefaults(); }

void Pairing::didMake() {
    watch_->choice = weak(this);
    BluetoothRadio::current()->setListener(BluetoothRadio::Peripheral, weak(this), watch_->queue);
    show();
}

std::string Pairing::name() const { return watch_->name + " " + uppercaseHex(id_); }

void Pairing::show() {
    RadioAdvertisement advertisement{name()};
    advertisement.manufacturerData = Data(manufacturerData());
    BluetoothRadio::current()->advertise(advertisement);
}

void Pairing::cancel() {
    ++attempts_;
    show();
}

bool Pairing::wants(const CBPeripheral& phone, const CBAdvertisement& advertisement) {
    const CBUUID shownBack("00000000-0000-0000-0000-00" + lowercaseHex(manufacturerData()));
    auto shows = [&](const CBUUID& uuid) {
        return std::count(advertisement.serviceUUIDs.begin(), advertisement.serviceUUIDs.end(), uuid) > 0;
    };
    isConfirming_ = shows(shownBack);
    return isConfirming_ || (shows(serviceId) && memory().stringForKey(phoneKey) == phone.identifier);
}

CBUUID Pairing::question() { return isConfirming_ ? confirmationId : decommissionId; }

bool Pairing::accepts(const CBPeripheral& phone, const Data& answer) {
    const bool yes = answer == Data(std::string(1, '\1'));
    if (!isConfirming_) {
        if (yes) memory().removeObject(phoneKey);  // it has another watch
        return !yes;
    }
    if (!yes) return false;
    memory().setObject(phone.identifier, phoneKey);
    memory().synchronize();  // the phone won't look for a watch again
    if (onPaired) onPaired();
    return true;
}

}  // namespace dulm::watch
