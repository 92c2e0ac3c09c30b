#include "app/bug_reports.h"

#include "app/feedback_synchronizer.h"
#include "foundation/config/service_locator.h"
#include "phone_sources/notifications_controller.h"
#include "platform/text/strings_table.h"
#include "watch_link/messages/data_bundle.h"
#include "watch_link/wearable_service.h"

namespace dulm {

namespace {
struct WatchFileFields {
    const char *fileName, *assetIndex;
};
constexpr WatchFileFields bugReportFields{"bugreport_name", "watch_bugreport_asset"};
constexpr WatchFileFields screenshotFields{"screenshot_name", "watch_screenshot_asset"};
}  // namespace

static void addAssetToDictionary(FKFeedbackReport::Attachments& files, const BXRDataItemInternal& item, const WatchFileFields& fields) {
    const auto bundle = item.dataBundle();
    const auto asset = bundle ? BXRDataItemUtils::extractAssetFromDataItem(item, fields.assetIndex) : nullptr;
    if (!asset || !asset->bytes()) return;
    const std::string name = valueInBundle(*bundle, fields.fileName)->valueString();
    files[name.empty() ? std::string(fields.assetIndex) + ".png" : name + ".zip"] = *asset->bytes();
}

static void submitFeedbackReport(const BXRDataItemInternal& item, const std::string& notificationText, bool sendScreenshotOnly) {
    FKFeedbackReport::Attachments files;
    if (!sendScreenshotOnly) addAssetToDictionary(files, item, bugReportFields);
    addAssetToDictionary(files, item, screenshotFields);

    const auto data = BXRWearableService::sharedInstance().dataService();
    if (data->deleteDataItemWithAppKey(*appKeyProtoForHomeApp(), item.path())) data->performGarbageCollection();

    auto& synchronizer = BXEFeedbackSynchronizer::sharedInstance();
    synchronizer.wearableDebugDictionary = std::move(files);
    synchronizer.sendFeedback(!sendScreenshotOnly);
    serviceForProtocol<BXRNotificationsController>()->presentNotificationNow(createTextOnlyNotification(notificationText, "send"));
}

void BugReportUtil::handleBugReportDataItemRecord(const BXRDataItemRecord& record, const BXRPath& path) {
    const auto item = record.dataItem();
    const auto pathHas = [text = path.stringValue()](const char* part) { return text.find(part) != std::string::npos; };
    if (pathHas("/bugreport/bugreport"))
        submitFeedbackReport(*item, localizedStringForKey("BUGREPORT_READY", "Bug report ready. Swipe to send."), false);
    else if (pathHas("/bugreport/screenshot"))
        submitFeedbackReport(*item, "Wearable screenshot ready. Swipe to send.", true);
}

void BXEQuembaDataServiceListener::dataItemDidChange(const BXRDataItemRecord::Ref& record) {
    if (record->isDeleted() || record->sourceNodeId() == BXRWearableService::sharedInstance().node()->nodeId()) return;
    const auto path = BXRPath::pathWithString(record->dataItem()->path());
    if (path && path->app() == "bugreport") BugReportUtil::handleBugReportDataItemRecord(*record, *path);
}

}  // namespace dulm
