// The peripheral controller's two readable characteristics. By reading the first, a watch makes itself the phone's watch; by
// the second it learns whether the phone has another one since.

#include "foundation/categories/defaults.h"
#include "foundation/config/service_locator.h"
#include "foundation/logging/log.h"
#include "platform/base/retry.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/notification_center.h"
#include "watch_link/bluetooth/one_time_settings.h"
#include "watch_link/bluetooth/pairing_manager.h"
#include "watch_link/bluetooth/peripheral_controller.h"
#include "watch_link/bluetooth/watch_replacement.h"
#include "watch_link/data/mirrored_items.h"
#include "watch_link/rpc/proxy_tcp.h"
#include "watch_link/settings/oem_customizations.h"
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
    logInfo("Got read on decommission characteristic #ble");
    const auto connectedDevice = BXRSettingsManager::sharedInstance().connectedDeviceUUID();
    answer(manager, request, flag(connectedDevice && *connectedDevice != request.central->identifier));
}

/// The phone's watch is another one once that is safe on the disk; until then nothing changes. A watch that is told yes never asks again.
/// When it is the same one, what the two know of each other still holds, and what either has changed meanwhile reaches the other as always.
static bool becomePhonesWatch(const std::string& watch) {
    auto& defaults = NSUserDefaults::standardUserDefaults();
    if (BXRSettingsManager::sharedInstance().connectedDeviceUUID() == watch) return bool(defaults.synchronize());
    Dictionary before{{postPairingTasksAreDueKey, defaults.objectForKey(postPairingTasksAreDueKey)}};
    for (auto* key : BXRSettingsManager::keysOfPairedWatch) before[key] = defaults.objectForKey(key);
    // Each step may be the last that a dying program has saved. The phone always has one watch or the other.
    defaults.setObject(true, postPairingTasksAreDueKey);
    auto& settings = BXRSettingsManager::sharedInstance();
    settings.clearPreviousTessalineDeviceInformation();
    settings.setConnectedDeviceUUID(watch);
    if (defaults.synchronize()) return true;
    for (auto& [key, value] : before) defaults.setObject(value, key);
    return false;
}

void BXRPeripheralController::handlePairingConfirmation(CBPeripheralManager& manager, CBATTRequest& request) {
    if (request.offset) return answer(manager, request, flag(true));
    if (!becomePhonesWatch(request.central->identifier)) {
        logError("The new watch can't be remembered; refusing the pairing #ble");
        NSNotificationCenter::defaultCenter().post(kBXRPairingWasRefusedByDisk);
        return manager.respondToRequest(strong(&request), CBATTError::UnlikelyError);
    }
    answer(manager, request, flag(true));

    NSNotificationCenter::defaultCenter().post(kJEUTessalinePairingUpdateStateNotification, nullptr,
                                               {{kJEUTessalinePairingStateKey, true}});
    stopAdvertising();
    startAdvertising({});
    doPostPairingTasksIfDue();
    mainQueue()->async(writeOneTimeSettings);  // also of the watch that the phone has had all along
}

/// Also at the start: the program may have been killed between the pairing and its consequences.
void BXRPeripheralController::doPostPairingTasksIfDue() {
    if (NSUserDefaults::standardUserDefaults().boolForKey(postPairingTasksAreDueKey))
        mainQueue()->async(weakly(this, [this] { doPostPairingTasks(); }));
}

void writeOneTimeSettings() {
    auto bundle = make<BFZDataBundle>();
    bundle->fieldArray().add(BXRDataBundleUtil::buildBooleanFieldWithName(
        "fitness_disabled_during_setup", !bxr_hasQuembaFitPermission(NSUserDefaults::standardUserDefaults())));
    mirrorItem("/fitness/settings", *bundle);
}

namespace {
struct PostPairingTasks : NSObject {
    Retry retry{Retry::disk};
};
}  // namespace

/// Lets go of what belonged to the previous watch.
void BXRPeripheralController::doPostPairingTasks() {
    BXRProxyTcpHandler::sharedInstance().invalidateProxyPriority();
    writeRefusedItems();  // or what the old watch should have had would come later
    auto& retry = shared<PostPairingTasks>().retry;
    if (!BXRWearableService::sharedInstance().dataService()->clearItemsFromOldDevice())
        return retry.later(mainQueue(), weakly(this, [this] { doPostPairingTasks(); }));
    retry.stop();
    forgetRefusedItems("/package_manager/");  // the disk may have room for small changes, but still none for a package
    const auto replacement = serviceForProtocol<BXRWatchReplacementListener>();
    if (replacement) {
        replacement->refreshInstalledWatchFaces();
        replacement->refreshFavoriteWatchFaces();
        replacement->clearWatchFaceStore();
        replacement->onUnpairedFromOldDevice();
    }
    NSNotificationCenter::defaultCenter().post(kTessalineClearOEMCustomizationsNotification, strong(this));
    if (replacement) replacement->clearCachedFrameImage();
    writeOneTimeSettings();
    auto& defaults = NSUserDefaults::standardUserDefaults();
    defaults.removeObject(postPairingTasksAreDueKey);
    (void)defaults.synchronize();  // done again after a later kill, they would clear what the new watch has sent
}

}  // namespace dulm
