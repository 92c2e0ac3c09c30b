/*
 * Carries the watch's TCP connections over sockets of the phone. Requests from the watch find
 * their stream by its number, callbacks from a socket by the socket itself. An open stream is read
 * again only when nothing of it waits for the watch any more, so a slow link slows the server
 * down. A stream that has ended for the watch can stay listed while its socket finishes; the
 * socket's disconnection, or a lack of room, removes it. Closes that can't be sent while the link
 * is down are remembered and sent after it is back.
 */
#include "watch_link/rpc/proxy_tcp.h"

#include "foundation/logging/log.h"
#include "watch_link/rpc/proxy.h"
#include "watch_link/settings/settings_manager.h"
#include "watch_link/transport/queue_writer.h"
#include "watch_link/transport/util.h"
#include "watch_link/wearable_service.h"

namespace dulm {

constexpr size_t largestRead = 10000;
// A read or write first gets `patience`. After that a read is prolonged by `extension` at a time,
// a write by `patience` again.
constexpr Duration patience = 10s, extension = 5s;
constexpr Duration restOfNumbers = 2s;
constexpr Duration restFromTalk = 100ms;      // between two reads of what nobody wants
constexpr size_t mostUnwritten = 10'000'000;  // bytes of one stream, as many as wait for the watch at most
constexpr size_t mostStreams = 200;           // each takes a descriptor, of which the rest of the program needs some, too
constexpr int64_t usualPriority = 1, urgentPriority = 3;
constexpr double priorityLifetime = 86400;  // seconds
constexpr const char *priorityKey = "TessalineProxyPriority", *priorityTimeKey = "TessalineProxyPriorityLastUpdateTime";

using Util = BXRDataBundleUtil;
static BXRWearableService& wearable() { return BXRWearableService::sharedInstance(); }
static bool isLinked() { return wearable().connectionState() == BXRConnectionStateConnected; }
static Duration now() { return Process::current().engine.now(); }

void BXRProxyTcpHandler::didMake() {
    // New settings may change the default, so the stored priority is replaced at once and not only
    // when its day is over.
    NSNotificationCenter::defaultCenter().addObserver(this, kTessalineSettingsUpdatedHomePKGNotification, nullptr,
                                                      [this](auto&) { invalidateAndSetProxyPriority(); });
}

// Which stream

static std::optional<int32_t> streamIdOf(const BFZDataBundle& request) {
    const auto value = Util::extractFieldFromDataBundle(request, "streamid");
    if (value && value->hasValueInt()) return value->valueInt();
    logError("The watch's proxy request names no stream");
    return {};
}

// A released stream may share its number with a newer one while its last bytes are still being
// written. Skipping it leaves one match at most, since `openConnection` releases the earlier
// stream before it adds another.
BXRProxyTcpHandler::StreamRef BXRProxyTcpHandler::streamWithId(int32_t streamId) const {
    for (auto& stream : streams_)
        if (stream->streamId == streamId && stream->state != BXRTcpStream::Released) return stream;
    return nullptr;
}

// Goes by the socket because a number can be listed twice. Finds nothing once `makeRoom` has taken
// the stream out.
BXRProxyTcpHandler::StreamRef BXRProxyTcpHandler::streamOf(const TcpSocket& socket) const {
    const auto found = std::find_if(streams_.begin(), streams_.end(), [&](auto& stream) { return stream->socket.get() == &socket; });
    return found != streams_.end() ? *found : nullptr;
}

size_t BXRProxyTcpHandler::openStreams() const {
    return size_t(std::count_if(streams_.begin(), streams_.end(), [](auto& stream) { return stream->state == BXRTcpStream::Open; }));
}

// From the watch

void BXRProxyTcpHandler::openConnection(const BFZDataBundle& request) {
    const auto streamId = streamIdOf(request);
    if (!streamId) return;
    if (const auto earlier = streamWithId(*streamId)) closeForServer(*earlier, false);  // and nothing more of it for the watch
    // Chunks still queued from the earlier stream, and a close still to be sent, bear the same
    // number. The watch would take them for the new stream's.
    wearable().queueWriter()->clearQueuesForProxyStreamId(*streamId);
    unheardCloses_.erase(*streamId);
    if (!makeRoom()) {
        logError("The watch has too many connections; refusing stream %d", *streamId);
        return sendTcpCloseOnStreamId(*streamId);
    }
    const auto socket = make<TcpSocket>(weak(this), mainQueue());
    const auto started = socket->connectToHost(BXRUtil::toIPAddressStringFromData(valueInBundle(request, "dstaddr")->valueByteArray()),
                                               uint16_t(valueInBundle(request, "dstport")->valueInt()));
    if (!started) {
        logError("Error: %@", started.error());
        return sendTcpCloseOnStreamId(*streamId);
    }
    // Listed before the first read, because the socket's callbacks look the stream up and use what
    // they find.
    streams_.push_back(std::make_shared<BXRTcpStream>(BXRTcpStream{*streamId, socket}));
    socket->readData(largestRead, patience, *streamId);
}

/// One that only waits for its server's end gives way.
bool BXRProxyTcpHandler::makeRoom() {
    if (streams_.size() < mostStreams) return true;
    const auto idle = std::find_if(streams_.begin(), streams_.end(),
                                   [](auto& stream) { return stream->state != BXRTcpStream::Open && !stream->socket->unwrittenBytes(); });
    if (idle == streams_.end()) return false;
    // Holds the stream while its entry goes. It leaves the list before the disconnection, so
    // `socketDidDisconnect` finds nothing and sends no close.
    const StreamRef stream = *idle;
    streams_.erase(idle);
    stream->socket->disconnect();
    return true;
}

void BXRProxyTcpHandler::write(const BFZDataBundle& request) {
    const auto streamId = streamIdOf(request);
    const auto stream = streamId ? streamWithId(*streamId) : nullptr;
    if (!stream) return;
    const Data data = valueInBundle(request, "data")->valueByteArray();
    stream->lastWriteTime = now();
    stream->bytesOwed += data.size();
    stream->socket->writeData(data, patience, *streamId);
    // Leaving out a chunk would put a gap into what the server gets, so a stream over the limit
    // ends altogether. The check comes after the write, so the last chunk may exceed the limit.
    if (stream->socket->unwrittenBytes() <= mostUnwritten) return;
    logError("The server takes nothing more; closing stream %d", *streamId);
    endAfterLoss(*stream);
}

void BXRProxyTcpHandler::closeConnection(const BFZDataBundle& request) {
    const auto streamId = streamIdOf(request);
    if (!streamId) return;
    wearable().queueWriter()->clearQueuesForProxyStreamId(*streamId);
    const auto stream = streamWithId(*streamId);
    if (!stream) return;
    // The watch comes first: `closeForServer` sets the state to Released, and `closeForWatch` does
    // nothing unless the stream is Open. The other way round no close would be sent.
    closeForWatch(*stream);
    closeForServer(*stream, false);
}

// From the server

void BXRProxyTcpHandler::socketDidReadData(TcpSocket& socket, const Data& data, int64_t) {
    const auto stream = streamOf(socket);
    const Job readOn = weakly(&socket, [&socket, id = stream->streamId] { socket.readData(largestRead, patience, id); });
    if (stream->state == BXRTcpStream::Open) {
        // These bytes are already read and can't be delivered. Going on with the next chunk would
        // hide the gap from the watch, so the stream ends on both sides.
        if (!isLinked() || wearable().queueWriter()->isQueueCapacityReached()) return endAfterLoss(*stream);
        auto bundle = make<BFZDataBundle>();
        bundle->setFieldArray({Util::buildIntFieldWithName("type", ProxyTcpData), Util::buildIntFieldWithName("streamid", stream->streamId),
                               Util::buildLongFieldWithName("seqnum", stream->nextOutgoingSequenceNumber++),
                               Util::buildByteArrayFieldWithName("data", data)});
        sendRpc(*bundle, stream->streamId);
        // Waiting with the next read keeps a fast server from filling the queue: one stream has no
        // more than one chunk in it.
        return wearable().queueWriter()->whenNothingWaits(stream->streamId, readOn);
    }
    // From here on the data is thrown away; reading only lets the server go on. Once it has taken
    // everything, its bytes count against what it owes. If the watch wrote 500 bytes, a reply of
    // 300 leaves 200, and another 300 is too much.
    if (!socket.unwrittenBytes()) {
        if (data.size() > stream->bytesOwed) return tireOfTalk(stream);
        stream->bytesOwed -= data.size();
    }
    readOn();
}

/// Who ends a connection with something unread takes back what the server hasn't read yet. So it gets time for that, and is hardly heard.
void BXRProxyTcpHandler::tireOfTalk(const StreamRef& stream) {
    // A released stream gets no new writes, so once the server has taken everything this time no
    // longer moves and the talk ends after about ten seconds. Until then there are at most ten
    // reads a second.
    if (!stream->lastWriteTime || now() - *stream->lastWriteTime > patience) return stream->socket->disconnect();
    mainQueue()->after(restFromTalk, [socket = stream->socket, id = stream->streamId] { socket->readData(largestRead, patience, id); });
}

void BXRProxyTcpHandler::socketDidWriteData(TcpSocket& socket, int64_t) {
    const auto stream = streamOf(socket);
    stream->lastWriteTime = now();
    // The count belongs to a single write, so the next one starts from nothing.
    stream->bytesTaken = 0;
}

bool BXRProxyTcpHandler::socketShouldGoOnWriting(TcpSocket& socket) {
    const auto stream = streamOf(socket);
    closeForWatch(*stream);
    // Gives the watch the full patience from the server's end on, even if it last wrote long ago
    // or never. `releaseOnceSilent` relies on the time being set.
    stream->lastWriteTime = now();
    releaseOnceSilent(stream);
    return true;
}

void BXRProxyTcpHandler::socketDidDisconnect(TcpSocket& socket, const NSError&) {
    const auto stream = streamOf(socket);
    if (!stream) return;  // it has given way to another
    closeForWatch(*stream);
    std::erase(streams_, stream);
}

/// A silent server is waited for as long as the watch has something to say.
Duration BXRProxyTcpHandler::socketShouldExtendRead(TcpSocket& socket, int64_t streamId, Duration elapsed, size_t bytesDone) {
    const auto lastWriteTime = streamOf(socket)->lastWriteTime;
    // Say the last write was 4 s after the read began. At 10 s it is 6 s old and the read gets 5 s
    // more; at 15 s it is 11 s old and the read is given up.
    if (socket.unwrittenBytes() || (lastWriteTime && now() - *lastWriteTime <= patience)) return extension;
    logInfo("Read timeout with stream id: %d. Elapsed: %g. Bytes done: %tu", int32_t(streamId), seconds(elapsed), bytesDone);
    return {};
}

/// A slow one, as long as it takes something.
Duration BXRProxyTcpHandler::socketShouldExtendWrite(TcpSocket& socket, int64_t streamId, Duration elapsed, size_t bytesDone) {
    const auto stream = streamOf(socket);
    // Compares with the count at the previous timeout. With 3000 bytes done at the first, the
    // write gets another 10 s; if it is still 3000 at the second, it has failed.
    if (bytesDone > std::exchange(stream->bytesTaken, bytesDone)) return patience;
    logError("Write timeout with streamId: %d. Elapsed: %g. Bytes done: %tu", int32_t(streamId), seconds(elapsed), bytesDone);
    return {};
}

// A stream's end

/// The watch hears that nothing more comes.
void BXRProxyTcpHandler::closeForWatch(BXRTcpStream& stream) {
    if (stream.state != BXRTcpStream::Open) return;
    stream.state = BXRTcpStream::Answered;
    if (isLinked())
        sendTcpCloseOnStreamId(stream.streamId);
    else
        unheardCloses_.insert(stream.streamId);
}

/// The server gets what the watch has written before, and then the end; but nothing that would follow a gap.
void BXRProxyTcpHandler::closeForServer(BXRTcpStream& stream, bool hasLostBytes) {
    // From now on `streamWithId` passes it over, so later writes of the watch are dropped and the
    // number is free. The stream itself stays listed until its socket has disconnected.
    stream.state = BXRTcpStream::Released;
    if (hasLostBytes)
        stream.socket->disconnect();
    else
        stream.socket->endWriting();
}

void BXRProxyTcpHandler::endAfterLoss(BXRTcpStream& stream) {
    closeForWatch(stream);
    closeForServer(stream, true);
}

/// After the server's end the watch may go on writing. That it has written all nobody says.
void BXRProxyTcpHandler::releaseOnceSilent(const StreamRef& stream) {
    if (stream->state != BXRTcpStream::Answered) return;
    // Each write moves the end. If the server ended at 0 s and the last write was at 7 s, the
    // check at 10 s finds 7 s left and the next one, at 17 s, releases the stream.
    const Duration left = *stream->lastWriteTime + patience - now();
    if (left <= Duration(0)) return closeForServer(*stream, false);
    mainQueue()->after(left, weakly(this, [this, stream] { releaseOnceSilent(stream); }));
}

/// A link that breaks, or is opened anew, loses what was under way in either direction.
void BXRProxyTcpHandler::endAllStreams() {
    // Besides the streams ended below, this takes in those whose queued messages were cut off with
    // the link. They may be gone from the list already, and the watch would wait for them in vain.
    unheardCloses_.merge(wearable().queueWriter()->takeCutProxyStreams());
    for (auto& stream : streams_)
        if (stream->state != BXRTcpStream::Released) endAfterLoss(*stream);
}

/// Not at once: a watch that has started anew may use its old numbers for its first connections.
void BXRProxyTcpHandler::onPeerConnected() {
    if (unheardCloses_.empty()) return;
    // If the watch opens stream 7 again within this time, `openConnection` takes 7 off the set and
    // the new stream isn't closed by mistake. If the link is gone again by then, the set is kept
    // for the next connection.
    mainQueue()->after(restOfNumbers, weakly(this, [this] {
                           if (isLinked())
                               for (const int32_t streamId : std::exchange(unheardCloses_, {})) sendTcpCloseOnStreamId(streamId);
                       }));
}

void BXRProxyTcpHandler::sendTcpCloseOnStreamId(int32_t streamId) {
    auto bundle = make<BFZDataBundle>();
    bundle->setFieldArray({Util::buildIntFieldWithName("type", ProxyCloseTcp), Util::buildIntFieldWithName("streamid", streamId)});
    sendRpc(*bundle, streamId);
}

void BXRProxyTcpHandler::sendRpc(const BFZDataBundle& bundle, int32_t streamId) {
    // The stream's number goes along so that `clearQueuesForProxyStreamId` can find the message
    // while it waits. The priority is looked up for each message, which also renews it when it is
    // out of date.
    wearable().rpcService()->sendProxyMessageWithAppKey(*appKeyProtoForHomeApp(), BXRRpcService::otherNode, proxyAction, bundle.data(),
                                                        BXRMessageTypeProxy, BXRRpcService::usualQueueId, streamId,
                                                        maybeSetDefaultProxyPriority());
}

// How urgent it is

bool BXRProxyTcpHandler::proxyPriorityChangeStale(double time) { return isTimeAgain(Date::since1970(time), priorityLifetime); }

int64_t BXRProxyTcpHandler::defaultProxyPriority() {
    return BXRSettingsManager::sharedInstance().homePKGPelmuOrHigher() ? urgentPriority : usualPriority;
}

int64_t BXRProxyTcpHandler::maybeSetDefaultProxyPriority() {
    auto& defaults = NSUserDefaults::standardUserDefaults();
    // A missing entry reads as 0, which is no priority, so it counts as not set.
    if (const int64_t priority = defaults.integerForKey(priorityKey);
        priority != 0 && !proxyPriorityChangeStale(defaults.doubleForKey(priorityTimeKey)))
        return priority;
    const int64_t priority = defaultProxyPriority();
    setProxyPriorityWithPriority(priority);
    return priority;
}

void BXRProxyTcpHandler::setProxyPriorityWithPriority(int64_t priority) {
    auto& defaults = NSUserDefaults::standardUserDefaults();
    // Value and time are written together, since a priority counts only as long as its time is
    // recent.
    defaults.setObject(priority, priorityKey);
    defaults.setObject(Date::now().since1970(), priorityTimeKey);
}

void BXRProxyTcpHandler::invalidateProxyPriority() {
    auto& defaults = NSUserDefaults::standardUserDefaults();
    defaults.removeObject(priorityKey);
    defaults.removeObject(priorityTimeKey);
}

void BXRProxyTcpHandler::invalidateAndSetProxyPriority() {
    // Has to go first: a stored priority that is still fresh would simply be returned and kept.
    invalidateProxyPriority();
    maybeSetDefaultProxyPriority();
}

void BXRProxyTcpHandler::handleSystemUpdateStatusChange(const BFZDataBundle& status) {
    constexpr int32_t downloading = 2;  // large, and nobody waits for it
    // Any other status brings the default back. If none comes, the low priority lapses after a day
    // like any stored one.
    setProxyPriorityWithPriority(valueInBundle(status, "status")->valueInt() == downloading ? usualPriority : defaultProxyPriority());
}

}  // namespace dulm
