#pragma once
#include <map>

#include "platform/base/data.h"
#include "platform/dispatch/process.h"

namespace dulm {

/// What a device says of itself while it can be connected to.
struct RadioAdvertisement {
    std::string name;
    std::vector<std::string> services = {};        // UUIDs
    Data manufacturerData = {};                    // two bytes say whose, the rest is theirs
    std::map<std::string, Data> serviceData = {};  // by the UUID of a service
    int signalStrength = -60;                      // in dBm, as whoever listens hears it
    friend bool operator==(const RadioAdvertisement&, const RadioAdvertisement&) = default;
};

/// What the radio tells. All calls arrive on the listener's queue.
class BluetoothRadioListener {
public:
    virtual ~BluetoothRadioListener() = default;
    virtual void radioDidChangePower() {}
    virtual void radioDidHear(const std::string& /*device*/, const RadioAdvertisement&) {}  // while scanning, again and again
    virtual void radioWasHeard() {}                                                         // by somebody who scans, again and again
    virtual void radioDidConnect(const std::string& /*device*/) {}
    virtual void radioDidFailToConnect(const std::string& /*device*/) {}
    virtual void radioDidDisconnect(const std::string& /*device*/) {}
    virtual void radioDidReceive(const std::string& /*device*/, const Data& /*packet*/) {}
    virtual void radioHasRoom(const std::string& /*device*/) {}  // once, after a send was refused
};

/// One device's radio: it finds other devices, is found by them, and carries packets between two that are connected. The
/// packets are those of Bluetooth's attribute protocol (ATT), one PDU each, over an encrypted connection; so whoever wants to
/// drive real hardware implements this class over its L2CAP channel 4, and nothing else.
///
/// Operations may be called on any queue.
class BluetoothRadio : public NSObject {
public:
    enum Role { Peripheral, Central };  // who offers services, and who comes to use them

    /// The radio of the running process: one over local sockets, unless somebody has set another.
    static std::shared_ptr<BluetoothRadio> current();
    static void setCurrent(std::shared_ptr<BluetoothRadio> radio);

    virtual void setListener(Role role, std::weak_ptr<BluetoothRadioListener> listener, QueueRef queue) = 0;
    virtual bool isPoweredOn() const { return true; }

    virtual void advertise(const RadioAdvertisement& advertisement) = 0;
    virtual void stopAdvertising() = 0;  // who is connected stays so

    virtual void scan(bool enabled) = 0;
    virtual void connect(const std::string& device) = 0;  // waits until the device is there
    virtual void disconnect(Role role, const std::string& device) = 0;

    /// False when there is no room: the packet is not sent, and `radioHasRoom` follows.
    virtual bool send(Role role, const std::string& device, const Data& packet) = 0;

    /// What the phone's system remembers for a program that is away, under its restore identifier.
    std::map<std::string, std::shared_ptr<void>> remembered;
};

}  // namespace dulm
