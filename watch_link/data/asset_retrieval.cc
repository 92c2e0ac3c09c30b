// How the bytes of an asset are found that aren't in memory.

#include "watch_link/wearable_service.h"

namespace dulm {

// Starts to listen before it asks, so an answer that comes quickly can't arrive while nobody waits
// for it.
static Promise<std::optional<Data>> askWatch(const std::shared_ptr<BFZAppKeyProto>& appKey, const std::string& digest) {
    auto& link = BXRWearableService::sharedInstance();
    const auto bytes = link.futureThickAssets()
                           .filter([digest](const std::shared_ptr<BXRAsset>& asset) { return asset->digest() == digest; })
                           .next()
                           .onSuccess([](const std::shared_ptr<BXRAsset>& asset) { return asset->bytes(); });
    link.dataService()->assetTransport()->sendFetchAssetForAppKey(*appKey, digest);
    return bytes;
}

std::vector<BXRAsset::RetrievalStrategy>& BXRAsset::assetDataRetrievalStrategies() {
    struct Strategies : NSObject {
        std::vector<RetrievalStrategy> all{askWatch};
    };
    return shared<Strategies>().all;
}

static std::shared_ptr<BFZAppKeyProto> ownerOfAsset(const std::string& digest) {
    for (auto& record : BXRWearableService::sharedInstance().dataService()->fetchNonDeletedDataItemsHavingAssets())
        for (auto& [name, asset] : record->dataItem()->assets())
            if (asset->digest() == digest) return record->appKey();
    return nullptr;
}

// Looks in memory, then in the storage, then asks the strategies. An asset without a digest can't
// be looked up, so it completes at once with the bytes it has.
Promise<std::optional<Data>> BXRAsset::data() {
    using Bytes = Promise<std::optional<Data>>;
    if (!bytes_ && !digest_.empty())
        if (const auto stored = BXRWearableService::sharedInstance().dataService()->assetForDigest(digest_)) bytes_ = stored->bytes();
    if (bytes_ || digest_.empty()) return Bytes::completed(bytes_);
    // A request to the watch needs an app key, which is taken from a stored item that refers to
    // this digest. Without such an item the answer is none.
    const auto owner = ownerOfAsset(digest_);
    if (!owner) return Bytes::completed(std::nullopt);
    const Bytes found;
    // Goes through a copy, so a change to the list during a call can't upset the loop.
    for (auto& strategy : std::vector(assetDataRetrievalStrategies()))
        strategy(owner, digest_).onSuccess([found](const std::optional<Data>& bytes) {
            // A strategy that finds nothing settles nothing, as another may still succeed. If none
            // does, the promise stays open.
            if (bytes) found.resolve(bytes);
        });
    return found;
}

}  // namespace dulm
