#pragma once
#include "platform/dispatch/process.h"
#include "watch_link/transport/message_transport.h"

namespace dulm {

/// Introduces the phone to the watch.
class BXRTransport : public NSObject {
public:
    explicit BXRTransport(std::shared_ptr<BXRMessageWriter> messageWriter) : messageWriter_(std::move(messageWriter)) {}
    void performConnectionHandshake();

private:
    const std::shared_ptr<BXRMessageWriter> messageWriter_;
};

/// Hears the watch introduce itself, and decides whether the two can talk. If so, the link is connected; if not, the
/// connection timer will ask the watch to try again.
class BXRHandshakeReceiver : public NSObject {
public:
    void handleMessage(const BFZMessage& message);
    static bool checkVersionCompatibility(int32_t peerVersion, int32_t peerMinWireVersion);
};

}  // namespace dulm
