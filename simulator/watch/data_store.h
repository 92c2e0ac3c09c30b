#pragma once
#include <set>

#include "messages/link/app_key.h"
#include "messages/link/set_data_item.proto.h"
#include "simulator/watch/watch.h"

namespace dulm::watch {

/// A data item as the watch knows it.
struct Item {
    std::shared_ptr<BFZAppKeyProto> owner;
    Data payload;
    std::map<std::string, std::string> assets;  // digests by name
    bool deleted = false;
    int64_t seqId = 0;  // of the writer's last change

    friend bool operator==(const Item& a, const Item& b) {
        return a.payload == b.payload && a.assets == b.assets && a.deleted == b.deleted;
    }
};

/// The watch's own copy of the data items, and the assets that belong to them. Takes what the phone writes, asks for assets
/// that it lacks, writes items of its own, and makes and answers calls. Outlives the link; lives on the watch's queue, where
/// everything here is to be called and where the callbacks run.
class DataStore : public NSObject {
public:
    /// Before the watch is started. What is in the folder it remembers from before it was switched off; without one, or with one that is
    /// damaged, it begins as one that was reset.
    explicit DataStore(std::shared_ptr<Watch> watch, std::string folder = "") : watch_(std::move(watch)), folder_(std::move(folder)) {}
    ~DataStore() override { save(); }

    /// Under "settings/home_info", for example. Assets by their bytes.
    void write(const std::string& path, const Data& payload, const std::map<std::string, Data>& assets = {});
    void remove(const std::string& path);
    void amend(const std::string& address, const Data& payload);  // an item of either side
    void call(const std::string& action, const Data& payload);

    std::function<void(const std::string& what)> onEvent;                        // in plain words
    std::function<void(const std::string& what)> onTraffic;                      // each item, asset and call, for those who look closer
    std::function<void(const std::string& action, const Data& payload)> onCall;  // of the phone
    std::function<void(const std::string& path, const Item& item)> onItem;       // changed by the phone
    std::function<void(const std::string& digest)> onAsset;                      // has arrived, whole

    const QueueRef& queue() const { return watch_->queue; }
    const std::string& node() const { return watch_->name; }
    std::string address(const std::string& path) const { return "dulm://" + watch_->name + "/" + path; }
    const std::map<std::string, Item>& ownItems() const { return own_; }
    const std::map<std::string, Item>& phonesItems() const { return phones_; }  // by whole address; deleted ones too, until a new start
    const std::map<std::string, Data>& assets() const { return assets_; }       // by digest
    std::map<std::string, std::string> missingAssets() const;                   // by digest, with an item that names each

    /// What an app knows beside the items; null at first.
    const Value& remembered(const std::string& what) const { return remembered_[what]; }
    void remember(const std::string& what, const Value& value);

protected:
    void didMake() override;

private:
    void introduced(const BFZConnect& phone);
    void forgetPhone();
    void dropAssetsThatNobodyNames();
    void lost();
    void receive(const BFZMessage& message);
    void phoneHas(int64_t seqId);
    void receiveItem(const BFZSetDataItem& message);
    void change(const std::string& address, Item item);
    std::shared_ptr<BFZSetDataItem> messageOf(const std::string& address, const Item& item) const;
    void sendItem(const std::string& address, const Item& item);
    void sendAsset(const std::string& digest);
    void fetchMissingAssets();
    void receiveSlice(const BFZFilePiece& slice);
    void keepAsset(const std::string& digest, const Data& data);
    std::string fileOf(const std::string& asset) const { return folder_ + "/Assets/" + asset; }
    std::string fileOfItems() const { return folder_ + "/Items"; }  // behind their digest
    void save();
    void load();
    void tell(const std::string& what) {
        if (onEvent) onEvent(what);
    }
    void note(const std::string& what) {
        if (onTraffic) onTraffic(what);
    }

    const std::shared_ptr<Watch> watch_;
    const std::string folder_;
    std::map<std::string, Item> own_, phones_;
    std::map<std::string, Data> assets_;
    int64_t lastSeqId_ = 0;
    std::string phone_;
    int64_t received_ = -1;              // the highest number from that phone
    std::set<std::string> unconfirmed_;  // assets that the phone has not confirmed yet
    Value remembered_ = Dictionary();

    // Of the present link.
    bool synchronised_ = false;  // the phone has said what it has
    std::set<std::string> underway_, fetched_;
    std::map<std::string, std::pair<std::string, std::string>> arriving_;  // asset and its bytes, by the announcement's digest
    int32_t calls_ = 0;
};

}  // namespace dulm::watch
