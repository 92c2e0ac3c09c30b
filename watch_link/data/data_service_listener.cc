/*
 * Sorts the changes it hears of by the area of their path and by who wrote them. Settings go to
 * the settings manager whoever wrote them; setup information and system update status count only
 * when another node than the phone is the source. Deletions and other areas end here without
 * effect.
 */
#include "watch_link/data/data_service_listener.h"

#include "platform/system/notification_center.h"
#include "watch_link/messages/data_bundle.h"
#include "watch_link/rpc/proxy_tcp.h"
#include "watch_link/settings/oem_customizations.h"
#include "watch_link/settings/settings_manager.h"
#include "watch_link/wearable_service.h"

namespace dulm {

void BXRDataServiceListener::dataItemDidChange(const BXRDataItemRecord::Ref& record) {
    if (record->isDeleted()) return;
    auto& settings = BXRSettingsManager::sharedInstance();
    const bool isPhones = record->sourceNodeId() == BXRWearableService::sharedInstance().node()->nodeId();
    if (isItemOf(*record, "/settings/")) return isPhones ? settings.preferencesAgreeWith(*record) : settings.takeInSettings(*record);

    const bool isSetup = isItemOf(*record, "/setup/oem_setup_info/");
    // The phone's own writes in these two areas come through here too and must not pass for news
    // from the watch.
    if (isPhones || !(isSetup || isItemOf(*record, "/alt_system_update/status/"))) return;
    const auto bundle = record->dataItem()->dataBundle();
    if (!bundle) return;
    if (!isSetup) return BXRProxyTcpHandler::sharedInstance().handleSystemUpdateStatusChange(*bundle);
    settings.handleSetupFromDataBundle(*bundle);
    if (valueInBundle(*bundle, "has_oem_info")->valueBoolean())
        NSNotificationCenter::defaultCenter().post(kTessalineImportOEMCustomizationsNotification, strong(this));
}

}  // namespace dulm
