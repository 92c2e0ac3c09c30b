#include "watch_link/transport/output_stream.h"

#include "foundation/logging/log.h"
#include "watch_link/wearable_service.h"

namespace dulm {

bool BXRBTLEOutputStream::write(const Data& data, bool includeLength) {
    if (maxWriteLength_ == 0) {
        logError("Dropping a frame of %zu bytes: the link is not open #ble", data.size());
        return false;
    }
    if (includeLength) {
        const auto size = uint32_t(data.size());
        const uint8_t bytes[] = {uint8_t(size >> 24), uint8_t(size >> 16), uint8_t(size >> 8), uint8_t(size)};
        writeQueue_.emplace_back(bytes, sizeof bytes);
    }
    for (size_t at = 0; at < data.size(); at += maxWriteLength_) writeQueue_.push_back(data.subdata(at, maxWriteLength_));
    return writeNextMessage();
}

/// Offers what is queued; true when all of it was taken.
bool BXRBTLEOutputStream::writeNextMessage() {
    if (writeQueue_.empty()) return true;
    BXRWearableService::dispatchSyncToBluetoothQueue([&] {
        while (!writeQueue_.empty() && dataSender_->sendData(writeQueue_.front())) writeQueue_.pop_front();
    });
    return writeQueue_.empty();
}

void BXRBTLEOutputStream::dataSenderIsReadyToSendMoreData() {
    if (!writeNextMessage()) return;
    if (auto delegate = writeCompletionDelegate_.lock()) delegate->okToSendMoreData();
}

void BXRBTLEOutputStream::setupWithMaxWriteLength(int32_t maxWriteLength) {
    maxWriteLength_ = size_t(std::max(maxWriteLength, 0));  // a watch that leaves no room for a payload opens nothing
    writeQueue_.clear();
}

}  // namespace dulm
