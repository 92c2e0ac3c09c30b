#pragma once
#include "platform/base/retry.h"
#include "watch_link/data/asset_storage.h"
#include "watch_link/data/asset_transport.h"
#include "watch_link/data/data_item_storage.h"
#include "watch_link/data/node.h"

namespace dulm {

class BXRDataTransport;

/// Hears of every change of a data item, inside the write that caused it, and may write items itself. In no order among
/// listeners. An item from the watch comes when all its assets are there.
class BXRDataItemListener {
public:
    virtual ~BXRDataItemListener() = default;
    virtual void dataItemDidChange(const BXRDataItemRecord::Ref& record) = 0;
};

/// The one place through which data items are written, deleted and read, by the phone's features and for the watch:
///
///     auto item = make<BXRDataItemInternal>("dulm://" + node + "/calendar/instances/3");
///     item->setData(bundle->data());
///     auto stored = dataService->setDataItem(item, *appKeyProtoForHomeApp());
///
/// What the disk has refused is an error; nobody hears of it, and the watch doesn't get it. Lives on the main thread.
class BXRDataService : public NSObject, public BXRAssetProgressListener, public BXRAssetTransportDelegate, public BXRConnectionListener {
public:
    using Item = BXRDataItemInternal::Ref;
    using Record = BXRDataItemRecord::Ref;
    using Records = std::vector<Record>;

    explicit BXRDataService(std::shared_ptr<BXRPersistentDataItemStorage> storage);
    void setWearableNode(std::shared_ptr<BXRNode> node) { wearableNode_ = std::move(node); }
    void setAssetTransport(std::shared_ptr<BXRAssetTransport> assetTransport);
    const std::shared_ptr<BXRAssetTransport>& assetTransport() const { return assetTransport_; }
    void setDataTransport(std::weak_ptr<BXRDataTransport> dataTransport) { dataTransport_ = std::move(dataTransport); }
    const std::shared_ptr<BXRAssetStorage>& assetStorage() const { return assetStorage_; }
    const std::shared_ptr<BXRPersistentDataItemStorage>& dataItemStorage() const { return dataItemStorage_; }
    void setDataItemStorage(std::shared_ptr<BXRPersistentDataItemStorage> storage) { dataItemStorage_ = std::move(storage); }

    // Held weakly; adding one twice keeps one.
    void addDataItemListener(const std::shared_ptr<BXRDataItemListener>& listener) { dataItemListeners_.add(listener); }
    void removeDataItemListener(const std::shared_ptr<BXRDataItemListener>& listener) { dataItemListeners_.remove(listener); }
    void addAssetProgressListener(const std::shared_ptr<BXRAssetProgressListener>& listener) { assetProgressListeners_.add(listener); }
    void removeAssetProgressListener(const std::shared_ptr<BXRAssetProgressListener>& listener) {
        assetProgressListeners_.remove(listener);
    }

    // Writing. An item equal to the stored one changes nothing. Its assets' bytes go into the asset store; the item keeps
    // their digests.
    Result<Item> setDataItem(const Item& item, const BFZAppKeyProto& appKey);
    /// Those that changed. After an error, the items before the refused ones may have been stored.
    Result<std::vector<Item>> setDataItems(const std::vector<Item>& items, const BFZAppKeyProto& appKey);
    Result<> deleteDataItemWithAppKey(const BFZAppKeyProto& appKey, const std::string& name) {
        return deleteDataItemsWithAppKey(appKey, {name});
    }
    Result<> deleteDataItemsWithAppKey(const BFZAppKeyProto& appKey, const std::vector<std::string>& names);
    Result<> writeCapabilityDataItem(const std::string& capability);
    Result<> setDataItemFromTransport(const std::shared_ptr<BFZAppKeyProto>& appKey, const Item& item, const std::string& sourceNodeId,
                                      bool deleted);
    Result<> takeOver(const Records& records);  // as they are: they become the phone's own changes
    /// Answers the digest. The next collection removes it again unless an item names it by then.
    Result<std::string> addAssetWithAppKey(const BFZAppKeyProto& appKey, const Data& bytes);
    void clearStorage();
    /// When the phone has another watch. Until it is done, that one gets no items.
    Result<> clearItemsFromOldDevice();
    bool hasItemsFromOldDevice() const { return hasItemsFromOldDevice_; }
    void performGarbageCollection();  // removes the assets that no item names

    // Reading. What can't be read is as good as absent; the log has the reason.
    Item dataItemWithAppKey(const BFZAppKeyProto& appKey, const std::string& name,
                            bool inflateAssets);  // null when there is none, or deleted
    Records itemsOf(const std::vector<std::string>& areas, bool includingDeleted = false) {
        return dataItemStorage_->itemsOf(areas, includingDeleted).valueOr({});
    }
    Records fetchNonDeletedDataItemsHavingAssets() { return dataItemStorage_->fetchNonDeletedDataItemsHavingAssets().valueOr({}); }
    Records fetchNonDeletedDataItemsSortedBySeqId() { return dataItemStorage_->fetchNonDeletedDataItemsSortedBySeqId().valueOr({}); }
    Records fetchNonDeletedDataItemsFromSeqId(int64_t seqId) {
        return dataItemStorage_->fetchNonDeletedDataItemsFromSeqId(seqId).valueOr({});
    }
    Records fetchDeletedDataItemsInDescOrderFromSeqId(int64_t seqId, int32_t limit) {
        return dataItemStorage_->fetchDeletedDataItemsInDescOrderFromSeqId(seqId, limit).valueOr({});
    }
    std::vector<std::string> summaries() { return dataItemStorage_->summaries(); }
    Records inflated(Records records);  // with the bytes of their assets

    std::shared_ptr<BXRAsset> assetForDigest(const std::string& digest) override;
    Result<> addAssetFromTransport(const std::shared_ptr<BXRAsset>& asset) override;
    void requestAllMissingAssets() override;
    void onAssetProgressUpdateForDigest(const std::string& digest, double percentage, bool complete) override;

    /// The disk has refused something that only another synchronisation can make good: sees to it that there is one.
    void synchroniseAgainLater();
    void onPeerConnecting() override { synchronisingAgain_.stop(); }

    /// A watch has received the changes up to this number. False when the phone has never given it, as far as it remembers. It counts on
    /// from there, so that what is new looks new.
    bool rememberSeqId(int64_t receivedSeqId);

    /// For reports of trouble, which keep the end: digests of the assets, then a line for each item, the newest of the rarest kind last.
    std::string dumpState();

private:
    void didMake() override;
    Result<> processAssetsInDataItem(BXRDataItemInternal& item, const BFZAppKeyProto& appKey);
    Result<> keepAsset(const std::shared_ptr<BXRAsset>& asset, bool flushed);
    Result<size_t> save(const Records& changed, bool flushed = true);
    void takeOver(BXRDataItemRecord& record);
    Result<> saveAndNotify(const Records& changed);
    void eraseWhatWasDeleted();
    void forgetPeers();
    void notifyListeners(Records records, bool inflateAssets);
    bool hasAllAssets(const BXRDataItemRecord& record) const;
    void requestMissingAssets(const BXRDataItemRecord& record);
    void maybePerformGarbageCollection();
    Result<> reserveSeqIds(size_t count);
    void noteMissingAssets(const BXRDataItemRecord& record);
    Result<Records> itemsLackingAsset(const std::string& digest);

    Listeners<BXRAssetProgressListener> assetProgressListeners_;
    Listeners<BXRDataItemListener> dataItemListeners_;
    const std::shared_ptr<BXRAssetStorage> assetStorage_ = make<BXRPersistentAssetStorage>();
    std::set<std::string> assetDigests_;                                              // of all assets in the store
    std::optional<std::map<std::string, std::set<std::string>>> keysByMissingAsset_;  // the live items that lack it; none until it is asked
    std::shared_ptr<BXRPersistentDataItemStorage> dataItemStorage_;
    std::optional<int64_t> lastSeqId_;  // given out; none while the disk can't say
    int64_t reservedSeqId_ = 0;         // up to here numbers may be given
    int64_t seqIdAtWatch_ = -1;         // what it had of the phone's when the link was opened
    bool hasItemsFromOldDevice_ = false;
    std::shared_ptr<BXRNode> wearableNode_;
    std::shared_ptr<BXRAssetTransport> assetTransport_;
    std::weak_ptr<BXRDataTransport> dataTransport_;
    std::optional<Date> lastGCTime_;
    Retry synchronisingAgain_{Retry::disk}, erasing_{Retry::disk};
};

}  // namespace dulm
