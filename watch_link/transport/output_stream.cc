/*
 * Cuts frames into payloads, queues them and offers the front one to the data sender until it
 * refuses. write() adds to the queue, and acknowledgements drain what is left; the one that
 * empties it wakes the delegate on the main thread. The queue is touched on the Bluetooth queue
 * alone, while allTaken_ is atomic because the main thread reads it as well.
 */
#include "watch_link/transport/output_stream.h"

#include "foundation/logging/log.h"
#include "watch_link/wearable_service.h"

namespace dulm {

bool BXRBTLEOutputStream::write(const Data& data, bool includeLength) {
    if (maxWriteLength_ == 0) {
        logError("Dropping a frame of %zu bytes: the link is not open #ble", data.size());
        return false;
    }
    std::vector<Data> payloads;
    if (includeLength) {
        const auto size = uint32_t(data.size());
        // Highest byte first: a frame of 300 bytes is announced as 0, 0, 1, 44.
        const uint8_t bytes[] = {uint8_t(size >> 24), uint8_t(size >> 16), uint8_t(size >> 8), uint8_t(size)};
        payloads.emplace_back(bytes, sizeof bytes);
    }
    for (size_t at = 0; at < data.size(); at += maxWriteLength_) payloads.push_back(data.subdata(at, maxWriteLength_));
    // Waits for the block, so that its references to locals stay valid and allTaken_ already
    // covers this frame.
    BXRWearableService::dispatchSyncToBluetoothQueue([&] {
        writeQueue_.insert(writeQueue_.end(), payloads.begin(), payloads.end());
        writeNextMessage();
    });
    return allTaken_;
}

// A refused payload stays at the front and is offered again at the next acknowledgement or write.
void BXRBTLEOutputStream::writeNextMessage() {
    while (!writeQueue_.empty() && dataSender_->sendData(writeQueue_.front())) writeQueue_.pop_front();
    allTaken_ = writeQueue_.empty();
}

void BXRBTLEOutputStream::dataSenderIsReadyToSendMoreData() {
    if (allTaken_) return;
    writeNextMessage();
    if (!allTaken_) return;
    mainQueue()->async(weakly(this, [this] {
        const auto delegate = writeCompletionDelegate_.lock();
        if (delegate && allTaken_) delegate->okToSendMoreData();  // else the main thread has written more meanwhile
    }));
}

void BXRBTLEOutputStream::setupWithMaxWriteLength(int32_t maxWriteLength) {
    maxWriteLength_ = size_t(std::max(maxWriteLength, 0));  // a watch that leaves no room for a payload opens nothing
    BXRWearableService::dispatchSyncToBluetoothQueue([this] {
        writeQueue_.clear();
        allTaken_ = true;
    });
}

}  // namespace dulm
