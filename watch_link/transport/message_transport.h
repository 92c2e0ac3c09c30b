#pragma once
#include <memory>
#include <string>

#include "messages/link/connect.proto.h"
#include "messages/link/message.proto.h"
#include "platform/base/data.h"

namespace dulm {

// The borders between the layers of the link above its packets. Everything here runs on the main thread.

/// Which of the outgoing queues a message takes, and with it what goes first. The watch never sees it.
enum BXRMessageType : int64_t {
    BXRMessageTypeHandshake = 0,  // at once, past all queues
    BXRMessageTypeSignal = 1,
    BXRMessageTypeDataItem = 2,
    BXRMessageTypeRpc = 3,
    BXRMessageTypeVoiceSearch = 4,
    BXRMessageTypeProxy = 5,
    BXRMessageTypeAsset = 6,
    BXRMessageTypeAssetSignal = 7,
};

/// Takes messages for the watch. There is no answer: what a lost link swallows is sent again after the next handshake, by
/// those who keep state. The queue id is only told to the watch; the message type chooses the queue.
class BXRMessageWriter {
public:
    virtual ~BXRMessageWriter() = default;
    virtual void writeMessage(const std::shared_ptr<BFZMessage>& message, int32_t queueId, int64_t messageType) = 0;
    /// Traffic of one stream of the internet proxy, which can be taken back with the stream; priority 1, or 3 for urgent.
    virtual void writeMessage(const std::shared_ptr<BFZMessage>& message, int32_t queueId, int64_t messageType, int32_t proxyStreamId,
                              int64_t priority) = 0;
    /// As the watch has last introduced itself, also when it has gone since; null before.
    virtual std::shared_ptr<BFZConnect> peerConnectedInfo() const = 0;
};

/// Handles one kind of message from the watch.
class BXRMessageTransport {
public:
    virtual ~BXRMessageTransport() = default;
    virtual void messageTransportDidReceiveMessage(const std::shared_ptr<BFZMessage>& message, const std::string& sourceNodeId) = 0;
};

/// A stream of frames to the watch.
class BXEWriteCompletionDelegate {
public:
    virtual ~BXEWriteCompletionDelegate() = default;
    virtual void okToSendMoreData() = 0;  // all that was written has been taken; needless calls are harmless
};
class BXROutputStreamProtocol {
public:
    virtual ~BXROutputStreamProtocol() = default;
    virtual bool write(const Data& data, bool includeLength) = 0;  // false: wait for okToSendMoreData
    virtual void setWriteCompletionDelegate(std::weak_ptr<BXEWriteCompletionDelegate> delegate) = 0;
};

/// Takes the frames that the watch sends.
class BXRWireProtocol {
public:
    virtual ~BXRWireProtocol() = default;
    virtual bool didReceiveFullPayload(const Data& payload) = 0;
};

}  // namespace dulm
