#pragma once
#include <memory>
#include <vector>

#include "platform/base/data.h"
#include "watch_link/transport/connection_listener.h"

namespace dulm {

// Packets: up to 20 may be underway; each carries an id from 0 to 255 and is acknowledged. Everything here runs on the
// Bluetooth queue unless it says otherwise.
//
//     byte 0: flags     0x02: byte 1 acknowledges a packet; 0x01 with it: asks for that packet again
//     byte 1: the id acknowledged
//     byte 2: this packet's own id, if it carries data
//     then the payload
inline constexpr int linkHeaderSize = 3;
inline constexpr int32_t packetIds = 256;
inline constexpr uint8_t linkAckFlag = 0x02, linkNackFlag = 0x01;

/// Who hands payloads to the link layer, or packets to a controller.
class BXEDataSenderDelegate {
public:
    virtual ~BXEDataSenderDelegate() = default;
    virtual void dataSenderIsReadyToSendMoreData() {}
    virtual void processReceivedAck(bool /*positive*/, int32_t /*ackPacketId*/) {}
    /// The link was opened, for payloads of at most so many bytes.
    virtual void setupWithMaxWriteLength(int32_t /*maxWriteLength*/) {}
};

class BXRDataSenderProtocol : public virtual BXRConnectionListener {
public:
    virtual bool sendData(const Data& data) = 0;  // false: not taken, offer it again later
    virtual void clearState() = 0;
    virtual void setDataSenderDelegate(std::weak_ptr<BXEDataSenderDelegate> delegate) = 0;
};

class BXRDataReceiverProtocol {
public:
    virtual ~BXRDataReceiverProtocol() = default;
    virtual void handleIncomingData(const Data& payload, int32_t packetId) = 0;
};

/// One role of the phone's Bluetooth: carries the link's packets to and from the watch.
class BXRController : public virtual BXRDataSenderProtocol {
public:
    virtual void start() {}                                                       // once all who hear of the watch through it are in place
    virtual void startAdvertising(const std::vector<std::string>& services) = 0;  // none given: the watch service
    virtual void stopAdvertising() = 0;
    virtual void shutdown() = 0;  // before another controller takes its place
    virtual void sendAckForPacketId(int32_t packetId) = 0;
    virtual void sendNackForPacketId(int32_t packetId) = 0;
    virtual void clearDataQueue() = 0;  // what the radio has not taken yet
    virtual void sendAllData(const std::vector<Data>& packets) = 0;
    virtual void sendReconnectSignal() = 0;  // asks the watch to open the link anew
};

}  // namespace dulm
