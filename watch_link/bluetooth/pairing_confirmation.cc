// The peripheral controller's two readable characteristics. By reading the first, a watch makes itself the phone's watch; by
// the second it learns whether the phone has another one since.

#include "foundation/categories/defaults.h"
#include "foundation/config/service_locator.h"
#include "foundation/logging/log.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/notification_center.h"
#include "watch_link/bluetooth/peripheral_controller.h"
#include "watch_link/bluetooth/watch_replacement.h"
#include "watch_link/rpc/proxy_tcp.h"
#include "watch_link/settings/settings_manager.h"
#include "watch_link/wearable_service.h"

namespace dulm {

constexpr const char* postPairingTasksAreDueKey = "TessalinePostPairingTasksAreDue";

static Data flag(bool value) { return Data(std::string(1, value ? '\1' : '\0')); }

static void answer(CBPeripheralManager& manager, CBATTRequest& request, const Data& value) {
    if (request.offset) logError("Got invalid offset: %lu #ble", request.offset);
    request.value = value;
    manager.respondToRequest(strong(&request), request.offset ? CBATTError::InvalidOffset : CBATTError::Success);
}

void BXRPeripheralController::peripheralManagerDidReceiveReadRequest(CBPeripheralManager& manager,
                                                                     const std::shared_ptr<CBATTRequest>& request) {
    if (request->characteristic == pairingConfirmation_) return handlePairingConfirmation(manager, *request);
    if (request->characteristic == decommission_) handleDecommissionRequest(manager, *request);
}

void BXRPeripheralController::handleDecommissionRequest(CBPeripheralManager& manager, CBATTRequest& request) {
    logError("Got read on decommission characteristic #ble");
    const auto connectedDevice = BXRSettingsManager::sharedInstance().connectedDeviceUUID();
    answer(manager, request, flag(connectedDevice && *connectedDevice != request.central->identifier));
}

void BXRPeripheralController::handlePairingConfirmation(CBPeripheralManager& manager, CBATTRequest& request) {
    auto& settings = BXRSettingsManager::sharedInstance();
    settings.clearPreviousTessalineDeviceInformation();  // even if the read is refused
    if (request.offset) return answer(manager, request, flag(true));
    settings.setConnectedDeviceUUID(request.central->identifier);
    auto& defaults = NSUserDefaults::standardUserDefaults();
    defaults.setObject(true, postPairingTasksAreDueKey);
    if (!defaults.synchronize()) {  // a watch that is told yes never asks again
        logError("The new watch can't be remembered; refusing the pairing #ble");
        settings.setConnectedDeviceUUID(std::nullopt);
        defaults.removeObject(postPairingTasksAreDueKey);
        return manager.respondToRequest(strong(&request), CBATTError::UnlikelyError);
    }
    answer(manager, request, flag(true));

    NSNotificationCenter::defaultCenter().post("kJEUTessalinePairingUpdateStateNotification", nullptr,
                                               {{"kJEUTessalinePairingStateKey", true}});
    stopAdvertising();
    startAdvertising({});
    doPostPairingTasksIfDue();
}

/// Also at the start: the program may have been killed between the pairing and its consequences.
void BXRPeripheralController::doPostPairingTasksIfDue() {
    if (NSUserDefaults::standardUserDefaults().boolForKey(postPairingTasksAreDueKey))
        mainQueue()->async(weakly(this, [this] { doPostPairingTasks(); }));
}

static void saveQuembaFitState() {
    auto& link = BXRWearableService::sharedInstance();
    auto bundle = make<BFZDataBundle>();
    bundle->fieldArray().add(BXRDataBundleUtil::buildBooleanFieldWithName(
        "fitness_disabled_during_setup", !bxr_hasQuembaFitPermission(NSUserDefaults::standardUserDefaults())));
    const auto item = make<BXRDataItemInternal>(format("dulm://%@/%@", link.node()->nodeId(), "fitness/settings"));
    item->setData(bundle->data());
    if (const auto stored = link.dataService()->setDataItem(item, *appKeyProtoForHomeApp()); !stored)
        logError("The fitness setting for the new watch was not stored: %@", stored.error());
}

/// Lets go of what belonged to the previous watch.
void BXRPeripheralController::doPostPairingTasks() {
    const auto replacement = serviceForProtocol<BXRWatchReplacementListener>();
    BXRProxyTcpHandler::sharedInstance().invalidateProxyPriority();
    BXRWearableService::sharedInstance().dataService()->clearItemsFromOldDevice();
    if (replacement) {
        replacement->refreshInstalledWatchFaces();
        replacement->refreshFavoriteWatchFaces();
        replacement->clearWatchFaceStore();
        replacement->onUnpairedFromOldDevice();
    }
    NSNotificationCenter::defaultCenter().post("kTessalineClearOEMCustomizationsNotification", strong(this));
    if (replacement) replacement->clearCachedFrameImage();
    saveQuembaFitState();
    auto& defaults = NSUserDefaults::standardUserDefaults();
    defaults.removeObject(postPairingTasksAreDueKey);
    (void)defaults.synchronize();  // done again after a later kill, they would clear what the new watch has sent
}

}  // namespace dulm
