/*
 * Scans for beacons over two channels, Bluetooth advertisements and ranging by the location
 * service, and merges both in detectedBeacons. startScanning claims the state under the lock and
 * posts beginScan, which takes a background task, sets the timers and turns both channels on.
 * Reasons to end move the state from Scanning to Finishing, and finishScanning delivers the fresh
 * sightings and turns the channels off. discardScan goes straight to Idle and delivers nothing.
 * Since the state may change between a post and its execution, each posted step checks it again.
 */
#include "location_reporting/collectors/ble_scanner.h"

#include "location_reporting/records/beacon_info.h"
#include "platform/base/encoding.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/bundle.h"

namespace dulm {

constexpr const char* lastScanStartKey = "ULRBLEScannerLastStart";
constexpr const char* transmissionPowerServiceID = "1804";
constexpr double secondsBetweenScans = 30;
constexpr Duration longestScan = 15s, shortestScan = 7s;
constexpr size_t beaconsThatEndAScan = 15;

bool ULRBLEScanner::bleScannerSupported() {
    return NSBundle::mainBundle().backgroundModes.contains("bluetooth-central") && ULRBeaconRegion::beaconRegionsSupported() &&
           CLLocationManager::isRangingAvailable();
}

void ULRBLEScanner::setUp() {
    if (ULRBeaconRegion::beaconRegionsSupported()) {
        const auto standard = ULRBLEIBeaconUUID::velBeaconStandardIBeaconUUID();
        velBeaconIBeaconRegion_ = ULRBeaconRegion::create(standard->uuid, format("%@.VelBeaconAsIBeacon", isa()));
        velBeaconIBeaconRegion_->setNotifyEntryStateOnDisplay(true);
    }
    bluetoothManager_ = ULRBluetoothManager::create(strong(this), bluetoothQueue_, backgroundObserver_);
    // Needed before the first start: shouldUseBLEScanner reads this stored state and does not ask
    // the manager.
    lastBluetoothManagerState_ = bluetoothManager_->state();
}

// PoweredOff, Resetting and Unknown are not counted, since they may pass. startScanning lets them
// through, and isBluetoothReady decides when the scan is about to begin.
static bool isBluetoothOutOfReach(CBManagerState state) {
    return state == CBManagerState::Unsupported || state == CBManagerState::Unauthorized;
}

bool ULRBLEScanner::shouldUseBLEScanner() const {
    return allowed_ && bleScannerSupported() && !isBluetoothOutOfReach(lastBluetoothManagerState_);
}

void ULRBLEScanner::setBLEScannerAllowed(bool allowed) {
    // Allowing starts no scan, so only a change from allowed to disallowed has work to do.
    if (allowed_.exchange(allowed) == allowed || allowed) return;
    post([this] {
        // Checked once more, because the scanner may have been allowed again before this runs.
        if (!allowed_) discardScan();
    });
}

// Starting

void ULRBLEScanner::startScanning() {
    if (!shouldUseBLEScanner()) return;
    // Held from the check to the change of state, so that two threads cannot both start a scan.
    std::lock_guard guard(lock_);
    if (isScanning()) return trace("%@ skipping scan start, already scanning.");
    auto& defaults = NSUserDefaults::standardUserDefaults();
    const Date now = Date::now();
    const double pause = now - defaults.dateForKey(lastScanStartKey).value_or(Date::distantPast());
    // A negative pause means that the stored start lies in the future, as after the clock was set
    // back; the scan may then begin. Without a stored start the distant past gives a huge pause.
    // Exactly 30 seconds is still too soon.
    if (pause >= 0 && pause <= secondsBetweenScans) return trace("%@ skipping scan start, too soon (%0.2fs).", pause);

    scanStart_ = now;
    state_ = State::Scanning;
    // Stored before the scan has really begun, so an attempt that fails in beginScan uses up the
    // 30 seconds too.
    defaults.setObject(now, lastScanStartKey);
    defaults.synchronize();
    post([this] { beginScan(); });
}

void ULRBLEScanner::beginScan() {
    std::unique_lock locked(lock_);
    // The scan may have been ended or discarded since startScanning posted this.
    if (state_ != State::Scanning) return;
    if (!shouldUseBLEScanner() || !isBluetoothReady()) {
        state_ = State::Idle;
        return;
    }
    if (!scannerBackgroundTask_.hold(backgroundTask("scanner", [this] { timeoutScanning(); }))) {
        report(ULRError(ULRErrorScanWithoutTime, format("%@ could not obtain work thread timers or task for BLE scan.", isa())));
        state_ = State::Idle;
        return;
    }
    // What follows needs no guarded field except the state, which is atomic, so other threads need
    // not wait for the calls below.
    locked.unlock();

    scanTimer_.start(longestScan, weakly(this, [this] { timeoutScanning(); }));
    scanBreakOffTimer_.start(shortestScan, weakly(this, [this] { breakOffScanning(); }));
    if (velBeaconIBeaconRegion_) locationManager_->startRangingBeaconsInRegion(velBeaconIBeaconRegion_->beaconRegion(), purpose("scanner"));
    // The block holds the manager itself, not the scanner, which may be gone when the queue gets
    // to it.
    bluetoothQueue_->async([manager = bluetoothManager_, name = purpose("scanner")] {
        manager->scanForPeripheralsWithServices({transmissionPowerServiceID, ULRPEBeaconInfo::velBeaconV3ServiceID}, false, name);
    });
    trace("%@ starting scan with %.1fs timeout.", seconds(longestScan));
    updateMonitorState();
}

// Asks the manager afresh and stores the answer for shouldUseBLEScanner. A radio that is merely
// off gives false without a log entry.
bool ULRBLEScanner::isBluetoothReady() {
    const CBManagerState state = bluetoothManager_->state();
    lastBluetoothManagerState_ = state;
    if (state == CBManagerState::Unknown || state == CBManagerState::Resetting)
        ULRLog(ULRLogLevel::Error, "%@ could not start scan, Bluetooth resetting.", isa());
    if (isBluetoothOutOfReach(state)) ULRLog(ULRLogLevel::Error, "%@ could not start scan, Bluetooth unavailable or unauthorized.", isa());
    return state == CBManagerState::PoweredOn;
}

// Sightings

bool ULRBLEScanner::isListening() {
    std::lock_guard guard(lock_);
    return shouldUseBLEScanner() && scannerBackgroundTask_.isRunning();
}

void ULRBLEScanner::centralManagerDidDiscoverPeripheral(ULRBluetoothManager&, const std::shared_ptr<CBPeripheral>&,
                                                        const CBAdvertisement& advertisement) {
    const auto info =
        ULRPEBeaconInfo::parseVelBeaconManufacturerData(advertisement.manufacturerData, advertisement.RSSI, advertisement.serviceData);
    if (!info) return;
    std::shared_ptr<ULRBLEBeaconUUID> uuid;
    if (info->beaconID.beaconType == ULRPEBeaconTypeVelBeaconV3Stable) uuid = make<ULRBLEVelBeaconV3UUID>(info->beaconID.beaconID);
    if (info->beaconID.beaconType == ULRPEBeaconTypeVelBeacon) uuid = make<ULRBLEVelBeaconV1UUID>(info->beaconID.beaconID);
    // No sighting comes of other beacon types. A missing transmission power is passed on as 0,
    // while ranged beacons carry unknownTransmissionPower.
    if (uuid) detectedBeacons({ULRBLEBeacon::create(uuid, advertisement.RSSI, info->txPower.value_or(0))});
}

void ULRBLEScanner::locationManagerDidRangeBeacons(ULRLocationManager&, const std::vector<CLBeacon>& beacons,
                                                   const std::shared_ptr<CLBeaconRegion>&) {
    if (!arrivedOnWorkThread("locationManager:didRangeBeacons:inRegion:")) return;
    ULRSet<ULRBLEBeacon> sightings;
    for (auto& beacon : beacons) {
        const auto uuid = ULRBLEIBeaconUUID::create(beacon.proximityUUID, beacon.major, beacon.minor);
        sightings.insert(ULRBLEBeacon::create(uuid, beacon.rssi, ULRBLEBeacon::unknownTransmissionPower));
    }
    detectedBeacons(sightings);
}

void ULRBLEScanner::detectedBeacons(const ULRSet<ULRBLEBeacon>& sightings) {
    // isListening and finishSoon take this lock again on the same thread, so it has to be a
    // recursive one.
    std::lock_guard guard(lock_);
    if (state_ != State::Scanning || !isListening()) return;
    for (auto& sighting : sightings) {
        // An older sighting of the same beacon is removed and the new one goes to the end, which
        // keeps one entry for each. With 14 known, hearing one of them again leaves 14 and the
        // scan goes on. The monitor hears only of the first sighting.
        const bool isNew = std::erase_if(detectedBeacons_, [&](auto& known) { return equal(known->uuid, sighting->uuid); }) == 0;
        if (isNew) notifyMonitorDetectedBeacon(sighting);
        detectedBeacons_.push_back(sighting);
    }
    if (detectedBeacons_.size() >= beaconsThatEndAScan) finishSoon();
}

// Ending

void ULRBLEScanner::breakOffScanning() {
    std::unique_lock locked(lock_);
    // A single beacon is enough to let the scan run on to its 15 seconds.
    if (state_ != State::Scanning || !detectedBeacons_.empty()) return;
    trace("%@ breaking off scan since no beacons have been found in %.fs.", Date::now() - scanStart_);
    // finishScanning releases only its own hold on the lock. If this one were kept, the delivery
    // would run under the lock.
    locked.unlock();
    timeoutScanning();
}

void ULRBLEScanner::timeoutScanning() {
    {
        std::lock_guard guard(lock_);
        // If finishSoon was quicker, the state is Finishing already and the call below delivers at
        // once; the finishScanning it posted then finds Idle and returns.
        if (state_ == State::Scanning) state_ = State::Finishing;
    }
    finishScanning();
}

// Also true when no scan is running, as finishSoon then does nothing.
bool ULRBLEScanner::stopScanningEarly() {
    std::lock_guard guard(lock_);
    if (state_ == State::Scanning && Date::now() - scanStart_ < seconds(shortestScan)) return false;
    finishSoon();
    return true;
}

void ULRBLEScanner::centralManagerDidUpdateState(ULRBluetoothManager& manager) {
    if (!isListening()) return;
    lastBluetoothManagerState_ = manager.state();
    // A radio that goes off ends the scan like a timeout: what was heard so far is still
    // delivered.
    if (lastBluetoothManagerState_ != CBManagerState::PoweredOn) finishSoon();
}

void ULRBLEScanner::locationManagerRangingBeaconsDidFailForRegion(ULRLocationManager&, const std::shared_ptr<CLBeaconRegion>&,
                                                                  const NSError& error) {
    if (!arrivedOnWorkThread("locationManager:rangingBeaconsDidFailForRegion:withError:")) return;
    report(ULRError(ULRErrorRangingFailure, format("%@ ranging failure from Location Services.", isa()), error));
    finishSoon();
}

void ULRBLEScanner::deniedLocationServicesPromptFromLocationManager(ULRLocationManager&) {
    if (arrivedOnWorkThread("deniedLocationServicesPromptFromLocationManager:", "ULRLocationManagerDelegate")) finishSoon();
}

void ULRBLEScanner::finishSoon() {
    std::lock_guard guard(lock_);
    if (state_ != State::Scanning) return;
    // Changed before the post, so later reasons to end return above and detectedBeacons takes no
    // more sightings.
    state_ = State::Finishing;
    post([this] { finishScanning(); });
}

void ULRBLEScanner::finishScanning() {
    std::unique_lock locked(lock_);
    if (state_ != State::Finishing) return;
    state_ = State::Idle;
    ULRSet<ULRBLEBeacon> fresh;
    // Emptying the list here gives the next scan a clean one.
    for (auto& sighting : std::exchange(detectedBeacons_, {}))
        if (!sighting->isStale()) fresh.insert(sighting);
    // Read before stopListening finishes the task. If the time has run out, the sightings are
    // dropped but both channels are still turned off.
    const bool hasTime = scannerBackgroundTask_.isRunning();
    locked.unlock();

    if (hasTime) {
        trace("%@ finished scan, detected %lu beacons.", fresh.size());
        const auto dropped = format("%@ dropping %lu detected beacons due to background task expiration.", isa(), fresh.size());
        tellDelegate("detectedBeacons", dropped, WithoutTime::Drop, [this, fresh] {
            if (const auto listener = delegate.lock()) listener->bleScannerDetectedBeacons(*this, fresh);
        });
    }
    stopListening();
}

Result<> ULRBLEScanner::abortScanning() {
    if (!isScanning()) return {};
    return workThread_->performSynchronousErrorBlock([this] {
        discardScan();
        return Result<>();
    });
}

void ULRBLEScanner::discardScan() {
    {
        std::lock_guard guard(lock_);
        // The exchange lets only one caller clean up. A beginScan or finishScanning that is still
        // waiting finds Idle and does nothing.
        if (state_.exchange(State::Idle) == State::Idle) return;
        detectedBeacons_.clear();
    }
    stopListening();
    trace("%@ aborted scan.");
}

void ULRBLEScanner::stopListening() {
    if (velBeaconIBeaconRegion_) locationManager_->stopRangingBeaconsInRegion(velBeaconIBeaconRegion_->beaconRegion());
    // Goes through the same serial queue as the start of the scan, so it cannot overtake it.
    bluetoothQueue_->async([manager = bluetoothManager_] { manager->stopScan(); });
    scanTimer_.stop();
    scanBreakOffTimer_.stop();
    updateMonitorState();
    std::lock_guard guard(lock_);
    // Last, so that the calls above are made while the background task is still held.
    scannerBackgroundTask_.finish();
}

// The monitor

void ULRBLEScanner::updateMonitorState() {
    // Finishing counts as Collecting too, because isScanning is false only in Idle.
    const auto state = isScanning() ? ULRCollectorState::Collecting : ULRCollectorState::Idle;
    tellMonitor("updateMonitor", WithoutTime::Drop, [state](auto& monitor) { monitor.updatedBLEScannerState(state); });
}

void ULRBLEScanner::notifyMonitorDetectedBeacon(const std::shared_ptr<ULRBLEBeacon>& sighting) {
    trace("%@ detected beacon type: %@\n\tRSSI: %ld\n\ttimestamp: %@", sighting->tolmesBeaconTypeEnum(), sighting->rssi,
          ulrDescription(sighting->timestamp));
    tellMonitor("monitorDetectedBeacon", WithoutTime::Drop, [sighting](auto& monitor) {
        monitor.detectedBeacon(lowercaseHex(sighting->uuid->bytes().view()), sighting->tolmesBeaconTypeEnum(), sighting->rssi,
                               sighting->timestamp);
    });
}

}  // namespace dulm
