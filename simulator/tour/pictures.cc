/*
 * Builds the same card with a network picture twice, and counts how often a fetch for that picture
 * starts. The first time must fetch it, the second must succeed without another fetch, which shows
 * that the cache answered.
 */
#include "fetcher/session/session_fetcher.h"
#include "foundation/config/hosts.h"
#include "platform/base/encoding.h"
#include "platform/system/notification_center.h"
#include "simulator/tour/stops.h"
#include "watch_link/data/data_item.h"
#include "watch_link/messages/data_bundle.h"

namespace dulm::tour {

/// Builds a data item with a picture from the network, as a card for the watch has.
static bool canMakeItemWithPicture(const std::string& url) {
    // Empty until the callback has run, then whether the item came with exactly one asset. So a
    // late answer and a failed one stay apart while waiting, though both end as false.
    const auto made = std::make_shared<std::optional<bool>>();
    const Dictionary card{{"assets_by_url", Dictionary{{"background", url}}}};
    BXRDataBundleUtil::buildDataItemFromDictionary(card, "dulm://tour/pictures/card",
                                                   [made](auto& item) { *made = item && item->assets().size() == 1; });
    return waitUntil([&] { return made->has_value(); }) && **made;
}

Seen pictures() {
    // Under an address of its own: the cache may be an earlier run's.
    const std::string url = hosts::https(hosts::staticFiles, "/pictures/sun.png?tour=" + makeUUID());
    const auto requests = make<Boxed<int>>(0);
    NSNotificationCenter::defaultCenter().addObserver(requests.get(), kBVKSessionFetcherStartedNotification, nullptr, [&](auto& started) {
        // Every fetch in the process is announced here, so only those for this very address are
        // counted.
        if (static_cast<BVKSessionFetcher&>(*started.object).mutableRequest()->URL.absoluteString() == url) ++requests->value;
    });
    if (!canMakeItemWithPicture(url)) return wentWrong("the picture didn't come");
    // Compared with the count after the second card; a retry during the first doesn't matter.
    const int first = requests->value;
    if (first == 0) return wentWrong("the picture wasn't asked for");
    if (!canMakeItemWithPicture(url) || requests->value != first)
        return wentWrong("the picture didn't come from the cache the second time");
    return std::string("a picture for the watch came from its server, and then from the cache");
}

}  // namespace dulm::tour
