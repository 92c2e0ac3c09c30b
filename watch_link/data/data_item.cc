/*
 * Implements data items and their records, and turns them into archives and link messages and
 * back. A record wraps an item and adds owner, deletion mark, source node and sequence number;
 * both compare and hash by content. The archive constructors and encodeWithCoder are mirror
 * images, and so are the two halves of BXRDataItemUtils. Through all of these forms runs one
 * distinction: an item without payload is not the same as one with an empty payload. Assets travel
 * in messages as digests only, while archives take the asset objects themselves.
 */
#include "watch_link/data/data_item.h"

#include "foundation/categories/functional.h"
#include "messages/link/bundle_field.proto.h"
#include "platform/base/text.h"
#include "watch_link/messages/data_bundle.h"

namespace dulm {

// Items

BXRDataItemInternal::Ref BXRDataItemInternal::copy() const {
    // The copy points to the same table of assets, so putAssetWithKey or clearAssets on either one
    // shows in both. Path and payload are its own.
    auto item = make<BXRDataItemInternal>(path_);
    item->data_ = data_;
    item->assetsByName_ = assetsByName_;
    return item;
}

std::string BXRDataItemInternal::relativePath() const {
    std::vector<std::string> components = filter(split(path_, "/"), [](auto& one) { return !one.empty(); });
    // A path without scheme gets "/" as its first part, in place of "dulm:", so that the two parts
    // dropped below are again the start and the node: "/1a2b3c4d/settings/x" gives "settings/x".
    if (path_.starts_with("/")) components.insert(components.begin(), "/");
    return components.size() < 3 ? "" : join({components.begin() + 2, components.end()}, "/");
}

std::shared_ptr<BFZDataBundle> BXRDataItemInternal::dataBundle() const { return dataBundleFromData(data_.value_or(Data())); }

std::shared_ptr<BXRAsset> BXRDataItemInternal::assetForKey(const std::string& key) const {
    auto found = assetsByName_->find(key);
    return found == assetsByName_->end() ? nullptr : found->second;
}

void BXRDataItemInternal::putAssetWithKey(const std::string& key, std::shared_ptr<BXRAsset> asset) {
    // Null is never stored in the table. Comparing, hashing and building messages rely on that and
    // use the assets unchecked.
    if (asset)
        assetsByName_->insert_or_assign(key, std::move(asset));
    else
        assetsByName_->erase(key);
}

bool BXRDataItemInternal::isEqualToInternal(const BXRDataItemInternal& other) const {
    auto sameAsset = [](auto& a, auto& b) { return a.first == b.first && a.second->isEqualToAsset(*b.second); };
    // The payloads compare as optionals, so none differs from empty. The maps are sorted by name,
    // so the order in which assets were put in doesn't matter.
    return path_ == other.path_ && data_ == other.data_ &&
           std::equal(assets().begin(), assets().end(), other.assets().begin(), other.assets().end(), sameAsset);
}

bool BXRDataItemInternal::isEqual(const NSObject& other) const {
    // The cast is valid only because both objects were found to be of the same class first.
    return isa() == other.isa() && isEqualToInternal(static_cast<const BXRDataItemInternal&>(other));
}

size_t BXRDataItemInternal::hash() const {
    size_t assets = 0;
    // A sum doesn't depend on order. It takes the same name and asset that isEqualToInternal
    // compares, so that equal items can hash alike.
    for (auto& [name, asset] : *assetsByName_) assets += std::hash<std::string>()(name) ^ asset->hash();
    return (assets * 31 + std::hash<std::string>()(path_)) * 31 + std::hash<std::optional<Data>>()(data_);
}

std::string BXRDataItemInternal::descriptionWithVerbosity(unsigned verbosity) const {
    std::string text = "[dataSz=" + (data_ ? std::to_string(data_->size()) : "null") + ", path=" + path_;
    if (verbosity & 1 && !assets().empty()) {
        text += ", Assets:[";
        for (auto& [name, asset] : assets()) text += format("%@: %@, ", name, asset);
        text += "]";
    }
    return text + "]";
}

// Records

BXRDataItemRecord::Ref BXRDataItemRecord::copy() const {
    // The copy refers to the same item object. To change the item of one record only, give it
    // another with setDataItem.
    auto record = make<BXRDataItemRecord>(appKey_);
    record->dataItem_ = dataItem_;
    record->isDeleted_ = isDeleted_;
    record->sourceNodeId_ = sourceNodeId_;
    record->seqId_ = seqId_;
    return record;
}

bool BXRDataItemRecord::isEqualToRecord(const BXRDataItemRecord& other) const {
    return equal(appKey_, other.appKey_) && equal(dataItem_, other.dataItem_) && isDeleted_ == other.isDeleted_ &&
           sourceNodeId_ == other.sourceNodeId_ && seqId_ == other.seqId_;
}

bool BXRDataItemRecord::isEqual(const NSObject& other) const {
    return isa() == other.isa() && isEqualToRecord(static_cast<const BXRDataItemRecord&>(other));
}

size_t BXRDataItemRecord::hash() const {
    size_t all = appKey_ ? dulm::hash(*appKey_) : 0;
    // These are the fields of isEqualToRecord, and the two must change together; a missing item
    // counts as 0.
    for (size_t one : {dataItem_ ? dataItem_->hash() : 0, size_t(isDeleted_), std::hash<std::string>()(sourceNodeId_), size_t(seqId_)})
        all = all * 31 + one;
    return all;
}

std::string BXRDataItemRecord::description(bool withAppKey) const {
    const std::string owner = withAppKey && appKey_ ? "appKey=" + dulm::description(*appKey_) + ", " : "";
    // An unknown source becomes an empty optional, so that the text tells it from a name.
    const auto source = sourceNodeId_.empty() ? std::nullopt : std::optional(sourceNodeId_);
    return format("<%@dataItem=%@, isDeleted=%d, sourceNodeId=%@, seqId=%li>", owner, dataItem_, isDeleted_, source, seqId_);
}

bool isItemOf(const BXRDataItemRecord& record, std::string_view area) {
    // The slashes on both ends keep names whole: "settings/home_info" becomes
    // "/settings/home_info/" and is in the area of that name, while "/settings/home_info2/" is
    // not. The record must have an item.
    return ("/" + record.dataItem()->relativePath() + "/").starts_with(area);
}

// Archives. There is one for every stored item, so what is missing or false isn't mentioned.

constexpr const char *assetsKey = "_assetsByName", *pathKey = "_path", *dataKey = "_data";
// Stored archives contain these names. Under a changed one a value would no longer be found and
// would be read as missing.
constexpr const char *appKeyKey = "_appKey", *dataItemKey = "_dataItem", *isDeletedKey = "_isDeleted", *sourceNodeIdKey = "_sourceNodeId",
                     *seqIdKey = "_seqId";

BXRDataItemInternal::BXRDataItemInternal(NSKeyedUnarchiver& coder) : path_(coder.decodeObject(pathKey).string()) {
    const Value data = coder.decodeObject(dataKey), assets = coder.decodeObject(assetsKey);
    // Without stored bytes the payload stays none instead of becoming empty.
    if (auto* bytes = data.getIf<Data>()) data_ = *bytes;
    if (auto* byName = assets.getIf<Dictionary>())
        for (auto& [name, asset] : *byName) putAssetWithKey(name, asset.object<BXRAsset>());
}

void BXRDataItemInternal::encodeWithCoder(NSKeyedArchiver& coder) const {
    if (!assets().empty()) coder.encodeObject(Dictionary(assets().begin(), assets().end()), assetsKey);
    coder.encodeObject(path_, pathKey);
    // An empty payload is written too; only none is left out, so that both come back as they were.
    if (data_) coder.encodeObject(*data_, dataKey);
}

BXRDataItemRecord::BXRDataItemRecord(NSKeyedUnarchiver& coder)
    : appKey_(coder.decodeObject<BFZAppKeyProto>(appKeyKey)),
      dataItem_(coder.decodeObject<BXRDataItemInternal>(dataItemKey)),
      isDeleted_(coder.decodeObject(isDeletedKey).boolean()),
      sourceNodeId_(coder.decodeObject(sourceNodeIdKey).string()),
      seqId_(coder.decodeObject(seqIdKey).int64()) {}

void BXRDataItemRecord::encodeWithCoder(NSKeyedArchiver& coder) const {
    coder.encodeObject(appKey_, appKeyKey);
    coder.encodeObject(dataItem_, dataItemKey);
    // The decoding constructor reads a missing mark as false and a missing source as empty, so
    // nothing is lost by leaving them out.
    if (isDeleted_) coder.encodeObject(true, isDeletedKey);
    if (!sourceNodeId_.empty()) coder.encodeObject(sourceNodeId_, sourceNodeIdKey);
    coder.encodeObject(seqId_, seqIdKey);
}

void allowDataItemsInArchives() {
    allowAppKeysInArchives();
    // Several archived class names lead to one class. Removing a name makes the archives that
    // contain it unreadable, and the call has to come before such an archive is read.
    NSKeyedUnarchiver::setClass<BXRAsset>({"BXRAsset", "BXEAsset", "JEUTessalineAsset"});
    NSKeyedUnarchiver::setClass<BXRDataItemInternal>({"BXRDataItemInternal", "BXEDataItemInternal", "JEUTessalineDataItemInternal"});
    NSKeyedUnarchiver::setClass<BXRDataItemRecord>({"BXRDataItemRecord", "BXEDataItemRecord", "JEUTessalineDataItemRecord"});
}

// Messages

template <class Message>
static std::shared_ptr<Message> messageFrom(const BXRDataItemRecord& record) {
    // One template serves both kinds of message, as the fields it sets have the same names in
    // each. The record must have an app key and an item, which are used unchecked.
    auto message = make<Message>();
    message->setPackageName(record.appKey()->packageName());
    message->setSignatureDigest(record.appKey()->signatureDigest());
    message->setDataItemName(record.dataItem()->path());
    message->setSeqId(record.seqId());
    message->setDeleted(record.isDeleted());
    if (!record.sourceNodeId().empty()) message->setSourceNodeId(record.sourceNodeId());
    // The field stays unset when there is no payload; newDataItemInternalFromPersistDataItem
    // recognizes this by hasData_p.
    if (record.dataItem()->data()) message->setData_p(*record.dataItem()->data());
    message->setAssetsArray(BXRDataItemUtils::bundleFieldsForAssets(*record.dataItem()));
    return message;
}

std::shared_ptr<BFZSetDataItem> BXRDataItemUtils::newSetDataItemFromDataItemRecord(const BXRDataItemRecord& record) {
    return messageFrom<BFZSetDataItem>(record);
}

std::shared_ptr<BFZPersistDataItem> BXRDataItemUtils::newPersistDataItemFromDataItemRecord(const BXRDataItemRecord& record) {
    return messageFrom<BFZPersistDataItem>(record);
}

/// An item from the watch always has a payload, if only an empty one. So it never equals a tombstone, and brings its path
/// back to life.
BXRDataItemInternal::Ref BXRDataItemUtils::newDataItemInternalFromSetDataItem(const BFZSetDataItem& message) {
    auto item = make<BXRDataItemInternal>(message.dataItemName());
    item->setData(message.data_p());
    addAssetsToDataItemFromBundleFields(message.assetsArray().vector(), *item);
    return item;
}

BXRDataItemInternal::Ref BXRDataItemUtils::newDataItemInternalFromPersistDataItem(const BFZPersistDataItem& message) {
    auto item = make<BXRDataItemInternal>(message.dataItemName());
    // Unlike for an item from the watch, a missing payload stays none here, so a tombstone comes
    // back as the tombstone it was.
    if (message.hasData_p()) item->setData(message.data_p());
    addAssetsToDataItemFromBundleFields(message.assetsArray().vector(), *item);
    return item;
}

BXRDataItemRecord::Ref BXRDataItemUtils::newDataItemRecordFromPersistDataItem(const BFZPersistDataItem& message) {
    auto record = make<BXRDataItemRecord>(appKeyProto(message.packageName(), message.signatureDigest()));
    record->setDataItem(newDataItemInternalFromPersistDataItem(message));
    record->setSourceNodeId(message.sourceNodeId());
    record->setIsDeleted(message.deleted());
    record->setSeqId(message.seqId());
    return record;
}

BXRDataItemUtils::Fields BXRDataItemUtils::bundleFieldsForAssets(const BXRDataItemInternal& item) {
    Fields fields;
    for (auto& [name, asset] : item.assets()) {
        auto field = make<BFZBundleField>();
        field->setName(name);
        field->setType(BFZBundleField_Type::AssetDigest);
        field->value()->setValueAssetDigest(asset->digest());
        fields.push_back(std::move(field));
    }
    return fields;
}

void BXRDataItemUtils::addAssetsToDataItemFromBundleFields(const Fields& fields, BXRDataItemInternal& item) {
    // These assets know their digest but have no bytes yet. Assets already in the item stay, and
    // of two fields with the same name the later one wins.
    for (auto& field : fields) item.putAssetWithKey(field->name(), make<BXRAsset>(std::nullopt, field->value()->valueAssetDigest()));
}

std::shared_ptr<BXRAsset> BXRDataItemUtils::extractAssetFromDataItem(const BXRDataItemInternal& item, const std::string& fieldName) {
    const auto bundle = item.dataBundle();
    const auto value = bundle ? BXRDataBundleUtil::extractFieldFromDataBundle(*bundle, fieldName) : nullptr;
    // The bundle holds a number, and the item's table has that number in decimal as the name:
    // index 2 refers to the asset named "2".
    return value ? item.assetForKey(std::to_string(value->valueAssetIndex())) : nullptr;
}

}  // namespace dulm
