/*
 * Compares the items and assets of the phone with those of the simulated watch and writes a line
 * for each difference. The phone's live records are put in a map by path; each item of the watch
 * is looked up there and struck off, so what is left at the end is known to the phone alone.
 */
#include "watch_link/testing/stores_compared.h"

namespace dulm {

static std::map<std::string, std::string> digests(const BXRDataItemInternal& item) {
    std::map<std::string, std::string> all;
    for (auto& [name, asset] : item.assets()) all[name] = asset->digest();
    return all;
}

std::string differencesBetween(BXRDataService& phone, const watch::DataStore& watch) {
    std::string text;
    std::map<std::string, BXRDataItemRecord::Ref> records;
    for (auto& record : phone.fetchNonDeletedDataItemsSortedBySeqId()) {
        const std::string& path = record->dataItem()->path();
        const bool isWatchs = path.starts_with(watch.address(""));
        records[path] = record;
        for (auto& [name, digest] : digests(*record->dataItem()))
            if (!phone.assetForDigest(digest) && !(isWatchs && !watch.assets().contains(digest)))  // it was reset before it had sent that
                text += "the phone lacks an asset of " + path + "\n";
    }
    for (auto* items : {&watch.ownItems(), &watch.phonesItems()})
        for (auto& [path, item] : *items) {
            const auto found = records.find(path);
            // The phone's deleted items were not fetched, so a deleted item of the watch agrees
            // with finding no record, and a live one with finding one.
            if (item.deleted != (found == records.end()))
                text += (item.deleted ? "only the phone has " : "only the watch has ") + path + "\n";
            else if (!item.deleted && (item.payload != found->second->dataItem()->data().value_or(Data()) ||
                                       item.assets != digests(*found->second->dataItem())))
                text += "another " + path + "\n";
            // Struck off even if it differed, or the loop below would report it a second time.
            records.erase(path);
        }
    for (auto& [path, record] : records) text += "only the phone has " + path + "\n";
    for (auto& [digest, path] : watch.missingAssets()) text += "the watch lacks an asset of " + path + "\n";
    return text;
}

}  // namespace dulm
