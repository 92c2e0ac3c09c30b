/*
 * Fills a web page with the licence texts of the watch, followed by those read from a resource of
 * the application. Appearing, connecting and disconnecting lead to showOpenSourceLicenses, which
 * renders the watch's item at once if its bytes are here, and otherwise waits for it as a data
 * listener. The item then comes through dataItemDidChange to renderLicensesOfWatch. Two members
 * tie these paths together: isComplete_ stops further loading once the texts are shown, and
 * patience_ limits the wait.
 */
#include "app/screens/settings/oss_licenses.h"

#include "foundation/data/compression.h"
#include "foundation/logging/log.h"
#include "messages/link/app_key.h"
#include "platform/base/text.h"
#include "platform/storage/file_manager.h"
#include "platform/text/strings_table.h"
#include "ui/framework/base/pictures.h"
#include "watch_link/rpc/rpc_service.h"
#include "watch_link/transport/queue_writer.h"
#include "watch_link/wearable_service.h"

namespace dulm {

constexpr double mostSecondsForLicenses = 300;
constexpr const char* licenseRequest = "/license/request/open_source_license";
constexpr const char *licenseItem = "license/open_source_licence", *licenseAsset = "license";  // spelled in two ways, by the watch too

static BXRWearableService& link() { return BXRWearableService::sharedInstance(); }

// With no peer the node's part of the path is empty, and the look-up still takes place.
static BXRDataItemInternal::Ref openSourceDataItem() {
    const auto watch = link().queueWriter()->peerConnectedInfo();
    const std::string path = format("dulm://%@/%@", watch ? watch->nodeId() : "", licenseItem);
    return link().dataService()->dataItemWithAppKey(*appKeyProtoForHomeApp(), path, true);
}

// Gives nothing in two cases: the item has no such asset, or the asset has no bytes yet.
static std::optional<Data> licensesInItem(const BXRDataItemInternal& item) {
    const auto asset = BXRDataItemUtils::extractAssetFromDataItem(item, licenseAsset);
    return asset ? asset->bytes() : std::nullopt;
}

BXEOssLicensesViewController::BXEOssLicensesViewController(const Dictionary&) {
    setTitle(localizedStringForKey("OPEN_SOURCE_LICENSES", "Open source licenses"));
    setToolbarStyle(ToolbarStyleWhenNeeded);
}

void BXEOssLicensesViewController::viewWillAppear(bool animated) {
    FUEWebViewController::viewWillAppear(animated);
    isComplete_ = false;
    link().addConnectionListenerForMainQueue(strong(this));
    showOpenSourceLicenses();
}

void BXEOssLicensesViewController::viewWillDisappear(bool animated) {
    FUEWebViewController::viewWillDisappear(animated);
    // The wait ends with the page; the next viewWillAppear starts a new one.
    patience_.cancel();
    link().removeConnectionListenerForMainQueue(strong(this));
    if (const auto items = link().dataService()) items->removeDataItemListener(strong(this));
}

void BXEOssLicensesViewController::showOpenSourceLicenses() {
    if (isComplete_) return;  // whoever reads them needs no watch
    // A connection that changes during a wait comes through here as well. The old timer must not
    // cut the next wait short.
    patience_.cancel();
    if (link().connectionState() != BXRConnectionStateConnected) return showThatTheyDontCome();
    // Listening goes on after the time limit, so texts that arrive after more than 300 seconds
    // still replace the message.
    link().dataService()->addDataItemListener(strong(this));
    const auto item = openSourceDataItem();
    if (item && licensesInItem(*item)) return renderLicensesOfWatch(*item);
    showPage(localizedStringForKey("OPEN_SOURCE_LICENSES_LOADING", "Loading. Please be patient. This can take a few minutes..."));
    patience_.schedule(mostSecondsForLicenses, weakly(this, [this] { showThatTheyDontCome(); }));
    // An item that is there without its bytes is not requested again; the page waits for it to
    // change.
    if (!item)
        link().rpcService()->sendMessageWithAppKey(*appKeyProtoForHomeApp(), BXRRpcService::otherNode, licenseRequest,
                                                   make<BFZDataBundle>()->data());
}

void BXEOssLicensesViewController::showThatTheyDontCome() {
    showPage(localizedStringForKey("OPEN_SOURCE_LICENSES_DISCONNECTED",
                                   "Unable to load open source licenses. Make sure the phone and watch are connected."));
}

void BXEOssLicensesViewController::dataItemDidChange(const BXRDataItemRecord::Ref& record) {
    if (record->dataItem()->relativePath() == licenseItem) renderLicensesOfWatch(*record->dataItem());
}

/// With the margins of the maker's help pages.
void BXEOssLicensesViewController::showPage(const std::string& content) {
    loadHTMLString(format("<html><head><style>body{margin:16px}</style></head><body>%@</body></html>", content));
}

static std::string textOfLicenses(const Data& bytes) {
    // A gzip stream begins with the bytes 1f 8b. Anything else is taken as plain text, and so are
    // bytes that can't be inflated or inflate to nothing.
    const bool isCompressed = bytes.view().starts_with("\x1f\x8b");
    const auto inflated = isCompressed ? bvk_dataByInflatingData(bytes) : std::nullopt;
    return textFromUtf8((inflated && !inflated->empty() ? *inflated : bytes).view()).value_or("");
}

void BXEOssLicensesViewController::renderLicensesOfWatch(const BXRDataItemInternal& item) {
    const auto path = tessalineBundleLoader()->pathForResourceNamed("oss_ios_licenses.txt");
    const auto own = NSFileManager::defaultManager().read(path.value_or(""));
    // This comes before any state changes: after a failed read isComplete_ is still false, so the
    // next change of the connection tries again.
    if (!own) return logError("Error reading iOS licenses");
    isComplete_ = true;
    patience_.cancel();
    showPage(format("<div>%@</div><div>%@</div>", textOfLicenses(licensesInItem(item).value_or(Data())), own->view()));
}

}  // namespace dulm
