/*
 * Writes and deletes data items under the home app's key, and keeps trying what was refused. Each
 * change is a closure that runs at once; when it fails, it waits in a shared map under the address
 * of its item or area until a retry on the main queue runs the whole map again. Large areas pass
 * through the same map in portions. The map has no lock and lives in memory only, so waiting
 * changes end with the process.
 */
#include "watch_link/data/mirrored_items.h"

#include "foundation/logging/log.h"
#include "platform/base/retry.h"
#include "watch_link/data/path.h"
#include "watch_link/wearable_service.h"

namespace dulm {

constexpr ptrdiff_t mostItemsAtOnce = 500;

static const std::shared_ptr<BXRDataService>& items() { return BXRWearableService::sharedInstance().dataService(); }

std::string addressOfPhonesItem(const std::string& path) {
    const auto& node = BXRWearableService::sharedInstance().node();  // none before the link is brought up
    return path.starts_with("/") && node ? "dulm://" + node->nodeId() + path : path;
}

// What the disk refuses

using Write = std::function<Result<>()>;

namespace {
struct RefusedItems : NSObject {
    struct Later {
        Write write;
        Result<> lastTry;
    };
    std::map<std::string, Later> writes;  // by address; also what comes in a moment, of many items
    Retry retry{Retry::disk};
};
}  // namespace

static void writeNowOrLater(const std::string& path, const Write& write) {
    if (!items()) return;
    auto& refused = shared<RefusedItems>();
    // Must come before the write: a newer change replaces the one waiting for this address, and
    // setItems puts its remaining items under the same key while it runs, which a later erase
    // would lose.
    refused.writes.erase(path);
    const Result<> written = write();
    if (written) return;
    logError("The watch learns later of %@: %@", path, written.error());
    refused.writes[path] = {write, written};
    refused.retry.later(mainQueue(), writeRefusedItems);
}

void writeRefusedItems() {
    // The map is emptied first, because each write may add to it again during the loop.
    for (auto& [path, later] : std::exchange(shared<RefusedItems>().writes, {})) writeNowOrLater(path, later.write);
}

Result<> mirroredItemIsWritten(const std::string& path) {
    if (!items()) return NSError("BXRDataService", 0, {{NSError::localizedDescriptionKey, "The link to the watch was never brought up"}});
    const auto& refused = shared<RefusedItems>().writes;
    const auto found = refused.find(addressOfPhonesItem(path));
    return found == refused.end() ? Result<>() : found->second.lastTry;
}

void forgetRefusedItems(const std::string& area) {
    std::erase_if(shared<RefusedItems>().writes, [&](const auto& one) { return one.first.starts_with(addressOfPhonesItem(area)); });
}

// Items

void mirrorItem(const BXRDataItemInternal::Ref& item) {
    // Each try builds a fresh copy, so the captured item still has its asset bytes for the next
    // one.
    writeNowOrLater(item->path(), [item] {
        const auto written = make<BXRDataItemInternal>(item->path());  // which loses the bytes of its assets
        written->setData(item->data());
        for (auto& [name, asset] : item->assets()) written->putAssetWithKey(name, asset);
        return items()->setDataItem(written, *appKeyProtoForHomeApp()).error();
    });
}

void mirrorItem(const std::string& path, const BFZDataBundle& bundle) {
    const auto item = make<BXRDataItemInternal>(addressOfPhonesItem(path));
    item->setData(bundle.data());
    mirrorItem(item);
}

void removeMirroredItem(const std::string& path) {
    const std::string address = addressOfPhonesItem(path);
    writeNowOrLater(address, [address] { return items()->deleteDataItemWithAppKey(*appKeyProtoForHomeApp(), address); });
}

/// A few hundred at a time: thousands would hold the main thread for half a second.
static Result<> setItems(const std::string& area, const std::vector<BXRDataItemInternal::Ref>& wanted) {
    // 1200 items go as 500, 500 and 200.
    const auto rest = wanted.begin() + std::min<ptrdiff_t>(mostItemsAtOnce, std::ssize(wanted));
    if (const auto written = items()->setDataItems({wanted.begin(), rest}, *appKeyProtoForHomeApp()); !written) return written.error();
    if (rest == wanted.end()) return {};
    // Under the area's own key, so that a newer mirrorItems of this area drops the rest of the old
    // one.
    shared<RefusedItems>().writes[area].write = [area, others = std::vector(rest, wanted.end())] { return setItems(area, others); };
    mainQueue()->async(writeRefusedItems);
    return {};
}

// Compares before it writes: with x and z stored and x and y wanted, an unchanged x is left alone,
// y is written and z deleted. A repeated try therefore does only what is still lacking.
static Result<> replaceItems(const std::string& area, const std::map<std::string, Data>& payloads) {
    const auto present = items()->dataItemStorage()->itemsOf({pathOfURI(area).value_or("")});
    if (!present) return present.error();
    std::map<std::string, Data> missing = payloads;
    std::vector<std::string> stale;
    for (const auto& record : *present) {
        const auto& item = *record->dataItem();
        // The substr below needs this prefix; it would throw on a path shorter than the area.
        if (!item.path().starts_with(area)) continue;
        const auto found = payloads.find(item.path().substr(area.size()));
        if (found == payloads.end())
            stale.push_back(item.path());
        else if (item.data() == found->second && item.assets().empty())
            missing.erase(found->first);
    }
    std::vector<BXRDataItemInternal::Ref> wanted;
    for (const auto& [name, payload] : missing) wanted.emplace_back(make<BXRDataItemInternal>(area + name))->setData(payload);

    // If the deletion is refused, nothing is set, and the next try compares everything afresh.
    const auto deleted = items()->deleteDataItemsWithAppKey(*appKeyProtoForHomeApp(), stale);
    return deleted ? setItems(area, wanted) : deleted;
}

void mirrorItems(const std::string& area, const std::map<std::string, Data>& payloads) {
    const std::string address = addressOfPhonesItem(area);
    writeNowOrLater(address, [address, payloads] { return replaceItems(address, payloads); });
}

}  // namespace dulm
