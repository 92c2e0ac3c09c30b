/*
 * Turns payloads from the watch into whole messages and passes them on by kind.
 * didReceiveFullPayload parses a payload as a piece, takeIn adds it to the entry for its digest,
 * and once enough pieces are counted the entry is removed, parsed and given to deliver.
 * incomingByDigest_ and incompleteBytes_ have to change together, since both decide when too much
 * is pending. reset empties them and forgets the peer, so messages other than introductions are
 * refused until setConnectOfPeer is called again.
 */
#include "watch_link/transport/wire_processor.h"

#include "foundation/logging/log.h"
#include "watch_link/transport/handshake.h"
#include "watch_link/transport/message_pieces.h"
#include "watch_link/wearable_service.h"

namespace dulm {

constexpr size_t mostIncompleteBytes = 50'000'000;  // of all messages that the watch has begun
constexpr size_t leastBytes = 1000;                 // that one of them counts for, however little has come of it

bool BXRWireProcessor::sendMessagePiece(const BFZMessagePiece& piece, BXROutputStreamProtocol& stream) {
    return stream.write(piece.data(), true);
}

void BXRWireProcessor::reset() {
    connectOfPeer_ = nullptr;
    incomingByDigest_.clear();
    incompleteBytes_ = 0;
}

// False is returned only for a payload that can't be parsed as a piece. A complete message that
// fails to parse is logged and dropped, and the result is still true.
bool BXRWireProcessor::didReceiveFullPayload(const Data& payload) {
    std::shared_ptr<BFZMessagePiece> piece;
    try {
        piece = parseFromData<BFZMessagePiece>(payload);
    } catch (const NSException& exception) {
        logError("**** Could not parse MessagePiece. Error: %@ ****", exception.reason());
        return false;
    }
    // The first piece of a digest creates its entry here. Pieces are counted and appended in the
    // order they arrive, so a message of one piece is complete at once.
    Incoming& incoming = incomingByDigest_[piece->digest()];
    takeIn(incoming, piece->payload());
    if (incoming.pieces < piece->totalPieces()) {
        // With no bytes stored, 50,000 begun messages come to exactly 50,000,000 and still pass;
        // one more crosses the limit. The reset below destroys the entry that incoming refers to,
        // so it must not be used after that.
        if (incompleteBytes_ + incomingByDigest_.size() * leastBytes <= mostIncompleteBytes) return true;
        logError("The watch begins more messages than it ends; asking it to open the link anew #ble");
        reset();
        BXRWearableService::sharedInstance().requestReconnection();
        return true;
    }
    // The bytes are moved out first because the erase leaves incoming dangling. For a message that
    // was too large they are empty, as takeIn has already taken its size off incompleteBytes_.
    const Data bytes(std::move(incoming.bytes));
    const bool isWhole = !incoming.isTooLarge;
    incomingByDigest_.erase(piece->digest());
    incompleteBytes_ -= bytes.size();
    std::shared_ptr<BFZMessage> message;
    try {
        if (isWhole) message = parseFromData<BFZMessage>(bytes);
    } catch (const NSException& exception) { logError("**** Could not parse Message. Error: %@ ****", exception.reason()); }
    if (message) deliver(message);
    return true;
}

/// The pieces of one that is too large are only counted: it is over with the last one, and the others go on.
void BXRWireProcessor::takeIn(Incoming& incoming, const Data& payload) {
    ++incoming.pieces;
    if (incoming.isTooLarge) return;
    incoming.bytes += payload.view();
    incompleteBytes_ += payload.size();
    if (incoming.bytes.size() <= largestMessage) return;
    logError("Dropping a message of the watch that has more than %zu bytes #ble", largestMessage);
    // The total includes the earlier pieces as well as the one just added, so the full length
    // comes off, not just this payload.
    incompleteBytes_ -= incoming.bytes.size();
    incoming = {.pieces = incoming.pieces, .isTooLarge = true};
}

void BXRWireProcessor::deliver(const std::shared_ptr<BFZMessage>& message) {
    // This has to precede the check of connectOfPeer_, which is null after a reset and would turn
    // away introductions too.
    if (message->hasConnect()) return make<BXRHandshakeReceiver>()->handleMessage(*message);
    if (!connectOfPeer_) return logError("Peer connection info is not available. Handshake did not happen?");
    const std::string sourceNodeId = connectOfPeer_->nodeId();
    if (const auto transport = transportForMessage(*message)) transport->messageTransportDidReceiveMessage(message, sourceNodeId);
}

// Null means that nobody gets the message: a heartbeat is dropped quietly, an unknown kind with a
// log line.
std::shared_ptr<BXRMessageTransport> BXRWireProcessor::transportForMessage(const BFZMessage& message) const {
    if (message.hasSetDataItem() || message.hasSyncStart()) return dataTransport_;
    if (message.hasSetAsset() || message.hasFetchAsset() || message.hasAckAsset() || message.hasFilePiece()) return assetTransport_;
    if (message.hasRpcRequest()) return rpcTransport_;
    if (!message.hasHeartbeat()) logError("Received an unknown type of message");
    return nullptr;
}

}  // namespace dulm
