#pragma once
#include "location_reporting/component/component.h"
#include "location_reporting/gates/bluetooth_manager.h"
#include "location_reporting/records/ble_beacon.h"

namespace dulm {

class ULRBLEScanner;

class ULRBLEScannerDelegate : public virtual ULRMonitorableDelegate {
public:
    /// On the delegate thread: the last sighting of each beacon; also when there was none.
    virtual void bleScannerDetectedBeacons(ULRBLEScanner& scanner, const ULRSet<ULRBLEBeacon>& beacons) = 0;
};

/// Listens for our own beacons while a location is collected: for their advertisements, and through the location service's ranging. A scan
/// takes 15 seconds; 7 when it has heard nothing by then; and ends at the fifteenth beacon. Scans begin more than 30 seconds apart, also
/// across launches. It is off until it is allowed, which is for debugging. May be used on any thread.
///
///     Idle ─ start ─▶ Scanning ─ any reason to end, on any thread ─▶ Finishing ─ the work thread delivers ─▶ Idle
class ULRBLEScanner : public ULRComponent, public ULRBluetoothManagerDelegate {
public:
    using Delegate = ULRBLEScannerDelegate;

    static bool bleScannerSupported();
    bool shouldUseBLEScanner() const;
    bool bleScannerAllowed() const { return allowed_; }
    void setBLEScannerAllowed(bool allowed);

    void startScanning();
    bool isScanning() const { return state_ != State::Idle; }
    bool stopScanningEarly();  // false, and the scan goes on, in its first 7 seconds
    Result<> abortScanning();  // delivers nothing; waits for the work thread
    void updateMonitorState() override;

    void centralManagerDidUpdateState(ULRBluetoothManager& manager) override;
    void centralManagerDidDiscoverPeripheral(ULRBluetoothManager&, const std::shared_ptr<CBPeripheral>&,
                                             const CBAdvertisement& advertisement) override;
    void locationManagerDidRangeBeacons(ULRLocationManager&, const std::vector<CLBeacon>& beacons,
                                        const std::shared_ptr<CLBeaconRegion>&) override;
    void locationManagerRangingBeaconsDidFailForRegion(ULRLocationManager&, const std::shared_ptr<CLBeaconRegion>&,
                                                       const NSError& error) override;
    void deniedLocationServicesPromptFromLocationManager(ULRLocationManager&) override;

    const std::weak_ptr<Delegate> delegate;

private:
    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);
    enum class State { Idle, Scanning, Finishing };
    ULRBLEScanner(const std::shared_ptr<Delegate>& delegate, const Setup& setup) : ULRComponent(delegate, setup), delegate(delegate) {}
    void setUp() override;

    void beginScan();
    bool isBluetoothReady();
    void breakOffScanning();
    void timeoutScanning();
    void finishScanning();
    void discardScan();
    void stopListening();

    // On any thread.
    bool isListening();
    void detectedBeacons(const ULRSet<ULRBLEBeacon>& sightings);
    void notifyMonitorDetectedBeacon(const std::shared_ptr<ULRBLEBeacon>& sighting);
    void finishSoon();

    const QueueRef bluetoothQueue_ = Queue::serial("com.quemba.ULR.ULRBLEScanner.ULRBluetoothManager");
    std::shared_ptr<ULRBluetoothManager> bluetoothManager_;
    std::shared_ptr<ULRBeaconRegion> velBeaconIBeaconRegion_;  // null on a phone without beacon regions
    ULRHeldTimer scanTimer_, scanBreakOffTimer_;
    std::atomic<bool> allowed_ = false;
    std::atomic<CBManagerState> lastBluetoothManagerState_{};

    Lock lock_;  // guards what follows; the state may be read without it
    std::atomic<State> state_ = State::Idle;
    Date scanStart_;
    ULRHeldTask scannerBackgroundTask_;
    std::vector<std::shared_ptr<ULRBLEBeacon>> detectedBeacons_;  // one for each beacon
};

}  // namespace dulm
