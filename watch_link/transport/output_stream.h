#pragma once
#include <deque>

#include "platform/dispatch/process.h"
#include "watch_link/bluetooth/controller.h"
#include "watch_link/transport/message_transport.h"

namespace dulm {

/// Puts a length before each frame, cuts it into payloads that fit one packet, and offers them to the data sender as fast
/// as its window allows. A length always travels alone. Lives on the main queue, but what waits for the window lives on the
/// Bluetooth queue: an acknowledgement wakes the main thread only when it has let the last payload go.
class BXRBTLEOutputStream : public NSObject, public BXEDataSenderDelegate, public BXROutputStreamProtocol {
public:
    explicit BXRBTLEOutputStream(std::shared_ptr<BXRDataSenderProtocol> dataSender) : dataSender_(std::move(dataSender)) {}

    bool write(const Data& data, bool includeLength) override;
    void setWriteCompletionDelegate(std::weak_ptr<BXEWriteCompletionDelegate> delegate) override {
        writeCompletionDelegate_ = std::move(delegate);
    }
    void dataSenderIsReadyToSendMoreData() override;
    void setupWithMaxWriteLength(int32_t maxWriteLength) override;

protected:
    void didMake() override { dataSender_->setDataSenderDelegate(weak(this)); }

private:
    void writeNextMessage();
    const std::shared_ptr<BXRDataSenderProtocol> dataSender_;
    std::deque<Data> writeQueue_;
    std::atomic<bool> allTaken_ = true;
    std::weak_ptr<BXEWriteCompletionDelegate> writeCompletionDelegate_;
    size_t maxWriteLength_ = 0;  // until the link is first opened
};

}  // namespace dulm
