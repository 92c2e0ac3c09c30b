/*
 * Keeps the phone's copy of the data items and their assets, and brings it together with the
 * watch's. Writes by the phone's applications and those from the transport meet in `save`, which
 * numbers the records, stores them and hands them to the transport; listeners are told afterwards.
 * Assets are stored apart from the rows under their digests: `assetDigests_` says which are there,
 * and `keysByMissingAsset_` which items wait for one. When something from the watch can't be
 * stored, the link is opened anew later so that it is sent again. An asset transport must be set
 * before assets are added while the watch is connected.
 */
#include "watch_link/data/data_service.h"

#include "foundation/categories/functional.h"
#include "foundation/config/service_locator.h"
#include "foundation/logging/log.h"
#include "platform/base/text.h"
#include "platform/system/notification_center.h"
#include "platform/text/strings_table.h"
#include "watch_link/data/data_transport.h"
#include "watch_link/data/link_files.h"
#include "watch_link/data/mirrored_items.h"
#include "watch_link/rpc/link_notifications.h"
#include "watch_link/transport/debug_service.h"
#include "watch_link/transport/util.h"
#include "watch_link/wearable_service.h"

namespace dulm {

// There is no timer for this: the age is looked at after a save, so a phone that stores nothing
// collects nothing.
constexpr double garbageCollectionInterval = 7200;  // seconds
constexpr const char* reservedSeqIdKey = "lastseqid";
// After a restart the count goes on from the file's number. With 40 given out and 1001 in the
// file, the next one is 1002; the gap does no harm, as only the order matters.
constexpr int64_t seqIdsAtATime = 1000;  // between two writes of that file

// `assetDigests_` is filled from `assetStorage_`, which must therefore be declared before it. If
// the numbers can't be read here, `lastSeqId_` stays empty and the next save tries again.
BXRDataService::BXRDataService(std::shared_ptr<BXRPersistentDataItemStorage> storage)
    : assetDigests_(assetStorage_->loadAllAssetDigests()), dataItemStorage_(std::move(storage)) {
    (void)reserveSeqIds(0);
}

/// The watch is to send everything once more when the link is opened anew.
void BXRDataService::forgetPeers() {
    if (const auto transport = dataTransport_.lock()) transport->forgetPeers();
}

void BXRDataService::didMake() {
    // Forgetting the peers has its effect only when the link opens, so it comes first and the
    // reopening is arranged after it.
    dataItemStorage_->onDamage = weakly(this, [this] {
        forgetPeers();
        synchroniseAgainLater();
        NSNotificationCenter::defaultCenter().post(kBXRMirroredItemsWereLost, strong(this));
    });
    erasing_.later(mainQueue(), weakly(this, [this] { eraseWhatWasDeleted(); }));  // in the run before
}

void BXRDataService::setAssetTransport(std::shared_ptr<BXRAssetTransport> assetTransport) {
    assetTransport_ = std::move(assetTransport);
    // The transport gets only weak references, since the service holds the transport itself.
    assetTransport_->setAssetTransportDelegate(weak(this));
    assetTransport_->setProgressListener(weak(this));
}

// Listeners

void BXRDataService::notifyListeners(Records records, bool inflateAssets) {
    // A live item that lacks an asset is held back here; `addAssetFromTransport` brings it up
    // again when the asset arrives. Tombstones go through.
    std::erase_if(records, [&](auto& record) { return !record->isDeleted() && !hasAllAssets(*record); });
    if (inflateAssets) records = inflated(std::move(records));
    dataItemListeners_.tell([&](auto& listener) {
        for (auto& record : records) listener.dataItemDidChange(record);
    });
}

// Writing

/// What has come from the watch can be had once more, so it need not be flushed.
Result<> BXRDataService::keepAsset(const std::shared_ptr<BXRAsset>& asset, bool flushed) {
    auto saved = assetStorage_->saveAsset(asset, flushed);
    // Noted only after the save has succeeded, because a digest in this set keeps the asset from
    // being stored or requested again.
    if (saved) assetDigests_.insert(asset->digest());
    return saved;
}

Result<std::string> BXRDataService::addAssetWithAppKey(const BFZAppKeyProto& appKey, const Data& bytes) {
    const std::string digest = BXRUtil::computeDigest(bytes);
    // Equal bytes have the same digest, so they are stored once, and a second call neither writes
    // nor offers them to the transport.
    if (assetDigests_.contains(digest)) return digest;
    const auto asset = make<BXRAsset>(bytes, digest);
    if (auto kept = keepAsset(asset, true); !kept) return kept.error();
    if (BXRWearableService::sharedInstance().connectionState() == BXRConnectionStateConnected) assetTransport_->onAssetAdded(asset, appKey);
    return digest;
}

Result<> BXRDataService::processAssetsInDataItem(BXRDataItemInternal& item, const BFZAppKeyProto& appKey) {
    // Goes through a copy of the map, since `putAssetWithKey` changes the item's own. An asset
    // without bytes is only a reference and stays as it is.
    for (auto& [name, asset] : BXRDataItemInternal::Assets(item.assets())) {
        if (!asset->bytes()) continue;
        const auto digest = addAssetWithAppKey(appKey, *asset->bytes());
        if (!digest) return digest.error();
        item.putAssetWithKey(name, make<BXRAsset>(std::optional<Data>(), *digest));
    }
    return {};
}

/// A watch that has received number 20 is never sent a change that has a lower one. So none is given twice, not even when the row that had
/// it is gone: a file says how far they may have come.
Result<> BXRDataService::reserveSeqIds(size_t count) {
    if (!lastSeqId_) {
        const auto stored = dataItemStorage_->fetchMaxSeqId();
        const auto reserved = loadLinkFile(reservedSeqIdKey);
        // Without both values a number might be given twice, so nothing is saved until they can be
        // read.
        if (!stored || !reserved) return stored ? reserved.error() : stored.error();
        // Either may be ahead: the file when rows with high numbers are gone, the table when it
        // holds numbers beyond the reserved ones.
        lastSeqId_ = reservedSeqId_ = std::max(*stored, reserved->int64());
    }
    const int64_t last = *lastSeqId_ + int64_t(count);
    if (last <= reservedSeqId_) return {};
    // The file is written before any of these numbers is used. If it can't be, the save fails and
    // the count stays where it was.
    if (auto saved = saveLinkFile(last + seqIdsAtATime, reservedSeqIdKey); !saved) return saved;
    reservedSeqId_ = last + seqIdsAtATime;
    return {};
}

/// Gives the changed records their numbers; answers how many of them are stored, or why none is. The watch gets them at once, before
/// anybody can write something newer, and also while the phone lacks assets of theirs: it has those itself.
Result<size_t> BXRDataService::save(const Records& changed, bool flushed) {
    if (const auto reserved = reserveSeqIds(changed.size()); !reserved) return reserved.error();
    // Numbers used for a save that fails are not taken back; a gap is harmless, a repetition is
    // not.
    for (auto& record : changed) record->setSeqId(++*lastSeqId_);
    size_t saved = changed.size();
    const auto done =
        saved == 1 ? dataItemStorage_->saveDataItemRecord(changed[0], flushed) : dataItemStorage_->saveDataItemRecords(changed, saved);
    // A single record leaves `saved` at 1 even on failure, hence the second condition. For a batch
    // `saved` is what was stored: if 3 of 5 are, the answer is 3 and no error, and the caller has
    // to compare it with what it gave.
    if (!done && (saved == 0 || changed.size() == 1)) return done.error();
    const auto transport = dataTransport_.lock();
    for (size_t i = 0; i < saved; ++i) {
        noteMissingAssets(*changed[i]);
        if (transport) transport->dataItemDidChange(*changed[i]);
    }
    // Assets are stored before the rows that name them. A collection between the two would take
    // them for garbage, so it waits until the rows are there.
    maybePerformGarbageCollection();
    return saved;
}

// Answers false when the watch was ahead and the count had to jump. If it reports 50 while the
// phone is at 20, the next change gets 51; with 21 the watch would pass it over. The count is
// never lowered, and `seqIdAtWatch_` keeps the reported number as it came.
bool BXRDataService::rememberSeqId(int64_t receivedSeqId) {
    seqIdAtWatch_ = receivedSeqId;
    if (!lastSeqId_ || receivedSeqId <= *lastSeqId_) return true;
    lastSeqId_ = std::max(*lastSeqId_, std::min(receivedSeqId, INT64_MAX / 2));  // whatever the watch says, there are numbers left
    return false;
}

Result<> BXRDataService::saveAndNotify(const Records& changed) {
    if (changed.empty()) return {};
    const auto saved = save(changed);
    if (!saved) return saved.error();
    // Only the first `*saved` records are in the table, so only these are told of. A shortfall is
    // then an error, although those records are stored and handed on: an error here doesn't mean
    // that nothing changed.
    notifyListeners({changed.begin(), changed.begin() + long(*saved)}, false);
    if (*saved == changed.size()) return {};
    return NSError(BVKSQLiteDatabase::errorDomain, SQLiteError,
                   {{NSError::localizedDescriptionKey, format("Only %tu of %tu data items could be stored", *saved, changed.size())}});
}

/// The next version is the phone's own.
void BXRDataService::takeOver(BXRDataItemRecord& record) {
    // The former source is read before it is overwritten. The transport is told only if the item
    // came from another node, not if the source was empty or the phone itself.
    const std::string before = record.sourceNodeId(), own = wearableNode_->nodeId();
    record.setSourceNodeId(own);
    const auto transport = dataTransport_.lock();
    if (!before.empty() && before != own && transport) transport->rememberPeers();
}

Result<> BXRDataService::takeOver(const Records& records) {
    for (auto& record : records) takeOver(*record);
    return saveAndNotify(records);
}

Result<BXRDataService::Item> BXRDataService::setDataItem(const Item& item, const BFZAppKeyProto& appKey) {
    // `setDataItems` answers with the changed items only; here the caller gets the item back even
    // when it was equal to the stored one.
    const auto changed = setDataItems({item}, appKey);
    if (!changed) return changed.error();
    return item;
}

Result<std::vector<BXRDataService::Item>> BXRDataService::setDataItems(const std::vector<Item>& items, const BFZAppKeyProto& appKey) {
    auto records = dataItemStorage_->fetchDataItemsWithPaths(map(items, [](auto& item) { return item->path(); }), appKey);
    if (!records) return records.error();
    std::vector<Item> changedItems;
    Records changed;
    for (auto& item : items) {
        // A reference into the map: a path without a row gets its new record there, and a path
        // that comes twice finds the record of its first turn.
        auto& record = (*records)[item->path()];
        if (!record) record = make<BXRDataItemRecord>(appKeyProto(appKey.packageName(), appKey.signatureDigest()));
        // Has to come before the comparison. It replaces bytes by digests, as in the stored item,
        // and `isEqual` counts bytes, so an unchanged item would otherwise look new. A failure
        // here ends the call before any row is written.
        if (auto processed = processAssetsInDataItem(*item, appKey); !processed) return processed.error();
        if (equal(item, record->dataItem())) continue;
        record->setDataItem(item);
        takeOver(*record);
        record->setIsDeleted(false);
        changed.push_back(record);
        changedItems.push_back(item);
    }
    if (auto stored = saveAndNotify(changed); !stored) return stored.error();
    return changedItems;
}

// The path stays, so that the row can still tell the watch what was deleted. The assets are no
// longer needed by this item and go with a later collection.
static void tombstoneDataItem(BXRDataItemInternal& item) {
    item.setData(std::nullopt);
    item.clearAssets();
}

Result<> BXRDataService::deleteDataItemsWithAppKey(const BFZAppKeyProto& appKey, const std::vector<std::string>& names) {
    const auto records = dataItemStorage_->fetchDataItemsWithPaths(names, appKey);
    if (!records) return records.error();
    Records changed;
    for (auto& name : names) {
        const auto found = records->find(name);
        // A name given twice is deleted once: the second turn finds the same record, already
        // marked.
        if (found == records->end() || found->second->isDeleted()) continue;
        const Record record = found->second;
        takeOver(*record);
        record->setIsDeleted(true);
        tombstoneDataItem(*record->dataItem());
        changed.push_back(record);
    }
    if (!changed.empty()) erasing_.later(mainQueue(), weakly(this, [this] { eraseWhatWasDeleted(); }));
    return saveAndNotify(changed);
}

/// The file holds it a little longer.
void BXRDataService::eraseWhatWasDeleted() {
    // Tries again later until the flush succeeds.
    if (dataItemStorage_->flush()) return erasing_.stop();
    erasing_.later(mainQueue(), weakly(this, [this] { eraseWhatWasDeleted(); }));
}

Result<> BXRDataService::writeCapabilityDataItem(const std::string& capability) {
    const auto home = appKeyProtoForHomeApp();
    // The path alone carries the information; the item has no payload. It names the home
    // application, while the row belongs to the other application key.
    const std::string path =
        format("dulm://%@/capabilities/%@/%@/%@", wearableNode_->nodeId(), home->packageName(), home->signatureDigest(), capability);
    return setDataItem(make<BXRDataItemInternal>(path), *appKeyProtoForHvqCoreApp()).error();
}

/// The watch repeats what it has sent when the link is opened anew, and only then.
static void reopenLink() {
    auto& service = BXRWearableService::sharedInstance();
    if (service.connectionState() == BXRConnectionStateConnected) service.requestReconnection();
}

// `lastSeqId_` is kept, so items written afterwards still get higher numbers than the watch has
// seen.
void BXRDataService::clearStorage() {
    (void)dataItemStorage_->clearStorage();
    assetStorage_->deleteAssetsWithDigests({assetDigests_.begin(), assetDigests_.end()});
    assetDigests_.clear();
    forgetPeers();
}

Result<> BXRDataService::clearItemsFromOldDevice() {
    // The order matters: the rows go first so that the collection finds their assets unneeded, and
    // the peers are forgotten before the link opens. All of this happens after a failure too, but
    // then `hasItemsFromOldDevice_` stays true.
    auto cleared = dataItemStorage_->clearItemsFromOldDevice(wearableNode_->nodeId());
    hasItemsFromOldDevice_ = !cleared;
    performGarbageCollection();
    forgetPeers();  // what went may have been the new watch's, too
    reopenLink();
    return cleared;
}

// From the watch

static void announceBugReport(const BXRDataItemRecord& record) {
    if (!isItemOf(record, "/bugreport/bugreport/")) return;
    if (const auto user = serviceForProtocol<BXRLinkNotifications>())
        user->presentText(localizedStringForKey("BUGREPORT_TRANSFER", "Transferring bug report. Please wait."));
}

Result<> BXRDataService::setDataItemFromTransport(const std::shared_ptr<BFZAppKeyProto>& appKey, const Item& item,
                                                  const std::string& sourceNodeId, bool deleted) {
    auto stored = dataItemStorage_->fetchDataItemWithPath(item->path(), *appKey);
    if (!stored) {
        synchroniseAgainLater();
        return stored.error();
    }
    const Record record = *stored ? *stored : make<BXRDataItemRecord>(appKey);
    // What is already known gets no new number and isn't passed on. Without this, a version that
    // goes back and forth between the two would be a fresh change each time.
    if (deleted ? record->isDeleted() : equal(item, record->dataItem())) return {};
    if (deleted) tombstoneDataItem(*item);
    // Both may have changed it while they were apart, or at the same moment. Then each would take the other's version, so the watch's
    // holds, and goes back as the phone's latest.
    const std::string own = wearableNode_->nodeId();
    // Must be worked out before the record is overwritten. If the phone's version has number 30
    // and the watch has received up to 25, it wrote without knowing that version, and the item is
    // contested. Had it received 30, it would simply have replaced it.
    const bool isContested = *stored && record->sourceNodeId() != sourceNodeId && record->seqId() > seqIdAtWatch_;
    record->setDataItem(item);
    record->setSourceNodeId(isContested ? own : sourceNodeId);
    record->setIsDeleted(deleted);
    if (const auto saved = save({record}, false); !saved) {     // the transport flushes before it counts the item as received
        if (!NSKeyedArchiver::archivedData(record)) return {};  // not for want of room: it would be refused each time
        synchroniseAgainLater();
        return saved.error();
    }
    if (!deleted) announceBugReport(*record);
    requestMissingAssets(*record);
    // A contested item is stored as the phone's own, but listeners are told who really sent it.
    // This and the inflating come after the save, because both change this very record.
    record->setSourceNodeId(sourceNodeId);
    notifyListeners({record}, true);
    return {};
}

void BXRDataService::synchroniseAgainLater() {
    // Each run arranges the next, so one attempt without success isn't the last. Without a
    // connection a run does nothing but that.
    synchronisingAgain_.later(mainQueue(), weakly(this, [this] {
                                  reopenLink();
                                  synchroniseAgainLater();
                              }));
}

Result<> BXRDataService::addAssetFromTransport(const std::shared_ptr<BXRAsset>& asset) {
    if (assetDigests_.contains(asset->digest())) return {};
    // Looked up before the asset is kept. If the table can't be read, the asset stays unknown and
    // can come again; kept first, it would be turned away above the next time, and the waiting
    // items would never be announced.
    const auto items = itemsLackingAsset(asset->digest());
    if (const Result<> kept = items ? keepAsset(asset, false) : items.error(); !kept) {
        synchroniseAgainLater();
        return kept;
    }
    keysByMissingAsset_->erase(asset->digest());
    // The index may name an item that has changed since, so the digest is compared once more. An
    // item that waits for two assets passes here twice, but `notifyListeners` holds it back until
    // the second is there.
    for (auto& record : *items)
        for (auto& [name, one] : BXRDataItemInternal::Assets(record->dataItem()->assets()))
            if (one->digest() == asset->digest()) notifyListeners({record}, true);
    return {};
}

void BXRDataService::noteMissingAssets(const BXRDataItemRecord& record) {
    // Until the first lookup there is no index to maintain; `itemsLackingAsset` then builds it
    // from all the rows.
    if (!keysByMissingAsset_) return;
    for (auto& [name, asset] : record.dataItem()->assets())
        if (!assetDigests_.contains(asset->digest()))
            (*keysByMissingAsset_)[asset->digest()].insert(dataItemStorage_->buildKeyForDataItemRecord(record));
}

Result<BXRDataService::Records> BXRDataService::itemsLackingAsset(const std::string& digest) {
    if (!keysByMissingAsset_) {
        const auto all = dataItemStorage_->fetchNonDeletedDataItemsHavingAssets();
        if (!all) return all;
        // The index must exist before the loop, or `noteMissingAssets` would return at once. It
        // holds keys, not records, so that a lookup gets the row as it is now.
        keysByMissingAsset_.emplace();
        for (auto& record : *all) noteMissingAssets(*record);
    }
    Records items;
    for (auto& key : (*keysByMissingAsset_)[digest]) {
        const auto record = dataItemStorage_->fetchDataItemWithKey(key);
        if (!record) return record.error();
        if (*record && !(*record)->isDeleted()) items.push_back(*record);
    }
    return items;
}

/// One that a power cut has damaged is missing again, and asked for at the next opening of the link.
std::shared_ptr<BXRAsset> BXRDataService::assetForDigest(const std::string& digest) {
    const auto asset = assetStorage_->loadAssetWithDigest(digest);
    // Only a read that worked and found nothing counts as a loss; a failed read leaves the digest
    // in place. The index is dropped because it left out the items whose asset was still there
    // when it was built.
    if (asset && !*asset && assetDigests_.erase(digest)) keysByMissingAsset_.reset();
    return asset.valueOr(nullptr);
}

bool BXRDataService::hasAllAssets(const BXRDataItemRecord& record) const {
    auto& assets = record.dataItem()->assets();
    return std::all_of(assets.begin(), assets.end(), [&](auto& one) { return assetDigests_.contains(one.second->digest()); });
}

void BXRDataService::requestMissingAssets(const BXRDataItemRecord& record) {
    if (record.isDeleted()) return;
    for (auto& [name, asset] : record.dataItem()->assets())
        if (!assetDigests_.contains(asset->digest())) assetTransport_->onAssetMissingForDataItem(record, asset->digest());
}

void BXRDataService::requestAllMissingAssets() {
    for (auto& record : fetchNonDeletedDataItemsHavingAssets()) requestMissingAssets(*record);
}

// Reading

BXRDataService::Item BXRDataService::dataItemWithAppKey(const BFZAppKeyProto& appKey, const std::string& name, bool inflateAssets) {
    // A failed read looks the same as a missing item to the caller.
    const Record record = dataItemStorage_->fetchDataItemWithPath(name, appKey).valueOr(nullptr);
    if (!record || record->isDeleted()) return nullptr;
    return (inflateAssets ? inflated({record})[0] : record)->dataItem();
}

BXRDataService::Records BXRDataService::inflated(Records records) {
    for (auto& record : records)
        for (auto& [name, asset] : record->dataItem()->assets()) {
            const auto stored = assetForDigest(asset->digest());
            // Writes into the records that were passed in, not into copies. An asset that can't be
            // loaded ends up without bytes.
            asset->setBytes(stored ? stored->bytes() : std::nullopt);
        }
    return records;
}

// Assets that nobody needs any more

void BXRDataService::maybePerformGarbageCollection() {
    if (isTimeAgain(lastGCTime_, garbageCollectionInterval)) performGarbageCollection();
}

void BXRDataService::performGarbageCollection() {
    const auto records = dataItemStorage_->fetchNonDeletedDataItemsHavingAssets();
    if (!records) return;  // not knowing what is needed isn't the same as needing nothing
    // Set only when the rows could be read, so that after a failure the next save tries again.
    lastGCTime_ = Date::now();
    std::set<std::string> needed;
    for (auto& record : *records)
        for (auto& [name, asset] : record->dataItem()->assets()) needed.insert(asset->digest());
    std::vector<std::string> garbage;
    // Both ranges must be sorted in the same way, so `assetDigests_` has to remain an ordered set.
    // With a, b and c stored and b and d needed, a and c are garbage; d is merely missing.
    std::set_difference(assetDigests_.begin(), assetDigests_.end(), needed.begin(), needed.end(), std::back_inserter(garbage));
    for (auto& digest : garbage) {
        assetDigests_.erase(digest);
        if (assetTransport_) assetTransport_->forgetSend(digest);  // or the next watch would get it, too
    }
    assetStorage_->deleteAssetsWithDigests(garbage);
}

// Progress and state, for those who watch

void BXRDataService::onAssetProgressUpdateForDigest(const std::string& digest, double percentage, bool complete) {
    auto& service = BXRWearableService::sharedInstance();
    // The check for an empty digest keeps it from matching an installation digest that is empty
    // too.
    if (!digest.empty() && digest == service.homeAssetDigest)
        make<BXRDebugService>()->announceInDebugSettings(format("Home installation progress: %f", percentage));
    if (!digest.empty() && digest == service.HVQCoreAssetDigest)
        make<BXRDebugService>()->announceInDebugSettings(format("HvqCore installation progress: %f", percentage));
    assetProgressListeners_.tell([&](auto& listener) { listener.onAssetProgressUpdateForDigest(digest, percentage, complete); });
}

std::string BXRDataService::dumpState() {
    return format("Assets: %@\n%@", std::vector(assetDigests_.begin(), assetDigests_.end()), join(summaries(), "\n"));
}

}  // namespace dulm
