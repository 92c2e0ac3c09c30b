/*
 * Makes the controller's lossy sending reliable. sendData() numbers a payload and keeps the packet
 * until processReceivedAck() drops it; a request from the watch or a silence sends again all that
 * is still kept. The ids of kept packets are not stored apart but follow from nextPacketId_ and
 * their count, so the two must change together.
 */
#include "watch_link/bluetooth/data_sender.h"

#include "foundation/logging/log.h"
#include "watch_link/wearable_service.h"

namespace dulm {

constexpr size_t window = 20;
constexpr int32_t mostFailures = 10;
constexpr Duration ackTimeout = 2s;

static bool disconnected() { return BXRWearableService::sharedInstance().connectionState() == BXRConnectionStateDisconnected; }

bool BXRDataSender::sendData(const Data& payload) {
    if (disconnected()) {
        logError("Not sending data because we are disconnected");
        return false;
    }
    if (outstandingSends_.size() == window || setupsOnTheirWay_) return false;
    std::string packet{'\0', '\0', char(nextPacketId_)};
    packet += payload.view();
    outstandingSends_.emplace_back(std::move(packet));
    controller_->sendData(outstandingSends_.back());  // one that it doesn't take counts as lost, and is sent again
    nextPacketId_ = (nextPacketId_ + 1) % packetIds;
    // Further packets don't put off the time-out, which runs from the first one sent or from the
    // latest acknowledgement.
    if (outstandingSends_.size() == 1) awaitAck();
    return true;
}

void BXRDataSender::processReceivedAck(bool positive, int32_t ackPacketId) {
    if (disconnected()) return logError("Ignoring ack because we are disconnected");
    const auto count = int32_t(outstandingSends_.size());
    // With 2 as the next id and five packets kept, the oldest is (2 - 5 + 256) % 256 = 253. An
    // answer for 255 then has index 2, and one for 252 has index 255 and is ignored.
    const int32_t first = (nextPacketId_ - count + packetIds) % packetIds;
    const int32_t index = (ackPacketId - first + packetIds) % packetIds;
    if (index >= count) return;  // of a packet acknowledged before

    numConsecutiveFailures_ = 0;
    // An answer covers all earlier packets too. In the example above, a positive one for 255 drops
    // 253 to 255; a negative one drops 253 and 254 and repeats 255, 0 and 1.
    outstandingSends_.erase(outstandingSends_.begin(), outstandingSends_.begin() + index + (positive ? 1 : 0));
    if (!positive) resendOutstanding();
    awaitAck();
    if (std::exchange(readyIsOnItsWay_, true)) return;  // the window counts once all acknowledgements that came together are read
    BXRWearableService::dispatchAsyncToBluetoothQueue(weakly(this, [this] {
        readyIsOnItsWay_ = false;
        if (auto delegate = dataSenderDelegate_.lock()) delegate->dataSenderIsReadyToSendMoreData();
    }));
}

void BXRDataSender::resendOutstanding() {
    controller_->clearDataQueue();
    controller_->sendAllData(outstandingSends_);
}

void BXRDataSender::setupWithMaxWriteLength(int32_t maxWriteLength) {
    clearState();
    // A count and not a flag, because a second opening may come before the main queue has handled
    // the first. Payloads are refused until the delegate knows the latest size.
    ++setupsOnTheirWay_;
    mainQueue()->async(weakly(this, [this, maxWriteLength] {
        if (auto delegate = dataSenderDelegate_.lock()) delegate->setupWithMaxWriteLength(maxWriteLength);
        --setupsOnTheirWay_;
    }));
}

void BXRDataSender::clearState() {
    outstandingSends_.clear();
    nextPacketId_ = 0;
    numConsecutiveFailures_ = 0;
}

void BXRDataSender::awaitAck() {
    ackIsDue_ = Process::current().engine.now() + ackTimeout;
    // At most one timer runs. While it does, a later due time is merely noted, and the timer sets
    // itself again for the rest.
    if (!ackTimerIsSet_ && !outstandingSends_.empty()) setAckTimer(ackTimeout);
}

void BXRDataSender::setAckTimer(Duration delay) {
    ackTimerIsSet_ = true;
    BXRWearableService::sharedInstance().bluetoothQueue()->after(delay, weakly(this, [this] { handleAckTimerFired(); }));
}

void BXRDataSender::handleAckTimerFired() {
    ackTimerIsSet_ = false;
    if (disconnected() || outstandingSends_.empty()) return;
    const Duration left = ackIsDue_ - Process::current().engine.now();
    // If the timer was set at 0 s and an acknowledgement came at 1.5 s, it fires at 2 s, finds 1.5
    // s left and waits until 3.5 s.
    if (left > Duration(0)) return setAckTimer(left);
    // The tenth silence in a row ends the link without another repeat, so a mute watch gets nine
    // repeats within about 20 seconds.
    if (++numConsecutiveFailures_ == mostFailures) {
        logError("Too many consecutive failures. Disconnecting");
        BXRWearableService::sharedInstance().setDisconnected();
        return BXRWearableService::sharedInstance().requestReconnection();  // the watch may still be there, and not have noticed
    }
    awaitAck();
    resendOutstanding();
}

}  // namespace dulm
