/*
 * Sorts the pieces of messages into a queue for each message type and hands them to the stream one
 * at a time. The piece handed over stays at the head of its queue until the stream says yes, at
 * once or later through okToSendMoreData(); only then is it removed, and with the last piece the
 * message is reported as sent. A removal can also wake the reader of a proxy stream. Both
 * callbacks run in the middle of sending and could write again, so the queues are brought up to
 * date before them.
 */
#include "watch_link/transport/queue_writer.h"

#include "foundation/logging/log.h"
#include "watch_link/transport/message_pieces.h"
#include "watch_link/transport/wire_processor.h"
#include "watch_link/wearable_service.h"

namespace dulm {

constexpr size_t pieceSize = 1000;
// 9999 pieces count as 9,999,000 bytes and stay below it; the 10,000th goes over.
constexpr size_t capacity = 9999999;       // bytes, counting every piece as a full one
constexpr size_t mostUnacknowledged = 10;  // pieces: a link has 20 packets under way, and each piece takes two or more
constexpr int64_t usualProxyPriority = 1, urgentProxyPriority = 3, highestPriority = 4;
constexpr int longestWait = 10;  // pieces of higher groups, until a lower one has its turn

BXRQueueWriter::BXRQueueWriter(std::shared_ptr<BXROutputStreamProtocol> outputStream, std::function<void(const std::string&)> onMessageSent)
    : outputStream_(std::move(outputStream)), onMessageSent_(std::move(onMessageSent)) {
    clearState();
}

void BXRQueueWriter::clearState() {
    lastMessagePieceSent_ = nullptr;
    okToSendMoreData_ = false;
    // A broken link may have lost what still waits as well as the last ten pieces sent, so the
    // streams of both count as cut. That set outlives the clearing, until takeCutProxyStreams()
    // fetches it.
    for (auto& waiting : queues_[BXRMessageTypeProxy]) lastSent_.push_back(waiting.proxyStreamId);
    for (auto& streamId : std::exchange(lastSent_, {}))
        if (streamId) cutProxyStreams_.insert(*streamId);
    for (auto& queue : queues_) queue.clear();
    whoReadsOn_.clear();  // the proxy ends these streams
    groups_ = {};
    groups_[highestPriority].types = {BXRMessageTypeSignal, BXRMessageTypeVoiceSearch};
    groups_[3].types = {BXRMessageTypeDataItem, BXRMessageTypeRpc, BXRMessageTypeAssetSignal};
    groups_[2].types = {BXRMessageTypeAsset};
    groups_[usualProxyPriority].types = {BXRMessageTypeProxy};
}

void BXRQueueWriter::writeMessage(const std::shared_ptr<BFZMessage>& message, int32_t queueId, int64_t messageType) {
    queueMessage(message, queueId, messageType, std::nullopt);
}

void BXRQueueWriter::writeMessage(const std::shared_ptr<BFZMessage>& message, int32_t queueId, int64_t messageType, int32_t proxyStreamId,
                                  int64_t priority) {
    maybeChangeProxyPriority(priority);
    queueMessage(message, queueId, messageType, proxyStreamId);
}

void BXRQueueWriter::queueMessage(const std::shared_ptr<BFZMessage>& message, int32_t queueId, int64_t messageType,
                                  std::optional<int32_t> proxyStreamId) {
    const auto pieces = segmentedMessagePiecesWithSize(*message, pieceSize, queueId);
    if (message->hasConnect()) {
        // The content decides here, not the message type, and neither a held piece nor a missing
        // yes delays it. Only the first piece goes out, so a connect message has to fit into 1000
        // bytes.
        okToSendMoreData_ = BXRWireProcessor::sendMessagePiece(*pieces.at(0), *outputStream_);
        // A yes means that the stream is empty: what it held has gone, too, and must not go again.
        if (okToSendMoreData_) removeLastMessagePieceSentFromQueue();
        return;
    }
    // Unlike a message that is too large, one dropped here is not reported to onMessageSent_.
    if (BXRWearableService::sharedInstance().connectionState() == BXRConnectionStateDisconnected) return;
    if (messageType < BXRMessageTypeSignal || messageType > BXRMessageTypeAssetSignal) return;
    // Counts pieces: 10,000 of them, up to 10,000,000 bytes, still pass, and one byte more makes
    // 10,001.
    if (pieces.size() > largestMessage / pieceSize) {
        logError("Dropping a message that is too large for the watch: %@", descriptionForMessage(*message));
        return onMessageSent_(pieces[0]->digest());
    }
    for (auto& piece : pieces) queues_[size_t(messageType)].push_back({piece, proxyStreamId});
    sendMessagePieces();
}

void BXRQueueWriter::okToSendMoreData() {
    // The held piece goes first, while the flag is still false: whatever the callbacks write is
    // then only queued, and competes by priority in the sending below.
    removeLastMessagePieceSentFromQueue();
    okToSendMoreData_ = true;
    sendMessagePieces();
}

void BXRQueueWriter::sendMessagePieces() {
    // The flag is read anew each round, since a write from within a callback may have met a
    // refusal. The type is chosen anew as well, which lets a signal overtake the rest of an asset.
    while (okToSendMoreData_) {
        const int64_t type = nextMessageType();
        if (type < 0) return;
        lastMessagePieceSent_ = queues_[size_t(type)].front().piece;
        lastMessageTypeSent_ = type;
        okToSendMoreData_ = BXRWireProcessor::sendMessagePiece(*lastMessagePieceSent_, *outputStream_);
        if (okToSendMoreData_) removeLastMessagePieceSentFromQueue();  // else the stream still holds it
    }
}

void BXRQueueWriter::removeLastMessagePieceSentFromQueue() {
    // Taken out before anything else, so that a second call finds null and doesn't remove another
    // piece. The local copy is still good when a callback below has put a new piece with the
    // stream.
    const Piece sent = std::exchange(lastMessagePieceSent_, nullptr);
    if (!sent) return;
    auto& queue = queues_[size_t(lastMessageTypeSent_)];
    const auto streamId = queue.front().proxyStreamId;
    // Pieces without a stream are entered too: they push older proxy pieces out of the last ten.
    lastSent_.push_back(streamId);
    if (lastSent_.size() > mostUnacknowledged) lastSent_.pop_front();
    queue.pop_front();
    if (streamId) readOnIfNothingWaits(*streamId);
    if (sent->currentPiece() == sent->totalPieces()) onMessageSent_(sent->digest());
}

/// Where in the group the next piece waits; none when nothing does.
std::optional<size_t> BXRQueueWriter::nextTurnIn(const Group& group) const {
    for (size_t looked = 0; looked < group.types.size(); ++looked) {
        // The remainder wraps the turn around: after the last of 3 types next is 3, which means 0
        // again. A group whose only type has moved away skips the loop.
        const size_t at = (group.next + looked) % group.types.size();
        if (!queues_[size_t(group.types[at])].empty()) return at;
    }
    return std::nullopt;
}

int64_t BXRQueueWriter::nextMessageType() {
    Group* next = nullptr;
    for (size_t priority = groups_.size(); --priority > 0 && next != &groups_[highestPriority];) {
        Group& group = groups_[priority];
        // The highest group with something waiting is taken without counting. Each lower one that
        // waits is counted as passed over, and at the tenth time it takes the turn; if two are
        // due, the lowest wins and the other, still past ten, follows with the next piece. While
        // the top group has pieces, the loop ends before it counts any other.
        if (nextTurnIn(group) && (!next || ++group.passedOver >= longestWait)) next = &group;
    }
    if (!next) return -1;
    const size_t at = *nextTurnIn(*next);
    next->next = at + 1;
    next->passedOver = 0;
    return next->types[at];
}

bool BXRQueueWriter::isQueueCapacityReached() const { return queues_[BXRMessageTypeProxy].size() * pieceSize > capacity; }

std::string BXRQueueWriter::descriptionForMessage(const BFZMessage& message) {
    const std::pair<bool, const char*> kinds[] = {
        {message.hasAckAsset(), "ackasset"},     {message.hasHeartbeat(), "heartbeat"}, {message.hasFile(), "file"},
        {message.hasFilePiece(), "filepiece"},   {message.hasConnect(), "connect"},     {message.hasFetchAsset(), "fetchasset"},
        {message.hasRpcRequest(), "rpcrequest"}, {message.hasSetAsset(), "setasset"},   {message.hasSetDataItem(), "setdataitem"},
        {message.hasSyncStart(), "syncstart"},   {true, "unknown message type"}};
    // The last entry is true for every message, so the search always finds one.
    return std::find_if(std::begin(kinds), std::end(kinds), [](auto& kind) { return kind.first; })->second;
}

// The proxy's traffic

void BXRQueueWriter::maybeChangeProxyPriority(int64_t priority) {
    if (priority != usualProxyPriority && priority != urgentProxyPriority) return;
    auto& target = groups_[size_t(priority)].types;
    if (std::count(target.begin(), target.end(), BXRMessageTypeProxy)) return;
    // Only the type changes its group; the pieces stay in their queue, so one urgent write speeds
    // up all proxy streams. Turns start over, because the positions in the lists may have shifted.
    for (auto& group : groups_) {
        std::erase(group.types, BXRMessageTypeProxy);
        group.next = 0;
    }
    target.push_back(BXRMessageTypeProxy);
}

void BXRQueueWriter::whenNothingWaits(int32_t proxyStreamId, Job readOn) {
    whoReadsOn_[proxyStreamId] = std::move(readOn);
    readOnIfNothingWaits(proxyStreamId);
}

void BXRQueueWriter::readOnIfNothingWaits(int32_t proxyStreamId) {
    const auto& queue = queues_[BXRMessageTypeProxy];
    if (std::any_of(queue.begin(), queue.end(), [&](auto& waiting) { return waiting.proxyStreamId == proxyStreamId; })) return;
    // Extracted before the call, so that it runs once and can register itself again from within.
    if (const auto reader = whoReadsOn_.extract(proxyStreamId)) reader.mapped()();
}

void BXRQueueWriter::clearQueuesForProxyStreamId(int32_t proxyStreamId) {
    auto& queue = queues_[BXRMessageTypeProxy];
    if (queue.empty()) return;
    const Piece first = queue.front().piece;
    // The head may be with the stream already, or be a later piece of a message whose start is
    // gone. The rest of that message stays, as the watch would otherwise never get it whole, and a
    // held piece has to remain the head for its removal.
    const bool hasBegun = first == lastMessagePieceSent_ || first->currentPiece() > 1;
    std::erase_if(queue, [&](const Waiting& waiting) {
        return waiting.proxyStreamId == proxyStreamId && !(hasBegun && waiting.piece->digest() == first->digest());
    });
    if (const auto reader = whoReadsOn_.extract(proxyStreamId)) reader.mapped()();
}

}  // namespace dulm
