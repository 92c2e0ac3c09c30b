#pragma once
#include "net/dns/network_change_notifier.h"

namespace net {

/// The process's notifier while it lives; the network changes when the test says so. Make it after the message loop and before
/// whoever watches.
class ScriptedNetworkChangeNotifier : public NetworkChangeNotifier {
public:
    ConnectionType GetCurrentConnectionType() const override { return type_; }

    void ChangeIPAddress() { NotifyObserversOfIPAddressChange(); }
    /// CONNECTION_NONE: offline. The address stays.
    void SetConnectionType(ConnectionType type) {
        type_ = type;
        NotifyObserversOfConnectionTypeChange();
    }

private:
    std::atomic<ConnectionType> type_ = CONNECTION_WIFI;
};

}  // namespace net
