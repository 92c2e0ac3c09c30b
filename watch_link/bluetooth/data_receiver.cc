/*
 * Puts the watch's packets in order by comparing each id with the expected one, modulo 256. The
 * expected packet is acknowledged and its payload goes to the input stream on the main queue; a
 * recent one is acknowledged again but not passed on; any other reveals a gap.
 */
#include "watch_link/bluetooth/data_receiver.h"

#include "foundation/logging/log.h"
#include "watch_link/wearable_service.h"

namespace dulm {

constexpr int32_t oldDistance = 20;  // so far back it is one that we have had

void BXRDataReceiver::handleIncomingData(const Data& payload, int32_t packetId) {
    auto& service = BXRWearableService::sharedInstance();
    const auto controller = service.tessalineController();
    if (!controller || service.connectionState() == BXRConnectionStateDisconnected)
        return logError("Dropping incoming data as we are disconnected");

    if (packetId == expectedPacketId_) {
        controller->sendAckForPacketId(packetId);
        alreadyNackedPacketId_ = false;
        expectedPacketId_ = (expectedPacketId_ + 1) % packetIds;
        mainQueue()->async([stream = inputStream_, payload] { stream->handleIncomingData(payload); });
    } else if ((expectedPacketId_ - packetId + packetIds) % packetIds <= oldDistance) {
        // When 3 is expected and 250 comes, the distance is (3 - 250 + 256) % 256 = 9, so it is a
        // repeat. The answer names the last packet received in order, here 2, not the repeated
        // one.
        controller->sendAckForPacketId((expectedPacketId_ + packetIds - 1) % packetIds);
    } else if (!std::exchange(alreadyNackedPacketId_, true)) {
        logError("Experiencing data loss.  Got packetId %d, but was expecting %d", packetId, expectedPacketId_);
        controller->sendNackForPacketId(expectedPacketId_);
    }
}

}  // namespace dulm
