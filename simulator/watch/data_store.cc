#include "simulator/watch/data_store.h"

#include "messages/link/ack_asset.proto.h"
#include "messages/link/bundle_field.proto.h"
#include "messages/link/fetch_asset.proto.h"
#include "messages/link/rpc_request.proto.h"
#include "messages/link/set_asset.proto.h"
#include "messages/link/sync_start.proto.h"
#include "platform/storage/file_manager.h"
#include "platform/storage/property_list.h"
#include "simulator/watch/bundle.h"
#include "simulator/watch/digest.h"

namespace dulm::watch {

constexpr size_t sliceSize = 51200;

/// The watch's names, and the colours that its maker wants for the phone's screens.
static Bundle makersSetup() {
    constexpr std::pair<const char*, uint32_t> makersColors[] = {{"header_background_color", 0xff0f3a5f},
                                                                 {"header_font_color", 0xffffffff},
                                                                 {"main_button_color", 0xff1b6fa8},
                                                                 {"main_foreground_color", 0xff000000},
                                                                 {"watchface_title_watch_name_color", 0xff313131},
                                                                 {"primary_module_action_text_color", 0xff1b6fa8}};
    Bundle colors;
    for (const auto& [name, argb] : makersColors) colors.add(name, int32_t(argb));
    return Bundle()
        .add("product_name", std::string("Simulated watch"))
        .add("internal_name", std::string("simulated"))
        .addBoolean("has_oem_info", true)
        .addNested("oem_companion_colors", colors);
}

void DataStore::didMake() {
    watch_->onIntroduced = [this, before = watch_->onIntroduced](const BFZConnect& phone) {
        if (before) before(phone);
        introduced(phone);
    };
    watch_->onLost = [this, before = watch_->onLost] {
        if (before) before();
        lost();
    };
    watch_->onMessage = [this, before = watch_->onMessage](const std::shared_ptr<BFZMessage>& message) {
        if (before) before(message);
        receive(*message);
    };
    if (!folder_.empty()) load();
    if (own_.contains(address("setup/oem_setup_info"))) return;
    // Every watch tells these about itself.
    write("settings/home_info", Bundle().addBoolean("IS_CIRCULAR", true).add("HOME_VERSION_NAME", std::string("1.4.0")).payload());
    write("setup/oem_setup_info", makersSetup().payload());
}

static std::string bytes(size_t count) { return std::to_string(count) + (count == 1 ? " byte" : " bytes"); }

// Each side says how far it has received the other's changes, and gets the rest.

void DataStore::introduced(const BFZConnect& phone) {
    if (phone_ != phone.nodeId()) forgetPhone();
    phone_ = phone.nodeId();
    auto message = make<BFZMessage>();
    message->syncStart()->setReceivedSeqId(received_);
    watch_->send(message);
    fetchMissingAssets();
}

/// The next one may be somebody else's.
void DataStore::forgetPhone() {
    received_ = -1;
    auto gone = std::exchange(phones_, {});
    for (auto item = own_.begin(); item != own_.end();) {
        const auto one = item++;
        if (!one->first.starts_with(address(""))) gone.insert(own_.extract(one));  // the phone's, changed by this watch
    }
    dropAssetsThatNobodyNames();
    for (auto& [address, item] : gone)
        if (!item.deleted && onItem) onItem(address, {item.owner, Data(), {}, true, 0});
}

void DataStore::dropAssetsThatNobodyNames() {
    std::set<std::string> named;
    for (const auto* items : {&own_, &phones_})
        for (auto& [address, item] : *items)
            for (auto& [name, digest] : item.assets) named.insert(digest);
    std::erase_if(assets_, [&](auto& asset) {
        const bool goes = !named.contains(asset.first);
        if (goes && !folder_.empty()) (void)NSFileManager::defaultManager().remove(fileOf(asset.first));
        return goes;
    });
}

void DataStore::lost() {
    synchronised_ = false;
    underway_.clear();
    fetched_.clear();
    arriving_.clear();
    save();
}

void DataStore::phoneHas(int64_t seqId) {
    synchronised_ = true;
    lastSeqId_ = std::max(lastSeqId_, seqId);   // the phone may know this watch from before it was reset
    std::multimap<int64_t, std::string> newer;  // those that the phone has given back have no number of their own
    for (auto& [address, item] : own_)
        if (item.seqId > seqId) newer.emplace(item.seqId, address);
    if (!newer.empty()) note("sending the phone " + std::to_string(newer.size()) + " items that are new for it");
    for (auto& [number, address] : newer) sendItem(address, own_[address]);
    for (auto& digest : std::set(unconfirmed_)) sendAsset(digest);
}

void DataStore::receive(const BFZMessage& message) {
    if (message.hasSyncStart()) return phoneHas(message.syncStart()->receivedSeqId());
    if (message.hasSetDataItem()) return receiveItem(*message.setDataItem());
    if (message.hasFilePiece()) return receiveSlice(*message.filePiece());
    if (message.hasRpcRequest() && onCall) onCall(message.rpcRequest()->action(), message.rpcRequest()->data_p());
    if (message.hasSetAsset() && message.hasFile()) arriving_[digestOf(message.data().view())] = {message.setAsset()->digest(), ""};
    if (message.hasFetchAsset()) sendAsset(message.fetchAsset()->digest());
    if (message.hasAckAsset()) {
        unconfirmed_.erase(message.ackAsset()->digest());
        underway_.erase(message.ackAsset()->digest());
    }
}

// Items

static Item itemFrom(const BFZSetDataItem& message) {
    Item item{appKeyProto(message.packageName(), message.signatureDigest()), message.data_p(), {}, message.deleted(), message.seqId()};
    for (auto&& asset : message.assetsArray()) item.assets[asset->name()] = asset->value()->valueAssetDigest();
    return item;
}

void DataStore::receiveItem(const BFZSetDataItem& message) {
    Item item = itemFrom(message);
    const bool isFirst = received_ < 0;
    received_ = std::max(received_, item.seqId);
    const std::string address = message.dataItemName();
    const bool isOwn = own_.contains(address) || address.starts_with(this->address(""));  // which the phone may change, remove or give back
    Item& present = isOwn ? own_[address] : phones_[address];
    const bool isNews = !present.owner || !(present == item);
    if (isOwn) item.seqId = present.seqId;
    present = item;
    if (isFirst) save();
    if (!isNews) return;
    note((item.deleted ? "the phone has removed " : "received ") + address.substr(address.find('/', 7) + 1) +
         (item.deleted ? "" : ", " + bytes(item.payload.size())));
    if (onItem) onItem(address, item);
    fetchMissingAssets();
}

void DataStore::write(const std::string& path, const Data& payload, const std::map<std::string, Data>& assets) {
    Item item{appKeyProtoForHomeApp(), payload, {}, false, 0};
    for (auto& [name, data] : assets) {
        const std::string digest = item.assets[name] = digestOf(data.view());
        if (assets_.contains(digest)) continue;
        keepAsset(digest, data);
        unconfirmed_.insert(digest);
    }
    change(address(path), std::move(item));
    if (synchronised_)
        for (auto& [name, digest] : own_[address(path)].assets)
            if (unconfirmed_.contains(digest)) sendAsset(digest);
}

void DataStore::remove(const std::string& path) {
    const auto found = own_.find(address(path));
    if (found != own_.end() && !found->second.deleted) change(found->first, {found->second.owner, Data(), {}, true, 0});
}

void DataStore::amend(const std::string& address, const Data& payload) {
    const auto phones = phones_.extract(address);  // which becomes this watch's to send
    Item item = phones ? phones.mapped() : own_.at(address);
    item.payload = payload;
    change(address, std::move(item));
}

void DataStore::change(const std::string& address, Item item) {
    item.seqId = ++lastSeqId_;
    const Item& kept = own_[address] = std::move(item);
    save();  // before the phone hears of it, which won't tell a watch what that has told itself
    if (synchronised_) sendItem(address, kept);
}

std::shared_ptr<BFZSetDataItem> DataStore::messageOf(const std::string& address, const Item& item) const {
    auto set = make<BFZSetDataItem>();
    set->setPackageName(item.owner->packageName());
    set->setSignatureDigest(item.owner->signatureDigest());
    set->setDataItemName(address);
    set->setSeqId(item.seqId);
    set->setDeleted(item.deleted);
    set->setSourceNodeId(watch_->name);
    if (!item.payload.empty()) set->setData_p(item.payload);
    for (auto& [name, digest] : item.assets) {
        auto field = make<BFZBundleField>();
        field->setName(name);
        field->setType(BFZBundleField_Type::AssetDigest);
        field->value()->setValueAssetDigest(digest);
        set->assetsArray().add(field);
    }
    return set;
}

void DataStore::sendItem(const std::string& address, const Item& item) {
    auto message = make<BFZMessage>();
    message->setSetDataItem(messageOf(address, item));
    watch_->send(message);
}

// Assets

std::map<std::string, std::string> DataStore::missingAssets() const {
    std::map<std::string, std::string> missing;
    for (auto& [address, item] : phones_)
        for (auto& [name, digest] : item.assets)
            if (!assets_.contains(digest)) missing[digest] = address;
    return missing;
}

void DataStore::fetchMissingAssets() {
    for (auto& [digest, address] : missingAssets()) {
        if (!fetched_.insert(digest).second) continue;
        note("asking the phone for an asset");
        auto message = make<BFZMessage>();
        const auto home = appKeyProtoForHomeApp();
        message->fetchAsset()->setPackageName(home->packageName());
        message->fetchAsset()->setSignatureDigest(home->signatureDigest());
        message->fetchAsset()->setDigest(digest);
        watch_->send(message);
    }
}

void DataStore::keepAsset(const std::string& digest, const Data& data) {
    assets_[digest] = data;
    if (!folder_.empty()) (void)NSFileManager::defaultManager().write(data, fileOf(digest));
}

void DataStore::sendAsset(const std::string& digest) {
    const auto found = assets_.find(digest);
    if (found == assets_.end() || !underway_.insert(digest).second) return;
    const Data& data = found->second;
    auto announcement = make<BFZMessage>();
    announcement->setAsset()->setDigest(digest);
    announcement->setHasFile(true);
    watch_->send(announcement);
    for (size_t at = 0; at == 0 || at < data.size(); at += sliceSize) {
        auto message = make<BFZMessage>();
        const auto slice = message->filePiece();
        slice->setOriginDigest(digestOf(announcement->data().view()));
        slice->setPayload(data.subdata(at, sliceSize));
        slice->setFinalPiece(at + sliceSize >= data.size());
        if (slice->finalPiece()) slice->setFileDigest(digest);
        watch_->send(message);
    }
}

void DataStore::receiveSlice(const BFZFilePiece& slice) {
    const auto found = arriving_.find(slice.originDigest());
    if (found == arriving_.end()) return tell("a slice of an unknown asset arrived");
    auto& [digest, data] = found->second;
    data += slice.payload().view();
    if (!slice.finalPiece()) return;
    if (digestOf(data) == digest) {
        note("received an asset of " + bytes(data.size()));
        keepAsset(digest, Data(data));
        auto message = make<BFZMessage>();
        message->ackAsset()->setDigest(digest);
        watch_->send(message);
        if (onAsset) onAsset(digest);
    } else {
        tell("an asset arrived damaged");
    }
    arriving_.erase(found);
}

// What it knows while it is switched off. What comes from the phone may be written later, for the phone tells the rest once more; but the
// first of it at once, for a watch that has heard nothing counts as reset. Assets are large, and have files of their own.

void DataStore::save() {
    if (folder_.empty()) return;
    const auto kept = [this](const std::map<std::string, Item>& items) {
        Dictionary all;
        for (auto& [address, item] : items)  // without what the phone has removed: it won't ask for that
            if (&items == &own_ || !item.deleted) all[address] = messageOf(address, item)->data();
        return all;
    };
    const auto bytes = propertyListFromValue(Dictionary{{"phone", phone_},
                                                        {"received", received_},
                                                        {"lastSeqId", lastSeqId_},
                                                        {"unconfirmed", Array(unconfirmed_.begin(), unconfirmed_.end())},
                                                        {"own", kept(own_)},
                                                        {"phones", kept(phones_)},
                                                        {"remembered", remembered_}});
    const auto written =
        bytes ? NSFileManager::defaultManager().write(Data(digestOf(bytes->view()) + bytes->string()), fileOfItems()) : bytes.error();
    if (!written) tell("would forget this if it were switched off: " + written.error().localizedDescription());
}

static std::map<std::string, Item> itemsIn(const Value& kept) {
    std::map<std::string, Item> items;
    if (const auto* all = kept.getIf<Dictionary>())
        for (auto& [address, value] : *all)
            if (const auto* message = value.getIf<Data>()) items[address] = itemFrom(*parseFromData<BFZSetDataItem>(*message));
    return items;
}

void DataStore::load() {
    auto& files = NSFileManager::defaultManager();
    (void)files.makeFolder(fileOf(""));
    const std::string file = files.read(fileOfItems()).valueOr({}).string();
    const std::string bytes = file.substr(std::min(file.size(), digestOf("").size()));
    const Value kept = file.starts_with(digestOf(bytes)) ? valueFromPropertyList(Data(bytes)).valueOr({}) : Value();
    phones_ = itemsIn(kept["phones"]);
    own_ = itemsIn(kept["own"]);
    for (const std::string& digest : files.list(fileOf("")).valueOr({}))
        if (const auto data = files.read(fileOf(digest)); data && digestOf(data->view()) == digest) assets_[digest] = *data;
    dropAssetsThatNobodyNames();
    if (own_.empty()) return;

    phone_ = kept["phone"].string();
    received_ = kept["received"].int64();
    lastSeqId_ = kept["lastSeqId"].int64();
    if (kept["remembered"].getIf<Dictionary>()) remembered_ = kept["remembered"];
    if (const auto* digests = kept["unconfirmed"].getIf<Array>())
        for (const Value& digest : *digests) unconfirmed_.insert(digest.string());
}

void DataStore::remember(const std::string& what, const Value& value) {
    (*remembered_.getIf<Dictionary>())[what] = value;
    save();
}

// Calls

void DataStore::call(const std::string& action, const Data& payload) {
    auto message = make<BFZMessage>();
    const auto request = message->rpcRequest();
    const auto home = appKeyProtoForHomeApp();
    request->setRequestId(++calls_);
    request->setPackageName(home->packageName());
    request->setSignatureDigest(home->signatureDigest());
    request->setTargetNodeId(phone_);
    request->setTargetType(0);
    request->setAction(action);
    request->setData_p(payload);
    watch_->send(message);
}

}  // namespace dulm::watch
