/*
 * Turns calls between phone and watch into messages and back. Outgoing calls are built in one
 * place, numbered, and handed to the message writer with their queue and type. Incoming ones get
 * an identifier computed from the sender's number and generation, then go to the registered
 * receivers; the service passes what it receives on to its listener. A result is itself an
 * outgoing call, tied to its request by the invocation identifier.
 */
#include "watch_link/rpc/rpc_service.h"

#include "messages/link/rpc_request.proto.h"

namespace dulm {

// Out

std::shared_ptr<BFZMessage> BXRRpcTransport::buildMessage(const BFZAppKeyProto& appKey, const std::string& node, const std::string& action,
                                                          const std::optional<Data>& data) {
    auto message = make<BFZMessage>();
    const auto request = message->rpcRequest();
    // Counts up for each message built, and the send methods return this number to their callers.
    request->setRequestId(++nextRequestId_);
    request->setPackageName(appKey.packageName());
    request->setSignatureDigest(appKey.signatureDigest());
    request->setTargetNodeId(node);
    request->setTargetType(0);
    request->setAction(action);
    // Without data the field stays unset, which differs from setting it to empty data.
    if (data) request->setData_p(*data);
    return message;
}

int32_t BXRRpcTransport::sendRpcWithAppKey(const BFZAppKeyProto& appKey, const std::string& node, const std::string& action,
                                           const std::optional<Data>& data, int64_t messageType, int32_t queueId) {
    const auto message = buildMessage(appKey, node, action, data);
    messageWriter_->writeMessage(message, queueId, messageType);
    return message->rpcRequest()->requestId();
}

int32_t BXRRpcTransport::sendProxyRpcWithAppKey(const BFZAppKeyProto& appKey, const std::string& node, const std::string& action,
                                                const Data& data, int64_t messageType, int32_t queueId, int32_t proxyStreamId,
                                                int64_t priority) {
    const auto message = buildMessage(appKey, node, action, data);
    // The stream number and priority go to the writer alone; they are not part of the message.
    messageWriter_->writeMessage(message, queueId, messageType, proxyStreamId, priority);
    return message->rpcRequest()->requestId();
}

void BXRRpcService::sendRpcResultForRequest(const BFZDataBundle& request, const BFZAppKeyProto& appKey, const std::string& action,
                                            const std::shared_ptr<BFZDataBundle>& resultData, bool result, int32_t queueId,
                                            int64_t messageType) {
    const auto invocation = BXRDataBundleUtil::extractFieldFromDataBundle(request, BXRDataBundleUtil::invocationIdField);
    // A request without an invocation identifier gets no reply, since nothing could tie one to it.
    if (!invocation || !invocation->hasValueString()) return;
    const auto reply = BXRDataBundleUtil::responseWithResultData(resultData, invocation->valueString(), result);
    sendMessageWithAppKey(appKey, otherNode, action, reply->data(), messageType, queueId);
}

// In

int32_t BXRRpcTransport::requestIdFromRawRequestId(int32_t rawRequestId, int32_t generation) {
    // Raw number 5 in generation 2 gives 5 + 62 + 16337 = 16404. The sum is unsigned because
    // signed overflow is undefined: the largest raw number, 2147483647, in generation 0 wraps to
    // -2147467312.
    return int32_t(uint32_t(rawRequestId) + 31 * uint32_t(generation) + 16337);
}

void BXRRpcTransport::messageTransportDidReceiveMessage(const std::shared_ptr<BFZMessage>& message, const std::string&) {
    if (message->hasRpcRequest()) didReceiveRpcRequest(*message->rpcRequest());
}

void BXRRpcTransport::didReceiveRpcRequest(const BFZRpcRequest& request) {
    const int32_t id = requestIdFromRawRequestId(request.requestId(), request.generation());
    // Goes through a copy, so a receiver may change the list while it is called. The list doesn't
    // keep receivers alive: those that are gone are skipped, and the lock holds the others for the
    // length of the call.
    for (auto& receiver : std::vector(rpcReceivers_))
        if (const auto alive = receiver.lock())
            alive->handleMessageWithRequestId(id, appKeyProto(request.packageName(), request.signatureDigest()), request.action(),
                                              request.data_p());
}

void BXRRpcService::handleMessageWithRequestId(int32_t requestId, const std::shared_ptr<BFZAppKeyProto>& appKey, const std::string& action,
                                               const Data& data) {
    // The local copy keeps the check and the call on the same listener. Without one the call is
    // dropped.
    if (const auto listener = rpcServiceListener_) listener->handleMessageWithRequestId(requestId, appKey, action, data);
}

}  // namespace dulm
