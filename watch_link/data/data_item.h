#pragma once
#include "messages/link/data_bundle.proto.h"
#include "messages/link/persist_data_item.proto.h"
#include "messages/link/set_data_item.proto.h"
#include "watch_link/data/asset.h"

namespace dulm {

/// What phone and watch keep in step: an address, a payload (mostly the bytes of a data bundle) and assets by name.
class BXRDataItemInternal : public NSObject, public NSCoding {
public:
    using Ref = std::shared_ptr<BXRDataItemInternal>;
    using Assets = std::map<std::string, std::shared_ptr<BXRAsset>>;

    explicit BXRDataItemInternal(std::string path) : path_(std::move(path)) {}
    explicit BXRDataItemInternal(NSKeyedUnarchiver& coder);
    void encodeWithCoder(NSKeyedArchiver& coder) const override;
    Ref copy() const;  // shares the table of assets

    const std::string& path() const { return path_; }
    std::string relativePath() const;  // application and data path: "calendar/instances/3"
    const std::optional<Data>& data() const { return data_; }
    void setData(std::optional<Data> data) { data_ = std::move(data); }
    std::shared_ptr<BFZDataBundle> dataBundle() const;  // null when the payload is none

    const Assets& assets() const { return *assetsByName_; }
    std::shared_ptr<BXRAsset> assetForKey(const std::string& key) const;
    void putAssetWithKey(const std::string& key, std::shared_ptr<BXRAsset> asset);  // null removes
    void clearAssets() { assetsByName_->clear(); }

    bool isEqualToInternal(const BXRDataItemInternal& other) const;
    bool isEqual(const NSObject& other) const override;
    size_t hash() const override;
    std::string description() const override { return descriptionWithVerbosity(1); }
    std::string descriptionWithVerbosity(unsigned verbosity) const;  // bit 0: with the assets

private:
    std::string path_;
    std::optional<Data> data_;
    std::shared_ptr<Assets> assetsByName_ = std::make_shared<Assets>();
};

/// A data item as the phone stores it. A deleted one stays as a tombstone: a path without payload and assets.
class BXRDataItemRecord : public NSObject, public NSCoding {
public:
    using Ref = std::shared_ptr<BXRDataItemRecord>;

    explicit BXRDataItemRecord(std::shared_ptr<BFZAppKeyProto> appKey) : appKey_(std::move(appKey)) {}
    explicit BXRDataItemRecord(NSKeyedUnarchiver& coder);
    void encodeWithCoder(NSKeyedArchiver& coder) const override;
    Ref copy() const;

    const std::shared_ptr<BFZAppKeyProto>& appKey() const { return appKey_; }  // the owner
    const BXRDataItemInternal::Ref& dataItem() const { return dataItem_; }
    void setDataItem(BXRDataItemInternal::Ref dataItem) { dataItem_ = std::move(dataItem); }
    bool isDeleted() const { return isDeleted_; }
    void setIsDeleted(bool isDeleted) { isDeleted_ = isDeleted; }
    const std::string& sourceNodeId() const { return sourceNodeId_; }  // who wrote this version; empty when unknown
    void setSourceNodeId(std::string sourceNodeId) { sourceNodeId_ = std::move(sourceNodeId); }
    int64_t seqId() const { return seqId_; }  // of this version, in the phone's own store
    void setSeqId(int64_t seqId) { seqId_ = seqId; }

    bool isEqualToRecord(const BXRDataItemRecord& other) const;
    bool isEqual(const NSObject& other) const override;
    size_t hash() const override;
    std::string description() const override { return description(true); }
    std::string shortDescription() const { return description(false); }

private:
    std::string description(bool withAppKey) const;

    std::shared_ptr<BFZAppKeyProto> appKey_;
    BXRDataItemInternal::Ref dataItem_;
    bool isDeleted_ = false;
    std::string sourceNodeId_;
    int64_t seqId_ = 0;
};

/// What an item is for, its path tells: "dulm://1a2b3c4d/mutedapps/com.chat", from whichever node, is one of "/mutedapps/". An area ends
/// with a slash; that of a single item is "/settings/home_info/".
bool isItemOf(const BXRDataItemRecord& record, std::string_view area);

/// Between data items and the link's messages. Those carry the digests of assets, never their bytes.
struct BXRDataItemUtils {
    static std::shared_ptr<BFZSetDataItem> newSetDataItemFromDataItemRecord(const BXRDataItemRecord& record);
    static std::shared_ptr<BFZPersistDataItem> newPersistDataItemFromDataItemRecord(const BXRDataItemRecord& record);
    static BXRDataItemInternal::Ref newDataItemInternalFromSetDataItem(const BFZSetDataItem& message);
    static BXRDataItemInternal::Ref newDataItemInternalFromPersistDataItem(const BFZPersistDataItem& message);
    static BXRDataItemRecord::Ref newDataItemRecordFromPersistDataItem(const BFZPersistDataItem& message);

    using Fields = std::vector<std::shared_ptr<BFZBundleField>>;
    static Fields bundleFieldsForAssets(const BXRDataItemInternal& item);
    static void addAssetsToDataItemFromBundleFields(const Fields& fields, BXRDataItemInternal& item);
    /// The asset that a field of the item's data bundle refers to; null when there is none.
    static std::shared_ptr<BXRAsset> extractAssetFromDataItem(const BXRDataItemInternal& item, const std::string& fieldName);
};

/// Lets items, records and assets come out of archives, those of earlier versions too.
void allowDataItemsInArchives();

}  // namespace dulm
