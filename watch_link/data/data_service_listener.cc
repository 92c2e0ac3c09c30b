#include "watch_link/data/data_service_listener.h"

#include "foundation/logging/log.h"
#include "platform/system/notification_center.h"
#include "watch_link/data/path.h"
#include "watch_link/messages/data_bundle.h"
#include "watch_link/rpc/proxy_tcp.h"
#include "watch_link/settings/oem_customizations.h"
#include "watch_link/settings/settings_manager.h"
#include "watch_link/wearable_service.h"

namespace dulm {

void BXRDataServiceListener::dataItemDidChange(const BXRDataItemRecord::Ref& record) {
    if (record->isDeleted()) return;
    const auto path = BXRPath::pathWithString(record->dataItem()->path());
    if (!path) return logError("Data item path should not be nil");
    auto& settings = BXRSettingsManager::sharedInstance();
    if (record->sourceNodeId() == BXRWearableService::sharedInstance().node()->nodeId()) {
        if (path->app() == "settings") settings.preferencesAgreeWith(*record);
        return;
    }
    const bool isStatus = path->app() == "alt_system_update" && path->firstDataComponent() == "status";
    if (path->app() != "settings" && path->app() != "setup" && !isStatus) return;
    const auto bundle = record->dataItem()->dataBundle();
    if (!bundle) return;

    if (path->app() == "settings") {
        settings.takeInSettings(*record);
    } else if (path->app() == "setup") {
        if (path->stringValue().find("/setup/oem_setup_info") == std::string::npos) return;
        settings.handleSetupFromDataBundle(*bundle, *path);
        if (valueInBundle(*bundle, "has_oem_info")->valueBoolean())
            NSNotificationCenter::defaultCenter().post(kTessalineImportOEMCustomizationsNotification, strong(this));
    } else {
        BXRProxyTcpHandler::sharedInstance().handleSystemUpdateStatusChange(*bundle);
    }
}

}  // namespace dulm
