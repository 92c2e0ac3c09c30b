/*
 * Lists the watches nearby and pairs with one by letting it come to the phone: the phone
 * advertises the picked watch's own data and waits. The outcome is a notification, a time-out or
 * changed data from the watch. The list, the selection and the scan state are handled on the main
 * queue, to which the pairing notifications are brought. While a watch is selected the list stands
 * still, and the scan serves to notice that this watch has given up. The list and the map hold the
 * same devices and must change together.
 */
#include "watch_link/bluetooth/pairing_manager.h"

#include "platform/base/encoding.h"
#include "platform/system/notification_center.h"
#include "watch_link/settings/settings_manager.h"
#include "watch_link/wearable_service.h"

namespace dulm {

constexpr uint8_t companyId[] = {0xff, 0xff};  // Bluetooth's number for those who have none of their own
constexpr size_t manufacturerDataSize = 5;
constexpr Duration pairingTimeout = 90s;
constexpr Duration longestSilence = 10s;  // of a watch that is there: it is heard every second or so
constexpr size_t nameSuffixLength = 5;    // " 1A2B" after the model's name

static BXRWearableService& link() { return BXRWearableService::sharedInstance(); }

void BXRPairingManager::didMake() {
    centralManager_ = make<CBCentralManager>(weak(this), mainQueue());
    auto& center = NSNotificationCenter::defaultCenter();
    center.addObserver(this, UIApplicationDidEnterBackgroundNotification, nullptr, [this](auto&) { didEnterBackground(); });
    center.addObserver(this, UIApplicationWillEnterForegroundNotification, nullptr, [this](auto&) { willEnterForeground(); });
    // Both are posted on the Bluetooth queue.
    center.addObserver(this, kBXRPairingWasRefusedByDisk, nullptr, [this](auto&) {
        mainQueue()->perform(weakly(this, [this] {
            if (isPairing()) tell(&BXEPairingManagerDelegate::bluetoothPairingWasRefusedByDisk);
        }));
    });
    center.addObserver(this, kJEUTessalinePairingUpdateStateNotification, nullptr, [this](const NSNotification& notification) {
        const auto paired = notification.userInfo.find(kJEUTessalinePairingStateKey);
        // The value is taken out before the change of queue, as the notification is just borrowed
        // here. A missing key counts as not paired.
        mainQueue()->perform(weakly(this, [this, value = paired != notification.userInfo.end() && paired->second.boolean()] {
            didReceiveBluetoothPairingUpdate(value);
        }));
    });
}

bool BXRPairingManager::isPairedToTessalineDevice() { return BXRSettingsManager::sharedInstance().connectedDeviceUUID().has_value(); }

// The list

BXRPairingDeviceRef BXRPairingManager::deviceAtIndex(size_t index) const {
    return index < discoveredDevices_.size() ? discoveredDevices_[index] : nullptr;
}

std::optional<std::string> BXRPairingManager::displayNameForDeviceAtIndex(size_t index) const {
    const auto device = deviceAtIndex(index);
    return device ? std::optional(device->displayName) : std::nullopt;
}

// These come in the map's order, so a position in the result is no index for deviceAtIndex().
std::vector<BXRPairingDeviceRef> BXRPairingManager::availableDevices() const {
    std::vector<BXRPairingDeviceRef> devices;
    for (auto& [id, device] : discoveredDevicesMap_) devices.push_back(device);
    return devices;
}

/// Others stay where they are: somebody may be about to tap them. The watch that was paired last comes before all that are merely near.
std::optional<size_t> BXRPairingManager::placeFor(const BXRPairingDevice& found) const {
    // The size itself means a new place at the end, which the caller has to create.
    if (discoveredDevices_.size() < mostDevices) return discoveredDevices_.size();
    const auto worth = [&, paired = BXRSettingsManager::sharedInstance().pickedDeviceName()](const BXRPairingDevice& device) {
        const bool isThere = found.lastHeard - device.lastHeard < longestSilence;
        // Compared from left to right: a watch silent for 12 seconds loses to any that was heard
        // lately, however strong its signal was. Signal strength decides just between watches that
        // are equal in the first two.
        return std::tuple(isThere, device.displayName == paired, device.strongestSignal);
    };
    const auto least =
        std::min_element(discoveredDevices_.begin(), discoveredDevices_.end(), [&](auto& a, auto& b) { return worth(*a) < worth(*b); });
    // A tie leaves the list as it is, so two equally strong watches don't keep replacing each
    // other.
    if (worth(found) <= worth(**least)) return std::nullopt;
    return size_t(least - discoveredDevices_.begin());
}

// Looking for watches

void BXRPairingManager::centralManagerDidUpdateState(CBCentralManager& manager) {
    if (manager.state() != CBManagerState::PoweredOn) return;
    readyToScan_ = true;
    if (!isBehind_) return startScanIfNecessaryAndReady();
    // Nothing is scanned in the background. The flag merely records the wish, and
    // willEnterForeground() acts on it.
    currentlyScanning_ = true;  // anew, once somebody looks
    if (isPairing()) stopAdvertising();
    forgetDevices();
}

// Drops the selection and its time-out as well, so a pairing underway ends without a report of
// failure.
void BXRPairingManager::forgetDevices() {
    discoveredDevices_.clear();
    discoveredDevicesMap_.clear();
    currentSelectedDevice_ = nullptr;
    if (advertisingTimeout_) advertisingTimeout_->invalidate();
}

void BXRPairingManager::startScanIfNecessaryAndReady() {
    // Emptied before the delegate hears of the restart, so that it finds no old entries when it
    // reads the list.
    forgetDevices();
    stopAdvertising();
    if (!currentlyScanning_ && readyToScan_) {
        tell(&BXEPairingManagerDelegate::pairingManagerDidRestart);
        startScan();
    }
    tell(&BXEPairingManagerDelegate::pairingManagerDidRestart);
}

// Unlike a restart, this keeps the list and the selection, since the scan is needed to hear
// whether the selected watch gives up.
void BXRPairingManager::startScanForCancellationOnly() {
    if (!currentlyScanning_ && readyToScan_ && currentSelectedDevice_) startScan();
}

void BXRPairingManager::startScan() {
    // No service is asked for; the discovery callback picks out the watches by their manufacturer
    // data.
    centralManager_->scanForPeripherals({}, true);
    currentlyScanning_ = true;
}

void BXRPairingManager::stopScan() {
    centralManager_->stopScan();
    currentlyScanning_ = false;
}

/// The watch that the phone has stays away from a search, but not for longer than somebody looks at it.
void BXRPairingManager::stopAdvertising() {
    if (isBehind_ && isPairedToTessalineDevice())
        link().advertiseTessalineService({});
    else
        link().stopAdvertising();
}

void BXRPairingManager::didEnterBackground() {
    isBehind_ = true;
    // currentlyScanning_ stays true although the scan stops, and so tells willEnterForeground() to
    // resume it.
    if (currentlyScanning_) centralManager_->stopScan();
    // During a pairing the advertising goes on, as the watch can still answer it.
    if (!isPairing()) stopAdvertising();
}

void BXRPairingManager::willEnterForeground() {
    isBehind_ = false;
    // Cleared because the functions below start a scan only when none is marked as running.
    if (!std::exchange(currentlyScanning_, false)) return;
    if (isPairing()) return startScanForCancellationOnly();
    if (discoveredDevices_.empty()) return startScanIfNecessaryAndReady();
    // With a list to keep, the scan simply goes on. isBehind_ is already false, so this ends the
    // advertising for the stored watch too.
    stopAdvertising();
    startScan();
}

/// Kept as it always was, though the signs of bytes from 0x80 on make it long, and two watches may share one.
static std::string deviceIdFromManufacturerData(const Data& data) { return format("%X%X", int8_t(data[2]), int8_t(data[3])); }

void BXRPairingManager::centralManagerDidDiscoverPeripheral(CBCentralManager&, const std::shared_ptr<CBPeripheral>&,
                                                            const CBAdvertisement& advertisement) {
    const Data& data = advertisement.manufacturerData;
    if (data.size() != manufacturerDataSize || !std::equal(std::begin(companyId), std::end(companyId), data.begin())) return;
    // Bytes 2 and 3 make the id: 0x1A and 0x2B give "1A2B", while 0x05 and 0x2B give "52B", the
    // same as 0x52 and 0x0B. The fifth byte is left out, so a watch that changes it keeps its id.
    const std::string id = deviceIdFromManufacturerData(data);
    const Duration now = Process::current().engine.now();
    const auto current = currentSelectedDevice_;
    const auto known = discoveredDevicesMap_.find(id);
    if (known != discoveredDevicesMap_.end() || (current && current->deviceID == id)) {
        // Without a selection the outer condition can hold only through the map, so known is valid
        // here. During a pairing the entry must not be refreshed: it may be the very object that
        // is selected, and the comparison below would then find no change.
        if (!current && advertisement.localName == known->second->displayName) {
            known->second->manufacturerData = data;
            known->second->strongestSignal = std::max(known->second->strongestSignal, advertisement.RSSI);
            known->second->lastHeard = now;
        }
        if (!current || advertisement.localName != current->displayName || data == current->manufacturerData) return;
        // Stored before failing, so that the next advertisement with the same data doesn't fail
        // again and a retry advertises the new data.
        current->manufacturerData = data;  // the watch has given up
        return fail();
    }
    if (current || !advertisement.localName) return;
    const auto device = make<BXRPairingDevice>(*advertisement.localName, id, data);
    device->strongestSignal = advertisement.RSSI;
    device->lastHeard = now;
    const auto place = placeFor(*device);
    if (!place) return;
    // The empty place lets both cases end in the same exchange; a null coming out of it means that
    // no watch was pushed out.
    if (*place == discoveredDevices_.size()) discoveredDevices_.emplace_back();
    if (const auto farther = std::exchange(discoveredDevices_[*place], device)) discoveredDevicesMap_.erase(farther->deviceID);
    discoveredDevicesMap_[id] = device;
    tell(&BXEPairingManagerDelegate::pairingManagerDidAddDeviceAtIndex, *place);
}

// Pairing

void BXRPairingManager::pairDeviceWithID(const std::string& deviceID) {
    if (const auto found = discoveredDevicesMap_.find(deviceID); found != discoveredDevicesMap_.end())
        pairDevice(BXRPairingDeviceRef(found->second));
}

void BXRPairingManager::retryPairingForMostRecentDevice() {
    // The call gets a reference of its own, which keeps the device alive even if the delegate
    // causes the selection to be cleared.
    if (currentSelectedDevice_) pairDevice(BXRPairingDeviceRef(currentSelectedDevice_));
}

/// The watch's data at the end of sixteen bytes, which travel as the identifier of a service.
static std::string advertisedService(const Data& manufacturerData) {
    // Five bytes give ten digits, which complete the last group of twelve: ff ff 1a 2b 01 becomes
    // 00000000-0000-0000-0000-00ffff1a2b01. The size check at discovery guarantees the five.
    return "00000000-0000-0000-0000-00" + lowercaseHex(manufacturerData.view());
}

void BXRPairingManager::pairDevice(const BXRPairingDeviceRef& device) {
    currentSelectedDevice_ = device;
    tell(&BXEPairingManagerDelegate::bluetoothPairingDidStartWithDevice, device);
    link().advertiseTessalineService({advertisedService(device->manufacturerData)});
    // A retry gets the full 90 seconds, and the time-out of the attempt before can't end it.
    if (advertisingTimeout_) advertisingTimeout_->invalidate();
    advertisingTimeout_ = mainQueue()->after(
        pairingTimeout, weakly(this, [this, hadWatch = isPairedToTessalineDevice()] { advertisingDidTimeout(hadWatch); }));
}

// The selection is kept, so that retryPairingForMostRecentDevice() still has a device to work
// with.
void BXRPairingManager::fail() {
    stopAdvertising();
    if (advertisingTimeout_) advertisingTimeout_->invalidate();
    tell(&BXEPairingManagerDelegate::bluetoothPairingDidFailWithDevice, BXRPairingDeviceRef(currentSelectedDevice_));
}

/// That a watch is stored says nothing of this pairing when one was stored before it.
void BXRPairingManager::advertisingDidTimeout(bool hadWatch) {
    if (hadWatch || !isPairedToTessalineDevice()) fail();
}

void BXRPairingManager::didReceiveBluetoothPairingUpdate(bool paired) {
    // May be null, as a watch can confirm a pairing that wasn't started from the list. The names
    // then stay as they are, but the delegate is still told.
    const auto device = currentSelectedDevice_;
    if (paired) {
        if (advertisingTimeout_) advertisingTimeout_->invalidate();
        if (device) {
            auto& settings = BXRSettingsManager::sharedInstance();
            // "Tessaline 1A2B" has 14 units, and 14 - 5 = 9 leaves "Tessaline". The minimum keeps
            // a name shorter than the suffix from wrapping below zero; it becomes empty.
            const size_t length = utf16Length(device->displayName);
            if (!settings.pairedDeviceDisplayName())  // else it is the same watch, which has said more of itself
                settings.setPairedDeviceDisplayName(utf16Substring(device->displayName, 0, length - std::min(length, nameSuffixLength)));
            // Kept with its suffix, because placeFor() compares it with whole display names to
            // favour this watch.
            settings.setPickedDeviceName(device->displayName);
        }
        tell(&BXEPairingManagerDelegate::bluetoothPairingDidSucceedWithDevice, device);
    } else if (isPairedToTessalineDevice()) {
        tell(&BXEPairingManagerDelegate::bluetoothPairingDidFailWithDevice, device);
    }
}

}  // namespace dulm
