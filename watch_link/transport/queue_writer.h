#pragma once
#include <array>
#include <set>

#include "platform/dispatch/process.h"
#include "watch_link/transport/connection_listener.h"
#include "watch_link/transport/message_transport.h"

namespace dulm {

/// Cuts messages into pieces of a thousand bytes and sends them one at a time, the most urgent queue first; queues of the
/// same priority take turns. So a large asset never holds up a signal for longer than one piece. A download without end doesn't hold up the
/// assets either: whoever waits behind others has every tenth piece, but none before signals and spoken answers. Lives on the main thread.
class BXRQueueWriter : public NSObject, public BXRMessageWriter, public BXEWriteCompletionDelegate, public BXRConnectionListener {
public:
    /// `onMessageSent` hears the digest of every message whose last piece has gone out, and of one that is dropped for its size: whoever
    /// waits for it can go on.
    BXRQueueWriter(std::shared_ptr<BXROutputStreamProtocol> outputStream, std::function<void(const std::string& digest)> onMessageSent);

    void writeMessage(const std::shared_ptr<BFZMessage>& message, int32_t queueId, int64_t messageType) override;
    void writeMessage(const std::shared_ptr<BFZMessage>& message, int32_t queueId, int64_t messageType, int32_t proxyStreamId,
                      int64_t priority) override;
    std::shared_ptr<BFZConnect> peerConnectedInfo() const override { return connectOfPeer_; }
    void setConnectOfPeer(std::shared_ptr<BFZConnect> connect) { connectOfPeer_ = std::move(connect); }

    /// From ten megabytes of the proxy's traffic on; it then closes each stream that brings more. What else waits doesn't count: a
    /// large package would cut the watch off the internet.
    bool isQueueCapacityReached() const;
    /// Calls it once nothing of the stream waits any more, perhaps at once. Who reads on only then lets the streams take turns.
    void whenNothingWaits(int32_t proxyStreamId, Job readOn);
    /// Takes back what a closed stream of the proxy has not begun to send.
    void clearQueuesForProxyStreamId(int32_t proxyStreamId);
    /// The streams of which a broken link has swallowed something, since the last call.
    std::set<int32_t> takeCutProxyStreams() { return std::exchange(cutProxyStreams_, {}); }

    void okToSendMoreData() override;
    void onPeerConnecting() override { clearState(); }
    void onPeerDisconnected() override { clearState(); }
    void clearState();
    /// Which kind of message it is, for logs: "rpcrequest".
    static std::string descriptionForMessage(const BFZMessage& message);

protected:
    void didMake() override { outputStream_->setWriteCompletionDelegate(weak(this)); }

private:
    using Piece = std::shared_ptr<BFZMessagePiece>;
    struct Waiting {
        Piece piece;
        std::optional<int32_t> proxyStreamId;
    };
    struct Group {  // of one priority: message types, in the order of their turns
        std::vector<int64_t> types;
        size_t next = 0;
        int passedOver = 0;  // so many times, since its last turn
    };
    std::optional<size_t> nextTurnIn(const Group& group) const;
    int64_t nextMessageType();  // whose queue is next; -1 when all are empty
    void queueMessage(const std::shared_ptr<BFZMessage>& message, int32_t queueId, int64_t messageType,
                      std::optional<int32_t> proxyStreamId);
    void sendMessagePieces();
    void removeLastMessagePieceSentFromQueue();
    void maybeChangeProxyPriority(int64_t priority);
    void readOnIfNothingWaits(int32_t proxyStreamId);

    const std::shared_ptr<BXROutputStreamProtocol> outputStream_;
    const std::function<void(const std::string&)> onMessageSent_;
    std::array<std::deque<Waiting>, 8> queues_;  // by message type
    std::array<Group, 5> groups_;                // by priority, from 1
    bool okToSendMoreData_ = false;
    Piece lastMessagePieceSent_;  // still the head of its queue; null when none is with the stream
    int64_t lastMessageTypeSent_ = -1;
    std::deque<std::optional<int32_t>> lastSent_;  // whose pieces the watch may not have acknowledged yet
    std::set<int32_t> cutProxyStreams_;
    std::map<int32_t, Job> whoReadsOn_;  // by the proxy's stream
    std::shared_ptr<BFZConnect> connectOfPeer_;
};

}  // namespace dulm
