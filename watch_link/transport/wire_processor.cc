#include "watch_link/transport/wire_processor.h"

#include "foundation/logging/log.h"
#include "watch_link/transport/handshake.h"
#include "watch_link/transport/message_pieces.h"
#include "watch_link/wearable_service.h"

namespace dulm {

constexpr size_t mostIncompleteBytes = 10'000'000;  // as much as waits for the watch at most

bool BXRWireProcessor::sendMessagePiece(const BFZMessagePiece& piece, BXROutputStreamProtocol& stream) {
    return stream.write(piece.data(), true);
}

void BXRWireProcessor::reset() {
    connectOfPeer_ = nullptr;
    digestToMessagePieces_.clear();
    incompleteBytes_ = 0;
}

bool BXRWireProcessor::didReceiveFullPayload(const Data& payload) {
    std::shared_ptr<BFZMessagePiece> piece;
    try {
        piece = parseFromData<BFZMessagePiece>(payload);
    } catch (const NSException& exception) {
        logError("**** Could not parse MessagePiece. Error: %@ ****", exception.reason());
        return false;
    }
    auto& pieces = digestToMessagePieces_[piece->digest()];
    pieces.push_back(piece);
    incompleteBytes_ += piece->payload().size();
    if (int64_t(pieces.size()) < piece->totalPieces()) {
        if (incompleteBytes_ <= mostIncompleteBytes) return true;
        logError("The watch begins more messages than it ends; asking it to open the link anew #ble");
        reset();
        BXRWearableService::sharedInstance().requestReconnection();
        return true;
    }
    const auto complete = std::move(pieces);
    digestToMessagePieces_.erase(piece->digest());
    for (auto& one : complete) incompleteBytes_ -= one->payload().size();
    std::shared_ptr<BFZMessage> message;
    try {
        message = messageFromSegmentedPieces(complete);
    } catch (const NSException& exception) { logError("**** Could not parse Message. Error: %@ ****", exception.reason()); }
    if (message) deliver(message);
    return true;
}

void BXRWireProcessor::deliver(const std::shared_ptr<BFZMessage>& message) {
    if (message->hasConnect()) return make<BXRHandshakeReceiver>()->handleMessage(*message);
    if (!connectOfPeer_) return logError("Peer connection info is not available. Handshake did not happen?");
    const std::string sourceNodeId = connectOfPeer_->nodeId();
    if (const auto transport = transportForMessage(*message)) transport->messageTransportDidReceiveMessage(message, sourceNodeId);
}

std::shared_ptr<BXRMessageTransport> BXRWireProcessor::transportForMessage(const BFZMessage& message) const {
    if (message.hasSetDataItem() || message.hasSyncStart()) return dataTransport_;
    if (message.hasSetAsset() || message.hasFetchAsset() || message.hasAckAsset() || message.hasFilePiece()) return assetTransport_;
    if (message.hasRpcRequest()) return rpcTransport_;
    if (!message.hasHeartbeat()) logError("Received an unknown type of message");
    return nullptr;
}

}  // namespace dulm
