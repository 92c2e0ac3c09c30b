/*
 * Takes bug reports and screenshots that the watch has written as data items and puts them before
 * the user one form at a time. A changed item, an activation of the application or a finished
 * removal leads to showNextBugReport, which opens the first item that is complete. The user's
 * decision leads through the file queue to removeBugReport, which deletes the item and looks for
 * the next. A change of account drops everything instead, and a mark in the user defaults keeps
 * the forms shut until the former user's items are gone.
 */
#include "app/bug_reports.h"

#include "accounts/current_account_manager.h"
#include "app/feedback_synchronizer.h"
#include "foundation/config/service_locator.h"
#include "phone_sources/notifications_controller.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/application.h"
#include "platform/system/notification_center.h"
#include "platform/text/strings_table.h"
#include "watch_link/data/mirrored_items.h"
#include "watch_link/messages/data_bundle.h"
#include "watch_link/wearable_service.h"

namespace dulm {

namespace {
// The keys in an item's bundle under which the file's name and its contents are found.
struct WatchFileFields {
    const char *fileName, *assetIndex;
};
constexpr WatchFileFields bugReportFields{"bugreport_name", "watch_bugreport_asset"};
constexpr WatchFileFields screenshotFields{"screenshot_name", "watch_screenshot_asset"};
}  // namespace

/// While the watch was away the phone has got another user. What it then brings first was made in the former one's time.
constexpr const char* watchHasFormerReportsKey = "BXEWatchHasFormerUsersBugReports";
// How long a watch that has come back gets to deliver its old items before they are dropped
// together.
constexpr double secondsToTellAll = 30;

static NSUserDefaults& defaults() { return NSUserDefaults::standardUserDefaults(); }

static void addAssetToDictionary(FKFeedbackReport::Attachments& files, const BXRDataItemInternal& item, const WatchFileFields& fields) {
    const auto bundle = item.dataBundle();
    const auto asset = bundle ? BXRDataItemUtils::extractAssetFromDataItem(item, fields.assetIndex) : nullptr;
    // An item without a bundle, without this asset or without the asset's bytes adds no file; the
    // form can still open with the others.
    if (!asset || !asset->bytes()) return;
    const std::string name = valueInBundle(*bundle, fields.fileName)->valueString();
    // A name "log" gives "log.zip"; an empty one gives the asset's key with an ending, such as
    // "watch_screenshot_asset.png".
    files[name.empty() ? std::string(fields.assetIndex) + ".png" : name + ".zip"] = *asset->bytes();
}

static bool isBugReportOfTheWatch(const BXRDataItemRecord& record) {
    return !record.isDeleted() && isItemOf(record, "/bugreport/") && !record.dataItem()->path().starts_with(addressOfPhonesItem("/"));
}

static std::shared_ptr<FBKFeedbackViewController> openFormForItem(const BXRDataItemInternal& item, bool isReport) {
    FKFeedbackReport::Attachments files;
    // A report may bring a screenshot along, so both kinds of file are looked for; a screenshot
    // item has just the one.
    if (isReport) addAssetToDictionary(files, item, bugReportFields);
    addAssetToDictionary(files, item, screenshotFields);
    const auto form = BXEFeedbackSynchronizer::sharedInstance().sendFeedback(files, isReport);
    if (!form) return nullptr;
    const std::string text = isReport ? localizedStringForKey("BUGREPORT_READY", "Bug report ready. Swipe to send.")
                                      : "Wearable screenshot ready. Swipe to send.";
    serviceForProtocol<BXRNotificationsController>()->presentNotificationNow(createTextOnlyNotification(text, "send"));
    return form;
}

void BXEQuembaDataServiceListener::didMake() {
    NSNotificationCenter::defaultCenter().addObserver(this, UIApplicationDidBecomeActiveNotification, nullptr,
                                                      [this](auto&) { showNextBugReport(); });
    auto& link = BXRWearableService::sharedInstance();
    NSNotificationCenter::defaultCenter().addObserver(this, kJEUCurrentAccountDidChange, nullptr, [this, &link](auto&) {
        if (!link.dataService()) return;  // there was never a watch
        // Items still on an absent watch can't be deleted from here. The mark outlives a restart
        // and makes onPeerConnected drop them later.
        if (link.connectionState() != BXRConnectionStateConnected) defaults().setObject(true, watchHasFormerReportsKey);
        dropBugReports();
    });
    link.attachToEveryLink(this, [this, &link] {
        link.addConnectionListenerForMainQueue(strong(this));
        link.dataService()->addDataItemListener(strong(this));
    });
}

void BXEQuembaDataServiceListener::onPeerConnected() {
    if (!defaults().boolForKey(watchHasFormerReportsKey)) return;
    // A disconnection cancels this call and leaves the mark. If the watch goes after 20 seconds,
    // the next connection waits the full 30 again.
    watchTellsAll_.schedule(secondsToTellAll, weakly(this, [this] {
                                dropBugReports();
                                // If a deletion failed just before, the waiting retry keeps
                                // showNextBugReport shut in the mark's place.
                                defaults().removeObject(watchHasFormerReportsKey);
                            }));
}

void BXEQuembaDataServiceListener::dataItemDidChange(const BXRDataItemRecord::Ref& record) {
    if (isBugReportOfTheWatch(*record)) showNextBugReport();
}

void BXEQuembaDataServiceListener::showNextBugReport() {
    const auto data = BXRWearableService::sharedInstance().dataService();
    // One form at a time: form_ locks for as long as somebody holds the last one, which includes a
    // removal that is still under way.
    if (!data || form_.lock() || removing_.isWaiting() || defaults().boolForKey(watchHasFormerReportsKey)) return;
    for (const auto& record : data->itemsOf({"/bugreport/"})) {
        const bool isReport = isItemOf(*record, "/bugreport/bugreport");
        if (!isBugReportOfTheWatch(*record) || !(isReport || isItemOf(*record, "/bugreport/screenshot"))) continue;
        const auto item = data->dataItemWithAppKey(*appKeyProtoForHomeApp(), record->dataItem()->path(), true);
        const auto isHere = [](const auto& asset) { return asset.second->bytes().has_value(); };
        // Files may arrive after the item that names them. An incomplete item is passed over and
        // looked at again at the next change or activation.
        if (!item || !std::all_of(item->assets().begin(), item->assets().end(), isHere)) continue;
        const auto form = openFormForItem(*item, isReport);
        if (!form) continue;
        form->delegate = weak(this);
        form_ = form;
        shown_ = record->dataItem();
        return;
    }
}

bool BXEQuembaDataServiceListener::viewControllerDidSendFeedbackReport(UIViewController&, FKFeedbackReport&) {
    bugReportIsDecided();
    return false;
}

bool BXEQuembaDataServiceListener::viewControllerDidCancelFeedbackReport(FBKFeedbackViewController&) {
    bugReportIsDecided();
    return false;
}

/// What is sent becomes a file first, on that same queue: only then the item may go.
void BXEQuembaDataServiceListener::bugReportIsDecided() {
    // The form is held through both hops, so form_ stays locked and no other form opens meanwhile.
    // Moving self and form into the inner block leaves their release to the main thread.
    FKDefaultFileIOSchedulingFunction([this, self = strong(this), decided = shown_, form = form_.lock()]() mutable {
        mainQueue()->async([this, self = std::move(self), decided, form = std::move(form)] { removeBugReport(decided, form); });
    });
}

/// What the watch has written there since then is another report. One that the disk had no room for stays until it is sent.
void BXEQuembaDataServiceListener::removeBugReport(const BXRDataItemInternal::Ref& decided, const std::shared_ptr<UIViewController>& form) {
    const auto data = BXRWearableService::sharedInstance().dataService();
    const auto present = data->dataItemWithAppKey(*appKeyProtoForHomeApp(), decided->path(), false);
    // Compared with the item as it was shown. A rewritten one is not deleted, so that
    // showNextBugReport can offer it as a new report.
    const bool isRewritten = present && !equal(present, decided);
    if (FKFeedbackReportUploader::hasUnsavedReports() ||
        (!isRewritten && !data->deleteDataItemWithAppKey(*appKeyProtoForHomeApp(), decided->path())))
        return removing_.later(mainQueue(), weakly(this, [this, decided, form] { removeBugReport(decided, form); }));
    data->performGarbageCollection();
    // Must come before the search: the parameter still holds the form, so form_ would lock and
    // showNextBugReport would return at once.
    form_.reset();
    showNextBugReport();
}

void BXEQuembaDataServiceListener::dropBugReports() {
    const auto data = BXRWearableService::sharedInstance().dataService();
    if (!data) return;
    const auto form = form_.lock();
    if (const auto presenter = form ? form->presentingViewController() : nullptr) presenter->dismissViewControllerAnimated(false);
    // Gives up a removal that is waiting to be tried again; its item is among those deleted below.
    removing_.stop();
    for (const auto& record : data->itemsOf({"/bugreport/"}))
        if (isBugReportOfTheWatch(*record) && !data->deleteDataItemWithAppKey(*appKeyProtoForHomeApp(), record->dataItem()->path()))
            return removing_.later(mainQueue(), weakly(this, [this] { dropBugReports(); }));
    data->performGarbageCollection();
}

}  // namespace dulm
