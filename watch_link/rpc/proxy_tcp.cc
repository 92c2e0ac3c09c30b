#include "watch_link/rpc/proxy_tcp.h"

#include "foundation/logging/log.h"
#include "watch_link/rpc/proxy.h"
#include "watch_link/settings/settings_manager.h"
#include "watch_link/transport/queue_writer.h"
#include "watch_link/transport/util.h"
#include "watch_link/wearable_service.h"

namespace dulm {

constexpr size_t largestRead = 10000;
constexpr Duration patience = 10s, extension = 5s;
constexpr size_t mostUnwritten = 10'000'000;  // bytes of one stream, as many as wait for the watch at most
constexpr size_t mostStreams = 200;           // each takes a descriptor, of which the rest of the program needs some, too
constexpr int64_t usualPriority = 1, urgentPriority = 3;
constexpr double priorityLifetime = 86400;  // seconds
constexpr const char *priorityKey = "TessalineProxyPriority", *priorityTimeKey = "TessalineProxyPriorityLastUpdateTime";

using Util = BXRDataBundleUtil;
static BXRWearableService& wearable() { return BXRWearableService::sharedInstance(); }
static Duration now() { return Process::current().engine.now(); }

// One connection

void BXRTCPUtil::connectToAddress(const std::string& address, int32_t port) {
    if (const auto started = socket_->connectToHost(address, uint16_t(port)); !started) logError("Error: %@", started.error());
}

void BXRTCPUtil::writeData(const Data& data) {
    socket_->writeData(data, patience, streamId);
    lastWriteTime_ = now();
}

void BXRTCPUtil::readData() { socket_->readData(largestRead, patience, streamId); }

void BXRTCPUtil::socketDidReadData(TcpSocket&, const Data& data, int64_t) {
    if (const auto delegate = delegate_.lock()) delegate->didReceiveTCPData(data, *this);
}

void BXRTCPUtil::socketDidWriteData(TcpSocket&, int64_t) { lastWriteTime_ = now(); }

void BXRTCPUtil::socketDidDisconnect(TcpSocket&, const NSError&) {
    if (const auto delegate = delegate_.lock()) delegate->didDisconnect(*this);
}

/// A silent server is waited for as long as the watch has something to say.
Duration BXRTCPUtil::socketShouldExtendRead(TcpSocket&, int64_t, Duration elapsed, size_t bytesDone) {
    if (lastWriteTime_ && now() - *lastWriteTime_ <= patience) return extension;
    logError("Read timeout with stream id: %d. Elapsed: %g. Bytes done: %tu", streamId, seconds(elapsed), bytesDone);
    return {};
}

Duration BXRTCPUtil::socketShouldExtendWrite(TcpSocket&, int64_t, Duration elapsed, size_t bytesDone) {
    logError("Write timeout with streamId: %d. Elapsed: %g. Bytes done: %tu", streamId, seconds(elapsed), bytesDone);
    return {};
}

// From the watch

void BXRProxyTcpHandler::didMake() {
    NSNotificationCenter::defaultCenter().addObserver(this, "kTessalineSettingsUpdatedHomePKGNotification", nullptr,
                                                      [this](auto&) { invalidateAndSetProxyPriority(); });
}

static std::optional<int32_t> streamIdOf(const BFZDataBundle& request) {
    const auto value = Util::extractFieldFromDataBundle(request, "streamid");
    if (value && value->hasValueInt()) return value->valueInt();
    logError("The watch's proxy request names no stream");
    return {};
}

void BXRProxyTcpHandler::openConnection(const BFZDataBundle& request) {
    const auto streamId = streamIdOf(request);
    if (!streamId) return;
    closeConnection(request);  // with all that an earlier connection of that number has left for the watch
    if (openStreams() >= mostStreams) {
        logError("The watch has too many connections; refusing stream %d", *streamId);
        return sendTcpCloseOnStreamId(*streamId);
    }
    const auto connection = make<BXRTCPUtil>(weak(this), *streamId);
    streamIdToStream_[*streamId] = {connection};
    connection->connectToAddress(BXRUtil::toIPAddressStringFromData(valueInBundle(request, "dstaddr")->valueByteArray()),
                                 valueInBundle(request, "dstport")->valueInt());
    connection->readData();
}

void BXRProxyTcpHandler::closeConnection(const BFZDataBundle& request) {
    const auto streamId = streamIdOf(request);
    if (!streamId) return;
    closeStreamId(*streamId);
    wearable().queueWriter()->clearQueuesForProxyStreamId(*streamId);
}

void BXRProxyTcpHandler::write(const BFZDataBundle& request) {
    const auto streamId = streamIdOf(request);
    const auto found = streamId ? streamIdToStream_.find(*streamId) : streamIdToStream_.end();
    if (found == streamIdToStream_.end()) return;
    const auto connection = found->second.tcpUtil;
    connection->writeData(valueInBundle(request, "data")->valueByteArray());
    if (connection->unwrittenBytes() <= mostUnwritten) return;
    logError("The server takes nothing more; closing stream %d", *streamId);
    connection->disconnect();
}

void BXRProxyTcpHandler::closeStreamId(int32_t streamId) {
    if (const auto stream = streamIdToStream_.extract(streamId)) stream.mapped().tcpUtil->disconnect();
}

void BXRProxyTcpHandler::closeAllStreams() {
    for (auto& [streamId, stream] : std::exchange(streamIdToStream_, {})) stream.tcpUtil->disconnect();
}

// To the watch

void BXRProxyTcpHandler::didReceiveTCPData(const Data& data, BXRTCPUtil& connection) {
    if (wearable().connectionState() != BXRConnectionStateConnected) return closeAllStreams();
    const auto found = streamIdToStream_.find(connection.streamId);
    if (found == streamIdToStream_.end() || found->second.tcpUtil.get() != &connection) return;
    if (wearable().queueWriter()->isQueueCapacityReached()) return closeStreamId(connection.streamId);

    auto bundle = make<BFZDataBundle>();
    bundle->setFieldArray({Util::buildIntFieldWithName("type", ProxyTcpData), Util::buildIntFieldWithName("streamid", connection.streamId),
                           Util::buildLongFieldWithName("seqnum", found->second.nextOutgoingSequenceNumber++),
                           Util::buildByteArrayFieldWithName("data", data)});
    sendRpc(*bundle, connection.streamId);
    connection.readData();
}

/// The watch hears of every end, its own doing too, unless it has opened the number anew.
void BXRProxyTcpHandler::didDisconnect(BXRTCPUtil& connection) {
    const auto found = streamIdToStream_.find(connection.streamId);
    if (found != streamIdToStream_.end()) {
        if (found->second.tcpUtil.get() != &connection) return;
        streamIdToStream_.erase(found);
    }
    sendTcpCloseOnStreamId(connection.streamId);
}

void BXRProxyTcpHandler::sendTcpCloseOnStreamId(int32_t streamId) {
    auto bundle = make<BFZDataBundle>();
    bundle->setFieldArray({Util::buildIntFieldWithName("type", ProxyCloseTcp), Util::buildIntFieldWithName("streamid", streamId)});
    sendRpc(*bundle, streamId);
}

void BXRProxyTcpHandler::sendRpc(const BFZDataBundle& bundle, int32_t streamId) {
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
    if (const int64_t priority = defaults.integerForKey(priorityKey);
        priority != 0 && !proxyPriorityChangeStale(defaults.doubleForKey(priorityTimeKey)))
        return priority;
    const int64_t priority = defaultProxyPriority();
    setProxyPriorityWithPriority(priority);
    return priority;
}

void BXRProxyTcpHandler::setProxyPriorityWithPriority(int64_t priority) {
    auto& defaults = NSUserDefaults::standardUserDefaults();
    defaults.setObject(priority, priorityKey);
    defaults.setObject(Date::now().since1970(), priorityTimeKey);
}

void BXRProxyTcpHandler::invalidateProxyPriority() {
    auto& defaults = NSUserDefaults::standardUserDefaults();
    defaults.removeObject(priorityKey);
    defaults.removeObject(priorityTimeKey);
}

void BXRProxyTcpHandler::invalidateAndSetProxyPriority() {
    invalidateProxyPriority();
    maybeSetDefaultProxyPriority();
}

void BXRProxyTcpHandler::handleSystemUpdateStatusChange(const BFZDataBundle& status) {
    constexpr int32_t downloading = 2;  // large, and nobody waits for it
    setProxyPriorityWithPriority(valueInBundle(status, "status")->valueInt() == downloading ? usualPriority : defaultProxyPriority());
}

}  // namespace dulm
