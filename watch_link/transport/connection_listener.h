#pragma once
#include <cstdint>

namespace dulm {

enum BXRConnectionState : int64_t {
    BXRConnectionStateNone = 0,          // the link was never brought up
    BXRConnectionStateDisconnected = 1,  // no usable link; every bring-up starts here
    BXRConnectionStateConnecting = 2,    // packets travel, but the watch has not introduced itself yet
    BXRConnectionStateConnected = 3,
};

/// Hears of the link's state, on the main queue or on the Bluetooth queue, as it has asked.
class BXRConnectionListener {
public:
    virtual ~BXRConnectionListener() = default;
    virtual void onPeerConnected() {}
    virtual void onPeerConnecting() {}
    virtual void onPeerDisconnected() {}
};

}  // namespace dulm
