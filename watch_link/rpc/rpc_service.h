/*
 * Carries remote procedure calls between the phone and the watch in two layers. Outgoing calls
 * enter at BXRRpcService, which passes them unchanged to BXRRpcTransport and answers the id that
 * comes back. Incoming messages take the other way: the transport turns them into an id, an action
 * and a payload for its receivers, and the service is such a receiver, with one listener behind
 * it. The service owns its transport, while the transport refers to receivers only weakly.
 * Transport and listener are set from outside, so that wiring comes before the first call.
 */
#pragma once
#include "messages/link/app_key.h"
#include "platform/dispatch/process.h"
#include "watch_link/messages/data_bundle.h"
#include "watch_link/transport/message_transport.h"

namespace dulm {

/// Answers the watch's calls. BXRRpcDispatcher knows which are whose.
class BXRRPCServiceListener {
public:
    virtual ~BXRRPCServiceListener() = default;
    virtual void handleMessageWithRequestId(int32_t requestId, const std::shared_ptr<BFZAppKeyProto>& appKey, const std::string& action,
                                            const Data& data) = 0;
};
class BXRRpcReceiver {
public:
    virtual ~BXRRpcReceiver() = default;
    virtual void handleMessageWithRequestId(int32_t requestId, const std::shared_ptr<BFZAppKeyProto>& appKey, const std::string& action,
                                            const Data& data) = 0;
};

/// Turns calls into messages and back. Lives on the main thread, as all of this folder does.
class BXRRpcTransport : public NSObject, public BXRMessageTransport {
public:
    /// What listeners know a request by.
    static int32_t requestIdFromRawRequestId(int32_t rawRequestId, int32_t generation);
    // The list doesn't keep a receiver alive, so its owner must. Nothing here looks for
    // duplicates: a receiver added twice is entered twice.
    void addRpcReceiver(std::weak_ptr<BXRRpcReceiver> receiver) { rpcReceivers_.push_back(std::move(receiver)); }

    // The payload is optional because absent and empty differ on the wire: without a value the
    // request has no data field, with an empty Data it has one of zero length.
    int32_t sendRpcWithAppKey(const BFZAppKeyProto& appKey, const std::string& node, const std::string& action,
                              const std::optional<Data>& data, int64_t messageType, int32_t queueId);
    int32_t sendProxyRpcWithAppKey(const BFZAppKeyProto& appKey, const std::string& node, const std::string& action, const Data& data,
                                   int64_t messageType, int32_t queueId, int32_t proxyStreamId, int64_t priority);

    void messageTransportDidReceiveMessage(const std::shared_ptr<BFZMessage>& message, const std::string& sourceNodeId) override;
    void setMessageWriter(std::shared_ptr<BXRMessageWriter> messageWriter) { messageWriter_ = std::move(messageWriter); }

private:
    std::shared_ptr<BFZMessage> buildMessage(const BFZAppKeyProto& appKey, const std::string& node, const std::string& action,
                                             const std::optional<Data>& data);
    void didReceiveRpcRequest(const BFZRpcRequest& request);

    std::vector<std::weak_ptr<BXRRpcReceiver>> rpcReceivers_;
    std::shared_ptr<BXRMessageWriter> messageWriter_;
    // Counts this transport's own requests, whatever ids come in: a request with id 0 may be
    // answered by one with id 1.
    int32_t nextRequestId_ = 0;
};

/// Remote procedure calls, to the watch and from it. Answers the id of each request that it sends. A reply is a call of the
/// same action in the other direction.
class BXRRpcService : public NSObject, public BXRRpcReceiver {
public:
    static constexpr const char* otherNode = "othernode";  // whoever is connected
    static constexpr int32_t usualQueueId = 4;

    // Has to be called before anything is sent, since the send methods go straight through this
    // pointer.
    void setRpcTransport(std::shared_ptr<BXRRpcTransport> transport) { rpcTransport_ = std::move(transport); }
    const std::shared_ptr<BXRRpcTransport>& rpcTransport() const { return rpcTransport_; }
    // Takes the place of the former listener: the transport keeps a list of receivers, but the
    // service has room for one listener.
    void setListener(std::shared_ptr<BXRRPCServiceListener> listener) { rpcServiceListener_ = std::move(listener); }

    int32_t sendMessageWithAppKey(const BFZAppKeyProto& appKey, const std::string& node, const std::string& action,
                                  const std::optional<Data>& data, int64_t messageType = BXRMessageTypeRpc,
                                  int32_t queueId = usualQueueId) {
        return rpcTransport_->sendRpcWithAppKey(appKey, node, action, data, messageType, queueId);
    }
    int32_t sendProxyMessageWithAppKey(const BFZAppKeyProto& appKey, const std::string& node, const std::string& action, const Data& data,
                                       int64_t messageType, int32_t queueId, int32_t proxyStreamId, int64_t priority) {
        return rpcTransport_->sendProxyRpcWithAppKey(appKey, node, action, data, messageType, queueId, proxyStreamId, priority);
    }

    /// Replies to a request, unless its caller wants no reply.
    void sendRpcResultForRequest(const BFZDataBundle& request, const BFZAppKeyProto& appKey, const std::string& action, bool result,
                                 int32_t queueId, int64_t messageType = BXRMessageTypeRpc) {
        // The null stands for no result data, which leaves the reply with just the flag. The
        // overloads differ by count: five or six arguments land here, seven in the other.
        sendRpcResultForRequest(request, appKey, action, nullptr, result, queueId, messageType);
    }
    // The reply repeats the invocation id found in the request, so that the caller can match the
    // two: "17" comes back as "17". A request without that field counts as one whose caller wants
    // no reply.
    void sendRpcResultForRequest(const BFZDataBundle& request, const BFZAppKeyProto& appKey, const std::string& action,
                                 const std::shared_ptr<BFZDataBundle>& resultData, bool result, int32_t queueId, int64_t messageType);

    // The id given here already combines the raw id with its generation, so it isn't the number in
    // the message: raw id 5 of generation 2 arrives as 16404.
    void handleMessageWithRequestId(int32_t requestId, const std::shared_ptr<BFZAppKeyProto>& appKey, const std::string& action,
                                    const Data& data) override;

private:
    std::shared_ptr<BXRRpcTransport> rpcTransport_;
    std::shared_ptr<BXRRPCServiceListener> rpcServiceListener_;
};

}  // namespace dulm
