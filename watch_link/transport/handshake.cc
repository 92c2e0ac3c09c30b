/*
 * Sends the phone's introduction and judges the watch's. If the wire versions fit, the watch's
 * introduction goes to the wire processor and the queue writer, the link becomes connected, a
 * phone in peripheral mode introduces itself in turn, and the sync message goes last.
 */
#include "watch_link/transport/handshake.h"

#include "foundation/logging/log.h"
#include "watch_link/data/node.h"
#include "watch_link/transport/queue_writer.h"
#include "watch_link/transport/wire_processor.h"
#include "watch_link/wearable_service.h"

namespace dulm {

constexpr int32_t wireVersion = 1, minWireVersion = 1;
constexpr int32_t handshakeQueueId = 1;

void BXRTransport::performConnectionHandshake() {
    const auto node = BXRWearableService::sharedInstance().node();
    auto message = make<BFZMessage>();
    const auto connect = make<BFZConnect>();
    connect->setNodeId(node->nodeId());
    connect->setNodeName(node->nodeName());
    connect->setWireVersion(wireVersion);
    connect->setMinWireVersion(minWireVersion);
    message->setConnect(connect);
    messageWriter_->writeMessage(message, handshakeQueueId, BXRMessageTypeHandshake);
}

/// Versions are compared as unsigned numbers: a negative one counts as very large.
bool BXRHandshakeReceiver::checkVersionCompatibility(int32_t peerVersion, int32_t peerMinWireVersion) {
    const auto peer = uint64_t(int64_t(peerVersion)), peerMinimum = uint64_t(int64_t(peerMinWireVersion));
    // An older peer has to reach our minimum; otherwise the peer's own minimum decides. With both
    // of ours at 1, version 0 is refused, version 3 with minimum 1 is accepted, and version 3 with
    // minimum 2 is refused.
    return peer < wireVersion ? peer >= minWireVersion : wireVersion >= peerMinimum;
}

void BXRHandshakeReceiver::handleMessage(const BFZMessage& message) {
    const auto connect = message.connect();
    if (!checkVersionCompatibility(connect->wireVersion(), connect->minWireVersion())) return logError("Incompatible wire version");
    logInfo("Peer handshake connect succeeded, peer version: %d #ble", connect->wireVersion());
    logInfo("Peer connect info: %@ #ble", connect);

    auto& service = BXRWearableService::sharedInstance();
    // Both know the peer before `setConnected()`, so what that sets off finds it in place.
    service.wireProcessor()->setConnectOfPeer(connect);
    service.queueWriter()->setConnectOfPeer(connect);
    service.setConnected();
    if (service.inPeripheralMode()) service.tessalineTransport()->performConnectionHandshake();
    service.sendSyncMessage();
}

}  // namespace dulm
