/*
 * Compares the items wanted below an area with those already stored, deletes the surplus and then
 * writes the wanted ones. If the store refuses, the payloads wait in RefusedItems for another try.
 * That map has no lock and the retry runs on the main queue, so mirrorItems must be called there
 * too.
 */
#include "phone_sources/mirrored_items.h"

#include "foundation/logging/log.h"
#include "messages/link/app_key.h"
#include "watch_link/data/link_files.h"
#include "watch_link/wearable_service.h"

namespace dulm {

struct RefusedItems : NSObject {
    std::map<std::string, std::map<std::string, Data>> byArea;
};

static void mirrorAgainLater(const std::string& area, const std::map<std::string, Data>& payloads) {
    shared<RefusedItems>().byArea[area] = payloads;
    mainQueue()->after(patienceWithDisk, [area] {
        // Nothing is left to extract if a newer call for the area has come in between. Extracting
        // also keeps the payloads alive while mirrorItems erases the area's entry.
        if (const auto refused = shared<RefusedItems>().byArea.extract(area)) mirrorItems(area, refused.mapped());
    });
}

void mirrorItems(const std::string& area, const std::map<std::string, Data>& payloads) {
    shared<RefusedItems>().byArea.erase(area);
    const BXRWearableService& link = BXRWearableService::sharedInstance();
    const auto service = link.dataService();
    if (!service) return;
    const std::string prefix = format("dulm://%@%@", link.node()->nodeId(), area);

    std::vector<std::string> stale;
    for (const auto& record : service->fetchNonDeletedDataItemsContainingPath(area)) {
        const std::string& path = record->dataItem()->path();
        // The search goes by area alone; the prefix with this phone's node keeps items of other
        // nodes from being deleted.
        if (path.starts_with(prefix) && !payloads.contains(path.substr(prefix.size()))) stale.push_back(path);
    }
    std::vector<BXRDataItemInternal::Ref> items;
    for (const auto& [name, payload] : payloads) items.emplace_back(make<BXRDataItemInternal>(prefix + name))->setData(payload);

    NSError error;
    if (!stale.empty()) error = service->deleteDataItemsWithAppKey(*appKeyProtoForHomeApp(), stale).error();
    // Skipped if the deletion failed; the retry then repeats both steps with the full set.
    if (!error && !items.empty()) error = service->setDataItems(items, *appKeyProtoForHomeApp()).error();
    if (!error) return;
    logError("The watch's copy of %@ is not up to date: %@", area, error.localizedDescription());
    mirrorAgainLater(area, payloads);
}

}  // namespace dulm
