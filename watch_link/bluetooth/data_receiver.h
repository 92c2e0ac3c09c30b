#pragma once
#include "watch_link/bluetooth/controller.h"
#include "watch_link/transport/input_stream.h"

namespace dulm {

/// Receives the packets of one open link: hands payloads on in order, acknowledges them, and asks once for the first
/// missing one. Lives on the Bluetooth queue.
class BXRDataReceiver : public NSObject, public BXRDataReceiverProtocol {
public:
    explicit BXRDataReceiver(std::shared_ptr<BXRBTLEInputStream> inputStream) : inputStream_(std::move(inputStream)) {}
    void handleIncomingData(const Data& payload, int32_t packetId) override;

private:
    const std::shared_ptr<BXRBTLEInputStream> inputStream_;
    int32_t expectedPacketId_ = 0;
    bool alreadyNackedPacketId_ = false;  // one request a gap
};

}  // namespace dulm
