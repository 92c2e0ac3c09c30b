#pragma once
#include "platform/dispatch/process.h"
#include "watch_link/transport/message_transport.h"

namespace dulm {

/// Puts payloads together to frames. Lives on the main queue; a reopened link brings a new one.
class BXRBTLEInputStream : public NSObject {
public:
    explicit BXRBTLEInputStream(std::weak_ptr<BXRWireProtocol> wireProtocol) : wireProtocol_(std::move(wireProtocol)) {}
    void handleIncomingData(const Data& payload);

private:
    std::weak_ptr<BXRWireProtocol> wireProtocol_;
    std::optional<size_t> payloadSize_;  // none while a length is awaited
    std::string buffer_;
};

}  // namespace dulm
