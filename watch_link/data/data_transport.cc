#include "watch_link/data/data_transport.h"

#include "foundation/categories/functional.h"
#include "foundation/logging/log.h"
#include "messages/link/sync_start.proto.h"
#include "platform/base/text.h"
#include "watch_link/data/link_files.h"
#include "watch_link/messages/data_bundle.h"
#include "watch_link/settings/settings_manager.h"
#include "watch_link/transport/message_pieces.h"
#include "watch_link/wearable_service.h"

namespace dulm {

constexpr const char* peersKey = "peernodeinfo";
constexpr int32_t dataItemQueueId = 3;
constexpr int32_t itemsAtATime = 200;  // in the outgoing queue
constexpr size_t mostAssets = 1000;    // of one item: keeping them costs a time that grows with their square
constexpr const char* capabilities[] = {capabilityOfPhones, "handle_remote_intent", "enter_wifi_password"};

static std::string ownNodeId() { return BXRWearableService::sharedInstance().node()->nodeId(); }

BXRDataTransport::BXRDataTransport(std::shared_ptr<BXRMessageWriter> messageWriter) : messageWriter_(std::move(messageWriter)) {
    const Value stored = loadLinkFile(peersKey).valueOr({});
    if (auto* numbers = stored.getIf<Dictionary>())
        for (auto& [nodeId, heard] : *numbers) {
            const auto* both = heard.getIf<Array>();
            peers_[nodeId] = both && both->size() == 2 ? HeardOf{(*both)[0].int64(), (*both)[1].int64()} : HeardOf{heard.int64()};
        }
}

void BXRDataTransport::setDataService(std::shared_ptr<BXRDataService> dataService) {
    dataService_ = std::move(dataService);
    dataService_->setDataTransport(weak(this));
    const auto& storage = dataService_->dataItemStorage();
    const bool hasItems = storage->fetchMaxSeqId().valueOr(1) > 0 && !storage->lacksItems();
    if (!hasItems && !peers_.empty()) forgetPeers();  // what they have sent isn't here
}

// How far the watch's changes have come

/// A number that doesn't reach the disk costs nothing but time: the watch then sends some items twice. Waiting for the disk at each item
/// would cost more, when a thousand come.
void BXRDataTransport::setMaxPeerSeqId(int64_t seqId, const std::string& nodeId) {
    int64_t& highest = peers_[nodeId].maxSeqId;
    highest = std::max(highest, seqId);
    peersAreWritten_ = false;
    writingPeers_.later(mainQueue(), weakly(this, [this] { rememberPeers(); }));
}

/// The items first: their number says that the watch need not send them again.
void BXRDataTransport::rememberPeers() {
    if (peersAreWritten_) return;
    Dictionary numbers;
    for (auto& [nodeId, heard] : peers_)
        numbers[nodeId] = heard.toldBefore < 0 ? Value(heard.maxSeqId) : Value(Array{heard.maxSeqId, heard.toldBefore});
    peersAreWritten_ = dataService_->dataItemStorage()->flush() && saveLinkFile(numbers, peersKey);
    if (peersAreWritten_) return writingPeers_.stop();
    writingPeers_.later(mainQueue(), weakly(this, [this] { rememberPeers(); }));
}

void BXRDataTransport::forgetPeers() {
    for (auto& [nodeId, heard] : peers_) heard = {-1, std::max(heard.maxSeqId, heard.toldBefore)};
    lacksSome_ = true, lastOnItsWay_ = -1;
    peersAreWritten_ = false;  // the old numbers would hide what is lacking now
    rememberPeers();
}

void BXRDataTransport::sendSyncMessage() {
    const auto peer = messageWriter_->peerConnectedInfo();
    auto message = make<BFZMessage>();
    message->syncStart()->setReceivedSeqId(peer ? peers_[peer->nodeId()].maxSeqId : -1);
    messageWriter_->writeMessage(message, dataItemQueueId, BXRMessageTypeSignal);
}

// What the watch sends

void BXRDataTransport::messageTransportDidReceiveMessage(const std::shared_ptr<BFZMessage>& message, const std::string& sourceNodeId) {
    if (message->hasSyncStart()) {
        handleSyncStart(message->syncStart()->receivedSeqId());
        if (peerSync_ != NotStarted) handlePostSyncActions();
    } else if (message->hasSetDataItem()) {
        handleSetDataItem(*message->setDataItem(), sourceNodeId);
    }
}

/// A watch that was away, while another one was the phone's, tells what it told back then. The phone or the other one has changed some of
/// it since, or the phone is done with it.
bool BXRDataTransport::isToldAgain(const BFZSetDataItem& message, const std::string& sourceNodeId) const {
    const auto peer = peers_.find(sourceNodeId);
    if (peer == peers_.end() || message.seqId() > peer->second.toldBefore) return false;
    const auto owner = appKeyProto(message.packageName(), message.signatureDigest());
    const auto present = dataService_->dataItemStorage()->fetchDataItemWithPath(message.dataItemName(), *owner).valueOr(nullptr);
    return present ? present->sourceNodeId() != sourceNodeId : message.dataItemName().find("/bugreport/") != std::string::npos;
}

void BXRDataTransport::handleSetDataItem(const BFZSetDataItem& message, const std::string& sourceNodeId) {
    if (lastOnItsWay_ >= 0) {  // until the numbers fall, it isn't the answer yet
        lacksSome_ = message.seqId() > lastOnItsWay_;
        lastOnItsWay_ = lacksSome_ ? message.seqId() : -1;
    }
    const bool hasTooManyAssets = message.assetsArray().size() > mostAssets;  // then it counts as heard, or it would come with each link
    if (hasTooManyAssets) logError("Dropping an item of the watch that has too many assets");
    const auto stored = hasTooManyAssets || isToldAgain(message, sourceNodeId) ||
                        dataService_->setDataItemFromTransport(appKeyProto(message.packageName(), message.signatureDigest()),
                                                               BXRDataItemUtils::newDataItemInternalFromSetDataItem(message), sourceNodeId,
                                                               message.deleted());
    if (!stored) lacksSome_ = true;
    if (!lacksSome_) setMaxPeerSeqId(message.seqId(), sourceNodeId);
}

void BXRDataTransport::handleSyncStart(int64_t receivedSeqId) {
    peerSync_ = NotStarted;
    if (dataService_->hasItemsFromOldDevice()) return dataService_->synchroniseAgainLater();
    if (!dataService_->rememberSeqId(receivedSeqId)) receivedSeqId = 0;  // nobody knows what it lacks: everything once more
    if (receivedSeqId == -1) {
        if (!beginAnewWithWatch()) return dataService_->synchroniseAgainLater();
        sendPackageCountItem();
        registerServiceWithPath("/w6textsearch/run_search");
    }
    handlePreSyncActions();
    const auto newest = dataService_->dataItemStorage()->fetchMaxSeqId();
    if (!newest) return dataService_->synchroniseAgainLater();
    sentSeqId_ = receivedSeqId;
    firstTombstone_ = receivedSeqId == -1 ? *newest + 1 : 0;  // who has nothing needs only those that come about from now on
    peerSync_ = SendingOlderItems;
    sendNextItems();
}

/// Who has nothing of the phone's is new, or was reset, or has had another phone. Whatever it said before, all that it tells now is news.
/// What the phone has changed of this very watch's it gets once more, in case that it lacks it, and what outlives the watch is the phone's
/// to give, whoever changed it last. False when the disk refuses: the watch gets nothing yet, and says so again.
bool BXRDataTransport::beginAnewWithWatch() {
    const auto watch = messageWriter_->peerConnectedInfo();
    if (!watch) return true;
    const std::string watchs = format("dulm://%@/", watch->nodeId());
    for (auto& record : dataService_->dataItemStorage()->fetchItemsOfWatches(ownNodeId()).valueOr({}))
        if (record->sourceNodeId() != ownNodeId() || !record->dataItem()->path().starts_with(watchs))
            if (!dataService_->setDataItemFromTransport(record->appKey(), record->dataItem(), record->sourceNodeId(), true)) return false;
    const auto left = dataService_->dataItemStorage()->fetchNonDeletedDataItemsSortedBySeqId();
    if (!left || !dataService_->takeOver(filter(*left, [this](auto& record) { return isFromPeer(*record); }))) return false;
    lastOnItsWay_ = std::exchange(peers_[watch->nodeId()], {}).maxSeqId;  // the rest of its answer to that number
    peersAreWritten_ = false;
    rememberPeers();
    if (peersAreWritten_ && lastOnItsWay_ >= 0) sendSyncMessage();
    return peersAreWritten_;
}

void BXRDataTransport::handlePreSyncActions() {
    for (auto* capability : capabilities) (void)dataService_->writeCapabilityDataItem(capability);
    auto& settings = BXRSettingsManager::sharedInstance();
    settings.updateAllSettingsOnConnection();
    settings.sendRequestForTimeSyncRequest();
}

void BXRDataTransport::handlePostSyncActions() {
    if (const auto& assets = dataService_->assetTransport()) assets->sendUnconfirmedAssets();
}

// What the watch gets

static std::shared_ptr<BFZMessage> messageFrom(const BXRDataItemRecord& record) {
    auto message = make<BFZMessage>();
    message->setSetDataItem(BXRDataItemUtils::newSetDataItemFromDataItemRecord(record));
    return message;
}

void BXRDataTransport::sendNextItems() {
    std::vector<BXRDataItemRecord::Ref> toSend;
    while (toSend.empty()) {
        const auto records = dataService_->dataItemStorage()->fetchDataItemsAfterSeqId(sentSeqId_, firstTombstone_, itemsAtATime);
        if (!records) return dataService_->synchroniseAgainLater();
        if (records->empty()) return void(peerSync_ = SendingChanges);
        sentSeqId_ = records->back()->seqId();
        toSend = filter(*records, [this](auto& record) { return !isFromPeer(*record); });
    }
    const auto messages = map(toSend, [](auto& record) { return messageFrom(*record); });
    lastMessageDigest_ = digest(*messages.back());
    for (auto& message : messages) messageWriter_->writeMessage(message, dataItemQueueId, BXRMessageTypeDataItem);
}

void BXRDataTransport::onMessageSent(const std::string& messageDigest) {
    if (peerSync_ != SendingOlderItems || messageDigest != lastMessageDigest_) return;
    mainQueue()->async(weakly(this, [this, messageDigest] {
        if (peerSync_ == SendingOlderItems && messageDigest == lastMessageDigest_) sendNextItems();
    }));
}

bool BXRDataTransport::isFromPeer(const BXRDataItemRecord& record) const {
    const auto peer = messageWriter_->peerConnectedInfo();
    return peer && peer->nodeId() == record.sourceNodeId();
}

void BXRDataTransport::dataItemDidChange(const BXRDataItemRecord& record) {
    if (peerSync_ == SendingChanges && !isFromPeer(record))
        messageWriter_->writeMessage(messageFrom(record), dataItemQueueId, BXRMessageTypeDataItem);
}

// Items of its own

/// Deleted first, so that it is new for the watch even when it says the same as before.
void BXRDataTransport::sendPackageCountItem() {
    const auto owner = appKeyProtoForHomeApp();
    const auto item = make<BXRDataItemInternal>(format("dulm://%@/%@/package_count", ownNodeId(), "package_manager"));
    auto bundle = make<BFZDataBundle>();
    bundle->fieldArray().add(BXRDataBundleUtil::buildIntFieldWithName("package_count", 0));
    item->setData(bundle->data());
    (void)dataService_->deleteDataItemWithAppKey(*owner, item->path());
    (void)dataService_->setDataItem(item, *owner);
}

void BXRDataTransport::registerServiceWithPath(const std::string& path) {
    (void)dataService_->setDataItem(make<BXRDataItemInternal>("dulm://" + ownNodeId() + path), *appKeyProtoForHomeApp());
}

}  // namespace dulm
