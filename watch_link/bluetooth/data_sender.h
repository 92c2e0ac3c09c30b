#pragma once
#include "platform/dispatch/process.h"
#include "watch_link/bluetooth/controller.h"

namespace dulm {

/// Keeps at most 20 packets unacknowledged and sends them again until they are. Ten silences in a row end the link. Lives
/// on the Bluetooth queue.
class BXRDataSender : public NSObject, public BXRDataSenderProtocol, public BXEDataSenderDelegate {
public:
    explicit BXRDataSender(std::shared_ptr<BXRController> controller) : controller_(std::move(controller)) {}

    bool sendData(const Data& payload) override;
    void clearState() override;
    void setDataSenderDelegate(std::weak_ptr<BXEDataSenderDelegate> delegate) override { dataSenderDelegate_ = std::move(delegate); }
    void processReceivedAck(bool positive, int32_t ackPacketId) override;
    void setupWithMaxWriteLength(int32_t maxWriteLength) override;
    void onPeerDisconnected() override { clearState(); }

protected:
    void didMake() override { controller_->setDataSenderDelegate(weak(this)); }

private:
    void awaitAck();
    void setAckTimer(Duration delay);
    void handleAckTimerFired();
    void resendOutstanding();

    const std::shared_ptr<BXRController> controller_;
    std::vector<Data> outstandingSends_;  // oldest first
    int32_t nextPacketId_ = 0;
    int32_t numConsecutiveFailures_ = 0;  // time-outs since the last acknowledgement
    Duration ackIsDue_{};                 // moves on with every acknowledgement; the timer then finds that it has come too early
    bool ackTimerIsSet_ = false;
    bool readyIsOnItsWay_ = false;
    std::atomic<int> setupsOnTheirWay_ = 0;  // to the delegate; what it offers until then was cut for an earlier opening
    std::weak_ptr<BXEDataSenderDelegate> dataSenderDelegate_;
};

}  // namespace dulm
